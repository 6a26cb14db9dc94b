/*
 * Exercises the PID block and, where they share behaviour, its two relatives from kEpidBlock and
 * kApidBlock. Tests set inputs in the block's memory, execute it for one-second periods and read
 * OUT, SP, the mode and the statuses that go upstream. Control acts on SP minus IN unless the
 * direct option is set. Much of the checking concerns what survives from one execution to the
 * next: the integral, the filter, the ramp of the setpoint and the last known state of a switch.
 * Parameters that are refused in Auto have to be written before the start or out of service.
 */
#include "TestBlocks.h"
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>
#include <blocks/Types.h>

#include <cmath>
#include <gtest/gtest.h>

namespace {

using namespace names;

/// A PID in Auto with good inputs, percent scales and a period of one second.
class Pid : public testing::Test {
protected:
    // Does not start the block, so a test can still set its options and gains. OUT gets a value
    // because Auto takes it over as its starting point, and BKCAL_IN a good cascade status because
    // it stands for the block downstream.
    Pid() {
        block.at<FloatStatus>(IN) = {GOOD, 50.0f};
        block.at<FloatStatus>(BKCAL_IN) = {GOOD_CASCADE, 0.0f};
        block.at<befloat>(GAIN) = 1.0f;
        block.at<FloatStatus>(OUT).value = 20.0f;
        block.at<FloatStatus>(SP).value = 50.0f;
    }
    float out() { return block.at<FloatStatus>(OUT).value; }

    LoneBlock block{kPidBlock};
};

TEST_F(Pid, StartsWithoutABumpAndActsOnTheError) {
    block.start();
    ASSERT_EQ(block.mode().actual, AUTO);
    EXPECT_NEAR(out(), 20.0f, 1e-4);
    block.at<FloatStatus>(IN).value = 40.0f; // reverse acting: 10 % below the setpoint
    block.execute();
    EXPECT_NEAR(out(), 30.0f, 1e-4);
}

TEST_F(Pid, BeginsItsFilterAtTheFirstValueMeasured) {
    LoneBlock transmitter{kAiBlock}; // in Man, where nobody has given it a value yet
    transmitter.at<be16>(CHANNEL) = 100;
    transmitter.mode().target = MAN;
    transmitter.execute();
    const auto& first = transmitter.at<FloatStatus>(OUT);
    ASSERT_EQ(first.status, GOOD | CONSTANT);

    block.at<befloat>(PV_FTIME) = 1.0f; // the period: half way at each execution
    block.mode().target = AUTO;
    // The value of a transmitter that has none yet does not start the filter, so the first
    // measured 60 goes through whole and not as 30. After that 0 gives (60 + 0) / 2 = 30, a bad
    // input leaves the 30 alone, and the filter goes on from there to 45.
    for (const auto& [in, pv] :
         std::vector<std::pair<FloatStatus, float>>{{first, 0.0f},
                                                    {{BAD_DEVICE_FAILURE, -25.0f}, 0.0f},
                                                    {{GOOD, 60.0f}, 60.0f},
                                                    {{GOOD, 0.0f}, 30.0f},
                                                    {{BAD_DEVICE_FAILURE, -25.0f}, 30.0f},
                                                    {{GOOD, 60.0f}, 45.0f}}) {
        block.at<FloatStatus>(IN) = in;
        block.execute();
        EXPECT_FLOAT_EQ(block.at<FloatStatus>(PV).value, pv);
    }
}

TEST_F(Pid, DoesNotKickWhenTheInputMovedInMan) {
    block.at<befloat>(RATE) = 10.0f;
    block.start();
    block.mode().target = MAN;
    block.execute();
    // The jump of 40 happens while the block is in Man. The derivative has to keep up with IN
    // there, or with a RATE of 10 it would answer the old jump on the return to Auto.
    block.at<FloatStatus>(IN).value = 90.0f;
    block.execute();
    block.mode().target = AUTO;
    const float before = out();
    block.execute();
    EXPECT_NEAR(out(), before, 1e-4);
}

TEST_F(Pid, IntegratesUpToTheLimitAndNoFurther) {
    block.at<befloat>(RESET) = 10.0f;
    block.start();
    block.at<FloatStatus>(IN).value = 40.0f;
    // After the proportional step to 30 the integral adds 1 a second, so the limit is reached
    // after some 70 executions and the rest of them push against it.
    for (int i = 0; i < 200; ++i)
        block.execute();
    EXPECT_FLOAT_EQ(out(), 100.0f);
    EXPECT_EQ(block.at<FloatStatus>(OUT).status & LIMITS, HIGH_LIMITED);
    // The integral did not wind up: the first error of the other sign brings the output back.
    block.at<FloatStatus>(IN).value = 60.0f;
    // The error swings from 10 to -10, which takes 20 off the output at once if the integral
    // stopped at the limit.
    block.execute();
    EXPECT_LT(out(), 90.0f);
}

// An error of 90 gives 20 + 90 = 110, beyond the limit without any integral. Integrating all the
// same would add 9 a second and leave OUT near 38 instead of 20 once the error is gone; the second
// value does the same at the lower limit.
TEST_F(Pid, KeepsItsIntegralWhileTheErrorAloneReachesTheLimit) {
    block.at<befloat>(RESET) = 10.0f;
    block.start();
    for (const float far : {-40.0f, 140.0f}) {
        block.at<FloatStatus>(IN).value = far;
        block.execute();
        block.execute();
        block.at<FloatStatus>(IN).value = 50.0f;
        block.execute();
        EXPECT_NEAR(out(), 20.0f, 1e-4) << far;
    }
}

// An error of 5 with RESET 10 moves the integral by 0.5 a second. That step is left out if it
// leads towards the limit that BKCAL_IN reports, and taken if it leads away from it. The limit
// counts only while the reported value is close to OUT: 0.5 apart is still the same place, 10
// apart means that the other block is led by somebody else.
TEST(Integral, TakesNoStepThatTheBlockDownstreamCannotFollow) {
    constexpr float UP = 45, DOWN = 55; // IN, for a setpoint of 50
    const struct {
        std::uint8_t limits;
        float in;
        float ahead; ///< of OUT, where the block downstream is
        float step;
        bool isDirect = false;
    } cases[] = {{HIGH_LIMITED, UP, 0, 0},
                 {HIGH_LIMITED, DOWN, 0, -0.5f},
                 {LOW_LIMITED, DOWN, 0, 0},
                 {LOW_LIMITED, UP, 0, 0.5f},
                 {HIGH_LIMITED, DOWN, 0, 0, true},
                 {LOW_LIMITED, DOWN, 0, 0.5f, true},
                 // it was there when it answered
                 {HIGH_LIMITED, UP, 0.5f, 0},
                 {LOW_LIMITED, DOWN, -0.5f, 0},
                 // it follows another controller
                 {HIGH_LIMITED, UP, 10, 0.5f},
                 {LOW_LIMITED, DOWN, -10, -0.5f},
                 // no direction, no place
                 {CONSTANT, UP, 0, 0.5f},
                 {HIGH_LIMITED, UP, NAN, 0.5f}};
    for (const BlockType* type : {&kPidBlock, &kEpidBlock, &kApidBlock})
        for (const auto& one : cases) {
            LoneBlock pid{*type};
            pid.at<FloatStatus>(IN) = pid.at<FloatStatus>(SP) = {GOOD, 50.0f};
            pid.at<FloatStatus>(BKCAL_IN) = {GOOD_CASCADE, 0.0f};
            pid.at<befloat>(GAIN) = 1.0f;
            pid.at<befloat>(RESET) = 10.0f;
            pid.at<bits16>(CONTROL_OPTS) = one.isDirect ? 1 << 5 : 0;
            pid.at<FloatStatus>(OUT).value = 40.0f;
            pid.start();
            pid.at<FloatStatus>(IN).value = one.in;
            // Takes the proportional step of 5 while nothing is limited, so that the next
            // execution differs by the integral alone.
            pid.execute();
            const float before = pid.at<FloatStatus>(OUT).value;
            // The limit arrives together with a value measured from the present OUT, since the
            // distance between the two decides whether it counts.
            pid.at<FloatStatus>(BKCAL_IN) = {static_cast<std::uint8_t>(GOOD_CASCADE | one.limits),
                                             before + one.ahead};
            pid.execute();
            EXPECT_NEAR(pid.at<FloatStatus>(OUT).value - before, one.step, 1e-3)
                << type->mnemonic << ' ' << &one - cases;
        }
}

TEST_F(Pid, StaysAtItsOwnLimitWhichTheBlockDownstreamEchoes) {
    block.at<befloat>(RESET) = 10.0f;
    block.at<FloatStatus>(OUT).value = 90.0f;
    block.start();
    for (const float in : {40.0f, 40.4f, 40.8f}) {
        block.at<FloatStatus>(IN).value = in;
        block.execute();
        EXPECT_FLOAT_EQ(out(), 100.0f) << in;
        block.at<FloatStatus>(BKCAL_IN) = block.at<FloatStatus>(OUT);
    }
}

TEST_F(Pid, TellsUpstreamTheLimitThatItsValveSetsForTheSetpoint) {
    enum : int { DIRECT = 1 << 5, BYPASSED = 1 };
    // Direct action, a negative gain and a reversed scale each turn the direction round once. Two
    // turns cancel out, as in the fourth case; three leave one, as in the sixth. Bypassed, the
    // setpoint goes straight to the output, so the direct action in the last case does not count.
    const struct {
        int options;
        float gain, top;
        std::uint8_t told;
    } cases[] = {{0, 1, 100, HIGH_LIMITED},
                 {DIRECT, 1, 100, LOW_LIMITED},
                 {0, -1, 100, LOW_LIMITED},
                 {DIRECT, -1, 100, HIGH_LIMITED},
                 {0, 1, -100, LOW_LIMITED},
                 {DIRECT, -1, -100, LOW_LIMITED},
                 {DIRECT | BYPASSED, 1, 100, HIGH_LIMITED}};
    for (const auto& one : cases) {
        block.at<bits16>(CONTROL_OPTS) = one.options;
        // 2 switches the bypass on and 1 switches it off; the bit in the options merely permits
        // it.
        block.at<std::uint8_t>(BYPASS) = one.options & BYPASSED ? 2 : 1;
        block.at<befloat>(GAIN) = one.gain;
        block.at<Scale>(PV_SCALE).eu100 = one.top;
        block.at<FloatStatus>(BKCAL_IN).status = GOOD_CASCADE | HIGH_LIMITED;
        block.start();
        EXPECT_EQ(block.at<FloatStatus>(BKCAL_OUT).status & LIMITS, one.told) << &one - cases;
    }
}

TEST_F(Pid, RampsAWrittenSetpoint) {
    block.at<befloat>(SP_RATE_UP) = 10.0f;
    block.start();
    // Subindex 2 is the value without its status. From 50 the ramp takes 10 a second, and the last
    // step is cut to 5 so as to end at 75.
    EXPECT_EQ(block.write(SP, 2, befloat{75.0f}), WRITE_DONE);
    for (const float expected : {60.0f, 70.0f, 75.0f, 75.0f}) {
        block.execute();
        EXPECT_FLOAT_EQ(block.at<FloatStatus>(SP).value, expected);
    }
}

// No execution takes place between the two changes of mode, so the block can't notice its stay out
// of service by executing there. If it went on from the old setpoint, the ramp of 1 a second would
// show 49 and 48 instead of 25.
TEST_F(Pid, BeginsAtASetpointWrittenOutOfServiceThoughItNeverExecutedThere) {
    block.at<befloat>(SP_RATE_DN) = 1.0f;
    block.start();
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{OOS}), WRITE_DONE);
    EXPECT_EQ(block.write(PV_SCALE, Scale{50.0f, 0.0f, 1349, 1}), WRITE_DONE);
    EXPECT_EQ(block.write(SP, 2, befloat{25.0f}), WRITE_DONE);
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{AUTO}), WRITE_DONE);
    // 3 below the setpoint on a span of 50 is an error of 6 %, which the new start must absorb
    // without moving OUT.
    block.at<FloatStatus>(IN).value = 22.0f;
    block.execute(2);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(SP).value, 25.0f);
    EXPECT_NEAR(out(), 20.0f, 1e-4);
}

TEST_F(Pid, FollowsACascadeAndAnswersIt) {
    block.at<FloatStatus>(CAS_IN) = {GOOD_CASCADE, 70.0f};
    block.start(AUTO | CAS);
    // The block first asks the one upstream to initialize and stays out of Cas; it takes over the
    // 70 after the acknowledgement.
    EXPECT_EQ(block.at<FloatStatus>(BKCAL_OUT).status & WITHOUT_LIMITS, INITIALIZATION_REQUEST);
    block.at<FloatStatus>(CAS_IN).status = INITIALIZATION_ACKNOWLEDGE;
    block.execute();
    EXPECT_EQ(block.mode().actual, CAS);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(SP).value, 70.0f);
    EXPECT_EQ(block.at<FloatStatus>(BKCAL_OUT).status & WITHOUT_LIMITS, GOOD_CASCADE);
}

// The error is zero throughout, so a sound block has no reason to move and any change of OUT comes
// from the nonsense. The second comparison matters as much as the first: a NaN that got into the
// integral, the derivative or the feedforward would still be there after the input is sound again.
TEST_F(Pid, HoldsItsOutputWhileSomethingIsNoNumber) {
    block.at<befloat>(RESET) = 10.0f;
    block.at<befloat>(RATE) = 1.0f;
    block.at<befloat>(FF_GAIN) = 1.0f;
    block.at<FloatStatus>(FF_VAL) = {GOOD, 0.0f};
    block.at<FloatStatus>(CAS_IN) = {GOOD, 50.0f};
    // With this option an infinite CAS_IN could be cut to the upper limit of the setpoint and pass
    // for a number, which would move OUT.
    block.at<bits16>(CONTROL_OPTS) = 0x1000; // a cascade obeys the limits of the setpoint
    const auto value = [this](ParameterName name) -> befloat& {
        return name == GAIN ? block.at<befloat>(name) : block.at<FloatStatus>(name).value;
    };
    block.start();
    for (const ParameterName name : {IN, FF_VAL, GAIN, CAS_IN})
        for (const float nonsense : {std::nanf(""), INFINITE})
            for (const std::uint8_t before : {MAN, AUTO, CAS}) {
                // Coming from Man, the first execution in Auto already meets the nonsense and
                // starts from it; coming from Auto, it meets a running controller. Both have to
                // hold.
                const float sound = value(name);
                const float present = out();
                block.mode().target = before == CAS ? AUTO | CAS : before;
                block.execute();
                // CAS_IN has an effect in Cas alone, so its nonsense needs that target; the others
                // are tried in Auto.
                block.mode().target = name == CAS_IN ? AUTO | CAS : AUTO;
                value(name) = nonsense;
                block.execute();
                EXPECT_NEAR(out(), present, 1e-3) << name.text << " from " << int{before};
                block.mode().target = AUTO;
                value(name) = sound;
                block.execute();
                EXPECT_NEAR(out(), present, 1e-3) << name.text << " from " << int{before};
            }
}

TEST_F(Pid, ShedsARemoteInputThatIsNotWritten) {
    // Two seconds in units of 1/32 ms. The five executions below, a second each, go past it
    // without a new write.
    sRsPrmUsed.shedRcas = 2 * 32000;
    block.block().staticArea.header.periodOfExecution = 0; // counts as a second
    block.start(AUTO | RCAS);
    EXPECT_EQ(block.write(RCAS_IN, FloatStatus{GOOD, 60.0f}), WRITE_DONE);
    block.execute();
    EXPECT_EQ(block.mode().actual, RCAS);
    for (int i = 0; i < 5; ++i)
        block.execute();
    EXPECT_EQ(block.at<FloatStatus>(RCAS_IN).status, BAD_NO_COMMUNICATION_LAST_USABLE);
    EXPECT_EQ(block.mode().actual, AUTO);
}

// The order of the writes is part of the test: the first half runs in Auto, where scales and
// options are refused, the second out of service, where they are accepted. Later limits are judged
// by the scale written just before them.
TEST_F(Pid, ChecksItsParameters) {
    block.start();
    const Scale scale{200.0f, 0.0f, PERCENT, 1};
    EXPECT_EQ(block.write(OUT, FloatStatus{GOOD, 1.0f}), WRITE_WRONG_MODE);
    EXPECT_EQ(block.write(PV_SCALE, scale), WRITE_WRONG_MODE);
    EXPECT_EQ(block.write(CONTROL_OPTS, bits16{0xFFFF}), WRITE_WRONG_MODE);
    // The limits of the setpoint may go 10 % of the span beyond the scale, so 110 is the last
    // value accepted.
    EXPECT_EQ(block.write(SP_HI_LIM, befloat{110.0f}), WRITE_DONE);
    EXPECT_EQ(block.write(SP_HI_LIM, befloat{110.1f}), WRITE_OUT_OF_RANGE);
    // Infinity switches an alarm limit off and is accepted, although 101 already lies outside the
    // scale.
    EXPECT_EQ(block.write(HI_LIM, befloat{INFINITE}), WRITE_DONE);
    EXPECT_EQ(block.write(HI_LIM, befloat{101.0f}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(DV_LO_LIM, befloat{1.0f}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(BKCAL_HYS, befloat{50.01f}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(PV_FTIME, befloat{-1.0f}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(HI_ALM, 1, std::uint8_t{2}), WRITE_BAD_INDEX);
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{LO}), WRITE_BAD_INDEX);
    // Subindex 3 holds the permitted modes. OOS is added to whatever is written there, so the
    // block can still be taken out of service.
    EXPECT_EQ(block.write(MODE_BLK, 3, bits8{AUTO}), WRITE_DONE);
    EXPECT_EQ(block.mode().permitted, OOS | AUTO);
    EXPECT_EQ(block.write(MODE_BLK, ModeBlock{AUTO, AUTO, AUTO, AUTO}), WRITE_DONE);
    // The actual mode follows at once, without an execution, and the writes below depend on that.
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{OOS}), WRITE_DONE);
    EXPECT_EQ(block.mode().actual, OOS);
    EXPECT_EQ(block.write(PV_SCALE, scale), WRITE_DONE);
    // Deviation limits may be as large as the span, now 200, and carry the sign of their side.
    EXPECT_EQ(block.write(DV_HI_LIM, befloat{200.0f}), WRITE_DONE);
    EXPECT_EQ(block.write(DV_LO_LIM, befloat{-200.0f}), WRITE_DONE);
    EXPECT_EQ(block.write(PV_SCALE, Scale{0.0f, 100.0f, PERCENT, 1}), WRITE_DONE);
    EXPECT_EQ(block.write(DV_HI_LIM, befloat{-5.0f}), WRITE_OUT_OF_RANGE) << "always an alarm";
    EXPECT_EQ(block.write(CONTROL_OPTS, bits16{0xFFFF}), WRITE_DONE);
    // Bits that the block does not have are dropped without an error: 0xFFFF loses bits 6, 10, 11,
    // 14 and 15.
    EXPECT_EQ(block.at<bits16>(CONTROL_OPTS), 0x33BF);
}

// A value beyond a limit is cut to it and marked in the status, and that includes infinity. NaN
// lies on neither side of a limit, so it is refused.
TEST_F(Pid, AWrittenSetpointStaysWithinItsLimits) {
    const struct {
        float written;
        float stored;
        std::uint8_t limits;
    } cases[] = {{50.0f, 50.0f, 0},
                 {150.0f, 100.0f, HIGH_LIMITED},
                 {-5.0f, 0.0f, LOW_LIMITED},
                 {INFINITE, 100.0f, HIGH_LIMITED}};
    for (const auto& [written, stored, limits] : cases) {
        EXPECT_EQ(block.write(SP, FloatStatus{GOOD, written}), WRITE_DONE);
        EXPECT_EQ(block.at<FloatStatus>(SP).value, stored) << written;
        EXPECT_EQ(block.at<FloatStatus>(SP).status, GOOD | limits) << written;
    }
    EXPECT_EQ(block.write(SP, FloatStatus{GOOD, std::nanf("")}), WRITE_OUT_OF_RANGE);
}

// A bad input forces the block into Man while its target stays Auto. That Man is not the
// operator's, so neither option may let the setpoint follow the 43 that the silent transmitter
// still shows.
TEST_F(Pid, KeepsItsSetpointWhileItsTransmitterIsSilent) {
    FloatStatus& in = block.at<FloatStatus>(IN);
    const auto& sp = block.at<FloatStatus>(SP);
    for (const std::uint16_t option : {BYPASS_ENABLE, SP_TRACKS_PV_IN_MAN}) {
        block.at<bits16>(CONTROL_OPTS) = option;
        in = {GOOD, 50.0f};
        block.start(MAN);
        EXPECT_EQ(sp.value, 50) << "follows it in Man";
        block.start();
        // The last GOOD brings the block back to Auto with an error of 7; the setpoint still has
        // to be the one from before the failure.
        for (const std::uint8_t status : {GOOD, BAD_DEVICE_FAILURE, GOOD}) {
            in = {status, 43.0f};
            block.execute();
            EXPECT_EQ(block.mode().actual, status == GOOD ? AUTO : MAN);
            EXPECT_EQ(sp.value, 50) << option;
        }
    }
}

TEST(Tracking, GoesOnWhileTheSourceOfItsSwitchFails) {
    constexpr std::uint8_t SILENT = BAD_DEVICE_FAILURE;
    LoneBlock pid{kEpidBlock};
    pid.at<FloatStatus>(IN) = pid.at<FloatStatus>(TRK_VAL) = {GOOD, 50.0f};
    pid.at<FloatStatus>(BKCAL_IN).status = GOOD_CASCADE;
    pid.at<bits16>(CONTROL_OPTS) = TRACK_ENABLE;
    // Feeds the switch, executes once and answers the mode that came of it. The calls build on
    // each other, because a bad status makes the block fall back on the last state it knew.
    const auto modeWith = [&pid](std::uint8_t status, std::uint8_t value) {
        pid.at<DiscreteStatus>(TRK_IN_D) = {status, value};
        pid.execute();
        return int{pid.mode().actual};
    };
    pid.start();
    // A bad status does not bring in its value: the 1 counts after it has come with a usable
    // status. UNCERTAIN is usable in both directions, BAD_OUT_OF_SERVICE keeps the last state, and
    // BAD_NOT_CONNECTED gives it up.
    EXPECT_EQ(modeWith(SILENT, 1), AUTO) << "never known to be on";
    EXPECT_EQ(modeWith(GOOD, 1), LO);
    EXPECT_EQ(modeWith(SILENT, 1), LO);
    EXPECT_EQ(modeWith(BAD_OUT_OF_SERVICE, 1), LO);
    EXPECT_EQ(modeWith(UNCERTAIN, 1), LO);
    EXPECT_EQ(modeWith(UNCERTAIN, 0), AUTO);
    EXPECT_EQ(modeWith(GOOD, 1), LO);
    EXPECT_EQ(modeWith(BAD_NOT_CONNECTED, 1), AUTO);
    // The switch is followed out of service too, so the state learned there decides after the
    // return although the source has failed by then.
    for (const auto& [value, mode] : {std::pair{1, LO}, {0, AUTO}}) {
        pid.mode().target = OOS;
        EXPECT_EQ(modeWith(GOOD, value), OOS);
        pid.mode().target = AUTO;
        modeWith(SILENT, 1); // on its way
        EXPECT_EQ(modeWith(SILENT, 1), mode) << "as it was out of service";
    }

    for (const std::uint16_t option : {0x01, 0x04, 0x10}) { // what a bad switch leads to
        pid.at<bits16>(EPID_OPTS) = option;
        pid.mode().target = AUTO;
        EXPECT_EQ(modeWith(GOOD, 1), LO);
        // With one of these options set, a bad switch is no longer bridged with its last state, so
        // the block leaves LO.
        EXPECT_NE(modeWith(SILENT, 1), LO) << option;
    }
}

TEST_F(Pid, BypassContinuesTheOutput) {
    block.start(MAN);
    block.at<FloatStatus>(OUT).value = 35.0f;
    EXPECT_EQ(block.write(BYPASS, std::uint8_t{2}), WRITE_BAD_INDEX) << "not enabled";
    block.at<bits16>(CONTROL_OPTS) = 1;
    // With the bypass on the setpoint becomes the output, so the write moves it from 50 to the 35
    // that OUT has; otherwise the start in Auto would jump.
    EXPECT_EQ(block.write(BYPASS, std::uint8_t{2}), WRITE_DONE);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(SP).value, 35.0f);

    block.start();
    EXPECT_EQ(block.write(SP, 2, befloat{70.0f}), WRITE_DONE);
    block.execute();
    EXPECT_NEAR(out(), 70.0f, 1e-3);
    // Permits the switch in Auto. The next write ends the bypass with OUT at 70, and the control
    // has to take over from there.
    sRsPrmUsed.featureSel |= FEATURE_BYPASS_IN_AUTO;
    EXPECT_EQ(block.write(BYPASS, std::uint8_t{1}), WRITE_DONE);
    block.execute();
    EXPECT_NEAR(out(), 70.0f, 1e-3);
}

// The three seconds with an error of 2 add 3 * 2 * 2 / 10 = 1.2 to the integral, so OUT rests at
// 44.2 once the error is gone. A fall back to the BIAS of 43 would therefore be seen, and so would
// a setpoint that crept between 30 and 44.2 at its rate of 1 a second.
TEST(Bypass, SwitchingItInAutoKeepsTheOutput) {
    sRsPrmUsed.featureSel |= FEATURE_BYPASS_IN_AUTO;
    for (const BlockType* type : {&kEpidBlock, &kApidBlock})
        for (std::uint8_t bumplessType = 0; bumplessType < 4; ++bumplessType) {
            LoneBlock pid{*type};
            pid.at<FloatStatus>(IN) = pid.at<FloatStatus>(SP) = {GOOD, 30.0f};
            pid.at<FloatStatus>(BKCAL_IN) = {GOOD_CASCADE, 0.0f};
            pid.at<befloat>(GAIN) = 2.0f;
            pid.at<befloat>(RESET) = 10.0f;
            // The same as OUT, so the bumpless types that start from the bias begin at the same
            // place as the others.
            pid.at<befloat>(BIAS) = 43.0f;
            pid.at<befloat>(SP_RATE_UP) = pid.at<befloat>(SP_RATE_DN) = 1.0f;
            pid.at<bits16>(CONTROL_OPTS) = 1;
            pid.at<std::uint8_t>(BUMPLESS_TYPE) = bumplessType;
            pid.at<FloatStatus>(OUT).value = 43.0f;
            pid.start();
            pid.at<FloatStatus>(IN).value = 28.0f;
            pid.execute(3);
            pid.at<FloatStatus>(IN).value = 30.0f;
            pid.execute();
            const float before = pid.at<FloatStatus>(OUT).value;
            for (const std::uint8_t bypass : {2, 1, 2, 1}) {
                EXPECT_EQ(pid.write(BYPASS, bypass), WRITE_DONE);
                // More than one execution, as a ramp or an integral left with an error would show
                // later than the first.
                for (int i = 0; i < 3; ++i) {
                    pid.execute();
                    EXPECT_NEAR(pid.at<FloatStatus>(OUT).value, before, 1e-3)
                        << type->mnemonic << ' ' << int{bumplessType} << ' ' << int{bypass};
                }
            }
        }
}

TEST(EnhancedPid, HasThreeMoreParameters) {
    // The plain PID ends before this index, and the enhanced one goes on there with BUMPLESS_TYPE.
    EXPECT_EQ(kPidBlock.find(66), nullptr);
    ASSERT_NE(kEpidBlock.find(66), nullptr);
    EXPECT_EQ(kEpidBlock.find(66)->name, BUMPLESS_TYPE);

    LoneBlock epid{kEpidBlock};
    epid.at<FloatStatus>(IN) = {GOOD, 40.0f};
    epid.at<FloatStatus>(BKCAL_IN) = {GOOD_CASCADE, 0.0f};
    epid.at<FloatStatus>(SP).value = 50.0f;
    epid.at<befloat>(GAIN) = 1.0f;
    epid.at<befloat>(BIAS) = 30.0f;
    // 30 + (50 - 40) * 1 = 40, and it stays there in the second execution.
    epid.at<std::uint8_t>(BUMPLESS_TYPE) = 3; // the bias plus the proportional action
    epid.mode().target = AUTO;
    epid.execute();
    epid.execute();
    EXPECT_NEAR(epid.at<FloatStatus>(OUT).value, 40.0f, 1e-4);
}

} // namespace
