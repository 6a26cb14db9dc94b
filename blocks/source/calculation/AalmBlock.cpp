// The analog alarm, and its enhanced registration EAALM, which also tells of a failed input.
//
// Four limits watch the filtered input. They are fixed, or follow the setpoint PSP while there is
// one; then a change of PSP moves them out by its size, and they close in again at their rates. An
// alarm is raised only when its limit has been passed for longer than IGNORE_TIME.

#include <blocks/Inputs.h>
#include <blocks/LimitAlarms.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

// Goes into kAlarmSettings and both registrations, so an alarm added to the block must be added
// here too.
constexpr std::uint16_t ALARMS = HI_HI_ALARM | HI_ALARM | LO_LO_ALARM | LO_ALARM | BLOCK_ALARM;

// run() applies these to OUT_D and OUT_ALM only; PRE_OUT_ALM keeps the plain answer.
enum InvertOption : std::uint16_t { INVERT_OUT_D = 1 << 4, INVERT_OUT_ALM = 1 << 5 };

/// For HI_HI, HI, LO and LO_LO.
using PerAlarm = std::array<befloat, 4>;

struct AalmStatic : AlarmedStatic {
    Scale outRange = PERCENT_SCALE;
    bits16 statusOpts = 0;
    befloat pvFtime = 0.0f;
    befloat hiGain = 1.1f;
    befloat loGain = 0.9f;
    // Distances from the scaled setpoint. They are added for the upper two alarms and subtracted
    // for the lower two, so none may be negative.
    PerAlarm bias{1.0f, 0.0f, 0.0f, 1.0f};
    // One bit for each alarm: 8 for HI_HI, 4 for HI, 2 for LO, 1 for LO_LO. At the initial 0,
    // watch() switches all four off.
    std::uint8_t outAlmSum = 0;
    befloat rateUp = 0.0f;
    befloat rateDown = 0.0f;
    befloat ignoreTime = 0.0f;
    bits16 invertOpts = 0;
};

struct AalmDynamic : AlarmedDynamic {
    FloatStatus pv = NOT_MEASURED;
    FloatStatus out = NO_VALUE;
    FloatStatus in = NO_VALUE;
    FloatStatus psp = NO_VALUE;
    DiscreteStatus preOutAlm = NO_DISCRETE_VALUE;
    DiscreteStatus outAlm = NO_DISCRETE_VALUE;
    DiscreteStatus outD = NO_DISCRETE_VALUE;
    // Sizes without a sign: expandUp is added to the upper limits, expandDown is subtracted from
    // the lower ones.
    befloat expandUp = 0.0f;
    befloat expandDown = 0.0f;
    PerAlarm limits{}; ///< as they are in force
    // Grows while the value is past the limit and the alarm is not yet active. Coming back only
    // part of the way, within the hysteresis, does not clear it.
    PerAlarm timeBeyond{};
    befloat previousPsp = 0.0f;

    bool hasSetpoint() const { return !isAbsent(psp.status); }
};

/// An alarm's priority and fixed limit, and its limit in force.
template <std::size_t Alarm>
constexpr auto limitRows(ParameterName inForce) {
    // Each alarm takes two neighbouring rows here, so LO, which is alarm 2, takes rows 4 and 5.
    constexpr auto& fixed = kLimits<&AalmStatic::outRange>;
    return std::array{
        fixed[2 * Alarm], fixed[2 * Alarm + 1],
        element<&AalmDynamic::limits, Alarm>(inForce, rules::readOnly, VIEW_1 | VIEW_3)};
}

/// Hosts are told of these by their priorities alone.
constexpr auto limitAlarms = [] {
    auto rows = kLimitAlarms;
    for (Parameter& row : rows)
        row = row.withoutReports();
    return rows;
}();

struct Aalm {
    using Static = AalmStatic;
    using Dynamic = AalmDynamic;
    using Run = blocks::Run<Aalm>;

    // The rows of EAALM have to stay last, because SAALM ends its list by a count,
    // numberOfParameters.
    static constexpr Rows parameters{
        parameter<&AalmDynamic::pv>(PV, rules::readOnly, VIEW_1 | VIEW_3),
        outputRow<&AalmDynamic::out>(OUT, rules::outputWithin<&AalmStatic::outRange>),
        parameter<&AalmStatic::outRange>(OUT_RANGE, rules::scale<AUTO>, VIEW_2),
        kGrantDeny,
        parameter<&AalmStatic::statusOpts>(STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD>,
                                           VIEW_4),
        parameter<&AalmStatic::pvFtime>(PV_FTIME, rules::notNegative, VIEW_4),
        inputRow<&AalmDynamic::in>(IN).in(VIEW_3),
        inputRow<&AalmDynamic::psp>(PSP),
        parameter<&AalmStatic::hiGain>(HI_GAIN, rules::any, VIEW_2),
        parameter<&AalmStatic::loGain>(LO_GAIN, rules::any, VIEW_2),
        elements<&AalmStatic::bias>({HI_HI_BIAS, HI_BIAS, LO_BIAS, LO_LO_BIAS}, rules::notNegative,
                                    VIEW_2),
        parameter<&AalmDynamic::preOutAlm>(PRE_OUT_ALM, rules::readOnly, VIEW_1 | VIEW_3),
        outputRow<&AalmDynamic::outAlm>(OUT_ALM, rules::whileSettledManOrOos<rules::any>),
        parameter<&AalmStatic::outAlmSum>(OUT_ALM_SUM, rules::alarmSelection, VIEW_4),
        parameter<&AalmStatic::rateUp>(ALM_RATE_UP, rules::notNegative, VIEW_4),
        parameter<&AalmStatic::rateDown>(ALM_RATE_DN, rules::notNegative, VIEW_4),
        parameter<&AalmDynamic::expandUp>(EXPAND_UP, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&AalmDynamic::expandDown>(EXPAND_DN, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&AalmStatic::ignoreTime>(IGNORE_TIME, rules::notNegative, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
        kAlarmSettings<ALARMS>,
        limitRows<0>(HI_HI_LIMX),
        limitRows<1>(HI_LIMX),
        limitRows<2>(LO_LIMX),
        limitRows<3>(LO_LO_LIMX),
        limitAlarms,
        // of EAALM only
        outputRow<&AalmDynamic::outD>(OUT_D),
        parameter<&AalmStatic::invertOpts>(INVERT_OPTS,
                                           rules::options<INVERT_OUT_D | INVERT_OUT_ALM>, VIEW_4)
            .means<InvertOption>(),
    };

    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
    static void run(Run& run);
};

/// A rate of 0 leaves no expansion either.
float shrunk(float expansion, float rate, float dt) {
    // An expansion of 10 with a rate of 2 and a dt of 0.5 becomes 9. One that is no larger than
    // the step ends at exactly 0 instead of turning negative, and so does one that is not a finite
    // number.
    const float step = rate * dt;
    return step > 0 && expansion > step && isNumber(expansion) ? expansion - step : 0;
}

/// The upper limits come down, the lower ones go up.
void expand(const AalmStatic& s, AalmDynamic& d, float dt) {
    // A new change replaces what is left of the last one and does not add to it: going from 50 to
    // 60 sets both to 10, and a further step to 62 sets them to 2.
    if (d.psp.value != d.previousPsp)
        d.expandUp = d.expandDown = std::abs(d.psp.value - d.previousPsp);
    d.previousPsp = d.psp.value;
    // The first step is taken in the same run as the change, so the limits never show the full
    // size of it when the rate is above 0.
    d.expandUp = shrunk(d.expandUp, s.rateDown, dt);
    d.expandDown = shrunk(d.expandDown, s.rateUp, dt);
}

// Rests on the order HI_HI, HI, LO, LO_LO, which PerAlarm, the bits of outAlmSum and the calls in
// watchAll() share.
constexpr bool isUpper(std::size_t alarm) {
    return alarm < 2;
}

/// An infinite gain or bias asks for the fixed limit.
float limitInForce(const AalmStatic& s, const AalmDynamic& d, std::size_t alarm, float fixed) {
    const float gain = isUpper(alarm) ? s.hiGain : s.loGain, bias = s.bias[alarm];
    if (!d.hasSetpoint() || std::isinf(gain) || std::isinf(bias))
        return fixed;
    // With PSP 50, a high gain of 1.1, a bias of 1 and an expansion of 10, HI_HI lies at 55 + 1 +
    // 10 = 66. With a low gain of 0.9, LO_LO lies at 45 - 1 - 10 = 34.
    return isUpper(alarm) ? d.psp.value * gain + bias + d.expandUp
                          : d.psp.value * gain - bias - d.expandDown;
}

/// Answers whether the alarm is active.
bool watch(Aalm::Run& run, std::size_t alarm, const LimitAlarm& use, float value) {
    AalmStatic& s = run.s;
    // Stored before the early return, so that the limit in force can be read even for an alarm
    // that is not selected.
    const float limit = run.d.limits[alarm] = limitInForce(s, run.d, alarm, use.limit);
    // The shift binds tighter than the mask: LO, alarm 2, tests 8 >> 2 = 2. An infinite limit
    // counts as no limit at all.
    if (!(s.outAlmSum & 8 >> alarm) || (s.alarmSum.disabled & use.bit) || std::isinf(limit)) {
        switchOff(use.bit, use.alarm, s.alarmSum);
        return false;
    }
    // alarmHys is a percentage of the span of OUT_RANGE: 0.5 on a span of 200 gives 1.
    const auto hysteresis = static_cast<float>(s.outRange.span() * s.alarmHys / 100.0);
    // Relies on the order of the alarm states, where ACTIVE_REPORTED is the lowest that counts as
    // active.
    const bool wasActive = use.alarm.state >= ACTIVE_REPORTED;
    bool active = wasActive;
    befloat& time = run.d.timeBeyond[alarm];
    // Reaching the limit exactly already counts as passing it.
    if (isUpper(alarm) ? value >= limit : value <= limit) {
        if (!wasActive) {
            // Compared before this run's time is added. With an ignoreTime of 1 and a dt of 0.5
            // the runs compare 0, 0.5, 1 and 1.5, so the fourth one raises the alarm. With 0 it is
            // the second run.
            active = time > s.ignoreTime;
            time += run.dt();
        }
    } else if (isUpper(alarm) ? value <= limit - hysteresis : value >= limit + hysteresis) {
        // With a high limit of 55 and a hysteresis of 1 this happens at 54 or below. Between 54
        // and 55 neither branch is taken, and both the alarm and its time stay as they were.
        active = false;
        time = 0.0f;
    }
    // Only a change is passed on, so an alarm that lasts is not set anew in each run.
    if (active != wasActive)
        setLimitAlarm(use, value, active, s.alarmSum, s.ackOption);
    return active;
}

bool watchAll(Aalm::Run& run, float value) {
    const AalmStatic& s = run.s;
    AalmDynamic& d = run.d;
    bool any = watch(run, 0, {HI_HI_ALARM, d.hiHiAlm, s.hiHiPri, s.hiHiLim}, value);
    // Joined by |= and not by ||, which would skip the remaining alarms once one is active and
    // leave their limits and times behind.
    any |= watch(run, 1, {HI_ALARM, d.hiAlm, s.hiPri, s.hiLim}, value);
    any |= watch(run, 2, {LO_ALARM, d.loAlm, s.loPri, s.loLim}, value);
    any |= watch(run, 3, {LO_LO_ALARM, d.loLoAlm, s.loLoPri, s.loLoLim}, value);
    return any;
}

void Aalm::run(Run& run) {
    const AalmStatic& s = run.s;
    AalmDynamic& d = run.d;
    const bool automatic = s.mode.actual == AUTO;
    d.pv.status = trueStatus(d.in) & QUALITY;
    const bool measured = isUsable(d.pv.status, s.statusOpts);
    // PV is the filter's own memory. It keeps its last value while the input fails, and filtering
    // goes on from there.
    if (measured)
        d.pv.value = filtered(d.pv.value, d.in.value, s.pvFtime, run.dt());

    // Without a setpoint the full mask stands in: no masked status is greater, so the minimum
    // below is PV's.
    const std::uint8_t ofSetpoint = d.hasSetpoint() ? trueStatus(d.psp) & QUALITY : QUALITY;
    // If either input fails, the limits, times and alarms all stay as they are.
    if (measured && isUsable(ofSetpoint, s.statusOpts)) {
        expand(s, d, run.dt());
        // In Man the value of OUT is watched instead. In Auto it has to be PV, since OUT still
        // holds the last run's value at this point.
        d.preOutAlm = {std::min(d.pv.status, ofSetpoint),
                       watchAll(run, automatic ? d.pv.value : d.out.value)};
    } else {
        // Only the status changes; the last answer stays in the value.
        d.preOutAlm.status = BAD;
    }

    // Unequal works as an exclusive or: a set option bit turns the value round.
    const auto shown = [&s](bool value, std::uint16_t inversion) {
        return value != ((s.invertOpts & inversion) != 0);
    };
    // Tells of IN alone, not of PSP, and in Man as well. Its own status stays good, because the
    // failure is the message.
    d.outD = {GOOD | CONSTANT, shown(!measured, INVERT_OUT_D)};
    if (automatic) {
        d.out = d.pv;
        d.outAlm = {d.preOutAlm.status, shown(d.preOutAlm.value, INVERT_OUT_ALM)};
    } else {
        // The values are left alone, so OUT and OUT_ALM keep what they held or what a host writes.
        d.out.status = d.outAlm.status = manualStatus();
    }
}

constexpr Registration kSaalm{
    .mnemonic = "SAALM",
    .purpose = "analog alarm, with limits that can follow a setpoint",
    .ddItem = 0x800208F0,
    .profile = 0x012A,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO,
    .alarmsDisabled = ALARMS,
    .clearsSummary = true,
    .numberOfParameters = 50,
};

} // namespace

// Both types run the same code, so OUT_D is worked out for SAALM too, which has no row for it.
constinit const BlockType kSaalmBlock = blockType<Aalm>(kSaalm);
constinit const BlockType kEaalmBlock = blockType<Aalm>(enhanced(
    kSaalm, "EAALM", "analog alarm that also tells of a failed input", 0x0002067E, ALARMS));

} // namespace blocks
