// What all PID instructions share: the terms, their memory, and the anti-windup rule.
//
// Nothing that is not a finite number is remembered or put out: the controller holds its output
// for that scan and goes on with the next sound values. Error and measurement are remembered in
// every scan, whoever has the output, so that none of them takes a long way for one step.
#pragma once

#include "instructions/Floats.h"
#include "instructions/Previous.h"

#include <cmath>

namespace ladder {

enum PidType : std::uint32_t { D_ON_MEASUREMENT, ALL_ON_ERROR, PD_ON_MEASUREMENT, SAMPLED_PI };

struct PidMemory {
    Previous error, measurement;
    Previous manual; ///< the output in manual
    /// A constant part of the output, set when control takes over. While it tracks without a sound
    /// measurement it is no number: control then finds it from the output.
    FloatD offset{OWN_MEMORY};
    FloatD integral{OWN_MEMORY}, derivative{OWN_MEMORY};

    void clear() const {
        pause();
        manual.forget();
        offset = integral = derivative = 0;
    }
    /// While the controller is disabled or the error is no number.
    void pause() const {
        error.forget();
        measurement.forget();
    }
    /// Whether the ladder has stopped since the last scan. The controller's bools may say
    /// otherwise.
    bool isCleared() const { return manual.isUnknown(); }
};

/// Since the last scan.
struct PidChanges {
    float error, measurement;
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
    float change(const PidChanges& changes) const {
        return type == D_ON_MEASUREMENT || type == PD_ON_MEASUREMENT
                   ? signedLikeError(changes.measurement)
                   : changes.error;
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
