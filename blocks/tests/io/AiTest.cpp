/*
 * Drives the analog input block on a simulated rack and checks what comes out. A test sets the
 * reading, status or call result of a plugged point, executes the block, and looks at OUT, PV, the
 * alarms, the block errors and the items that the module was given. Parameters stored through at()
 * go round the block's write rules, while write() goes through them and returns their verdict. The
 * filter tests count executions, each of them one period. A small temperature block and a second
 * input type reuse the same means further down.
 */
#include "CoreRegistry.h"
#include "TestBlocks.h"
#include "TestRack.h"
#include <Redund/Redundancy.h>
#include <blocks/Resource.h>
#include <blocks/Types.h>
#include <blocks/names/Io.h>

#include <gtest/gtest.h>

namespace {

using namespace names;
using testRack::item;

constexpr std::uint16_t MILLIAMPERE = 1211;
constexpr std::uint16_t VOLT = 1240;

/// An analog input on an 8AI point of 4 to 20 mA, with a period of one second.
class Ai : public testing::Test {
protected:
    // The point is plugged by its member initialiser before this body runs; a channel without a
    // point would be refused. The scale is stored first because binding the channel hands its
    // units to the module.
    explicit Ai(const BlockType& type = kAiBlock) : block(type) {
        block.at<Scale>(XD_SCALE) = {20.0f, 4.0f, MILLIAMPERE, 2};
        EXPECT_EQ(block.write(CHANNEL, be16{1203}), WRITE_DONE);
    }
    // One call is exactly one execution, so in the filter tests each call is one step of the
    // filter.
    float outAt(float value) {
        point.analog.value = value;
        block.execute();
        return out().value;
    }
    FloatStatus& out() { return block.at<FloatStatus>(OUT); }

    testRack::Point& point = testRack::plug(1203, IO_8AI);
    LoneBlock block;
};

// The failure arrives while the alarm already stands for the earlier cause, so the subcode stays
// 15. Only the return to service changes it to 7 and makes the alarm due for a report again.
TEST_F(Ai, AFailureThatBeganOutOfServiceIsToldOnTheReturn) {
    sRsPrmUsed.featureSel = FEATURE_REPORTS;
    block.at<AlarmSummary>(ALARM_SUM).disabled = 0;
    auto& alarm = block.at<DiscreteAlarm>(BLOCK_ALM);
    block.start();
    block.start(OOS);
    EXPECT_EQ(alarm.state, ACTIVE_NOT_REPORTED);
    EXPECT_EQ(alarm.subcode, 15);
    EXPECT_EQ(block.at<AlarmSummary>(ALARM_SUM).current, BLOCK_ALARM);
    // Marked as reported by hand, so that ACTIVE_NOT_REPORTED further down can only come from a
    // new report.
    alarm.state = ACTIVE_REPORTED;
    point.result = HC_FAULTY;
    block.execute();
    EXPECT_EQ(alarm.subcode, 15);
    block.start();
    EXPECT_EQ(alarm.state, ACTIVE_NOT_REPORTED);
    EXPECT_EQ(alarm.subcode, 7);
    EXPECT_EQ(block.at<AlarmSummary>(ALARM_SUM).current, BLOCK_ALARM);
}

// Type 1 passes the reading on, type 2 scales it and type 3 also takes the root. 12 mA is (12 - 4)
// / 16 = 0.5, hence 50; 8 mA is 0.25, whose root is 0.5, hence 50 too. PV goes on following the
// point in Man.
TEST_F(Ai, Linearises) {
    struct Case {
        int type;
        float value;
        float expected;
    };
    block.start(MAN);
    for (const auto [type, value, expected] :
         {Case{1, 12.0f, 12.0f}, Case{2, 12.0f, 50.0f}, Case{3, 8.0f, 50.0f},
          Case{3, 3.9f, 0.0f}}) { // a square root below zero
        EXPECT_EQ(block.write(L_TYPE, static_cast<std::uint8_t>(type)), WRITE_DONE);
        point.analog.value = value;
        block.execute();
        EXPECT_FLOAT_EQ(block.at<FloatStatus>(PV).value, expected) << type << " at " << value;
    }
    // FIELD_VAL keeps the sign that the root drops: (3.9 - 4) / 16 is -0.625 %.
    EXPECT_NEAR(block.at<FloatStatus>(FIELD_VAL).value, -0.625f, 1e-5);
    EXPECT_EQ(block.write(L_TYPE, std::uint8_t{4}), WRITE_OUT_OF_RANGE);
}

// The filter's memory is a value in the units of OUT_SCALE, so it must be dropped when these
// change. Half of 0 to 10 is 5 at once; a filter of ten periods going on from the old 50 would
// still be far above it.
TEST_F(Ai, FiltersNothingThatWasMeasuredInOtherUnits) {
    block.at<befloat>(PV_FTIME) = 10.0f;
    EXPECT_EQ(block.write(L_TYPE, std::uint8_t{2}), WRITE_DONE);
    point.analog.value = 12;
    block.start();
    block.execute(200);
    EXPECT_NEAR(out().value, 50, 1e-3);
    block.start(OOS);
    EXPECT_EQ(block.write(OUT_SCALE, Scale{10.0f, 0.0f, 1342, 2}), WRITE_DONE);
    block.start();
    EXPECT_FLOAT_EQ(out().value, 5);

    // The same units again, or another name for them, leave the filter alone.
    point.analog.value = 20;
    block.start(OOS);
    EXPECT_EQ(block.write(OUT_SCALE, Scale{10.0f, 0.0f, 1342, 1}), WRITE_DONE);
    EXPECT_EQ(block.write(L_TYPE, std::uint8_t{2}), WRITE_DONE);
    // The point already reads 20 mA, which is 10 on this scale. A filter begun anew would not
    // leave PV at 5.
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(PV).value, 5);
}

// With a filter time of one period, 0 goes to 50 and then to 75 on the way to 100. The cut
// compares the value after the root: 8 mA is 25 % before it and 50 % after it, and passes a
// LOW_CUT of 30.
TEST_F(Ai, FiltersAndCutsOffNearZero) {
    block.at<std::uint8_t>(L_TYPE) = 3;
    block.start();
    EXPECT_FLOAT_EQ(outAt(4.0f), 0.0f);
    block.at<befloat>(PV_FTIME) = 1.0f; // the period: half way at each execution
    EXPECT_FLOAT_EQ(outAt(20.0f), 50.0f);
    EXPECT_FLOAT_EQ(outAt(20.0f), 75.0f);
    // (0 - 4) / 16 is -0.25, which counts as 0 under the root, and half way from 75 to 0 is 37.5.
    // A NaN would stay in the filter for good.
    EXPECT_FLOAT_EQ(outAt(0.0f), 37.5f) << "a negative fraction leaves the filter alive";
    block.at<befloat>(PV_FTIME) = 0.0f;
    block.at<bits16>(IO_OPTS) = 1 << 10;
    block.at<befloat>(LOW_CUT) = 30.0f;
    EXPECT_FLOAT_EQ(outAt(5.0f), 0.0f) << "25 % of the span";
    EXPECT_FLOAT_EQ(outAt(8.0f), 50.0f);
}

// Values with a bad status still pass through the filter and reach the limits, but they don't
// become its starting point once the point is good again.
TEST_F(Ai, FiltersOnFromTheLastMeasurementAfterAFailure) {
    EXPECT_EQ(block.write(L_TYPE, std::uint8_t{2}), WRITE_DONE);
    block.at<befloat>(PV_FTIME) = 1; // the period: half way at each execution
    block.at<befloat>(HI_LIM) = 90;
    block.at<AlarmSummary>(ALARM_SUM).disabled = 0;
    block.start();
    point.analog.value = 12;
    block.execute(30);
    EXPECT_NEAR(out().value, 50, 1e-3);

    point.analog = {BAD_SENSOR_FAILURE, 20.0f};
    EXPECT_NEAR(outAt(20), 75, 1e-3);
    block.execute(10);
    EXPECT_TRUE(block.at<AlarmSummary>(ALARM_SUM).current & HI_ALARM) << "by a broken sensor";
    point.analog.status = GOOD;
    // Half way from the 100 shown during the failure would be 75; the last good measurement was
    // 50, and 12 mA is 50 as well.
    EXPECT_NEAR(outAt(12), 50, 1e-3);

    // What was measured in other units is nothing to go on from.
    for (float scale = 100; const std::uint8_t status : {BAD_DEVICE_FAILURE, UNCERTAIN}) {
        // The two rounds use scales up to 10 and up to 1. Going on from the value before would
        // give (50 + 5) / 2 = 27.5 in the first round instead of 5.
        point.analog = {status, 12.0f};
        block.start(OOS);
        EXPECT_EQ(block.write(OUT_SCALE, Scale{scale /= 10, 0.0f, 1342, 2}), WRITE_DONE);
        block.start();
        point.analog.status = GOOD;
        EXPECT_NEAR(outAt(12), scale / 2, 1e-3) << int{status};
    }
}

// A filter that has no good measurement yet takes the first one whole. What a failed point showed
// in the meantime, here -25, must not count as one.
TEST_F(Ai, BeginsItsFilterAtTheFirstValueMeasured) {
    point.analog = {BAD_DEVICE_FAILURE, 0.0f};
    block.execute();
    EXPECT_EQ(block.write(L_TYPE, std::uint8_t{2}), WRITE_DONE);
    const auto failWhileFiltersCome = [this] {
        point.analog.status = BAD_DEVICE_FAILURE;
        // A filter time of 0 shows the reading unfiltered: (0 - 4) / 16 is -25 %. It also makes
        // the filter forget, which the second use of this lambda relies on.
        EXPECT_EQ(block.write(PV_FTIME, befloat{0.0f}), WRITE_DONE);
        EXPECT_NEAR(outAt(0), -25, 1e-3);
        EXPECT_NEAR(block.at<FloatStatus>(PV).value, -25, 1e-3) << "what the point shows";
        EXPECT_EQ(block.write(PV_FTIME, befloat{1.0f}), WRITE_DONE);
        outAt(0);
        point.analog.status = GOOD;
    };
    block.start();
    failWhileFiltersCome();
    EXPECT_NEAR(outAt(12), 50, 1e-3);
    EXPECT_NEAR(outAt(20), 75, 1e-3);
    failWhileFiltersCome();
    // Neither half way from 75, which would be 37.5, nor from -25, which would be -12.5.
    EXPECT_NEAR(outAt(4), 0, 1e-3);

    // This 0 is a measurement.
    point.analog.status = BAD_DEVICE_FAILURE;
    outAt(0);
    point.analog.status = GOOD;
    // Half way from the measured 0 to 100. A filter that took 0 for "nothing measured yet" would
    // jump to 100.
    EXPECT_NEAR(outAt(20), 50, 1e-3);
}

// A faulty module is an input failure and passes the point's status on; a call that is not allowed
// is a configuration error, and its status replaces that of the point.
TEST_F(Ai, NeedsAChannelAndShowsItsFaults) {
    block.start();
    EXPECT_EQ(block.errors(), 0);
    point.result = HC_FAULTY;
    point.analog.status = BAD_DEVICE_FAILURE;
    block.execute();
    EXPECT_EQ(block.errors(), ERR_INPUT_FAILURE);
    EXPECT_EQ(out().status, BAD_DEVICE_FAILURE);
    point.result = HC_NOT_ALLOWED; // the scan is stopped
    block.execute();
    EXPECT_EQ(block.errors(), ERR_CONFIGURATION);
    EXPECT_EQ(out().status, BAD_CONFIGURATION_ERROR);

    // The block is in service, where a plain write of the channel is refused with
    // WRITE_WRONG_MODE. Losing the channel also takes the block out of service by itself.
    EXPECT_EQ(block.write(CHANNEL, SUB_INTERNAL, be16{0}), WRITE_DONE);
    EXPECT_FALSE(point.bound);
    block.execute();
    EXPECT_EQ(block.mode().actual, OOS);
    EXPECT_EQ(block.errors(), ERR_CONFIGURATION | ERR_OUT_OF_SERVICE);
    EXPECT_EQ(out().status, BAD_OUT_OF_SERVICE);
}

// The limit bits outlive a change of quality: LOW_LIMITED alone is the bad status that still tells
// its limit.
TEST_F(Ai, TheOutputsStatusFollowsTheOptions) {
    struct Case {
        const char* what;
        std::uint8_t selected;
        std::uint16_t options;
        std::uint8_t expected;
    };
    const Case cases[] = {
        {"good and limited", GOOD | LOW_LIMITED, 0, GOOD | LOW_LIMITED},
        {"bad if limited", GOOD | LOW_LIMITED, 1 << 7, LOW_LIMITED},
        {"uncertain if limited", GOOD | HIGH_LIMITED, 1 << 6, UNCERTAIN | HIGH_LIMITED},
        {"a constant is not limited", GOOD | CONSTANT, 1 << 7, GOOD | CONSTANT},
        {"a broken sensor", BAD_SENSOR_FAILURE | CONSTANT, 1 << 3, BAD_SENSOR_FAILURE | CONSTANT},
    };
    // The statuses come in through SIMULATE, so the point stays good throughout.
    sRsPrmUsed.simulate = SIMULATION_ENABLED;
    block.start();
    for (const Case& one : cases) {
        block.at<bits16>(STATUS_OPTS) = one.options;
        const FloatSimulation simulation{{one.selected, 12.0f}, {}, SIMULATION_ENABLED};
        EXPECT_EQ(block.write(SIMULATE, simulation), WRITE_DONE);
        block.execute();
        EXPECT_EQ(out().status, one.expected) << one.what;
        EXPECT_FLOAT_EQ(out().value, 12.0f);
        EXPECT_TRUE(block.errors() & ERR_SIMULATE_ACTIVE);
    }
}

// In Man the reading of 20 still reaches PV, while OUT keeps the 33 written and is marked as
// constant.
TEST_F(Ai, TheOperatorWritesTheOutputInMan) {
    block.start();
    EXPECT_EQ(block.write(OUT, FloatStatus{GOOD, 33.0f}), WRITE_WRONG_MODE);
    EXPECT_EQ(block.write(MODE_BLK, 1, bits8{MAN}), WRITE_DONE);
    EXPECT_EQ(block.write(OUT, FloatStatus{GOOD, 33.0f}), WRITE_DONE);
    EXPECT_FLOAT_EQ(outAt(20.0f), 33.0f);
    EXPECT_EQ(out().status, GOOD | CONSTANT);
    EXPECT_FLOAT_EQ(block.at<FloatStatus>(PV).value, 20.0f);
}

// A refused channel leaves the old one bound; an accepted one binds the new point and frees the
// old.
TEST_F(Ai, BindsItsChannel) {
    auto& other = testRack::plug(1204, IO_8AI);
    EXPECT_EQ(block.write(CHANNEL, be16{1203}), WRITE_DONE) << "its own point once more";
    EXPECT_TRUE(point.bound);
    EXPECT_EQ(block.write(CHANNEL, be16{1219}), WRITE_OUT_OF_RANGE) << "a group";
    EXPECT_EQ(block.write(CHANNEL, be16{1205}), WRITE_BAD_INDEX) << "no such point";
    EXPECT_EQ(block.at<be16>(CHANNEL), 1203);

    EXPECT_EQ(block.write(CHANNEL, be16{1204}), WRITE_DONE);
    EXPECT_TRUE(other.bound);
    EXPECT_FALSE(point.bound);

    block.start();
    EXPECT_EQ(block.write(CHANNEL, be16{1203}), WRITE_WRONG_MODE);
    // Deletion frees the point even in a mode in which the channel can't be written.
    kAiBlock.init(block.block(), FBInitKind::Delete);
    EXPECT_FALSE(other.bound);
}

// Subindex 3 of a scale is its units. Units that the module refuses must leave XD_SCALE unchanged,
// or the block would calculate in other units than the module measures in.
TEST_F(Ai, TheModuleMeasuresInTheUnitsOfTheScale) {
    EXPECT_EQ(item<be16>(point, HC_UNITS), MILLIAMPERE) << "written before the channel";
    EXPECT_EQ(block.write(XD_SCALE, 3, be16{VOLT}), WRITE_DONE);
    EXPECT_EQ(item<be16>(point, HC_UNITS), VOLT);
    EXPECT_EQ(block.write(XD_SCALE, 3, be16{PERCENT}), WRITE_BAD_INDEX);
    EXPECT_EQ(block.at<Scale>(XD_SCALE).units, VOLT);

    const auto& ofNewType = testRack::plug(1304, IO_TYPES);
    // The units go along to the new point without another write of the scale.
    EXPECT_EQ(block.write(CHANNEL, be16{1304}), WRITE_DONE);
    EXPECT_EQ(item<be16>(ofNewType, HC_UNITS), VOLT);
    EXPECT_EQ(block.write(XD_SCALE, 3, be16{MILLIAMPERE}), WRITE_DONE);
    EXPECT_EQ(item<be16>(ofNewType, HC_UNITS), MILLIAMPERE);
}

struct TemperatureStatic : BlockStatic {
    std::array<Scale, 13> ranges{};
};
// Only an internal write is taken, and a refused one leaves the range as it was. A top of exactly
// 850 passes.
FBWriteResult writeRange(BlockWrite& write) {
    if (write.subindex != SUB_INTERNAL || write.value<Scale>().eu100 > 850.0f)
        return WRITE_BAD_INDEX;
    write.target<Scale>() = write.value<Scale>();
    return WRITE_DONE;
}
// Thirteen indexes for thirteen elements: the last, VALUE_RANGE_1, belongs to ranges.back(), which
// makerDefaults fills.
constexpr auto kTemperatureRows = elements<&TemperatureStatic::ranges>(
    {IN_1, IN_2, IN_3, IN_4, IN_5, IN_6, IN_7, IN_8, IN_9, IN_10, IN_11, IN_12, VALUE_RANGE_1},
    writeRange);
/// Stands for the TEMP block of a temperature module: it has the range of point 1 at relative index
/// 19 and refuses one beyond 850 degrees.
struct Temperature {
    using Static = TemperatureStatic;
    using Dynamic = BlockDynamic;
    static constexpr auto& parameters = kTemperatureRows;
    static void makerDefaults(Run<Temperature>& run) {
        run.s.ranges.back() = {850.0f, -200.0f, 1001, 1};
    }
    static void run(Run<Temperature>&) {}
};
constexpr std::uint32_t TEMPERATURE = 0x0002027E;
constinit const BlockType kTemperature = blockType<Temperature>({.ddItem = TEMPERATURE});

TEST(AiOnATemperatureModule, SharesItsRangeWithTheTempBlock) {
    // The type must be in the table before FBInstantiate, because FunctionInfoAccess looks it up
    // there.
    addedTypes[16] = &kTemperature;
    redundancy().RedundancyFirstStartUp();
    ASSERT_TRUE(FBFirstTime());
    const std::uint8_t slot = FBInstantiate(TEMPERATURE).value();
    auto& point = testRack::plug(1201, IO_8TEMP);
    LoneBlock block{kAiBlock};
    EXPECT_EQ(block.write(CHANNEL, be16{1201}), WRITE_DONE);

    const Scale narrow{100.0f, 0.0f, 1001, 1};
    EXPECT_EQ(block.write(XD_SCALE, narrow), WRITE_DONE) << "no TEMP block is bound";
    // From here on the point names the block that shares its range, and a write of XD_SCALE goes
    // there too.
    point.items[HC_TRANSDUCER_BLOCK] = {slot};
    EXPECT_EQ(block.write(XD_SCALE, narrow), WRITE_DONE);
    Scale range;
    ASSERT_TRUE(readParameter(slot, 19, SUB_WHOLE, range));
    EXPECT_FLOAT_EQ(range.eu100, 100.0f);

    // Changed behind the block's back, so the 100 found after the refused write must have been
    // read back from the TEMP block.
    block.at<Scale>(XD_SCALE).eu100 = 50.0f;
    EXPECT_EQ(block.write(XD_SCALE, 1, befloat{900.0f}), WRITE_BAD_INDEX);
    EXPECT_FLOAT_EQ(block.at<Scale>(XD_SCALE).eu100, 100.0f)
        << "the range that the TEMP block kept";
}

// OUT is 0 before the first measurement, which lies below LO_LIM. Checking it would raise an alarm
// that no reading caused.
TEST_F(Ai, ChecksNoLimitsWithTheValueThatItComesBackWith) {
    block.at<AlarmSummary>(ALARM_SUM).disabled = 0;
    block.at<befloat>(LO_LIM) = 5.0f;
    point.analog.value = 12;
    block.start();
    EXPECT_EQ(out().value, 12);
    EXPECT_EQ(block.at<FloatAlarm>(LO_ALM).state, 0) << "it never rang";

    block.start(OOS);
    point.analog.value = 20;
    // One execution from here shows the very first value after the return, when neither the old 12
    // nor its status may appear.
    block.mode().target = AUTO;
    block.execute();
    EXPECT_EQ(out().status, GOOD);
    EXPECT_EQ(out().value, 20)
        << "at once: nobody may take the value of before for the present one";

    block.start(OOS);
    out().value = 0.0f;
    block.start(MAN);
    EXPECT_EQ(block.at<FloatAlarm>(LO_ALM).state, ACTIVE_NOT_REPORTED) << "the operator's value";
}

// Gives the other type the same point, scale and channel. The tests of Ai aren't repeated for it.
class Eai : public Ai {
protected:
    Eai() : Ai(kEaiBlock) {}
};

// OUT_ALM is 1 while one of the alarms selected in OUT_ALM_SUM stands. 12 is 8 + 4, for two of
// them; a value such as 5 is no valid selection, and the choice can't be changed in Auto.
TEST_F(Eai, SumsItsAlarmsUp) {
    block.start();
    block.at<befloat>(HI_LIM) = 15.0f;
    block.at<befloat>(LO_LIM) = 5.0f;
    EXPECT_EQ(block.write(OUT_ALM_SUM, std::uint8_t{12}), WRITE_WRONG_MODE);
    block.write(MODE_BLK, 1, bits8{MAN});
    EXPECT_EQ(block.write(OUT_ALM_SUM, std::uint8_t{5}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(OUT_ALM_SUM, std::uint8_t{12}), WRITE_DONE) << "HI_HI and HI";
    block.write(MODE_BLK, 1, bits8{AUTO});

    const auto alarmAt = [this](float value) {
        outAt(value);
        return block.at<DiscreteStatus>(OUT_ALM).value;
    };
    EXPECT_EQ(alarmAt(4.5f), 0) << "LO is not selected";
    EXPECT_EQ(alarmAt(15.5f), 1);
    // The inversion acts between PRE_OUT_ALM and OUT_ALM, so the former still shows 1.
    block.at<bits16>(INVERT_OPTS) = 1 << 5;
    EXPECT_EQ(alarmAt(15.5f), 0);
    EXPECT_EQ(block.at<DiscreteStatus>(PRE_OUT_ALM).value, 1);
}

} // namespace
