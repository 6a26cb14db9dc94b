// The timer: up to four discrete inputs are combined into PV_D, which is measured, delayed,
// extended, debounced or made into a pulse.
//
// OUT_EXP counts up and OUT_REM down, each while its own flag is set. A delay ends when the
// remaining time is below 0, a pulse already when it is 0. The timer goes on in Man, where only
// OUT_D is the operator's.

#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Logic.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

enum Combination : std::uint8_t {
    ALL = 0,
    ANY = 1,
    ANY_2,
    ANY_3,
    EXACTLY_1 = 21,
    EXACTLY_2,
    EXACTLY_3,
    EVEN = 40,
    ODD,
};

enum TimerType : std::uint8_t {
    MEASURE,
    ACCUMULATE,
    COMPARE,
    DELAY,
    EXTEND,
    DEBOUNCE,
    PULSE,
    RETRIGGERED_PULSE,
};

/// QUIES_OPT: what becomes of the two times when the timer has done.
enum Quiescence : std::uint8_t { CLEAR = 1, HOLD = 2 };

enum InvertOption : std::uint16_t {
    INVERT_IN_D1 = 1 << 0,
    INVERT_IN_D2 = 1 << 1,
    INVERT_IN_D3 = 1 << 2,
    INVERT_IN_D4 = 1 << 3,
    INVERT_OUT_D = 1 << 4,
};
constexpr std::uint16_t INVERT_OPTIONS = 0x3F;

struct TimeStatic : BlockStatic {
    befloat timerSp = 0.0f;
    be16 pvState = 0;
    be16 outState = 0;
    bits16 invertOpts = 0;
    bits16 statusOpts = 0;
    std::uint8_t combType = ANY;
    std::uint8_t timerType = MEASURE;
    std::uint8_t quiesOpt = 0;
    std::uint8_t timeUnits = 0; ///< for hosts: all times are seconds
};

struct TimeDynamic : BlockDynamic {
    DiscreteStatus pv = NO_DISCRETE_VALUE;
    DiscreteStatus out = NO_DISCRETE_VALUE;
    std::array<DiscreteStatus, 4> in = allOf<4>(NO_DISCRETE_VALUE);
    DiscreteStatus preOut = NO_DISCRETE_VALUE;
    be16 nStart = 0;
    FloatStatus elapsed = NO_VALUE;
    FloatStatus remaining = NO_VALUE;
    DiscreteStatus resetIn = NO_DISCRETE_VALUE;
    std::uint8_t previousResetIn = 0;
    std::uint8_t elapsedRuns = 0;
    std::uint8_t remainingRuns = 0; ///< with ACCUMULATE this and the next one are a number (sum)
    std::uint8_t fellDuringPulse = 0;
};

// --- the behaviours ------------------------------------------------------------------------------

/// One step of the timer. PV_D is still that of the step before.
struct Step {
    const TimeStatic& s;
    TimeDynamic& d;
    bool pv;

    bool rises() const { return pv && !d.pv.value; }
    bool falls() const { return !pv && d.pv.value; }
    bool clears() const { return s.quiesOpt == CLEAR; }
    bool hasExpired() const { return d.remaining.value < 0; }

    /// Without a time nothing runs, and the answer is false.
    bool start() const {
        d.elapsed.value = 0.0f;
        d.remaining.value = s.timerSp;
        if (s.timerSp != 0)
            d.elapsedRuns = d.remainingRuns = true;
        return s.timerSp != 0;
    }
    void stopElapsed() const {
        d.elapsedRuns = false;
        if (clears())
            d.elapsed.value = 0.0f;
    }
    void endRemaining() const {
        d.remainingRuns = false;
        d.remaining.value = 0.0f;
    }
    void abandon() const {
        stopElapsed();
        d.remainingRuns = false;
        if (clears())
            d.remaining.value = 0.0f;
    }
};

void measure(const Step& step) {
    TimeDynamic& d = step.d;
    if (d.elapsedRuns && !step.pv)
        step.stopElapsed();
    else if (!d.elapsedRuns && step.pv)
        d.elapsed.value = 0.0f;
    d.preOut.value = d.elapsedRuns = step.pv;
}

void accumulate(const Step& step) {
    step.d.preOut.value = step.d.elapsedRuns = step.pv;
}

/// PV passes late when it goes to `Level`, and at once when it leaves it.
template <bool Level>
void delay(const Step& step) {
    TimeDynamic& d = step.d;
    if (!d.elapsedRuns) {
        if (step.pv != Level || !step.start())
            d.preOut.value = step.pv;
        d.elapsedRuns = step.pv == Level;
    } else if (step.pv != Level) {
        step.abandon();
        d.preOut.value = !Level;
    } else if (step.hasExpired()) {
        step.endRemaining();
        d.preOut.value = Level;
    }
}

void debounce(const Step& step) {
    TimeDynamic& d = step.d;
    const bool changed = step.rises() || step.falls();
    if (step.pv == d.preOut.value) {
        if (changed)
            step.abandon();
    } else if (changed) {
        if (!step.start())
            d.preOut.value = step.pv;
    } else if (step.hasExpired()) {
        if (step.pv)
            d.elapsed.value = step.s.timerSp;
        step.stopElapsed();
        step.endRemaining();
        d.preOut.value = step.pv;
    }
}

/// The elapsed time runs on after the pulse until PV has fallen.
template <bool Retriggers>
void pulse(const Step& step) {
    TimeDynamic& d = step.d;
    if (step.rises() && (Retriggers || !d.elapsedRuns)) {
        if (!d.elapsedRuns)
            d.fellDuringPulse = false;
        d.elapsed.value = 0.0f;
        if (step.s.timerSp != 0)
            d.preOut.value = step.start();
        return;
    }
    if (!d.elapsedRuns)
        return;
    d.fellDuringPulse |= step.falls();
    if (d.remaining.value > 0)
        return;
    d.preOut.value = 0;
    if (std::exchange(d.fellDuringPulse, 0)) {
        if (step.hasExpired())
            d.elapsed.value = step.s.timerSp;
        step.stopElapsed();
    }
    step.endRemaining();
}

/// Hours of operation are too coarse a number for the time of one execution. What OUT_EXP lacks of
/// the sum lies in the two flags that ACCUMULATE does not use.
void sum(TimeDynamic& d, std::uint32_t period) {
    // In 1/32 ms, and in ms where OUT_EXP goes in steps of 4 s and more.
    const auto unit = [&d] { return d.elapsed.value < 0x1p25f ? 1 : 32; };
    const auto shown = [&d] { return std::round(d.elapsed.value * 32000.0); };
    const auto lacking = static_cast<std::int16_t>(d.remainingRuns << 8 | d.fellDuringPulse);
    const double whole = shown() + lacking * unit() + period;
    d.elapsed.value = static_cast<float>(whole / 32000.0);
    const long left = std::lround((whole - shown()) / unit());
    d.remainingRuns = static_cast<std::uint8_t>(left >> 8);
    d.fellDuringPulse = static_cast<std::uint8_t>(left);
}

/// What a restart leaves.
enum StartState : std::uint8_t {
    IDLE = 0,
    RUNNING = 0x03, ///< from a remaining time of TIMER_SP
    DONE = 0x04,    ///< the elapsed time is TIMER_SP, if times are held
    OUTPUT_ON = 0x08,
};

struct Behaviour {
    void (*advance)(const Step&);
    std::uint8_t startStates[2]; ///< with PV 0, and with PV 1
};

/// By TIMER_TYPE.
constexpr Behaviour kBehaviours[] = {
    {measure, {IDLE, OUTPUT_ON}},
    {accumulate, {IDLE, OUTPUT_ON}},
    {delay<true>, {DONE, RUNNING}},
    {delay<true>, {DONE, RUNNING}},
    {delay<false>, {OUTPUT_ON | RUNNING, OUTPUT_ON | DONE}},
    {debounce, {DONE, OUTPUT_ON | DONE}},
    {pulse<false>, {IDLE, DONE}},
    {pulse<true>, {IDLE, DONE}},
};

// --- the block -----------------------------------------------------------------------------------

constexpr WriteRule combination = rules::whileSettledManOrOos<
    rules::oneOf<ALL, ANY, ANY_2, ANY_3, EXACTLY_1, EXACTLY_2, EXACTLY_3, EVEN, ODD>>;
/// Another type's timers do not run by what ACCUMULATE has left in their flags.
FBWriteResult behaviour(BlockWrite& write) {
    const BlockOf<TimeStatic, TimeDynamic> time{write.block};
    const bool accumulated = time.s.timerType == ACCUMULATE;
    const FBWriteResult result =
        rules::whileSettledManOrOos<rules::range<MEASURE, RETRIGGERED_PULSE>>(write);
    if (accumulated && time.s.timerType != ACCUMULATE)
        time.d.remainingRuns = time.d.fellDuringPulse = false;
    return result;
}
static_assert(std::size(kBehaviours) == RETRIGGERED_PULSE + 1);

struct Time {
    using Static = TimeStatic;
    using Dynamic = TimeDynamic;
    using Run = blocks::Run<Time>;

    static constexpr Rows parameters{
        parameter<&TimeDynamic::pv>(PV_D, rules::readOnly, VIEW_1 | VIEW_3),
        outputRow<&TimeDynamic::out>(
            OUT_D, rules::whileSettledManOrOos<rules::noSuchElement<WRITE_DONE, rules::any>>),
        parameter<&TimeStatic::timerSp>(TIMER_SP, rules::notNegative, VIEW_1 | VIEW_3),
        parameter<&TimeStatic::pvState>(PV_STATE, rules::any, VIEW_2),
        parameter<&TimeStatic::outState>(OUT_STATE, rules::any, VIEW_2),
        kGrantDeny,
        parameter<&TimeStatic::invertOpts>(INVERT_OPTS, rules::options<INVERT_OPTIONS>, VIEW_4)
            .means<InvertOption>(),
        parameter<&TimeStatic::statusOpts>(STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD>,
                                           VIEW_4),
        elements<&TimeDynamic::in>({IN_D1, IN_D2, IN_D3, IN_D4}, rules::input, VIEW_1 | VIEW_3,
                                   Role::Input),
        parameter<&TimeStatic::combType>(COMB_TYPE, combination, VIEW_4).means<Combination>(),
        parameter<&TimeStatic::timerType>(TIMER_TYPE, behaviour, VIEW_4).means<TimerType>(),
        parameter<&TimeDynamic::preOut>(PRE_OUT_D, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&TimeDynamic::nStart>(N_START, rules::readOnly, VIEW_3),
        outputRow<&TimeDynamic::elapsed>(OUT_EXP),
        outputRow<&TimeDynamic::remaining>(OUT_REM),
        inputRow<&TimeDynamic::resetIn>(RESET_IN),
        parameter<&TimeStatic::quiesOpt>(QUIES_OPT,
                                         rules::whileActualOos<rules::range<CLEAR, HOLD>>, VIEW_4)
            .means<Quiescence>(),
        parameter<&TimeStatic::timeUnits>(TIME_UNITS, rules::range<1, 5>, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void makerDefaults(Run& run) {
        run.s.quiesOpt = CLEAR;
        run.s.timeUnits = 1;
    }
    static bool mayRun(Run& run) { return run.s.quiesOpt != 0 && run.s.timeUnits != 0; }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
    static bool hasItsInputs(const Run& run);
    static void run(Run& run);
};

/// How many of the inputs that are present are true, which only a value of 1 is, or false.
int count(const TimeStatic& s, const TimeDynamic& d, bool state) {
    int found = 0;
    for (std::size_t i = 0; i < d.in.size(); ++i)
        found +=
            !isAbsent(d.in[i].status) && ((d.in[i].value == 1) != (s.invertOpts >> i & 1)) == state;
    return found;
}

bool combined(const TimeStatic& s, const TimeDynamic& d) {
    const int on = count(s, d, true);
    if (s.combType == ALL)
        return on != 0 && count(s, d, false) == 0;
    if (s.combType >= EVEN)
        return on % 2 == s.combType - EVEN;
    return s.combType >= EXACTLY_1 ? on == s.combType - EXACTLY_1 + 1 : on >= s.combType;
}

void restart(const Time::Run& run, bool pv) {
    const TimeStatic& s = run.s;
    TimeDynamic& d = run.d;
    // Written by a host it counts once.
    const std::uint8_t status = d.resetIn.status;
    if (isAbsent(status) && !isMissed(run, run.type.indexOf(RESET_IN), status))
        d.resetIn.value = 0;
    d.nStart = 0;
    const std::uint8_t state = kBehaviours[s.timerType].startStates[pv];
    d.preOut.value = (state & OUTPUT_ON) != 0;
    d.elapsed = {GOOD, (state & DONE) && s.quiesOpt == HOLD ? s.timerSp.get() : 0};
    d.remaining.value = state & RUNNING ? s.timerSp.get() : 0;
    d.elapsedRuns = d.remainingRuns = (state & RUNNING) != 0;
    d.fellDuringPulse = false;
}

void advance(const Step& step, const Time::Run& run) {
    TimeDynamic& d = step.d;
    if (step.rises()) {
        ++d.nStart;
        d.elapsed.status = GOOD;
    }
    if (step.s.timerType == ACCUMULATE) {
        if (d.elapsedRuns)
            sum(d, periodOf(run));
    } else {
        if (d.elapsedRuns)
            d.elapsed.value += run.dt();
        if (d.remainingRuns)
            d.remaining.value -= run.dt();
    }
    kBehaviours[step.s.timerType].advance(step);
    d.pv.value = step.pv;
    if (step.s.mode.actual == AUTO)
        d.out = {d.preOut.status,
                 (d.preOut.value != 0) != ((step.s.invertOpts & INVERT_OUT_D) != 0)};
}

/// After an input has failed, the times are uncertain until they begin anew or are cleared. A sum
/// may lack time also while it is 0.
void judgeTimes(const TimeStatic& s, TimeDynamic& d) {
    const bool complete = isUsable(d.elapsed.status) || d.elapsed.status == BAD_OUT_OF_SERVICE ||
                          (d.elapsed.value == 0 && s.timerType != ACCUMULATE);
    d.elapsed.status = d.remaining.status = complete ? GOOD : UNCERTAIN;
    if (d.elapsed.value >= s.timerSp)
        d.elapsed.status |= HIGH_LIMITED;
    if (d.remaining.value == 0)
        d.remaining.status |= LOW_LIMITED;
}

/// Whether the inputs that are present can all be used. Of conditions that must all hold none may
/// be missed, unless another one does not hold.
bool Time::hasItsInputs(const Run& run) {
    const auto fails = [options = std::uint16_t{run.s.statusOpts}](const DiscreteStatus& input) {
        return !isUsable(input.status, options) && !isAbsent(input.status);
    };
    if (std::ranges::any_of(run.d.in, fails) || fails(run.d.resetIn))
        return false;
    if (run.s.combType != ALL || count(run.s, run.d, false) != 0)
        return true;
    std::uint16_t input = run.type.indexOf(IN_D1);
    return std::ranges::none_of(run.d.in, [&run, &input](const DiscreteStatus& condition) {
        return isMissed(run, input++, condition.status);
    });
}

void Time::run(Run& run) {
    const TimeStatic& s = run.s;
    TimeDynamic& d = run.d;
    const auto status = hasItsInputs(run) ? GOOD : statusInCircle(run);
    if (status) {
        const bool pv = combined(s, d);
        if ((d.resetIn.value == 1 && d.previousResetIn == 0) ||
            (s.mode.actual == AUTO && d.lastMode != AUTO))
            restart(run, pv);
        else
            advance({s, d, pv}, run);
        judgeTimes(s, d);
        d.previousResetIn = d.resetIn.value;
        d.pv.status = d.preOut.status = GOOD;
    }
    if (status != GOOD)
        d.out.status = d.elapsed.status = d.remaining.status = d.pv.status = d.preOut.status = BAD;
    if (s.mode.actual == MAN)
        d.out.status = manualStatus();
}

} // namespace

constinit const BlockType kStimeBlock = blockType<Time>({
    .mnemonic = "STIME",
    .purpose = "timer: measures, delays, extends, debounces, makes pulses",
    .ddItem = 0x800208D0,
    .profile = 0x0129,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
