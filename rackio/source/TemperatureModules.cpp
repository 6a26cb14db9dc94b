// The scan's exchange with the temperature modules.
//
// Each pass takes the module's answer to the last command and gives the next: one that a client has
// queued, or the request for values. A configuration that the module has acknowledged is read back
// and compared. In configuration mode no values are asked for.

#include <rackio/Temperature.h>

#include "Handlers.h"

#include <algorithm>
#include <utility>

namespace {

enum Offset : std::uint8_t {
    ANSWER = 0,
    COMMAND = 1, ///< the module clears it when it has answered
    FAULTS = 2,
    REPORT = 3, ///< the download of a half that the module has lost
    DATA = 4,
    START = 62,
};

constexpr std::uint8_t READ_VALUES = 0x93;
constexpr std::uint8_t TEMP_UPLOAD[2] = {0x50, 0x5F};
constexpr std::uint8_t DIFFERS = 0xFF;
constexpr std::uint32_t INTERVAL_MS = 500; ///< between two sets of values that are taken
constexpr std::uint32_t SILENCE_MS = 3000; ///< without an answer, after which values are failed

/// A channel's configuration in the module's window.
struct BusChannel {
    std::uint8_t Damping, SensorClass, Connection, BurnoutSt, EngUnit;
    befloat fLowRange, fHighRange;

    bool operator==(const BusChannel&) const = default;
};
using BusHalf = std::array<BusChannel, 4>;
static_assert(sizeof(BusHalf) == 52);

BusChannel onBus(const SConfigTemp& channel) {
    return {channel.Damping, channel.SensorClass, channel.Connection, channel.BurnoutSt,
            channel.EngUnit, channel.fLowRange,   channel.fHighRange};
}

/// The half that the command of the two is for.
std::optional<std::size_t> halfOf(const std::uint8_t (&commands)[2], std::uint8_t command) {
    if (command != commands[0] && command != commands[1])
        return std::nullopt;
    return command == commands[1];
}

/// Milliseconds since the values of the module in a slot were taken.
std::array<std::uint32_t, IO_RACKS * IO_SLOTS> ulDeltaRdTemp;
/// Commands in a row that the module has not taken, up to one more than are tolerated.
std::array<std::uint8_t, IO_RACKS * IO_SLOTS> ucUntakenCommands;

/// Milliseconds since the module answered a command. One that hangs, and another type in its slot,
/// take every command and never answer.
std::array<std::uint32_t, IO_RACKS * IO_SLOTS> ulSilence;
/// What stands in the place of the answer cannot be cleared: another type shows its inputs there.
std::array<bool, IO_RACKS * IO_SLOTS> isAnotherType;

/// One step with a module that is ready. A client that does not use it has no record.
class Exchange {
public:
    bool bringsValues = false;

    Exchange(IOClients clients, const ConfModule& module, std::uint8_t rack, std::uint8_t slot)
        : _blocks(imageOfBlocks<ImageTemp>(clients, module)),
          _ladder(recordOfLadder<STemperatureIn>(clients, module)), _clients(clients), _rack(rack),
          _slot(slot), _ladderReads(ladderReads(module, placeOf(rack, slot))),
          _byBlocks(isConfiguredByBlocks()),
          _configuring(_byBlocks ? _blocks->configuring : _ladder->configuring) {}

    void ScanTemp() {
        _command = get(COMMAND);
        _report = get(REPORT);
        _answer = isAnotherType[_rack * IO_SLOTS + _slot] ? std::uint8_t{0} : get(ANSWER);
        untaken() = _command ? std::min<std::uint8_t>(untaken(), TOLERATED) + 1 : 0;
        if (_configuring)
            suspendValues();
        else
            countSilence();
        if (_command || _report)
            cancel();
        else if (takeAnswer())
            return;
        if (!_configuring)
            issueNext();
        else if (!_command && !_report)
            configureNext();
    }

private:
    std::uint8_t get(int offset) const { return IMBGetByte(_rack, _slot, offset); }
    void put(int offset, std::uint8_t value) const { IMBPutByte(value, _rack, _slot, offset); }
    std::uint32_t& sinceValues() const { return ulDeltaRdTemp[_rack * IO_SLOTS + _slot]; }
    std::uint32_t& silence() const { return ulSilence[_rack * IO_SLOTS + _slot]; }
    std::uint8_t& untaken() const { return ucUntakenCommands[_rack * IO_SLOTS + _slot]; }

    template <typename Visit>
    void forBoth(Visit visit) const {
        if (_blocks)
            visit(*_blocks);
        if (_ladder)
            visit(*_ladder);
    }
    /// For what a client finds in its inputs: frozen ones stay.
    template <typename Visit>
    void forReaders(Visit visit) const {
        if (_blocks)
            visit(*_blocks);
        if (_ladder && !ladderInputsAreFrozen())
            visit(*_ladder);
    }
    /// Without a TEMP block the blocks only list the module: a ladder that uses it goes on.
    bool isConfiguredByBlocks() const {
        const bool onlyListed =
            _blocks && _blocks->configuring && _blocks->block >= NO_BLOCK_POSITION;
        return _blocks && !(onlyListed && _ladder);
    }
    /// Of the client that configures the module.
    TempCommands pending() const { return _byBlocks ? _blocks->pending : _ladder->pending; }
    BusHalf configuration(std::size_t half) const {
        const SConfigTemp* channels = (_byBlocks ? _blocks->channel : _ladder->channel) + 4 * half;
        BusHalf wanted;
        std::transform(channels, channels + wanted.size(), wanted.begin(), onBus);
        return wanted;
    }

    /// Answers the check byte of what it has read.
    template <typename Data>
    std::uint8_t readData(Data& data) const {
        std::uint8_t offset = DATA, check = 0;
        for (std::uint8_t& byte : bytesOf(data))
            check ^= byte = get(offset++);
        return check;
    }

    void logStep(int number, std::uint8_t answer) const {
        logIf(DBG_IOS_SCAN_IN, "ScanTemp %d --> PlcCmd=%2x TmReport=%2x TmResponse=%2x ucClient=%d",
              number, _command, _report, answer, _clients);
    }

    // --- answers ---------------------------------------------------------------------------------

    /// In slow scans the module may miss as many as any other.
    static std::uint32_t longestSilence() {
        return std::max(SILENCE_MS, TOLERATED * passDuration());
    }

    /// In every step that follows a command.
    void countSilence() const {
        if (_answer == READ_VALUES || halfOf(TEMP_DOWNLOAD, _answer) ||
            halfOf(TEMP_UPLOAD, _answer))
            silence() = 0;
        else if (silence() <= longestSilence())
            silence() += passDuration();
        if (silence() > longestSilence())
            forReaders([](auto& client) { client.failed = IO_FAULT; });
    }

    /// While the module is being configured it gives no values. Where the blocks do that, the
    /// ladder's would stand still for as long as they like, and count as failed. Values from before
    /// do not last as long afterwards as those of a module that has only just fallen silent.
    void suspendValues() const {
        silence() = longestSilence() - TOLERATED * passDuration();
        sinceValues() = INTERVAL_MS;
        if (_byBlocks && _ladder) {
            if (!ladderInputsAreFrozen())
                _ladder->failed = IO_FAULT;
            readingIsMissing(placeOf(_rack, _slot)); // for as long as the blocks like
        }
    }

    /// The module has not taken the last command, or has lost a half of its configuration. With the
    /// command goes its answer, so both halves are sent again. The ladder keeps its values while
    /// the module is only late with the next ones.
    void cancel() const {
        const std::uint8_t answer = get(ANSWER);
        if (_configuring)
            logIf(DBG_IOS_SCAN_IN, "ScanTemp 4 --> ucPlcCmd=%d ucTmReport=%d ucClient=%d", _command,
                  _report, _clients);
        else
            logStep(9, answer);
        const auto lost = halfOf(TEMP_DOWNLOAD, _configuring && _report ? answer : _report);
        const bool onlyLate = !_configuring && !_report && _command == READ_VALUES;
        forBoth([&](auto& client) {
            if (lost)
                client.differs[*lost] = DIFFERS;
            if (!onlyLate)
                queueTempConfiguration(client.pending);
        });
        if (_blocks)
            _blocks->failed = IO_FAULT;
        if (_ladder && !ladderInputsAreFrozen() && (!onlyLate || untaken() > TOLERATED))
            _ladder->failed = IO_FAULT;
        if (_configuring && _ladder) {
            std::ranges::fill(_ladder->differs, DIFFERS);
            _ladder->configuring = 0;
        }
        put(REPORT, 0);
        put(COMMAND, 0);
        put(ANSWER, 0);
    }

    /// True when the answer has led to the next command.
    bool takeAnswer() {
        const auto downloaded = halfOf(TEMP_DOWNLOAD, _answer);
        const auto uploaded = halfOf(TEMP_UPLOAD, _answer);
        if ((downloaded || uploaded) && _configuring)
            logIf(DBG_IOS_SCAN_IN, "ScanTemp %d --> tm_resp=%d plc_cmd=%d", uploaded ? 1 : 0,
                  _answer, _command);
        else if (downloaded || uploaded)
            logStep(uploaded ? 7 : 8, _answer);

        if (downloaded)
            issue(TEMP_UPLOAD[*downloaded]);
        else if (uploaded)
            compare(*uploaded);
        else if (_answer == READ_VALUES && !_configuring)
            takeValuesWhenDue();
        return downloaded.has_value();
    }

    void compare(std::size_t half) const {
        BusHalf found;
        readData(found);
        const std::uint8_t differs = found == configuration(half) ? 0 : DIFFERS;
        forBoth([&](auto& client) { client.differs[half] = differs; });
        put(COMMAND, 0);
        logIf(DBG_IOS_SCAN_IN, "Upload%sBlkTemp -->  cmd=%d ucAuxRet=%d", _byBlocks ? "Cfg" : "Lad",
              TEMP_UPLOAD[half], differs);
    }

    void takeValuesWhenDue() {
        logIf(DBG_IOS_MIOCFG, "IOSRdTemp --> [%d,%d] DeltaRdTemp=%d", _rack, _slot, sinceValues());
        if (sinceValues() >= INTERVAL_MS) {
            sinceValues() = 0;
            takeValues();
        }
        sinceValues() += passDuration();
    }

    void takeValues() {
        const std::uint8_t faults = get(FAULTS);
        befloat values[8];
        const std::uint8_t check = readData(values);
        if (check != get(DATA + sizeof values)) {
            forReaders([](auto& client) { client.failed = IO_FAULT; });
            if (_ladder)
                readingIsWrong(placeOf(_rack, _slot));
            return logStep(5, READ_VALUES);
        }
        const auto take = [&](auto& client, std::uint8_t channels) {
            for (std::size_t i = 0; i < std::size(values); ++i)
                if (channels >> i & 1)
                    client.value[i] = values[i];
            client.failed = (client.failed & ~channels) | (faults & channels);
        };
        constexpr std::uint8_t ALL = 0xFF;
        if (_blocks)
            take(*_blocks, ALL);
        if (_ladder) {
            const std::uint8_t hasNot = _ladderReads ? _ladder->failed : 0;
            take(*_ladder, ladderInputsAreFrozen() ? hasNot : ALL);
            readingIsMade(placeOf(_rack, _slot));
        }
        bringsValues = true;
        logIf(DBG_IOS_SCAN_IN,
              "ScanTemp 6 --> fData[0]=%4.2f  fData[4]=%4.2f fLadData[0]=%4.2f ucStatus=%d ",
              values[0].get(), values[4].get(), _ladder ? values[0].get() : 0.0f, faults);
    }

    // --- commands --------------------------------------------------------------------------------

    void issue(std::uint8_t command) const {
        put(ANSWER, 0);
        isAnotherType[_rack * IO_SLOTS + _slot] = get(ANSWER) != 0;
        put(COMMAND, command);
        if (const auto half = halfOf(TEMP_DOWNLOAD, command)) {
            BusHalf wanted = configuration(*half);
            std::uint8_t offset = DATA, check = 0;
            for (const std::uint8_t byte : bytesOf(wanted)) {
                put(offset++, byte);
                check ^= byte;
            }
            put(offset, check);
        }
        put(START, 0xFF);
    }

    /// Answers the command that it has sent. What the blocks send replaces the ladder's
    /// configuration, which then waits for them to leave the module.
    std::optional<std::uint8_t> issuePending() const {
        const TempCommands list = pending();
        const auto command = GetCmdTemp(list);
        if (!command)
            return std::nullopt;
        logIf(DBG_IOS_SCAN_IN,
              _byBlocks ? "ChkPendingBlkCommand -->[%d,%d] GetCmdTemp=%2x Pending [%2x %2x %2x %2x]"
                        : "ChkPendingLadCommand -->[%d,%d] GetCmdTemp=%2x Pending[%2x %2x %2x %2x]",
              _rack, _slot, *command, list[0], list[1], list[2], list[3]);
        issue(*command);
        if (_byBlocks && _ladder)
            queueTempConfiguration(_ladder->pending);
        return command;
    }

    void issueNext() const {
        if (!issuePending())
            issue(READ_VALUES);
    }

    /// The ladder's configuration mode ends with its commands, that of the blocks by their word.
    void configureNext() const {
        const auto command = issuePending();
        logIf(DBG_IOS_SCAN_IN, "ScanTemp 3 --> cmd=%d ucClient=%d", command.value_or(0), _clients);
        if (command)
            return;
        put(COMMAND, 0);
        put(ANSWER, 0);
        if (_ladder)
            _ladder->configuring = 0;
    }

    ImageTemp* const _blocks;
    STemperatureIn* const _ladder;
    const IOClients _clients;
    const std::uint8_t _rack, _slot;
    const bool _ladderReads;
    const bool _byBlocks;
    const bool _configuring;
    std::uint8_t _command = 0, _report = 0, _answer = 0; ///< as the step found them
};

/// Counts a pass in which the module does not answer. It may come back without its configuration.
void missModule(ImageTemp* blocks, STemperatureIn* ladder) {
    if (ladder && ladder->notReady == TOLERATED) {
        queueTempConfiguration(ladder->pending);
        if (!ladderInputsAreFrozen())
            ladder->failed = IO_FAULT;
        ladder->configuring = 1;
    }
    if (ladder && ladder->notReady <= TOLERATED)
        ++ladder->notReady;
    if (blocks && blocks->notReady >= TOLERATED)
        blocks->failed = IO_FAULT;
    else if (blocks)
        ++blocks->notReady;
}

void logDifference(int number, const SConfigTemp& blocks, const SConfigTemp& ladder) {
    UdpLogMsg(" TempCfg --> Damping[%d]    - Blk=%d Lad=%d ", number, blocks.Damping,
              ladder.Damping);
    UdpLogMsg(" TempCfg --> SensorClass[%d]- Blk=%d Lad=%d ", number, blocks.SensorClass,
              ladder.SensorClass);
    UdpLogMsg(" TempCfg --> Connection[%d] - Blk=%d Lad=%d ", number, blocks.Connection,
              ladder.Connection);
    UdpLogMsg(" TempCfg --> BurnoutSt[%d]  - Blk=%d Lad=%d ", number, blocks.BurnoutSt,
              ladder.BurnoutSt);
    UdpLogMsg(" TempCfg --> EngUnit[%d]  - Blk=%d Lad=%d ", number, blocks.EngUnit, ladder.EngUnit);
    UdpLogMsg(" TempCfg --> fLowRange[%d]  - Blk=%4.2f Lad=%4.2f ", number, blocks.fLowRange.get(),
              ladder.fLowRange.get());
    UdpLogMsg(" TempCfg --> fHighRange[%d]  - Blk=%4.2f Lad=%4.2f ", number,
              blocks.fHighRange.get(), ladder.fHighRange.get());
}

TempComparison compareChannels(const ImageTemp& blocks, const STemperatureIn& ladder) {
    for (int number = 0; number < 8; ++number) {
        BusChannel ofLadder = onBus(ladder.channel[number]);
        ofLadder.Damping = blocks.channel[number].Damping;
        if (ofLadder == onBus(blocks.channel[number]))
            continue;
        if (DBG_IOS_MIOCFG)
            logDifference(number, blocks.channel[number], ladder.channel[number]);
        return TEMP_DIFFERENT;
    }
    return TEMP_EQUAL;
}

} // namespace

/// One step with the module for those that take part. True when it has brought new values.
static bool exchangeTemp(IOClients clients, const ConfModule& module, std::uint8_t rack,
                         std::uint8_t slot) {
    const IOClients readers = readersOf(clients, module, rack, slot);
    auto* blocks = imageOfBlocks<ImageTemp>(readers, module);
    auto* ladder = recordOfLadder<STemperatureIn>(readers, module);
    if (!blocks && !ladder)
        return false;
    if (!IMBCheckReadyStatus(rack, slot)) {
        GetModuleIDNotReady(rack, slot);
        ulDeltaRdTemp[rack * IO_SLOTS + slot] = INTERVAL_MS;
        missModule(blocks, ladder);
        return false;
    }
    if (ladder) {
        GetModuleIDReady(rack, slot);
        ladder->notReady = 0;
    }
    Exchange exchange(clients, module, rack, slot);
    exchange.ScanTemp();
    return exchange.bringsValues;
}

void IOSRdTemp(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
               std::uint8_t) {
    exchangeTemp(clients, module, rack, slot);
}

/// The answer that stands in the window was measured before, perhaps long ago. The module is asked
/// anew, and goes on with its next steps as long as it answers at once.
void RdTemp(IOClients clients, ConfModule& module, std::uint8_t rack, std::uint8_t slot,
            std::uint8_t) {
    constexpr int STEPS = 10; ///< to configure and read it
    const std::size_t place = placeOf(rack, slot);
    if (IMBGetByte(rack, slot, ANSWER) == READ_VALUES)
        IMBPutByte(0, rack, slot, ANSWER);
    if (clients == IO_BLOCKS)
        module.blocks.as<ImageTemp>()->failed = IO_FAULT; // they do not wait
    bool wasSilent = false;                               // it is so once, behind its configuration
    for (int step = 0; step < STEPS; ++step) {
        ulDeltaRdTemp[place] = INTERVAL_MS;
        if (exchangeTemp(clients, module, rack, slot) || !IMBCheckReadyStatus(rack, slot))
            return;
        const bool isSilent = IMBGetByte(rack, slot, ANSWER) == 0;
        if (IMBGetByte(rack, slot, COMMAND) != 0 || (isSilent && std::exchange(wasSilent, true)))
            break;
    }
    readingIsAsked(place);
}

void CallTempExe(const ConfModule& module) {
    executeBlock(module.blocks.as<ImageTemp>()->block);
}

void PutCmdTemp(std::uint8_t command, TempCommands pending) {
    const auto free = std::ranges::find(pending, 0);
    if (free != pending.end() && (free == pending.begin() || free[-1] != command))
        *free = command;
}

std::optional<std::uint8_t> GetCmdTemp(TempCommands pending) {
    const std::uint8_t oldest = pending[0];
    *std::shift_left(pending.begin(), pending.end(), 1) = 0;
    return oldest ? std::optional(oldest) : std::nullopt;
}

void queueTempConfiguration(TempCommands pending) {
    std::ranges::fill(pending, 0);
    std::ranges::copy(TEMP_DOWNLOAD, pending.begin());
}

TempComparison IOSchkTempCfg(const ImageTemp* blocks, const STemperatureIn* ladder) {
    const TempComparison result =
        blocks && ladder ? compareChannels(*blocks, *ladder) : TEMP_ONE_SIDE;
    logIf(DBG_IOS_MIOCFG, "IOSchkTempCfg-->pvBlkIO=%x pvLadIO=%x ucret=%d", blocks != nullptr,
          ladder != nullptr, result);
    return result;
}
