// Square roots, filters, a characteristic and a cross limiter.
//
// Filters step by the scan delta and stand still in a scan without one. They remember only
// finite numbers, so that they go on after an input that was none.

#include "instructions/Curve.h"
#include "instructions/Floats.h"
#include "instructions/Rows.h"

#include <cmath>

namespace ladder {
namespace {

struct SquareRoot {
    FloatS in{"input"};
    FloatD out{"output"};
    Bool percent{"percent of percent"};
    FloatS cutOff{"cut-off"};
    Bool perMille{"with percent: input and output in hundredths"};

    void disable() const { out = 0; }
    Eno run(const CLadder&) const {
        const bool fine = percent == BOOL_ON && perMille == BOOL_ON;
        const float x = fine ? in / 100 : in;
        if (x < 0 || x < cutOff) {
            out = 0;
            return ENO_STAYS;
        }
        out = std::sqrt(x) * (fine ? 1000.0f : percent == BOOL_ON ? 10.0f : 1.0f);
        return true;
    }
};

/// A flow times the root of two ratios, such as those of absolute pressure and temperature.
struct Compensation {
    FloatS offset1{"offset of ratio 1"}, offset2{"offset of ratio 2"};
    FloatS high{"highest factor"}, low{"lowest factor"};
    FloatS numerator1{"numerator of ratio 1"}, denominator1{"denominator of ratio 1"};
    FloatS denominator2{"denominator of ratio 2"}, numerator2{"numerator of ratio 2"};
    FloatD out{"output"};
    FloatS in{"input"};

    void disable() const {}
    bool run(const CLadder&) const {
        const float below1 = denominator1 + offset1, below2 = denominator2 + offset2;
        if (below1 == 0 || below2 == 0)
            return false;
        const float ratios = (numerator1 + offset1) / below1 * ((numerator2 + offset2) / below2);
        if (ratios < 0)
            return false;
        const float value = std::sqrt(ratios) * in;
        out = value < low * in ? low * in : value > high * in ? high * in : value;
        return true;
    }
};

struct Linearisation {
    Bool bypass{"bypass"}, fromTable{"output is from the table"};
    LongS above{"above the table: 0 hold, 1 pass the input"};
    Bool rounds{"round to a whole number"};
    FloatS in{"input"};
    FloatD out{"output"};
    Curve curve;

    void disable() const {
        fromTable = BOOL_OFF;
        out = 0;
    }
    bool run(const CLadder&) const {
        constexpr std::uint32_t LAST_MODE = 3; // 3 is as 0, and 2 as 1
        const bool beyond = bypass != BOOL_ON && curve.endsBelow(in);
        if (beyond && above > LAST_MODE) {
            disable();
            return false;
        }
        const bool passes = beyond && (above == 1 || above == 2);
        const float y = bypass == BOOL_ON || passes ? in : curve.at(in);
        fromTable = truth(!passes);
        out = rounds ? static_cast<float>(std::floor(y + 0.5)) : y;
        return true;
    }
};

struct FilterWithAlarms {
    Bool lowAlarm{"low alarm"};
    FloatS in{"input"};
    Bool highAlarm{"high alarm"};
    FloatD out{"output"};
    FloatS time{"time constant in s"}, hysteresis{"hysteresis"};
    FloatS high{"high limit"}, low{"low limit"};
    FloatD state{OWN_MEMORY};

    void disable() const {
        lowAlarm = highAlarm = BOOL_OFF;
        out = state = 0;
    }
    void run(const CLadder& ladder) const {
        const float dt = ladder.scanSeconds();
        if (dt == 0)
            return;
        const float value = (state * time + in * dt) / (time + dt);
        storeFinite(state, out = value);
        if (value <= low || value >= low + hysteresis)
            lowAlarm = truth(value <= low);
        if (value >= high || value <= high - hysteresis)
            highAlarm = truth(value >= high);
    }
};

struct LeadLag {
    Bool track{"output follows the input"};
    FloatS lag{"lag time in s"}, lead{"lead time in s"};
    Bool leadOnly{"lead only"};
    FloatD before{OWN_MEMORY}, state{OWN_MEMORY};
    FloatS in{"input"};
    FloatD out{"output"};

    void disable() const {
        state = 0;
        storeFinite(before, in);
    }
    void run(const CLadder& ladder) const {
        const float dt = ladder.scanSeconds();
        if (track != BOOL_ON && dt == 0)
            return;
        storeFinite(state, out = track == BOOL_ON ? in : next(dt));
        storeFinite(before, in);
    }
    float next(float dt) const {
        constexpr float NEARLY_ZERO = 0.0001f;
        for (const FloatS* time : {&lag, &lead})
            if (*time < 0)
                *time = 0;
        if (leadOnly != BOOL_ON)
            return (lag * state + (lead + dt) * in - lead * before) / (lag + dt);
        const float value = (lag * state + lead * (in - before)) / (lag + dt);
        return std::fabs(value) < NEARLY_ZERO ? 0 : value;
    }
};

/// Keeps one value within limits that follow another, and limits its rate. Works in hundredths. It
/// holds its output while one of the two is no number.
struct CrossLimiter {
    Bool atHigh{"at the high limit"};
    FloatS in{"input"}, other{"the value that the limits follow"};
    Bool atLow{"at the low limit"}, tooFast{"rate alarm"};
    FloatD out{"output"};
    FloatS lowGain{"low gain"}, lowBias{"low bias"}, highGain{"high gain"}, highBias{"high bias"};
    FloatS hysteresis{"hysteresis"}, rate{"rate limit per s"};
    FloatD saved{OWN_MEMORY}; ///< of steps too small to take
    LongS watched{"rate limited: 1 falling, 2 rising, 3 both"};
    Bool unscaled{"inputs and output in hundredths"};

    void disable() const {
        atHigh = atLow = tooFast = BOOL_OFF;
        out = saved = 0;
    }
    void run(const CLadder& ladder) const {
        if (std::isnan(in) || std::isnan(other))
            return;
        if (in == 0)
            return disable();
        const float scale = unscaled == BOOL_ON ? 1 : 100;
        const float wanted = withinLimits(in * scale, other * scale);
        out = withinRate(wanted, out * scale, static_cast<float>(ladder.lScanDelta)) / scale;
    }
    float withinLimits(float x, float y) const {
        const float low = y * lowGain + lowBias * 100, high = y * highGain + highBias * 100;
        if (atHigh == BOOL_ON && x < high - hysteresis * 100)
            atHigh = BOOL_OFF;
        if (x > high) {
            atHigh = BOOL_ON;
            x = high;
        }
        if (atLow == BOOL_ON && x > low + hysteresis * 100)
            atLow = BOOL_OFF;
        if (x < low) {
            atLow = BOOL_ON;
            x = low;
        }
        return x;
    }
    float withinRate(float x, float before, float ms) const {
        constexpr std::uint32_t FALLING = 0b101, RISING = 0b110;
        const float speed = (x - before) * 1000 / ms;
        const bool limits = speed != 0 && (watched & (speed > 0 ? RISING : FALLING)) &&
                            std::fabs(speed) > rate * 100;
        tooFast = truth(limits);
        const float step = saved + ms * rate * 100 / 1000;
        saved = limits && step < 1 ? step : 0;
        if (!limits)
            return x;
        return step < 1 ? before : before + std::copysign(step, speed);
    }
};

constexpr Row ROWS[] = {
    row<enabled<SquareRoot>>(136, "_SQR", 7, 27e-6, "square root"),
    row<enabled<Linearisation>>(155, "_LIN", 28, 145e-6, "a characteristic of ten points"),
    row<enabled<FilterWithAlarms>>(156, "_MATH", 11, 58.4e-6, "first-order filter with alarms"),
    row<enabled<CrossLimiter>>(162, "_XLIM", 17, 21.8e-6, "cross limiter with a rate limit"),
    row<enabled<LeadLag>>(180, "_LEADLAG", 10, 116e-6, "lead and lag"),
    row<enabled<Compensation>>(237, "_PTC", 12, 76.42e-6, "the input times the root of two ratios"),
};

} // namespace

Family analogProcessing() {
    return ROWS;
}

} // namespace ladder
