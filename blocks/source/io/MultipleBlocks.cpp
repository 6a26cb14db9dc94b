// The multiple I/O blocks: each moves the eight points of one group of the rack at once, without
// scaling, simulation or limit alarms. SMAI and SMDI read them, SMAO and SMDO write them.
//
// Each output has a fault state of its own, and belongs to the blocks while its input is linked.

#include <Platform/Log.h>
#include <blocks/Cascade.h>
#include <blocks/FBAccess.h>
#include <blocks/RackPoint.h>
#include <blocks/Types.h>
#include <blocks/names/Io.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>

namespace blocks {

namespace {

using namespace names;

constexpr std::uint8_t POINTS = 8;
// The parameter tables must keep the first of the eight points at relative index 8. isLinked adds
// a point number to it and writeInput subtracts it, so index 11 is point 3. A row put in ahead of
// the points would make both work on the wrong one.
constexpr std::uint16_t FIRST_POINT = 8; ///< relative index

struct GroupStatic : BlockStatic {
    be16 channel = 0;
};

template <typename Value>
struct GroupDynamic : BlockDynamic {
    // Every point starts as out of service with value 0. In the output blocks this inherited array
    // holds the inputs, not what goes to the module.
    std::array<Value, POINTS> points = allOf<POINTS>(Value{BAD_OUT_OF_SERVICE, 0});
};

constexpr Rows kEvents{kUpdateEvent, kBlockAlarm};

// Channel 0 means that the block has no group, and then it may not run. Binding is a template
// argument so that bind and rebind cannot differ: the inputs pass BIND, the outputs BIND_ALL.
template <class Core, HcChannelType Type, std::uint8_t Binding>
struct Group {
    static bool mayRun(Run<Core>& run) { return run.s.channel != 0; }
    static void remove(Run<Core>& run) { releasePoint(run.s.channel, Type); }
    static void rebind(Run<Core>& run) { rebindPoint(run.s.channel, Type, Binding); }
    static FBWriteResult bind(BlockWrite& write) { return bindGroup(write, Type, Binding); }
};

// --- inputs --------------------------------------------------------------------------------------

/// Other blocks may read single points of the group too, but not its first.
template <class Core, typename Value, HcChannelType Type>
struct MultipleInput : Group<Core, Type, BIND> {
    using Static = GroupStatic;
    using Dynamic = GroupDynamic<Value>;
    using Run = blocks::Run<Core>;

    static constexpr auto rowsWith(const ParameterName (&outputs)[POINTS], WriteRule byHand) {
        return Rows{
            parameter<&GroupStatic::channel>(CHANNEL, MultipleInput::bind, VIEW_4),
            elements<&Dynamic::points>(outputs, byHand, VIEW_1 | VIEW_3, Role::Output),
            kEvents,
        };
    }

    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }

    static void run(Run& run) {
        // Returning here skips the reading of the group, so the module does not overwrite values
        // set by hand.
        if (isSetByHand(run.s, run.d))
            return markOutputs(run, manualStatus());
        // Combined with |= so that errors noted earlier in the same execution are kept.
        run.errors |= readGroup(run.s.channel, std::span(run.d.points));
    }
};

struct SMai : MultipleInput<SMai, FloatStatus, HcChannelType::Ai> {
    static constexpr Rows parameters =
        rowsWith({OUT_1, OUT_2, OUT_3, OUT_4, OUT_5, OUT_6, OUT_7, OUT_8}, rules::floatValue<MAN>);
};

struct SMdi : MultipleInput<SMdi, DiscreteStatus, HcChannelType::Di> {
    static constexpr Rows parameters =
        rowsWith({OUT_D1, OUT_D2, OUT_D3, OUT_D4, OUT_D5, OUT_D6, OUT_D7, OUT_D8},
                 rules::whileTargetManOrOos<rules::noSuchElement<WRITE_READ_ONLY, rules::any>>);
};

// --- outputs -------------------------------------------------------------------------------------

template <typename Value>
struct OutputsStatic : GroupStatic {
    /// Bit n: output n takes its value in fault state; bit 8 + n: also at a restart.
    bits16 moOpts = 0;
    // One setting for all eight points. The time that has run is kept for each point by itself, in
    // faultTimes.
    befloat fsafeTime = 0.0f;
    // Holds only the value part of a point, without a status. SMAO passes the array to the module
    // as it is, while SMDO packs it into one octet first.
    std::array<decltype(Value::value), POINTS> fsafeVal{};
};

// The inherited points are the inputs. Each execution works out outputs from them, and only
// outputs is sent to the module.
template <typename Value>
struct OutputsDynamic : GroupDynamic<Value> {
    std::uint8_t fstateStatus = 0; ///< bit n: output n is in fault state
    std::array<Value, POINTS> outputs = allOf<POINTS>(Value{BAD_OUT_OF_SERVICE, 0});
    std::array<befloat, POINTS> faultTimes{}; ///< seconds for which each input has failed
};

bool isLinked(const Block& block, std::uint8_t point) {
    return CheckInputLinked(block.slot, FIRST_POINT + point);
}

/// Outside a download, a module that the ladder uses too must have the linked points free.
bool mayTakeGroup(const Block& block, std::uint16_t channel, SlotHolder holder) {
    // Channel 0 takes no group, so giving a channel up is not held back by the state of the
    // module.
    if (IOSIsDownloading(IO_BLOCKS) || channel == 0)
        return true;
    // Only a module with both holders needs the test of each point below. One held by another
    // client is refused, and with the remaining holders getFlagHcBlkOnline decides.
    if (holder != SlotHolder::Both)
        return holder != SlotHolder::OtherClient && getFlagHcBlkOnline();
    bool any = false;
    for (std::uint8_t point = 0; point < POINTS; ++point) {
        if (!isLinked(block, point))
            continue;
        // One linked point that is not left to the blocks refuses the whole group, since the
        // channel is taken as a whole or not at all.
        if (!isLeftToBlocks(outputOf(channel, point)))
            return false;
        any = true;
    }
    // Without a single linked input this is false, so on a module with both holders the links have
    // to exist before the channel is written.
    return any;
}

template <class Core, typename Value, HcChannelType Type>
struct MultipleOutput : Group<Core, Type, BIND_ALL> {
    using Static = OutputsStatic<Value>;
    using Dynamic = OutputsDynamic<Value>;
    using Run = blocks::Run<Core>;

    static bool logsDetails() { return DBG_BLOCKS_MIOCFG && Type == HcChannelType::Do; }

    static FBWriteResult writeChannel(BlockWrite& write) {
        // A result other than zero counts as a refusal here, so WRITE_DONE has to be 0.
        if (const FBWriteResult refusal = checkChannelWrite(write))
            return refusal;
        const std::uint16_t wanted = write.value<be16>();
        const IOChannel at(wanted);
        const SlotHolder holder = chkRackSlot(at.rack, at.slot, IO_BLOCKS).holder;
        const bool may = mayTakeGroup(write.block, wanted, holder);
        if (logsDetails())
            UdpLogMsg("MdoTreatChannelControllers --> [%d,%d] ucRet=%d chann=%d HcBlkOnline=%d "
                      "ucConfOK=%d",
                      at.rack, at.slot, static_cast<int>(holder), wanted, getFlagHcBlkOnline(),
                      may);
        // bind is reached only when the general check and mayTakeGroup have both agreed. Otherwise
        // the host gets WRITE_BAD_INDEX and the group is not bound.
        return may ? MultipleOutput::bind(write) : WRITE_BAD_INDEX;
    }

    /// With the announcements of its links.
    static FBWriteResult writeInput(BlockWrite& write) {
        // The announcement of a link arrives as a write with a subindex of its own. All other
        // writes follow the usual rule for inputs.
        if (write.subindex != SUB_LINK_ANNOUNCED)
            return rules::noSuchElement<Core::NO_SUCH_ELEMENT, rules::input>(write);
        const std::uint16_t channel = Run{write.block}.s.channel;
        const auto point = static_cast<std::uint8_t>(write.relativeIndex - FIRST_POINT);
        // An announced value of 1 means linked, any other value not linked. Without a channel
        // there is no output to follow; claimPoints makes up for it when CHANNEL is written, as it
        // looks at the links again.
        if (channel != 0)
            followLink(Core::NAME, outputOf(channel, point), write.value<std::uint8_t>() == 1);
        return WRITE_DONE;
    }

    static constexpr auto rowsWith(const ParameterName (&inputs)[POINTS],
                                   const ParameterName (&faultValues)[POINTS]) {
        return Rows{
            parameter<&GroupStatic::channel>(CHANNEL, writeChannel, VIEW_4),
            elements<&Dynamic::points>(inputs, writeInput, VIEW_1 | VIEW_3, Role::Input),
            parameter<&Static::moOpts>(MO_OPTS, rules::whileTargetOos<rules::any>, VIEW_4),
            parameter<&Static::fsafeTime>(FSAFE_TIME, rules::any, VIEW_4),
            elements<&Static::fsafeVal>(faultValues, rules::any, VIEW_4),
            parameter<&Dynamic::fstateStatus>(FSTATE_STATUS, rules::readOnly, VIEW_1 | VIEW_3),
            kEvents,
        };
    }

    static void claimPoints(const Run& run) {
        // The test of the channel stands in the loop condition, so a block without a group claims
        // nothing. Outputs whose input is not linked are passed over.
        for (std::uint8_t point = 0; run.s.channel != 0 && point < POINTS; ++point) {
            const bool linked = isLinked(run, point);
            if (logsDetails())
                UdpLogMsg("MdoAddMioPoint --> uiChannel=%d ucRetLink=%d", run.s.channel.get(),
                          linked);
            if (linked)
                ownPoint(Core::NAME, outputOf(run.s.channel, point), "ERROR!!! ");
        }
    }

    /// The module keeps the fault-state values too, for its restart.
    static void written(Run& run, std::uint16_t relativeIndex) {
        // The result of find is used without a test, so relativeIndex must be that of a row in the
        // table.
        const Parameter& parameter = *run.type.find(relativeIndex);
        if (parameter.name == CHANNEL)
            claimPoints(run);
        // Only this block's own static parameters can change what the module keeps for a fault.
        // Dynamic and common ones, and a block without a channel, end here.
        if (run.s.channel == 0 || !parameter.isStatic || relativeIndex < COMMON_PARAMETERS)
            return;
        // The upper octet of MO_OPTS becomes a mask with one bit for each output: 0x0500 gives
        // 0x05, which selects outputs 0 and 2. Mask and values are both written after each such
        // change, so they stay in step.
        HcWrConfig(run.s.channel, HC_FAULT_SELECT, static_cast<std::uint8_t>(run.s.moOpts >> 8));
        HcWrConfig(run.s.channel, HC_FAULT_VALUE, Core::faultValues(run.s));
    }

    static HcResult write(const Run& run) {
        return HcConvOut(run.s.channel, std::span<const Value>(run.d.outputs));
    }
    static void putBack(Run& run) {
        if (run.s.channel != 0)
            write(run);
    }

    /// The outputs go on from what the group has: after a restart, and on a new channel.
    static void readBack(Run& run) {
        // The fault values serve only to give the buffer its type and size; a successful read
        // replaces them. faultValues returns a copy, so the settings themselves are not touched.
        auto group = Core::faultValues(run.s); // of the same form
        // Without a channel, or when the read fails, the outputs keep their values.
        if (run.s.channel == 0 || HcRdConfig(run.s.channel, HC_OUTPUT, memoryOf(group)) != HC_DONE)
            return;
        // Analog groups come as an array, discrete ones as an octet with a bit for each point:
        // 0x05 sets outputs 0 and 2 to 1 and the others to 0. Only values are taken over, not
        // statuses.
        for (std::uint8_t point = 0; point < POINTS; ++point)
            if constexpr (requires { group[point]; })
                run.d.outputs[point].value = group[point];
            else
                run.d.outputs[point].value = group >> point & 1;
    }

    static void before(Run& run) {
        // Has to come before run, which writes all eight outputs in one go. An output that follow
        // leaves alone during its delay is then sent with the value the group already has.
        readBack(run);
        // An input that still dates from before the restart gets its fault value if its upper
        // option bit is set, for example bit 10 for point 2. Its status stays as it was.
        for (std::uint8_t point = 0; point < POINTS; ++point)
            if ((run.s.moOpts >> (8 + point) & 1) && isFromBeforeRestart(run, FIRST_POINT + point))
                run.d.points[point].value = run.s.fsafeVal[point];
        if (!IOSAwaitsHcBlock(IO_BLOCKS))
            return;
        if (DBG_BLOCKS_MIOCFG)
            UdpLogMsg("%sEXE --> ucHcBlkChangeIO", Type == HcChannelType::Ao ? "MAO" : "MDO");
        claimPoints(run);
    }

    // Goes together with run, which answers the mode LO by putting every output in fault state.
    static void modeInput(Run& run) { run.d.modeInput.honoursFaultState = 1; }

    static void enterFaultState(Run& run, std::uint8_t point) {
        Value& output = run.d.outputs[point];
        run.d.fstateStatus |= 1 << point;
        // The status is GOOD although the input failed, because the output now has a value chosen
        // for the fault. Without the option bit below, that value is the last one.
        output.status = GOOD;
        if (run.s.moOpts >> point & 1)
            output.value = run.s.fsafeVal[point];
    }

    /// For FSAFE_TIME an output whose input fails stays as it is.
    static void follow(Run& run, std::uint8_t point) {
        const Value& input = run.d.points[point];
        // A quality of zero, whatever its substatus, counts as a failure only while ucInitPrm is
        // 0. Statuses that cascadeFails recognises count regardless of it.
        const bool fails =
            cascadeFails(input.status) || ((input.status & QUALITY) == 0 && ucInitPrm == 0);
        // Called for working inputs too, each time with the point's own time, and asked before
        // either branch can change the output.
        if (FaultStateDelay{run.s.fsafeTime, run.dt()}.waits(fails, run.d.faultTimes[point]))
            return;
        if (fails)
            enterFaultState(run, point);
        else
            run.d.outputs[point] = input;
    }

    static void run(Run& run) {
        // In modes other than AUTO and LO nothing is written to the module, and FSTATE_STATUS
        // keeps its last state.
        const std::uint8_t mode = run.s.mode.actual;
        if (mode != AUTO && mode != LO)
            return;
        // Built anew in each execution, so a point that has recovered loses its bit. If only
        // points 1 and 4 are in fault state, the result is 0x12.
        run.d.fstateStatus = 0;
        for (std::uint8_t point = 0; point < POINTS; ++point)
            mode == AUTO ? follow(run, point) : enterFaultState(run, point);
        // A single call sends the whole group, after all eight outputs are settled.
        run.errors |= errorOf(write(run), ERR_OUTPUT_FAILURE);
    }
};

struct SMao : MultipleOutput<SMao, FloatStatus, HcChannelType::Ao> {
    static constexpr char NAME[] = "Mao";
    // Hosts can see this difference: writing an element that an input does not have gives
    // WRITE_READ_ONLY here and WRITE_DONE at SMdo.
    static constexpr FBWriteResult NO_SUCH_ELEMENT = WRITE_READ_ONLY;
    static constexpr Rows parameters = rowsWith({IN_1, IN_2, IN_3, IN_4, IN_5, IN_6, IN_7, IN_8},
                                                {FSAFE_VAL1, FSAFE_VAL2, FSAFE_VAL3, FSAFE_VAL4,
                                                 FSAFE_VAL5, FSAFE_VAL6, FSAFE_VAL7, FSAFE_VAL8});

    // Must return by value, since readBack uses the result as its buffer and writes into it.
    static auto faultValues(const Static& s) { return s.fsafeVal; }
};

struct SMdo : MultipleOutput<SMdo, DiscreteStatus, HcChannelType::Do> {
    static constexpr char NAME[] = "Mdo";
    static constexpr FBWriteResult NO_SUCH_ELEMENT = WRITE_DONE;
    static constexpr Rows parameters =
        rowsWith({IN_D1, IN_D2, IN_D3, IN_D4, IN_D5, IN_D6, IN_D7, IN_D8},
                 {FSAFE_VAL_D1, FSAFE_VAL_D2, FSAFE_VAL_D3, FSAFE_VAL_D4, FSAFE_VAL_D5,
                  FSAFE_VAL_D6, FSAFE_VAL_D7, FSAFE_VAL_D8});

    // Any value other than 0 counts as on. With 0, 1, 0, 5 in the first four points and 0 in the
    // rest, the result is 0x0A.
    static std::uint8_t faultValues(const Static& s) {
        std::uint8_t bits = 0;
        for (std::uint8_t point = 0; point < POINTS; ++point)
            bits |= (s.fsafeVal[point] != 0) << point;
        return bits;
    }
};

// Holds what the four registrations have in common, so a change here reaches all of them.
constexpr Registration multiple(const char* mnemonic, const char* purpose, std::uint32_t ddItem,
                                std::uint16_t profile, std::uint8_t modes) {
    return {.mnemonic = mnemonic,
            .purpose = purpose,
            .ddItem = ddItem,
            .profile = profile,
            .executionTime = 32,
            .blockClass = BlockClass::FBIo,
            .modes = modes};
}

} // namespace

constinit const BlockType kSmaiBlock = blockType<SMai>(
    multiple("SMAI", "eight analog inputs at once", 0x800209B0, 0x0130, OOS | MAN | AUTO));
constinit const BlockType kSmdiBlock = blockType<SMdi>(
    multiple("SMDI", "eight discrete inputs at once", 0x80020970, 0x012E, OOS | MAN | AUTO));
// The output blocks offer no MAN, unlike the input blocks. LO is not listed either, yet run
// handles it.
constinit const BlockType kSmaoBlock = blockType<SMao>(
    multiple("SMAO", "eight analog outputs at once", 0x800209D0, 0x0131, OOS | AUTO));
constinit const BlockType kSmdoBlock = blockType<SMdo>(
    multiple("SMDO", "eight discrete outputs at once", 0x80020990, 0x012F, OOS | AUTO));

} // namespace blocks
