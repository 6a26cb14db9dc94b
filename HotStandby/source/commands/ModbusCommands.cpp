// The Modbus slave in a pair: a master's write is done in both modules before it is confirmed, and
// the slave's traffic and configuration are known to the supervision and the comparison.

#include "commands/Commands.h"

#include "ladder/HostWrites.h"
#include "link/Link.h"
#include "state/Pause.h"
#include "state/State.h"
#include "state/Timers.h"
#include <Modbus/Modbus.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <Redund/ModbusControls.h>
#include <blocks/ModbusBlocks.h>
#include <bsp/KeptMemory.h>

#include <algorithm>

namespace redund {
namespace {

// --- forwarded writes ----------------------------------------------------------------------------

/// The services; the answer to each has the next number.
enum ModbusService : std::uint8_t { FORWARD_TCP_WRITE = 171, FORWARD_RTU_WRITE = 173 };

enum Result : std::uint8_t { WRITTEN = 0, NOT_WRITTEN = 1 };

/// The writes that come over TCP, or over the line. One of each is under way at a time.
class Direction {
public:
    constexpr Direction(ModbusService service, modbus::Form form, RedFrameSlot& slot,
                        RedFrameSlot& answers, const char* eventName)
        : _service(service), _form(form), _slot(slot), _answers(answers), _eventName(eventName) {}

    /// Waits for the partner's result: true when it has written. What the ACTIVE has written in
    /// vain is owed to its partner.
    bool forward(Bytes request) {
        constexpr std::int32_t ANSWER_LIMIT = 500; // ms
        if (own.analysis.ucCAPhase == PHASE_INITIAL || _waits || _slot.full() ||
            request.size() >= MAX_PAYLOAD) {
            owedWrites.take(unsentWrites);
            return false;
        }
        _slot.put({FrameClass::ModbusWrite, _service, ++_tid, request});
        _written.take(unsentWrites);
        _waits = true;
        _result = NOT_WRITTEN;
        RTOS_ResetEvents(event(), ANSWERED);
        sendPause.interrupt();
        RTOS_WaitAllEvents(event(), ANSWERED, ANSWER_LIMIT);
        _waits = false;
        if (_result != WRITTEN) {
            overdueWrites.add(_written);
            owedWrites.take(_written);
        }
        _written.clear();
        return _result == WRITTEN;
    }

    /// Passes over the frames of other services.
    void treat(const RedSyncFrame& frame) {
        ByteReader in(frame.payload());
        const std::uint8_t tid = in.byte();
        if (frame.ucService == _service && in.good())
            execute(tid, in.rest());
        else if (frame.ucService == answerService())
            takeAnswer(in);
    }

private:
    static constexpr std::uint32_t ANSWERED = 1;

    std::uint8_t answerService() const { return _service + 1; }
    RtosEventGroup* event() {
        if (!_event)
            _event = RTOS_CreateEventGroup(_eventName);
        return _event;
    }

    void execute(std::uint8_t tid, Bytes request) {
        const Result result = modbus::executeWrite(_form, request) ? WRITTEN : NOT_WRITTEN;
        giveStaticValuesBack();
        _answers.put({FrameClass::ModbusWrite, answerService(), tid, tid, result});
        sendPause.interrupt();
    }

    void takeAnswer(ByteReader& in) {
        const std::uint8_t tid = in.byte(), result = in.byte();
        if (!in.good())
            return;
        if (!_waits || tid != _tid)
            return owedWrites.take(overdueWrites);
        _result = result;
        RTOS_SetEvents(event(), ANSWERED);
    }

    const ModbusService _service;
    const modbus::Form _form;
    RedFrameSlot& _slot;
    RedFrameSlot& _answers; ///< an own write that waits must not cost the partner its answer
    const char* const _eventName;
    RtosEventGroup* _event = nullptr;
    std::uint8_t _tid = 0; ///< of this module's last request
    bool _waits = false;
    std::uint8_t _result = NOT_WRITTEN;
    DatumSet _written;
};

Direction tcp(FORWARD_TCP_WRITE, modbus::Form::Tcp, sModCMDQueueTx, sModAnswerQueueTx,
              "MBFWConfirmEv");
Direction serial(FORWARD_RTU_WRITE, modbus::Form::Rtu, sModSCMDQueueTx, sModSAnswerQueueTx,
                 "SMBFWConfirmEv");

// --- traffic and configuration -------------------------------------------------------------------

// A kept truth is a byte, as a damaged one is no bool.
NV_REDUNDANCY std::uint8_t ucRedUsingTCP, ucRedUsingSerial;
NV_REDUNDANCY std::uint8_t ucRedCheckCommSby; ///< 0: the STANDBY expects and answers no polls
NV_REDUNDANCY std::uint8_t ucRedAlreadyHadOnApply;
std::uint8_t ucWriteMbcfOnApply; ///< applies that were asked of a module that was not ACTIVE
bool ucSlaveSerialBadComm;       ///< the last attempt on the line has received nothing
bool awaitsTraffic;              ///< none has come since the last apply
RedTimer ModTCPSlave;

RedTimer sincePartnersApply;
std::uint32_t appliedSettings; ///< the CRC of those with which the slave runs

class PairedControls final : public ModbusControls {
public:
    bool hasPresentData() const override {
        return isActive() || own.analysis.ucCAPhase != PHASE_INITIAL;
    }
    bool RedundDeviceIsSynchronized() const override { return redund::isSynchronised(); }
    bool RedundSendModbusForwardWrite(Bytes request) override { return tcp.forward(request); }
    bool RedSerialForwardWrite(Bytes frame) override { return serial.forward(frame); }

    void RedCheckSlaveCommunication(std::size_t length) override {
        constexpr int ENOUGH = POLLS_WITHOUT_ETHERNET + 1;
        _pollsWithoutEthernet = ucEthSync() ? 0 : std::min(_pollsWithoutEthernet + 1, ENOUGH);
        ucSlaveSerialBadComm = length == 0;
        if (length == 0)
            return;
        awaitsTraffic = false;
        own.status.ucModbusBadComm = RED_FALSE;
        setBadCondition(BAD_MODBUS, false);
    }
    void RedCheckSlaveTCPCommunication() override {
        awaitsTraffic = false;
        ModTCPSlave.start();
    }
    /// A STANDBY that has lost its Ethernet path has stale data, and soon falls silent.
    bool RedAbleToAnswerSerialSlave() const override {
        return isActive() ||
               (ucRedCheckCommSby != 0 && _pollsWithoutEthernet <= POLLS_WITHOUT_ETHERNET);
    }

    void RedSetModbusControlsInDefault() override { ucRedUsingSerial = ucRedUsingTCP = false; }
    void RedSetUsingModbusSerialAndTCP() override { ucRedUsingSerial = ucRedUsingTCP = true; }
    void RedSetRedCheckCommSby(std::uint8_t seconds) override { ucRedCheckCommSby = seconds; }
    bool RedIfLocalStateNotActive() const override { return !isActive(); }
    /// 0 is for a module that has applied nothing since its start.
    void RedIncrementLocalOnApply_Rev() override {
        if (++own.analysis.ucOnApplyRev == 0)
            ++own.analysis.ucOnApplyRev;
    }
    void RedUpdateLocalOnApply_Rev() override {
        own.analysis.ucOnApplyRev = partner.analysis.ucOnApplyRev;
    }
    void RedResetModbusControlsAfterOnApply() override {
        appliedSettings = blocks::crcOfModbusSettings();
        ucWriteMbcfOnApply += !isActive();
        SwitchOverTimer.start();
        setBadCondition(BAD_MODBUS, true);
        ucRedAlreadyHadOnApply = true;
        awaitsTraffic = true;
    }
    /// After an update of the firmware only the block tells that there was a slave.
    PowerUpApply RedIsPowerUpOnApplyNecessary() const override {
        const bool hadSlave = ucRedAlreadyHadOnApply || blocks::ucMBCFBlkPos != 0;
        if (hadSlave && localState() == SYNC_ACTIVE && own.analysis.ucOnApplyRev == 0 &&
            partner.analysis.ucOnApplyRev == 0)
            return PowerUpApply::Necessary;
        if (redund::isSynchronised())
            return PowerUpApply::ComesFromPartner;
        return isActive() ? PowerUpApply::Necessary : PowerUpApply::NotYet;
    }

private:
    static constexpr int POLLS_WITHOUT_ETHERNET = 19;

    int _pollsWithoutEthernet = 0;
};

} // namespace

void connectModbusControls() {
    static PairedControls controls;
    connect(controls);
}

void RedTreatMB_FW_Cmds() {
    for (RedFrameSlot& slot : sModCMDQueueRx) {
        if (!slot.full())
            continue;
        // The writer that an answer wakes may send its next request, and get the next answer, at
        // once.
        const RedSyncFrame frame = slot.frame();
        slot.free();
        tcp.treat(frame);
        serial.treat(frame);
    }
}

void applyModbus() {
    if (CBlockManager::exists())
        CBlockManager::SetOnApply();
}

/// The revisions wrap, so any other one is newer. A revision travels faster than the blocks that it
/// was applied from: what comes of their settings soon after it is applied too.
void followPartnersApply() {
    constexpr std::uint32_t BLOCKS_LAG = 180'000; // ms at the most
    const blocks::MbcfStatic* const settings = blocks::modbusSettings();
    if (!settings)
        return;
    ucRedCheckCommSby = settings->checkCommStandBy; // a mirrored block tells nobody of its writes
    if (localState() != SYNC_STANDBY)
        return;
    if (own.analysis.ucOnApplyRev != partner.analysis.ucOnApplyRev)
        sincePartnersApply.start();
    else if (sincePartnersApply.timeout(BLOCKS_LAG) ||
             blocks::crcOfModbusSettings() == appliedSettings)
        return;
    applyModbus();
}

void RedCheckSlaveModbus() {
    constexpr std::uint32_t TCP_SILENCE = 5000; // ms
    const bool silent = ModTCPSlave.timeout(TCP_SILENCE) && ucSlaveSerialBadComm;
    if (silent && (isActive() || ucRedCheckCommSby != 0))
        setBadCondition(BAD_MODBUS, true);
    else if (!silent && !awaitsTraffic)
        setBadCondition(BAD_MODBUS, false);
}

/// This module is never a master, and so has no connection of its own.
void logModbusControls() {
    const auto shown = [](bool flag) { return flag ? RED_TRUE : RED_FALSE; };
    UdpLogMsg(" ModbusTCPConn = %d ", 0);
    UdpLogMsg(" ModbusBadComm  L=%d  R=%d ", own.status.ucModbusBadComm,
              partner.status.ucModbusBadComm);
    UdpLogMsg(" WriteMbcfOnApply = %d MBCFBlkPos = %d  ", ucWriteMbcfOnApply, blocks::ucMBCFBlkPos);
    UdpLogMsg(" ModTasksCreated = %d  RedAlreadyHadOnApply = %d ",
              shown(CBlockManager::threadsCreated()), shown(ucRedAlreadyHadOnApply));
    UdpLogMsg(" UsSerial = %d UsTCP = %d ", shown(ucRedUsingSerial), shown(ucRedUsingTCP));
    UdpLogMsg(" RedModMaster = %d  RedCheckCommSby = %d ", 0, ucRedCheckCommSby);
    UdpLogMsg(" OnApply_Rev  L=%d  R=%d ", own.analysis.ucOnApplyRev,
              partner.analysis.ucOnApplyRev);
}

} // namespace redund
