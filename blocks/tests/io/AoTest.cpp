/*
 * Checks the analog output block by the current that reaches a simulated point. A setpoint from
 * the operator, a cascade or a remote host is limited, ramped, scaled and perhaps inverted on its
 * way to the point, and BKCAL_OUT answers the controller above. The tests follow that path in
 * normal service, at the start, through failures and fault state, and over a restart. Some set the
 * resource's parameters, the configuration phase or the links of the test shell, which the block
 * reads as well. On the usual scale, x percent is 4 + 0.16 x mA.
 */
#include "TestBlocks.h"
#include "TestRack.h"
#include "TestShell.h"
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>
#include <blocks/Types.h>

#include <cmath>
#include <gtest/gtest.h>

namespace {

using namespace names;
using testRack::item;

constexpr std::uint16_t MILLIAMPERE = 1211;

/// IO_OPTS
enum : std::uint16_t {
    RETAINED_TARGET = 1 << 4,
    // Sends 100 % less the setpoint to the point: 25 % goes out as 16 mA instead of 8.
    INCREASE_TO_CLOSE = 1 << 5,
    // Fault state puts out FSAFE_VAL; without this bit it holds the present output.
    FAULT_TO_VALUE = 1 << 6,
    // A restart begins at FSAFE_VAL, and the module is told to select that value as well.
    AT_RESTART = 1 << 7,
    // The target becomes Man when fault state ends.
    TO_MAN = 1 << 8,
    PV_FOR_ANSWER = 1 << 9,
};

/// An analog output of percent on a 4AO point of 4 to 20 mA, with a period of one second.
class Ao : public testing::Test {
protected:
    // The scale comes before the channel so that the block has units that the module knows when it
    // binds the point; with percent it would report ERR_CONFIGURATION in service.
    Ao() {
        block.at<Scale>(XD_SCALE) = {20.0f, 4.0f, MILLIAMPERE, 2};
        EXPECT_EQ(block.write(CHANNEL, be16{3012}), WRITE_DONE);
    }
    /// In Cas, with the given setpoint.
    void startCascade(float value) {
        casIn() = {GOOD_CASCADE, value};
        // Cas takes a handshake: the block asks for initialisation on BKCAL_OUT, the controller
        // acknowledges on CAS_IN, and the next execution enters Cas.
        block.start(AUTO | CAS);
        EXPECT_EQ(answer(), INITIALIZATION_REQUEST);
        casIn().status = INITIALIZATION_ACKNOWLEDGE;
        block.execute();
        EXPECT_EQ(block.mode().actual, CAS);
        casIn().status = GOOD_CASCADE;
    }
    float current() { return point.analog.value; }
    FloatStatus& casIn() { return block.at<FloatStatus>(CAS_IN); }
    // Leaves the limit bits out, so that a test compares quality and substatus alone.
    int answer() { return block.at<FloatStatus>(BKCAL_OUT).status & WITHOUT_LIMITS; }

    testRack::Point& point = testRack::plug(3012, IO_4AO);
    LoneBlock block{kAoBlock};
};

// At 20 % a second the setpoint passes 20 and 40 and stops at 50: 7.2, 10.4 and 12 mA. A new upper
// limit of 25 acts at once, as no downward rate is set.
TEST_F(Ao, RampsTheWrittenSetpointWithinItsLimits) {
    block.start(AUTO);
    EXPECT_FLOAT_EQ(current(), 4.0f);
    block.at<befloat>(SP_RATE_UP) = 20.0f;
    EXPECT_EQ(block.write(SP, 2, befloat{50.0f}), WRITE_DONE);
    for (const float expected : {7.2f, 10.4f, 12.0f, 12.0f}) {
        block.execute();
        EXPECT_FLOAT_EQ(current(), expected);
    }
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(PV).value, 50.0f);
    EXPECT_EQ(block.write(SP, 2, befloat{std::nanf("")}), WRITE_OUT_OF_RANGE);
    block.at<befloat>(SP_HI_LIM) = 25.0f;
    block.execute();
    EXPECT_FLOAT_EQ(current(), 8.0f);
    // Only the signal is inverted, to 75 % or 16 mA; PV is turned back and still shows 25.
    block.at<bits16>(IO_OPTS) = INCREASE_TO_CLOSE;
    block.execute();
    block.execute();
    EXPECT_FLOAT_EQ(current(), 16.0f);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(PV).value, 25.0f);
}

// The rates must not apply to a setpoint that was written out of service: a ramp at 1 % a second
// would begin near 4.16 mA.
TEST_F(Ao, BeginsAtASetpointWrittenOutOfServiceThoughItNeverExecutedThere) {
    block.at<befloat>(SP_RATE_UP) = block.at<befloat>(SP_RATE_DN) = 1.0f;
    EXPECT_EQ(block.write(SP, 2, befloat{50.0f}), WRITE_DONE);
    block.start(AUTO);
    EXPECT_FLOAT_EQ(current(), 12.0f);
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{OOS}), WRITE_DONE);
    EXPECT_EQ(block.write(PV_SCALE, Scale{50.0f, 0.0f, 1349, 1}), WRITE_DONE);
    EXPECT_EQ(block.write(SP, 2, befloat{25.0f}), WRITE_DONE);
    // No execution lies between the two mode changes, so the block can't have noticed its rest by
    // executing. 25 on a scale of 0 to 50 is half, hence 12 mA again.
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{AUTO}), WRITE_DONE);
    block.execute(2);
    EXPECT_FLOAT_EQ(current(), 12.0f);
}

// A block without a setpoint of its own takes over what the point puts out, to spare the plant a
// jump: 13.6 mA is (13.6 - 4) / 16 = 60 %, or 40 % when inverted. A setpoint that is there wins,
// and in Auto even 0 counts as one.
TEST_F(Ao, BeginsWhereItsPointIs) {
    const struct {
        const char* what;
        float present;
        std::uint8_t target;
        std::uint16_t options;
        float setpoint, expected;
    } cases[] = {
        {"in Cas", 13.6f, CAS | AUTO, 0, 0, 13.6f},
        {"and tells its controller", 13.6f, CAS | AUTO, PV_FOR_ANSWER, 0, 13.6f},
        {"an inverted one", 13.6f, CAS | AUTO, INCREASE_TO_CLOSE, 0, 13.6f},
        {"an inverted one at its end", 3.996f, CAS | AUTO, INCREASE_TO_CLOSE, 0, 3.996f},
        {"without a signal", 0.0f, CAS | AUTO, 0, 0, 4.0f},
        {"with a setpoint", 13.6f, CAS | AUTO, 0, 25, 8.0f},
        {"with the one that it had", 13.6f, CAS | AUTO, PV_FOR_ANSWER, 60, 13.6f},
        {"in Auto", 13.6f, AUTO, 0, 0, 4.0f},
        {"in Man", 13.6f, MAN, 0, 0, 13.6f},
        {"out of service", 13.6f, OOS, 0, 0, 13.6f},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // This puts the defaults back for each case, so the scale and channel of the fixture have
        // to be set again.
        kAoBlock.init(block.block(), FBInitKind::New);
        block.at<Scale>(XD_SCALE) = {20.0f, 4.0f, MILLIAMPERE, 2};
        block.at<be16>(CHANNEL) = 3012;
        block.at<bits16>(IO_OPTS) = c.options;
        block.at<FloatStatus>(SP).value = c.setpoint;
        point.items[HC_OUTPUT].resize(sizeof(befloat));
        ByteWriter(point.items[HC_OUTPUT]).put(befloat{c.present});
        block.mode().target = c.target;
        block.execute();
        // Where the output is to stay, the first execution must already match, and the controller
        // must be told the setpoint taken over. Where it is to move, only the later value counts.
        if (c.expected == c.present) {
            EXPECT_NEAR(current(), c.present, 0.001);
            EXPECT_NEAR(block.at<FloatStatus>(BKCAL_OUT).value,
                        c.target == OOS ? 0 : block.at<FloatStatus>(SP).value.get(), 0.001);
        }
        block.execute(2);
        EXPECT_NEAR(current(), c.expected, 0.001);
    }
}

// Channel 0 means no channel, yet a point is plugged there with 60 %. The block must not begin
// from it, but from its own point once it has one.
TEST_F(Ao, BeginsWithoutAChannelAtNoOtherOnesOutput) {
    const auto set = [](testRack::Point& output, float value) {
        output.items[HC_OUTPUT].resize(sizeof(befloat));
        ByteWriter(output.items[HC_OUTPUT]).put(befloat{value});
    };
    set(testRack::plug(0, IO_4AO), 13.6f);
    set(point, 8.0f);
    block.write(CHANNEL, be16{0});
    block.start(AUTO | CAS);
    EXPECT_EQ(block.at<FloatStatus>(SP).value, 0);
    block.start(OOS);
    block.write(CHANNEL, be16{3012});
    block.start(AUTO | CAS);
    EXPECT_NEAR(current(), 8.0f, 0.001);
}

// A value that is not a finite number marks the setpoint as bad and holds output and answer at 75.
// Had it entered the ramp, the later 50 could not have been reached.
TEST_F(Ao, FollowsItsCascade) {
    startCascade(75.0f);
    EXPECT_EQ(answer(), GOOD_CASCADE);
    EXPECT_FLOAT_EQ(current(), 16.0f);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(BKCAL_OUT).value, 75.0f);
    block.at<befloat>(SP_RATE_UP) = 10.0f;
    for (const float nonsense : {std::nanf(""), INFINITE}) {
        casIn().value = nonsense;
        block.execute();
        EXPECT_EQ(block.errors(), 0);
        EXPECT_EQ(block.at<FloatStatus>(SP).status, BAD);
        EXPECT_FLOAT_EQ(block.at<FloatStatus>(BKCAL_OUT).value, 75.0f);
        EXPECT_FLOAT_EQ(current(), 16.0f);
    }
    casIn().value = 50.0f;
    block.execute();
    EXPECT_EQ(block.errors(), 0);
    EXPECT_FLOAT_EQ(current(), 12.0f);
}

// A PID block and the output are wired in a ring. The PID's input equals its setpoint, so it has
// no reason to leave 27 by itself.
TEST_F(Ao, TellsItsControllerOfAPulledModule) {
    block.at<bits16>(IO_OPTS) = PV_FOR_ANSWER;
    block.at<bits16>(STATUS_OPTS) = PROPAGATE_FAULT_BACKWARD;
    LoneBlock pid{kPidBlock, 6};
    pid.at<FloatStatus>(IN) = {GOOD, 40.0f};
    pid.at<FloatStatus>(SP).value = 40.0f;
    pid.at<FloatStatus>(OUT).value = 27.0f;
    pid.at<befloat>(GAIN) = 1.0f;
    pid.at<befloat>(RESET) = 1.0f;
    pid.at<FloatStatus>(BKCAL_IN) = {GOOD_CASCADE, 27.0f};
    pid.start();
    // The order matters: the output sees the PID's value in the same round, while the PID sees the
    // answer one round later.
    const auto run = [&](int times) {
        while (times-- > 0) {
            pid.execute();
            casIn() = pid.at<FloatStatus>(OUT);
            block.execute();
            pid.at<FloatStatus>(BKCAL_IN) = block.at<FloatStatus>(BKCAL_OUT);
        }
        return block.at<FloatStatus>(SP).value.get();
    };
    block.at<FloatStatus>(SP).value = 27.0f;
    block.start(AUTO);
    // Only the target is set, so the handshake takes place in the rounds below, with the PID as
    // the partner.
    block.mode().target = AUTO | CAS;
    EXPECT_NEAR(run(9), 27, 0.01);
    ASSERT_EQ(block.mode().actual, CAS);

    point.result = HC_FAULTY;
    run(2);
    EXPECT_EQ(answer(), BAD_DEVICE_FAILURE);
    EXPECT_EQ(block.at<FloatStatus>(READBACK).status, BAD_DEVICE_FAILURE);
    // A deviation of 10 over 50 rounds would drive the integral far off if the PID were not told
    // that its output has no effect.
    pid.at<FloatStatus>(IN).value = 30.0f;
    EXPECT_NEAR(run(50), 27, 0.01) << "does not wind up";
    pid.at<FloatStatus>(IN).value = 40.0f;
    point.result = HC_DONE;
    EXPECT_NEAR(run(9), 27, 0.01);
    EXPECT_EQ(pid.mode().actual, AUTO);
    EXPECT_EQ(answer(), GOOD_CASCADE);
}

// FSAFE_TIME is two periods, so two executions still hold 16 mA and the third goes to LO.
// FSAFE_VAL of 25 % is 8 mA; without FAULT_TO_VALUE the 75 % stay.
TEST_F(Ao, GoesToFaultStateWhenItsCascadeFailsForTooLong) {
    struct Case {
        const char* what;
        std::uint8_t status;
        std::uint16_t options;
        float expected;
    };
    const Case cases[] = {
        {"asked to, holds", INITIATE_FAULT_STATE, 0, 16.0f},
        {"asked to, takes the value", INITIATE_FAULT_STATE, FAULT_TO_VALUE, 8.0f},
        {"bad", BAD_DEVICE_FAILURE, FAULT_TO_VALUE, 8.0f},
        {"also when the setpoint follows the input", BAD_NO_COMMUNICATION,
         FAULT_TO_VALUE | RETAINED_TARGET, 8.0f},
        {"bad, holds", BAD_SENSOR_FAILURE, RETAINED_TARGET, 16.0f},
    };
    block.at<befloat>(FSAFE_TIME) = 2.0f;
    block.at<befloat>(FSAFE_VAL) = 25.0f;
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        startCascade(75.0f);
        block.at<bits16>(IO_OPTS) = one.options;
        block.at<bits16>(STATUS_OPTS) = 1 << 4;
        casIn().status = one.status;
        // A bad input carries another value as well, which would show as 19.84 mA if the block
        // followed it.
        if (one.status < UNCERTAIN)
            casIn().value = 99.0f;
        block.execute();
        block.execute();
        EXPECT_NE(block.mode().actual, LO);
        EXPECT_FLOAT_EQ(current(), 16.0f);
        block.execute();
        EXPECT_EQ(block.mode().actual, LO);
        EXPECT_FLOAT_EQ(current(), one.expected);
        EXPECT_EQ(block.errors(), ERR_LOCAL_OVERRIDE);
        EXPECT_EQ(answer(), FAULT_STATE_ACTIVE);
        // Ends fault state and leaves the cascade, so that the next case can begin with its own
        // handshake.
        block.mode().target = OOS;
        block.execute();
        block.execute();
    }
}

TEST_F(Ao, FaultStateWithoutAValueKeepsWhatWasPutOutByHand) {
    block.start(MAN);
    EXPECT_EQ(block.write(OUT, 2, befloat{8.0f}), WRITE_DONE);
    sRsPrmUsed.faultState = FAULT_STATE_SET;
    block.execute();
    EXPECT_EQ(block.mode().actual, LO);
    EXPECT_FLOAT_EQ(current(), 8.0f) << "not the setpoint, which is at 0 %";
}

// The target stays Auto for as long as fault state lasts and changes to Man only at its end.
TEST_F(Ao, FaultStateMayEndInMan) {
    block.at<bits16>(IO_OPTS) = TO_MAN;
    block.start(AUTO);
    sRsPrmUsed.faultState = FAULT_STATE_SET;
    block.execute();
    EXPECT_EQ(block.mode().actual, LO);
    EXPECT_EQ(block.mode().target, AUTO);
    sRsPrmUsed.faultState = FAULT_STATE_CLEAR;
    block.execute();
    EXPECT_EQ(block.mode().target, MAN);
    EXPECT_EQ(block.mode().actual, MAN);
}

// The module gets the value ready for output, so each parameter that enters it must send it anew:
// 50 % is 12 mA, 25 % inverted is 16 mA, and 75 % of 0 to 20 is 15 mA.
TEST_F(Ao, TheModuleKnowsTheFaultStateValueInItsUnits) {
    EXPECT_EQ(block.write(FSAFE_VAL, befloat{50.0f}), WRITE_DONE);
    EXPECT_FLOAT_EQ(item<befloat>(point, HC_FAULT_VALUE), 12.0f);
    EXPECT_EQ(item<std::uint8_t>(point, HC_FAULT_SELECT), 0);
    EXPECT_EQ(block.write(FSAFE_VAL, befloat{25.0f}), WRITE_DONE);
    EXPECT_EQ(block.write(IO_OPTS, bits16{INCREASE_TO_CLOSE | AT_RESTART}), WRITE_DONE);
    EXPECT_FLOAT_EQ(item<befloat>(point, HC_FAULT_VALUE), 16.0f);
    EXPECT_EQ(item<std::uint8_t>(point, HC_FAULT_SELECT), 1);
    EXPECT_EQ(block.write(XD_SCALE, 2, befloat{0.0f}), WRITE_DONE);
    EXPECT_FLOAT_EQ(item<befloat>(point, HC_FAULT_VALUE), 15.0f);

    // The block restarts with the same value.
    kAoBlock.init(block.block(), FBInitKind::PowerUp);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(SP).value, 25.0f);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(OUT).value, 15.0f);
}

// The restart must neither ramp down from 75, which would begin at 15.84 mA, nor return to the old
// setpoint.
TEST_F(Ao, ARestartWithTheFaultStateValueStaysThere) {
    block.start(AUTO);
    EXPECT_EQ(block.write(SP, 2, befloat{75.0f}), WRITE_DONE);
    block.execute();
    block.at<befloat>(SP_RATE_DN) = 1.0f;
    block.at<befloat>(FSAFE_VAL) = 25.0f;
    block.at<bits16>(IO_OPTS) = AT_RESTART;
    kAoBlock.init(block.block(), FBInitKind::PowerUp);
    block.execute();
    EXPECT_FLOAT_EQ(current(), 8.0f);
}

// A link announced to CAS_IN claims the point for the block until the link is taken back. While
// linked, the input takes values from the link and refuses plain writes.
TEST_F(Ao, HoldsItsPointWhileItsCascadeInputIsLinked) {
    EXPECT_FALSE(point.claimed);
    testShell::inputsLinked = true;
    EXPECT_EQ(block.write(CAS_IN, SUB_LINK_ANNOUNCED, std::uint8_t{1}), WRITE_DONE);
    EXPECT_TRUE(point.claimed);
    EXPECT_EQ(block.write(CAS_IN, FloatStatus{GOOD, 1.0f}), WRITE_BAD_INDEX);
    EXPECT_EQ(block.write(CAS_IN, SUB_LINKED_VALUE, FloatStatus{GOOD, 1.0f}), WRITE_DONE);

    point.claimed = false; // a new configuration forgot it
    // A change of configuration makes the next execution claim the point again.
    testRack::phase = ConfigPhase::Changed;
    block.execute();
    EXPECT_TRUE(point.claimed);

    EXPECT_EQ(block.write(CAS_IN, SUB_LINK_ANNOUNCED, std::uint8_t{0}), WRITE_DONE);
    EXPECT_FALSE(point.claimed);
}

// Without a channel there is no module to refuse the units, so a wrong scale can come in before
// the channel. The block then puts nothing out and gives the module no fault value until the scale
// is right.
TEST_F(Ao, NeedsUnitsThatTheModuleKnows) {
    EXPECT_EQ(block.write(XD_SCALE, PERCENT_SCALE), WRITE_BAD_INDEX);
    block.write(CHANNEL, be16{0});
    EXPECT_EQ(block.write(XD_SCALE, PERCENT_SCALE), WRITE_DONE);
    EXPECT_EQ(block.write(CHANNEL, be16{3012}), WRITE_DONE);
    EXPECT_EQ(block.write(IO_OPTS, bits16{AT_RESTART}), WRITE_DONE);
    block.at<FloatStatus>(SP).value = 50.0f;
    point.analog.value = 12.0f;
    block.start(AUTO);
    EXPECT_EQ(block.errors(), ERR_CONFIGURATION);
    EXPECT_EQ(block.at<FloatStatus>(OUT).status, BAD_CONFIGURATION_ERROR);
    EXPECT_FLOAT_EQ(current(), 12.0f) << "50 % are not 50 mA";
    EXPECT_EQ(item<std::uint8_t>(point, HC_FAULT_SELECT), 0);
    block.write(MODE_BLK, 1, bits8{OOS});
    EXPECT_EQ(block.write(XD_SCALE, Scale{20.0f, 4.0f, MILLIAMPERE, 2}), WRITE_DONE);
    EXPECT_EQ(item<std::uint8_t>(point, HC_FAULT_SELECT), 1);
    block.start(AUTO);
    EXPECT_EQ(block.errors(), 0);
}

// The same write is refused in phase Declared and accepted in phase Declaring.
TEST_F(Ao, AnOutputPointIsTakenOnlyWhereTheConfigurationAllows) {
    testRack::plug(3013, IO_4AO);
    testRack::phase = ConfigPhase::Declared;
    EXPECT_EQ(block.write(CHANNEL, be16{3013}), WRITE_BAD_INDEX);
    testRack::phase = ConfigPhase::Declaring;
    EXPECT_EQ(block.write(CHANNEL, be16{3013}), WRITE_DONE);
    EXPECT_EQ(block.write(CHANNEL, be16{3019}), WRITE_BAD_INDEX) << "a group";
}

// Times count 32000 to the second, so the host has two seconds. It writes once, and five more
// executions pass the limit; the block falls back to Auto and keeps the 50 % it was given.
TEST_F(Ao, ShedsARemoteHostThatFallsSilent) {
    sRsPrmUsed.shedRcas = 2 * 32000;
    block.start(AUTO | RCAS);
    EXPECT_EQ(block.write(RCAS_IN, FloatStatus{GOOD, 50.0f}), WRITE_DONE);
    block.execute();
    EXPECT_EQ(block.mode().actual, RCAS);
    EXPECT_FLOAT_EQ(current(), 12.0f);
    for (int i = 0; i < 5; ++i)
        block.execute();
    EXPECT_EQ(block.mode().actual, AUTO);
    EXPECT_FLOAT_EQ(current(), 12.0f);
}

} // namespace
