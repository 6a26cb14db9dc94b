// Downloads of analog, HART, temperature and pulse modules.

#include "Downloads.h"
#include <rackio/Downloads.h>
#include <rackio/Temperature.h>

#include <OwnRack.h>
#include <numeric>

namespace {

using backplane::ModuleType;
using backplane::Unit;

// The rack is a member, so it exists before the constructor's body runs and can be rebuilt there
// as the chosen kind.
template <backplane::Kind Kind>
struct RackOfKind {
    RackOfKind() { rack->rebuild(Kind); }
    OwnRack rack;
};

// RackOfKind stands first because bases are constructed in the order in which they are listed: the
// rack has its kind before DownloadTest is set up, and it is destroyed after DownloadTest. A case
// begins with cold module areas and an open session of project A, and calls session again where it
// needs another download.
template <backplane::Kind Kind>
struct RackDownloadTest : RackOfKind<Kind>, DownloadTest {
    RackDownloadTest() {
        IOSInitPointerMioAreas(StartKind::Cold);
        session("A");
    }
    /// The answer to the first block that is refused, else to the last.
    static HostResult stream(LadderCommandCode code, const Bytes& bytes) {
        // With empty bytes the loop does not run, so the answer is LADDER_DONE although nothing
        // was sent. Cases that want to send an empty message call result themselves.
        HostResult answer = LADDER_DONE;
        // The block number has eight bits. Bytes that fill 256 blocks or more would make it start
        // again at 0, and the loop would not end by itself.
        for (std::uint8_t n = 0; answer == LADDER_DONE && n * formats::STREAM_BLOCK < bytes.size();
             ++n)
            answer = result(code, part(bytes, n), n);
        return answer;
    }
    static Bytes part(const Bytes& bytes, std::size_t number) {
        // subspan needs an offset within the bytes, so the number must be that of a block that
        // exists. The last block may be shorter than the others.
        const auto rest = std::span(bytes).subspan(number * formats::STREAM_BLOCK);
        return {rest.begin(), rest.begin() + std::min(rest.size(), formats::STREAM_BLOCK)};
    }
    // Stores codes[i] as parameter i, which is how a program text refers to a module by a small
    // index. An ASSERT that fails here leaves this helper but not the test that called it.
    static void run(std::string_view text, std::vector<std::uint32_t> codes) {
        std::vector<std::uint16_t> indexes(codes.size());
        std::iota(indexes.begin(), indexes.end(), 0);
        ASSERT_EQ(program(255, text), LADDER_DONE);
        parameters(255, indexes, codes);
        ASSERT_EQ(commit(), LADDER_DONE);
        pLadder->ChooseMode(RunMode::Run);
        RTOS_Sleep(2000);
    }
};
using ModulesTest = RackDownloadTest<backplane::Kind::Standard>;
using RemoteModulesTest = RackDownloadTest<backplane::Kind::Remote>;

// Four slots make a rack: thousands give the rack, hundreds the slot. Place 5 becomes 1 * 1000 + 1
// * 100 = 1100, and place 64 becomes 16000, which is rack 16.
std::uint16_t codeOf(int number) {
    return static_cast<std::uint16_t>(number / 4 * 1000 + number % 4 * 100);
}

/// Modules of 4 to 20 mA at these places; a channel's range ends at 100 + the number of its place.
Bytes analogModules(const std::vector<int>& inputs, const std::vector<int>& outputs) {
    // Codes and records are collected apart because both lists of codes precede the first record.
    // For one input at place 5 and no outputs the head is the count 1, the code 1100 and the count
    // 0; one input record follows.
    Bytes head, records;
    auto add = [&](const std::vector<int>& places, auto record) {
        head.push_back(static_cast<std::uint8_t>(places.size()));
        for (const int place : places) {
            head = head + wire(le16(codeOf(place)));
            // The end of the range marks the record: place 5 gets 0 to 105. A test can thus tell
            // from a stored scale which place the record was sent for, wherever it lies in the
            // table.
            std::ranges::fill(record.scale, formats::Scale{0.0f, 100.0f + place});
            records = records + wire(record);
        }
    };
    add(inputs, formats::AnalogIn{});
    add(outputs, formats::AnalogOut{});
    return head + records;
}

std::vector<int> places(int first, int count) {
    std::vector<int> numbers(count);
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

// Module i carries 1000 + i in its channels, so the fifth is known by 1004. The limits are 100 and
// low; a low above 100 puts them in the wrong order.
Bytes pulseModules(std::uint8_t count, std::uint32_t low = 10) {
    Bytes bytes{count};
    for (std::uint8_t i = 0; i < count; ++i) {
        formats::Pulse module{codeOf(i)};
        for (auto& channel : module.channel)
            channel = {100, low, 1000u + i};
        bytes = bytes + wire(module);
    }
    return bytes;
}

// Places begin at 3, so the first code is 300 and the second 1000. Inputs and outputs made here
// start at the same place, and a module made here takes over the code 300 from an earlier one.
template <typename Record>
Bytes hartModules(std::uint8_t count) {
    Bytes bytes{count};
    for (std::uint8_t i = 0; i < count; ++i)
        bytes = bytes + wire(Record{codeOf(3 + i)});
    return bytes;
}

// The outputs' places begin where the inputs' end, so no slot is claimed twice. The pairs go from
// large to small and back, which shows that a new family replaces the old one whole: after 30
// inputs comes 1, and the other 29 entries must read 0.
TEST_F(ModulesTest, AStreamMayBeCutAnywhere) {
    for (const auto& [inputs, outputs] : {std::pair{13, 15}, {30, 23}, {1, 0}, {0, 40}}) {
        session("A");
        ASSERT_EQ(stream(COMMAND_ANALOG_MODULES,
                         analogModules(places(0, inputs), places(inputs, outputs))),
                  LADDER_DONE);
        ASSERT_EQ(commit(), LADDER_DONE);
        // The loop runs over 40 entries of each table, past the modules that were sent. With 30
        // inputs, output 0 lies at place 30 and its range ends at 130.
        for (int i = 0; i < 40; ++i) {
            EXPECT_EQ(nvol1131.sAnalogIn[i].scale[7].E100, i < inputs ? 100 + i : 0);
            EXPECT_EQ(nvol1131.sAnalogOut[i].scale[3].E100, i < outputs ? 100 + inputs + i : 0);
        }
    }
    session("A");
    // The remaining 22 bytes are less than one record of sixteen channels, so the cut falls inside
    // the last module and the receiver has to join the two parts.
    EXPECT_EQ(part(pulseModules(5), 1).size(), 22);
    EXPECT_EQ(stream(COMMAND_PULSE_MODULES, pulseModules(5)), LADDER_DONE);
    commit();
    EXPECT_EQ(findModule(nvol1131.sDataPulse, 1000)->channel[15].P, 1004);
    // The pulse modules take places 0 to 4, which belonged to the first five of the 40 analog
    // outputs. The 35 that remain close up to entries 0 to 34.
    EXPECT_TRUE(isPresent(nvol1131.sAnalogOut[34]) && !isPresent(nvol1131.sAnalogOut[35]))
        << "the others stay but for those five slots";
}

TEST_F(ModulesTest, AFamilyCountsOnlyWhenItIsWholeAndSound) {
    // Each case breaks one rule. stream stops at the first refusal, so it does not matter here
    // whether a family is refused at its first block or at its end.
    const struct {
        const char* what;
        LadderCommandCode code;
        Bytes data;
    } cases[] = {
        {"41 modules", COMMAND_ANALOG_MODULES, analogModules(places(0, 41), {})},
        {"rack 16", COMMAND_ANALOG_MODULES, analogModules({64}, {})},
        {"range without a span", COMMAND_REMOTE_ANALOG_IN, Bytes{1} + wire(formats::RemoteIn{})},
        {"limits the wrong way round", COMMAND_PULSE_MODULES, pulseModules(1, 101)},
        {"no sensor", COMMAND_TEMPERATURE_MODULES, Bytes{1} + wire(formats::Temperature{})},
        {"ends early", COMMAND_PULSE_MODULES, Bytes{2} + wire(formats::Pulse{})},
    };
    for (const auto& c : cases) {
        session("A");
        EXPECT_EQ(stream(c.code, c.data), LADDER_FAILED) << c.what;
        // After a refusal the first entry of each staged table must be empty: sound modules that
        // came before the bad one may not stay behind.
        pLadder->staged.forEachModuleTable(
            [&](auto&, auto& table, IOType) { EXPECT_FALSE(isPresent(table[0])) << c.what; });
    }

    // Thirty modules are enough for at least three blocks, which part needs for block number 2.
    const Bytes three = analogModules(places(0, 30), {});
    session("A");
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, part(three, 0), 0), LADDER_DONE);
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, part(three, 0), 0), LADDER_FAILED) << "repeated";
    EXPECT_EQ(commit(), LADDER_FAILED) << "not all have come";
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, part(three, 2), 2), LADDER_FAILED)
        << "one is left out";
    // The refusals above do not spoil the session: the family may be sent again from block 0. Once
    // it is complete, a second one of the same kind is refused until the reset command has dropped
    // the first.
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, three), LADDER_DONE);
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, analogModules({5}, {})), LADDER_FAILED) << "twice";
    EXPECT_EQ(result(COMMAND_RESET_MODULES, {0}), LADDER_DONE);
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, analogModules({5}, {})), LADDER_DONE);
    EXPECT_EQ(commit(), LADDER_DONE);
    // Place 5 is now the first entry, so the reset has removed the thirty staged modules and not
    // merely allowed more to be added.
    EXPECT_EQ(nvol1131.sAnalogIn[0].code, 1100);
    EXPECT_FALSE(isPresent(nvol1131.sAnalogIn[1]));
}

TEST_F(ModulesTest, SayingThatThereAreNoRemoteModulesLeavesTheLocalOnes) {
    stream(COMMAND_ANALOG_MODULES, analogModules({0, 1}, {2}));
    // The empty messages go through result, because stream would send nothing for them.
    for (const auto code : {COMMAND_REMOTE_ANALOG_IN, COMMAND_REMOTE_ANALOG_OUT})
        EXPECT_EQ(result(code, {}), LADDER_DONE);
    ASSERT_EQ(commit(), LADDER_DONE);
    EXPECT_EQ(nvol1131.sVar1131.ucNumberOfAnalogInModules, 2);
    EXPECT_EQ(nvol1131.sVar1131.ucNumberOfAnalogOutModules, 1);
}

TEST_F(ModulesTest, AnOutputKeepsItsSignalThroughADownloadThatMovesItsRecord) {
    rack->plug(0, 0, ModuleType::AI8);
    for (const unsigned slot : {1, 2})
        rack->plug(0, slot, ModuleType::AO4);
    rack->set(0, 12, Unit::Milliampere);
    stream(COMMAND_ANALOG_MODULES, analogModules({0}, {2}));
    // Place 2 has the range 0 to 102, so 51 is its middle and gives 4 + 16 / 2 = 12 mA. The output
    // does not depend on the input, which reads 50 in its own range of 0 to 100.
    result(COMMAND_FLOAT_VALUES, wire(le16(1), le16(1), lefloat(51)));
    const auto runProgram = [] {
        run("LDFF 0; STM 10240; _MAI 10240,10241,0,1,2,3,4,5,6,7,0;"
            "_MAO 10240,10242,0,0,0,0,1,0,0,0,1; _END",
            {0, 200});
    };
    runProgram();
    EXPECT_NEAR(nvol1131.FD[0], 50, 0.1);
    EXPECT_NEAR(*rack->get(200, Unit::Milliampere), 12, 0.02);

    // Collects the distinct values written to rack 0, slot 2 while the action runs. How often and
    // in which order they come is left out, so a single deviating value is enough to change the
    // set.
    const auto writtenDuring = [&](auto action) {
        const std::uint64_t before = rack->writes();
        action();
        std::set<int> values;
        for (const auto& write : rack->writesSince(before))
            if (write.rack == 0 && write.slot == 2)
                values.insert(write.value);
        return values;
    };
    const std::set<int> steady = writtenDuring([] { RTOS_Sleep(200); });
    // Without this check two empty sets would compare equal below, and the test would pass with no
    // writes at all.
    EXPECT_FALSE(steady.empty());
    session("A");
    // The added module at place 1 comes first, so the record of place 2 moves from entry 0 to
    // entry 1. Its range is unchanged, and its slot must see no value but the steady ones during
    // the commit and the restart of the program.
    stream(COMMAND_ANALOG_MODULES, analogModules({0}, {1, 2}));
    EXPECT_EQ(writtenDuring(runProgram), steady);
    EXPECT_NEAR(*rack->get(200, Unit::Milliampere), 12, 0.02);
}

TEST_F(ModulesTest, AnotherProjectsOutputsBeginWithTheirSafeValues) {
    rack->plug(0, 2, ModuleType::AO4);
    stream(COMMAND_ANALOG_MODULES, analogModules({}, {2}));
    result(COMMAND_FLOAT_VALUES, wire(le16(1), le16(0), lefloat(51)));
    program(255, "_MAO 10240,10242,0,0,0,0,1,0,0,0,1; _END");
    parameters(255, {1}, {200});
    // ChooseMode is not called here: the commit alone must bring the output to 12 mA, the middle
    // of 0 to 102.
    EXPECT_EQ(commit(), LADDER_DONE);
    EXPECT_NEAR(*rack->get(200, Unit::Milliampere), 12, 0.02) << "the program is stopped";
}

TEST_F(ModulesTest, WhatASessionLeavesOutGoesOn) {
    rack->plug(0, 0, ModuleType::AI8);
    rack->plug(0, 2, ModuleType::AO4);
    stream(COMMAND_ANALOG_MODULES, analogModules({0}, {2}));
    formats::HartOut output{{300}};
    EXPECT_EQ(result(COMMAND_HART_OUT, Bytes{1} + wire(output)), LADDER_DONE);
    constexpr const char* COPY = "LDFF 0; STM 10240; _MAI 10240,10241,0,1,2,3,4,5,6,7,0;"
                                 "MOVFF 0,0; _MAO 10240,10242,1,1,1,1,0,0,0,0,1; _END";
    run(COPY, {0, 200});
    const auto follows = [&](double milliamperes) {
        rack->set(0, milliamperes, Unit::Milliampere);
        RTOS_Sleep(500);
        // The input's range ends at 100 and the output's at 102. At 16 mA the input reads 75, and
        // 4 + 16 * 75 / 102 is about 15.76 mA, which the tolerance of 0.3 still covers.
        EXPECT_NEAR(*rack->get(200, Unit::Milliampere), milliamperes, 0.3); // their scales differ
    };
    follows(12);
    for (const char* project : {"A", "B"}) {
        session(project);
        run(COPY, {0, 200});
        follows(8);
        follows(16);
        EXPECT_EQ(nvol1131.sVar1131.ucNumberOfAnalogOutModules, 1);
        // The parameters of COPY name 0 and 200 but not 300. The HART output at 300 outlasts the
        // session of the same project and is gone after that of B, which also leaves its slot
        // without a holder.
        EXPECT_EQ(nvol1131.sVar1131.ucNumberOfAnalogOutHart, *project == 'A');
        EXPECT_EQ(chkRackSlot(0, 3, IO_BLOCKS).holder,
                  *project == 'A' ? SlotHolder::OtherClient : SlotHolder::Nobody);
    }
    EXPECT_EQ(result(COMMAND_HART_OUT, Bytes{1} + wire(output)), LADDER_DONE);
    commit();

    // Of 16 HART modules in all, those that are replaced later do not count.
    for (const bool before : {true, false}) {
        // The second round sends ten outputs while ten inputs of the first are still in force.
        // Counted together they would be 20; with the one input that follows they are 11.
        session("B");
        EXPECT_EQ(result(COMMAND_HART_OUT, hartModules<formats::HartOut>(before ? 1 : 10)),
                  LADDER_DONE);
        EXPECT_EQ(result(COMMAND_HART_IN, hartModules<formats::HartIn>(before ? 10 : 1)),
                  LADDER_DONE);
        commit();
    }

    // The slots of two have other modules now; the third family is emptied by its command.
    session("B", {30, 31});
    // The pulse module takes place 0 from the analog input. The output at 200 stays, although the
    // new program no longer uses it, because the project is the same.
    stream(COMMAND_PULSE_MODULES, pulseModules(1));
    run("_END", {});
    EXPECT_FALSE(findModule(nvol1131.sAnalogOutHart, 300));
    EXPECT_FALSE(isPresent(nvol1131.sAnalogIn[0]));
    EXPECT_TRUE(isPresent(nvol1131.sAnalogOut[0]));
    session("B");
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, {}), LADDER_DONE);
    // A count of 0 is refused, yet it empties the family and does not stop the commit.
    EXPECT_EQ(result(COMMAND_PULSE_MODULES, {0}), LADDER_FAILED) << "and yet there are none then";
    EXPECT_EQ(commit(), LADDER_DONE);
    EXPECT_FALSE(isPresent(nvol1131.sAnalogOut[0]) || isPresent(nvol1131.sDataPulse[0]));
}

TEST_F(ModulesTest, ModulesThatComeAloneNeedNoCommit) {
    rack->plug(0, 0, ModuleType::AI8);
    rack->set(0, 12, Unit::Milliampere);
    stream(COMMAND_ANALOG_MODULES, analogModules({0}, {}));
    run("LDFF 0; STM 10240; _MAI 10240,10241,0,1,2,3,4,5,6,7,0; _END", {0});
    EXPECT_NEAR(nvol1131.FD[0], 50, 0.1);

    const Bytes two = analogModules(places(0, 15), {});
    EXPECT_EQ(result(COMMAND_RESET_MODULES, {0}), LADDER_DONE);
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, two), LADDER_DONE);
    // The family was complete with this block, so the repeated block is refused. The fifteen
    // modules that it completed must stay in force all the same.
    EXPECT_EQ(result(COMMAND_ANALOG_MODULES, part(two, 1), 1), LADDER_FAILED) << "repeated";
    RTOS_Sleep(200);
    EXPECT_TRUE(isPresent(nvol1131.sAnalogIn[14]) && !isPresent(nvol1131.sAnalogIn[15]));

    Bytes other = analogModules({0}, {});
    // Skips the count, the code and the count of outputs, then two bytes of the record and the
    // lower end of its first scale. The upper end of channel 0 thus becomes 200.
    std::ranges::copy(wire(lefloat(200)), other.begin() + 1 + 2 + 1 + 2 + 4);
    for (const int full : {200, 100}) {
        EXPECT_EQ(result(COMMAND_RESET_MODULES, {0}), LADDER_DONE);
        EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, full == 200 ? other : analogModules({0}, {})),
                  LADDER_DONE);
        RTOS_Sleep(500);
        // 12 mA is the middle of the range: 100 while it ends at 200, and 50 again once it ends at
        // 100.
        EXPECT_NEAR(nvol1131.FD[0], full / 2, 0.1);
    }

    // During a download of blocks they wait for the next commit, and the tool goes on.
    IOSIniDownload(IO_BLOCKS);
    EXPECT_EQ(result(COMMAND_RESET_MODULES, {0}), LADDER_DONE);
    EXPECT_EQ(stream(COMMAND_ANALOG_MODULES, other), LADDER_DONE);
    EXPECT_EQ(stream(COMMAND_PULSE_MODULES, pulseModules(1)), LADDER_DONE);
}

TEST_F(ModulesTest, TheProgramReadsTheTemperaturesOfItsModule) {
    rack->plug(1, 2, ModuleType::TEMP8);
    rack->set(1201, 100, Unit::Celsius);
    rack->setFault(backplane::Fault::BrokenSensor, 1202, true);
    formats::Temperature module{1200};
    // Sensor class and connection come from the default configuration, since a record with neither
    // is refused.
    const SConfigTemp& usual = ksData8Temp.channel[0];
    for (auto& channel : module.channel)
        channel = {0, usual.SensorClass,           usual.Connection,
                   1, ConvertTempUnit(FAHRENHEIT), {0.0f, 400.0f}};
    EXPECT_EQ(stream(COMMAND_TEMPERATURE_MODULES, Bytes{1} + wire(module)), LADDER_DONE);
    constexpr const char* PROGRAM =
        "LDFF 0; STM 10240; _TEMP 10240,10241,0,1,2,3,4,5,6,7,0,0; _END";
    run(PROGRAM, {1200});
    // 100 degrees Celsius are 212 Fahrenheit. The broken sensor on channel 2 reads above the end
    // of its range, 400, and sets bit 2, hence 0x04.
    EXPECT_EQ(nvol1131.FD[1], 212);
    EXPECT_GT(nvol1131.FD[2], 400);
    EXPECT_EQ(nvol1131.LD[0], 0x04);

    // Another setting of one channel leaves the others as they are, also where it is read anew.
    pLadder->FreezeIn(true);
    rack->set(1201, 50, Unit::Celsius);
    for (const bool isOtherUnit : {false, true}) {
        session("A");
        module.channel[7].damping = 5;
        module.channel[7].range = {300.0f, 400.0f};
        module.channel[7].unit = ConvertTempUnit(isOtherUnit ? KELVIN : FAHRENHEIT);
        EXPECT_EQ(stream(COMMAND_TEMPERATURE_MODULES, Bytes{1} + wire(module)), LADDER_DONE);
        run(PROGRAM, {1200});
        EXPECT_EQ(nvol1131.FD[1], 212);
        EXPECT_EQ(nvol1131.LD[0], 0x04);
    }
    pLadder->FreezeIn(false);
    RTOS_Sleep(2000);
    EXPECT_EQ(nvol1131.FD[1], 122);
    EXPECT_EQ(nvol1131.LD[0], 0x04);
}

TEST_F(ModulesTest, HartModulesComeWithOrWithoutScales) {
    rack->plug(0, 1, ModuleType::HART_IN8);
    rack->setDevice(138, backplane::HartDevice{});
    rack->set(138, 12, Unit::Milliampere);
    formats::WithScales<formats::HartIn> input{};
    input.code = 100;
    std::memset(input.variables, 250, sizeof input.variables);
    // Channel 3 alone has a variable other than 250, so the 7 found in the loop's codes must have
    // come from this row.
    input.variables[3][0] = 7;
    std::ranges::fill(input.scale, formats::Scale{-50.0f, 150.0f});
    EXPECT_EQ(result(COMMAND_HART_IN, Bytes{1} + wire(input)), LADDER_DONE);
    formats::HartOut output{{200}, {1, 2}};
    // The count announces two modules, but the first message carries one; the second record
    // follows alone. These records have no scales, and the end of the range is then 20.
    EXPECT_EQ(result(COMMAND_HART_OUT, Bytes{2} + wire(output), 0), LADDER_DONE);
    output.code = 300;
    EXPECT_EQ(result(COMMAND_HART_OUT, wire(output)), LADDER_DONE);
    run("LDFF 0; STM 10240; _MAIx 10240,10241,0,1,2,3,4,5,6,7,0,0; _END", {100});
    // 12 mA is the middle of -50 to 150.
    EXPECT_EQ(nvol1131.FD[3], 50);
    EXPECT_EQ(rack->loop(138)->codes[0], 7);
    const SHart& loop = findModule(nvol1131.sAnalogOutHart, 300)->channel[1];
    EXPECT_EQ(loop.sb, 2);
    EXPECT_EQ(loop.f100, 20);
}

TEST_F(RemoteModulesTest, APairIsDrivenAndMadeToChangeOver) {
    using backplane::CardState;
    rack->plug(1, 2, ModuleType::AO8_REMOTE);
    formats::RemoteOut module{1200};
    for (auto& channel : module.channel)
        channel = {formats::TAKE_SAFE_VALUE, 1, {-50.0f, 150.0f}, 0.0f};
    result(COMMAND_TYPE_OF_RACK, wire(le32(REMOTE_RACK)));
    EXPECT_EQ(result(COMMAND_REMOTE_ANALOG_OUT, Bytes{1} + wire(module)), LADDER_DONE);
    // 50 is the middle of -50 to 150 and so gives 12 mA. The same current is expected after the
    // change-over, when the other card of the pair drives the output.
    result(COMMAND_FLOAT_VALUES, wire(le16(1), le16(1), lefloat(50)));
    run("LDFF 0; STM 10240; _MAOx 10240,10241,1,0,0,0,0,0,0,0,0,0; _END", {1200});
    EXPECT_EQ(nvol1131.sAnalogOutX[0].safeValue[0], 1560);
    EXPECT_NEAR(*rack->get(1200, Unit::Milliampere), 12, 0.02);

    ASSERT_EQ(rack->card(1, 2, 0), CardState::Active);
    EXPECT_EQ(result(COMMAND_FORCE_FAIL, {1, 4}), LADDER_DONE);
    EXPECT_EQ(rack->card(1, 2, 1), CardState::Active);
    EXPECT_NEAR(*rack->get(1200, Unit::Milliampere), 12, 0.02);
    EXPECT_EQ(result(COMMAND_FORCE_FAIL, {9, 4}), LADDER_FAILED) << "no such rack";
}

TEST_F(RemoteModulesTest, TimersStandWhileAProgramWaitsForNewModules) {
    // The parameter is the timer's preset here, not a module code. It is so large that the timer
    // does not run out during the test.
    run("LDFF 0; STM 10240; _TONr 10240,10241,0,0; _END", {1000000});
    pLadder->ChooseMode(RunMode::Stop);
    RTOS_Sleep(100);
    Bytes modules{8};
    for (int place = 0; place < 8; ++place) {
        rack->plug(place / 4, place % 4, ModuleType::AI8_REMOTE);
        formats::RemoteIn module{codeOf(place)};
        for (auto& channel : module.channel)
            channel = {1, {0.0f, 100.0f}};
        modules = modules + wire(module);
    }
    result(COMMAND_TYPE_OF_RACK, wire(le32(REMOTE_RACK)));
    EXPECT_EQ(result(COMMAND_REMOTE_ANALOG_IN, modules), LADDER_DONE);
    ASSERT_EQ(commit(), LADDER_DONE);
    pLadder->ChooseMode(RunMode::Run);
    // Polling each millisecond catches the first time the timer shows. It has to be small, 10 to
    // 70; a timer that had counted the wait for the eight modules would start higher. The loop
    // relies on LD[0] being 0 again after the first run.
    for (int ms = 0; ms < 5000 && nvol1131.LD[0] == 0; ++ms)
        RTOS_Sleep(1);
    EXPECT_NEAR(nvol1131.LD[0].get(), 40, 30);
}

} // namespace
