// Dead time, and the predictor that takes it out of a control loop.
//
// IN_2 is sampled into a delay line, in Man too. The predictor is given the measurement as IN_1 and
// a model of the process without its dead time as IN_2: OUT is the model, plus what the measurement
// differs from the delayed model.

#include <blocks/FBAccess.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Control.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

/// PRED_SELECTOR. A higher value is the predictor too, which then ignores its inputs' statuses.
enum Selector : std::uint8_t { BYPASSED = 0, DELAY = 1, PREDICTOR = 2 };

class DelayLine {
public:
    static constexpr std::uint16_t LENGTH = 1000;

    void clear() { _filled = 0; }
    /// For what is no number the sample before it is repeated, if there is one.
    void put(float sample) {
        if (!isNumber(sample) && _filled == 0)
            return;
        _samples[_next] = isNumber(sample) ? sample : at(0);
        _next = (_next + 1) % LENGTH;
        if (_filled < LENGTH)
            ++_filled;
    }
    bool reaches(int age) const { return age < _filled; }
    /// The newest sample has the age 0. Beyond the oldest the line, which is not empty, answers
    /// that one: so a delay that has just begun does not move its output.
    float at(int age) const {
        const int known = reaches(age) ? age : _filled - 1;
        return _samples[(_next + LENGTH - 1 - known) % LENGTH];
    }

private:
    be16 _next = 0;
    be16 _filled = 0;
    std::array<befloat, LENGTH> _samples{};
};

struct PredStatic : BlockStatic {
    std::uint8_t selector = BYPASSED;
    befloat filter = 0.0f;
    befloat sampleTime = 1.0f;
    bits16 statusOpts = 0;
    befloat savedDelayTime = 1.0f;
};

struct PredDynamic : BlockDynamic {
    FloatStatus in1 = NO_VALUE;
    FloatStatus in2 = NO_VALUE;
    FloatStatus delayTime = NO_VALUE;
    FloatStatus out = NO_VALUE;
    befloat untilSample = 0.0f;
    befloat mismatch = 0.0f; ///< of measurement and delayed model, filtered
    DelayLine line;
};

/// Any of the inputs. A DELAY_TIME that no link feeds is a setting: good, and kept.
FBWriteResult inputOrSetting(BlockWrite& write) {
    const FBWriteResult result = rules::input(write);
    const BlockOf<PredStatic, PredDynamic> pred{write.block};
    if (!CheckInputLinked(pred.slot, pred.type.indexOf(DELAY_TIME))) {
        pred.d.delayTime.status = GOOD;
        pred.s.savedDelayTime = pred.d.delayTime.value;
    }
    return result;
}

struct Pred {
    using Static = PredStatic;
    using Dynamic = PredDynamic;
    using Run = blocks::Run<Pred>;
    static constexpr bool quietOutOfService = true;

    static constexpr auto common = commonWith(kAnyAlertKey);
    static constexpr Rows parameters{
        inputRow<&PredDynamic::in1>(IN_1, inputOrSetting),
        inputRow<&PredDynamic::in2>(IN_2, inputOrSetting),
        inputRow<&PredDynamic::delayTime>(DELAY_TIME, inputOrSetting),
        outputRow<&PredDynamic::out>(OUT, rules::floatValue<MAN>),
        parameter<&PredStatic::selector>(PRED_SELECTOR, rules::any).means<Selector>(),
        parameter<&PredStatic::filter>(FILTER, rules::any),
        parameter<&PredStatic::sampleTime>(SAMPLE_TIME, rules::any),
        parameter<&PredStatic::statusOpts>(STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD>,
                                           VIEW_2 | VIEW_4),
        kUnreportedUpdateEvent.in(VIEW_2 | VIEW_4),
        kBlockAlarm.in(VIEW_2 | VIEW_4),
    };

    static void powerUp(Run& run) {
        run.d.line.clear();
        run.d.delayTime.value = run.s.savedDelayTime;
    }
    static void modeInput(Run& run) {
        PredDynamic& d = run.d;
        const std::uint8_t direct = trueStatus(d.in1),
                           delayed = std::min(trueStatus(d.in2), d.delayTime.status);
        const std::uint8_t bySelector[] = {direct, delayed, std::min(direct, delayed)};
        d.modeInput.in =
            run.s.selector <= PREDICTOR ? bySelector[run.s.selector] : std::uint8_t{GOOD};
        d.modeInput.statusOpts = run.s.statusOpts;
    }
    static void outOfService(Run& run) {
        run.d.out.status = BAD_OUT_OF_SERVICE;
        run.d.line.clear();
    }
    static void run(Run& run);
};

/// A delay in samples, as far as the line reaches. A half rounds down.
int round_pred(float samples) {
    if (!(samples > 0))
        return 0;
    return static_cast<int>(std::ceil(std::min<double>(samples, DelayLine::LENGTH - 1) - 0.5));
}

/// Takes a sample if it is time for one. What a failed input shows is none.
bool sample(const PredStatic& s, PredDynamic& d, float sampleTime, float dt) {
    const float left = std::min<float>(d.untilSample, sampleTime);
    const bool due = left <= dt;
    d.untilSample = due ? left + sampleTime - dt : left - dt;
    const bool isMeasured = s.selector > PREDICTOR || trueStatus(d.in2) >= UNCERTAIN;
    if (due)
        d.line.put(isMeasured ? d.in2.value.get() : NAN);
    return due;
}

/// While the line is too short for the delay the prediction is the measurement. It stays while an
/// input is no number.
float predicted(const PredStatic& s, PredDynamic& d, int age, float dt) {
    if (!isNumber(d.in1.value) || !isNumber(d.in2.value))
        return d.out.value;
    if (!d.line.reaches(age)) {
        d.mismatch = d.in1.value - d.in2.value;
        return d.in1.value;
    }
    d.mismatch = filtered(d.mismatch, d.in1.value - d.line.at(age), s.filter, dt);
    return d.mismatch + d.in2.value;
}

void Pred::run(Run& run) {
    PredStatic& s = run.s;
    PredDynamic& d = run.d;
    const float dt = run.dt();
    const float sampleTime = s.sampleTime >= dt ? s.sampleTime.get() : dt;
    const bool sampled = sample(s, d, sampleTime, dt);
    if (s.mode.actual != AUTO) {
        d.out.status = manualStatus();
        return;
    }
    s.sampleTime = sampleTime;
    d.out.status = GOOD;
    const int age = round_pred(d.delayTime.value / sampleTime);
    if (s.selector == BYPASSED)
        d.out.value = d.in1.value;
    else if (sampled)
        d.out.value = s.selector == DELAY ? d.line.at(age) : predicted(s, d, age, dt);
}

} // namespace

constinit const BlockType kPredBlock = blockType<Pred>({
    .mnemonic = "PRED",
    .purpose = "dead time, and a predictor that takes it out of a control loop",
    .ddItem = 0x0002063C,
    .profile = 0x8078,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
