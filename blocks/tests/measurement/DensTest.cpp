/*
 * Feeds a density block with two pressures and a temperature and checks the density, the converted
 * output, the averaging and the alarms. The fixture makes each execution a complete mean, so a
 * test sees a new filling in the next run unless it calls average() itself. The unit of the output
 * is chosen before the start, because it is locked in service.
 */
#include "CoreTest.h"
#include <blocks/ModeCalc.h>
#include <blocks/names/Measurement.h>

namespace {

using namespace names;

/// A column of one metre at 20 °C, in which 100 g/cm² are a density of 1. Every sample is a mean.
class Dens : public CoreTest<kDensBlock> {
protected:
    Dens() {
        set(GRAVITY, 9.80665f);
        average(1, 1);
        feed(IN_2, 50);
        feed(IN_3, 20);
        fill(1);
    }
    // IN_2 stays at 50 and cancels out: a density of 1.08 feeds 158, a difference of 108.
    void fill(float density) { feed(IN_1, 50 + 100 * density); }
    void average(std::uint16_t samples, std::uint16_t means) {
        accept(NUM_SAMPLES, SUB_WHOLE, be16{samples});
        accept(NUM_AVERAGES, SUB_WHOLE, be16{means});
    }
};

TEST_F(Dens, ShowsDegreesPlato) {
    block.start();
    // At 20 °C the density is divided by 0.99828: 1 / 0.99828 = 1.001723. The next filling
    // therefore shows as 1.0832, which is 20 °Plato.
    EXPECT_FLOAT_EQ(value(DENS_OUT), 1.001723f);
    fill(1.0832f * 0.99828f);
    expectCourse(OUT, {20}, 0.01f);
    feed(IN_3, 30);
    expectCourse(DENS_OUT, {1.0832f * 1.00207f});
    // The bad 90 °C is ignored and the correction for 30 °C stays in force.
    feed(IN_3, 90, BAD_SENSOR_FAILURE);
    expectCourse(DENS_OUT, {1.0832f * 1.00207f});
}

TEST_F(Dens, AnEmptyTankShowsTheLowLimit) {
    block.start();
    for (const float density : {0.0f, 0.01f, -0.01f}) {
        fill(density);
        expectCourse(OUT, {0});
        EXPECT_EQ(status(OUT), GOOD | LOW_LIMITED);
    }
}

TEST_F(Dens, ShowsAlcoholByThePresentTemperature) {
    choose(EU_SEL, 3);
    fill(0.81797f);
    block.start();
    EXPECT_NEAR(value(OUT), 90, 0.05);
    feed(IN_3, 30, BAD_SENSOR_FAILURE);
    expectCourse(DENS_OUT, {0.82644f});
}

TEST_F(Dens, ConvertsThePressureAndLimitsItsOutput) {
    choose(EU_SEL, 1);
    accept(PRESSURE_UNITS, SUB_WHOLE, be16{1133});
    set(OUT_HI_LIM, 0.5f);
    // The difference is 1.25 times the 9.80665 of a density of 1, and OUT shows the 0.25 above 1.
    // Further down, 30 gives about 3.06, which is cut to the limit of 0.5, and 1 gives about 0.10,
    // which is held at 0.
    feed(IN_1, 50 + 1.25f * 9.80665f);
    block.start();
    EXPECT_NEAR(value(OUT), 0.25, 1e-4);
    feed(IN_1, 80);
    expectCourse(OUT, {0.5f});
    EXPECT_EQ(status(OUT), GOOD | HIGH_LIMITED);
    feed(IN_1, 51);
    expectCourse(OUT, {0});
    EXPECT_EQ(status(OUT), GOOD | LOW_LIMITED);
    // A bad pressure takes the block to Man and passes its status on.
    feed(IN_2, 50, BAD_SENSOR_FAILURE);
    block.execute();
    EXPECT_EQ(actual(), MAN);
    EXPECT_EQ(status(DENS_OUT), BAD_SENSOR_FAILURE);
}

TEST_F(Dens, AveragesTheNewestMeansUntilItIsReset) {
    choose(EU_SEL, 1);
    average(2, 3);
    block.start();
    expectCourse(DENS_OUT, {1});
    fill(4);
    // Two samples make a mean and three means are kept: 1 and 4 give 2.5, then 1, 4, 4 give 3,
    // then 4, 4, 4 give 4. Each result stands for two executions.
    expectCourse(DENS_OUT, {1, 2.5f, 2.5f, 3, 3, 4});
    block.execute(54); // round the ring
    average(1, 1);
    fill(1);
    // The new number of samples counts at once, but three means are still kept: (4 + 4 + 1) / 3 =
    // 3, then 2, then 1.
    expectCourse(DENS_OUT, {3, 2, 1});

    fill(2);
    // An uncertain reset is not obeyed: (1 + 1 + 2) / 3 goes on as before.
    signal(RESET_IN, 1, UNCERTAIN);
    expectCourse(DENS_OUT, {4 / 3.0f});
    signal(RESET_IN, 1);
    expectCourse(DENS_OUT, {0, 0});
    signal(RESET_IN, 0);
    expectCourse(DENS_OUT, {2});
}

TEST_F(Dens, IsBadUntilItsFirstMean) {
    average(2, 1);
    const auto expectStatus = [this](int expected) {
        block.execute();
        for (const ParameterName output : {OUT, DENS_OUT, OUT_D})
            EXPECT_EQ(status(output) & QUALITY, expected) << output.text;
    };
    const auto expectFirstMean = [&] {
        expectStatus(BAD);
        EXPECT_EQ(value(DENS_OUT), 0);
        expectStatus(GOOD);
        EXPECT_GT(value(DENS_OUT), 1);
    };
    block.mode().target = AUTO;
    // This execution does not count as a sample, so two more are needed for the first mean.
    expectStatus(BAD); // it passes through Man
    expectFirstMean();
    signal(RESET_IN, 1);
    expectStatus(BAD);
    signal(RESET_IN, 0);
    expectFirstMean();

    block.mode().target = MAN; // an operator gives the values
    signal(RESET_IN, 1);
    expectStatus(GOOD);
    signal(RESET_IN, 0);
    expectStatus(GOOD);
}

TEST_F(Dens, LeavesOutASampleThatIsNoNumber) {
    choose(EU_SEL, 1);
    average(1, 10);
    block.start();
    fill(NAN);
    expectCourse(DENS_OUT, {1});
    EXPECT_EQ(status(OUT), BAD);
    fill(2);
    // The NaN took no place among the means: (1 + 2) / 2 = 1.5.
    expectCourse(DENS_OUT, {1.5f});
    EXPECT_EQ(status(OUT), GOOD);
}

TEST_F(Dens, TellsItsAlarmsInADiscreteOutput) {
    set(HI_LIM, 15);
    accept(ALARM_SUM, 4, bits16{0});
    block.start();
    EXPECT_EQ(discrete(OUT_D), 0);
    // A little under 20 °Plato and so above the limit of 15.
    fill(1.08f);
    block.execute();
    EXPECT_EQ(discrete(OUT_D), 1);
    EXPECT_EQ(block.at<AlarmSummary>(ALARM_SUM).current & ~BLOCK_ALARM, HI_ALARM);
}

TEST_F(Dens, KeepsItsAlertsOverATimeOutOfService) {
    set(HI_LIM, 15);
    accept(ALARM_SUM, 4, bits16{0});
    fill(1.08f);
    block.start();
    block.mode().target = OOS;
    block.execute();
    EXPECT_GE(block.at<FloatAlarm>(HI_ALM).state, ACTIVE_REPORTED);
    // Raised directly, without a write, so that the next start finds a changed revision to report.
    ++block.block().staticArea.stRev;
    block.start();
    EXPECT_NE(block.at<UpdateEvent>(UPDATE_EVT).state, UPDATE_NOT_REPORTED);
}

TEST_F(Dens, ChecksWritesAndHasItsViews) {
    EXPECT_EQ(block.write(PRESSURE_UNITS, be16{1131}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(NUM_AVERAGES, be16{31}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(HI_LIM, befloat{-INFINITE}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(LO_LIM, befloat{INFINITE}), WRITE_OUT_OF_RANGE);
    block.start();
    EXPECT_EQ(block.write(EU_SEL, std::uint8_t{1}), WRITE_WRONG_MODE);
    EXPECT_EQ(views(), "1 5 6 7 12 13 14 20 22 23 28 | 1 8 10 15 21 24 25 | "
                       "1 5 6 7 12 13 14 20 22 23 28 | 1 3 4 9 11 16 17 18 19 29 30 31 32 33 34");
}

} // namespace
