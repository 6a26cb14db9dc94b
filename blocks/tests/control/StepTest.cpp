// The step controller moves a motor valve that is wired to two outputs of the rack.

#include "RackBlocks.h"
#include <blocks/RackPoint.h>
#include <blocks/names/Control.h>

namespace {

using namespace names;

// CHANNEL names the lowering point; the block takes the next one for raising.
constexpr std::uint16_t LOWERING = 2302, RAISING = 2303;

/// With GAIN 1 and no integral, a travel of 60 s, pulses of 1 s and a period of half a second.
class Step : public RackBlocks {
protected:
    // BLOCK element 8 is the period, where 16000 is half a second. IN equals SP at first, so there
    // is no error to drive the valve.
    Step() {
        startScan();
        EXPECT_EQ(write(step, CHANNEL, be16{LOWERING}), WRITE_DONE);
        write(step, BLOCK, be32{16000}, 8);
        write(step, GAIN, befloat{1.0f});
        write(step, SP, befloat{50.0f}, 2);
        setInput(50);
        execute({0, hc}, 3);
    }
    void setInput(float value) { write(step, IN, FloatStatus{GOOD, value}); }
    bool isOn(std::uint16_t channel) {
        return plant->get(channel, backplane::Unit::Bit).value_or(0) != 0;
    }

    /// What the valve does in each execution: '+', '-' or '.'.
    std::string run(int executions) {
        std::string moves;
        // The assumed valve moves by half a second of its 60 s travel per execution, whatever
        // period is set. So position holds only with a period of 16000.
        while (executions-- > 0) {
            execute({step, hc});
            EXPECT_FALSE(isOn(RAISING) && isOn(LOWERING));
            moves += isOn(RAISING) ? '+' : isOn(LOWERING) ? '-' : '.';
            position = std::clamp(position + (isOn(RAISING) - isOn(LOWERING)) * 0.5 / 60, 0.0, 1.0);
        }
        return moves;
    }
    // Direction 2 raises, 1 lowers and 0 stops. The time is written first, since the write of
    // OUT_D is what starts the jog.
    void jog(std::uint8_t direction, float seconds) {
        write(step, JOG_TIME, befloat{seconds});
        EXPECT_EQ(write(step, OUT_D, direction, 2), WRITE_DONE);
    }
    /// In Auto at half of the travel, where a jog has brought it.
    void startHalfOpen() {
        // 30 s are 60 executions of 0.5 / 60 each, which makes 0.5; two more show that the jog has
        // ended. A failed ASSERT leaves this helper, not the test.
        setMode(step, MAN);
        run(1);
        jog(2, 30);
        run(62);
        ASSERT_NEAR(position, 0.5, 1e-6);
        setMode(step, AUTO);
        ASSERT_EQ(run(3), "...");
    }

    /// In Auto without an error.
    void expectRest() {
        setInput(50);
        setMode(step, AUTO);
        EXPECT_EQ(run(10), "..........");
    }
    /// The valve goes where it is to go only when the block knows where it is.
    void expectReach() {
        // With GAIN 1 an error of 1 is 1 % of travel. From 0.5 to 0.1, IN is 90 and the error -40,
        // which takes 24 s or 48 of the 200 executions. Man lets a pulse end before the next
        // round.
        for (const double wanted : {0.1, 0.9, 0.5}) {
            setInput(static_cast<float>(50 + 100 * (position - wanted)));
            run(200);
            EXPECT_NEAR(position, wanted, 0.04);
            setMode(step, MAN);
            run(5);
            expectRest();
        }
    }

    // Initialized before the constructor body, which already writes to this block.
    const std::uint8_t step = FBInstantiate(kStepBlock.ddItem).value();
    double position = 0;
};

// 4.5 % of 60 s is 2.7 s: two whole pulses of 1 s, with 0.7 s left over. The next 0.18 s make
// 0.88, still too little, and another 0.18 make 1.06, which is a pulse.
TEST_F(Step, TurnsChangesOfTheDemandIntoPulses) {
    startHalfOpen();
    setInput(45.5f);
    EXPECT_EQ(run(6), "++++..");
    setInput(45.2f);
    EXPECT_EQ(run(2), "..") << "less than a pulse";
    setInput(44.9f);
    EXPECT_EQ(run(3), "++.") << "but it adds up";
    setInput(47);
    EXPECT_EQ(run(3), "--.");
}

TEST_F(Step, DoesNotGoToAndFroWhereAnExecutionIsLongerThanAPulse) {
    write(step, PULSE_DUR, befloat{0.1f});
    startHalfOpen();
    setInput(49.5f);
    EXPECT_EQ(run(6), "......");
    setInput(49.3f);
    EXPECT_EQ(run(6), "+.....");
}

// 3.5 % is 2.1 s and starts a pulse of 2 s, which runs its four executions though 46.8 asks for
// only 1.92 s.
TEST_F(Step, CountsOfAPulseWhatItHasDriven) {
    write(step, PULSE_DUR, befloat{2.0f});
    startHalfOpen();
    setInput(46.5f);
    EXPECT_EQ(run(1), "+");
    setInput(46.8f);
    EXPECT_EQ(run(5), "+++..") << "noise";
    setInput(43);
    EXPECT_EQ(run(1), "+");
    // A reversal cuts the pulse after 0.5 s. With the 2 s before, 2.5 s are to be taken back,
    // which gives one whole pulse.
    setInput(50);
    EXPECT_EQ(run(6), "----..") << "a reversal";
}

// A band of 10 reaches 5 to either side. An error of 7 counts as 2, which is 1.2 s and so one
// pulse.
TEST_F(Step, IgnoresErrorsWithinItsDeadBand) {
    write(step, DEAD_BAND, befloat{10.0f});
    startHalfOpen();
    setInput(45.1f);
    EXPECT_EQ(run(2), "..");
    setInput(57);
    EXPECT_EQ(run(3), "--.");
}

// The process closes a twentieth of its gap to 100 * position per execution, so it can rest at 70
// only with the valve at 0.7.
TEST_F(Step, BringsAProcessToItsSetpoint) {
    write(step, RESET, befloat{20.0f});
    write(step, GAIN, befloat{0.5f});
    write(step, SP, befloat{70.0f}, 2);
    setMode(step, AUTO);
    for (double value = 0, time = 0; time < 600; time += 0.5) {
        setInput(static_cast<float>(value += (100 * position - value) * 0.05));
        run(1);
    }
    EXPECT_NEAR(position, 0.7, 0.02);
}

// 200 s of driving is far more than the travel. The block must not count the surplus, or the way
// back to half would start late or go too far.
TEST_F(Step, CountsTheTravelFromTheEndStop) {
    startHalfOpen();
    for (const auto& [input, executions] : {std::pair{150.0f, 400}, {-50.0f, 400}, {1e10f, 10}}) {
        setInput(input);
        EXPECT_EQ(run(executions), std::string(executions, input > 0 ? '-' : '+'));
        setInput(50);
        run(100);
        EXPECT_NEAR(position, 0.5, 0.02) << input;
    }
}

// A pulse that has begun completes its 2 s out of service, but no other follows, although 12 s
// were wanted.
TEST_F(Step, APulseAndAJogEndOutOfService) {
    write(step, PULSE_DUR, befloat{2.0f});
    startHalfOpen();
    setInput(30);
    EXPECT_EQ(run(1), "+");
    setMode(step, OOS);
    EXPECT_EQ(run(5), "+++..");
    jog(1, 1.5f);
    EXPECT_EQ(run(5), "---..");
    // Direction 0 withdraws a jog before it has moved anything.
    jog(2, 10);
    jog(0, 10);
    EXPECT_EQ(run(2), "..");
}

// What counts is the time left, not the number of executions: 5.5 s of 6 remain, which takes three
// steps of 2 s. The jog goes the other way: 8 s of 10 remain, or 16 steps of half a second.
TEST_F(Step, APulseKeepsItsLengthWithAnotherPeriod) {
    startHalfOpen();
    setInput(40);
    EXPECT_EQ(run(1), "+") << "half a second of 6";
    write(step, BLOCK, be32{64000}, 8);
    EXPECT_EQ(run(5), "+++..") << "in steps of 2 s";

    setMode(step, MAN);
    run(1);
    jog(1, 10);
    EXPECT_EQ(run(1), "-");
    write(step, BLOCK, be32{16000}, 8);
    EXPECT_EQ(run(18), "----------------..");
}

// 13 executions are three pulses and a quarter of the fourth. The rest of the 18 s wanted must be
// forgotten when Auto returns.
TEST_F(Step, BeginsWhereItIs) {
    write(step, PULSE_DUR, befloat{2.0f});
    startHalfOpen();
    setInput(20);
    EXPECT_EQ(run(13), "+++++++++++++");
    setMode(step, MAN); // in the middle of the way, and of a pulse
    EXPECT_EQ(run(5), "+++..");
    expectRest();
    expectReach();
}

// Both jogs end early, the first by direction 0 and the second by the change to Auto. The block
// must count what was driven, not the 60 s asked for.
TEST_F(Step, KnowsWhereAJogAndAFaultStateHaveLeftIt) {
    write(step, IO_OPTS, bits16{IoOptions::FAULT_STATE_TO_VALUE});
    write(step, FSAFE_VAL_D, std::uint8_t{1});
    startHalfOpen();
    setMode(step, MAN);
    jog(2, 60);
    run(10);
    jog(0, 60);
    run(2);
    jog(1, 60);
    run(20);
    expectRest();
    expectReach();

    // Fault state lowers: 30 executions take the valve from about 0.5 to 0.25.
    write(step, CAS_IN, FloatStatus{INITIATE_FAULT_STATE, 50.0f});
    setMode(step, AUTO | CAS);
    run(30);
    EXPECT_NEAR(position, 0.25, 0.04);
    expectRest();
    expectReach();
}

// FSAFE_TIME of 1 s passes as two idle executions before the valve lowers. When the fault clears,
// the movement stops and the target has become MAN.
TEST_F(Step, GoesToFaultStateAfterItsTimeAndThenToMan) {
    using enum IoOptions::Option;
    write(step, IO_OPTS, bits16{FAULT_STATE_TO_VALUE | TARGET_TO_MAN_AFTER_FAULT});
    write(step, FSAFE_VAL_D, std::uint8_t{1});
    write(step, FSAFE_TIME, befloat{1.0f});
    write(step, CAS_IN, FloatStatus{GOOD, 50.0f});
    startHalfOpen();
    setMode(step, AUTO | CAS);
    run(1);
    write(step, CAS_IN, FloatStatus{INITIATE_FAULT_STATE, 50.0f});
    EXPECT_EQ(run(4), "..--");
    EXPECT_EQ(read<bits16>(step, BLOCK_ERR), ERR_LOCAL_OVERRIDE);
    write(step, CAS_IN, FloatStatus{GOOD, 50.0f});
    EXPECT_EQ(run(1), ".");
    EXPECT_EQ(read<ModeBlock>(step, MODE_BLK).target, MAN);
}

// A channel claims itself and the next point, so 2301 and 2303 both collide with the pair from
// 2302. Once step has moved to 2301, the pair from 2303 is free.
TEST_F(Step, TakesBothPointsOrNone) {
    const std::uint8_t other = FBInstantiate(kStepBlock.ddItem).value();
    for (const std::uint16_t refused : {2301, 2303, 2307, 2309, 2200})
        EXPECT_EQ(write(other, CHANNEL, be16{refused}), WRITE_BAD_INDEX) << refused;
    EXPECT_EQ(write(step, CHANNEL, be16{2301}), WRITE_DONE) << "the refusal has left it free";
    EXPECT_EQ(write(other, CHANNEL, be16{2303}), WRITE_DONE);
    EXPECT_EQ(write(step, TRAVEL_TIME, befloat{INFINITE}), WRITE_OUT_OF_RANGE);
}

} // namespace
