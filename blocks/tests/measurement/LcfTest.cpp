/*
 * Checks the correction factors of a liquid metering block: temperature, pressure, water cut and
 * the combined factor made of them. The set of linked inputs answers the shell's question whether
 * an input is connected, so link() both connects and feeds an input, while feed() only changes its
 * value. Findings are compared as a whole, which makes a flag too many fail as well as one too
 * few.
 */
#include "CoreTest.h"
#include <blocks/Shell.h>
#include <blocks/names/Measurement.h>
#include <petroleum/Units.h>

#include <set>

namespace {

using namespace names;
using namespace petroleum;

constexpr std::uint16_t NOT_IN_SERVICE = 0x20, EXTRAPOLATED = 0x100, NO_CTL = 0x200,
                        NO_WATER_CUT = 0x2000, NO_CPL = 0x8000;

// Stands outside the fixture because the shell's hook is a lambda without captures.
std::set<std::uint16_t> linked;

/// Crude oil of 850 kg/m³ at a base of 15 °C, metered at 40 °C.
class Lcf : public CoreTest<kLcfBlock> {
protected:
    Lcf() {
        linked.clear();
        shellSide.FbsCheckInputLinked = [](auto, auto index) { return linked.contains(index); };
        set(BASE_TEMPERATURE, 15);
        link(TEMPERATURE_METER, 40);
        link(DENSITY_METER, 850);
    }
    // The hook reads this set, so emptying it leaves no link behind for a later test.
    ~Lcf() { linked.clear(); }

    void link(ParameterName input, float value, std::uint8_t status = GOOD) {
        linked.insert(kLcfBlock.indexOf(input));
        feed(input, value, status);
    }
    // The base comes last: with °F but densities in kg/m³, the same 60 is refused, as
    // ChecksWritesAndHasItsViews shows.
    void useDegreesApi() {
        accept(T_UNITS, SUB_WHOLE, be16{FAHRENHEIT});
        accept(LD_UNITS, SUB_WHOLE, be16{DEGREES_API});
        set(BASE_TEMPERATURE, 60);
    }
    /// Of the next execution.
    int findings() {
        block.execute();
        return block.at<bits16>(STATUS_CURRENT);
    }
};

TEST_F(Lcf, CorrectsForTemperatureAndPressure) {
    link(PRESSURE_METER, 1000);
    link(SW_METER, 5);
    block.start();
    EXPECT_EQ(findings(), 0);
    EXPECT_EQ(value(CTL_OIL), 0.97863f);
    EXPECT_EQ(value(CPL_OIL), 1.00084f);
    // 0.97863 * 1.00084 = 0.97945. Factors come out rounded to five decimals, which allows exact
    // comparison.
    EXPECT_EQ(value(CCF_OUT), 0.97945f); // the water cut is only passed on
    EXPECT_EQ(value(BASE_SW), 5);
    EXPECT_EQ(status(CCF_OUT), GOOD);
    EXPECT_FLOAT_EQ(number(F), 8.41e-7f);

    // The metered density is now taken to the base by the temperature alone: 832 / 0.97863 =
    // 850.2. The meter factor then gives 1.1 * 0.97945 = 1.0774.
    choose(DENSITY_TYPE, 2);
    set(MF, 1.1f);
    feed(DENSITY_METER, 832);
    block.execute();
    EXPECT_EQ(value(BASE_DENS), 850.2f);
    EXPECT_EQ(value(CCF_OUT), 1.0774f);
    choose(HYDROMETER_CORRECTION, 1);
    expectCourse(BASE_DENS, {849.7f});
}

TEST_F(Lcf, TellsWhatItCouldNotCorrect) {
    block.start();
    feed(DENSITY_METER, 750);
    EXPECT_EQ(findings(), EXTRAPOLATED);
    feed(DENSITY_METER, 850);
    link(PRESSURE_METER, 1000, UNCERTAIN);
    EXPECT_EQ(findings(), NO_CPL);
    // A factor that could not be found counts as 1: here the temperature's is left alone, and
    // without both the result is 1 with a good status.
    EXPECT_EQ(value(CCF_OUT), 0.97863f);
    feed(PRESSURE_METER, 1000);
    choose(PRODUCT_TYPE, 10);
    EXPECT_EQ(findings(), NO_CTL | NO_CPL);
    EXPECT_EQ(value(CCF_OUT), 1);
    EXPECT_EQ(status(CCF_OUT), GOOD);
    choose(PRODUCT_TYPE, 0);
    feed(DENSITY_METER, 850, BAD_SENSOR_FAILURE);
    EXPECT_EQ(findings(), NO_CTL | NO_CPL | NO_WATER_CUT);
    EXPECT_EQ(value(CCF_OUT), 1);
    EXPECT_EQ(status(BASE_DENS), BAD_SENSOR_FAILURE);
}

TEST_F(Lcf, StaysOutOfServiceWithoutTheInputsThatItNeeds) {
    linked.erase(kLcfBlock.indexOf(DENSITY_METER));
    block.start();
    EXPECT_EQ(findings(), NOT_IN_SERVICE);
    EXPECT_EQ(block.errors(), ERR_CONFIGURATION | ERR_OUT_OF_SERVICE);
    EXPECT_EQ(status(CCF_OUT), BAD_OUT_OF_SERVICE);

    choose(PRODUCT_TYPE, 4); // water goes by the laboratory's density
    EXPECT_EQ(findings(), 0);
    EXPECT_EQ(value(CCF_OUT), 1);
    EXPECT_NEAR(value(CTL_WATER), 0.9929, 1e-4);
    EXPECT_EQ(value(BASE_DENS), 1000);

    // Linked again, yet this product with this type of density still keeps the block out of
    // service.
    link(DENSITY_METER, 850);
    choose(PRODUCT_TYPE, 2);
    choose(DENSITY_TYPE, 2);
    EXPECT_EQ(findings(), NOT_IN_SERVICE);
}

TEST_F(Lcf, FindsTheWaterCutInTwoRanges) {
    choose(CALC_BSW, 1);
    set(LAB_DENS_OIL, 850);
    set(LO_SW, 10);
    set(SF, 0.5f);
    link(SW_METER, 4);
    block.start();
    const float water = value(CTL_WATER), oil = 0.97863f;
    EXPECT_EQ(value(FLOWING_SW_OUT), 4);
    // The shares are weighted by their own factors: with about 0.9929 for water, 4 % at the meter
    // become about 4.06 % at the base.
    EXPECT_NEAR(value(BASE_SW), 4 * water / (0.04 * water + 0.96 * oil), 1e-3);
    // Only the oil's share counts, 0.96, times the shrinkage factor of 0.5.
    EXPECT_NEAR(value(CCF_OUT), oil * 0.96 * 0.5, 1e-5);

    // From LO_SW on, the cut comes from the density instead of the meter; this mixture has three
    // parts of water to seven of oil.
    feed(SW_METER, 10);
    feed(DENSITY_METER, 0.3f * 1000 * water + 0.7f * 850 * oil);
    expectCourse(FLOWING_SW_OUT, {30}, 2e-3f);
    // Oil is about 832 and water about 993 at the meter, so no mixture has these densities. The
    // combined factor then goes without a water cut.
    for (const float density : {800.0f, 1010.0f, NAN}) {
        feed(DENSITY_METER, density);
        EXPECT_EQ(findings(), NO_WATER_CUT);
        EXPECT_NEAR(value(CCF_OUT), oil * 0.5, 1e-5);
    }

    set(LO_SW, 100); // the meter alone
    feed(DENSITY_METER, 850);
    expectCourse(CCF_OUT, {oil * 0.9f * 0.5f}, 1e-5f);
    EXPECT_EQ(value(BASE_SW), 10);
    // More than 100 % is no water cut.
    feed(SW_METER, 100.5f);
    EXPECT_EQ(findings(), NO_WATER_CUT);
}

TEST_F(Lcf, CarriesTheWaterCutOfASampleToTheMeter) {
    choose(CALC_BSW, 2);
    set(LAB_DENS_OIL, 850);
    set(LAB_SW, 20);
    set(SF, 0.9f);
    block.start();
    // Goes back from base volumes to those at the meter: 20 / 0.9929 = 20.14 of water and 80 /
    // 0.97863 / 0.9 = 90.83 of oil, a cut of 18.15 %. At the base only the shrinkage counts, which
    // gives 18.37 %.
    const float water = 20 / value(CTL_WATER), oil = 80 / 0.97863f / 0.9f;
    EXPECT_NEAR(value(FLOWING_SW_OUT), 100 * water / (water + oil), 1e-3);
    EXPECT_NEAR(value(BASE_SW), 100 * 20 / (20 + 80 / 0.9), 1e-3);
    EXPECT_NEAR(value(CCF_OUT), 0.97863 * oil / (water + oil) * 0.9, 1e-5);
    feed(TEMPERATURE_METER, 10); // too cold for the water's table
    EXPECT_EQ(findings(), NO_CTL | NO_WATER_CUT);
    // The sample's cut is passed on as it is when it cannot be converted.
    EXPECT_EQ(value(FLOWING_SW_OUT), 20);
}

TEST_F(Lcf, MixesDegreesApiAsDensities) {
    useDegreesApi();
    choose(CALC_BSW, 1);
    choose(PRODUCT_TYPE, 2);
    set(COEF_OF_THERMAL_EXP, 0.0005f);
    set(LAB_TEMP, 100);
    set(LAB_DENS_OIL, 35);
    set(LAB_DENS_WATER, 10);
    feed(TEMPERATURE_METER, 100);
    // Adding 131.5 to °API gives a number inversely proportional to density: 35 becomes 166.5 and
    // 10 becomes 141.5. Averaging the densities yields about 21.5 °API, where a plain mean would
    // be 22.5.
    feed(DENSITY_METER, 2 / (1 / 166.5f + 1 / 141.5f) - 131.5f); // half of each
    block.start();
    EXPECT_EQ(findings(), 0);
    EXPECT_EQ(value(BASE_DENS), 31.7f);
    EXPECT_NEAR(value(FLOWING_SW_OUT), 50, 0.1);
}

TEST_F(Lcf, ShowsTheVapourPressureOfLightHydrocarbons) {
    useDegreesApi();
    // Replaces the °API just set; the °F and the base of 60 stay.
    accept(LD_UNITS, SUB_WHOLE, be16{RELATIVE_DENSITY});
    accept(P_UNITS, SUB_WHOLE, be16{PSI});
    choose(PRODUCT_TYPE, 5);
    feed(TEMPERATURE_METER, 100);
    feed(DENSITY_METER, 0.50704f);
    link(PRESSURE_METER, 300);
    block.start();
    EXPECT_EQ(value(BASE_DENS), 0.507f);
    EXPECT_EQ(value(CTL_OIL), 0.93f);
    EXPECT_NEAR(number(PE_TF), 195, 1);
    EXPECT_NEAR(number(F), 5.9e-5, 5e-7);
}

TEST_F(Lcf, NoInputMakesTheCombinedFactorNoNumber) {
    link(PRESSURE_METER, 1000);
    link(SW_METER, 5);
    block.start();
    for (std::uint8_t method = 0; method <= 2; ++method) {
        choose(CALC_BSW, method);
        for (const ParameterName input :
             {TEMPERATURE_METER, PRESSURE_METER, DENSITY_METER, SW_METER}) {
            const float sound = value(input);
            for (const float odd : {NAN, INFINITE, -INFINITE, 3e38f, -1e9f}) {
                feed(input, odd);
                block.execute();
                // Comparisons with NaN are false, so this catches it as well as values out of
                // range.
                EXPECT_TRUE(value(CCF_OUT) >= 0 && value(CCF_OUT) < 1.1f) << input.text << odd;
            }
            // Put back so that the next input is tried with sound neighbours.
            feed(input, sound);
        }
    }
}

TEST_F(Lcf, ChecksWritesAndHasItsViews) {
    EXPECT_EQ(block.write(MF, befloat{1.2f}), WRITE_OUT_OF_RANGE);
    set(MF, std::nextafter(1.2f, 0.0f));
    set(MF, 0.8f);
    EXPECT_EQ(block.write(SF, befloat{0.0f}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(STRATEGY, be16{5}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(P_UNITS, be16{1156}), WRITE_OUT_OF_RANGE);
    accept(P_UNITS, SUB_WHOLE, be16{PSI});
    set(BASE_PRESSURE, 14.696f);
    EXPECT_EQ(block.write(BASE_PRESSURE, befloat{14.7f}), WRITE_BAD_INDEX);
    accept(T_UNITS, SUB_WHOLE, be16{FAHRENHEIT});
    EXPECT_EQ(block.write(BASE_TEMPERATURE, befloat{60.0f}), WRITE_BAD_INDEX);
    set(BASE_TEMPERATURE, 68);
    EXPECT_EQ(views(), "1 5 6 7 8 9 10 11 12 13 14 15 16 17 | 1 27 29 30 31 32 33 34 | "
                       "1 5 6 7 8 9 10 11 12 13 14 15 16 17 35 36 | "
                       "1 3 4 18 19 20 21 22 23 24 25 26 28");
}

} // namespace
