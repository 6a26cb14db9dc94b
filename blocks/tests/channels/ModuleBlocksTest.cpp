// The blocks of the temperature, HART and pulse modules, and the multiple blocks, from the
// terminals to the parameters.

#include "RackBlocks.h"
#include <APShell/Links.h>
#include <APShell/Schedule.h>
#include <Platform/Rtos.h>
#include <blocks/ChannelServices.h>
#include <blocks/Mirrored.h>
#include <blocks/RackPoint.h>
#include <blocks/ResourceBlock.h>
#include <blocks/Shell.h>
#include <blocks/names/Io.h>
#include <bsp/KeptMemory.h>
#include <rackio/HartImage.h>
#include <rackio/ModuleScan.h>
#include <rackio/ScanOwner.h>
#include <rackio/Temperature.h>

#include <cmath>
#include <cstring>

// Settings of the ladder for a temperature and a HART module. They are filled before IOSSetModule
// gets their address, so that the module is claimed with them.
NV_1131 struct {
    STemperatureIn temperatures;
    SAnalogHart hart;
} ladderRecords;

namespace {

using namespace names;
using backplane::Fault;
using backplane::Unit;
using u8 = std::uint8_t;

/// Rack 3 has a temperature module, HART inputs and outputs, and a pulse module.
struct OnModules : RackBlocks {
    // Plugs the four modules in the order in which declare() names them, so that slots 0 to 3
    // answer to channels 30xx, 31xx, 32xx and 33xx. The resource block in slot 0 runs once at the
    // end.
    OnModules() {
        using enum backplane::ModuleType;
        unsigned slot = 0;
        for (const auto type : {TEMP8, HART_IN8, HART_OUT8, PUL16})
            plant->plug(3, slot++, type);
        // Periods are counted in 1/32 ms: 200 * 32 is the 200 ms that cycle() sleeps. The two have
        // to agree.
        shellSide.SmGetTargetFbMacrocycle = [] { return std::uint32_t{200 * 32}; };
        shellSide.shortestPeriodOf = [](u8) { return std::uint32_t{200 * 32}; };
        declare({IO_8TEMP, IO_8HARTIN, IO_8HARTOUT, IO_16PUL}, 3);
        startScan();
        execute({0});
    }

    /// A block that is bound to the channel.
    u8 make(const BlockType& type, std::uint16_t channel) {
        const u8 slot = FBInstantiate(type.ddItem).value();
        // A TBH block names its channel in RRSGP, the others in CHANNEL. The block is left in the
        // mode it was made in; start() adds the mode.
        EXPECT_EQ(write(slot, &type == &kTbhBlock ? RRSGP : CHANNEL, be16{channel}), WRITE_DONE);
        return slot;
    }
    u8 start(const BlockType& type, std::uint16_t channel) {
        const u8 slot = make(type, channel);
        setMode(slot, AUTO);
        return slot;
    }
    /// Macrocycles of the HC block and these.
    void cycle(int times, std::initializer_list<u8> slots = {}) {
        // Time passes first, then the HC block scans, then the given blocks run in their order.
        // They see the inputs of this scan, while their outputs reach the terminals with the scan
        // of the next cycle.
        for (; times > 0; --times) {
            RTOS_Sleep(200);
            execute({hc});
            execute(slots);
        }
    }
    /// Makes the input a linked one, or frees it. It is its own source, and stays as it was fed.
    void link(u8 slot, ParameterName input, bool linked = true) {
        const std::uint16_t index = blockAt(slot).type.indexOf(input);
        const std::uint16_t place = FbsGetIdxFromPosAndRelIdx(slot, index);
        const LinkObject object{
            .localIndex = place, .remoteIndex = place, .service = LinkService::Local};
        // An empty link object frees the input. The link index follows from the position of the
        // parameter in its block, so inputs at equal positions in two blocks share one link
        // object.
        const LinkObject chosen = linked ? object : LinkObject{};
        EXPECT_TRUE(FBWriteLinkObject(FIRST_LINK_INDEX + index, SUB_WHOLE, memoryOf(chosen)));
    }
    static void feed(u8 slot, ParameterName input, WireBytes value) {
        EXPECT_EQ(writeLinkedValue(slot, blockAt(slot).type.indexOf(input), value), WRITE_DONE);
    }
    /// Executes the block without the shell, so that its inputs stay as they were fed.
    static void executeAlone(u8 slot, int times = 1) {
        while (times-- > 0)
            executeBlock(blockAt(slot));
    }
    static std::pair<int, float> value(u8 slot, ParameterName name) {
        const auto record = read<FloatStatus>(slot, name);
        return {record.status, record.value};
    }
    static int errors(u8 slot) { return read<bits16>(slot, BLOCK_ERR); }
    static std::vector<int> view(const BlockType& type, unsigned number) {
        std::vector<int> indexes;
        type.forEachInView(number - 1, [&](std::uint16_t i) { indexes.push_back(i); });
        return indexes;
    }
    double current(unsigned channel) { return *plant->get(channel, Unit::Milliampere); }
};

// --- temperatures --------------------------------------------------------------------------------

using Temp = OnModules;

TEST_F(Temp, ASensorGoesToTheModuleAndIsReadBack) {
    const u8 temp = make(kTempBlock, 3009);
    // Ten cycles let the first configuration pass, and the count taken then leaves only the writes
    // for the new sensor.
    cycle(10);
    const std::uint64_t before = plant->writes();
    EXPECT_EQ(write(temp, SENSOR_TYPE_0, u8{151}), WRITE_DONE);
    cycle(1);
    // Each offset keeps its last written byte, and one never written stays 0. The sensor type 151
    // is the 0x97 at offset 5.
    std::array<int, 64> window{};
    for (const auto& one : plant->writesSince(before))
        if (one.rack == 3 && one.slot == 0)
            window[one.offset] = one.value;
    EXPECT_EQ(window[1], 0x60);
    EXPECT_EQ(std::vector(&window[4], &window[17]),
              (std::vector{0, 0x97, 2, 1, 2, 0x42, 0xC8, 0, 0, 0x44, 0xE1, 0, 0}));
    EXPECT_EQ(window[56], 0xA6);
    cycle(3);
    EXPECT_EQ(errors(temp), ERR_OUT_OF_SERVICE);

    // The module now gives back other settings than it got, so after a change of sensor 7 the
    // configuration error joins the out-of-service one.
    plant->setFault(Fault::AlteredReadBack, 3000, true);
    write(temp, SENSOR_TYPE_7, u8{53});
    cycle(3);
    EXPECT_EQ(errors(temp), ERR_OUT_OF_SERVICE | ERR_CONFIGURATION);
}

TEST_F(Temp, ItsValuesFollowTheScanAndReachInputBlocks) {
    const u8 ai = FBInstantiate(kAiBlock.ddItem).value();
    EXPECT_EQ(write(ai, CHANNEL, be16{3002}), WRITE_BAD_INDEX) << "no TEMP block yet";
    const u8 temp = make(kTempBlock, 3009);
    EXPECT_EQ(write(ai, CHANNEL, be16{3002}), WRITE_DONE);
    const Scale fahrenheit{500.0f, 32.0f, FAHRENHEIT, 1};
    EXPECT_EQ(write(temp, VALUE_RANGE_2, fahrenheit), WRITE_BAD_INDEX) << "it is the AI block's";
    EXPECT_EQ(write(ai, XD_SCALE, fahrenheit), WRITE_DONE);
    setMode(temp, AUTO);
    setMode(ai, AUTO);
    // 100 degrees Celsius are 100 * 1.8 + 32 = 212 degrees Fahrenheit. The scale of the input
    // block sets the unit, and both blocks show the same value.
    plant->set(3002, 100, Unit::Celsius);
    cycle(12, {ai});
    EXPECT_EQ(value(temp, VALUE_2), std::pair(0x80, 212.0f));
    EXPECT_EQ(value(ai, OUT), std::pair(0x80, 212.0f));

    // Point 3 fails and the input block reads point 2: the TEMP block reports the failure for its
    // module while the input block stays without error.
    plant->setFault(Fault::BrokenSensor, 3003, true);
    cycle(4, {ai});
    EXPECT_EQ(value(temp, VALUE_3).first, BAD_SENSOR_FAILURE);
    EXPECT_EQ(errors(temp), ERR_INPUT_FAILURE);
    EXPECT_EQ(errors(ai), 0);
    setMode(temp, OOS);
    cycle(1, {ai});
    EXPECT_EQ(value(ai, OUT).first, BAD_OUT_OF_SERVICE) << "its value stands still";
}

TEST_F(Temp, Writes) {
    const u8 temp = FBInstantiate(kTempBlock.ddItem).value();
    const auto range = [&] {
        const auto scale = read<Scale>(temp, VALUE_RANGE_0);
        return std::tuple(scale.eu0.get(), scale.eu100.get(), int{scale.units});
    };
    EXPECT_EQ(write(temp, SENSOR_CONNECTION_0, u8{1}), WRITE_DONE);
    // This range is accepted, but the next change of the connection replaces it with the full one
    // of the sensor, -200 to 850. The write of 851 then exceeds the upper end by 1, and OHM is no
    // unit for it.
    EXPECT_EQ(write(temp, VALUE_RANGE_0, Scale{1000.0f, -1000.0f, CELSIUS, 2}), WRITE_DONE);
    EXPECT_EQ(write(temp, SENSOR_CONNECTION_0, u8{2}), WRITE_DONE);
    EXPECT_EQ(range(), std::tuple(-200.0f, 850.0f, 1001));
    EXPECT_EQ(write(temp, VALUE_RANGE_0, befloat{851.0f}, 1), WRITE_BAD_INDEX);
    EXPECT_EQ(write(temp, VALUE_RANGE_0, be16{OHM}, 3), WRITE_BAD_INDEX);
    EXPECT_EQ(write(temp, SENSOR_TYPE_0, u8{8}), WRITE_OUT_OF_RANGE);
    write(temp, VALUE_RANGE_0, Scale{100.0f, 32.0f, FAHRENHEIT, 2});
    // Where the new sensor measures a temperature too, the unit stays: -200 and 1350 degrees
    // Celsius appear as -328 and 2462 degrees Fahrenheit. Type 201 has another unit, so range and
    // unit are both replaced.
    EXPECT_EQ(write(temp, SENSOR_TYPE_0, u8{154}), WRITE_DONE);
    EXPECT_EQ(range(), std::tuple(-328.0f, 2462.0f, 1002)) << "it measures in the same unit";
    EXPECT_EQ(write(temp, SENSOR_TYPE_0, u8{201}), WRITE_DONE);
    EXPECT_EQ(range(), std::tuple(-6.0f, 22.0f, 1243));
    EXPECT_EQ(write(temp, SENSOR_CONNECTION_0, u8{3}), WRITE_OUT_OF_RANGE);
    // The write is answered as done, but a single point is no group, and the block stays without a
    // channel.
    EXPECT_EQ(write(temp, CHANNEL, be16{3005}), WRITE_DONE);
    EXPECT_EQ(read<be16>(temp, CHANNEL), 0);

    std::ranges::copy(ksData8Temp.channel, ladderRecords.temperatures.channel);
    IOSSetModule(3, 0, IO_8TEMP, IO_LADDER, &ladderRecords.temperatures);
    // The block still has type 201 and the ladder's record another one, so they cannot share the
    // module. With type 4 both agree and the channel is taken.
    EXPECT_EQ(write(temp, CHANNEL, be16{3009}), WRITE_BAD_INDEX) << "the ladder wants it otherwise";
    write(temp, SENSOR_TYPE_0, u8{4});
    EXPECT_EQ(write(temp, CHANNEL, be16{3009}), WRITE_DONE);
    write(temp, SENSOR_TYPE_0, u8{5});
    EXPECT_EQ(IOSgetMIOAreaRS(MioArea::Active, 3, 0)->error, TempUsedBlock);

    setMode(temp, AUTO);
    EXPECT_EQ(write(temp, VALUE_RANGE_3, befloat{1.0f}, 1), WRITE_BAD_INDEX);
    EXPECT_EQ(write(temp, SENSOR_TYPE_3, u8{1}), WRITE_WRONG_MODE);
    EXPECT_EQ(view(kTempBlock, 4), (std::vector{1,  3,  4,  7,  17, 18, 20, 21, 23, 24,
                                                26, 27, 29, 30, 32, 33, 35, 36, 38, 39}));
}

TEST_F(Temp, TheScanExecutesOnlyBoundBlocksAndNoneThatAHostIsIn) {
    const u8 temp = start(kTempBlock, 3009), tbh = start(kTbhBlock, 3119);
    // cycle() executes only the HC block here, so a mode that has left OOS shows that the scan ran
    // the block in this slot.
    const auto runs = [&](u8 slot) {
        cycle(2);
        return read<ModeBlock>(slot, MODE_BLK).actual != OOS;
    };
    {
        // While this object lives a host is in the blocks, and the scan passes them by; the inner
        // braces end that before the next check.
        const BlockAccess host;
        EXPECT_FALSE(runs(temp));
    }
    EXPECT_TRUE(runs(temp) && runs(tbh));
    for (const u8 slot : {temp, tbh}) {
        setMode(slot, OOS);
        ASSERT_EQ(FBDelete(slot), Deletion::Done);
        // The new block must get the same slot number, or the check that follows would say
        // nothing: the scan may not go on executing a slot whose transducer block is gone.
        ASSERT_EQ(start(kAiBlock, 2000 + slot), slot);
        EXPECT_FALSE(runs(slot));
    }
    // make() expects its channel write to succeed, which shows that the deletion freed the group.
    make(kTbhBlock, 3119);
}

TEST_F(Temp, ShowsTheSensorsThatItsModuleIsGiven) {
    const u8 temp = make(kTempBlock, 3009);
    SConfigTemp& given = declaredModule(IOChannel(3009)).area.as<ImageTemp>()->channel[5];
    // The module's settings are changed past the block. While it is bound it shows them, here 52
    // and 2; with channel 0 it shows its own type 4 again.
    given.SensorClass = 52;
    given.Connection = 2;
    EXPECT_EQ(read<u8>(temp, SENSOR_TYPE_5), 52);
    EXPECT_EQ(read<u8>(temp, SENSOR_CONNECTION_5), 2);
    write(temp, CHANNEL, be16{0});
    EXPECT_EQ(read<u8>(temp, SENSOR_TYPE_5), 4);
}

TEST_F(Temp, AWarmStartDropsADamagedTransducerAndFreesItsGroup) {
    for (const auto& [type, channel] : {std::pair{&kTempBlock, 3009}, {&kTbhBlock, 3119}}) {
        const u8 slot = make(*type, channel);
        EXPECT_TRUE(FBPowerUp());
        // Flips one bit in the last byte of the static data, after a start that found the same
        // data good. The damaged block must leave its slot, and the second make() gets the channel
        // only if the group is free.
        reinterpret_cast<u8*>(&blockAt(slot).staticArea)[type->staticSize - 1] ^= 1;
        EXPECT_FALSE(FBPowerUp());
        EXPECT_FALSE(isOccupied(slot));
        make(*type, channel);
    }
}

// --- HART ----------------------------------------------------------------------------------------

struct Tbh : OnModules {
    using Octets = std::array<u8, 256>;

    Tbh() {
        device.set({.code = 3, .value = 21.5, .unit = 1001});
        // Loop channels end in 8 and whole groups in 9: 3118 is the loop that a TBH block with
        // channel 3119 serves.
        for (const unsigned loop : {3108, 3118, 3218})
            plant->setDevice(loop, device);
    }
    backplane::HartDevice device;
};

TEST_F(Tbh, ShowsItsDeviceAndServesInputBlocks) {
    const u8 tbh = start(kTbhBlock, 3119);
    const u8 variable = start(kAiBlock, 3111), loop = start(kAiBlock, 3118);
    const u8 all = start(kSmaiBlock, 3119);
    // Subindex 2 is the second of eight variable codes. Code 3 is the one the device gives 21.5
    // for, so it appears in HART_SV, on channel 3111 and in OUT_2 alike.
    EXPECT_EQ(write(tbh, HART_VAR_CODES8, u8{3}, 2), WRITE_DONE);
    plant->set(3118, 12, Unit::Milliampere);
    cycle(9, {variable, loop, all});
    EXPECT_EQ(plant->loop(3118)->codes, (HartCodes{255, 3, 255, 255, 255, 255, 255, 255}));
    for (const auto& [slot, name] : {std::pair{tbh, HART_SV}, {variable, OUT}, {all, OUT_2}})
        EXPECT_EQ(value(slot, name), std::pair(0x80, 21.5f)) << name.text;
    EXPECT_EQ(value(tbh, ANALOG_VALUE), std::pair(0x80, 12.0f));
    EXPECT_EQ(value(loop, OUT), std::pair(0x80, 12.0f));
    backplane::HartDevice without = device;
    without.set({.code = 3, .value = NAN, .unit = 1001});
    plant->setDevice(3118, without);
    cycle(9, {variable, all});
    for (const auto& [slot, name] : {std::pair{variable, OUT}, {all, OUT_2}})
        EXPECT_EQ(value(slot, name).first, BAD) << name.text;
    plant->setDevice(3118, device);
    EXPECT_EQ(read<befloat>(tbh, HART_URL), 100);
    EXPECT_EQ(read<HartIdentity>(tbh, HART_ACTL_DEV_INFO).manufacturer, device.manufacturer);
    EXPECT_EQ(read<HartBurstControl>(tbh, HART_BURST_CTRL_3).settings[0], 3);

    const std::uint16_t revision = read<be16>(tbh, ST_REV);
    // A changed upper range of the device counts as a change of static data, once.
    device.upperRange = 200;
    plant->setDevice(3118, device);
    cycle(4);
    EXPECT_EQ(read<be16>(tbh, ST_REV), revision + 1);

    write(tbh, HART_UNC_TMOUT, be16{2});
    write(tbh, HART_BAD_TMOUT, be16{5});
    // Each round lasts 20 * 200 ms = 4 s. The first mute round ends past the 2 s of HART_UNC_TMOUT
    // and before the 5 s of HART_BAD_TMOUT, giving 0x44; the second ends at 8 s, giving 0x0C. Once
    // the device answers, 0x80 is back.
    for (const auto& [mute, status] :
         {std::pair{false, 0x80}, {true, 0x44}, {true, 0x0C}, {false, 0x80}}) {
        plant->setFault(Fault::MuteDevice, 3118, mute);
        cycle(20);
        EXPECT_EQ(value(tbh, HART_SV).first, status);
    }
    setMode(tbh, OOS);
    EXPECT_EQ(value(tbh, HART_SV).first, BAD_OUT_OF_SERVICE);
}

TEST_F(Tbh, ACommandIsSentOnceAndAnsweredOrTimesOut) {
    const u8 tbh = start(kTbhBlock, 3109), other = start(kTbhBlock, 3119);
    cycle(3);
    const Octets frame{0x82, 1, 2, 3};
    EXPECT_EQ(write(tbh, HART_CMD, frame), WRITE_DONE);
    EXPECT_EQ(write(tbh, HART_CMD, frame), WRITE_BAD_INDEX);
    EXPECT_EQ(read<u8>(tbh, HART_COM_STAT), 1);
    // Fourteen cycles, each with a static change in the other TBH block, must not send the frame
    // again.
    for (u8 key = 1; key < 15; ++key, cycle(1))
        write(other, ALERT_KEY, key);
    EXPECT_EQ(plant->loop(3108)->commandFrames, 1u);
    EXPECT_EQ(read<Octets>(tbh, HART_RESP), (Octets{0x86, 1, 2, 3}));
    const auto indication = read<std::array<u8, 268>>(tbh, HART_IND);
    EXPECT_EQ(std::tuple(indication[1], indication[11], indication[12]), std::tuple(2, 1, 0x86));

    // Without an answer the command is still waiting after 49 cycles, 9.8 s, and given up after
    // 52, 10.4 s. The old answer is gone by then.
    plant->setFault(Fault::MuteDevice, 3108, true);
    EXPECT_EQ(write(tbh, HART_CMD, frame), WRITE_DONE);
    cycle(49);
    EXPECT_EQ(read<u8>(tbh, HART_COM_STAT), 1);
    cycle(3);
    EXPECT_EQ(read<u8>(tbh, HART_COM_STAT), 0);
    EXPECT_EQ(read<Octets>(tbh, HART_RESP)[0], 0);
}

TEST_F(Tbh, OutputBlocksDriveTheLoops) {
    const u8 tbh = start(kTbhBlock, 3219);
    write(tbh, SAFE_BEHAVIOR, u8{2});
    const u8 ao = make(kAoBlock, 3218);
    write(ao, XD_SCALE, Scale{20.0f, 4.0f, MILLIAMPERE, 2});
    write(ao, IO_OPTS, bits16{0x80});
    link(ao, CAS_IN);
    setMode(ao, AUTO);
    cycle(2, {ao});
    write(ao, SP, befloat{50.0f}, 2);
    cycle(4, {ao});
    EXPECT_EQ(current(3218), 12);
    EXPECT_EQ(plant->loop(3218)->safeBehaviour, 2);
    EXPECT_EQ(declaredModule(IOChannel(3218)).area.as<ImageHart>()->faultSelection, 0x02);
    plant->silence(3, 2, true);
    cycle(1, {ao});
    EXPECT_EQ(errors(ao), ERR_OUTPUT_FAILURE);
    plant->silence(3, 2, false);

    const u8 all = FBInstantiate(kSmaoBlock.ddItem).value();
    EXPECT_EQ(write(all, CHANNEL, be16{3219}), WRITE_BAD_INDEX) << "the AO block has a loop";
    setMode(ao, OOS);
    write(ao, CHANNEL, be16{0});
    EXPECT_EQ(write(all, CHANNEL, be16{3219}), WRITE_DONE);
    setMode(all, AUTO);
    link(all, IN_8);
    // In the first round the linked input puts 16 mA on loop 7. The link is then taken away, so
    // the 8 mA fed in the second round must not get out and the terminal stays at 16.
    for (const float milliampere : {16.0f, 8.0f}) {
        feed(all, IN_8, FloatStatus{GOOD, milliampere});
        executeAlone(all, 2);
        cycle(3);
        EXPECT_EQ(current(3278), 16);
        link(all, IN_8, false);
    }
}

TEST_F(Tbh, UsesOnlyTheLoopThatItIsBoundTo) {
    // 19999 binds the block to no loop by itself; STRATEGY then names one, and 3109 is refused
    // because the first block has it.
    const u8 first = start(kTbhBlock, 3109), tbh = make(kTbhBlock, 19999);
    EXPECT_EQ(write(tbh, STRATEGY, be16{3109}), WRITE_BAD_INDEX);
    // The code is kept in the block though it has no loop yet. Loop 3108 of the other block stays
    // at 255, and after STRATEGY names 3119 the code reaches loop 3118, so HART_PV shows 21.5.
    EXPECT_EQ(write(tbh, HART_VAR_CODES8, u8{3}, 1), WRITE_DONE);
    EXPECT_EQ(write(tbh, HART_CMD, Octets{2}), WRITE_BAD_INDEX);
    setMode(tbh, AUTO);
    cycle(6, {tbh});
    EXPECT_EQ(plant->loop(3108)->codes[0], 255);
    EXPECT_EQ(value(tbh, ANALOG_VALUE).first, BAD_OUT_OF_SERVICE);
    EXPECT_EQ(write(tbh, STRATEGY, be16{3119}), WRITE_DONE);
    cycle(6);
    EXPECT_EQ(value(tbh, HART_PV).second, 21.5f);

    // With the ladder's claim its code 7 counts: the block shows it and may not write another.
    ladderRecords.hart.channel[1].VarC[0] = 7;
    IOSSetModule(3, 1, IO_8HARTIN, IO_LADDER, &ladderRecords.hart);
    EXPECT_EQ(write(tbh, HART_VAR_CODES8, u8{3}, 1), WRITE_REFUSED);
    EXPECT_EQ(read<HartCodes>(tbh, HART_VAR_CODES8)[0], 7);
    // The ladder lets go, so that the slot can be declared as another type. That unbinds both
    // blocks, whichever parameter named the loop.
    IOSDelModule(3, 1, IO_LADDER);

    setMode(hc, OOS);
    EXPECT_EQ(declare({IO_8TEMP, IO_8DI, IO_8HARTOUT, IO_16PUL}, 3), WRITE_DONE);
    EXPECT_EQ(read<be16>(first, RRSGP), 0);
    EXPECT_EQ(read<be16>(tbh, STRATEGY), 0);
}

TEST_F(Tbh, WritesAndViews) {
    const u8 tbh = FBInstantiate(kTbhBlock.ddItem).value();
    EXPECT_EQ(write(tbh, HART_DIAG_MAP, u8{9}, 3), WRITE_BAD_INDEX);
    EXPECT_EQ(write(tbh, HART_DIAG_MAP, allOf<32, u8>(9)), WRITE_DONE);
    const auto map = read<std::array<u8, 32>>(tbh, HART_DIAG_MAP);
    EXPECT_EQ(std::pair(map[15], map[16]), (std::pair<u8, u8>(255, 9)));
    EXPECT_EQ(write(tbh, SAFE_BEHAVIOR, u8{0}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(write(tbh, FD_SIMULATE, allOf<9, u8>(2)), WRITE_DONE);
    EXPECT_EQ((read<std::array<u8, 9>>(tbh, FD_SIMULATE)),
              (std::array<u8, 9>{2, 2, 2, 2, 0, 0, 0, 0, 2}));
    EXPECT_EQ(view(kTbhBlock, 1), (std::vector{1,  5,  6,  10, 12, 22, 26, 27, 28, 29,
                                               30, 31, 32, 33, 34, 43, 44, 45, 46, 64}));
    EXPECT_EQ(view(kTbhBlock, 2), (std::vector{1, 10, 11, 14, 21, 38, 39, 40}));
    EXPECT_EQ(view(kTbhBlock, 3), (std::vector{1, 5, 6, 10, 12, 15, 43, 44, 45, 46, 63, 64}));
    EXPECT_EQ(view(kTbhBlock, 4),
              (std::vector{1,  3,  4,  10, 11, 20, 23, 24, 25, 35, 37, 41, 42, 47, 48,
                           49, 50, 51, 52, 53, 54, 59, 60, 61, 62, 65, 66, 67, 68}));
}

// --- pulses --------------------------------------------------------------------------------------

using Pul = OnModules;

TEST_F(Pul, ShowsARateAndATotal) {
    const u8 pul = make(kPulBlock, 3312);
    write(pul, PULSE_VAL, befloat{0.5f});
    write(pul, TIME_UNITS, u8{2});
    write(pul, OUT_ACCUM, befloat{999990.0f}, 2);
    setMode(pul, AUTO);
    cycle(2, {pul});
    // 20 pulses in 200 ms are 100 a second, times 0.5 is 50 a second or 3000 a minute. The total,
    // preset to 999990, shows 20 * 0.5 = 10 and not 1000000.
    plant->set(3312, 20, Unit::Pulses);
    cycle(1, {pul});
    EXPECT_EQ(value(pul, OUT), std::pair(0x80, 3000.0f));
    EXPECT_EQ(value(pul, OUT_ACCUM), std::pair(0x80, 10.0f));

    // With no pulses and a filter time equal to the cycle the rate falls by half, from 3000 to
    // 1500. An execution without elapsed time leaves it there, and so does a pulse value that is
    // no number.
    write(pul, PV_FTIME, befloat{0.2f});
    cycle(1, {pul});
    execute({pul}); // no time has passed
    EXPECT_EQ(value(pul, PV).second, 1500);
    write(pul, PULSE_VAL, befloat{NAN});
    cycle(1, {pul});
    EXPECT_EQ(value(pul, PV).second, 1500);

    plant->silence(3, 3, true);
    cycle(1, {pul});
    EXPECT_EQ(value(pul, OUT).first, BAD_DEVICE_FAILURE);
    EXPECT_EQ(errors(pul), ERR_INPUT_FAILURE);

    reinterpret_cast<FloatSimulation&>(*kPulBlock.find(10)->place(blockAt(pul), 10)) = {
        {GOOD, 600000.0f}, {}, SIMULATION_ENABLED};
    cycle(1, {pul});
    EXPECT_EQ(value(pul, OUT_ACCUM), std::pair(0x56, 500009.0f));
    setMode(pul, MAN);
    cycle(1, {pul});
    EXPECT_EQ(value(pul, OUT_ACCUM), std::pair(0x83, 500009.0f));
}

TEST_F(Pul, CountsAndTimesEachPulseOnce) {
    const u8 pul = make(kPulBlock, 3312);
    write(pul, PULSE_VAL, befloat{1.0f});
    write(pul, PV_FTIME, befloat{10.0f}); // it begins at the first rate
    setMode(pul, AUTO);
    const auto flow = [&](int cycles) { // 50 pulses a second
        for (; cycles > 0; --cycles) {
            plant->set(3312, 10, Unit::Pulses);
            cycle(1, {pul});
        }
    };
    const auto shows = [&](float total) {
        EXPECT_EQ(value(pul, OUT).second, 50);
        EXPECT_EQ(value(pul, OUT_ACCUM).second, total);
    };
    flow(5);
    const float total = value(pul, OUT_ACCUM).second;
    execute({pul}, 3); // without a new scan
    shows(total);

    plant->silence(3, 3, true);
    flow(15);
    shows(total);
    plant->silence(3, 3, false);
    // The first scan after the silence brings all that the module counted meanwhile: 16 cycles of
    // 10 pulses.
    flow(1);
    shows(total + 160);

    setMode(hc, OOS);
    flow(15);
    shows(total + 160);
    setMode(hc, AUTO);
    // 15 cycles out of service and 2 in service are 170 more, so 160 becomes 330.
    flow(2);
    shows(total + 330);

    setMode(hc, OOS); // the ladder goes on scanning
    // The ladder's scans read 3 * 60000 pulses while the blocks are out. Each step fits into 16
    // bits and the sum does not. With the 10 of the last cycle, 330 + 180010 = 180340.
    for (int i = 0; i < 3; ++i) {
        plant->set(3312, 60000, Unit::Pulses);
        RTOS_Sleep(200);
        IOSMIOScanIn();
    }
    setMode(hc, AUTO);
    flow(1);
    EXPECT_EQ(value(pul, OUT_ACCUM), std::pair(0x80, total + 180340));
}

// A schedule begins somewhere between two scans, and an execution may be late.
TEST_F(Pul, ARateIsNotThatOfAMoment) {
    const u8 pul = make(kPulBlock, 3312);
    write(pul, PULSE_VAL, befloat{1.0f});
    setMode(pul, AUTO);
    const auto scanAfter = [&](std::uint32_t ms, int pulses) {
        plant->set(3312, pulses, Unit::Pulses);
        RTOS_Sleep(ms);
        execute({hc, pul});
        return value(pul, OUT).second;
    };
    scanAfter(200, 4);
    ASSERT_EQ(scanAfter(200, 4), 20);
    EXPECT_EQ(scanAfter(395, 8), static_cast<float>(8 / 0.395));
    // One pulse in 5 ms would be 200 a second. The interval is too short and is carried over: with
    // the next 195 ms it makes 4 pulses in 200 ms, 20 again.
    EXPECT_EQ(scanAfter(5, 1), static_cast<float>(8 / 0.395)) << "it stays";
    EXPECT_EQ(scanAfter(195, 3), 20);

    IOSForgetModules();
    RTOS_Sleep(1000); // in which the partner has run
    // After the modules were forgotten there is no earlier count to compare with. Scans 3 ms apart
    // are again too short, and only with 197 ms more do the 1 and the 3 pulses give about 4 in 200
    // ms, hence the wider tolerance.
    for (const int pulses : {0, 0, 1})
        EXPECT_EQ(scanAfter(3, pulses), 20) << "it stays";
    EXPECT_NEAR(scanAfter(197, 3), 20, 0.5);

    shellSide.shortestPeriodOf = [](u8) { return std::uint32_t{50 * 32}; };
    for (const int pulses : {2, 4, 1})
        EXPECT_EQ(scanAfter(50, pulses), static_cast<float>(20 * pulses));
}

// --- multiple blocks -----------------------------------------------------------------------------

using Multiple = OnModules;

TEST_F(Multiple, InputsReadAGroup) {
    const u8 analog = start(kSmaiBlock, 2009), discrete = make(kSmdiBlock, 2219);
    EXPECT_EQ(write(discrete, CHANNEL, be16{2213}), WRITE_BAD_INDEX);
    EXPECT_EQ(write(discrete, CHANNEL, be16{2009}), WRITE_BAD_INDEX);
    setMode(discrete, AUTO);
    // Outputs count from 1 and points from 0: 2007 is OUT_8 and 2216 is OUT_D7. The 12 mA arrive
    // as 50, the middle of 4 to 20 mA.
    plant->set(2007, 12, Unit::Milliampere);
    plant->set(2216, 1, Unit::Bit);
    cycle(2, {analog, discrete});
    EXPECT_NEAR(value(analog, OUT_8).second, 50, 0.05);
    EXPECT_EQ(read<DiscreteStatus>(discrete, OUT_D7).value, 1);
    EXPECT_EQ(write(analog, OUT_1, FloatStatus{GOOD, 1.0f}), WRITE_WRONG_MODE);

    plant->silence(2, 2, true);
    setMode(analog, MAN);
    cycle(1, {analog, discrete});
    EXPECT_EQ(read<DiscreteStatus>(discrete, OUT_D1).status, BAD_DEVICE_FAILURE);
    EXPECT_EQ(errors(discrete), ERR_INPUT_FAILURE);
    EXPECT_EQ(value(analog, OUT_8).first, 0x83);
}

TEST_F(Multiple, EachOutputHasItsOwnFaultState) {
    const u8 single = make(kAoBlock, 2103), smao = FBInstantiate(kSmaoBlock.ddItem).value();
    EXPECT_EQ(write(smao, CHANNEL, be16{2109}), WRITE_BAD_INDEX) << "an AO block has a point";
    write(single, CHANNEL, be16{0});
    link(smao, IN_1);
    EXPECT_EQ(write(smao, CHANNEL, be16{2109}), WRITE_DONE);
    link(smao, IN_2);
    write(smao, MO_OPTS, bits16{0x0202});
    write(smao, FSAFE_TIME, befloat{2.0f});
    write(smao, FSAFE_VAL2, befloat{25.0f});
    setMode(smao, AUTO);
    const auto feedAll = [&](u8 status, int times) {
        // With a status other than GOOD the value is 99, which would show as 20 mA if it got
        // through.
        for (const ParameterName input : {IN_1, IN_2, IN_3})
            feed(smao, input, FloatStatus{status, status == GOOD ? 50.0f : 99.0f});
        executeAlone(smao, times);
        cycle(1);
        return std::array{std::round(current(2100)), std::round(current(2101)),
                          std::round(current(2102))};
    };
    EXPECT_EQ(feedAll(GOOD, 2), (std::array{12.0, 12.0, 0.0})) << "the third is not linked";
    // Two executions are within the fault-state time and both outputs hold 12 mA. With the third,
    // output 1 still holds, while output 2 goes to its 25 percent, 4 + 4 = 8 mA.
    EXPECT_EQ(feedAll(INITIATE_FAULT_STATE, 2), (std::array{12.0, 12.0, 0.0}));
    EXPECT_EQ(feedAll(INITIATE_FAULT_STATE, 1), (std::array{12.0, 8.0, 0.0}));
    EXPECT_EQ(read<u8>(smao, FSTATE_STATUS), 0xFF);
    EXPECT_EQ(feedAll(GOOD, 1), (std::array{12.0, 12.0, 0.0}));
    // GOOD on the three fed inputs clears bits 0 to 2 of 0xFF, which leaves 0xF8.
    EXPECT_EQ(read<u8>(smao, FSTATE_STATUS), 0xF8);
    EXPECT_TRUE(FBPowerUp());
    EXPECT_NEAR(current(2101), 8, 0.01) << "its value at a restart";
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(feedAll(INITIATE_FAULT_STATE, 1), (std::array{12.0, 8.0, 0.0})) << "it waits";
}

TEST_F(Multiple, DiscreteOutputsFollowTheResourcesFaultState) {
    const u8 smdo = make(kSmdoBlock, 2319);
    write(smdo, MO_OPTS, bits16{0x0080});
    write(smdo, FSAFE_VAL_D8, u8{1});
    setMode(smdo, AUTO);
    link(smdo, IN_D8);
    feed(smdo, IN_D8, DiscreteStatus{GOOD, 0});
    // The input is good and 0 throughout, so the 1 at state 2 can only be FSAFE_VAL_D8, and it
    // goes away with the state.
    for (const u8 faultState : {1, 2, 1}) {
        sRsPrmUsed.faultState = faultState;
        executeAlone(smdo, 2);
        cycle(1);
        EXPECT_EQ(plant->get(2317, Unit::Bit), faultState - 1);
    }
}

/// It puts nothing out, and its group may have got others: at a restart, or from the block before.
TEST_F(Multiple, ATakeOverLeavesTheOutputsOfABlockOutOfServiceAsTheyAre) {
    make(kTbhBlock, 3219);
    const u8 lamps = start(kSmdoBlock, 2319), valves = start(kSmaoBlock, 2109);
    feed(lamps, IN_D1, DiscreteStatus{GOOD, 1});
    feed(valves, IN_1, FloatStatus{GOOD, 50});
    cycle(2, {lamps, valves});
    for (const u8 slot : {lamps, valves}) {
        setMode(slot, OOS);
        write(slot, MO_OPTS, bits16{0x0100});
    }
    // The cycle comes first, so that the scan has run before the outputs are read; whatever
    // differs afterwards is the work of putBackOutputs.
    const auto expectSteady = [&](std::initializer_list<std::uint16_t> groups) {
        const auto outputs = [&] {
            std::vector<std::array<u8, 32>> all;
            for (const std::uint16_t group : groups)
                EXPECT_EQ(HcRdConfig(group, HC_OUTPUT, all.emplace_back()), HC_DONE);
            return all;
        };
        cycle(1, {lamps, valves});
        const auto before = outputs();
        putBackOutputs();
        EXPECT_EQ(outputs(), before);
    };
    EXPECT_TRUE(FBPowerUp());
    expectSteady({2319, 2109});

    // Outputs are now set in two other groups before the blocks out of service name those, so a
    // block that put out its own values would change them.
    WrDo({GOOD, 1}, 2302);
    WrAo({GOOD, 12}, 3278);
    write(lamps, CHANNEL, be16{2309});
    write(valves, CHANNEL, be16{3219});
    expectSteady({2309, 3219});
    for (const std::uint16_t valve : {2100, 2101, 2102, 2103})
        WrAo({GOOD, static_cast<float>(valve - 2090)}, valve);
    write(valves, CHANNEL, be16{2109});
    expectSteady({2109});
}

/// The partner would have to get all that changes again.
TEST_F(OnModules, ATakeOverLeavesPointsAloneThatAreAsTheBlocksNameThem) {
    make(kTempBlock, 3009);
    for (const std::uint16_t loop : {3119, 3209, 3219})
        make(kTbhBlock, loop);
    make(kSmaiBlock, 3009);
    for (const std::uint16_t channel : {3002, 3110, 2001})
        make(kAiBlock, channel);
    link(make(kAoBlock, 3208), CAS_IN);
    make(kAoBlock, 3218); // not linked
    make(kPulBlock, 3305);
    make(kDiBlock, 2203);
    make(kSmdiBlock, 2219);
    link(make(kSmdoBlock, 2319), IN_D3);
    make(kStepBlock, 2304);

    const auto areaOf = [](std::uint16_t channel) {
        return declaredModule(IOChannel(channel)).area.as<ImageHart>();
    };
    const auto image = uImageIO;
    const ImageHart &inputs = *areaOf(3100), &outputs = *areaOf(3200);
    const ImageHart inputsBefore = inputs, outputsBefore = outputs;
    const ModuleArea points = IOSgetMIOArea(MioArea::Active);
    rebindBlocks();
    EXPECT_EQ(std::memcmp(&image, &uImageIO, sizeof image), 0);
    EXPECT_EQ(std::memcmp(&inputs, &inputsBefore, sizeof inputs), 0);
    EXPECT_EQ(std::memcmp(&outputs, &outputsBefore, sizeof outputs), 0);
    EXPECT_EQ(std::memcmp(&points, &IOSgetMIOArea(MioArea::Active), sizeof points), 0);
}

/// Those have come from the partner, and the image has not.
TEST_F(OnModules, BeforeAStandbyActsItsImageGetsTheOutputsOfItsBlocks) {
    const u8 valve = FBInstantiate(kAoBlock.ddItem).value();
    write(valve, XD_SCALE, Scale{20.0f, 4.0f, MILLIAMPERE, 2});
    write(valve, CHANNEL, be16{2100});
    link(valve, CAS_IN);
    const u8 pump = make(kDoBlock, 2300), gate = make(kStepBlock, 2302);
    const u8 lamps = start(kSmdoBlock, 2319);
    feed(lamps, IN_D3, DiscreteStatus{GOOD, 1});
    for (const u8 slot : {valve, pump, gate})
        setMode(slot, MAN);
    write(gate, OUT_D, u8{2}, 2); // a pulse of before
    cycle(2, {valve, pump, gate, lamps});
    // Written after the last cycle, these values are in the parameters but not yet in the image.
    write(valve, OUT, befloat{12}, 2);
    write(pump, OUT_D, u8{1}, 2);

    auto& points = *declaredModule(IOChannel(2300)).area.as<std::array<ImageDO, 2>>();
    // The image gets wrong bits: 0x08 is point 3 and 0xFF the whole second group. Afterwards only
    // the pump's point 0 and the third lamp's bit 2 may be on, 0x01 and 0x04.
    points[0].outputs = 0x08;
    points[1].outputs = 0xFF;
    ucStopScanningIO = 1; // as it was when the image came last
    putBackOutputs();
    EXPECT_EQ(points[0].outputs, 0x01);
    EXPECT_EQ(points[1].outputs, 0x04);
    const auto& signals = *declaredModule(IOChannel(2100)).area.as<Image4AO>();
    EXPECT_EQ(signals.outputs[0], 3276);
}

/// The pump, the valve and the first lamp have a value for it, the second lamp has none.
TEST_F(OnModules, AnOutputWithARestartValueTakesNothingFromBeforeTheRestart) {
    const u8 contact = make(kDiBlock, 2200), level = make(kAiBlock, 2000);
    const u8 pump = make(kDoBlock, 2300), valve = make(kAoBlock, 2100);
    const u8 lamps = make(kSmdoBlock, 2319);
    for (const u8 slot : {pump, valve})
        write(slot, IO_OPTS, bits16{0x0080});
    write(lamps, MO_OPTS, bits16{0x0100});
    std::uint16_t links = FIRST_LINK_INDEX;
    const auto follow = [&](u8 slot, ParameterName input, u8 source, ParameterName output) {
        const auto indexOf = [](u8 of, ParameterName name) {
            return FbsGetIdxFromPosAndRelIdx(of, blockAt(of).type.indexOf(name));
        };
        const LinkObject object{.localIndex = indexOf(source, output),
                                .remoteIndex = indexOf(slot, input),
                                .service = LinkService::Local};
        EXPECT_TRUE(FBWriteLinkObject(links++, SUB_WHOLE, memoryOf(object)));
    };
    follow(pump, CAS_IN_D, contact, OUT_D);
    follow(valve, CAS_IN, level, OUT);
    follow(lamps, IN_D1, contact, OUT_D);
    follow(lamps, IN_D2, contact, OUT_D);
    for (const u8 slot : {contact, level})
        setMode(slot, MAN);
    for (const u8 slot : {pump, valve})
        setMode(slot, CAS | AUTO);
    setMode(lamps, AUTO);
    execute({contact, level});
    write(contact, OUT_D, u8{1}, 2);
    write(level, OUT, befloat{60}, 2);

    using Outputs = std::array<int, 4>;
    const auto after = [&](std::initializer_list<u8> slots, int times = 1) {
        execute(slots, times);
        return Outputs{
            read<DiscreteStatus>(pump, OUT_D).value, static_cast<int>(value(valve, OUT).second),
            read<DiscreteStatus>(lamps, IN_D1).value, read<DiscreteStatus>(lamps, IN_D2).value};
    };
    const Outputs running{1, 60, 1, 1};
    for (const u8 fast : {0, 1}) {
        SCOPED_TRACE(fast);
        ucFastSchedule = fast;
        EXPECT_EQ(after({contact, level, pump, valve, lamps}, 3), running);
        EXPECT_TRUE(FBPowerUp());
        // Sources first: their consumers have fresh values in the very first pass.
        EXPECT_EQ(after({contact, level, pump, valve, lamps}), running) << "behind their sources";
        EXPECT_TRUE(FBPowerUp());
        // Consumers first: in the first pass the sources have not run since the restart, so the
        // three with a restart value show 0, and only the second lamp has the 1 of before. The
        // next pass has it all.
        EXPECT_EQ(after({pump, valve, lamps, contact, level}), (Outputs{0, 0, 0, 1}));
        EXPECT_EQ(after({pump, valve, lamps, contact, level}), running);
        EXPECT_TRUE(FBPowerUp()); // and the partner's copies come
        for (const u8 slot : {contact, level, pump, valve, lamps}) {
            const auto [s, d] = areasOf(slot);
            // Each block's own areas stand in for the partner's copy. After takeCopy the values
            // count even ahead of their sources, unlike after the plain restart.
            const std::vector<u8> copies[] = {{s.begin(), s.end()}, {d.begin(), d.end()}};
            EXPECT_TRUE(takeCopy({slot, sBlockInfoStatic[slot].type, copies[0], copies[1]}));
        }
        EXPECT_EQ(after({pump, valve, lamps, contact, level}), running) << "at a take-over";
    }
    ucFastSchedule = 0;
}

/// The partner had an output there, whose mark came before that of the group.
TEST_F(OnModules, ATakeOverGivesAGroupOfOutputsAllItsPoints) {
    const u8 single = make(kDoBlock, 2313);
    // The image is kept from when the single output at 2313 had its mark, and put back over that
    // of the group. The group block must then claim the first, the formerly marked and a later
    // point, as the refusals show.
    const auto image = uImageIO;
    write(single, CHANNEL, be16{0});
    make(kSmdoBlock, 2319);
    uImageIO = image;
    rebindBlocks();
    for (const std::uint16_t channel : {2310, 2313, 2317})
        EXPECT_EQ(write(single, CHANNEL, be16{channel}), WRITE_BAD_INDEX) << channel;
}

} // namespace
