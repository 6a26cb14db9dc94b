// The integrator: the total of two flows, each a rate or a running count of pulses.
//
// The total is reset at a setpoint, at the end of a period or on demand, and what it was stays in a
// snapshot. Flow that was taken while an input was not good is totalled on its own too; its share
// decides the quality of OUT.

#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

// Begins at 1, so that 0 means that no type has been chosen; mayRun() then keeps the block from
// running.
enum IntegType : std::uint8_t {
    UP_AUTOMATIC = 1,
    UP_ON_DEMAND,
    DOWN_AUTOMATIC,
    DOWN_ON_DEMAND,
    PERIODIC,
    ON_DEMAND,
    PERIODIC_AND_ON_DEMAND,
};

/// INTEG_OPTS
enum IntegOption : std::uint16_t {
    IN_1_IS_COUNTER = 1 << 0,
    // Has to stay the bit next to IN_1_IS_COUNTER, because takeIncrement() reaches it by a shift.
    IN_2_IS_COUNTER = 1 << 1,
    FLOW_FORWARD = 1 << 2,
    FLOW_REVERSE = 1 << 3,
    USE_UNCERTAIN = 1 << 4,
    USE_BAD = 1 << 5,
    CARRY = 1 << 6,
    ADD_ZERO_IF_BAD = 1 << 7,
    CONFIRM_RESET = 1 << 8,
};
constexpr std::uint16_t INTEG_OPTIONS = 0x03FF;

// Indexed by the time unit less 1, from second to day.
constexpr float SECONDS_PER_UNIT[] = {1, 60, 3600, 86400};
/// How long OUT_TRIP stays at least, and how long a reset keeps the next one off, in seconds.
constexpr float HOLD_TIME = 5;
// The counters wrap here: 999999 is followed by 0.
constexpr float COUNTER_RANGE = 1e6f;
constexpr float MOST_RESETS = 999999;

struct IntgStatic : BlockStatic {
    befloat totalSp = 0.0f;
    Scale outRange = PERCENT_SCALE;
    bits16 statusOpts = 0;
    std::array<std::uint8_t, 2> timeUnit{};
    // Applied to the second flow only, to bring it into the units of the first.
    befloat unitConv = 1.0f;
    std::array<befloat, 2> pulseVal{};
    std::uint8_t integType = 0;
    bits16 integOpts = 0;
    befloat clockPer = 0.0f;
    befloat preTrip = 0.0f;
    befloat nReset = 0.0f;
    befloat goodLim = 0.0f;
    befloat uncertLim = 0.0f;
    befloat outageLim = 0.0f;

    // The periodic types and ON_DEMAND count neither up nor down; they have no trips.
    bool countsUp() const { return integType == UP_AUTOMATIC || integType == UP_ON_DEMAND; }
    bool countsDown() const { return integType == DOWN_AUTOMATIC || integType == DOWN_ON_DEMAND; }
};

/// What is too small to change a total waits here until it has grown.
struct Residual {
    befloat waiting = 0.0f;

    /// What would take the total beyond the numbers is dropped.
    void add(befloat& total, float addend) {
        // At a total of 1000000, an addend of 0.01 is one part in 100 million and waits. Once
        // about 0.11 has gathered, the total takes it.
        const float before = total, rest = waiting + addend;
        if (!isNumber(before + rest))
            return;
        // A total of 0 has no ratio to compare with, so the addend itself is measured.
        if (std::abs(before == 0 ? rest : rest / before) > 1e-7)
            total = before + rest;
        // Keeps what rounding took or gave. Floats near 1000000 are 0.0625 apart, so 0.11 is added
        // as 0.125 and about -0.015 goes on waiting.
        waiting = rest - (total - before);
    }
};

/// The last usable value of an input.
struct Reading {
    befloat value = 0.0f;
    // Whether `value` may be the start of a counter's step.
    std::uint8_t taken = 0;
};

struct IntgDynamic : BlockDynamic {
    FloatStatus out = NO_VALUE;
    std::array<FloatStatus, 2> in{NO_VALUE, NO_VALUE};
    std::array<DiscreteStatus, 2> revFlow{NO_DISCRETE_VALUE, NO_DISCRETE_VALUE};
    DiscreteStatus outTrip = NO_DISCRETE_VALUE;
    DiscreteStatus outPtrip = NO_DISCRETE_VALUE;
    DiscreteStatus resetIn = NO_DISCRETE_VALUE;
    DiscreteStatus resetConfirm = NO_DISCRETE_VALUE;
    befloat stotal = 0.0f;
    befloat rtotal = 0.0f;
    befloat srtotal = 0.0f;
    befloat ssp = 0.0f;
    befloat pctIncl = 0.0f;
    std::uint8_t opCmdInt = 0;

    std::array<Reading, 2> readings;
    // The sum of all amounts without their signs, so that flow back and forth does not cancel out.
    // It is the base for PCT_INCL.
    befloat absoluteTotal = 0.0f;
    Residual outResidual, absoluteResidual, rejectedResidual;
    // Where OUT was put by the last reset; while OUT still equals it, a demand has nothing to
    // reset.
    befloat resetValue = 0.0f;
    befloat sinceReset = 0.0f;
    be64 inPeriod = 0; ///< 1/32 ms: seconds in a float would drift over a day
    befloat sinceTrip = 0.0f;
    // Set by an automatic reset that left OUT_TRIP on; releaseTrip() then clears the output when
    // its time is over.
    std::uint8_t tripAwaitsRelease = 0;

    void markOutputs(std::uint8_t status) {
        out.status = outTrip.status = outPtrip.status = status;
    }
};

using IntgBlock = BlockOf<IntgStatic, IntgDynamic>;

// Runs from 999999 on to 1, not to 0.
void countReset(const IntgBlock& intg) {
    intg.s.nReset = intg.s.nReset >= MOST_RESETS ? 1 : intg.s.nReset + 1;
}

// --- writes --------------------------------------------------------------------------------------

template <WriteRule Rule>
FBWriteResult asReset(BlockWrite& write) {
    // Only a write that was carried out counts. Nothing but N_RESET changes here: no snapshot is
    // taken, as Reset() would do.
    const FBWriteResult result = Rule(write);
    if (result == WRITE_DONE)
        countReset(IntgBlock{write.block});
    return result;
}

// Outside of OOS and Man the write is answered as done, but nothing is stored.
FBWriteResult rejectedTotal(BlockWrite& write) {
    const bool manual = write.block.staticArea.mode.target & (OOS | MAN);
    return manual ? asReset<rules::any>(write) : WRITE_DONE;
}

FBWriteResult preTripOutput(BlockWrite& write) {
    // The value is the last byte of the data, and is checked only where the write includes it.
    const bool hasValue = write.subindex == 2 || write.subindex == SUB_WHOLE;
    return write.storeIf(!hasValue || write.data.back() <= 1);
}

FBWriteResult resetCommand(BlockWrite& write) {
    // A purely periodic total takes no demands: 0 and 1 are answered as done without being stored,
    // and other values still go to the range rule.
    const bool ignored =
        IntgBlock{write.block}.s.integType == PERIODIC && write.value<std::uint8_t>() <= 1;
    return ignored ? WRITE_DONE : rules::range<0, 1>(write);
}

// --- the block -----------------------------------------------------------------------------------

struct Intg {
    using Static = IntgStatic;
    using Dynamic = IntgDynamic;
    using Run = blocks::Run<Intg>;
    static constexpr bool quietOutOfService = true;

    // Writes to OUT and RTOTAL go through asReset, so they count in N_RESET. The range of
    // INTEG_TYPE rests on the first and last enumerators.
    static constexpr Rows parameters{
        parameter<&IntgStatic::totalSp>(TOTAL_SP, rules::notNegative, VIEW_1 | VIEW_3),
        outputRow<&IntgDynamic::out>(OUT, asReset<rules::floatValue<MAN>>),
        parameter<&IntgStatic::outRange>(OUT_RANGE, rules::scale<AUTO>, VIEW_2),
        kGrantDeny,
        parameter<&IntgStatic::statusOpts>(STATUS_OPTS, rules::options<UNCERTAIN_IF_MAN>, VIEW_4),
        elements<&IntgDynamic::in>({IN_1, IN_2}, rules::input, VIEW_1 | VIEW_3, Role::Input),
        outputRow<&IntgDynamic::outTrip>(OUT_TRIP, rules::noSuchElement<WRITE_DONE, rules::any>),
        outputRow<&IntgDynamic::outPtrip>(OUT_PTRIP, preTripOutput),
        elements<&IntgStatic::timeUnit>({TIME_UNIT1, TIME_UNIT2},
                                        rules::whileSettledManOrOos<rules::range<1, 4>>, VIEW_2),
        parameter<&IntgStatic::unitConv>(UNIT_CONV, rules::positive, VIEW_4),
        elements<&IntgStatic::pulseVal>({PULSE_VAL1, PULSE_VAL2},
                                        rules::whileSettledManOrOos<rules::notNegative>, VIEW_4),
        elements<&IntgDynamic::revFlow>({REV_FLOW1, REV_FLOW2}, rules::discreteInput<1>,
                                        VIEW_1 | VIEW_3, Role::Input),
        inputRow<&IntgDynamic::resetIn>(RESET_IN, rules::discreteInput<1>),
        parameter<&IntgDynamic::stotal>(STOTAL, rules::readOnly, VIEW_3),
        parameter<&IntgDynamic::rtotal>(RTOTAL, rejectedTotal, VIEW_1 | VIEW_3),
        parameter<&IntgDynamic::srtotal>(SRTOTAL, rules::readOnly, VIEW_3),
        parameter<&IntgDynamic::ssp>(SSP, rules::readOnly, VIEW_3),
        parameter<&IntgStatic::integType>(
            INTEG_TYPE, rules::range<UP_AUTOMATIC, PERIODIC_AND_ON_DEMAND>, VIEW_4)
            .means<IntegType>(),
        parameter<&IntgStatic::integOpts>(INTEG_OPTS, rules::masked<INTEG_OPTIONS>, VIEW_4)
            .means<IntegOption>(),
        parameter<&IntgStatic::clockPer>(CLOCK_PER, rules::notNegative, VIEW_4),
        parameter<&IntgStatic::preTrip>(PRE_TRIP, rules::notNegative, VIEW_4),
        outputRow<&IntgStatic::nReset>(N_RESET),
        parameter<&IntgDynamic::pctIncl>(PCT_INCL, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&IntgStatic::goodLim>(GOOD_LIM, rules::upTo<100>, VIEW_4),
        parameter<&IntgStatic::uncertLim>(UNCERT_LIM, rules::upTo<100>, VIEW_4),
        parameter<&IntgDynamic::opCmdInt>(OP_CMD_INT, resetCommand, VIEW_1 | VIEW_3),
        parameter<&IntgStatic::outageLim>(OUTAGE_LIM, rules::notNegative, VIEW_4),
        inputRow<&IntgDynamic::resetConfirm>(RESET_CONFIRM, rules::discreteInput<1>),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void makerDefaults(Run& run) {
        run.s.timeUnit = {1, 1};
        run.s.integType = UP_ON_DEMAND;
    }
    static bool mayRun(Run& run) {
        // A time unit of 0 would make takeIncrement() read before the start of SECONDS_PER_UNIT.
        return run.s.timeUnit[0] != 0 && run.s.timeUnit[1] != 0 && run.s.integType != 0;
    }
    static void outOfService(Run& run) { run.d.markOutputs(BAD_OUT_OF_SERVICE); }
    static void run(Run& run);
};

// --- resets and trips ----------------------------------------------------------------------------

enum class Cause { Demand, Automatic };

void Reset(const IntgBlock& intg, float value, Cause cause) {
    IntgDynamic& d = intg.d;
    // The snapshot comes first, since the lines after it overwrite what it keeps.
    d.stotal = d.out.value;
    d.srtotal = d.rtotal;
    d.ssp = intg.s.totalSp;
    // `resetValue` has to follow OUT here, or hasMoved() would see flow that never came.
    d.out.value = d.resetValue = isNumber(value) ? value : 0;
    d.rtotal = d.absoluteTotal = 0.0f;
    // Has to be asked before `sinceTrip` is cleared below. An automatic reset comes in the same
    // execution as its trip, so clearing the output here would hide the trip; a demand clears it
    // at once.
    if (cause == Cause::Automatic && d.sinceTrip < HOLD_TIME)
        d.tripAwaitsRelease = true;
    else
        d.outTrip.value = 0;
    d.outPtrip.value = 0;
    d.sinceReset = d.sinceTrip = 0.0f;
    d.inPeriod = 0;
    countReset(intg);
}

enum class Confirmation { NotNeeded, Given, Missing };

/// One that a host has written counts once.
Confirmation takeConfirmation(const IntgStatic& s, DiscreteStatus& input) {
    if (!(s.integOpts & CONFIRM_RESET))
        return Confirmation::NotNeeded;
    // An input without a connection is set back to 0 as it is read, so a written 1 confirms one
    // execution. A connected one confirms as long as it is on.
    const bool given = (input.status & WITHOUT_LIMITS) == BAD_NOT_CONNECTED
                           ? std::exchange(input.value, 0) != 0
                           : isOn(input);
    return given ? Confirmation::Given : Confirmation::Missing;
}

// With CONFIRM_RESET only a confirmation clears the trip here, and at once; without it, time does.
// In Man the time goes on, but the output waits for Auto.
void releaseTrip(const IntgBlock& intg, Confirmation confirmation) {
    IntgDynamic& d = intg.d;
    const bool automatic = intg.s.mode.actual == AUTO;
    if (confirmation == Confirmation::Given && automatic)
        d.outTrip.value = 0;
    if (confirmation != Confirmation::NotNeeded)
        return;
    if (d.sinceTrip < HOLD_TIME)
        d.sinceTrip += intg.dt();
    if (d.sinceTrip >= HOLD_TIME && d.tripAwaitsRelease && automatic)
        d.outTrip.value = d.tripAwaitsRelease = 0;
}

bool hasMoved(const IntgDynamic& d) {
    return d.out.value != d.resetValue;
}

/// A demand takes the whole execution, even with nothing to reset.
bool isResetDemanded(const IntgStatic& s, const IntgDynamic& d) {
    // A demand within 5 seconds of the last reset is not lost: `opCmdInt` stays set while the
    // total goes on, and is served when the time is over. If OUT has not moved since, there is no
    // wait.
    return (d.opCmdInt || isOn(d.resetIn)) && s.integType != PERIODIC &&
           !(hasMoved(d) && d.sinceReset < HOLD_TIME);
}

void serveDemand(const IntgBlock& intg) {
    // Cleared even where nothing is reset, or the command would take every execution from now on.
    intg.d.opCmdInt = 0;
    if (!hasMoved(intg.d))
        return;
    Reset(intg, intg.s.countsDown() ? intg.s.totalSp.get() : 0, Cause::Demand);
    // Reset() has put this to 0, but this execution already belongs to the new period.
    intg.d.inPeriod = periodOf(intg);
}

/// Sets the trip outputs; answers whether the total has reached its end.
bool checkTrip(const IntgStatic& s, IntgDynamic& d) {
    const float total = d.out.value;
    if (!s.countsUp() && !s.countsDown()) {
        d.outTrip.value = d.outPtrip.value = 0;
        return false;
    }
    // With a setpoint of 100 and PRE_TRIP 10, a total that counts up gives the early signal from
    // 90 and trips at 100. One that counts down gives it at 10 and trips at 0.
    d.outPtrip.value = s.countsUp() ? total >= s.totalSp - s.preTrip : total <= s.preTrip;
    const bool reached = s.countsUp() ? total >= s.totalSp : total <= 0;
    if (reached) {
        // Only a new trip starts the time; a total that stays beyond its end does not start it
        // again.
        if (d.outTrip.value == 0)
            d.sinceTrip = 0.0f;
        d.outTrip.value = 1;
    }
    return reached;
}

void resetIfDue(const IntgBlock& intg) {
    const IntgStatic& s = intg.s;
    const float total = intg.d.out.value, setpoint = s.totalSp;
    // checkTrip() stands first because it also sets the outputs, which is needed with a setpoint
    // of 0 too. Such a setpoint never resets: a total counting up from 0 would otherwise have
    // reached it in every execution.
    const bool reached = checkTrip(s, intg.d) && setpoint != 0;
    const bool carries = s.integOpts & CARRY;
    // These two also reset by time: `inPeriod` has 32000 steps to a second, so 3200000 of them
    // reach a CLOCK_PER of 100. With a CLOCK_PER of 0 every execution is due.
    const bool periodic = s.integType == PERIODIC || s.integType == PERIODIC_AND_ON_DEMAND;
    if (reached && s.integType == UP_AUTOMATIC)
        Reset(intg, carries ? total - setpoint : 0, Cause::Automatic);
    else if (reached && s.integType == DOWN_AUTOMATIC)
        Reset(intg, carries ? setpoint + total : setpoint, Cause::Automatic);
    else if (periodic && static_cast<float>(intg.d.inPeriod / 32000.0) >= s.clockPer)
        Reset(intg, 0, Cause::Automatic);
}

// --- the total -----------------------------------------------------------------------------------

/// A counter that steps by half its range or more has rolled over.
float pulsesBetween(float before, float now) {
    // From 999990 to 5 the step is -999985, which becomes 15 pulses forward. The other way round
    // it becomes -15, so a counter may also run backwards.
    const float step = now - before;
    if (step >= COUNTER_RANGE / 2)
        return step - COUNTER_RANGE;
    return step <= -COUNTER_RANGE / 2 ? step + COUNTER_RANGE : step;
}

struct Increment {
    float amount = 0;
    bool rejected = false;
};

/// In place of an input that is not accepted, its last usable value goes on.
Increment takeIncrement(const IntgBlock& intg, std::size_t n) {
    const IntgStatic& s = intg.s;
    const FloatStatus& in = intg.d.in[n];
    Reading& last = intg.d.readings[n];
    if (isAbsent(in.status)) {
        // Adds nothing, but follows the value, so that a counter starts from here when its input
        // comes back.
        last.value = isNumber(in.value) ? in.value : last.value;
        return {};
    }
    const std::uint8_t status = in.status;
    // GOOD is enough by itself; uncertain and bad values each need their own option. What is not a
    // number is never usable.
    const bool usable =
        isNumber(in.value) &&
        (status >= GOOD || (s.integOpts & (status >= UNCERTAIN ? USE_UNCERTAIN : USE_BAD)));
    // Copied before the reading is replaced, since a counter's step needs both values.
    const Reading before = last;
    if (usable)
        last = {in.value, true};

    // A rate of 120 per minute over half a second gives 120 * 0.5 / 60 = 1. Before the first
    // usable value the reading is 0 and adds nothing.
    float amount = last.value * intg.dt() / SECONDS_PER_UNIT[s.timeUnit[n] - 1];
    // The shift binds tighter than the &. The first value of a counter is only a start and adds
    // nothing. While the input is unusable the step is 0, and the next usable value brings all the
    // pulses of the gap.
    if (s.integOpts & IN_1_IS_COUNTER << n)
        amount = before.taken ? pulsesBetween(before.value, last.value) * s.pulseVal[n] : 0;
    if (n == 1)
        amount *= s.unitConv;
    const DiscreteStatus& reverse = intg.d.revFlow[n];
    // Where bad values are let into the total, nothing that is a number counts as rejected.
    return {reverse.value == 1 && holds(reverse) ? -amount : amount,
            !usable && !((s.integOpts & USE_BAD) && isNumber(in.value))};
}

void integrate(const IntgBlock& intg) {
    IntgDynamic& d = intg.d;
    const std::uint16_t options = intg.s.integOpts;
    const Increment first = takeIncrement(intg, 0), second = takeIncrement(intg, 1);
    const bool rejected = first.rejected || second.rejected;
    // With both bits set or neither, flow may go either way. The limit is put on the sum: with
    // FLOW_FORWARD, 5 and -8 give 0, not 5.
    const int direction = options & (FLOW_FORWARD | FLOW_REVERSE);
    float net = first.amount + second.amount;
    if ((direction == FLOW_FORWARD && net < 0) || (direction == FLOW_REVERSE && net > 0) ||
        (rejected && (options & ADD_ZERO_IF_BAD)))
        net = 0;
    d.outResidual.add(d.out.value, net);
    // 10 forward and 4 back leave 6 in OUT but 14 here. The rejected part is taken without its
    // sign too, so that the two can be compared.
    d.absoluteResidual.add(d.absoluteTotal, std::abs(net));
    if (rejected)
        d.rejectedResidual.add(d.rtotal, std::abs(net));
}

void judgeTotal(const IntgStatic& s, IntgDynamic& d) {
    // 5 rejected out of 100 gives 95 percent. Without any flow there is nothing to divide by, and
    // the answer is all or nothing.
    if (d.absoluteTotal > 0)
        d.pctIncl = static_cast<float>(100.0 * (1 - d.rtotal / d.absoluteTotal));
    else
        d.pctIncl = d.rtotal == 0 ? 100.0f : 0.0f;
    d.markOutputs(GOOD);
    // Written with a negation so that a share that is not a number fails both limits and gives
    // BAD. With limits of 90 and 70, a share of 80 gives UNCERTAIN. The trip outputs stay GOOD.
    if (!(d.pctIncl >= s.goodLim))
        d.out.status = d.pctIncl >= s.uncertLim ? UNCERTAIN : BAD;
}

/// What the counters have counted in Man is not added: where one fails, up to its first value. This
/// execution is the first of a period.
void startOver(const IntgBlock& intg) {
    IntgDynamic& d = intg.d;
    for (const std::size_t n : {0, 1}) {
        const auto [status, value] = d.in[n];
        // A usable start is taken over as it is. Otherwise the old reading must not serve as one,
        // or the pulses counted in Man would come in as a single step.
        if (isNumber(value) && (status >= UNCERTAIN || isAbsent(status)))
            d.readings[n].value = value;
        else
            d.readings[n].taken = false;
    }
    d.inPeriod = periodOf(intg);
    d.outTrip.value = d.outPtrip.value = 0;
}

void Intg::run(Run& run) {
    IntgDynamic& d = run.d;
    // Taken in every mode, so a confirmation written in Man is used up there and does not wait for
    // Auto.
    const Confirmation confirmation = takeConfirmation(run.s, d.resetConfirm);
    if (d.outTrip.value == 1)
        releaseTrip(run, confirmation);
    d.sinceReset += run.dt();
    d.inPeriod += periodOf(run);
    // Times have gone on by now, but nothing is integrated; only the status is set, and the value
    // of OUT stays.
    if (run.s.mode.actual != AUTO)
        return d.markOutputs(manualStatus(run.s.statusOpts));
    // Only demands wait for the confirmation. resetIfDue() resets without one.
    if (confirmation != Confirmation::Missing && isResetDemanded(run.s, d))
        return serveDemand(run);
    if (d.modeInput.previousTarget != AUTO)
        startOver(run);
    // The order matters: the trip has to see the flow of this execution, and the quality has to be
    // judged from the totals that a reset may just have cleared.
    integrate(run);
    resetIfDue(run);
    judgeTotal(run.s, d);
}

} // namespace

constinit const BlockType kSintgBlock = blockType<Intg>({
    .mnemonic = "SINTG",
    .purpose = "integrator: the total of two flows",
    .ddItem = 0x800207B0,
    .profile = 0x0120,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
