// Values that are raised and lowered: by a soft start, by a ramp, and by pulses to an actuator.

#include "instructions/Floats.h"
#include "instructions/Previous.h"
#include "instructions/Rows.h"

#include <algorithm>
#include <cmath>

namespace ladder {
namespace {

// Kept in operand memory between scans. RESTING must stay 0, since `disable()` clears that memory
// to 0.
enum Movement : std::uint32_t { RESTING, RAISING, LOWERING, PRESET };

/// By what a step is divided: a movement begins with the full count, and each scan takes one off.
float softStart(const LongD& divisor, std::uint32_t count, bool begins) {
    // A count of 4 divides by 4, 3, 2, 1 and then stays at 1. The inner maximum keeps the unsigned
    // value from wrapping below 0, the outer one turns a count of 0 into 1.
    divisor = std::max(begins ? count : std::max(divisor.get(), 1u) - 1, 1u);
    return static_cast<float>(divisor);
}

struct RaiseAndLower {
    Bool raise{"raise"};
    FloatD out{"output"};
    Bool lower{"lower"}, preset{"take the preset value"};
    FloatS presetValue{"preset value"};
    LongS scans{"scans to the full rate"};
    FloatS rate{"rate per s"}, low{"low limit"}, high{"high limit"};
    LongD movement{OWN_MEMORY}, divisor{OWN_MEMORY};
    Bool hundredths{"output in hundredths"};

    void disable() const {
        out = 0;
        movement = divisor = 0;
    }
    void run(const CLadder& ladder) const {
        // Returns before `movement` is updated, so a raise held through the preset goes on with
        // its old divisor instead of a new soft start. Limits and scale are not applied to the
        // preset value.
        if (preset == BOOL_ON)
            return storeFinite(out, presetValue);
        // Raise wins when both inputs are on.
        const Movement now = raise == BOOL_ON ? RAISING : lower == BOOL_ON ? LOWERING : RESTING;
        if (now != RESTING) {
            // At 10 per s and a scan of 100 ms the full step is 1; with 4 scans to the full rate
            // the steps are 0.25, 0.33, 0.5 and 1.
            const float step = static_cast<float>(ladder.lScanDelta / 1000.0 * rate) /
                               softStart(divisor, scans, now != movement);
            const float scale = hundredths == BOOL_ON ? 100 : 1;
            const float value = out / scale + (now == RAISING ? step : -step);
            // The low limit is applied last, so it wins if the limits are crossed.
            storeFinite(out, std::max(std::min(value, high.get()), low.get()) * scale);
        }
        // Stored after the comparison above; a direct change from raise to lower therefore begins
        // a soft start too.
        movement = now;
    }
};

/// Counts in whole hundredths, so that many small steps add up without an error.
struct AutomaticRamp {
    Bool raise{"raise"}, atHigh{"at the high limit"}, lower{"lower"}, atLow{"at the low limit"};
    Bool hold{"hold the ramp"};
    FloatD out{"output"};
    Bool preset{"take the preset value"}, downward{"ramp downward"};
    FloatS presetValue{"preset value"};
    LongS rate{"raise and lower: rate per s"}, scans{"scans to the full rate"};
    LongS time{"time of the ramp for 100 units"};
    FloatS low{"low limit"}, high{"high limit"};
    LongS timeUnit{"that time in: 0 s, 1 min, 2 h"};
    LongD divisor{OWN_MEMORY}, movement{OWN_MEMORY};
    FloatD fraction{OWN_MEMORY}; ///< of a hundredth, from the ramp's steps
    Bool hundredths{"output and preset value in hundredths"};

    // Widened to 64 bits so that sums and the factor of 100 cannot overflow before the value is
    // limited.
    static std::int64_t whole(float value) { return truncated<std::int32_t>(value); }

    void disable() const {
        atHigh = atLow = BOOL_OFF;
        out = fraction = 0;
        movement = divisor = 0;
    }
    void run(const CLadder& ladder) const {
        // Leaves the output, the flags and the movement memory as they were. A NaN preset value
        // matters only while the preset is taken.
        if (std::isnan(low) || std::isnan(high) || (preset == BOOL_ON && std::isnan(presetValue)))
            return;
        const Movement now = preset == BOOL_ON  ? PRESET
                             : raise == BOOL_ON ? RAISING
                             : lower == BOOL_ON ? LOWERING
                                                : RESTING;
        // Has to be worked out before `movement` is overwritten.
        const bool begins = now != movement;
        movement = now;
        // A part of a hundredth left by the ramp must not carry over a raise, lower or preset into
        // later ramp steps.
        if (begins && now != RESTING)
            fraction = 0;
        if (now == PRESET)
            put(whole(presetValue) * (hundredths ? 1 : 100));
        else if (now == RESTING)
            follow(current() + rampStep(ladder));
        else
            put(current() + requestedStep(ladder, begins) * (now == RAISING ? 1 : -1));
    }
    std::int64_t current() const {
        constexpr double MOST = std::numeric_limits<std::int32_t>::max();
        constexpr double FLOAT_ERROR = 0.001; // 0.29 is stored as a little less
        // The negated comparison sends NaN this way as well as values too large for the cast
        // below.
        if (hundredths || !(std::fabs(out) * 100 < MOST))
            return whole(hundredths ? out : out * 100);
        // The float nearest 0.29 times 100 would truncate to 28; with the addition it is 29.1 and
        // gives 29. The sign is copied so that negative values move away from zero too.
        return static_cast<std::int64_t>((out + std::copysign(FLOAT_ERROR, out.get())) * 100);
    }
    std::int64_t requestedStep(const CLadder& ladder, bool begins) const {
        // In hundredths per scan: a rate of 5 and a scan of 100 ms give 50, which a soft start of
        // 4 scans makes 12, 16, 25 and 50.
        const auto full = static_cast<float>(rate * 100.0 * ladder.lScanDelta / 1000);
        return whole(full / softStart(divisor, scans, begins));
    }
    std::int64_t rampStep(const CLadder& ladder) const {
        constexpr float TRAVERSE = 10000;
        const double seconds = time * (timeUnit == 0 ? 1.0 : timeUnit == 2 ? 3600.0 : 60.0);
        // 100 units are 10000 hundredths, and the scan delta is in ms, hence the factor of 10: 50
        // ms of a 60 s ramp give 8.33. A time of 0 is caught before the division and crosses the
        // whole range in one scan.
        const float step = hold        ? 0
                           : time == 0 ? TRAVERSE
                                       : static_cast<float>(ladder.lScanDelta * 10.0 / seconds);
        // Steps of 0.4 take 0, 0 and then 1 hundredth, with 0.2 kept for the next scan.
        fraction = fraction + (downward == BOOL_ON ? -step : step);
        const std::int64_t taken = whole(fraction);
        fraction = fraction - static_cast<float>(taken);
        return taken;
    }
    /// A large float does not take every hundredth: the ramp's next step brings the rest.
    void follow(std::int64_t value) const {
        constexpr std::numeric_limits<std::int32_t> RANGE;
        value = put(std::clamp<std::int64_t>(value, RANGE.min(), RANGE.max()));
        // Compares with the value `put()` has already limited, so only the rounding of the float
        // is carried on and nothing piles up at a limit.
        fraction = fraction + static_cast<float>(value - current());
    }
    std::int64_t put(std::int64_t value) const {
        // Limits count in whole units: 99.9 becomes 9900 hundredths.
        const std::int64_t lowest = whole(low) * 100, highest = whole(high) * 100;
        atLow = truth(value <= lowest);
        value = std::max(value, lowest);
        // Tested before the value is cut, and with equality, so the flag also stands while the
        // output rests exactly on the limit.
        atHigh = truth(value >= highest);
        value = std::min(value, highest);
        out = static_cast<float>(static_cast<double>(value) / (hundredths ? 1 : 100));
        return value;
    }
};

/// Drives an actuator that has only "increase" and "decrease". Works in hundredths of a percent.
struct StepController {
    Bool increase{"increase"};
    FloatS in{"input in percent"};
    Bool decrease{"decrease"};
    FloatS pulseTime{"pulse time in 0.1 s"}, strokeTime{"stroke time in 0.1 s"};
    LongS mode{"0 pulses, 1 two positions"};
    // The state of the drive between scans; `run()` copies it to the outputs each time, even when
    // no new decision was made.
    Bool increasing{OWN_MEMORY}, decreasing{OWN_MEMORY}, started{OWN_MEMORY};
    Previous before;
    FloatD pulseLeft{OWN_MEMORY};
    FloatD demand{OWN_MEMORY}; ///< the way that the actuator has yet to go
    Bool unscaled{"input in hundredths"};
    FloatS high{"two positions: high level"}, low{"two positions: low level"};

    static constexpr float STROKE = 10000;

    void drive(Movement movement) const {
        increasing = truth(movement == RAISING);
        decreasing = truth(movement == LOWERING);
    }
    // Clearing `started` makes the next enabled scan drop the old pulse and demand.
    void disable() const { increase = decrease = increasing = decreasing = started = BOOL_OFF; }
    void run(const CLadder& ladder) const {
        const float x = unscaled == BOOL_ON ? in : raisedThenLowered(in * 100, -32768, 32767);
        if (mode & 1) {
            // A later change back to pulses then starts afresh, not from a demand gathered before.
            started = BOOL_OFF;
            // Between the levels the last state stays: with 60 and 40, an input of 50 keeps
            // driving the way it did.
            if (x > high * 100 || x < low * 100)
                drive(x > high * 100 ? RAISING : LOWERING);
        } else if (!std::isfinite(x)) {
            drive(RESTING);
        } else {
            step(x, ladder);
        }
        increase = increasing;
        decrease = decreasing;
    }
    void step(float x, const CLadder& ladder) const {
        if (started != BOOL_ON) {
            pulseLeft = demand = 0;
            before.forget();
            started = BOOL_ON;
        }
        // Only changes of the input count: from 40 to 45 percent adds 500. Limiting both values
        // keeps travel beyond the ends out of the demand.
        demand = demand + (limited(x, 0, STROKE) - limited(before.exchange(x), 0, STROKE));
        // A pulse of 0.5 s on a stroke of 50 s moves 100 hundredths. A stroke time of 0 gives no
        // finite way, so `moves` is false and the drive rests.
        const float way = pulseTime * STROKE / strokeTime; // of one pulse
        const bool moves = way > 0 && std::isfinite(way);
        // Raises a demand smaller than one pulse to a full pulse, which the threshold below would
        // otherwise hold back.
        if ((x <= 0 || x >= STROKE) && moves && std::fabs(demand) < way)
            demand = x >= STROKE ? way : -way; // at an end the pulses go on

        if (pulseLeft > 0)
            pulseLeft = pulseLeft - static_cast<float>(ladder.lScanDelta);
        // The pulse runs on with its direction unchanged; new demand has been added above and
        // waits for its end.
        if (pulseLeft > 0)
            return;
        // A rest smaller than one pulse is kept for later. The negated comparison makes a NaN
        // demand rest as well.
        if (!moves || !(std::fabs(demand) >= way))
            return drive(RESTING);
        // From tenths of a second to ms, the unit of the scan delta.
        pulseLeft = pulseTime * 100;
        drive(demand > 0 ? RAISING : LOWERING);
        // The whole way is taken off when the pulse begins: a demand of 250 with pulses of 100
        // gives two pulses and leaves 50.
        demand = demand - std::copysign(way, demand.get());
    }
};

constexpr Row ROWS[] = {
    row<enabled<AutomaticRamp>>(154, "_ARAMP", 21, 66e-6, "ramp, with raise and lower"),
    row<enabled<RaiseAndLower>>(158, "_SMPL", 14, 16.1e-6, "raise and lower with a soft start"),
    row<enabled<StepController>>(160, "_STP", 17, 76.8e-6, "pulses that position an actuator"),
};

} // namespace

Family ramps() {
    return ROWS;
}

} // namespace ladder
