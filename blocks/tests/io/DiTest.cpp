/*
 * Checks the discrete input block on simulated points: debouncing, inversion, alarms, and what it
 * shows after a break. Tests change a contact's value or status, execute the block and compare
 * OUT_D, so the count of executions is the time that passes for the debouncing. The block keeps
 * its last stable state over failures, restarts and rests, and much here is about when that state
 * may still be believed.
 */
#include "TestBlocks.h"
#include "TestRack.h"
#include "TestShell.h"
#include <blocks/Resource.h>
#include <blocks/Types.h>

#include <gtest/gtest.h>

#include <functional>

namespace {

using namespace names;

/// A discrete input in Auto on a point that is off.
class Di : public testing::Test {
protected:
    Di() {
        EXPECT_EQ(block.write(CHANNEL, be16{2013}), WRITE_DONE);
        block.mode().target = AUTO;
        block.execute(); // leaves OOS through Man
        block.execute();
    }
    // One call is one period of debouncing.
    int outAt(int value) {
        point.discrete.value = static_cast<std::uint8_t>(value);
        block.execute();
        return out().value;
    }
    DiscreteStatus& out() { return block.at<DiscreteStatus>(OUT_D); }

    testRack::Point& point = testRack::plug(2013, IO_16DI);
    LoneBlock block{kDiBlock};
};

// The time is four periods of half a second. The first execution that sees 0 starts it, four keep
// the old state, and the fifth gives 0. A single 1 in between cancels what had run.
TEST_F(Di, FollowsItsPointOnceThatIsStable) {
    EXPECT_EQ(outAt(1), 1) << "at once without a time";
    block.at<befloat>(PV_FTIME) = 2.0f;
    block.block().staticArea.header.periodOfExecution = 16000; // half a second
    EXPECT_EQ(outAt(0), 1);
    EXPECT_EQ(outAt(1), 1) << "back again: the time starts anew";
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(outAt(0), 1) << i;
    EXPECT_EQ(outAt(0), 0);
}

// The kept state belongs to one point and one inversion. With the same settings the old 0 stays
// although the point reads 1; after a change the first good reading is taken without debouncing.
// Each case flips its contact three times, so point 2013 reads 0 in the second case, which
// inverted gives 1.
TEST_F(Di, BeginsAnewWithAnotherPointOrInversion) {
    testRack::Point& other = testRack::plug(2014, IO_16DI);
    point.discrete.value = other.discrete.value = 1;
    block.at<befloat>(PV_FTIME) = 9.0f;
    const struct {
        const char* what;
        std::uint16_t channel, options;
        int first;
    } cases[] = {
        {"the same again", 2013, 0, 0},
        {"inverted", 2013, 1, 1},
        {"another point", 2014, 1, 0},
        {"both", 2013, 0, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        point.discrete.status = other.discrete.status = BAD_DEVICE_FAILURE;
        block.start(OOS);
        EXPECT_EQ(block.write(CHANNEL, be16{c.channel}), WRITE_DONE);
        EXPECT_EQ(block.write(IO_OPTS, bits16{c.options}), WRITE_DONE);
        // The restart shows that the comparison with the former settings survives it.
        kDiBlock.init(block.block(), FBInitKind::PowerUp);
        block.start();
        EXPECT_EQ(out().status, &c == cases ? BAD_DEVICE_FAILURE : BAD_NO_COMMUNICATION)
            << "it may have shown a state before";
        point.discrete.status = other.discrete.status = GOOD;
        block.execute();
        EXPECT_EQ(out().value, c.first);
        std::uint8_t& bouncing = (c.channel == 2013 ? point : other).discrete.value;
        for (int i = 0; i < 3; ++i) {
            bouncing = !bouncing;
            // Three periods are shorter than the nine of the filter, so no flip may come through.
            block.execute(3);
            EXPECT_EQ(out().value, c.first) << "debounced";
        }
    }
}

/// A motor may hold itself by the contact.
TEST_F(Di, AStateFromBeforeABreakIsUncertainUntilThePointShowsItAgain) {
    block.at<befloat>(PV_FTIME) = 9.0f;
    const auto fail = [this] {
        point.discrete.status = BAD_DEVICE_FAILURE;
        block.execute();
        point.discrete.status = GOOD;
    };
    const auto restart = [this] { kDiBlock.init(block.block(), FBInitKind::PowerUp); };
    const auto rest = [this] {
        block.start(OOS);
        block.mode().target = AUTO;
        block.execute();
    };
    const auto expect = [this](int reading, std::uint8_t status, int value) {
        EXPECT_EQ(outAt(reading), value);
        EXPECT_EQ(out().status, status);
    };
    // The three breaks are a failed point, a restart and a rest out of service; the same rules
    // hold for each.
    for (const std::function<void()>& interrupt :
         {std::function<void()>(fail), {restart}, {rest}}) {
        point.discrete.value = 1;
        // Longer than the nine periods of the filter, so 1 is the stable state.
        block.execute(11);
        interrupt();
        expect(1, GOOD, 1);
        expect(0, GOOD, 1); // it bounces
        interrupt();
        // After the break the point contradicts the kept 1. It is still shown, but as uncertain,
        // until the point reads 1 again or 0 has lasted its time.
        expect(0, UNCERTAIN, 1);
        expect(1, GOOD, 1);
        expect(0, GOOD, 1);
        point.discrete.value = 1;
        block.execute();
        point.discrete.value = 0;
        interrupt();
        // A second break straight after the first must not make the kept state look confirmed.
        interrupt();
        expect(0, UNCERTAIN, 1);
        block.execute(9);
        expect(0, GOOD, 0);
    }
}

TEST_F(Di, InvertsAndLetsTheOperatorWriteInMan) {
    EXPECT_EQ(block.write(IO_OPTS, bits16{1}), WRITE_WRONG_MODE);
    // Stored directly, since the write is refused in Auto.
    block.at<bits16>(IO_OPTS) = 1;
    EXPECT_EQ(outAt(0), 1);
    EXPECT_EQ(outAt(1), 0);
    EXPECT_EQ(out().status, GOOD);

    EXPECT_EQ(block.write(OUT_D, DiscreteStatus{GOOD, 5}), WRITE_WRONG_MODE);
    block.write(MODE_BLK, 1, bits8{MAN});
    EXPECT_EQ(block.write(OUT_D, DiscreteStatus{GOOD, 5}), WRITE_DONE);
    block.at<bits16>(STATUS_OPTS) = 1 << 8;
    // The operator's 5 is neither inverted nor replaced by the reading.
    EXPECT_EQ(outAt(1), 5);
    EXPECT_EQ(out().status, UNCERTAIN);
}

TEST_F(Di, RaisesItsAlarmOnOneValue) {
    sRsPrmUsed.featureSel = FEATURE_REPORTS;
    const auto& alarm = block.at<DiscreteAlarm>(DISC_ALM);
    const auto& summary = block.at<AlarmSummary>(ALARM_SUM);
    block.at<std::uint8_t>(DISC_PRI) = 3;
    block.start(OOS);
    // A stale 0 in OUT_D, which must be gone after the first execution back in service.
    out().value = 0;
    point.discrete.value = 1;
    block.mode().target = AUTO;
    block.execute();
    EXPECT_EQ(out().value, 1) << "at once: nobody may take the value of before for the present one";
    block.execute();
    EXPECT_EQ(alarm.state, CLEAR_REPORTED) << "a new block's contact is closed";

    block.at<std::uint8_t>(DISC_LIM) = 1;
    outAt(0);

    outAt(1);
    outAt(1);
    EXPECT_EQ(alarm.state, ACTIVE_NOT_REPORTED);
    EXPECT_EQ(alarm.unacknowledged, UNACKNOWLEDGED);
    EXPECT_EQ(summary.current, DISCRETE_ALARM);
    outAt(0);
    EXPECT_EQ(alarm.state, CLEAR_NOT_REPORTED);

    block.at<std::uint8_t>(DISC_PRI) = 1; // neither reported nor to be acknowledged
    outAt(1);
    EXPECT_EQ(alarm.unacknowledged, ACKNOWLEDGED);

    // Only the bits of alarms that this block has are kept. Disabling an active alarm clears it
    // and leaves nothing to report.
    EXPECT_EQ(block.write(ALARM_SUM, 4, bits16{0xFFFF}), WRITE_DONE);
    outAt(1);
    EXPECT_EQ(alarm.state, CLEAR_REPORTED);
    EXPECT_EQ(summary.current, 0);
    EXPECT_EQ(summary.disabled, DISCRETE_ALARM | BLOCK_ALARM);
}

TEST_F(Di, ShowsABrokenPoint) {
    point.result = HC_FAULTY;
    point.discrete.status = BAD_DEVICE_FAILURE;
    // With this option the failure reaches the status of OUT_D as it is.
    block.at<bits16>(STATUS_OPTS) = 1 << 3;
    block.execute();
    EXPECT_EQ(out().status, BAD_DEVICE_FAILURE);
    EXPECT_EQ(block.at<DiscreteStatus>(FIELD_VAL_D).status, BAD_DEVICE_FAILURE);
    EXPECT_EQ(block.at<bits16>(BLOCK_ERR), ERR_INPUT_FAILURE);
}

} // namespace
