// What holds for a module of every type: it is in all tables.

#include "RackBlocks.h"
#include <blocks/ChannelServices.h>
#include <blocks/names/Device.h>
#include <rackio/ModuleScan.h>

namespace {

constexpr std::uint8_t EMPTY_RACK = 4;
constexpr std::uint16_t FIRST_POINT = EMPTY_RACK * 1000;

struct ModuleTypes : RackBlocks, testing::WithParamInterface<int> {
    /// Those of the first point once a block that works in volts has it; volts also without any.
    static std::uint16_t unitsUnder(const BlockType& type) {
        const std::uint8_t block = FBInstantiate(type.ddItem).value();
        be16 units = VOLT;
        write(block, names::XD_SCALE, Scale{10, 0, VOLT, 2});
        if (write(block, names::CHANNEL, be16{FIRST_POINT}) == WRITE_DONE)
            HcRdConfig(FIRST_POINT, HC_UNITS, memoryOf(units));
        FBDelete(block);
        return units;
    }
};

/// Kinds of channels that a block can bind to the first point.
int kindsOfFirstPoint() {
    using enum HcChannelType;
    int kinds = 0;
    for (const HcChannelType kind : {Ao, Ai, Do, Di, Pulse, Temperature, Hart})
        if (HcChkCh(FIRST_POINT, kind, BIND) == HC_DONE) {
            ++kinds;
            EXPECT_EQ(HcChkCh(FIRST_POINT, kind, RELEASE), HC_DONE);
        }
    return kinds;
}

TEST_P(ModuleTypes, CanBeDeclaredScannedAndTakenAway) {
    const auto type = static_cast<std::uint8_t>(GetParam());
    ASSERT_EQ(declare({type}, EMPTY_RACK), WRITE_DONE);
    setMode(hc, AUTO);
    execute({hc}, 10);
    EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, EMPTY_RACK, 0)->type, type);

    const IoServerInfo& info = ksIoServerInfo[type];
    EXPECT_EQ(getInOutType(type), info.direction);
    EXPECT_TRUE(info.read || info.write);
    if (!info.isRemote) { // the blocks have no remote modules
        EXPECT_NE(read<bits16>(hc, names::BLOCK_ERR), 0) << "the slot is empty";
        EXPECT_GE(kindsOfFirstPoint(), 1);
        EXPECT_EQ(unitsUnder(kAiBlock), VOLT) << "or its values are wrong and good";
        EXPECT_EQ(unitsUnder(kAoBlock), VOLT);
    }

    setMode(hc, OOS);
    EXPECT_EQ(declare({}, EMPTY_RACK), WRITE_DONE);
    EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, EMPTY_RACK, 0)->clients, 0);
}

INSTANTIATE_TEST_SUITE_P(Each, ModuleTypes, testing::Range(int{IO_8DI}, int{IO_TYPES}),
                         [](const auto& type) { return std::string(IO_TYPE_NAMES[type.param]); });

} // namespace
