// What all PID instructions share: the terms, their memory, and the anti-windup rule.
//
// Nothing that is not a finite number is remembered or put out: the controller holds its output
// for that scan and goes on with the next sound values.
#pragma once

#include "instructions/Floats.h"
#include <1131/Operands.h>

#include <bit>
#include <cmath>

namespace ladder {

enum PidType : std::uint32_t { D_ON_MEASUREMENT, ALL_ON_ERROR, PD_ON_MEASUREMENT, SAMPLED_PI };

/// A value of the scan before. Cleared memory is +0 and tells that there is none; a value of zero
/// is kept as -0.
struct Previous {
    FloatD stored{OWN_MEMORY};

    void remember(float value) const {
        if (std::isfinite(value))
            stored = value == 0 ? -0.0f : value;
    }
    /// Remembers the value. Without one before, it has not changed.
    float changeTo(float value) const {
        const float before = stored;
        remember(value);
        return std::bit_cast<std::uint32_t>(before) == 0 ? 0 : value - before;
    }
};

struct PidMemory {
    Previous error, measurement;
    FloatD manual{OWN_MEMORY};
    FloatD offset{OWN_MEMORY}; ///< a constant part of the output, set when control takes over
    FloatD integral{OWN_MEMORY}, derivative{OWN_MEMORY};

    void clear() const {
        error.stored = measurement.stored = manual = offset = integral = derivative = 0;
    }
    void leaveManual(float pv) const {
        measurement.remember(pv);
        integral = derivative = 0;
    }
};

/// The algorithm's choices, as operands.
struct PidForm {
    LongS type{"0 D on the measurement, 1 all on the error, 2 P and D on the measurement"};
    Bool gainOnAll{"the gain acts on I and D too"}, direct{"direct action"};

    float error(float sp, float pv) const { return direct == BOOL_ON ? pv - sp : sp - pv; }
    /// A term on the measurement, with the sign of the error.
    float signedLikeError(float value) const { return direct == BOOL_OFF ? -value : value; }
    float proportional(float gain, float error, float pv) const {
        return gain * (type == PD_ON_MEASUREMENT ? signedLikeError(pv) : error);
    }
    float gainOfOthers(float gain) const { return gainOnAll == BOOL_ON ? gain : 1; }

    /// What the derivative acts on.
    float change(const PidMemory& memory, float errorChange, float pv) const {
        if (type != D_ON_MEASUREMENT && type != PD_ON_MEASUREMENT)
            return errorChange;
        return signedLikeError(memory.measurement.changeTo(pv));
    }
};

/// The backward difference, filtered with a time constant of 0.13 derivative times.
inline float derivativeTerm(const PidMemory& memory, float change, float minutes, float ms) {
    constexpr double FILTER = 0.13;
    float term = 0;
    if (minutes > 0) {
        const float seconds = minutes * 60;
        const auto divisor = static_cast<float>((FILTER * seconds + ms / 1000.0) / seconds);
        term = static_cast<float>((change + FILTER * memory.derivative) / divisor);
    }
    storeFinite(memory.derivative, term);
    return term;
}

inline float integralStep(float error, float minutes, float ms) {
    return minutes > 0 ? ms * error / (minutes * 60000) : 0;
}

/// Adds the integral to the other terms. It grows only until their sum reaches a limit.
inline float withIntegral(const PidMemory& memory, float others, float step, float low,
                          float high) {
    const float before = memory.integral;
    float integral = before + step;
    if (!std::isfinite(others + integral))
        return NAN;
    if (step > 0 && others + integral > high)
        integral = others > high && others + before >= high ? before : high - others;
    else if (step < 0 && others + integral < low)
        integral = others < low && others + before <= low ? before : low - others;
    storeFinite(memory.integral, integral);
    return others + integral;
}

} // namespace ladder
