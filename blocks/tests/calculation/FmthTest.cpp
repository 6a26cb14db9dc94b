/*
 * Checks the formula block, whose program is text in its expression parameters. Formulas feeds the
 * inputs, starts the block, writes the lines and orders ACTIVATE, which checks the text; then it
 * executes the program once. A test reads the outputs or the error report and may stop, change and
 * activate the program again. Values that a program adds to itself show how often it was executed
 * to its end.
 */
#include "TestBlocks.h"
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

#include <gtest/gtest.h>
#include <random>

namespace {

using namespace names;
using Lines = std::vector<std::string>;
using Report = std::array<int, 3>; ///< code, line and column
// Written to OP_CMD_FMTH as orders; RUNNING is what it shows while a program is accepted.
enum : std::uint8_t { STOP = 0, ACTIVATE = 1, RESTORE = 2, RUNNING = 3, CLEAR = 4 };

/// In Auto, with AI1 20, AI10 3 and DI2 1.
struct Formulas : LoneBlock {
    // One execution is over when a test begins, so a line such as AO1 = AO1 + 1 has already given
    // 1. The lines are written before ACTIVATE, as a running program refuses changes.
    explicit Formulas(const Lines& lines) : LoneBlock(kFmthBlock) {
        at<FloatStatus>(IN_1) = {GOOD, 20.0f};
        at<FloatStatus>(IN_10) = {GOOD, 3.0f};
        at<DiscreteStatus>(IN_D2) = {GOOD, 1};
        start();
        for (std::size_t i = 0; i < lines.size(); ++i)
            edit(i, lines[i]);
        command(ACTIVATE);
        execute();
    }
    // The parameters of the lines follow one another from EXPRESSION_1, so a line is found by its
    // offset from there, counted from 0.
    int edit(std::size_t line, const std::string& text) {
        const ParameterName name = kFmthBlock.find(kFmthBlock.indexOf(EXPRESSION_1) + line)->name;
        return write(name, Text<100>::of(text));
    }
    void command(std::uint8_t order) { write(OP_CMD_FMTH, order); }
    bool runs() { return at<std::uint8_t>(OP_CMD_FMTH) == RUNNING; }
    float out(ParameterName name = OUT_1) { return at<FloatStatus>(name).value; }
    // Three zeros mean that there is no error.
    Report report() {
        return {at<std::uint8_t>(ERROR_CODE), at<std::uint8_t>(ERROR_LINE),
                at<std::uint8_t>(ERROR_COL)};
    }
};

// A power binds more tightly than a sign and groups from the right: -2 ^ 2 is -4 and 2 ^ 3 ^ 2 is
// 2 ^ 9. A half is rounded down, 2.5 to 2 and -2.5 to -3, which gives 20 - 3 + 1 = 18. A discrete
// variable keeps the low octet: 300.9 becomes 300 - 256 = 44, and -1 becomes 255.
TEST(Fmth, Computes) {
    // An = in a condition compares, elsewhere it assigns and has the assigned value. Followed by a
    // further comparison it assigns even there: AA1 = 5 > 4 stores 5 and is true, so the sum is 1
    // + 5. Both branches of an if are worked out, whichever is taken: 5 + AA1 5 + AA2 6 = 16.
    const std::pair<const char*, float> cases[] = {
        {"2 + 3 * 4 ^ 2", 50},
        {"-2 ^ 2", -4},
        {"2 ^ 3 ^ 2", 512},
        {"10 - 4 - 3", 3},
        {"12 / 3 / 2 * -(1 + 1)", -4},
        {".5 + 5. + 1.25", 6.75f},
        {"AI1 * AI10 + DI2 + MC", 62},
        {"round(2.5) * 10 + round(-2.5) + round(0.6)", 18},
        {"abs(-2) + ceil(1.1) * 10 + floor(1.9) * 100", 122},
        {"sin(PI / 2) + cos(0) + tan(PI / 4) + exp(1) / E", 4},
        {"asin(1) + acos(-1) - 1.5 * PI", 0},
        {"log(8; 2)", 3},
        {"if(AI1 > 10; 1; 2)", 1},
        {"if(AI1 >= 20; 1; 0) + if(AI1 < = 20; 2; 0) + if(AI1 <> 20; 4; 0) + if(AI1 < 20; 8; 0)",
         3},
        {"if(AI1 = 20; 1; 0) + if(-1; 2; 0) + if(0.1; 4; 0)", 5},
        {"if(AA1 = 5; 1; 2) + AA1", 2},
        {"if(AA1 = 0; 1; 2)", 1},
        {"if(1 + AA1 = 1; 1; 2) + AA1", 1},
        {"if(AA1 = 5 > 4; 1; 2) + AA1", 6},
        {"if(1; AA1 = 5; AA2 = 6) + AA1 + AA2", 16},
        {"and(1; AI1 > 5) + 2 * and(1; 1; 0) + 4 * or(0; 0; DA1 = 0) + 8 * or(0; 0)", 5},
        {"good(AI1S) + 2 * bad(AI2S) + 4 * uob(UNC) + 8 * uog(BAD) + 16 * good(DI2S)", 23},
        {"(DO1 = -1) * 0 + DO1", 255},
        {"(DA10 = 300.9) * 0 + DA10", 44},
        {"(AO2S = 10 ^ 20) * 0 + AO2S", 255},
        {"(AA20 = 1.5) + AA20 + GOOD", 131},
    };
    for (const auto& [expression, value] : cases) {
        Formulas fmth({std::string("AO1 = ") + expression});
        EXPECT_EQ(fmth.report(), Report{}) << expression;
        EXPECT_NEAR(fmth.out(), value, 1e-5) << expression;
    }
}

TEST(Fmth, ReportsLineAndColumn) {
    const std::pair<Lines, Report> cases[] = {
        {{"AX1 = 1"}, {1, 1, 1}},
        {{"AO1 = AI0"}, {1, 1, 3}},
        {{"", "AO1 = sqrt(4)"}, {2, 2, 3}},
        {{"AO1 = 3 $"}, {2, 1, 4}},
        {{"AO1 = ."}, {2, 1, 3}},
        {{"", "", "", "AO1 = = 1"}, {7, 4, 4}},
        {{"AO1 = AI1 > 5"}, {7, 1, 5}},
        {{"AO1 = AA25"}, {7, 1, 5}},
        {{"AI1 = 5"}, {7, 1, 3}},
        {{"AO1 = (1"}, {7, 1, 6}},
        {{"AO1 = 1)"}, {7, 1, 5}},
        {{"AO1 = if(1; 2)"}, {7, 1, 9}},
        {{"AO1 = abs(1; 2)"}, {7, 1, 7}},
        {{"AO1 = if(1 < 2 < 3; 1; 2)"}, {7, 1, 9}},
        {{"AO1 = good(1)"}, {7, 1, 6}},
        {{"AO1 = 1 # note", "AO2 = 2"}, {7, 2, 2}},
        {{"# one", "# two", "AO1 = 1"}, {7, 2, 2}},
        {{"", "", "", "", "", "", "", "", "", "AO1 = 1 + #"}, {7, 10, 6}},
        {{"", "AO1 = 1 / 0 + 2"}, {3, 2, 7}},
        {{"AO1 = 1 + #", "log(8; 1)"}, {4, 1, 7}},
        {{"AO1 = (0 - 4) ^ 0.5 + 2 ^ 2"}, {5, 1, 11}},
        {{"AO1 = asin(2)", "AO2 = 1 / 0"}, {6, 1, 7}},
    };
    for (const auto& [lines, report] : cases) {
        Formulas fmth(lines);
        EXPECT_EQ(fmth.report(), report) << lines.back();
        // Codes 3 to 6 come from executing an accepted program, which goes on running. The other
        // codes here come from the check and keep the program from starting.
        EXPECT_EQ(fmth.runs(), report[0] >= 3 && report[0] <= 6) << lines.back();
    }
}

TEST(Fmth, AStatementGoesOnInTheNextLine) {
    // A # at the end of an unfinished statement joins the next line to it: 1 + 2 = 3, doubled by
    // the last line.
    EXPECT_EQ(Formulas({"# a comment", "AO1 = 1 + # another", "2", "AO1 = AO1 * 2"}).out(), 6);
    Formulas unfinished({"AO1 = 1 + #"});
    // Accepted, as a later line could still finish it, but nothing is assigned. In the tenth line
    // the same text is refused.
    EXPECT_TRUE(unfinished.runs());
    EXPECT_EQ(unfinished.out(), 0);
}

TEST(Fmth, TakesTheLongestAndDeepestTexts) {
    // Cuts the text into pieces of 99 characters, and the # that joins a piece to the next fills
    // the line to its 100. Ten lines thus hold up to 990 characters, and the texts below come
    // close to that.
    const auto joined = [](const std::string& text) {
        Lines lines;
        for (std::size_t i = 0; i < text.size(); i += 99)
            lines.push_back(text.substr(i, 99) + (i + 99 < text.size() ? "#" : ""));
        return lines;
    };
    std::string powers = "AO1=1";
    while (powers.size() < 988)
        powers += "^1";
    EXPECT_EQ(Formulas(joined(powers)).out(), 1);
    EXPECT_EQ(Formulas(joined("AO1=" + std::string(490, '(') + "7" + std::string(490, ')'))).out(),
              7);
    EXPECT_EQ(Formulas(joined("AO1=" + std::string(984, '-') + "7")).out(), 7);
    EXPECT_EQ(Formulas(joined(std::string(990, '('))).report()[0], 7);
    EXPECT_EQ(Formulas({std::string(95, ' ') + "AO1=7"}).out(), 7);
}

/// The sanitizers judge.
TEST(Fmth, SurvivesAnyWords) {
    const char* words[] = {"1", "AA1", "AA1", "DO1", "AI2S", "=",    "=",    "+",
                           "-", "/",   "^",   "(",   ")",    ")",    ";",    ";",
                           "<", ">",   "if(", "or(", "log(", "abs(", "bad(", "#"};
    // A fixed seed, so that a failure can be repeated.
    std::minstd_rand random(1);
    Formulas fmth({});
    int accepted = 0;
    for (int i = 0; i < 30'000; ++i) {
        fmth.command(STOP);
        std::string line;
        for (auto count = 1 + random() % 9; count > 0; --count)
            line += words[random() % std::size(words)];
        fmth.edit(0, line);
        fmth.command(ACTIVATE);
        fmth.execute();
        accepted += fmth.runs();
    }
    // Lines that the check refuses are not executed, so enough of them have to be accepted for the
    // test to reach the execution too.
    EXPECT_GT(accepted, 1000);
}

TEST(Fmth, AFailedExecutionLeavesNothing) {
    Formulas fmth({"AO1 = AI1 * 2", "AA1 = AA1 + 1", "AO2 = 60 / AI10"});
    fmth.at<FloatStatus>(IN_1).value = 30.0f;
    fmth.at<FloatStatus>(IN_10).value = 0.0f;
    // The third line divides by zero. AO1 keeps the 40 of the first execution instead of 60, and
    // AA1 is still 1 after two more.
    fmth.execute(2);
    EXPECT_EQ(fmth.out(), 40);
    EXPECT_EQ(fmth.out(OUT_2), 20);
    EXPECT_EQ((fmth.at<std::array<befloat, 20>>(FAUX)[0]), 1);
    EXPECT_EQ(fmth.report()[0], 3);

    // After this write the same failure shows otherwise: AO1 takes its 60 and AO2 falls to 0.
    fmth.write(ALERT_KEY, std::uint8_t{50});
    fmth.execute();
    EXPECT_EQ(fmth.out(), 60);
    EXPECT_EQ(fmth.out(OUT_2), 0);
    EXPECT_EQ(fmth.report()[0], 3);
    // With a divisor again, the next execution clears the report without an order.
    fmth.at<FloatStatus>(IN_10).value = 1.0f;
    fmth.execute();
    EXPECT_EQ(fmth.report(), Report{});
}

TEST(Fmth, AnUnknownWordNeverRunsAsHalfALine) {
    Formulas fmth({"AO1 = 100 * 1,8 + 32", "AO2 = 1"});
    EXPECT_EQ(fmth.report(), (Report{2, 1, 6}));
    EXPECT_FALSE(fmth.runs());
    // CLEAR takes the report but not the text: ACTIVATE checks it again and finds the comma, word
    // 6, before an execution.
    fmth.command(CLEAR);
    fmth.command(ACTIVATE);
    EXPECT_EQ(fmth.report(), (Report{2, 1, 6}));
}

TEST(Fmth, OutputsGetTheWorstStatusUnlessTheProgramKnowsBetter) {
    Formulas fmth({"AO2S = GOOD", "AO1 = AO1 + 1"});
    // No line asks for DI4, yet its status reaches AO1. AO2 has its status from the program.
    fmth.at<DiscreteStatus>(IN_D4).status = UNCERTAIN;
    fmth.execute();
    EXPECT_EQ(fmth.at<FloatStatus>(OUT_1).status, UNCERTAIN);
    EXPECT_EQ(fmth.at<FloatStatus>(OUT_2).status, GOOD);
    fmth.start(MAN);
    EXPECT_EQ(fmth.at<DiscreteStatus>(OUT_D2).status, GOOD | CONSTANT);
    EXPECT_EQ(fmth.out(), 2);
}

TEST(Fmth, ComesBackFromOutOfServiceWithWhatItComputesFromWhatIsThere) {
    // The first execution after OOS still counts as Man. A usable input gives its result at once,
    // a lost one leaves the last value, 20, as a constant. AO2 takes 30 even then, because its
    // line sets the status itself.
    const struct {
        std::uint8_t input;
        FloatStatus first; ///< in Man
    } cases[] = {
        {GOOD, {GOOD, 30.0f}},
        {UNCERTAIN, {UNCERTAIN, 30.0f}},
        {BAD_NO_COMMUNICATION, {GOOD | CONSTANT, 20.0f}},
    };
    for (const auto& [input, first] : cases) {
        Formulas fmth({"AO1 = AI1", "AO2 = AI1", "AO2S = GOOD"});
        fmth.start(OOS);
        fmth.at<FloatStatus>(IN_1) = {input, 30.0f};
        fmth.mode().target = AUTO;
        fmth.execute();
        EXPECT_EQ(fmth.out(), first.value) << int{input};
        EXPECT_EQ(fmth.at<FloatStatus>(OUT_1).status, first.status) << int{input};
        EXPECT_EQ(fmth.out(OUT_2), 30) << "it knows better";
    }

    Formulas motor({"DO1 = DI1"});
    motor.start(OOS);
    motor.at<DiscreteStatus>(IN_D1) = {GOOD, 1};
    motor.mode().target = AUTO;
    // A discrete output keeps its old value for one execution more, then follows its input.
    for (const int on : {0, 1}) {
        motor.execute();
        EXPECT_EQ(motor.at<DiscreteStatus>(OUT_D1).value, on) << "what locks it has to hear of it";
    }
}

TEST(Fmth, ALostLinkCountsWhileALineAsksForItsInput) {
    // AI2 and DI4 are lost. The status falls when a line names one of them, even if it asks for
    // the status alone, and it falls for AO1 also where DO1 is the one assigned.
    const std::pair<const char*, std::uint8_t> cases[] = {
        {"AO1 = AI1 + AI3 + DI2 + AA2", GOOD},
        {"AO1 = AI1 + #", GOOD},
        {"AO1 = (AI1 + AI2) / 2", BAD_NOT_CONNECTED},
        {"AO1 = if(good(AI2S); 1; 0)", BAD_NOT_CONNECTED},
        {"DO1 = DI4", BAD_NOT_CONNECTED},
        {"DO1 = bad(DI4S)", BAD_NOT_CONNECTED},
    };
    for (const auto& [line, status] : cases) {
        Formulas fmth({line});
        fmth.at<FloatStatus>(IN_2).status = BAD_NOT_CONNECTED;
        fmth.at<DiscreteStatus>(IN_D4).status = BAD_NOT_CONNECTED;
        fmth.execute();
        EXPECT_EQ(fmth.at<FloatStatus>(OUT_1).status, status) << line;
    }
}

TEST(Fmth, TheRunningCopyChangesOnlyByACheckThatPasses) {
    Formulas fmth({"AO1 = AO1 + 1"});
    EXPECT_EQ(fmth.edit(0, "AO1 = 5"), WRITE_WRONG_MODE);
    // The text that is already there may be written to a running program, as it changes nothing.
    EXPECT_EQ(fmth.edit(0, "AO1 = AO1 + 1"), WRITE_DONE);
    fmth.command(STOP);
    fmth.edit(0, "AO1 = +");
    fmth.command(ACTIVATE);
    fmth.execute();
    EXPECT_FALSE(fmth.runs());
    EXPECT_EQ(fmth.report()[0], 7);
    fmth.command(CLEAR);
    EXPECT_EQ(fmth.report(), Report{});

    // Brings back the text that last passed the check, in place of the refused one. The copy
    // outlasts a power-up, and AO1 goes on from 1 to 2, since the refused text assigned nothing.
    fmth.command(RESTORE);
    kFmthBlock.init(fmth.block(), FBInitKind::PowerUp);
    fmth.execute();
    EXPECT_EQ(fmth.out(), 2);
    EXPECT_TRUE(fmth.at<Text<100>>(EXPRESSION_1).view().starts_with("AO1 = AO1 + 1 "));
}

} // namespace
