// The transducer of one loop of a HART module: what the device on it tells, what the module is to
// fetch from it, and a way for hosts to send it any command.
//
// What the device tells is read from the module's image when a host asks. A command takes some
// scans: its frame goes to the image, the module scan sends it, and the execution that finds the
// answer raises HART_IND.
//
// RRSGP names the loop, or says that STRATEGY does. The field diagnostics are kept, not computed.

#include "io/ExecutionClock.h"
#include "io/Transducer.h"

#include <blocks/Shell.h>
#include <blocks/Types.h>
#include <blocks/names/Io.h>
#include <rackio/HartImage.h>
#include <rackio/ModuleAreas.h>

namespace blocks {

namespace {

using Octets = Opaque<TYPE_OCTET_STRING, 256>;
using bits32 = Opaque<TYPE_BIT_STRING, 4>;
using u8 = std::uint8_t;

// The members must stay in the order in which the TypeOf specialisation below lists their types.
// The same goes for the other records here.
struct HartIndication {
    u8 unacknowledged;
    u8 state;
    be64 timeStamp;
    be16 kind;
    Octets response;
};
struct Thresholds {
    std::array<befloat, 6> milliampere;
};
struct DiagnosticAlarm {
    u8 unacknowledged;
    u8 state;
    be64 timeStamp;
    be32 subcode;
    u8 value;
};
// Hosts may write simulated and enable, but found is kept by writeDiagnosticSimulation.
struct DiagnosticSimulation {
    bits32 simulated;
    bits32 found;
    u8 enable;
};

} // namespace

// The specialisations interrupt the unnamed namespace because a template of the surrounding
// namespace cannot be specialised inside it.
template <>
struct TypeOf<HartIdentity>
    : RecordType<175, HartIdentity, u8, u8, u8, u8, be16, be16, be16, u8, u8> {};
template <>
struct TypeOf<HartBurstControl>
    : RecordType<183, HartBurstControl, u8, u8, u8, u8, u8, u8, u8, u8, u8, u8, u8, u8, be16, be16,
                 befloat, befloat, u8, u8, u8, u8, befloat> {};
template <>
struct TypeOf<HartIndication> : RecordType<184, HartIndication, u8, u8, be64, be16, Octets> {};
template <>
struct TypeOf<Thresholds>
    : RecordType<179, Thresholds, befloat, befloat, befloat, befloat, befloat, befloat> {};
template <>
struct TypeOf<DiagnosticAlarm> : RecordType<87, DiagnosticAlarm, u8, u8, be64, be32, u8> {};
template <>
struct TypeOf<DiagnosticSimulation> : RecordType<89, DiagnosticSimulation, bits32, bits32, u8> {};

namespace {

using namespace names;

constexpr std::uint32_t TBH_DD_ITEM = 0x80023400;
// Set by takeAnswer and replaced in the next execution, when followCommand reads the status from
// the image again.
constexpr u8 ANSWER_TAKEN = 5; ///< beside HartCommandStatus
// The first 16 entries of HART_DIAG_MAP belong to the block; hosts can change only those after
// them.
constexpr std::size_t FIXED_DIAGNOSTICS = 16;
constexpr std::uint32_t COMMAND_PATIENCE_MS = 10000;

struct TbhStatic : BlockStatic {
    HartIdentity expected{};
    u8 indicationPriority = 0;
    // The list fills the 16 fixed entries; the 16 that hosts may write start as 0.
    std::array<u8, 32> diagnosticsMap{253, 1,  2,  6,   7,   8,   57,  59,
                                      73,  77, 78, 105, 240, 255, 255, 255};
    be16 badAfter = 0; ///< seconds; 0 never
    be16 uncertainAfter = 0;
    // Unused places hold HART_UNUSED_CODE here and are translated only in the copy that
    // sendSettings makes for the module.
    HartCodes codes = allOf<8>(HART_UNUSED_CODE);
    std::array<u8, HART_VARIABLES> directions{1, 1, 1, 1, 0, 0, 0, 0, 1};
    Thresholds thresholds{{20.6f, 20.45f, 3.85f, 3.75f, 21.0f, 3.9f}};
    bits16 ackOption = 0;
    be16 fdVersion = 1;
    std::array<bits32, 8> fdMapsAndMasks{};
    std::array<u8, 4> fdPriorities{};
    // Hosts can set 1 or 2. It is sent to the module only if that is of the type IO_8HARTOUT.
    u8 safeBehaviour = 1;
    // The loop as the host named it, or BY_STRATEGY. The code that works with the loop uses bound
    // instead.
    be16 rrsgp = 0;
    be16 bound = 0; ///< the loop that the block has, whatever RRSGP and STRATEGY say
    be32 trailingDdItem = TBH_DD_ITEM;
};

struct TbhDynamic : BlockDynamic {
    std::array<be16, 3> transducer{}; ///< directory, type and its version
    u8 xdError = 0;
    be32 collectionDirectory = 0;
    Octets command{};
    Octets response{};
    HartIndication indication{};
    be64 timeStamp = 0;
    std::array<bits32, 4> fdActive{};
    std::array<DiagnosticAlarm, 4> fdAlarms{};
    DiagnosticSimulation fdSimulation{};
    be16 fdRecommendation = 0;

    // A copy of the status in the image, refreshed by each execution that has a loop. Between
    // executions it also tells writeCommand whether a command is still under way.
    u8 commandStatus = HART_TIMED_OUT;
    be32 commandAge = 0; ///< ms since the frame was written
    // The counters as last seen. followCounters takes any difference from the module's as news.
    HartCounters counters{0, 0xFD, 0xFD};
    HartText message{};
    be32 valuesAge = 0; ///< ms since the device's last news
};

using TbhBlock = BlockOf<TbhStatic, TbhDynamic>;

// --- the loop ------------------------------------------------------------------------------------

/// Without a loop, one that has no device.
const HartLoop& loopOf(const Block& block) {
    const std::uint16_t bound = TbhBlock{block}.s.bound;
    const IOChannel at(bound);
    // The type is tested before the area is read as a HART image, so an area of another form is
    // never interpreted as one. In both cases the result is a reference to an existing loop, and
    // callers need no null test.
    return isHartType(moduleType(bound)) ? declaredModule(at).area.as<ImageHart>()->loops[at.group]
                                         : ksWiredHart.loops[0];
}

/// The ladder's settings go before the block's; null where it does not use the module.
const SHart* loopOfLadder(const TbhStatic& s) {
    const IOChannel at(s.bound);
    // There are three ways to null: no loop or no active module, a module that is not HART, and a
    // module without a ladder record.
    const ConfModule* module =
        s.bound != 0 ? IOSgetMIOAreaRS(MioArea::Active, at.rack, at.slot) : nullptr;
    const auto* record =
        module && isHartType(module->type) ? module->ladder.as<SAnalogHart>() : nullptr;
    return record ? &record->channel[at.group] : nullptr;
}

/// Puts an item into the image, and has the module scan send it.
template <typename T>
void send(const TbhStatic& s, HcItem item, const T& value, HartRequest request) {
    // The item must be in the image before the request is raised, or the scan could send the old
    // content.
    HcWrConfig(s.bound, item, value);
    // Each loop has its own bit within a kind of request, so the request is shifted by the group:
    // for group 3, by three places.
    HcWrConfig(s.bound, HC_REQUESTS, be32{request << IOChannel(s.bound).group});
}

void sendSettings(const TbhStatic& s) {
    if (s.bound == 0)
        return;
    // Works on a copy, so hosts still read back the unused codes that they wrote.
    HartCodes codes = s.codes;
    std::ranges::replace(codes, HART_UNUSED_CODE, HART_NO_VARIABLE);
    // Comparing with the image keeps an unchanged setting from being sent in every execution. It
    // also sends the setting again when the image has come to differ, for example on a new loop.
    if (codes != configurationOf<HartCodes>(s.bound, HC_VARIABLE_CODES))
        send(s, HC_VARIABLE_CODES, codes, HART_SEND_CODES);
    if (moduleType(s.bound) == IO_8HARTOUT &&
        s.safeBehaviour != configurationOf<u8>(s.bound, HC_SAFE_BEHAVIOUR))
        send(s, HC_SAFE_BEHAVIOUR, s.safeBehaviour, HART_SEND_SAFE_BEHAVIOUR);
}

/// Times stop at the end of their range.
void age(const TbhBlock& tbh) {
    // Taking the elapsed time uses it up, so both times have to grow in the same call.
    const std::uint32_t passed = takeElapsedMilliseconds(tbh);
    // Adds no more than the room left: a time 5 below the maximum grows by 5 even if 20 ms have
    // passed, instead of starting again near 0.
    for (be32* time : {&tbh.d.commandAge, &tbh.d.valuesAge})
        *time += std::min(passed, UINT32_MAX - *time);
}

// --- what is read from elsewhere -----------------------------------------------------------------

template <auto Value>
using ValueOf = std::invoke_result_t<decltype(Value), const Block&, std::uint16_t>;

// The value is kept in a static so that a reference to it outlives the call. There is one for each
// function, not for each row or block: HART_PV and HART_SV share theirs, and a caller must be done
// with one value before asking for the next.
template <auto Value>
ValueOf<Value>& copyOf(const Block& block, std::uint16_t relativeIndex) {
    static ValueOf<Value> value;
    return value = Value(block, relativeIndex);
}

/// A row whose value a function gives, by the block and the row's relative index.
template <auto Value>
constexpr Parameter shown(ParameterName name, int views, WriteRule write = rules::readOnly,
                          bool isStatic = false) {
    return elsewhere<ValueOf<Value>, copyOf<Value>>(name, isStatic, write, views);
}

/// A device that has been silent for too long makes the statuses worse.
FloatStatus variable(const Block& block, std::uint16_t relativeIndex) {
    constexpr u8 UNCERTAIN_LAST_USABLE = 0x44;
    const TbhBlock tbh{block};
    // Without a loop nothing is read and NO_VALUE is what the host sees.
    std::array<FloatStatus, HART_VARIABLES> all = allOf<HART_VARIABLES>(NO_VALUE);
    if (tbh.s.bound != 0)
        readGroup(tbh.s.bound, std::span(all));
    // The place in the table selects the variable: HART_PV gives 0, HART_SV 1 and ANALOG_VALUE 8.
    // These rows must stay together and in this order.
    FloatStatus value = all[relativeIndex - block.type.indexOf(HART_PV)];
    // A limit of 0 switches the test off. Whole seconds are compared, so a limit of 30 is still
    // kept at 30999 ms and exceeded at 31000 ms.
    const auto exceeds = [&](std::uint32_t seconds) {
        return seconds != 0 && tbh.d.valuesAge / 1000 > seconds;
    };
    // The limit for bad is tested first, so it wins when both are exceeded. A status that is
    // already bad stays as it is, and an uncertain one can only turn bad.
    if (value.status >= UNCERTAIN && exceeds(tbh.s.badAfter))
        value.status = BAD_DEVICE_FAILURE;
    else if (value.status >= GOOD && exceeds(tbh.s.uncertainAfter))
        value.status = UNCERTAIN_LAST_USABLE;
    return value;
}

template <auto Member>
auto ofDevice(const Block& block, std::uint16_t) {
    // Returns a copy of the member, which copyOf then stores.
    return loopOf(block).device.*Member;
}
HartBurstControl burstControl(const Block& block, std::uint16_t relativeIndex) {
    // As with the variables, the row's distance from the first one is the index, so the four burst
    // rows must follow one another.
    return loopOf(block).device.burst[relativeIndex - block.type.indexOf(HART_BURST_CTRL_1)];
}
auto units(const Block& block, std::uint16_t) {
    return loopOf(block).units;
}
auto variableNames(const Block&, std::uint16_t) {
    return allOf<HART_VARIABLES>(Text<32>::of(""));
}
u8 communicates(const Block& block, std::uint16_t) {
    const u8 status = TbhBlock{block}.d.commandStatus;
    // Tests a range, so it depends on the order of the values in HartCommandStatus. ANSWER_TAKEN
    // is no member of that type but is compared in the same way.
    return status >= HART_WAITING && status <= HART_ANSWERED;
}
HartCodes codesInForce(const Block& block, std::uint16_t) {
    const TbhStatic& s = TbhBlock{block}.s;
    const SHart* ladder = loopOfLadder(s);
    // Shows what applies, which need not be what the block has stored: where the ladder has a
    // record for the loop, its codes come first.
    return ladder ? std::to_array(ladder->VarC) : s.codes;
}
u8 safeBehaviourInForce(const Block& block, std::uint16_t) {
    const TbhStatic& s = TbhBlock{block}.s;
    const SHart* ladder = loopOfLadder(s);
    return ladder ? ladder->sb : s.safeBehaviour;
}

// --- writes --------------------------------------------------------------------------------------

bool namesLoop(std::uint16_t channel) {
    // 0 is allowed because it stands for giving up the loop.
    return channel == 0 || IOChannel(channel).point == IO_WHOLE_GROUP;
}

bool bind(const TbhBlock& tbh, std::uint16_t wanted) {
    // Must be remembered before bindTransducer is called, since that gets tbh.s.bound itself and
    // not a copy.
    const std::uint16_t before = tbh.s.bound;
    if (!bindTransducer(tbh, HcChannelType::Hart, tbh.s.bound, wanted))
        return false;
    // Binding the same loop again leaves the times, the command status and the response alone.
    if (wanted != before) {
        // Uses up the time passed so far. Without it the next call of age would add time from the
        // former loop to the age that is set to 0 here.
        age(tbh);
        tbh.d.valuesAge = 0;
        tbh.d.commandStatus = HART_TIMED_OUT;
        // Only the first octet of the former loop's response is cleared.
        tbh.d.response.octets[0] = 0;
    }
    return true;
}

/// A channel that names no whole group is taken and changes nothing.
FBWriteResult writeRrsgp(BlockWrite& write) {
    const TbhBlock tbh{write.block};
    const std::uint16_t wanted = write.value<be16>();
    // Comes before the shortcut below, so a write that is not allowed is refused even if it would
    // change nothing.
    if (const FBWriteResult refusal = checkChannelWrite(write))
        return refusal;
    if (wanted == tbh.s.rrsgp || !namesLoop(wanted))
        return WRITE_DONE;
    // BY_STRATEGY first gives up the present loop. A new one is bound when STRATEGY is written.
    if (!bind(tbh, wanted == BY_STRATEGY ? 0 : wanted))
        return WRITE_BAD_INDEX;
    // Stored only once the binding has succeeded, so after a refusal RRSGP still shows the former
    // choice.
    tbh.s.rrsgp = wanted;
    return WRITE_DONE;
}

FBWriteResult writeStrategy(BlockWrite& write) {
    const TbhBlock tbh{write.block};
    const std::uint16_t wanted = write.value<be16>();
    // Unless RRSGP hands the choice to STRATEGY, this is an ordinary parameter and any value is
    // stored.
    if (tbh.s.rrsgp != BY_STRATEGY)
        return write.store();
    // The host is told that the write was done, but neither the loop nor STRATEGY changes.
    if (!namesLoop(wanted))
        return WRITE_DONE;
    if (!bind(tbh, wanted))
        return WRITE_BAD_INDEX;
    tbh.s.strategy = wanted;
    return WRITE_DONE;
}

FBWriteResult writeCommand(BlockWrite& write) {
    const TbhBlock tbh{write.block};
    // Only one command can be under way, as the image has one place for frame and answer. A second
    // one is refused until the first is answered or has timed out.
    const bool busy =
        tbh.d.commandStatus == HART_WAITING || tbh.d.commandStatus == HART_IN_PROGRESS;
    // The store stands first in the condition, so HART_CMD shows the new octets even when the
    // command is then refused.
    if (write.store() != WRITE_DONE || busy || tbh.s.bound == 0)
        return WRITE_BAD_INDEX;
    HartFrame frame;
    // Only as many octets as a frame has go to the module; the rest of HART_CMD stays in the
    // block.
    std::copy_n(tbh.d.command.octets.begin(), frame.size(), frame.begin());
    send(tbh.s, HC_COMMAND, frame, HART_SEND_FRAME);
    // Follows the frame, so the status does not say waiting before there is a frame to send. The
    // block's own copy is set in the same step, which makes it busy at once.
    send(tbh.s, HC_COMMAND_STATUS, tbh.d.commandStatus = HART_WAITING, HART_SEND_COMMAND_STATUS);
    // Takes off the time before this write, so that the patience for the new command starts at 0.
    age(tbh);
    tbh.d.commandAge = 0;
    return WRITE_DONE;
}

bool isLadders(const TbhStatic& s) {
    return s.bound != 0 && IOSchkOwner(s.bound, IO_LADDER);
}

FBWriteResult writeCodes(BlockWrite& write) {
    TbhStatic& s = TbhBlock{write.block}.s;
    // While the ladder owns the loop its settings apply, so the block's cannot be changed.
    if (isLadders(s))
        return WRITE_REFUSED;
    // The row shows a computed value, so the write has to name the member that it is meant for.
    const FBWriteResult result = write.storeInto(&s.codes);
    // Sends the codes at once instead of in the next execution. If the store failed, the codes are
    // as before and the comparison in sendSettings decides.
    sendSettings(s);
    return result;
}

FBWriteResult writeSafeBehaviour(BlockWrite& write) {
    TbhStatic& s = TbhBlock{write.block}.s;
    const auto value = write.value<u8>();
    if (isLadders(s))
        return WRITE_REFUSED;
    // Only stored here; the next execution sends it by way of sendSettings.
    return value == 1 || value == 2 ? write.storeInto(&s.safeBehaviour) : WRITE_OUT_OF_RANGE;
}

FBWriteResult writeDiagnosticsMap(BlockWrite& write) {
    auto& map = write.target<std::array<u8, 32>>();
    // Subindices count from 1, so 17 is the first entry that may be written by itself.
    if (write.subindex != SUB_WHOLE)
        return write.subindex > FIXED_DIAGNOSTICS ? write.store() : WRITE_BAD_INDEX;
    // The first 16 octets of a whole write are passed over without an error. The data must be as
    // long as the map, because its length sets how much is copied.
    std::ranges::copy(write.data.subspan(FIXED_DIAGNOSTICS), &map[FIXED_DIAGNOSTICS]);
    return WRITE_DONE;
}

FBWriteResult writeDiagnosticAlarm(BlockWrite& write) {
    if (write.subindex != 1 && write.subindex != SUB_WHOLE)
        return write.subindex == SUB_INTERNAL ? WRITE_DONE : WRITE_READ_ONLY;
    // The acknowledgement is the first octet of the record, so the same test serves a write of
    // element 1 and one of the whole. The other elements of a whole write are ignored.
    if (write.value<u8>() != ACKNOWLEDGED)
        return WRITE_BAD_INDEX;
    write.target<DiagnosticAlarm>().unacknowledged = ACKNOWLEDGED;
    return WRITE_DONE;
}

FBWriteResult writeDiagnosticSimulation(BlockWrite& write) {
    if (write.subindex == 2)
        return WRITE_READ_ONLY;
    auto& simulation = write.target<DiagnosticSimulation>();
    // Saved and put back around the store, so that a write of the whole record cannot change it.
    // Writes to that element alone have been refused above.
    const bits32 found = simulation.found;
    write.store();
    simulation.found = found;
    return WRITE_DONE;
}

FBWriteResult withoutEffect(BlockWrite&) {
    return WRITE_DONE;
}
constexpr WriteRule anyElement = rules::noSuchElement<WRITE_DONE, rules::any>;

// --- the block -----------------------------------------------------------------------------------

struct Tbh {
    using Static = TbhStatic;
    using Dynamic = TbhDynamic;
    using Run = blocks::Run<Tbh>;

    // Replaces the usual rule for STRATEGY, since a write to it may have to bind a loop.
    static constexpr auto common =
        commonWith(parameter<&BlockStatic::strategy>(STRATEGY, writeStrategy, VIEW_4));

    // The functions behind the shown rows find their element by a row's distance from HART_PV or
    // HART_BURST_CTRL_1. A new row must not be put in between the rows that are counted this way.
    static constexpr Rows parameters{
        kUpdateEvent,
        kBlockAlarm,
        element<&TbhDynamic::transducer, 0>(TRANSDUCER_DIRECTORY, rules::readOnly),
        element<&TbhDynamic::transducer, 1>(TRANSDUCER_TYPE, rules::readOnly,
                                            VIEW_1 | VIEW_2 | VIEW_3 | VIEW_4),
        element<&TbhDynamic::transducer, 2>(TRANSDUCER_TYPE_VER, rules::readOnly, VIEW_2 | VIEW_4),
        parameter<&TbhDynamic::xdError>(XD_ERROR, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&TbhDynamic::collectionDirectory>(COLLECTION_DIRECTORY, rules::readOnly),
        parameter<&TbhStatic::expected>(HART_EXPD_DEV_INFO, anyElement, VIEW_2),
        shown<ofDevice<&HartDeviceInfo::identity>>(HART_ACTL_DEV_INFO, VIEW_3),
        parameter<&TbhDynamic::command>(HART_CMD, writeCommand),
        parameter<&TbhDynamic::response>(HART_RESP, rules::readOnly),
        parameter<&TbhDynamic::indication>(HART_IND, rules::updateEvent)
            .reports(Alert::DeviceStatus, HART_IND_PRI)
            .withoutReports(),
        shown<communicates>(HART_COM_STAT, 0),
        parameter<&TbhStatic::indicationPriority>(HART_IND_PRI, rules::range<0, 2>, VIEW_4),
        parameter<&TbhStatic::diagnosticsMap>(HART_DIAG_MAP, writeDiagnosticsMap, VIEW_2),
        parameter<&TbhDynamic::timeStamp>(HART_TSTAMP, rules::readOnly, VIEW_1),
        parameter<&TbhStatic::badAfter>(HART_BAD_TMOUT, rules::any, VIEW_4),
        parameter<&TbhStatic::uncertainAfter>(HART_UNC_TMOUT, rules::any, VIEW_4),
        shown<codesInForce>(HART_VAR_CODES8, VIEW_4, writeCodes, true),
        shown<variable>(HART_PV, VIEW_1),
        shown<variable>(HART_SV, VIEW_1),
        shown<variable>(HART_TV, VIEW_1),
        shown<variable>(HART_QV, VIEW_1),
        shown<variable>(HART_5V, VIEW_1),
        shown<variable>(HART_6V, VIEW_1),
        shown<variable>(HART_7V, VIEW_1),
        shown<variable>(HART_8V, VIEW_1),
        shown<variable>(ANALOG_VALUE, VIEW_1),
        shown<units>(VAR_UNITS9, VIEW_4),
        shown<variableNames>(VAR_NAMES9, 0, withoutEffect),
        parameter<&TbhStatic::directions>(VAR_DIR9, withoutEffect, VIEW_4),
        shown<ofDevice<&HartDeviceInfo::upperRange>>(HART_URL, VIEW_2),
        shown<ofDevice<&HartDeviceInfo::lowerRange>>(HART_LRL, VIEW_2),
        parameter<&TbhStatic::thresholds>(IO_THRESHOLD, anyElement, VIEW_2),
        parameter<&TbhStatic::ackOption>(ACK_OPTION, rules::masked<0x0F80>, VIEW_4),
        parameter<&TbhStatic::fdVersion>(FD_VER, rules::readOnly, VIEW_4),
        elements<&TbhDynamic::fdActive>(
            {FD_FAIL_ACTIVE, FD_OFFSPEC_ACTIVE, FD_MAINT_ACTIVE, FD_CHECK_ACTIVE}, rules::readOnly,
            VIEW_1 | VIEW_3),
        elements<&TbhStatic::fdMapsAndMasks>({FD_FAIL_MAP, FD_OFFSPEC_MAP, FD_MAINT_MAP,
                                              FD_CHECK_MAP, FD_FAIL_MASK, FD_OFFSPEC_MASK,
                                              FD_MAINT_MASK, FD_CHECK_MASK},
                                             rules::any, VIEW_4),
        elements<&TbhDynamic::fdAlarms>({FD_FAIL_ALM, FD_OFFSPEC_ALM, FD_MAINT_ALM, FD_CHECK_ALM},
                                        writeDiagnosticAlarm),
        elements<&TbhStatic::fdPriorities>(
            {FD_FAIL_PRI, FD_OFFSPEC_PRI, FD_MAINT_PRI, FD_CHECK_PRI}, rules::range<0, 15>, VIEW_4),
        parameter<&TbhDynamic::fdSimulation>(FD_SIMULATE, writeDiagnosticSimulation, VIEW_3),
        parameter<&TbhDynamic::fdRecommendation>(FD_RECOMMEN_ACT, rules::readOnly, VIEW_1 | VIEW_3),
        shown<burstControl>(HART_BURST_CTRL_1, VIEW_4),
        shown<burstControl>(HART_BURST_CTRL_2, VIEW_4),
        shown<burstControl>(HART_BURST_CTRL_3, VIEW_4),
        shown<burstControl>(HART_BURST_CTRL_4, VIEW_4),
        shown<safeBehaviourInForce>(SAFE_BEHAVIOR, 0, writeSafeBehaviour, true),
        parameter<&TbhStatic::rrsgp>(RRSGP, writeRrsgp),
    };

    static void written(Run& run, std::uint16_t relativeIndex) {
        // The result of find is used without a test, so relativeIndex must belong to a row of this
        // block.
        if (run.type.find(relativeIndex)->name == MODE_BLK)
            followTarget(run, run.s.bound);
    }

    static void powerUp(Run& run) {
        // The one dynamic value that survives; everything else goes back to its initial value two
        // lines below.
        const std::uint8_t previousTarget = run.d.modeInput.previousTarget;
        // Uses up the time that has passed, so that the times reset below do not begin with it.
        age(run);
        run.d = {};
        run.d.modeInput.previousTarget = previousTarget;
    }

    // Binding 0 gives the loop back and clears what is known of its command.
    static void remove(Run& run) { bind(run, 0); }

    /// Of BLOCK_ERR's second octet only the mode's bit is made anew.
    static void before(Run& run) { run.errors = run.d.blockErr & 0xFF00 & ~ERR_OUT_OF_SERVICE; }

    static void followCounters(Run& run) {
        const auto counters = configurationOf<HartCounters>(run.s.bound, HC_COUNTERS);
        // A changed status counter is the sign that the device has been heard. It sets the time
        // stamp and ends the silence that variable judges statuses by.
        if (counters.status != run.d.counters.status) {
            run.d.timeStamp = shellSide.ReadAppTime();
            run.d.valuesAge = 0;
        }
        // Raises the static revision, so that hosts which watch it notice that another identity
        // has been reported.
        if (counters.identity != run.d.counters.identity)
            ++run.s.stRev;
        // The text is fetched only when its counter has moved, not in every execution.
        if (counters.message != run.d.counters.message)
            run.d.message = configurationOf<HartText>(run.s.bound, HC_MESSAGE);
        // Stored last, as all three comparisons above need the former counters.
        run.d.counters = counters;
    }

    static void takeAnswer(Run& run) {
        TbhDynamic& d = run.d;
        // The answer comes through the same item that carried the frame. It has to be copied
        // before the status goes to idle below.
        HcRdConfig(run.s.bound, HC_COMMAND, d.response.octets);
        // UPDATE_NOT_REPORTED marks the indication as new. It carries a copy of the response, so
        // it keeps this answer when HART_RESP is later cleared.
        d.indication = {ACKNOWLEDGED, UPDATE_NOT_REPORTED, shellSide.ReadAppTime(), 1, d.response};
        d.commandStatus = ANSWER_TAKEN;
        // The image gets idle while the block keeps ANSWER_TAKEN until its next execution, so this
        // answer is not taken twice.
        send(run.s, HC_COMMAND_STATUS, HART_IDLE, HART_SEND_COMMAND_STATUS);
    }

    static void followCommand(Run& run) {
        TbhDynamic& d = run.d;
        d.commandStatus = configurationOf<u8>(run.s.bound, HC_COMMAND_STATUS);
        const bool waits = d.commandStatus == HART_WAITING || d.commandStatus == HART_IN_PROGRESS;
        // Tested before the patience, so an answer that is found after more than 10 seconds is
        // still taken.
        if (d.commandStatus == HART_ANSWERED) {
            takeAnswer(run);
        } else if (waits && d.commandAge > COMMAND_PATIENCE_MS) {
            // At exactly 10000 ms the block still waits. Beyond that it sets the status to timed
            // out in the image as well as here, and so ends its busy state.
            send(run.s, HC_COMMAND_STATUS, d.commandStatus = HART_TIMED_OUT,
                 HART_SEND_COMMAND_STATUS);
            d.response.octets[0] = 0;
        }
    }

    static void run(Run& run) {
        // Comes first, so that the times are up to date when followCommand compares them. It is
        // also called without a loop, which keeps idle time from piling up.
        age(run);
        if (run.s.bound == 0)
            return;
        // Repeated in each execution, and cheap as long as the image agrees with the settings.
        sendSettings(run.s);
        followCounters(run);
        followCommand(run);
    }
};

} // namespace

// The DD item is the same constant that trailingDdItem starts with.
constinit const BlockType kTbhBlock = transducerType<Tbh>({
    .mnemonic = "TBH",
    .purpose = "one loop of a HART module, with its device",
    .ddItem = TBH_DD_ITEM,
    .profile = 0x014C,
    .profileRevision = 0x0101,
    .executionTime = 0,
    .periodOfExecution = 0,
    .blockClass = BlockClass::Trd,
    .tellsOfModule = true,
});

} // namespace blocks
