/*
 * Checks the calls through which blocks reach rack I/O: reading, writing, configuring and binding
 * channels. A channel number is read by its decimal digits as rack, slot, group and point, so 2314
 * is rack 2, slot 3, group 1, point 4; a last digit of 9 means the whole group. Values pass
 * between a call and the module's image at once, and between the image and the simulated plant
 * when hc executes. Outputs have to be given to the blocks with IOSAddMIOPoint before a write
 * changes them.
 */
#include "RackBlocks.h"
#include <blocks/ChannelServices.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleScan.h>

#include <array>
#include <cmath>

namespace {

using backplane::Unit;

constexpr be16 MILLIAMPERE = 1211;
constexpr be16 VOLT = 1240;

struct ChannelServices : RackBlocks {
    ChannelServices() {
        startScan();
        // Gives the blocks point 2 of slot 1; the other three outputs of that module stay
        // unclaimed.
        IOSAddMIOPoint(RACK, 1, 0, 2, IO_BLOCKS);
    }

    template <typename Image>
    static Image& image(std::uint8_t slot, std::uint8_t rack = RACK) {
        // Reaches straight into a module's image, so a test can place raw counts or see outputs
        // without a scan. Image has to be the layout of the module in that slot.
        return *sModuleInfo[rack * IO_SLOTS + slot].area.as<Image>();
    }
};

TEST_F(ChannelServices, InputCountsAreValuesInTheChannelsUnits) {
    struct Case {
        std::uint16_t counts;
        float milliampere, volt, percent;
    };
    for (const auto& [counts, milliampere, volt, percent] :
         {Case{0x8000, 0.0f, 0.0f, -25.0f}, Case{16384, 19.996f, 4.999f, 100.0f},
          Case{29491, 3.996f, 0.999f, 0.0f}, Case{49151, -20.0f, -5.0f, -149.99f}}) {
        SCOPED_TRACE(counts);
        // Counts fall as the signal rises: 0x8000 is 0 and 16384 is near 20 mA. Percent runs from
        // 29491 to 16384, 13107 counts, so 49151 is (29491 - 49151) / 13107 = -149.996 percent;
        // the expected -149.99 shows that digits are cut off, not rounded.
        image<Image8AI>(0).raw[3] = counts;
        FloatStatus value;
        EXPECT_EQ(HcWrConfig(2003, HC_UNITS, MILLIAMPERE), HC_DONE);
        EXPECT_EQ(RdAi(value, 2003), HC_DONE);
        EXPECT_FLOAT_EQ(value.value, milliampere);
        EXPECT_EQ(HcWrConfig(2003, HC_UNITS, VOLT), HC_DONE);
        EXPECT_EQ(RdAi(value, 2003), HC_DONE);
        EXPECT_FLOAT_EQ(value.value, volt);
        std::array<FloatStatus, 8> group;
        // The group gives percent, whatever unit was written to the single channel.
        EXPECT_EQ(HcConvIn(2009, std::span<FloatStatus>(group)), HC_DONE);
        EXPECT_FLOAT_EQ(group[3].value, percent);
    }
}

TEST_F(ChannelServices, OutputsTakeTheNearestValueThatTheModuleCanGive) {
    struct Case {
        be16 units;
        float value;
        int counts;
    };
    for (const auto& [units, value, counts] :
         {Case{MILLIAMPERE, 20.0f, 4095}, Case{MILLIAMPERE, 0.0f, 2048},
          Case{MILLIAMPERE, 12.0f, 3276}, Case{MILLIAMPERE, -25.0f, 1}, Case{VOLT, 5.0f, 4095},
          Case{VOLT, 1e30f, 4095}, Case{PERCENT, 150.0f, 4095}, Case{PERCENT, 0.0f, 2457},
          Case{PERCENT, -150.0f, 0}}) {
        SCOPED_TRACE(value);
        const bool group = units == PERCENT;
        const std::uint16_t channel = group ? 2109 : 2102;
        const std::array<FloatStatus, 4> outputs{{{}, {}, {GOOD, value}, {}}};
        const std::array<befloat, 4> configured{0.0f, 0.0f, value, 0.0f};
        if (group) {
            EXPECT_EQ(HcConvOut(channel, std::span<const FloatStatus>(outputs)), HC_DONE);
            EXPECT_EQ(HcWrConfig(channel, HC_FAULT_VALUE, configured), HC_DONE);
        } else {
            EXPECT_EQ(HcWrConfig(channel, HC_UNITS, units), HC_DONE);
            EXPECT_EQ(WrAo(outputs[2], channel), HC_DONE);
            EXPECT_EQ(HcWrConfig(channel, HC_FAULT_VALUE, configured[2]), HC_DONE);
        }
        // 0 mA is 2048, so 12 mA gives 2048 + 12 / 20 * 2047 = 3276.2, stored as 3276. Values
        // beyond the range go to its end: 1e30 V to 4095, -25 mA to 1. Fault values are converted
        // alike.
        EXPECT_EQ(image<Image4AO>(1).outputs[2], counts);
        EXPECT_EQ(image<Image4AO>(1).faultValues[2], counts);
    }
}

TEST_F(ChannelServices, AnAnalogOutputThatTheBlocksHaveNotClaimedKeepsItsValue) {
    std::array<FloatStatus, 4> all;
    all.fill({GOOD, 100.0f});
    // The call reports success although three of the four values are dropped; those outputs stay
    // at 2048.
    EXPECT_EQ(HcConvOut(2109, std::span<const FloatStatus>(all)), HC_DONE);
    EXPECT_EQ(image<Image4AO>(1).outputs, (std::array<be16, 4>{2048, 2048, 4095, 2048}));
}

TEST_F(ChannelServices, AnOutputThatIsNoNumberKeepsTheLastValue) {
    EXPECT_EQ(WrAo({GOOD, 12.0f}, 2102), HC_DONE);
    EXPECT_EQ(HcWrConfig(2102, HC_FAULT_VALUE, befloat{12.0f}), HC_DONE);
    for (const float value : {std::nanf(""), INFINITE, -INFINITE}) {
        // Unlike 1e30, which is brought into range, an infinity is handled as NAN is: nothing is
        // stored and 3276 stays.
        EXPECT_EQ(WrAo({GOOD, value}, 2102), HC_FAULTY);
        EXPECT_EQ(HcWrConfig(2102, HC_FAULT_VALUE, befloat{value}), HC_REFUSED);
        EXPECT_EQ(image<Image4AO>(1).outputs[2], 3276);
        EXPECT_EQ(image<Image4AO>(1).faultValues[2], 3276);
    }
}

TEST_F(ChannelServices, APointIsBoundWhereTheModuleHasIt) {
    using enum HcChannelType;
    setMode(hc, OOS);
    ASSERT_EQ(declare({IO_8DI4DO, IO_16PUL, IO_8DI, IO_NONE}, 3), WRITE_DONE);
    struct Case {
        std::uint16_t channel;
        HcChannelType type;
        std::uint8_t result;
    };
    // A point past the module's last and a wrong direction are HC_REFUSED; a slot or group that
    // has nothing is HC_NO_MODULE. IO_8DI4DO has inputs in group 0 and four outputs in group 1, so
    // 3013 passes as Do and 3014 does not.
    for (const auto& [channel, type, result] : {
             Case{2007, Ai, HC_DONE},       Case{2008, Ai, HC_REFUSED},
             Case{2010, Ai, HC_NO_MODULE},  Case{2007, Ao, HC_REFUSED},
             Case{2103, Ao, HC_DONE},       Case{2104, Ao, HC_REFUSED},
             Case{2217, Di, HC_DONE},       Case{2317, Do, HC_DONE},
             Case{2317, Di, HC_REFUSED},    Case{3007, Di, HC_DONE},
             Case{3013, Do, HC_DONE},       Case{3003, Do, HC_REFUSED},
             Case{3014, Do, HC_REFUSED},    Case{3013, Di, HC_REFUSED},
             Case{3117, Pulse, HC_DONE},    Case{3219, Di, HC_NO_MODULE},
             Case{3300, Di, HC_NO_MODULE},  Case{2900, Di, HC_NO_MODULE},
             Case{65535, Di, HC_NO_MODULE},
         }) {
        SCOPED_TRACE(testing::Message() << channel << " as " << static_cast<int>(type));
        EXPECT_EQ(HcChkCh(channel, type, BIND), result);
        if (result != HC_DONE)
            continue;
        EXPECT_EQ(HcChkCh(channel, type, BIND), HC_REFUSED) << "taken";
        EXPECT_EQ(HcChkCh(channel, type, RELEASE), HC_DONE);
        // Leaves the point taken, which the checks after the loop need for 2317.
        EXPECT_EQ(HcChkCh(channel, type, BIND), HC_DONE);
    }
    EXPECT_EQ(HcChkCh(2319, Do, 0x80), HC_REFUSED) << "point 7 is taken";
    // Bit n of the mask is point n: 0x7F takes points 0 to 6 beside the bound 7, so 2316 is
    // refused next.
    EXPECT_EQ(HcChkCh(2319, Do, 0x7F), HC_DONE);
    EXPECT_EQ(HcChkCh(2316, Do, BIND), HC_REFUSED);
}

TEST_F(ChannelServices, APointIsGivenBackAlsoWhereTheLadderTookTheSlot) {
    using enum HcChannelType;
    const auto ladderDeclares = [] { return IOSSetModule(3, 0, IO_8DI, IO_LADDER); };
    ladderDeclares();
    // After this the blocks can declare the slot themselves, with a different module.
    IOSIniDownload(IO_LADDER);
    setMode(hc, OOS);
    ASSERT_EQ(declare({IO_8DO, IO_NONE, IO_NONE, IO_NONE}, 3), WRITE_DONE);
    EXPECT_EQ(HcChkCh(3003, Do, BIND), HC_DONE);
    ASSERT_EQ(ladderDeclares(), iIOSDone);
    EXPECT_EQ(HcChkCh(3004, Do, BIND), HC_REFUSED);
    // The slot now has the ladder's input module, so no new output can be bound, yet the old
    // binding can still be returned. The last bind succeeds only because it was.
    EXPECT_EQ(HcChkCh(3003, Do, RELEASE), HC_DONE);
    IOSDelModule(3, 0, IO_LADDER);
    EXPECT_EQ(HcChkCh(3003, Do, BIND), HC_DONE);
}

TEST_F(ChannelServices, DiscretePointsPassBothWays) {
    plant->set(2213, 1, Unit::Bit);
    IOSAddMIOPoint(RACK, 3, 1, 4, IO_BLOCKS);
    EXPECT_EQ(WrDo({GOOD, 1}, 2314), HC_DONE);
    execute({hc});
    EXPECT_EQ(plant->get(2314, Unit::Bit), 1);
    DiscreteStatus value;
    EXPECT_EQ(RdDi(value, 2213), HC_DONE);
    EXPECT_EQ(value.value, 1);
    std::array<DiscreteStatus, 8> group;
    EXPECT_EQ(HcConvIn(2219, std::span<DiscreteStatus>(group)), HC_DONE);
    EXPECT_EQ(group[3].value, 1);
    EXPECT_EQ(group[4].value, 0);

    EXPECT_EQ(HcWrConfig(2314, HC_HELD, std::uint8_t{1}), HC_DONE);
    // A single write to a held point reports HC_DONE and changes nothing; a group write that
    // includes it reports HC_POINT_HELD.
    EXPECT_EQ(WrDo({GOOD, 0}, 2314), HC_DONE);
    EXPECT_EQ(HcWrConfig(2319, HC_OUTPUT, std::uint8_t{0}), HC_POINT_HELD);
    execute({hc});
    EXPECT_EQ(plant->get(2314, Unit::Bit), 1) << "a held output stays";
    std::uint8_t outputs = 0;
    EXPECT_EQ(HcRdConfig(2319, HC_OUTPUT, std::span(&outputs, 1)), HC_DONE);
    EXPECT_EQ(outputs, 0x10);
}

TEST_F(ChannelServices, MixedAndPulseModulesServeTheirGroups) {
    plant->plug(3, 0, backplane::ModuleType::DI8DO4);
    plant->plug(3, 1, backplane::ModuleType::PUL16);
    setMode(hc, OOS);
    ASSERT_EQ(declare({IO_8DI4DO, IO_16PUL, IO_NONE, IO_NONE}, 3), WRITE_DONE);
    setMode(hc, AUTO);
    execute({hc}, 2);

    plant->set(3005, 1, Unit::Bit);
    // The point is bound before the pulses arrive, and those five make up the count.
    EXPECT_EQ(HcChkCh(3112, HcChannelType::Pulse, BIND), HC_DONE);
    plant->set(3112, 5, Unit::Pulses);
    IOSAddMIOPoint(3, 0, 1, 3, IO_BLOCKS);
    EXPECT_EQ(WrDo({GOOD, 1}, 3013), HC_DONE);
    EXPECT_EQ(WrDo({GOOD, 1}, 3003), HC_NOT_ALLOWED) << "an input";
    execute({hc});
    EXPECT_EQ(plant->get(3013, Unit::Bit), 1);
    DiscreteStatus input;
    EXPECT_EQ(RdDi(input, 3005), HC_DONE);
    EXPECT_EQ(input.value, 1);
    PulseCount count;
    EXPECT_EQ(HcConvIn(3112, std::span(&count, 1)), HC_DONE);
    EXPECT_EQ(count.pulses, 5.0f);
}

TEST_F(ChannelServices, AFailedModuleAndAStoppedScanShowInEveryPoint) {
    FloatStatus value;
    plant->silence(RACK, 0, true);
    // Two executions are allowed for the silence to show; once the module answers again, one is
    // enough.
    execute({hc}, 2);
    EXPECT_EQ(RdAi(value, 2003), HC_FAULTY);
    EXPECT_EQ(value.status, BAD_DEVICE_FAILURE);
    plant->silence(RACK, 0, false);
    execute({hc});
    EXPECT_EQ(RdAi(value, 2003), HC_DONE);
    EXPECT_EQ(RdAi(value, 2103), HC_NOT_ALLOWED) << "no input";
    EXPECT_EQ(RdAi(value, 2009), HC_NOT_ALLOWED) << "more than one value";
    EXPECT_EQ(RdAi(value, 65535), HC_NOT_ALLOWED);
    setMode(hc, OOS);
    execute({hc});
    // With hc out of service, reads and writes are refused rather than served from the old image.
    EXPECT_EQ(RdAi(value, 2003), HC_NOT_ALLOWED);
    EXPECT_EQ(WrAo(value, 2103), HC_NOT_ALLOWED);
}

TEST_F(ChannelServices, TheInputsCanBeReadBeforeTheBlocksRun) {
    setMode(hc, OOS);
    execute({hc}, 2);
    plant->set(2003, 12, Unit::Milliampere);
    // Brings the plant's inputs into the image without executing hc. RdAi is refused while hc is
    // out of service, until the flag below is cleared.
    HcInOutScan();
    ucStopScanningIO = 0;
    FloatStatus value;
    EXPECT_EQ(RdAi(value, 2003), HC_DONE);
    EXPECT_NEAR(value.value, 12.0, 0.005);
}

} // namespace
