// Handlers of the remote modules.
//
// Each card of a pair is a module of its own here, and both use the same record of the ladder. A
// card gets the commands of its type, one step in each scan, and then exchanges data. Every error
// sends it back to its first command. The cards take turns at the mailbox; while the scan waits for
// it, other threads run and may change the card's state.
//
// Every point has a status byte, which counts once it has been the same five times in a row.

#include "Handlers.h"
#include "remote/Pages.h"

#include <bsp/KeptMemory.h>

#include <algorithm>

using namespace remote;

namespace {

NV_COLDZ std::array<ModuleState, CARDS> asModuleSt;
/// Of each pair, bit group x 8 + point: the last status that counted was bad.
NV_COLDZ std::array<be16, CARDS / 2> auiBadPoints;

struct StatusFilter {
    std::uint8_t last = 5; ///< no status that a card sends
    std::uint8_t repeats = 0;

    bool accepts(std::uint8_t status) {
        constexpr std::uint8_t ENOUGH = 3;
        if (status == last && repeats == ENOUGH)
            return true;
        repeats = status == last ? repeats + 1 : 0;
        last = status;
        return false;
    }
};
std::array<std::array<StatusFilter, 16>, CARDS> filters;

std::optional<std::uint8_t> suspendedPair; ///< rack x 4 + pair

/// Of the safe behaviours.
constexpr std::uint8_t SAFE_VALUE = 2, LAST_VALUE = 3;

constexpr std::uint16_t ALL_POINTS = 0xFFFF;

/// Why a card begins again, as the log numbers it.
enum class Reset { Swap = 1, Declaration = 2, Error = 3 };

void reset(std::uint8_t place, Reset why) {
    if (asModuleSt[place].state == iIORSendRes) {
        logIf(DBG_IOR_MAO, " Reset State Machine%d", static_cast<int>(why));
        IOR_Release_State_Machine(place / IO_SLOTS, place % IO_SLOTS);
    }
    asModuleSt[place] = {};
    filters[place] = {};
}

/// One step with one card.
class Card {
public:
    Card(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot)
        : _module(module), _info(ksIoServerInfo[module.type]), _clients(clients), _rack(rack),
          _slot(slot), _place(rack * IO_SLOTS + slot) {}

    void step() {
        if (!isCard(_rack, _slot))
            return showBad(ALL_POINTS);
        if (!IOR_CheckModuleReady(_rack, _slot))
            return miss();
        ModuleState& card = state();
        card.notReady = 0;
        const bool configured = card.state == iIORExchange || card.state == iIORSafe;
        if (configured && !IOR_CheckStatusModule(_rack, _slot)) {
            logIf(DBG_IOR_MAO, " Reset State Machine%s", name() + 2);
            reset(_place, Reset::Error);
        }
        proceed();
    }

    void renewOutputs() const {
        if (drivenPairs[_place / 2])
            moveData();
        else if (isDiscrete())
            beginWithSafeBits();
        else
            IOSDoAOExchange(true);
    }

private:
    ModuleState& state() const { return asModuleSt[_place]; }
    bool isDiscrete() const { return _module.type <= IO_16DO_IOR; }
    int points() const { return isDiscrete() ? 16 : 8; }
    const char* name() const {
        constexpr const char* NAMES[] = {"RdDI", "WrDO", "RdAI", "WrAO"};
        return NAMES[_module.type - IO_16DI_IOR];
    }
    template <typename Record>
    Record* ladder(std::size_t count = 1) const {
        return recordOfLadder<Record>(_clients, _module, count);
    }

    bool isInSafeMode() const {
        return _module.type == IO_8AO_IOR && (_clients & IO_LADDER) &&
               ladderSide.getLadOutScanType() == LadSafeMode;
    }

    void proceed() {
        const bool safeMode = isInSafeMode();
        switch (state().state) {
        case iIORExchange:
            if (ucIO_RunScan)
                safeMode ? switchSafeMode(IOR_ENTER_SAFE_MODE, iIORSafe) : exchange();
            break;
        case iIORSafe:
            if (safeMode)
                break;
            keepUpOutputs();
            switchSafeMode(IOR_LEAVE_SAFE_MODE, iIORExchange);
            break;
        case iIORSendRes:
            keepUpOutputs();
            return IOSSendCmdRes();
        case iIORSendReq:
            keepUpOutputs();
            return IOSSendCmdReq("iIORSendReq");
        default:
            keepUpOutputs();
            state().position = 1;
            return IOSSendCmdReq("iIORInit");
        }
    }

    // --- failures --------------------------------------------------------------------------------

    /// Tells the ladder which points are bad.
    void showBad(std::uint16_t bad) const {
        const auto low = static_cast<std::uint8_t>(bad);
        if (SPoint* statuses = _module.ladderStatus.as<SPoint>(2)) {
            statuses[0].bits = low;
            statuses[1].bits = static_cast<std::uint8_t>(bad >> 8);
        } else if (_module.type == IO_8AI_IOR && _module.ladder) {
            _module.ladder.as<SAnalogIn>()->failures = low;
        } else if (_module.type == IO_8AO_IOR && _module.ladder) {
            _module.ladder.as<SAnalogOutX>()->status = low;
        }
    }

    void forgetStatuses() const { std::fill_n(&ucIORPointStatus[_place / 2 * 16], points(), 0); }
    bool otherCardCarries() const {
        const std::uint8_t other = asModuleSt[_place ^ 1].state;
        return other == iIORExchange || other == iIORSafe;
    }

    /// The card begins again, for an IORResult or an IORAnswer.
    void IOSSetIORErrorMsg(std::uint8_t result) const {
        const ModuleState card = state();
        logIf(DBG_IOS_MIOCFG, "IOSSetIORErrorMsg [%d,%d] MIOState=%d Sendcmd=%d iret=%d", _rack,
              _slot, card.state, card.command, result);
        if (card.state != iIORInit && !otherCardCarries()) {
            forgetStatuses();
            showBad(ALL_POINTS);
        }
        reset(_place, Reset::Error);
        state().notReady = card.notReady;
    }

    /// The card does not answer. Its outputs are still written: the other one may. When both are
    /// back they begin as after a start.
    void miss() const {
        constexpr std::uint8_t TOLERATED_SCANS = 2;
        IOSSetIORErrorMsg(IOR_SILENT);
        if (state().notReady < TOLERATED_SCANS) {
            ++state().notReady;
            return;
        }
        readingIsMissing(_place);
        if (otherCardCarries())
            return;
        showBad(ALL_POINTS);
        forgetStatuses();
        if (_info.direction != IO_OUTPUT)
            return;
        logIf(DBG_IOR_MAO, "iIORExchangeSafe -->[%d,%d] ", _rack, _slot);
        if (IOR_CheckModuleReady(_rack, _slot ^ 1))
            return keepUpOutputs();
        // With the link to the rack the program may have lost the inputs that it computes from.
        drivenPairs.reset(_place / 2);
        renewOutputs();
    }

    // --- commands --------------------------------------------------------------------------------

    /// The safe behaviours or the safe values of the outputs; other commands have no data.
    void putData(std::uint8_t command, ByteWriter& data) const {
        const std::size_t group = _place & ~1;
        const auto* analog = isDiscrete() ? nullptr : _module.ladder.as<SAnalogOutX>();
        if (command == IOR_SAFE_BEHAVIOURS && isDiscrete())
            for (int point = 0; point < points(); ++point)
                data.put(ladderSide.ucSaveIORSafeBehavior[group + point / 8] >> point % 8 & 1
                             ? LAST_VALUE
                             : SAFE_VALUE);
        else if (command == IOR_SAFE_VALUES && isDiscrete())
            data.put(saveValues(group)).put(saveValues(group + 1));
        else if (command == IOR_SAFE_BEHAVIOURS && analog)
            data.put(analog->behaviour);
        else if (command == IOR_SAFE_VALUES && analog)
            for (const std::uint16_t value : analog->safeValue)
                data.put(le16{value});
    }

    IORAnswer request(std::uint8_t command) const {
        if (!ScanCommand::allowed())
            return IOR_CMD_RESP_NOT_READY;
        std::array<std::uint8_t, 16> room;
        ByteWriter data(room);
        putData(command, data);
        logIf(DBG_IOS_MIOCFG, "IOSSendCmdReq [%d,%d] Iotype=%d cmd=%d len=%d", _rack, _slot,
              _module.type, command, static_cast<int>(data.size()));
        const ScanCommand sent;
        return sent.ended(IOR_SendModuleCommandRequest(_rack, _slot, command, data.written()));
    }

    IORAnswer response(std::uint8_t command) const {
        IORResponse answer;
        const ScanCommand asked;
        return asked.ended(IOR_GetModuleCommandResponse(_rack, _slot, command, answer));
    }

    /// True when the mailbox has done its part; a failure sends the card back.
    bool went(IORAnswer answer, const char* stateName) const {
        logIf(DBG_IOS_MIOCFG, "IOS%sRed [%d,%d] %s Cmd=%d MioState=%d Ret=%d", name(), _rack, _slot,
              stateName, state().command, state().state, answer);
        if (answer != IOR_CMD_RESP_OK && answer != IOR_CMD_RESP_NOT_READY)
            IOSSetIORErrorMsg(answer);
        return answer == IOR_CMD_RESP_OK;
    }

    void IOSSendCmdReq(const char* stateName) const {
        const std::uint8_t position = std::min(state().position, _info.commands[0]);
        const std::uint8_t command = _info.commands[position];
        if (went(request(command), stateName))
            state() = {iIORSendRes, command, position};
    }

    void IOSSendCmdRes() const {
        const ModuleState card = state();
        if (!went(response(card.command), "iIORSendRes"))
            return;
        const auto next = static_cast<std::uint8_t>(card.position + 1);
        state() = next <= _info.commands[0] ? ModuleState{iIORSendReq, 0, next}
                                            : ModuleState{iIORExchange};
    }

    /// Request and response in one step.
    void switchSafeMode(IORCommand command, IORCardState next) const {
        if (!went(request(command), "iIORSafe"))
            return;
        const IORAnswer answer = response(command);
        IOR_Release_State_Machine(_rack, _slot);
        if (answer == IOR_CMD_RESP_OK)
            state().state = next;
        else
            IOSSetIORErrorMsg(answer);
    }

    // --- data ------------------------------------------------------------------------------------

    IORResult moveData() const {
        if (_info.direction == IO_INPUT)
            return isDiscrete() ? IOSDoDIExchange() : IOSDoAIExchange();
        return isDiscrete() ? IOSDoDOExchange() : IOSDoAOExchange(isInSafeMode());
    }

    /// The cards go on with what the scanner has as soon as they hear it again.
    void keepUpOutputs() const {
        if (ucIO_RunScan && _info.direction == IO_OUTPUT && drivenPairs[_place / 2])
            moveData();
    }

    void exchange() const {
        drivenPairs.set(_place / 2);
        IORResult result = moveData();
        if (result == IOR_DONE)
            result = filterStatuses();
        if (result == IOR_DONE) {
            readingIsMade(_place);
            readingIsMade(_place ^ 1);
            return showBad(auiBadPoints[_place / 2]);
        }
        IOSSetIORErrorMsg(result);
        readingIsWrong(_place);
        showBad(ALL_POINTS); // the other card has the same window
    }

    IORResult IOSDoDIExchange() const {
        for (std::uint8_t group = 0; group < _info.inGroups; ++group) {
            std::uint8_t inputs;
            if (const IORResult result = IOR_GetModuleBytes(_rack, _slot, group, {&inputs, 1}))
                return result;
            if (auto* image = imageOfBlocks<ImageDI>(_clients, _module))
                image[group] = {image[group].inUse, inputs, 0};
            if (SPoint* groups = ladder<SPoint>(_info.inGroups))
                takeInputs(groups[group], inputs);
            logIf(DBG_IOS_SCAN_IN, "IOSRdDIRed [%d,%d,%d] val=%x", _rack, _slot, group, inputs);
        }
        return IOR_DONE;
    }

    IORResult IOSDoDOExchange() const {
        for (std::uint8_t offset = 0; offset < _info.outGroups; ++offset) {
            std::uint8_t outputs;
            if (const IORResult result = IOR_GetModuleBytes(_rack, _slot, offset, {&outputs, 1}))
                return result;
            const OutputGroup group = outputGroup(usersOf(_module), _module, offset);
            outputs = group.compose(outputs, _rack, _slot);
            if (const IORResult result = IOR_PutModuleBytes(_rack, _slot, offset, {&outputs, 1}))
                return result;
            if (group.blocks && (_clients & IO_BLOCKS))
                group.blocks->faults = 0;
        }
        return IOR_DONE;
    }

    IORResult IOSDoAIExchange() const {
        le16 values[8];
        const IORResult result = IOR_GetModuleBytes(_rack, _slot, 0, bytesOf(values));
        auto* record = ladder<SAnalogIn>();
        for (int point = 0; result == IOR_DONE && record && record->bIsThere && point < points();
             ++point) {
            record->value[point] = values[point].get();
            logIf(DBG_IOS_SCAN_IN, "IOSDoAIExchange [%d,%d,%d,%d] Val=%d", _rack, _slot, 0, point,
                  values[point].get());
        }
        return result;
    }

    void beginWithSafeBits() const {
        for (std::uint8_t group = 0; group < _info.outGroups; ++group) {
            const std::size_t number = (_place & ~1) + group;
            const std::uint8_t kept = ladderSide.ucSaveIORSafeBehavior[number];
            std::uint8_t outputs = 0;
            IOR_GetModuleBytes(_rack, _slot, group, {&outputs, 1});
            outputs = (outputs & kept) | (saveValues(number) & ~kept);
            IOR_PutModuleBytes(_rack, _slot, group, {&outputs, 1});
        }
    }
    /// `safe`: the values of the safe mode, in which some outputs keep their last one.
    IORResult IOSDoAOExchange(bool safe) const {
        constexpr unsigned LOGGED_EVERY = 50;
        static unsigned writes = 0;
        const auto* record = ladder<SAnalogOutX>();
        for (std::uint8_t point = 0; record && point < points(); ++point) {
            if (_module.owners[point] != IO_LADDER ||
                (safe && record->behaviour[point] == LAST_VALUE))
                continue;
            le16 value = (safe ? record->safeValue : record->value)[point].get();
            if (const IORResult result =
                    IOR_PutModuleBytes(_rack, _slot, 2 * point, bytesOf(value)))
                return result;
            logIf(DBG_IOS_MAO_V && ++writes % LOGGED_EVERY == 0,
                  "IOSDoAOExchange [%d,%d,%d] Val=%d", _rack, _slot, point, value.get());
        }
        return IOR_DONE;
    }

    /// The points' statuses stand behind the data.
    IORResult filterStatuses() const {
        constexpr std::uint8_t SWITCHED_OFF = 3, LAST_OWN_CODE = 2;
        std::array<std::uint8_t, 16> statuses;
        const auto read = std::span(statuses).first(points());
        if (const IORResult result = IOR_GetModuleBytes(_rack, _slot, isDiscrete() ? 2 : 16, read))
            return result;
        be16& bad = auiBadPoints[_place / 2];
        for (int point = 0; point < points(); ++point) {
            const std::uint8_t status = statuses[point];
            if (!filters[_place][point].accepts(status))
                continue;
            const bool passes = status == YES || (!isDiscrete() && status <= LAST_OWN_CODE);
            ucIORPointStatus[_place / 2 * 16 + point] = status == 0 ? SWITCHED_OFF
                                                        : passes    ? status
                                                                    : 0;
            bad = (bad & ~(1 << point)) | (status != YES) << point;
        }
        for (int group = 0; _module.type == IO_16DI_IOR && group < _info.inGroups; ++group)
            logIf(DBG_IOS_SCAN_IN, "IOSRdDIStatus [%d,%d,%d] Status=0x%x", _rack, _slot, group,
                  bad >> 8 * group & 0xFF);
        return IOR_DONE;
    }

    ConfModule& _module;
    const IoServerInfo& _info;
    const IOClients _clients; ///< that take part
    const std::uint8_t _rack, _slot;
    const std::uint8_t _place; ///< in the tables of the cards
};

/// A new card whose partner works.
bool isSpare(std::uint8_t rack, std::uint8_t slot) {
    const std::uint8_t other = slot ^ 1;
    return IOR_CheckModuleReady(rack, slot) && !IOR_CheckStatusModule(rack, slot) &&
           IOR_CheckModuleReady(rack, other) && IOR_CheckStatusModule(rack, other);
}

/// A card that nobody uses now leaves the mailbox to the others. But a spare one for outputs is
/// started: they rest, and would go off with the other card.
void serve(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot) {
    const bool hasOutputs = module.direction == IO_OUTPUT && module.ladder;
    if (clients || (hasOutputs && isSpare(rack, slot)))
        Card(clients, module, rack, slot).step();
    else if (getModuleState(rack, slot).state == iIORSendRes)
        resetModuleState(rack, slot);
}

/// The analog modules are the ladder's alone.
IOClients ladderWithRecord(IOClients clients, const ConfModule& module) {
    return module.ladder ? clients & IO_LADDER : 0;
}

} // namespace

std::bitset<CARDS / 2> remote::drivenPairs;

void IOSRdDIRed(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                std::uint8_t) {
    serve(readersOf(clients, module, rack, slot), module, rack, slot);
}

void IOSWrDORed(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                std::uint8_t) {
    serve(writersOf(clients), module, rack, slot);
}

void IOSRdAIRed(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                std::uint8_t) {
    const bool suspended = suspendedPair == rack * IOR_PAIRS + slot / 2;
    const IOClients readers = readersOf(clients, module, rack, slot);
    serve(suspended ? 0 : ladderWithRecord(readers, module), module, rack, slot);
}

void IOSWrAORed(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
                std::uint8_t) {
    const bool rests = ladderSide.getLadOutScanType() >= LadFreeze;
    serve(rests ? 0 : ladderWithRecord(clients, module), module, rack, slot);
}

/// The outputs of a frozen ladder stay, once it has begun; those of pairs that nobody uses are off.
void remote::renewOutputs() {
    const std::array<std::uint8_t, 16> off{};
    for (std::uint8_t place = 0; place < CARDS; place += 2) {
        const std::uint8_t rack = place / IO_SLOTS, slot = place % IO_SLOTS;
        ConfModule& module = IOSgetMIOArea(MioArea::Active)[place];
        if (!ksIoServerInfo[module.type].isRemote)
            IOR_PutModuleBytes(rack, slot, 0, off);
        else if (const IOClients users = usersOf(module);
                 module.direction == IO_OUTPUT && (writersOf(users) || !drivenPairs[place / 2]))
            Card(users, module, rack, slot).renewOutputs();
    }
}

void IOR_KeepOutputs() {
    for (std::uint8_t place = 0; place < CARDS; place += 2) {
        const ConfModule& module = IOSgetMIOArea(MioArea::Active)[place];
        drivenPairs[place / 2] =
            ksIoServerInfo[module.type].isRemote && module.direction == IO_OUTPUT;
    }
}

ModuleState getModuleState(std::uint8_t rack, std::uint8_t slot) {
    return isCard(rack, slot) ? asModuleSt[rack * IO_SLOTS + slot] : ModuleState{};
}

void resetModuleState(std::uint8_t rack, std::uint8_t slot) {
    if (isCard(rack, slot))
        reset(rack * IO_SLOTS + slot, Reset::Declaration);
}

void updateIORState() {
    for (std::uint8_t card = 0; card < CARDS; ++card)
        reset(card, Reset::Swap);
}

SuspendedInputs::SuspendedInputs(std::uint8_t rack, std::uint8_t slot) {
    suspendedPair = rack * IOR_PAIRS + slot / 2;
}
SuspendedInputs::~SuspendedInputs() {
    suspendedPair.reset();
}
