// The enhanced PID controllers: one algorithm in percent of the measurement's range, with manual,
// tracking, a shaped error and alarms.
//
// Their operands are three groups that all have, with each variant's own operands between and
// behind them. An `Execution` is one scan of the algorithm on the three groups.

#include "instructions/Curve.h"
#include "instructions/Floats.h"
#include "instructions/LimitAlarm.h"
#include "instructions/PidLaw.h"
#include "instructions/Rows.h"
#include <Redund/Redundancy.h>

namespace ladder {
namespace {

// --- operands ------------------------------------------------------------------------------------

/// One that does not rise limits nothing, and everything is 0 % of it.
struct Span {
    float low, high;

    bool rises() const { return high > low; }
    /// Writes a value beyond the ends back as the end, and answers what it is then.
    float limit(const FloatS& operand) const {
        const float value = operand;
        return rises() && (value < low || value > high)
                   ? operand = raisedThenLowered(value, low, high)
                   : value;
    }
    float percentOf(float value) const {
        return rises() ? 100 - (high - value) * 100 / (high - low) : 0;
    }
};

struct Range {
    FloatS low, high;

    Span span() const { return {low, high}; }
};

struct Tuning {
    Bool track{"track"}, deviates{"deviation alarm"};
    FloatS gain{"gain"};
    FloatS integralTime{"integral time in min"}, derivativeTime{"derivative time in min"};
    FloatS windupLow{"low limit of the integration"}, windupHigh{"high limit of the integration"};
    FloatS low{"low limit of the output"}, high{"high limit of the output"};
};

struct Options {
    FloatS bias{"bias in percent"};
    PidForm form{"0 D on the measurement, 1 all on the error, 2 P and D on it, 3 sampled PI"};
    LongS bumpless{"bumpless type. By hand the output: 0, 1, 3 and 4 stays, 2 and 5 is \"output in "
                   "manual\". Automatic goes on: 0 and 2 from there, 1 from the bias, 3 and 5 with "
                   "P added, 4 from P + bias. _EPID also has 6 to 8: as 0 to 2, and by hand the "
                   "local setpoint follows the measurement"};
    LongS freeInManual{"1: no output limits in manual"}, trackInManual{"1: tracks in manual too"};
    FloatS localSetpoint{"local setpoint"};
    Range range{"measurement at 0 %", "measurement at 100 %"};
    Range trackRange{"lowest tracking value", "highest tracking value"};
    FloatS band{"half-width of the gain band; 0 none"};
    Bool local{"take the local setpoint"}, alarm1{"alarm 1"};
    FloatS bandGain{"factor inside the gain band"};
    Bool inManual{OWN_MEMORY};
    LongS squareLaw{"1: squared error"};
    FloatS deviationBand{"deviation in percent"}, deviationDelay{"its delay in s; 0 no alarm"};
};

struct Signals {
    struct Alarm {
        LongS source{"input (0 measurement, 1 output) of alarm"}, type{ALARM_TYPE};
        FloatS hysteresis{"hysteresis of alarm"}, limit{"limit of alarm"};
    };
    FloatS samplePeriod{"sampling period in s"}, sampleActive{"its active part in s"};
    LongD sampleTimer{OWN_MEMORY}, deviationTimer{OWN_MEMORY};
    PidMemory memory;
    Bool firstManual{OWN_MEMORY}, automatic{"automatic"}, alarm2{"alarm 2"};
    Alarm alarms[2];
    FloatS remoteSetpoint{"remote setpoint"}, measurement{"measurement"};
    FloatS manualValue{"output in manual"}, trackValue{"tracking value"};
    FloatD out{"output"}, reverse{"reverse output"};
};

// --- the algorithm -------------------------------------------------------------------------------

/// How control takes over: the offset is a base, less the proportional term or the bias.
struct Bumpless {
    enum { ZERO, OUTPUT, MANUAL_VALUE } base; ///< with MANUAL_VALUE that is the output in manual
    bool lessP, lessBias;
    bool setpointFollows; ///< the measurement, in manual
};
constexpr Bumpless BUMPLESS[] = {
    {Bumpless::OUTPUT, true, true, false},        // 0: goes on from the output
    {Bumpless::ZERO, true, false, false},         // 1: goes to the bias
    {Bumpless::MANUAL_VALUE, true, true, false},  // 2: goes on from the manual value
    {Bumpless::OUTPUT, false, true, false},       // 3: P acts as a step
    {Bumpless::ZERO, false, false, false},        // 4: begins at P and the bias
    {Bumpless::MANUAL_VALUE, false, true, false}, // 5: P acts as a step
    {Bumpless::OUTPUT, true, true, true},         // 6: as 0
    {Bumpless::ZERO, true, false, true},          // 7: as 1
    {Bumpless::MANUAL_VALUE, true, true, true},   // 8: as 2
};
constexpr std::size_t WITHOUT_FOLLOWING = 6;

/// What sets a variant apart within the algorithm.
struct Variant {
    std::size_t bumplessTypes = WITHOUT_FOLLOWING;
    bool setpointCopied = false;   ///< from the measurement, on entering manual
    bool unknownTypeAddsP = false; ///< in manual; otherwise such a type holds the output
};

struct Gains {
    float p = 1, i = 1, d = 1;
};

/// In percent.
struct Outputs {
    float out, reverse;
};

class Execution {
public:
    /// Takes the inputs, up to the error and its alarm.
    Execution(const Tuning& tuning, const Options& options, const Signals& signals, Outputs before,
              const CLadder& ladder)
        : outputs(before), _t(tuning), _o(options), _s(signals), _ladder(ladder) {
        if (nvol1131.sVar1131.ulFirstScan)
            restart();
        const Span range = _o.range.span();
        _o.trackRange.span().limit(_s.trackValue);
        const float local = range.limit(_o.localSetpoint), remote = range.limit(_s.remoteSetpoint);
        sp = range.percentOf(_o.local ? local : remote);
        pv = range.percentOf(range.limit(_s.measurement));
        error = _o.form.error(sp, pv);
        if (_o.squareLaw == 1)
            error = raisedThenLowered(std::fabs(error) * error / 100, -100, 100);
        watchDeviation();
    }

    /// Does the rest, and leaves the result in `outputs`.
    void finish(Variant variant, Gains gains = {}) {
        const float manual = limitedInManual(_s.manualValue);
        _type = _o.bumpless < variant.bumplessTypes ? &BUMPLESS[_o.bumpless] : nullptr;
        error = shaped(error);
        _changes = {_s.memory.error.changeTo(error), _s.memory.measurement.changeTo(pv)};
        if (_s.memory.isCleared())
            _o.inManual = _s.firstManual = BOOL_OFF;
        _p = scaled(_o.form.proportional(_t.gain, error, pv), gains.p);

        if (_o.inManual == BOOL_ON && _s.automatic == BOOL_ON && std::isfinite(_p))
            leaveManual();
        if (!std::isfinite(error))
            _s.memory.pause();
        if (_o.inManual == BOOL_ON)
            stayInManual(manual, variant);
        else if (_s.automatic == BOOL_OFF)
            enterManual(variant);
        else
            put(limited(_t.track == BOOL_ON ? track() : control(gains)));

        _s.memory.manual.remember(manual);
        watch(_o.alarm1, _s.alarms[0]);
        watch(_s.alarm2, _s.alarms[1]);
    }

    static void disable(const Tuning& t, const Options& o, const Signals& s) {
        t.deviates = o.inManual = s.firstManual = o.alarm1 = s.alarm2 = BOOL_OFF;
        s.sampleTimer = s.deviationTimer = 0;
        s.memory.pause();
    }

    Outputs outputs;
    float sp, pv, error; ///< in percent

private:
    static float scaled(float term, float gain) { return gain == 0 ? 0 : term * gain; }
    float limited(float value) const {
        return value > _t.high ? _t.high : value < _t.low ? _t.low : value;
    }
    float limitedInManual(float value) const { return _o.freeInManual ? value : limited(value); }
    void put(float value) {
        if (std::isfinite(value))
            outputs = {value, 100 - value};
    }

    void restart() {
        _s.memory.clear();
        _t.deviates = BOOL_OFF;
        _s.sampleTimer = _s.deviationTimer = 0;
        outputs.out = 0;
    }
    void watchDeviation() const {
        const bool watched = _o.deviationDelay > 0;
        if (watched && std::fabs(error) > _o.deviationBand) {
            advance(_s.deviationTimer, _ladder);
            if (static_cast<float>(_s.deviationTimer) >= _o.deviationDelay * 1000)
                _t.deviates = BOOL_ON;
            return;
        }
        _t.deviates = BOOL_OFF;
        if (watched)
            _s.deviationTimer = 0;
    }
    void watch(const Bool& alarm, const Signals::Alarm& rule) const {
        watchLimit(alarm, rule.type, rule.source == 0 ? _s.measurement : outputs.out, rule.limit,
                   rule.hysteresis);
    }
    /// Inside the gain band the slope is its factor, outside it is 1.
    float shaped(float e) const {
        if (!(_o.band > 0))
            return e;
        if (std::fabs(e) < _o.band)
            return e * _o.bandGain;
        const float edge = e >= 0 ? _o.band : -_o.band;
        return (e - edge) + _o.bandGain * edge;
    }

    void enterManual(Variant variant) const {
        _o.inManual = _s.firstManual = BOOL_ON;
        if (variant.setpointCopied) {
            followMeasurement();
            redundancy().RedSetFS_TransferencePending();
        }
    }
    void followMeasurement() const {
        if (std::isfinite(_s.measurement.get()))
            _o.localSetpoint = _s.measurement;
    }
    void stayInManual(float manual, Variant variant) {
        if (_s.automatic == BOOL_OFF && _type && _type->setpointFollows)
            followMeasurement();
        if (_t.track != BOOL_OFF && (_t.track != BOOL_ON || _o.trackInManual))
            return put(limitedInManual(_s.trackValue));
        const bool first = _s.firstManual == BOOL_ON;
        _s.firstManual = BOOL_OFF;
        if (!_type && variant.unknownTypeAddsP)
            return put(limited(outputs.out + _p));
        if (_type && _type->base == Bumpless::MANUAL_VALUE)
            return put(manual);
        // An operator writes the output itself; a value beyond the limits is refused.
        const bool refused = _type && !first && limitedInManual(outputs.out) != outputs.out;
        put(limitedInManual(refused ? 100 - outputs.reverse : outputs.out));
    }
    void leaveManual() {
        _s.memory.integral = _s.memory.derivative = _changes.measurement = 0;
        _s.sampleTimer = 0;
        _o.inManual = BOOL_OFF;
        if (!_type)
            return;
        const float bases[] = {0, outputs.out, _s.memory.manual.stored};
        setOffset(bases[_type->base], _type->lessBias);
        // Only now: each mark interrupts the standby.
        if (_type->setpointFollows)
            redundancy().RedSetFS_TransferencePending();
    }
    void setOffset(float base, bool lessBias) const {
        _s.memory.offset = base - (_type->lessP ? _p : 0) - (lessBias ? _o.bias.get() : 0);
    }

    float track() const {
        _s.sampleTimer = 0;
        _s.memory.integral = _s.memory.derivative = 0;
        if (_type)
            setOffset(_s.trackValue, true);
        return _s.trackValue;
    }
    /// Whether a sampled controller is in the active part of its period.
    bool samples() const {
        if (static_cast<float>(_s.sampleTimer) < _s.samplePeriod * 1000)
            advance(_s.sampleTimer, _ladder);
        else
            _s.sampleTimer = 0;
        return !(static_cast<float>(_s.sampleTimer) > _s.sampleActive * 1000);
    }
    float control(Gains gains) const {
        const auto ms = static_cast<float>(_ladder.lScanDelta);
        const float others = _o.form.gainOfOthers(_t.gain);
        _s.firstManual = BOOL_OFF;
        if (!std::isfinite(_s.memory.offset))
            _s.memory.offset = outputs.out - _p - _o.bias;
        float sum = _p + _s.memory.offset + _o.bias;
        if (_o.form.type != SAMPLED_PI) {
            _s.sampleTimer = 0;
            const float change = _o.form.change(_changes) * others;
            sum += scaled(derivativeTerm(_s.memory, change, _t.derivativeTime, ms), gains.d);
        } else if (!samples()) {
            return outputs.out;
        }
        const float step = scaled(integralStep(error, _t.integralTime, ms) * others, gains.i);
        return withIntegral(_s.memory, sum, step, _t.windupLow, _t.windupHigh);
    }

    const Tuning& _t;
    const Options& _o;
    const Signals& _s;
    const CLadder& _ladder;
    const Bumpless* _type = nullptr; ///< null: unknown
    PidChanges _changes{};
    float _p = 0;
};

// --- the variants --------------------------------------------------------------------------------

struct InPercent {
    Tuning tuning;
    Options options;
    Signals signals;

    void disable() const { Execution::disable(tuning, options, signals); }
    [[gnu::flatten]] void run(const CLadder& ladder) const {
        Execution pid(tuning, options, signals, {signals.out, signals.reverse}, ladder);
        pid.finish({.bumplessTypes = std::size(BUMPLESS)});
        signals.out = pid.outputs.out;
        signals.reverse = pid.outputs.reverse;
    }
};

/// The outputs stand in engineering units. One that has not changed is not written, so that
/// converting there and back cannot move it.
struct InUnits {
    Tuning tuning;
    Range units{"output at 0 %", "output at 100 %"};
    Options options;
    Signals signals;

    float percentOf(float value) const {
        return units.span().rises()
                   ? static_cast<float>((value - units.low) * 100.0 / (units.high - units.low))
                   : value;
    }
    void store(const FloatD& place, float percent) const {
        if (percent != percentOf(place))
            place = units.span().rises() ? percent * (units.high - units.low) / 100 + units.low
                                         : percent;
    }

    void disable() const { Execution::disable(tuning, options, signals); }
    void run(const CLadder& ladder) const {
        Execution pid(tuning, options, signals,
                      {percentOf(signals.out), percentOf(signals.reverse)}, ladder);
        pid.finish({.setpointCopied = true});
        store(signals.out, units.span().rises() ? pid.outputs.out : 0);
        store(signals.reverse, pid.outputs.reverse);
    }
};

/// A factor from a curve multiplies some of the terms.
struct Adaptive {
    Tuning tuning;
    Options options;
    LongS action{"curve acts on: 0 nothing, 1 PID, 2 PI, 3 P, 4 I, 5 D"};
    LongS source{"its input: 0 setpoint, 1 measurement, 2 error, 3 output, 4 external"};
    Signals signals;
    IfUsed<FloatS> external{"external input of the curve"};
    CurveOf<IfUsed<FloatS>> curve;

    enum : std::uint32_t { SETPOINT, MEASUREMENT, ERROR, OUTPUT, EXTERNAL };

    float factor(const Execution& pid) const {
        constexpr float HIGHEST = 300;
        const float inputs[] = {pid.sp, pid.pv, pid.error, pid.outputs.out,
                                options.range.span().percentOf(external)};
        const bool inUnits = source == SETPOINT || source == MEASUREMENT || source == EXTERNAL;
        return curve.at(
            source < std::size(inputs) ? inputs[source] : 0,
            [&](float x) { return inUnits ? options.range.span().percentOf(x) : x; },
            [](float y) { return raisedThenLowered(y, 0, HIGHEST); });
    }
    Gains gains(const Execution& pid) const {
        const float g = action == 0 ? 1 : factor(pid);
        const Gains byAction[] = {{}, {g, g, g}, {g, g, 1}, {g, 1, 1}, {1, g, 1}, {1, 1, g}};
        return action < std::size(byAction) ? byAction[action] : Gains{};
    }

    void disable() const { Execution::disable(tuning, options, signals); }
    void run(const CLadder& ladder) const {
        Execution pid(tuning, options, signals, {signals.out, signals.reverse}, ladder);
        pid.finish({.unknownTypeAddsP = true}, gains(pid));
        signals.out = pid.outputs.out;
        signals.reverse = pid.outputs.reverse;
    }
};

constexpr Row ROWS[] = {
    row<enabled<Adaptive>>(178, "_APID", 81, 490e-6, "as _EPID, with a gain from a curve"),
    row<enabled<InPercent>>(183, "_EPID", 58, 356e-6, "PID controller with tracking and alarms"),
    row<enabled<InUnits>>(189, "_EPID2", 60, 356e-6, "as _EPID, with the output in its own units"),
};

} // namespace

Family enhancedPid() {
    return ROWS;
}

} // namespace ladder
