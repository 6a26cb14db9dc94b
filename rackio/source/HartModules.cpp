// The scan's exchange with the HART modules.
//
// A pass either moves the currents of all eight loops, or visits the next loops that have a device
// and reads what the device tells; ucScanType says which. A visit also sends what the clients want
// the module to have, for every loop.
//
// The module shows pages with functions. Selecting one starts a stream of bytes through one port.

#include "Handlers.h"

#include <bsp/KeptMemory.h>

#include <algorithm>
#include <utility>

NV_COLDZ std::uint8_t ucMaxPagePerCard;

namespace {

enum Offset : std::uint8_t { PAGE = 0, FUNCTION = 1, PORT = 2, WATCHDOG = 3 };

/// Of each kind but MODULE and STORE there are eight, one for each loop.
enum Page : std::uint8_t { MODULE = 0, LOOP = 1, BURST = 9, STORE = 17, COMMAND = 18 };

enum Function : std::uint8_t {
    STATUS = 0,
    FRAME = 1,
    STORE_SETTINGS = 1,
    DEVICES = 4,
    VARIABLES = 4,
    CURRENT = 0x3C,
    MESSAGE = 0x43,
    IDENTITY = 0x63,
    CODES = 0x99,
    SAFE_BEHAVIOUR = 0xA3,
};

// What the functions send.

struct BusVariable {
    befloat value;
    std::uint8_t status;
    be16 unit;
};
struct BusStatus {
    std::uint8_t command;
    HartCounters counters;
};
struct BusIdentity {
    HartText tag;
    befloat lowerRange, upperRange;
    std::uint8_t protocolRevision;
    be16 manufacturer, distributor, deviceType;
    std::uint8_t unused[4];
    std::uint8_t softwareRevision, deviceRevision, profile;
};
static_assert(sizeof(BusVariable) == 7 && sizeof(BusStatus) == 4 && sizeof(BusIdentity) == 54);

/// The loop that the module in a slot visits next, from 0 on.
std::array<std::uint8_t, IO_RACKS * IO_SLOTS> ucNextPage;

/// One pass of a module in which some of its clients take part. One that does not use it has no
/// record.
class Pass {
public:
    Pass(IOClients clients, IOClients active, const ConfModule& module, std::uint8_t rack,
         std::uint8_t slot)
        : _module(module), _outputs(module.type == IO_8HARTOUT), _active(active),
          _blocks(imageOfBlocks<ImageHart>(clients, module)),
          _ladder(recordOfLadder<SAnalogHart>(clients, module)), _rack(rack), _slot(slot) {}

    /// Does `work` when a client takes part and the module answers.
    template <typename Work>
    void run(Work work) {
        if (!activeBlocks() && !activeLadder())
            return;
        const bool ready = IMBCheckReadyStatus(_rack, _slot);
        if (activeBlocks())
            _blocks->faults = ready ? 0 : IO_FAULT;
        if (activeLadder())
            _ladder->status = ready ? 0 : IO_FAULT;
        if (!ready)
            return missModule();
        if (activeLadder())
            GetModuleIDReady(_rack, _slot);
        feedWatchdog();
        work(*this);
    }

    void readCurrents() {
        for (std::uint8_t loop = 0; loop < HART_LOOPS; ++loop)
            if (!_outputs)
                store(loop, HART_CURRENT, read<BusVariable>(LOOP + loop, CURRENT));
            else if (ladderTakesOutput(loop))
                _ladder->channel[loop].value[HART_CURRENT] =
                    read<BusVariable>(LOOP + loop, CURRENT).value;
    }

    /// Image and record then have what is on the wire: who gets a loop next goes on from there. But
    /// while a loop is nobody's yet, the ladder's record keeps what its program has given it.
    void writeCurrents() {
        for (std::uint8_t loop = 0; loop < HART_LOOPS; ++loop) {
            const std::uint8_t owner = ownerOfCurrent(loop);
            befloat current;
            if (owner == IO_LADDER && activeLadder())
                current = _ladder->channel[loop].value[HART_CURRENT];
            else if (owner == IO_BLOCKS && activeBlocks())
                current = pointsInFaultState(_blocks->faultSelection) >> loop & 1
                              ? _blocks->faultValues[loop]
                              : _blocks->loops[loop].variables[HART_CURRENT].value;
            else if (owner == 0)
                current = read<BusVariable>(LOOP + loop, CURRENT).value;
            else
                continue;
            if (owner != 0) {
                write(LOOP + loop, CURRENT, current);
                if (_blocks)
                    send(_blocks->loops[loop].variables[HART_CURRENT].status);
            }
            if (_ladder && owner != 0)
                _ladder->channel[loop].value[HART_CURRENT] = current;
            if (_blocks)
                _blocks->loops[loop].variables[HART_CURRENT].value = current;
        }
    }

    /// Loops without a device do not count, but after a whole round the pass ends.
    void visitNext() {
        std::uint8_t& next = ucNextPage[_rack * IO_SLOTS + _slot];
        for (int steps = 0, visited = 0; steps <= HART_LOOPS && visited < ucMaxPagePerCard;
             ++steps) {
            visited += visit(next);
            next = (next + 1) % HART_LOOPS;
        }
    }

    /// Leaves what the module has been told as it is, unless the ladder needs its own variables.
    void readAllDevices() {
        bool isToldSettings = !activeLadder();
        for (std::uint8_t loop = 0; loop < HART_LOOPS; ++loop)
            if (const auto counters = findDevice(loop)) {
                if (!std::exchange(isToldSettings, true))
                    renewSettings();
                readDevice(loop, *counters);
            }
        if (activeLadder())
            readingIsMade(placeOf(_rack, _slot));
    }

    void sendRequests() {
        for (std::uint8_t loop = 0; _blocks && loop < HART_LOOPS; ++loop) {
            HartLoop& image = _blocks->loops[loop];
            if (!_ladder && takeRequest(HART_SEND_CODES, loop))
                write(LOOP + loop, CODES, image.codes);
            if (!_ladder && _outputs && takeRequest(HART_SEND_SAFE_BEHAVIOUR, loop)) {
                write(LOOP + loop, SAFE_BEHAVIOUR, image.safeBehaviour);
                storeSettings();
            }
            if (takeRequest(HART_SEND_FRAME, loop))
                write(COMMAND + loop, FRAME, image.frame);
            if (takeRequest(HART_SEND_COMMAND_STATUS, loop))
                write(COMMAND + loop, STATUS, image.commandStatus);
        }
    }

private:
    bool activeBlocks() const { return _blocks && (_active & IO_BLOCKS); }
    bool activeLadder() const { return _ladder && (_active & IO_LADDER); }

    std::uint8_t ownerOfCurrent(std::uint8_t loop) const {
        return _module.owners[loop * HART_VARIABLES + HART_CURRENT];
    }
    /// Of a loop that is nobody's yet the ladder takes what is on the wire before its program runs.
    /// Only once: then its record has what the program gives, which is never 0.
    bool ladderTakesOutput(std::uint8_t loop) const {
        return activeLadder() && ownerOfCurrent(loop) == 0 &&
               (isNewForLadder(placeOf(_rack, _slot)) ||
                _ladder->channel[loop].value[HART_CURRENT] == 0.0f);
    }

    // --- the module's streams --------------------------------------------------------------------

    void select(int page, Function function) const {
        IMBPutByte(static_cast<std::uint8_t>(page), _rack, _slot, PAGE);
        IMBPutByte(function, _rack, _slot, FUNCTION);
    }
    template <typename T>
    void receive(T& value) const {
        for (std::uint8_t& byte : bytesOf(value))
            byte = IMBGetByte(_rack, _slot, PORT);
    }
    template <typename T>
    void send(T value) const {
        for (const std::uint8_t byte : bytesOf(value))
            IMBPutByte(byte, _rack, _slot, PORT);
    }
    template <typename T>
    T read(int page, Function function) const {
        T value;
        select(page, function);
        receive(value);
        return value;
    }
    template <typename T>
    void write(int page, Function function, const T& value) const {
        select(page, function);
        send(value);
    }

    /// Tells the module for how many seconds it may hear nothing: three macrocycles.
    void feedWatchdog() const {
        const std::uint32_t seconds = blocksSide.SmGetTargetFbMacrocycle() / 32 * 3 / 1000;
        IMBPutByte(static_cast<std::uint8_t>(std::clamp(seconds, 1u, 255u)), _rack, _slot,
                   WATCHDOG);
    }

    void storeSettings() const { write(STORE, STORE_SETTINGS, std::uint8_t{9}); }

    // --- the clients' records --------------------------------------------------------------------

    void store(std::uint8_t loop, std::uint8_t variable, const BusVariable& from) const {
        if (_blocks) {
            _blocks->loops[loop].variables[variable] = {from.status, from.value};
            _blocks->loops[loop].units[variable] = from.unit;
        }
        if (_ladder && ladderTakes(_ladder->channel[loop].status[variable])) {
            _ladder->channel[loop].status[variable] = from.status;
            _ladder->channel[loop].value[variable] = from.value;
        }
    }
    /// Frozen inputs take only what they have not had before.
    bool ladderTakes(std::uint8_t statusBefore) const {
        return !ladderInputsAreFrozen() ||
               (statusBefore == HART_OUT_OF_SERVICE && ladderReads(_module, placeOf(_rack, _slot)));
    }

    /// What the device has told of itself is read again when one is there.
    void forgetDevice(std::uint8_t loop) const {
        if (_blocks) {
            _blocks->loops[loop].device = NO_HART_DEVICE;
            _blocks->known &= static_cast<std::uint8_t>(~(1 << loop));
        }
    }

    /// The values stay. An output's current is the client's own.
    void missModule() const {
        if (!_outputs || activeLadder())
            GetModuleIDNotReady(_rack, _slot);
        const std::uint8_t variables = _outputs ? HART_CURRENT : HART_VARIABLES;
        for (std::uint8_t loop = 0; loop < HART_LOOPS; ++loop) {
            logIf(DBG_IOS_SCAN_IN && !_outputs,
                  "IOSERVER --> IOSRdHart[%d,%d] NOT READY RdySt=%d ucClient=%d trdpos=%d", _rack,
                  _slot, 1, _active, _blocks ? _blocks->loops[loop].block : NO_BLOCK_POSITION);
            if (_ladder && !ladderInputsAreFrozen())
                std::fill_n(_ladder->channel[loop].status, variables, HART_OUT_OF_SERVICE);
            for (std::uint8_t variable = 0; _blocks && variable < variables; ++variable) {
                _blocks->loops[loop].variables[variable].status = HART_OUT_OF_SERVICE;
                _blocks->loops[loop].units[variable] = 0;
            }
            forgetDevice(loop);
        }
    }

    bool takeRequest(HartRequest request, std::uint8_t loop) const {
        const std::uint32_t bit = request << loop;
        const bool requested = _blocks->requests & bit;
        _blocks->requests &= ~bit;
        return requested;
    }

    // --- a visit ---------------------------------------------------------------------------------

    /// False when the loop has no device.
    bool visit(std::uint8_t loop) {
        const auto counters = findDevice(loop);
        if (!counters)
            return false;
        renewSettings();
        readDevice(loop, *counters);
        return true;
    }

    void renewSettings() {
        checkSettings();
        sendRequests();
        sendSettingsOfLadder();
    }

    /// The counters of the loop's device; without one its variables are cleared.
    std::optional<HartCounters> findDevice(std::uint8_t loop) {
        const HartCounters counters = read<BusStatus>(LOOP + loop, STATUS).counters;
        const auto devices = read<std::uint8_t>(MODULE, DEVICES);
        if (_blocks) {
            _blocks->loops[loop].counters.status = counters.status;
            _blocks->devices = devices;
        }
        if (devices >> loop & 1)
            return counters;
        for (std::uint8_t variable = 0; variable < HART_CURRENT; ++variable)
            store(loop, variable, {0.0f, HART_OUT_OF_SERVICE, 0});
        if (_blocks)
            _blocks->loops[loop].counters.identity = counters.identity;
        forgetDevice(loop);
        return std::nullopt;
    }

    /// A module that has lost a setting gets it again: the ladder's, when that uses it.
    void checkSettings() const {
        for (std::uint8_t loop = 0; loop < HART_LOOPS; ++loop) {
            const auto codes = read<HartCodes>(LOOP + loop, CODES);
            const auto safe = _outputs ? read<std::uint8_t>(LOOP + loop, SAFE_BEHAVIOUR) : 0;
            if (_ladder) {
                SHart& wanted = _ladder->channel[loop];
                if (!std::ranges::equal(codes, wanted.VarC) || (_outputs && safe != wanted.sb))
                    wanted.enabled = 1;
                continue;
            }
            if (codes != _blocks->loops[loop].codes)
                _blocks->requests |= HART_SEND_CODES << loop;
            if (_outputs && safe != _blocks->loops[loop].safeBehaviour)
                _blocks->requests |= HART_SEND_SAFE_BEHAVIOUR << loop;
        }
    }

    void sendSettingsOfLadder() const {
        bool sent = false;
        for (std::uint8_t loop = 0; _ladder && loop < HART_LOOPS; ++loop) {
            SHart& wanted = _ladder->channel[loop];
            if (!wanted.enabled)
                continue;
            wanted.enabled = 0;
            write(LOOP + loop, CODES, std::to_array(wanted.VarC));
            if (_outputs)
                write(LOOP + loop, SAFE_BEHAVIOUR, wanted.sb);
            sent = true;
        }
        if (sent && _outputs)
            storeSettings();
    }

    void readDevice(std::uint8_t loop, const HartCounters& counters) const {
        const auto variables = read<std::array<BusVariable, HART_CURRENT>>(LOOP + loop, VARIABLES);
        for (std::uint8_t variable = 0; variable < variables.size(); ++variable)
            store(loop, variable, variables[variable]);
        if (!_blocks)
            return;
        HartLoop& image = _blocks->loops[loop];
        const bool known = _blocks->known >> loop & 1;
        if (!known || counters.message != image.counters.message)
            image.device.message = read<HartText>(LOOP + loop, MESSAGE);
        if (!known || counters.identity != image.counters.identity)
            readIdentity(loop, image.device);
        image.counters = counters;
        _blocks->known |= static_cast<std::uint8_t>(1 << loop);

        image.commandStatus = read<std::uint8_t>(COMMAND + loop, STATUS);
        if (image.commandStatus == HART_ANSWERED)
            receive(image.answer);
    }

    void readIdentity(std::uint8_t loop, HartDeviceInfo& device) const {
        constexpr std::uint8_t WITH_ALL_BURST_RECORDS = 7;
        const auto told = read<BusIdentity>(LOOP + loop, IDENTITY);
        device.tag = told.tag;
        device.lowerRange = told.lowerRange;
        device.upperRange = told.upperRange;
        device.identity = {.protocolRevision = told.protocolRevision,
                           .deviceRevision = told.deviceRevision,
                           .softwareRevision = told.softwareRevision,
                           .deviceType = told.deviceType,
                           .manufacturer = told.manufacturer,
                           .distributor = told.distributor,
                           .profile = told.profile};
        select(BURST + loop, STATUS);
        if (told.protocolRevision == WITH_ALL_BURST_RECORDS)
            receive(device.burst);
        else
            receive(device.burst[0]);
    }

    const ConfModule& _module;
    const bool _outputs;
    const IOClients _active; ///< the clients that take part
    ImageHart* const _blocks;
    SAnalogHart* const _ladder;
    const std::uint8_t _rack, _slot;
};

/// A client's last word on its outputs cannot wait for a pass that may never come.
bool outputsAreFinal(IOClients clients) {
    const bool blocksEnterFaultState =
        ucBlkOutScanType == OutScanFault || ucBlkOutScanType == OutScanPowerUp;
    return ((clients & IO_BLOCKS) && blocksEnterFaultState) ||
           ((clients & IO_LADDER) && ladderSide.getLadOutScanType() == LadStop);
}

} // namespace

void IOSRdHart(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
               std::uint8_t) {
    const IOClients readers = readersOf(clients, module, rack, slot);
    Pass(clients, readers, module, rack, slot).run([](Pass& pass) {
        ucScanType == 0 ? pass.readCurrents() : pass.visitNext();
    });
}

void IOSWrHart(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
               std::uint8_t) {
    Pass(clients, writersOf(clients), module, rack, slot).run([&](Pass& pass) {
        if (ucScanType == 0 || outputsAreFinal(clients))
            pass.writeCurrents();
        if (ucScanType != 0)
            pass.visitNext();
    });
}

void RdHart(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
            std::uint8_t) {
    const IOClients readers = readersOf(clients, module, rack, slot);
    Pass(clients, readers, module, rack, slot).run([](Pass& pass) {
        pass.readCurrents();
        pass.readAllDevices();
    });
}

void CallTbhExe(const ConfModule& module) {
    const ImageHart& image = *module.blocks.as<ImageHart>();
    for (const HartLoop& loop : image.loops)
        executeBlock(loop.block);
}
