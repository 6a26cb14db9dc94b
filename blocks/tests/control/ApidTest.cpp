/*
 * Runs a controller block one execution at a time and compares OUT with numbers worked out by
 * hand. at() reaches straight into the block's memory, while select() and write() pass through the
 * block's checks and answer with a result code. The fixture starts in Man with OUT at 40. The
 * first next() goes to Auto and, with the bumpless type left alone, takes that 40 over, so
 * proportional and derivative action show from the second call on. The loops build a fresh
 * controller for each case, because the integral, the filters and the mode carry over from call to
 * call.
 */
#include "TestBlocks.h"
#include <blocks/Types.h>
#include <blocks/names/Control.h>

#include <cmath>
#include <gtest/gtest.h>

namespace {

using namespace names;
using Floats = std::vector<float>;

/// In Man at 40, without an error, with GAIN 1, percent scales and a period of one second.
struct Controller : LoneBlock {
    Controller() : LoneBlock(kApidBlock) {
        at<FloatStatus>(IN) = at<FloatStatus>(SP) = {GOOD, 50.0f};
        at<FloatStatus>(BKCAL_IN) = {GOOD_CASCADE, 0.0f};
        at<befloat>(GAIN) = 1.0f;
        at<FloatStatus>(OUT).value = 40.0f;
        start(MAN);
    }
    void select(ParameterName name, std::uint8_t choice) {
        EXPECT_EQ(write(name, choice), WRITE_DONE) << name.text;
    }
    // Writes the points one by one from subindex 1 and leaves the rest of both arrays as they are.
    // A curve shorter than the arrays, even of a single point, is therefore no error.
    void setCurve(const Floats& x, const Floats& y) {
        for (const auto& [name, points] : {std::pair{CURVE_X, x}, {CURVE_Y, y}})
            for (std::uint8_t i = 0; i < points.size(); ++i)
                write(name, i + 1, befloat{points[i]});
    }
    /// Executes in Auto and answers OUT.
    float next() {
        mode().target = AUTO;
        execute();
        return at<FloatStatus>(OUT).value;
    }
    float nextWith(ParameterName name, float value) {
        at<FloatStatus>(name).value = value;
        return next();
    }
};

// An error of 20 on a span of 200 is 10 %. Type 0 multiplies the integral by GAIN: 2 * 10 / RESET
// 10 = 2 a second, hence 42 and 44. Type 4 leaves GAIN out of it and adds 1 a second.
TEST(Apid, GainActsOnTheIntegralInTheFirstFourTypes) {
    for (const auto& [type, first, second] : {std::tuple{0, 42, 44}, {4, 41, 42}}) {
        Controller apid;
        apid.select(PID_TYPE, type);
        EXPECT_EQ(apid.write(PV_SCALE, Scale{200.0f, 0.0f, PERCENT, 1}), WRITE_DONE);
        apid.at<FloatStatus>(IN).value = 100.0f;
        apid.at<befloat>(GAIN) = 2.0f;
        apid.at<befloat>(RESET) = 10.0f;
        EXPECT_NEAR(apid.nextWith(SP, 120), first, 1e-4);
        EXPECT_NEAR(apid.next(), second, 1e-4);
    }
}

TEST(Apid, StructuresAnswerAStepOfTheSetpointEachInItsWay) {
    // The derivative of a step is step * RATE / (0.13 * RATE + period), here 10 * 1 / 1.13 = 8.85.
    const float derivative = 10 / 1.13f;
    for (const auto& [type, out] :
         {std::pair{0, 50.0f}, {1, 50 + derivative}, {2, 40.0f}, {3, 50.0f}}) {
        Controller apid;
        apid.select(PID_TYPE, type);
        apid.at<befloat>(RATE) = 1.0f;
        // Changed before the first execution in Auto, so the move from 50 to 55 must not count as
        // a step.
        apid.at<FloatStatus>(SP).value = 55.0f;
        EXPECT_NEAR(apid.next(), 40, 1e-4) << "no kick from old values in type " << type;
        EXPECT_NEAR(apid.nextWith(SP, 65), out, 1e-3) << type;
        // Lets the derivative of the setpoint step die away, so that the next difference comes
        // from IN alone.
        apid.execute(30);
        const float settled = apid.next();
        EXPECT_NEAR(apid.nextWith(IN, 40) - settled, type == 3 ? 10 : 10 + derivative, 1e-3)
            << type;
    }
}

TEST(Apid, ShapesItsError) {
    const struct {
        int type;
        float error, proportional, integral;
    } cases[] = {{0, 30, 30, 30}, {1, 30, 30, 9},     {2, -50, -25, -25}, {2, 200, 100, 100},
                 {3, 8, 4, 4},    {3, -30, -25, -25}, {3, 400, 300, 300}};
    // Type 3 multiplies the error by GAIN_BAND inside ERROR_BAND and takes the rest in full: 8
    // gives 8 * 0.5 = 4, and -30 gives -(10 * 0.5 + 20) = -25. An error of 400 ends at 300 instead
    // of 395.
    for (const auto& [type, error, proportional, integral] : cases) {
        Controller apid;
        apid.select(ERROR_TYPE, type);
        apid.at<befloat>(ERROR_BAND) = 10.0f;
        apid.at<befloat>(GAIN_BAND) = 0.5f;
        // Small enough to keep the largest case off the output limit: 40 + 0.1 * (300 + 300 / 2) =
        // 85.
        apid.at<befloat>(GAIN) = 0.1f;
        apid.at<befloat>(RESET) = 2.0f;
        apid.next();
        EXPECT_NEAR(apid.nextWith(IN, 50 - error), 40 + 0.1 * (proportional + integral / 2), 1e-3)
            << type << ' ' << error;
    }
}

// An error of 10 with RESET 10 adds 1 at each execution that samples and nothing while the block
// holds, as at 42 and at 45. The last step would reach 46, so ARW_UP cuts it to 45.5.
TEST(Apid, SamplesAndStopsWindingUpAtItsOwnLimit) {
    Controller apid;
    apid.select(PID_TYPE, 3);
    apid.at<befloat>(RESET) = 10.0f;
    apid.at<befloat>(SAMP_ON) = 2.0f;
    apid.at<befloat>(SAMP_PER) = 4.0f;
    apid.at<befloat>(ARW_UP) = 45.5f;
    apid.at<FloatStatus>(IN).value = 40.0f;
    for (const float out :
         {41.0f, 42.0f, 42.0f, 42.0f, 43.0f, 44.0f, 45.0f, 45.0f, 45.0f, 45.5f, 45.5f})
        EXPECT_NEAR(apid.next(), out, 1e-3);
}

TEST(Apid, TakesItsGainFromTheCurve) {
    // Between two points the gain is interpolated, beyond the ends it keeps the end value. In the
    // faulty curves the input is 0, where a sound curve would give 1; they give the last gain
    // before the gap instead, and without any point the gain stays 1.
    const struct {
        Floats x, y;
        float at, gain;
        bool faulty;
    } cases[] = {
        {{0, 50, 100}, {1, 2, 4}, 25, 1.5f, false},
        {{0, 50, 100}, {1, 2, 4}, 75, 3, false},
        {{0, 50, 100}, {1, 2, 4}, -10, 1, false},
        {{0, 50, 100}, {1, 2, 4}, 150, 4, false},
        {{10}, {3}, 0, 3, false},
        {{0, 10, 10, 30}, {1, 2, 3, 4}, 0, 4, true},
        {{0, 10, INFINITE, 40}, {1, 2, 3, 4}, 0, 2, true},
        {{0, 50, 100}, {1, 2}, 0, 2, true},
        {{}, {}, 0, 1, true},
    };
    for (const auto& one : cases) {
        Controller apid;
        // Action 3 touches the proportional term alone, so a step of 10 % reads the gain off OUT:
        // 1.5 moves it from 40 to 55.
        apid.select(AD_GAIN_ACTION, 3);
        apid.select(AD_GAIN_IN_SEL, 4);
        apid.setCurve(one.x, one.y);
        apid.at<FloatStatus>(AD_GAIN_IN) = {GOOD, one.at};
        apid.next();
        EXPECT_NEAR(apid.nextWith(IN, 40), 40 + 10 * one.gain, 1e-3) << &one - cases;
        EXPECT_EQ(apid.errors(), one.faulty ? ERR_CONFIGURATION : 0) << &one - cases;
    }
}

TEST(Apid, TheAdaptiveGainActsOnTheChosenTermsOnce) {
    const float d = 10 / 2.3f; // of a step of 1
    for (const auto& [action, step] : {std::pair{1, 2 + 2 + 2 * d},
                                       {2, 2 + 2 + d},
                                       {3, 2 + 1 + d},
                                       {4, 1 + 2 + d},
                                       {5, 1 + 1 + 2 * d}}) {
        Controller apid;
        apid.select(AD_GAIN_ACTION, action);
        // A single point makes the gain 2 whatever the input is, so no input has to be selected.
        apid.setCurve({0}, {2});
        apid.at<befloat>(RATE) = 10.0f;
        apid.at<befloat>(RESET) = 1.0f;
        apid.next();
        // An error of 1 gives 1 proportional, 1 integral and d = 4.35 derivative. The gain doubles
        // the terms that the action names; applied twice it would make them four times as large.
        EXPECT_NEAR(apid.nextWith(IN, 49), 40 + step, 1e-3) << action;
        apid.at<FloatStatus>(IN).value = 50.0f;
        apid.execute(50);
        // What remains is the integral of that one second, 1 or doubled 2, so the tolerance has to
        // take in both 41 and 42.
        EXPECT_NEAR(apid.next(), 41.5, 0.6) << "the derivative dies away";
    }
}

TEST(Apid, HoldsItsGainWhileItsInputIsBadAndReturnsWithoutABump) {
    Controller apid;
    apid.select(AD_GAIN_ACTION, 1);
    apid.select(AD_GAIN_IN_SEL, 4);
    apid.setCurve({0, 100}, {2, 4});
    apid.at<FloatStatus>(AD_GAIN_IN) = {GOOD, 0.0f};
    apid.next();
    apid.at<FloatStatus>(AD_GAIN_IN) = {BAD_SENSOR_FAILURE, 100.0f};
    // The gain of 2 is held although the bad input now says 100: 40 + 5 * 2 = 50. Once the input
    // is good the gain becomes 4, which must not move OUT until the error changes by 1.
    EXPECT_NEAR(apid.nextWith(IN, 45), 50, 1e-3);
    apid.at<FloatStatus>(AD_GAIN_IN).status = GOOD;
    EXPECT_NEAR(apid.next(), 50, 1e-3);
    EXPECT_NEAR(apid.nextWith(IN, 44), 54, 1e-3);
}

// With an error of 10 and a BIAS of 25: type 0 keeps 40, type 1 adds the error to it, type 2 takes
// the bias, and type 3 takes the bias plus the error.
TEST(Apid, StartsWhereItsBumplessTypeSays) {
    for (const auto& [type, out] : {std::pair{0, 40}, {1, 50}, {2, 25}, {3, 35}}) {
        Controller apid;
        apid.select(BUMPLESS_TYPE, type);
        apid.at<befloat>(BIAS) = 25.0f;
        EXPECT_NEAR(apid.nextWith(IN, 40), out, 1e-3) << type;
    }
}

TEST(Apid, TracksAndTellsItsMode) {
    Controller apid;
    apid.at<bits8>(MODE_IND) = LO | OOS;
    apid.at<bits16>(CONTROL_OPTS) = 1 << 7;   // tracking
    apid.at<bits16>(EPID_OPTS) = 0x40 | 0x02; // Man after LO, fault state for a bad TRK_VAL
    const auto& modeOut = apid.at<DiscreteStatus>(MODE_OUT);
    // TRK_VAL has no good value yet, which the status of MODE_OUT reports. Its value is 0, since
    // Auto is not among the modes in MODE_IND.
    apid.next();
    EXPECT_EQ(modeOut.status, INITIATE_FAULT_STATE);
    EXPECT_EQ(modeOut.value, 0);
    apid.at<FloatStatus>(TRK_VAL) = {GOOD, 70.0f};
    apid.at<DiscreteStatus>(TRK_IN_D) = {GOOD, 1};
    EXPECT_FLOAT_EQ(apid.next(), 70);
    EXPECT_EQ(modeOut.status, GOOD_CASCADE);
    EXPECT_EQ(modeOut.value, 1);
    EXPECT_EQ(apid.mode().target, MAN);
}

TEST(Apid, ChecksItsParameters) {
    Controller apid;
    apid.select(ERROR_TYPE, 3);
    EXPECT_EQ(apid.write(AD_GAIN_IN_SEL, std::uint8_t{2}), WRITE_BAD_INDEX);
    apid.select(ERROR_TYPE, 1);
    // Accepting this choice sets ERROR_TYPE back to 0, and from then on type 1 is refused. The two
    // exclude each other in either order of writing.
    apid.select(AD_GAIN_IN_SEL, 2);
    EXPECT_EQ(apid.at<std::uint8_t>(ERROR_TYPE), 0);
    EXPECT_EQ(apid.write(ERROR_TYPE, std::uint8_t{1}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(apid.write(CURVE_X, 0, std::array<befloat, 20>{1.0f, 2.0f}), WRITE_DONE) << "all";
    EXPECT_EQ(apid.write(BYPASS, std::uint8_t{2}), WRITE_BAD_INDEX) << "not enabled";
    apid.next();
    EXPECT_EQ(apid.write(PID_TYPE, std::uint8_t{1}), WRITE_WRONG_MODE);
    EXPECT_EQ(apid.write(BYPASS, std::uint8_t{1}), WRITE_WRONG_MODE);
    sRsPrmUsed.featureSel = FEATURE_BYPASS_IN_AUTO;
    EXPECT_EQ(apid.write(BYPASS, std::uint8_t{1}), WRITE_DONE);
}

} // namespace
