/*
 * Runs short ladder programs, given as text, on the controller's shared memory and compares what
 * they leave there. A test puts its inputs into the arrays, lets TestProgram scan the text and
 * reads the results from the same arrays, so inputs have to be in place before each scan. The bit
 * tests end their programs with STM, which makes the accumulator visible as a bool. Timers and
 * counters are played scan by scan from strings of inputs, because their results depend on what
 * earlier scans left behind. Values are tested mostly at the edges of their ranges, where
 * conversions saturate.
 */
#include "TestProgram.h"

#include <limits>
#include <numeric>
#include <random>

using namespace ladder;

namespace {

// These are references into the memory the programs work on, not copies. Functions, timers and
// counters read LS and FS and write LD and FD; the MOV instructions go the other way.
auto& B = nvol1131.B;
auto& LS = nvol1131.LS;
auto& LD = nvol1131.LD;
auto& FS = nvol1131.FS;
auto& FD = nvol1131.FD;

TEST(BitLogic, ContactsAndCoilsWorkBitwiseOnBools) {
    // Operands such as 0x0F, neither on nor off, tell bitwise work from logical work. STRM and
    // STSM act on an accumulator that is not 0 and otherwise leave the operand alone. ANDNOT and
    // ORNOT put the inverted result into accumulator and operand alike: 0x0F & 0x00 is 0, so both
    // become 0xFF.
    struct {
        const char* instruction;
        std::uint8_t accumulator, operand, accumulatorAfter, operandAfter;
    } cases[] = {
        {"LDM", 0xFF, 0x0F, 0x0F, 0x0F},    {"LDNM", 0xFF, 0x0F, 0xF0, 0x0F},
        {"ANDM", 0x3C, 0x0F, 0x0C, 0x0F},   {"ANDNM", 0x3C, 0x0F, 0x30, 0x0F},
        {"ORM", 0x30, 0x0F, 0x3F, 0x0F},    {"ORNM", 0x03, 0x0F, 0xF3, 0x0F},
        {"STM", 0x0F, 0xFF, 0x0F, 0x0F},    {"STNM", 0x0F, 0xFF, 0x0F, 0xF0},
        {"STRM", 0x01, 0xFF, 0x01, 0x00},   {"STRM", 0x00, 0xFF, 0x00, 0xFF},
        {"STSM", 0x0F, 0x00, 0x0F, 0x0F},   {"STSM", 0x00, 0x0F, 0x00, 0x0F},
        {"ANDNOT", 0x0F, 0x00, 0xFF, 0xFF}, {"ANDNOT", 0xFF, 0xFF, 0x00, 0x00},
        {"ORNOT", 0x0F, 0xFF, 0x00, 0x00},  {"STNOT", 0xFF, 0x00, 0xFF, 0xFF},
        {"LDFF", 0x00, 0x0F, 0xFF, 0x0F},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.instruction);
        B[0] = c.accumulator;
        B[1] = c.operand;
        TestProgram(std::string("LDM 0;") + c.instruction + " 1; STM 2").scan();
        EXPECT_EQ(B[2], c.accumulatorAfter);
        EXPECT_EQ(B[1], c.operandAfter);
    }
}

/// Some run as one step. A gate, which leaves the accumulator alone, keeps them apart.
TEST(BitLogic, InstructionsInARowDoWhatEachOfThemDoes) {
    constexpr const char* BITS[] = {"LDM",  "LDNM", "ANDM", "ANDNM", "ORM",  "ORNM",  "STM",
                                    "STNM", "STRM", "STSM", "LDC",   "ANDC", "LDPEM", "STC"};
    constexpr const char* GATE = "_NOT 100,101;";
    // The default seed makes the same program in each run, so a failure can be repeated.
    std::minstd_rand random;
    std::string together = "LDFF 0;", apart = together;
    for (int i = 0; i < 6000; ++i) {
        const std::string bit = BITS[random() % std::size(BITS)];
        // Instructions on channels, whose names end in C, get 1210 to 1217, the eight bits of
        // point record 13. The others get bools 0 to 7.
        const unsigned operand = random() % 8 + (bit.back() == 'C' ? 1210 : 0);
        const std::string instruction = bit + ' ' + std::to_string(operand) + ';';
        const std::string copy = "STM " + std::to_string(200 + i / 4) + ';';
        // Every fourth instruction is followed by a copy of the accumulator into a bool of its
        // own, from 200 on. A difference halfway thus shows even if later instructions would hide
        // it.
        together += instruction + (i % 4 ? "" : copy);
        apart += instruction + GATE + (i % 4 ? "" : copy + GATE);
    }
    // Both programs start from the same memory, with uneven bytes from 0xA5 on in the bools. Bools
    // 100 and 101 are cleared afterwards, since the gate writes 101 in one of the programs only.
    // The pair holds copies, as the second run overwrites the arrays.
    const auto result = [](const std::string& program) {
        B.fill(BOOL_OFF);
        std::iota(B.begin(), B.begin() + 8, 0xA5);
        nvol1131.sPoint[13].bits = 0x5A;
        TestProgram(program + "STM 102").scan();
        B[100] = B[101] = 0;
        return std::pair(B, nvol1131.sPoint[13].bits);
    };
    EXPECT_TRUE(result(together) == result(apart));
}

// A point reads as 0xFF or 0x00 and is then combined bitwise, so ANDC leaves 0x0F as it is. STC
// sets the point at 0xFF and STNC at 0x00; an accumulator of 0x01 sets it with neither. For STRC
// and STSC, however, 0x01 is enough. The other seven bits must stay as they were.
TEST(BitLogic, ChannelsTouchTheirOwnPointOnly) {
    // Rack 1, slot 2, group 1, point 3 is bit 3 of point record 13.
    struct {
        const char* instruction;
        std::uint8_t accumulator, bits, accumulatorAfter, bitsAfter;
    } cases[] = {
        {"LDC", 0x00, 0x08, 0xFF, 0x08},  {"LDNC", 0x00, 0x08, 0x00, 0x08},
        {"ANDC", 0x0F, 0x08, 0x0F, 0x08}, {"ANDNC", 0x0F, 0xF7, 0x0F, 0xF7},
        {"ORC", 0x01, 0x08, 0xFF, 0x08},  {"ORNC", 0x01, 0x08, 0x01, 0x08},
        {"STC", 0xFF, 0x81, 0xFF, 0x89},  {"STC", 0x00, 0xFF, 0x00, 0xF7},
        {"STC", 0x01, 0x80, 0x01, 0x80},  {"STNC", 0x00, 0x81, 0x00, 0x89},
        {"STNC", 0xFF, 0xFF, 0xFF, 0xF7}, {"STNC", 0x01, 0xFF, 0x01, 0xF7},
        {"STRC", 0x01, 0xFF, 0x01, 0xF7}, {"STSC", 0x01, 0x80, 0x01, 0x88},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.instruction);
        B[0] = c.accumulator;
        nvol1131.sPoint[13].bits = c.bits;
        TestProgram(std::string("LDM 0;") + c.instruction + " 1213; STM 2").scan();
        EXPECT_EQ(B[2], c.accumulatorAfter);
        EXPECT_EQ(nvol1131.sPoint[13].bits, c.bitsAfter);
    }
}

TEST(BitLogic, EachEdgeRemembersItsOwnInput) {
    // Two LDPEM read the same bool. If they shared one memory of the last input, the first would
    // use up the edge and the second would see none. The last four instructions join both edges,
    // so bool 5 is on wherever the input changes.
    TestProgram program("LDPEM 0; STM 1; LDPEM 0; STM 2; LDNEM 0; STM 3;"
                        "LDM 0; STPEM 4; STNEC 0; LDFF 0; ANDPEM 0; ORNEM 0; STM 5");
    std::string rising, rising2, falling, stored, point, both;
    for (const char input : std::string("0110010")) {
        B[0] = level(input);
        program.scan();
        rising += letter(B[1]);
        rising2 += letter(B[2]);
        falling += letter(B[3]);
        stored += letter(B[4]);
        point += nvol1131.sPoint[0].bits & 1 ? '1' : '0';
        both += letter(B[5]);
    }
    EXPECT_EQ(rising, "0100010");
    EXPECT_EQ(rising2, rising);
    EXPECT_EQ(falling, "0001001");
    EXPECT_EQ(stored, rising);
    EXPECT_EQ(point, falling);
    EXPECT_EQ(both, "0101011");
}

TEST(BitLogic, GatesTakeTheirOutputFromTheSecondOperand) {
    // The first operand is an input, the second the output and the rest further inputs, so _OR2
    // must ignore bool 2. The output is a plain 0xFF or 0x00 even for an input of 0x01, which
    // fails an AND but satisfies an OR.
    struct {
        const char* gate;
        std::uint8_t in[3], out;
    } cases[] = {
        {"_AND3 0,3,1,2", {0xFF, 0xFF, 0xFF}, 0xFF},
        {"_AND3 0,3,1,2", {0xFF, 0xFF, 0x01}, 0},
        {"_OR3 0,3,1,2", {0, 0, 0x01}, 0xFF},
        {"_OR3 0,3,1,2", {0, 0, 0}, 0},
        {"_OR2 0,3,1", {0, 0, 0xFF}, 0},
        {"_NOT 0,3", {0x01, 0, 0}, 0xFF},
        {"_NOT 0,3", {0xFF, 0, 0}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.gate);
        std::copy(std::begin(c.in), std::end(c.in), B.begin());
        TestProgram(c.gate).scan();
        EXPECT_EQ(B[3], c.out);
    }
}

/// Inputs and outputs of an instruction over a series of scans.
struct Diagram {
    const char* name;
    const char* program; ///< inputs from bool 0 on, outputs from bool 10 on; LS 0 is the preset
    std::uint32_t preset;
    std::int32_t delta;
    std::vector<std::string> inputs;
    std::vector<std::string> outputs;
    std::vector<std::uint32_t> values; ///< of LD 0
};

// The number of expected values sets the number of scans, so each input string needs at least that
// many characters. The program object lives through all scans, and bools and LD are cleared first
// so that no earlier diagram has a say.
void check(const Diagram& diagram) {
    SCOPED_TRACE(diagram.name);
    B.fill(BOOL_OFF);
    LD.fill(0);
    LS[0] = diagram.preset;
    TestProgram program(diagram.program);
    std::vector<std::string> outputs(diagram.outputs.size());
    std::vector<std::uint32_t> values;
    for (std::size_t scan = 0; scan < diagram.values.size(); ++scan) {
        for (std::size_t i = 0; i < diagram.inputs.size(); ++i)
            B[i] = level(diagram.inputs[i][scan]);
        program.scan(diagram.delta);
        for (std::size_t i = 0; i < outputs.size(); ++i)
            outputs[i] += letter(B[10 + i]);
        values.push_back(LD[0]);
    }
    EXPECT_EQ(outputs, diagram.outputs);
    EXPECT_EQ(values, diagram.values);
}

TEST(Timers, FollowTheirDiagrams) {
    // A time is compared before the scan's delta is added, so an output follows one scan late.
    // With a preset of 100 and steps of 30 the on-delay passes 100 at 120 in the fourth scan; the
    // fifth turns the output on and sets the time back to 100. For the same reason a pulse shorter
    // than a scan never shows. The hours keep their rest: scans of 2'000'000 ms make 0.56, 1.11,
    // 1.67, 2.22 and 2.78 hours, shown as 0, 1, 1, 2 and 2.
    const Diagram diagrams[] = {
        {"on-delay",
         "_TONr 0,10,0,0",
         100,
         30,
         {"1111101"},
         {"0000100"},
         {30, 60, 90, 120, 100, 0, 30}},
        {"on-delay without a time", "_TONr 0,10,0,0", 0, 30, {"1111"}, {"0111"}, {30, 0, 30, 0}},
        {"disabled on-delay",
         "_TON 1,11,0,10,0,0",
         50,
         30,
         {"11111", "11101"},
         {"00100", "11101"},
         {30, 60, 50, 0, 30}},
        {"off-delay",
         "_TOFFr 0,10,0,0,20",
         50,
         30,
         {"0010000"},
         {"0011100"},
         {0, 0, 0, 30, 60, 50, 50}},
        {"pulse", "_TPr 0,10,0,0", 100, 30, {"1000011"}, {"0111001"}, {30, 60, 90, 120, 0, 30, 60}},
        {"pulse with a lasting input",
         "_TPr 0,10,0,0",
         100,
         30,
         {"1111110"},
         {"0111000"},
         {30, 60, 90, 120, 100, 100, 0}},
        {"pulse shorter than a scan", "_TPr 0,10,0,0", 50, 60, {"111"}, {"000"}, {0, 0, 0}},
        {"accumulating",
         "_ACMTr 0,10,1,0,0",
         50,
         30,
         {"1011111", "0000010"},
         {"0001100"},
         {30, 30, 60, 50, 50, 0, 30}},
        {"hours",
         "_ACMTh 0,10,1,0,0,1",
         2,
         2000000,
         {"11111", "00000"},
         {"00001"},
         {0, 1, 1, 2, 2}},
    };
    for (const Diagram& diagram : diagrams)
        check(diagram);
}

TEST(Counters, FollowTheirDiagrams) {
    // Rising edges count, not scans: the input 1101010 has three, and the third changes nothing
    // since the count stops at the preset of 2. Counting down stops at 0 likewise. The gate of
    // _CTUr clears the count while it is off. In the last scan of _CUDr reset and load are both
    // on, and the load wins with 2.
    const Diagram diagrams[] = {
        {"up",
         "_CUPr 0,10,1,0,0,20,21",
         2,
         10,
         {"1101010", "0000001"},
         {"0001110"},
         {1, 1, 1, 2, 2, 2, 0}},
        {"up to nothing", "_CUPr 0,10,1,0,0,20,21", 0, 10, {"01", "11"}, {"11"}, {0, 0}},
        {"up with a gate",
         "_CTUr 1,10,0,0,0,20,21",
         2,
         10,
         {"1010101", "0111101"},
         {"0000100"},
         {0, 0, 1, 1, 2, 0, 1}},
        {"down",
         "_CDNr 0,10,1,0,0,20,21",
         2,
         10,
         {"0101010", "1000000"},
         {"0001111"},
         {2, 1, 1, 0, 0, 0, 0}},
        {"up and down",
         "_CUDr 0,10,1,11,2,3,0,0,20,21,22,23",
         2,
         10,
         {"00000100", "00101000", "00000011", "01000001"},
         {"01000001", "00001010"},
         {0, 2, 1, 1, 0, 1, 0, 2}},
    };
    for (const Diagram& diagram : diagrams)
        check(diagram);
}

TEST(Counters, TimesAndCountsStopAtTheEndOfTheirRange) {
    constexpr std::uint32_t END = 0xFFFFFFFF;
    LS[0] = END;
    // The first scan of 30 would run past the end and wrap to a small time. The output comes on in
    // the second scan only if the time stays at the end instead.
    LD[0] = END - 20;
    B[0] = BOOL_ON;
    TestProgram timer("_TONr 0,10,0,0");
    timer.scan(30);
    timer.scan(30);
    EXPECT_EQ(B[10], BOOL_ON);

    LD[0] = END;
    TestProgram("_CUDr 0,10,1,11,2,3,0,0,20,21,22,23").scan();
    EXPECT_EQ(LD[0], END);
}

TEST(FlipFlops, FirstInputWins) {
    B[0] = B[1] = BOOL_ON;
    // Both inputs are on in the first scan: RSFFr has its reset first and ends off, SRFFr has its
    // set first and ends on. With neither input on, the state is kept.
    TestProgram program("RSFFr 0,2,1; SRFFr 0,3,1");
    program.scan();
    EXPECT_EQ(B[2], BOOL_OFF);
    EXPECT_EQ(B[3], BOOL_ON);
    B[0] = BOOL_OFF; // the second input alone
    program.scan();
    EXPECT_EQ(B[2], BOOL_ON);
    EXPECT_EQ(B[3], BOOL_OFF);
    B[1] = BOOL_OFF;
    program.scan();
    EXPECT_EQ(B[2], BOOL_ON);
}

constexpr float INFINITE = std::numeric_limits<float>::infinity();
const float NOT_A_NUMBER = std::numeric_limits<float>::quiet_NaN();

TEST(Values, MovesConvertAndSaturate) {
    // Into an integer the value is cut and held between 0 and 0xFFFFFFFF, so 3e9 survives although
    // it is too large for a signed number. The other way MOVLF takes the integer as signed, and
    // 0xFFFFFFFF becomes -1.
    struct {
        float from;
        std::uint32_t to;
    } cases[] = {{3.9f, 3},
                 {-1.5f, 0},
                 {-0.0f, 0},
                 {5e9f, 0xFFFFFFFF},
                 {3e9f, 3000000000},
                 {-INFINITE, 0},
                 {NOT_A_NUMBER, 0xFFFFFFFF}};
    for (const auto& c : cases) {
        FD[3] = c.from;
        TestProgram("MOVFL 3,4").scan();
        EXPECT_EQ(LS[4], c.to) << c.from;
    }
    LD[1] = 0xFFFFFFFF;
    FD[2] = 1.25f;
    TestProgram("MOVLF 1,5; MOVLL 1,6; MOVFF 2,7").scan();
    EXPECT_EQ(FS[5], -1.0f);
    EXPECT_EQ(LS[6], 0xFFFFFFFF);
    EXPECT_EQ(FS[7], 1.25f);
}

/// A function of floats in FS 0 to 2, with EN in bool 0, ENO in bool 1, its output in FD 0 or
/// bool 2.
struct FunctionCase {
    const char* instruction;
    std::vector<float> in;
    float out;
};

TEST(Values, FloatFunctions) {
    // A division by 0 gives infinity with the sign of the dividend; the sign of the zero does not
    // count. _MDL cuts both operands to integers first: 7.9 and 2.2 give 7 % 2 = 1, and 0.5
    // becomes a divisor of 0, which gives 0. _TRC stops at the largest signed integer, which as a
    // float rounds to 2147483648. When the limits of _LMT are crossed, a value below the lower one
    // gets the lower one, here 10, and others above the upper one get 5.
    const FunctionCase cases[] = {
        {"_SBT 0,1,0,1,0", {5, 7.5f}, -2.5f},
        {"_ADDr 0,1,0,1,0", {16777216, 1}, 16777216},
        {"_MULr 0,1,0,1,0", {1.5f, -2}, -3},
        {"_DIV 0,1,0,1,0", {1, 4}, 0.25f},
        {"_DIV 0,1,0,1,0", {0, 0}, INFINITE},
        {"_DIV 0,1,0,1,0", {3, -0.0f}, INFINITE},
        {"_DIV 0,1,0,1,0", {-3, -0.0f}, -INFINITE},
        {"_MDL 0,1,0,1,0", {7.9f, 2.2f}, 1},
        {"_MDL 0,1,0,1,0", {-7, 2}, -1},
        {"_MDL 0,1,0,1,0", {5, 0.5f}, 0},
        {"_MDL 0,1,0,1,0", {-INFINITE, -1}, 0},
        {"_TRC 0,1,0,0", {-2.75f}, -2},
        {"_TRC 0,1,0,0", {1e20f}, 2147483648.0f},
        {"_ABS 0,1,0,0", {-INFINITE}, INFINITE},
        {"_ABS 0,1,0,0", {-2.5f}, 2.5f},
        {"_MAXr 0,1,0,1,0", {2, 3}, 3},
        {"_MINr 0,1,0,1,0", {2, 3}, 2},
        {"_LMT 0,1,0,1,2,0", {10, 7, 5}, 10},
        {"_LMT 0,1,0,1,2,0", {10, 12, 5}, 5},
        {"_LMT 0,1,0,1,2,0", {0, 3, 5}, 3},
        {"_SEL2 0,1,0,0,1,0", {2, 3}, 3},
    };
    for (const FunctionCase& c : cases) {
        SCOPED_TRACE(c.instruction);
        std::copy(c.in.begin(), c.in.end(), FS.begin());
        TestProgram program(c.instruction);
        B[0] = BOOL_ON;
        program.scan();
        EXPECT_EQ(FD[0], c.out) << c.in[0];
        EXPECT_EQ(B[1], BOOL_ON);
        B[0] = BOOL_OFF;
        program.scan();
        EXPECT_EQ(FD[0], 0);
        EXPECT_EQ(B[1], BOOL_OFF);
    }
}

TEST(Values, Comparisons) {
    // For _DF and _EQr the value in FS 0 is a tolerance: 2 and 3 differ by more than 0.5, so _DF
    // is on. A comparison with something that is no number is off.
    const FunctionCase cases[] = {
        {"_DF 0,1,0,2,1,2", {0.5f, 2, 3}, 1},
        {"_DF 0,1,0,2,1,2", {0, 3, 3}, 0},
        {"_EQr 0,1,0,2,1,2", {0, 3, 3}, 1},
        {"_EQr 0,1,0,2,1,2", {0.5f, 4, 3}, 0},
        {"_GTr 0,1,2,0,1", {3, 3}, 0},
        {"_GTEr 0,1,2,0,1", {3, 3}, 1},
        {"_LTr 0,1,2,0,1", {2, 3}, 1},
        {"_LTEr 0,1,2,0,1", {4, 3}, 0},
        {"_LTEr 0,1,2,0,1", {NOT_A_NUMBER, 3}, 0},
    };
    B[0] = BOOL_ON;
    for (const FunctionCase& c : cases) {
        SCOPED_TRACE(c.instruction);
        std::copy(c.in.begin(), c.in.end(), FS.begin());
        TestProgram(c.instruction).scan();
        EXPECT_EQ(B[2], c.out ? BOOL_ON : BOOL_OFF) << c.in[0];
    }
}

TEST(Values, ByteConversions) {
    // Each BCD digit above 9 counts as 9, so 0xAF reads as 99, and numbers above 99 are stored as
    // 0x99. _NOT2 inverts the lowest byte alone: 0x78 gives 0x87.
    struct {
        const char* instruction;
        std::uint32_t in, out;
    } cases[] = {
        {"_BTI2", 0x45, 45},  {"_BTI2", 0xAF, 99},         {"_ITB2", 45, 0x45},
        {"_ITB2", 150, 0x99}, {"_NOT2", 0x12345678, 0x87},
    };
    B[0] = BOOL_ON;
    for (const auto& c : cases) {
        LS[0] = c.in;
        TestProgram(std::string(c.instruction) + " 0,1,0,0").scan();
        EXPECT_EQ(LD[0], c.out) << c.instruction << " " << c.in;
    }
}

TEST(Values, BytesFormAFloatInEitherOrder) {
    LS[0] = 0x3F;
    LS[1] = 0x80;
    LS[2] = LS[3] = 0;
    B[0] = BOOL_ON;
    // The bytes 3F 80 00 00 are 1.0 in IEEE 754. The last operand picks the order: bool 9 is off
    // and the first byte is the highest, bool 0 is on and the last one is.
    TestProgram("_BTF 0,1,0,1,2,3,0,9; _BTF 0,1,3,2,1,0,1,0").scan();
    EXPECT_EQ(FD[0], 1.0f);
    EXPECT_EQ(FD[1], 1.0f);
}

TEST(Values, TheOutputNotSelectedKeepsItsValueUnlessCleared) {
    B[0] = BOOL_ON; // enable; 2 and 3 clear, 4 selects
    FS[0] = 5;
    TestProgram program("_OSEL 0,1,2,3,4,0,0,1");
    program.scan();
    B[4] = BOOL_ON;
    FS[0] = 6;
    program.scan();
    EXPECT_EQ(FD[0], 5);
    EXPECT_EQ(FD[1], 6);
    B[2] = BOOL_ON;
    program.scan();
    EXPECT_EQ(FD[0], 0);
}

TEST(Values, LongValuesAreZeroInTheFirstScanOfAProgram) {
    // The text lists three groups of four inputs from FS and four outputs in LD, with equal
    // numbers, so FS 11 goes to LD 11. FS 20 is the common factor.
    std::string text = "_LONGVALUE 0,1,20";
    for (int i = 0; i < 3; ++i)
        for (int kind = 0; kind < 2; ++kind)
            for (int j = 0; j < 4; ++j)
                text += "," + std::to_string(4 * i + j);
    B[0] = BOOL_ON;
    FS[20] = 10;
    FS[0] = 1.27f;
    FS[11] = -1e20f;
    TestProgram program(text);
    nvol1131.sVar1131.ulNewProgram = FLAG_ON;
    // The 99 shows that the first scan really writes the 0.
    LD[0] = 99;
    program.scan();
    EXPECT_EQ(LD[0], 0);
    EXPECT_EQ(B[1], BOOL_OFF);
    nvol1131.sVar1131.ulNewProgram = FLAG_OFF;
    program.scan();
    // 1.27 * 10 = 12.7 is cut to 12, and -1e20 ends at the lowest signed 32-bit number.
    EXPECT_EQ(LD[0], 12);
    EXPECT_EQ(LD[11], 0x80000000);
}

} // namespace
