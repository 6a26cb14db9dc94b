#include <petroleum/Correction.h>

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

namespace petroleum {
namespace {

using enum Product;
using enum Status;
using enum DensityType;

SLiqSettings metric(Product product, float base = 15, DensityType type = Base) {
    return {CELSIUS, KILOPASCAL, KG_PER_M3, base, product, type};
}

SLiqSettings customary(Product product, Unit density = DEGREES_API, DensityType type = Base) {
    return {FAHRENHEIT, PSI, density, 60, product, type};
}

SLiqCorrection correct(const SLiqSettings& settings, float density, float temperature,
                       float pressure = 0) {
    SLiqCorrection record{temperature, pressure, density};
    CalculateCorrectionFactors(record, settings);
    return record;
}

TEST(Units, AreConvertedOrLeftAlone) {
    EXPECT_NEAR(conv_temp_value(60, FAHRENHEIT, CELSIUS), 15.5556, 1e-4);
    EXPECT_FLOAT_EQ(conv_temp_value(20, CELSIUS, FAHRENHEIT), 67.99997f);
    EXPECT_NEAR(conv_temp_value(540, RANKINE, KELVIN), 300, 1e-4);
    EXPECT_EQ(conv_temp_value(20, CELSIUS, 999), 20);
    EXPECT_NEAR(conv_press_value(14.696f, PSI, KILOPASCAL), 101.3253, 1e-4);
    EXPECT_NEAR(conv_press_value(1, ATMOSPHERE, PSI), 14.6959, 1e-4);
    EXPECT_EQ(conv_press_value(5, 1131, KILOPASCAL), 5);
    EXPECT_FLOAT_EQ(conv_liquid_density_value(10, DEGREES_API, KG_PER_M3), 999.012f);
    EXPECT_FLOAT_EQ(conv_liquid_density_value(999.012f, KG_PER_M3, RELATIVE_DENSITY), 1);
    EXPECT_EQ(conv_liquid_density_value(10, DEGREES_API, G_PER_CM3), 10);
}

TEST(Correction, OfCrudeOil) {
    SLiqSettings settings = metric(Crude);
    settings.meterFactor = 1.1f;
    const auto record = correct(settings, 850, 40, 1000);
    EXPECT_EQ(record.ctl, 0.97863f);
    EXPECT_NEAR(record.cpl, 1.00084, 5e-6);
    EXPECT_NEAR(record.ccf, 0.97945 * 1.1, 1e-5);
    EXPECT_EQ(record.baseDensity, 850);

    settings.pressureUnit = BAR;
    EXPECT_FLOAT_EQ(correct(settings, 850, 40, 10).cpl, record.cpl);
    const auto inApi = correct(customary(Crude), 34.9f, 104, 145.04f);
    EXPECT_NEAR(inApi.cpl, record.cpl, 1e-5);
}

TEST(Correction, TheBaseTemperatureChoosesTheFamily) {
    EXPECT_EQ(correct(metric(Crude, 15.0005f), 850, 40).ctl, 0.97863f);
    EXPECT_EQ(correct(metric(Crude, 20), 850, 40).ctl, 0.98295f);
    EXPECT_EQ(correct(metric(Crude, 15.002f), 850, 40).ctlStatus, Failed);
    SLiqSettings settings = customary(Crude);
    settings.baseTemperature = 68;
    EXPECT_EQ(correct(settings, 35, 100).ctlStatus, Failed);
}

TEST(Correction, AFailureLeavesFactorsOfOneAndTheDensity) {
    for (const auto& record :
         {correct(customary(Crude), 101, 80, 100),
          correct(customary(Crude, DEGREES_API, Observed), 45.03f, 260, 100),
          correct(metric(Water, 15, Observed), 1000, 30, 100),
          correct(metric(Undefined), 850, 30, 100), correct(metric(ByCoefficient), 850, 30, 100)}) {
        EXPECT_EQ(record.ctlStatus, Failed) << record.density;
        EXPECT_EQ(record.ctl * record.cpl * record.ccf, 1);
        EXPECT_EQ(record.baseDensity, record.density);
    }
    EXPECT_EQ(correct(customary(Lubricating), -10, 80).ctlStatus, InRange);
    // Too hot for the compressibility, and a pressure that would leave no volume.
    for (const auto& record :
         {correct(metric(Crude), 850, 91, 100), correct(metric(Crude), 850, 40, 2e6)}) {
        EXPECT_EQ(record.ctlStatus, InRange);
        EXPECT_EQ(record.cplStatus, Failed);
        EXPECT_EQ(record.cpl * record.ccf, 1);
    }
}

TEST(Correction, SomeProductsArePassedThrough) {
    const auto pressed = correct(metric(PressureOnly, 20, Observed), 850, 40, 1000);
    EXPECT_EQ(pressed.ctl, 1);
    EXPECT_EQ(pressed.baseDensity, 850);
    EXPECT_NEAR(pressed.cpl, 1.00084, 5e-6);
    const auto untouched = correct(metric(Uncorrected), 850, 40, 1000);
    EXPECT_EQ(untouched.ccf, 1);
    EXPECT_EQ(untouched.cplStatus, InRange);
}

TEST(Correction, DegreesApiAreNotDividedLikeADensity) {
    SLiqSettings settings = customary(ByCoefficient, DEGREES_API, Observed);
    settings.expansionCoefficient = 0.0005f;
    const auto record = correct(settings, 35, 100);
    EXPECT_EQ(record.ctl, 0.97989f);
    EXPECT_NEAR(record.baseDensity, 31.7, 0.05);
}

TEST(Correction, CompressibilityGoesByTheDensityAt15) {
    const float expected = correct(metric(Crude), 853.6f, 40).compressibility;
    EXPECT_NE(expected, correct(metric(Crude), 850, 40).compressibility);
    EXPECT_EQ(correct(metric(Crude, 20), 850, 40).compressibility, expected);
    EXPECT_EQ(correct(metric(Crude, 20, Observed), 835.5f, 40).compressibility, expected);

    SLiqSettings settings = metric(Crude, 20);
    settings.hydrometer = true; // nobody has read a given density on it
    EXPECT_EQ(correct(settings, 863.5f, 40).compressibility,
              correct(metric(Crude, 20), 863.5f, 40).compressibility);

    // what has none in table 53 goes by the given one
    for (const auto& [product, density] : {std::pair(Refined, 649.0f), {Lubricating, 799.0f}}) {
        const auto record = correct(metric(product, 20), density, 30, 1000);
        EXPECT_EQ(record.ctlStatus, InRange);
        EXPECT_EQ(record.compressibility, correct(metric(Crude), density, 30).compressibility);
        EXPECT_GT(record.ccf, record.ctl);
    }
}

TEST(Correction, CompressibilityRoundsItsInputs) {
    const auto f = [](const SLiqSettings& settings, float density, float temperature) {
        return correct(settings, density, temperature, 1500).compressibility;
    };
    EXPECT_EQ(f(customary(Crude), 35.3f, 80.3f), f(customary(Crude), 35.5f, 80.5f));
    EXPECT_EQ(f(customary(Crude), 35.2f, 80.2f), f(customary(Crude), 35, 80));
    EXPECT_NE(f(customary(Crude), 35.3f, 80), f(customary(Crude), 35.2f, 80));
    EXPECT_EQ(f(metric(Crude), 851, -10.2f), f(metric(Crude), 852, -10.25f));
    EXPECT_NE(f(metric(Light), 520, 24.88f), f(metric(Light), 520, 24.86f));
}

TEST(Correction, OfWater) {
    SLiqSettings settings = metric(Water);
    settings.pressureUnit = BAR;
    const auto record = correct(settings, 999.1f, 60, 10);
    EXPECT_NEAR(record.ctl, 983.2 / 999.1, 3e-4); // by the steam tables
    EXPECT_FLOAT_EQ(record.compressibility, 4.64e-5f);
    EXPECT_NEAR(correct(metric(Water, 20), 999, 60).ctl, 983.2 / 998.2, 3e-4);
    EXPECT_NEAR(correct(customary(Water), 10, 140).ctl, 983.2 / 999.0, 3e-4);

    settings = {CELSIUS, PSI, RELATIVE_DENSITY, 15.55556f, Water};
    const auto atBase = correct(settings, 1, 15.55556f);
    EXPECT_EQ(atBase.ctlStatus, InRange);
    EXPECT_EQ(atBase.compressibility, 3.2e-6f);
}

TEST(Correction, OfPropane) {
    SLiqSettings settings = customary(Light, RELATIVE_DENSITY);
    const auto boiling = correct(settings, 0.507f, 100);
    EXPECT_NEAR(boiling.vapourPressure, 195, 1);
    EXPECT_EQ(boiling.cplStatus, Failed);

    const auto record = correct(settings, 0.507f, 100, boiling.vapourPressure - 14.696f + 120);
    EXPECT_FLOAT_EQ(record.ctl, 0.9299974f);
    EXPECT_NEAR(record.compressibility, 5.9e-5, 5e-7);
    EXPECT_NEAR(record.cpl, 1 / (1 - 120 * record.compressibility), 1e-6);

    settings.vapourPressureAt100F = 188;
    EXPECT_FLOAT_EQ(correct(settings, 0.507f, 100).vapourPressure, 188);
    EXPECT_NEAR(correct(settings, 0.507f, 60).vapourPressure, 107, 1); // measured: 107.7
}

TEST(Correction, LightHydrocarbonsAgreeInAllFamilies) {
    const auto reference = correct(customary(Light, RELATIVE_DENSITY, Observed), 0.48f, 100, 300);
    const auto inApi = correct(customary(Light, DEGREES_API, Observed), 163.29f, 100, 300);
    EXPECT_NEAR(inApi.baseDensity, 141.5 / 0.5142 - 131.5, 0.01);
    EXPECT_FLOAT_EQ(inApi.ccf, reference.ccf);

    const float observed = 0.48f * 999.012f;
    for (const float base : {15.0f, 20.0f}) {
        const auto record = correct(metric(Light, base, Observed), observed, 37.778f, 2068.4f);
        const float toBase =
            correct(customary(Light, RELATIVE_DENSITY), 0.5142f, base * 1.8f + 32).ctl;
        EXPECT_NEAR(record.ctl, reference.ctl / toBase, 1e-6);
        EXPECT_NEAR(record.baseDensity * record.ctl, observed, 0.1);
        EXPECT_NEAR(record.cpl, reference.cpl, 2e-4);
        const auto given = correct(metric(Light, base), record.baseDensity, 37.778f, 2068.4f);
        EXPECT_NEAR(given.ccf, record.ccf, 1e-4);
    }
}

TEST(Correction, OfPureButaneIsThatOfItsNeighbours) {
    for (const float density : {578.4f, 578.5f, 578.6f})
        EXPECT_NEAR(correct(metric(Light, 20), density, 35, 1000).ccf, 0.97238, 3e-5) << density;
}

TEST(Correction, NoInputGivesAFactorThatIsNone) {
    constexpr float INFINITE = std::numeric_limits<float>::infinity();
    const float numbers[] = {NAN, INFINITE, -INFINITE, 3e38f, -131.5f, 0, 0.55f, 35, 850, 1000};
    for (int column = 0; column <= static_cast<int>(Undefined) + 1; ++column) {
        const auto product = static_cast<Product>(column);
        for (const DensityType type : {Base, Observed})
            for (SLiqSettings settings : {metric(product, 15, type), metric(product, 20, type),
                                          customary(product, DEGREES_API, type),
                                          customary(product, RELATIVE_DENSITY, type)}) {
                settings.expansionCoefficient = 0.0006f;
                for (const float density : numbers)
                    for (const float temperature : numbers)
                        for (const float pressure : numbers) {
                            const float ccf = correct(settings, density, temperature, pressure).ccf;
                            ASSERT_TRUE(ccf > 0.5f && ccf < 1.5f)
                                << column << ": " << density << ", " << temperature << ", "
                                << pressure;
                        }
            }
    }
}

} // namespace
} // namespace petroleum
