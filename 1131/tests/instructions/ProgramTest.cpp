// Checking, preparing and running whole programs.

#include "TestProgram.h"
#include "instructions/Rows.h"
#include <Platform/Traceback.h>
#include <bsp/Clock.h>

using namespace ladder;

namespace {

std::vector<be16> words(std::initializer_list<std::uint16_t> list) {
    return {list.begin(), list.end()};
}

// The end is added once behind all copies, so the program has count times the instruction's words
// plus one.
std::vector<be16> repeated(std::string_view instruction, std::size_t count) {
    std::vector<be16> one = wordCode(instruction);
    std::vector<be16> program;
    for (std::size_t i = 0; i < count; ++i)
        program.insert(program.end(), one.begin(), one.end());
    program.push_back(OPCODE_END);
    return program;
}

/// The places of the yields in a prepared program, counted in instructions before each.
std::vector<std::size_t> yields(std::span<const be16> program) {
    std::vector<std::size_t> places;
    std::size_t instructions = 0;
    // The step must skip the operands, since an operand may have the same value as OPCODE_YIELD.
    // The walk relies on an end being there, as it checks no bound.
    for (std::size_t i = 0; program[i] != OPCODE_END; i += 1 + kasOpCodeInfo[program[i]].words) {
        if (program[i] == OPCODE_YIELD)
            places.push_back(instructions);
        else
            ++instructions;
    }
    return places;
}

TEST(Program, WhatCannotRunIsFoundBeforeItRuns) {
    // Each program is an opcode followed by its operands, and 2 is the end. The position is the
    // index of the faulty instruction's first word, also when an operand is at fault or cut off.
    // Channel numbers read as rack x 1000 + slot x 100 + group x 10 + point, so 15317 is rack 15,
    // slot 3, group 1, point 7.
    struct {
        std::vector<be16> program;
        int position; ///< -1: sound
    } cases[] = {
        {words({2}), -1},
        {words({35, 49151, 2}), -1},
        {words({35, 49152, 2}), 0},          // bool beyond B
        {words({115, 65535, 35, 1, 2}), -1}, // a word that is not read
        {words({116, 0, 12287, 2}), -1},
        {words({116, 0, 12288, 2}), 0},
        {words({35, 1, 3, 2}), 2}, // reserved
        {words({35, 1, 241, 2}), 2},
        {words({191, 2}), 0},    // only preparation puts in yields
        {words({196, 0, 2}), 0}, // no engine runs it
        {words({36, 15317, 2}), -1},
        {words({36, 16317, 2}), 0}, // rack 16
        {words({36, 1413, 2}), 0},  // slot 4
        {words({36, 1243, 2}), 0},  // group 4
        {words({36, 1218, 2}), 0},  // point 8
        {words({36, 16384 + 7167, 2}), -1},
        {words({36, 16384 + 7168, 2}), 0},
        {words({36, 0xFFFF, 2}), 0}, // not mapped
        {words({35, 1}), 2},         // no end
        {words({35}), 0},
        {{}, 0},
    };
    for (const auto& c : cases) {
        std::optional<Fault> fault = findFault(c.program, Form::Downloaded, FIRST_TEMPORARY_BOOL);
        EXPECT_EQ(fault ? static_cast<int>(fault->position) : -1, c.position)
            << "case " << &c - cases;
    }
}

TEST(Program, EdgesNeedAsManyFreeTemporaryBools) {
    std::vector<be16> program = repeated("LDPEM 0", 3);
    // Temporary bools that start at NUM_BOOLS - 3 leave exactly three for the three edges; one
    // place later only two are left.
    EXPECT_FALSE(findFault(program, Form::Downloaded, NUM_BOOLS - 3));
    EXPECT_TRUE(findFault(program, Form::Downloaded, NUM_BOOLS - 2));
}

TEST(Program, ChannelNumbersFindTheirPoints) {
    // A rack has 64 channels in this block and a slot 16: 1213 is 64 + 2 x 16 + 8 + 3 = 107, which
    // is bit 3 of point 107 / 8 = 13. Groups 2 and 3 lie in a block of their own from 7168 on, so
    // 1223 is 7168 + 96 + 3. From 16384 on the number counts straight through, beginning at index
    // 1024.
    struct {
        std::uint16_t number, index, point;
        std::uint8_t bit;
    } cases[] = {{1213, 107, 13, 3},
                 {1223, 7267, 908, 3},
                 {16384 + 20, 1044, 130, 4},
                 {15317, 1023, 127, 7}};
    for (const auto& c : cases) {
        EXPECT_EQ(CLadder::Scan_sChannel(c.number), c.index);
        EXPECT_EQ(nvol1131.sChannel[c.index].point, c.point);
        EXPECT_EQ(nvol1131.sChannel[c.index].bit, c.bit);
    }
    EXPECT_FALSE(CLadder::Scan_sChannel(1243));
}

TEST(Program, YieldsFollowWhenTheEstimatedTimeIsUsedUp) {
    const auto prepared = CLadder::activeProgram();
    // The foreground time must be set before preparing, because the yields are placed by it. Each
    // call overwrites the active program, so the places are returned as a copy.
    const auto prepare = [&](std::vector<be16> program, std::uint32_t foreground) {
        nvol1131.sVar1131.ulForegroundTime = foreground;
        CLadder::Pre_Process_opcode(program, prepared);
        return yields(prepared);
    };
    EXPECT_EQ(prepare(repeated("LDM 0", 2000), 10), (std::vector<std::size_t>{1725}));
    EXPECT_EQ(prepare(repeated("LDM 0", 10), 10), (std::vector<std::size_t>{}));

    // Even with no foreground time the yields end after instruction 65, and the last 35
    // instructions get none. The size is asserted since back() needs a filled vector.
    std::vector<std::size_t> always = prepare(repeated("LDM 0", 100), 0);
    ASSERT_EQ(always.size(), 65);
    EXPECT_EQ(always.back(), 65);
}

TEST(Program, AProgramThatFillsTheBufferStaysWhole) {
    nvol1131.sVar1131.ulForegroundTime = 1;
    // An LDM takes two words and the end one, so only two or three words of the buffer stay free.
    // They are filled with yields, one word each, and the end must still fit as the last word.
    std::vector<be16> program = repeated("LDM 7", (PROGRAM_WORDS - 3) / 2);
    const auto prepared = CLadder::activeProgram();
    CLadder::Pre_Process_opcode(program, prepared);
    EXPECT_EQ(yields(prepared).size(), PROGRAM_WORDS - program.size());
    EXPECT_EQ(prepared.back(), OPCODE_END);
    EXPECT_FALSE(findFault(prepared, Form::Prepared, FIRST_TEMPORARY_BOOL));
}

/// The text of the newest traceback event.
std::string lastEvent() {
    std::string text;
    // Walks from the first event to the last and keeps the latest text, which stays empty if there
    // is no event.
    for (std::optional i = GetFirstTraceBackIdx(); i; i = GetNextTraceBackIdx(*i))
        text = GetTraceBack(*i).file;
    return text;
}

TEST(Program, WhatCannotRunEndsTheScanAndIsReported) {
    EraseTraceback();
    const std::uint16_t damaged[] = {115, 0, 29, 1, 3, 29, 2, 2}; // opcode 3 is reserved
    // Writing straight into the active program goes around findFault, so the fault is met only
    // while running. The store to B1 before it has taken effect by then, and the one to B2 behind
    // it is not reached.
    std::copy(std::begin(damaged), std::end(damaged), CLadder::activeProgram().begin());
    const auto ladder = std::make_unique<CLadder>();
    ladder->Execute_opcode();
    EXPECT_EQ(nvol1131.B[1], BOOL_ON);
    EXPECT_EQ(nvol1131.B[2], BOOL_OFF);
    EXPECT_EQ(lastEvent(), "1131Error A");
    // The moves-only run meets the same opcode but reports it under a text of its own, so the two
    // kinds of run can be told apart.
    ladder->Execute_MOV_opcode();
    EXPECT_EQ(lastEvent(), "1131Error C");
}

TEST(Program, AYieldGivesTheProcessorAwayInTheMiddleOfAScan) {
    using namespace std::chrono_literals;
    nvol1131.sVar1131.ulForegroundTime = 10;
    nvol1131.sVar1131.ulBackgroundTime = 50;
    // Some 2000 instructions use up the 10 ms once but not twice, so one yield is placed and the
    // scan takes one background time. The exact 50 ms hold only while the instructions themselves
    // take no time on this clock. B2 shows that the scan went on to its end behind the yield.
    std::string text = "LDFF 0; STM 1";
    for (int i = 0; i < 2000; ++i)
        text += "; LDM 1";
    TestProgram program(text + "; STM 2");
    const auto before = bsp::now();
    program.scan();
    EXPECT_EQ(bsp::now() - before, 50ms);
    EXPECT_EQ(nvol1131.B[2], BOOL_ON);
}

TEST(Program, AStandbyOnlyMovesValuesAndWithoutAPause) {
    using namespace std::chrono_literals;
    // A foreground time of 0 puts in yields, which the moves-only run must pass over without
    // waiting.
    nvol1131.sVar1131.ulForegroundTime = 0;
    nvol1131.sVar1131.ulBackgroundTime = 0;
    nvol1131.LD[1] = 5;
    nvol1131.FD[1] = 2.5f;
    // _MUX2r has six operands.
    TestProgram program("LDFF 0; STM 7; MOVLL 1,2; _MUX2r 0,1,0,0,0,0; MOVFL 1,3; _TONr 1,2,0,0");
    const auto before = bsp::now();
    // Only MOVLL and MOVFL act; LDFF and STM are skipped. Skipping must use the right operand
    // count, here that of _MUX2r, or the move behind it would not be found.
    program.ladder().Execute_MOV_opcode();
    EXPECT_EQ(nvol1131.LS[2], 5);
    EXPECT_EQ(nvol1131.LS[3], 2);
    EXPECT_EQ(nvol1131.B[7], BOOL_OFF);
    EXPECT_EQ(bsp::now() - before, 0ms);
    program.scan();
    EXPECT_EQ(nvol1131.B[7], BOOL_ON) << "a take-over runs the whole program again";
}

/// Of two sums, a display and a last value, all by way of FD0, the moves alone get the last.
TEST(Program, ResultsThatAStandbysMovesGetWrongAreKept) {
    constexpr std::string_view TEXT = "LDPEM 0; _ADDr 0,1, 20,1, 0; MOVFF 0,20; "
                                      "_ADDr 0,1, 21,2, 0; MOVFF 0,21; _ADDr 0,1, 1,2, 0; "
                                      "MOVFL 0,5; _ADDr 0,1, 2,2, 0; MOVFF 0,22; LDM 0; STM 1";
    nvol1131.B[0] = BOOL_ON;
    nvol1131.FS[1] = 1;
    nvol1131.FS[2] = 2;
    // The edge's memory takes one temporary bool and each kept result four. FS22 comes from the
    // last sum, which FD0 still holds, so the move alone already gets it right.
    constexpr int EDGE = 1, RESULTS = 3 * 4; // not FS22
    // The rooms suffice for three results, for two and for none. One bool less than needed drops a
    // whole result, since (12 - 1) / 4 is 2.
    for (const int room : {EDGE + RESULTS, EDGE + RESULTS - 1, EDGE}) {
        TestProgram program(TEXT);
        SExtent& extent = nvol1131.sVar1131;
        EXPECT_EQ(CLadder::rangeOfTemporaryBools(CLadder::activeProgram(), extent), EDGE + RESULTS);
        extent.uiRangeBoolTemp = static_cast<std::uint16_t>(room);
        nvol1131.FS[20] = nvol1131.FS[21] = 0;
        for (int scans = 0; scans < 3; ++scans)
            program.scan();
        // What is kept is the register's content at the time of keep(), not what the program last
        // moved there, so the 100 must come back.
        nvol1131.FS[20] = 100; // by a host, behind the move
        program.ladder().results().keep();
        nvol1131.FS[20] = nvol1131.FS[21] = nvol1131.FS[22] = 0;
        nvol1131.LS[5] = 0;
        // FD0 still holds the last sum, 2 + 2 = 4, so the moves put 4 into every target. take()
        // must come after them to put the kept values back: 3 scans x 2 = 6 in FS21, and 1 + 2 = 3
        // in LS5.
        program.ladder().Execute_MOV_opcode();
        program.ladder().results().take(true);
        const int kept = (room - EDGE) / 4;
        EXPECT_EQ(nvol1131.FS[20], kept > 0 ? 100 : 4);
        EXPECT_EQ(nvol1131.FS[21], kept > 1 ? 6 : 4);
        EXPECT_EQ(nvol1131.LS[5], kept > 2 ? 3 : 4);
        EXPECT_EQ(nvol1131.FS[22], 4);
        EXPECT_EQ(nvol1131.B[FIRST_TEMPORARY_BOOL], BOOL_ON) << "the edge's memory";
    }
}

/// FS20 and FS21 are totals, and the 1131 block writes FS21, LS4 and FS3, and a status into LS6.
TEST(Program, InputsOfTheBlockTravelInTheRoomThatTheResultsLeave) {
    // The number of analog inputs must be set before the layout is made, because the places of the
    // locators follow from it.
    nvol1131.sNumIO.AI = 3;
    const LocatorLayout layout(nvol1131.sNumIO);
    auto& locators = nvol1131.sIOLocator;
    locators[layout.analog] = {21, DATA_FS, 0};
    locators[layout.analog + 1] = {4, DATA_LS, 0};
    locators[layout.analog + 2] = {3, DATA_FS, 0};
    locators[layout.analogStatuses] = {5, DATA_BOOL, 0};
    locators[layout.analogStatuses + 1] = {6, DATA_LS, 0};
    TestProgram program("_ADDr 0,1, 20,1, 0; MOVFF 0,20; _ADDr 0,1, 21,1, 0; MOVFF 0,21");
    SExtent& extent = nvol1131.sVar1131;
    // The range counts the inputs' room only when withInputs is set; without it, it covers the
    // program's own results.
    const auto range = [&](bool withInputs) {
        return CLadder::rangeOfTemporaryBools(CLadder::activeProgram(), extent, withInputs);
    };

    // Fills the registers with 1, keeps, clears them and takes back: what is not 0 afterwards has
    // travelled. The ladder must be told of a replaced program, so that it works with the new
    // room. For one index FS is listed before LS.
    const auto travelling = [&](std::uint16_t room) {
        extent.uiRangeBoolTemp = room;
        program.ladder().programReplaced();
        nvol1131.FS.fill(1);
        nvol1131.LS.fill(1);
        program.ladder().results().keep();
        nvol1131.FS.fill(0);
        nvol1131.LS.fill(0);
        program.ladder().results().take(true);
        std::string names;
        for (int i = 0; i < 100; ++i) {
            names += nvol1131.FS[i] != 0 ? "FS" + std::to_string(i) + " " : "";
            names += nvol1131.LS[i] != 0 ? "LS" + std::to_string(i) + " " : "";
        }
        return names;
    };
    // FS21 is both a total and an input. Results come first and inputs use what is left in the
    // order of their locators, so a room for three values holds FS20, FS21 and LS4, but not FS3.
    EXPECT_EQ(travelling(range(true)), "FS3 LS4 LS6 FS20 FS21 ");
    EXPECT_EQ(travelling(range(false)), "FS20 FS21 ") << "to a partner that does not take them";
    EXPECT_EQ(travelling(3 * 4), "LS4 FS20 FS21 ");
    EXPECT_EQ(travelling(1 * 4), "FS20 ");
}

TEST(InstructionTable, RowsThatDoNotFitTogetherAreNamed) {
    std::vector<Row> all;
    for (std::uint16_t opcode = 0; opcode < NUM_OF_OPCODES; ++opcode)
        all.push_back({opcode, kasOpCodeInfo[opcode]});
    // The families only view the rows, so both vectors must live until findMisfit returns. With
    // 241 rows the table is complete; with 240 opcode 240 is open, and a row of that number can
    // fill it unless its name is already taken.
    const auto misfit = [&](std::size_t rows, std::vector<Row> more) {
        return findMisfit(std::array{Family(all).first(rows), Family(more)});
    };
    EXPECT_EQ(misfit(241, {}), "");
    EXPECT_EQ(misfit(241, {bodiless(124, "_SUM", 18, 0)}), "opcode 124 has two rows");
    EXPECT_EQ(misfit(240, {bodiless(240, "_ADD", 18, 0)}), "_ADD has two rows");
    EXPECT_EQ(misfit(240, {}), "opcode 240 has no row: is its family joined?");
}

TEST(InstructionTable, TellsTheRoleOfEveryOperandWord) {
    const auto roles = [](std::uint16_t opcode) {
        std::string text;
        // There is one role per operand word, in the order of the words, so a missing or a swapped
        // role changes the text.
        for (const OperandRole& operand : rolesOf(kasOpCodeInfo[opcode]))
            text += operand.role + ";";
        return text;
    };
    EXPECT_EQ(roles(109), "count up;output;reset;preset;count;own memory;own memory;");
    EXPECT_EQ(roles(221), "input 1;output;input 2;input 3;");
    EXPECT_EQ(roles(120), "enable;enabled, and not in save mode;"
                          "safe value of channel 0;safe value of channel 1;"
                          "safe value of channel 2;safe value of channel 3;"
                          "channel 0;channel 1;channel 2;channel 3;"
                          "module: rack x 1000 + slot x 100;")
        << "channels count from 0, as in the rack";
    EXPECT_EQ(roles(69), "output;") << "an edge's memory is no word";
}

TEST(Assembler, SaysWhatIsWrong) {
    // Line breaks and semicolons both end an instruction, a # starts a comment up to the end of
    // the line, and operands may be parted by commas or blanks. The empty instruction behind the
    // last semicolon adds no word.
    EXPECT_EQ(assemble("LDFF 0; STM 10240 # on\n_TONr 10240,10241 0, 0;\n_END").words,
              (std::vector<std::uint16_t>{115, 0, 29, 10240, 106, 10240, 10241, 0, 0, 2}));
    EXPECT_EQ(assemble("LDM 1\nFOO 2").error,
              "line 2: there is no instruction FOO; \"qkrm-ladder instructions\" lists them");
    // An operand is one 16-bit word, so 65535 is the highest number it can hold.
    EXPECT_EQ(assemble("STM 70000").error, "line 1: STM: 70000 is no operand");
    EXPECT_EQ(assemble("_TONr 1,2").error, "line 1: _TONr has 4 operands, not 2");
}

} // namespace
