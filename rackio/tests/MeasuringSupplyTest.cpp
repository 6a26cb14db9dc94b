/*
 * Puts supplies and other modules into a simulated rack and checks what is reported for their
 * positions. A SupplyQuery is made for one position and then asked for its measurements, which
 * takes time on the simulated clock, so one test lets two threads ask at once. The others cover
 * positions without a supply, the voltages of whole racks, and the positions preset for each kind
 * of rack.
 */
#include "RackTest.h"
#include <Platform/Rtos.h>
#include <rackio/MeasuringSupply.h>

namespace {

using backplane::Kind;
using backplane::ModuleType;
using enum SupplyMeasurement;

using MeasuringSupplyTest = RackTest;

TEST_F(MeasuringSupplyTest, TellsItsKindAndEachMeasurement) {
    start();
    rack->plug(1, 2, ModuleType::SUPPLY);
    rack->setReport(1, 2, {.kind = 3, .states = {1, 2, 4, 5, 0}});
    const std::uint32_t before = RTOS_GetTicks();
    const SupplyQuery query({1, 2});
    EXPECT_TRUE(query.present());
    EXPECT_EQ(query.getPSInfo(InputVoltage), 1);
    // The 110 ticks cover making the query, finding the supply and the first measurement.
    EXPECT_EQ(RTOS_GetTicks() - before, 110u);
    EXPECT_EQ(query.getPSInfo(OutputVoltage), 2);
    EXPECT_EQ(query.getPSInfo(OutputCurrent), 4);
    EXPECT_EQ(query.getPSInfo(Ripple), 5);
    EXPECT_EQ(query.getPSInfo(Temperature), 0);
    EXPECT_EQ(query.kind(), 3);
    EXPECT_EQ(query.summary(), 0x14);
}

TEST_F(MeasuringSupplyTest, NothingIsWrittenToAnotherModule) {
    start();
    rack->plug(0, 0, ModuleType::DO16);
    // A supply waits under NO_SLOT itself, so a query that took that number for a real slot would
    // find one.
    rack->plug(0, SupplyPosition::NO_SLOT, ModuleType::SUPPLY);
    for (const SupplyPosition position : {SupplyPosition{0, 0}, {0, 1}, {0, 4}, {16, 0}, {17, 0}}) {
        const SupplyQuery query(position);
        EXPECT_FALSE(query.present());
        EXPECT_EQ(query.getPSInfo(InputVoltage), 0);
    }
    EXPECT_EQ(rack->writes(), 0u);
}

TEST_F(MeasuringSupplyTest, TwoThreadsGetTheirOwnAnswers) {
    start();
    rack->plug(0, 0, ModuleType::SUPPLY);
    rack->setReport(0, 0, {.states = {1, 0, 0, 0, 8}});
    // Static, so that the lambda can reach it without a capture.
    static int others = -1;
    const auto other = [](std::uintptr_t) {
        // Lets the main thread's query get under way first, so that the two overlap.
        RTOS_Sleep(50);
        others = SupplyQuery({0, 0}).getPSInfo(Temperature);
    };
    RTOS_CreateThread(other, 0, "other", 1000, 0, 8);
    EXPECT_EQ(SupplyQuery({0, 0}).getPSInfo(InputVoltage), 1);
    RTOS_Sleep(500);
    EXPECT_EQ(others, 8);
}

TEST_F(MeasuringSupplyTest, RackVoltages) {
    start();
    rack->setSupply(5, backplane::Supply::Good);
    rack->setSupply(6, backplane::Supply::Failed);
    EXPECT_EQ(getRackVoltageStatus(5), RackVoltage::Good);
    EXPECT_EQ(getRackVoltageStatus(6), RackVoltage::Low);
    EXPECT_EQ(getRackVoltageStatus(7), RackVoltage::NotAvailable);
    EXPECT_EQ(getRackVoltageStatus(SupplyPosition::RACK_Z), RackVoltage::NotAvailable);
}

struct Preset {
    Kind kind;
    SupplyPosition first, second;
};
struct SupplyPresetTest : RackTest, testing::WithParamInterface<Preset> {};

TEST_P(SupplyPresetTest, SetsTheFirstTwoPositions) {
    start(GetParam().kind);
    // A mark to recognise: the third entry must still hold it afterwards.
    ps_setup.fill({3, 3});
    presetSupplySetup();
    EXPECT_EQ(ps_setup[0], GetParam().first);
    EXPECT_EQ(ps_setup[1], GetParam().second);
    EXPECT_EQ(ps_setup[2], (SupplyPosition{3, 3}));

    // An empty text from plug means success. The shared kind's preset lies in rack 16, where no
    // module can be plugged, so the query has to find nothing there.
    const bool plugged = rack->plug(ps_setup[0].rack, 0, ModuleType::SUPPLY).empty();
    EXPECT_EQ(plugged, GetParam().kind != Kind::Shared);
    EXPECT_EQ(SupplyQuery(ps_setup[0]).present(), plugged);
}
INSTANTIATE_TEST_SUITE_P(, SupplyPresetTest,
                         testing::Values(Preset{Kind::Standard, {0, 0}, NO_SUPPLY},
                                         Preset{Kind::Shared, {16, 0}, {16, 1}},
                                         Preset{Kind::Remote, {15, 0}, NO_SUPPLY}));

} // namespace
