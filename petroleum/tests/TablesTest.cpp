#include <petroleum/Arithmetic.h>
#include <petroleum/Tables.h>

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

namespace petroleum {
namespace {

using enum Family;
using enum Product;
using enum Status;

constexpr Family kFamilies[] = {Api, Relative, Metric15, Metric20};

BaseValue baseOf(Family family, Product product, float observed, float temperature,
                 bool hydrometer = false) {
    return pFApiFunctionTableIntermediate(family, product)(observed, temperature, hydrometer);
}

Factor factorOf(Family family, Product product, float base, float temperature) {
    return pFApiFunctionTableFinal(family, product)(base, temperature);
}

TEST(PetroleumArithmetic, GivesTheDigitsOfTheProcedure) {
    const std::pair<Scaled, Scaled> cases[] = {
        {api2d(0), 107498},
        {api2d(350), 84901},
        {api2d(1000), 61063},
        {alfa(84901), 4732},
        {alfb(77036), 6408},
        {alfb(77037), 6407},
        {alfb(78753), 5326},
        {alfb(83830), 4700},
        {alfb(83831), 4700},
        {alfd(90000), 3875},
        {alfam(85000), 8498},
        {alfbm(80000), 9290},
        {alfdm(90000), 6976},
        {hydro(400, 85000), 84956},
        {hydro(0, 85000), 85000},
        {hydrom(2500, 85000), 84950},
        {hydrom(0, 85000), 85000},
        {hydroa(2500, 500, 85000), 84960},
        {vcfapi(4732, 400), 98096880},
        {vcfapim(8498, 2500), 97862567},
        {vcfalt(8498, 2500, 500), 98280688},
        {mpyapi(15000, 10000), 2},
        {mpyapi(-15000, 10000), -1},
        {divapi(7, 3, 1000), 2333},
        {divapi(-7, 3, 1000), -2333},
    };
    for (const auto& [computed, expected] : cases)
        EXPECT_EQ(computed, expected);
}

struct Case {
    Family family;
    Product product;
    float value, temperature;
    float result;
    Status status = InRange;
    bool hydrometer = false;
};

TEST(PetroleumTables, GiveBaseValues) {
    const Case cases[] = {
        {Api, Crude, 35, 100, 31.9f},
        {Api, Crude, 35, 100, 32.0f, InRange, true},
        {Api, SecondCrude, 45, 230, 31.2f},
        {Api, Crude, 45, 260, -99.9f, Failed}, // the observed gravity's region ends at 250 °F
        {Api, Crude, 35, -0.1f, -99.9f, Failed},
        {Api, Lubricating, 28, 150, 22.5f},
        {Relative, Refined, 0.8f, -0.1f, -9.9999f, Failed},
        {Metric15, Crude, 750, 20, 754.1f, Extrapolated},
        {Metric15, Refined, 770, 30, 782.0f},
        {Metric15, Refined, 850, -18.05f, -999.9f, Failed},
        {Metric20, Lubricating, 900, -20.05f, -999.9f, Failed},
        {Metric20, Crude, 850, 20, 850, InRange, true}, // the glass is true at its base
        {Relative, Light, 0.48f, 100, 0.5142f},
        {Relative, Light, 0.507f, 60, 0.507f},
        {Relative, SecondLight, 0.25f, 100, 0.3723f},
        {Relative, Light, 0.507f * 0.9299974f, 100, 0.507f},
        {Relative, Light, 0.48f, 100, 0.514f, InRange, true},
        {Relative, Light, 0.583f, 61.8f,
         0.5841f}, // between a fluid's tabulated density and its own
        {Relative, SecondLight, 0.4817f, -48.4f, 0.3508f}, // the search is led out of its points
        {Relative, Light, 0.20004f, 100, 0.20004f, Failed},
        {Relative, Light, 0.5f, 201, 0.5f, Failed},
    };
    for (const Case& c : cases) {
        const BaseValue base = baseOf(c.family, c.product, c.value, c.temperature, c.hydrometer);
        EXPECT_FLOAT_EQ(base.value, c.result) << c.value << " at " << c.temperature;
        EXPECT_EQ(base.status, c.status) << c.value << " at " << c.temperature;
    }
}

TEST(PetroleumTables, GiveFactors) {
    const Case cases[] = {
        {Api, Crude, 35, 100, 0.98097f},
        {Api, Crude, 35, 60, 1},
        {Api, Crude, 35, 40, 1.0094f},
        {Api, Crude, 60, 170, 0.92992f, Extrapolated},
        {Api, Crude, 56, 60, 1, Extrapolated},
        {Api, Crude, 105, 60, -1, Failed},
        {Api, ByCoefficient, 0.0005f, 100, 0.97989f},
        {Metric15, Crude, 850, 40, 0.97863f},
        {Metric15, Crude, 757.5f, 15, 1, Extrapolated},
        {Metric15, Crude, 850, -19, -1, Failed},
        {Metric20, Crude, 850, 40, 0.98295f},
        {Metric20, Crude, 850, 20, 1},
        {Metric20, Water, 1020, 20, 1},
        {Metric15, Water, 1020, 14, 1, Failed},
        {Relative, Light, 0.507f, 100, 0.9299974f},
        {Relative, Light, 0.507f, 60, 1},
        {Relative, Light, 0.5f, 0, 1.0922087f},
        {Relative, Light, 0.688f, 200, 0.9000065f},
        {Relative, Light, 0.35f, -50, 1.3794068f},
        {Relative, Light, 0.36f, 100, 1, Failed}, // above its critical temperature
    };
    for (const Case& c : cases) {
        const Factor factor = factorOf(c.family, c.product, c.value, c.temperature);
        EXPECT_FLOAT_EQ(factor.factor, c.result) << c.value << " at " << c.temperature;
        EXPECT_EQ(factor.status, c.status) << c.value << " at " << c.temperature;
    }
    EXPECT_EQ(factorOf(Api, Crude, 35, 100).factor4, 0.981f);
    EXPECT_EQ(factorOf(Metric15, Crude, 850, 40).factor4, 0.9786f);
}

TEST(PetroleumTables, LeaveTheirInputsOnTheGrid) {
    const auto onGrid = [](Family family, Product product, float value, float temperature) {
        pFApiFunctionTableFinal(family, product)(value, temperature);
        return std::pair(value, temperature);
    };
    EXPECT_EQ(onGrid(Api, Crude, 35.35f, 99.96f), std::pair(35.3f, 100.0f));
    EXPECT_EQ(onGrid(Api, ByCoefficient, 0.0005122f, 0).first, 0.000512f);
    EXPECT_EQ(onGrid(Api, ByCoefficient, 0.0005123f, 0).first, 0.0005125f);
    EXPECT_EQ(onGrid(Metric15, ByCoefficient, 0.0009184f, 0).first, 0.000918f);
    EXPECT_EQ(onGrid(Metric15, ByCoefficient, 0.0009185f, 0).first, 0.000919f);
    EXPECT_EQ(onGrid(Metric15, Crude, 850.2f, 15.02f), std::pair(850.0f, 15.0f));
    EXPECT_EQ(onGrid(Metric15, Crude, 850.3f, 15.03f), std::pair(850.5f, 15.05f));
    EXPECT_EQ(onGrid(Metric20, Crude, 850.3f, -0.03f), std::pair(850.5f, -0.05f));
}

TEST(PetroleumTables, TheFirstBorderOfRelativeDensitiesCountsAsMeasuredUpToTheSecondRegion) {
    EXPECT_EQ(factorOf(Relative, Refined, 0.779f, 180).status, InRange);
    EXPECT_EQ(factorOf(Relative, Refined, 0.7785f, 180).status, Extrapolated);
    EXPECT_EQ(factorOf(Relative, Refined, 0.779f, 210).status, Failed);
    EXPECT_EQ(factorOf(Relative, Crude, 0.7795f, 180).status, Extrapolated);
}

/// Per °C at 15 °C, by the formulas behind the tables.
double alphaOf(Product product, double rho) {
    if (product == Crude)
        return 613.9723 / (rho * rho);
    if (product == Lubricating)
        return 0.6278 / rho;
    if (rho <= 770.36)
        return 346.4228 / (rho * rho) + 0.4388 / rho;
    if (rho < 787.53)
        return -0.00336312 + 2680.3206 / (rho * rho);
    return rho <= 838.3 ? 594.5418 / (rho * rho) : 186.9696 / (rho * rho) + 0.4862 / rho;
}

TEST(PetroleumTables, Tables54FollowTheClosedFormula) {
    for (const Product product : {Crude, Refined, Lubricating}) {
        int compared = 0;
        for (float rho = 600; rho <= 1170; rho += 0.5f) {
            for (float t = -20; t <= 150; t += 2.25f) {
                const Factor factor = factorOf(Metric15, product, rho, t);
                if (factor.status == Failed)
                    continue;
                const double x = alphaOf(product, rho) * (t - 15);
                const double exact = std::exp(-x * (1 + 0.8 * x));
                ASSERT_NEAR(factor.factor, exact, exact < 1 ? 2e-5 : 6e-5) << rho << " at " << t;
                ++compared;
            }
        }
        EXPECT_GT(compared, 50000);
    }
}

/// One liquid in the terms of a family.
struct Sample {
    Sample(Family f, double kgPerM3, float celsius)
        : family(f), temperature(isMetric(f) ? celsius : celsius * 1.8f + 32) {
        const double relative = kgPerM3 / 999.012;
        value = static_cast<float>(isMetric(f) ? kgPerM3
                                   : f == Api  ? 141.5 / relative - 131.5
                                               : relative);
    }
    double kgPerM3(float of) const {
        return isMetric(family) ? of : 999.012 * (family == Api ? 141.5 / (of + 131.5) : of);
    }
    Family family;
    float temperature, value;
};

TEST(PetroleumTables, ObservedToBaseToObservedComesBack) {
    const auto check = [](const Sample& in, Product product, double tolerance) {
        float observed = in.value, temperature = in.temperature;
        const BaseValue base =
            pFApiFunctionTableIntermediate(in.family, product)(observed, temperature, false);
        const Factor factor = factorOf(in.family, product, base.value, temperature);
        if (base.status == Failed || factor.status == Failed)
            return 0;
        EXPECT_NEAR(in.kgPerM3(base.value) * factor.factor, in.kgPerM3(observed), tolerance)
            << in.value << " at " << in.temperature;
        return 1;
    };
    for (const Family family : kFamilies) {
        for (const Product product : {Crude, Refined, Lubricating}) {
            int compared = 0;
            for (double rho = 600; rho < 1170; rho += 3.5)
                for (float t = -20; t <= 150; t += 5)
                    compared += check({family, rho, t}, product, family == Api ? 0.6 : 0.35);
            EXPECT_GT(compared, 2500);
        }
    }
    int compared = 0;
    for (double rho = 400; rho < 700; rho += 3.5)
        for (float t = -45; t <= 50; t += 5)
            compared += check({Relative, rho, t}, Light, 0.25);
    EXPECT_GT(compared, 1300);
}

TEST(PetroleumTables, RefuseWhatIsNoLiquid) {
    constexpr float INFINITE = std::numeric_limits<float>::infinity();
    for (const Family family : kFamilies) {
        const Sample sound(family, 850, 30);
        for (const Product product : {Crude, Refined, Lubricating}) {
            for (const float odd : {NAN, INFINITE, -INFINITE, 3e38f, -1e9f, 2e4f, -131.5f}) {
                EXPECT_EQ(baseOf(family, product, odd, sound.temperature, true).status, Failed);
                EXPECT_EQ(baseOf(family, product, sound.value, odd, true).status, Failed);
                EXPECT_EQ(factorOf(family, product, odd, sound.temperature).status, Failed);
                EXPECT_EQ(factorOf(family, product, sound.value, odd).status, Failed);
            }
            EXPECT_EQ(factorOf(family, product, 0, 60).status == Failed, family != Api);
        }
    }
}

} // namespace
} // namespace petroleum
