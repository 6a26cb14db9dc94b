// The arithmetic of _EPID in automatic as plain C++, for comparison: the same steps and tests on
// native floats that lie side by side.
#pragma once

#include <algorithm>
#include <cmath>

// Computes one scan of a controller per call of run, from fields that serve as parameters, inputs
// and outputs at once. The last measurement, integral, derivative, deviation timer and alarms
// carry over, so results depend on the number of calls and their deltas.
struct CompiledPid {
    float gain = 2, integralTime = 2, derivativeTime = 0.1f, bias = 0;
    float low = 0, high = 100, rangeLow = 0, rangeHigh = 200;
    float setpoint = 120, measurement = 100;
    float band = 0, bandGain = 0, deviationBand = 5, deviationDelay = 2;
    float alarmLimit[2] = {}, hysteresis[2] = {};
    bool direct = false, squareLaw = false, gainOnAll = false;

    float before = 50, offset = 0, integral = 0, derivative = 0, out = 0, reverse = 0;
    unsigned deviationTimer = 0;
    bool deviates = false, alarm[2] = {};

    // With the range 0 to 200, 120 gives 100 - 80 x 100 / 200 = 60. The range must not be empty.
    float percentOf(float value) const {
        return 100 -
               (rangeHigh - std::clamp(value, rangeLow, rangeHigh)) * 100 / (rangeHigh - rangeLow);
    }

    void run(unsigned delta) {
        const auto ms = static_cast<float>(delta);
        const float pv = percentOf(measurement), sign = direct ? 1 : -1;
        float error = sign * (pv - percentOf(setpoint));
        if (squareLaw)
            error = std::clamp(std::fabs(error) * error / 100, -100.0f, 100.0f);
        // A single scan within the band starts the delay again. At 100 ms a scan, 2 s are reached
        // on the twentieth.
        deviationTimer = std::fabs(error) > deviationBand ? deviationTimer + delta : 0;
        deviates = static_cast<float>(deviationTimer) >= deviationDelay * 1000;
        if (band > 0)
            error += std::clamp(error, -band, band) * (bandGain - 1);

        const float others = gainOnAll ? gain : 1, seconds = derivativeTime * 60;
        const auto divisor = static_cast<float>((0.13 * seconds + ms / 1000.0) / seconds);
        derivative =
            static_cast<float>((sign * (pv - before) * others + 0.13 * derivative) / divisor);
        before = pv;
        const float sum = gain * error + offset + bias + derivative;
        // Limiting the integral to what the sum leaves free keeps it from winding up while the
        // output is at a limit.
        integral = std::clamp(integral + ms * error / (integralTime * 60000) * others, low - sum,
                              high - sum);
        out = std::clamp(sum + integral, low, high);
        reverse = 100 - out;
        for (int i = 0; i < 2; ++i)
            alarm[i] = measurement < alarmLimit[i] + (alarm[i] ? hysteresis[i] : 0);
    }
};
