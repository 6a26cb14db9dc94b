// The private MIB's variables, asked by their numbers as the agent asks them.

#include "state/State.h"
#include <Snmp/Mib.h>
#include <bsp/KeptMemory.h>
#include <rackio/MeasuringSupply.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>
#include <rackio/RemoteIo.h>
#include <rackio/ScanOwner.h>

#include <OwnRack.h>
#include <filesystem>
#include <gtest/gtest.h>

namespace {

using backplane::ModuleType;
using Numbers = std::vector<std::uint32_t>;

const snmp::Node& at(const snmp::Oid& place) {
    const snmp::Node* node = &snmp::privateMib();
    for (const std::uint32_t number : place)
        node = &node->children.at(number - 1);
    return *node;
}

std::uint32_t get(const snmp::Oid& place) {
    return std::get<std::uint32_t>(at(place).read());
}

Numbers getAll(const snmp::Oid& place) {
    Numbers values;
    for (const snmp::Node& node : at(place).children)
        values.push_back(std::get<std::uint32_t>(node.read()));
    return values;
}

TEST(MibTest, BatteryIsLookedAtEveryHundredthRead) {
    EXPECT_EQ(get({1, 5}), 0u);
    std::string directory = "/tmp/qkrm-test-XXXXXX";
    ASSERT_TRUE(bsp::openStateDirectory(mkdtemp(directory.data())).ok);
    for (int read = 0; read < 99; ++read)
        EXPECT_EQ(get({1, 5}), 0u);
    EXPECT_EQ(get({1, 5}), 2u);
    std::filesystem::remove_all(directory);
}

TEST(MibTest, EachPointHasItsOwnVariable) {
    for (std::size_t index = 0; index < ucIORPointStatus.size(); ++index)
        ucIORPointStatus[index] = static_cast<std::uint8_t>(255 - index);
    for (std::uint32_t index = 0; index < 256; ++index)
        EXPECT_EQ(get({5, 42 + index / 16, 1 + index % 16}), 255 - index);
}

TEST(MibTest, RedundancyCountersAreReset) {
    redund::statistics.states = {.ucCntAlone = 3, .ucCntSwitchOver = 200};
    EXPECT_EQ((Numbers{get({2, 9}), get({2, 10})}), (Numbers{200, 3}));
    at({2, 11}).write(0u);
    EXPECT_EQ((Numbers{get({2, 9}), get({2, 10})}), (Numbers{0, 0}));
}

TEST(MibTest, BadConditionsAreOneWord) {
    redund::own.status.ucBadCondit = 0x0241;
    EXPECT_EQ(get({2, 13}), 0x0241u);
}

TEST(MibTest, ScannersAndCardsAreShownInTheirPlaces) {
    const OwnRack rack;
    rack->rebuild(backplane::Kind::Remote);
    rack->plug(1, 2, ModuleType::DI16_REMOTE);
    rack->setCard(1, 2, 0, false);
    rack->setFault(backplane::Fault::LostLink, 2000, true);
    IMBInit();
    IMBTryAcquireBus();
    IOSInitPointerMioAreas(StartKind::Cold);
    ucMIOClients = IO_LADDER;
    for (int step = 0; step < 5; ++step)
        IOSTreatSM();
    for (const std::uint32_t good : {5, 6, 7, 9})
        EXPECT_GE(get({5, good}), 0x80u) << good;
    EXPECT_EQ((Numbers{get({5, 4}), get({5, 8}), get({5, 22}), get({5, 23})}),
              (Numbers{0, 0, 0, 0x30}));
}

struct MibRackTest : testing::Test {
    MibRackTest() {
        IMBInit();
        IMBTryAcquireBus();
        ps_setup.fill(NO_SUPPLY);
        ps_setup[5] = {1, 2};
    }
    OwnRack rack;
};

TEST_F(MibRackTest, SupplyIsShownInItsCodes) {
    EXPECT_EQ(getAll({6, 23}), (Numbers{1, 2, 0, 0, 0, 0, 0, 0}));
    rack->plug(1, 2, ModuleType::SUPPLY);
    EXPECT_EQ(getAll({6, 18}), (Numbers{17, 4, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(rack->writes(), 0u);

    rack->setReport(1, 2, {.states = {1, 2, 4, 8, 5}});
    EXPECT_EQ(getAll({6, 23}), (Numbers{1, 2, 1, 0x81, 0x82, 0x7C, 0x78, 30}));
    rack->setReport(1, 2, {});
    EXPECT_EQ(getAll({6, 23}), (Numbers{1, 2, 255, 255, 255, 255, 255, 255}));
}

TEST_F(MibRackTest, SupplyAsAWholeDependsOnItsKind) {
    const std::pair<backplane::SupplyReport, std::uint32_t> cases[] = {
        {{1, {4, 0, 0, 0, 0}}, 0},
        {{2, {0, 0, 0, 0, 2}}, 0x80},
        {{2, {0, 3, 0, 0, 0}}, 0x80},
        {{2, {0, 0, 5, 0, 0}}, 1}, // a warning does not hide the failure beside it
        {{2, {8, 0, 0, 1, 0}}, 1},
        {{3, {0, 0, 0, 0, 0}}, 255},
        {{3, {0, 1, 0, 0, 0}}, 0x80 + 20},
        {{9, {0, 0, 0, 0, 8}}, 1 + 50},
    };
    rack->plug(1, 2, ModuleType::SUPPLY);
    for (const auto& [report, shown] : cases) {
        rack->setReport(1, 2, report);
        EXPECT_EQ(get({6, 23, 3}), shown);
    }
}

TEST_F(MibRackTest, RackZIsBeyondTheBus) {
    rack->setSupply(0, backplane::Supply::Good);
    rack->setSupply(1, backplane::Supply::Absent);
    rack->setSupply(15, backplane::Supply::Failed);
    EXPECT_EQ((Numbers{get({6, 1}), get({6, 2}), get({6, 3}), get({6, 17})}),
              (Numbers{2, 0, 2, 1}));
}

} // namespace
