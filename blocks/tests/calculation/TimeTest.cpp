/*
 * Checks the timer block against time diagrams, then its sums, input combinations, failures and
 * resets. restart brings the input to 0 and reconfigures the block by way of OOS; play then feeds
 * IN_D1 one digit for each execution and collects the output and both times as strings of the same
 * length. Calls to play continue one another, so a timer runs on from one string into the next
 * until a restart. An execution is one second unless setPeriod says otherwise.
 */
#include "CoreTest.h"
#include "TestShell.h"
#include <blocks/names/Logic.h>

namespace {

using namespace names;

// Values of QUIES_OPT. When the input of a type 0 timer goes off, CLEAR puts the elapsed time back
// to 0 and HOLD leaves it. The sum of type 1 stays even under CLEAR.
constexpr std::uint8_t CLEAR = 1, HOLD = 2;

class Time : public CoreTest<kStimeBlock> {
protected:
    /// With PV 0.
    void restart(std::uint8_t type, float seconds, std::uint8_t quiescence = CLEAR) {
        // This execution ends what was being timed, so the first 1 after the restart is a rising
        // edge.
        signal(IN_D1, 0);
        block.execute();
        restartAsItIs(type, seconds, quiescence);
    }
    void restartAsItIs(std::uint8_t type, float seconds, std::uint8_t quiescence = CLEAR) {
        block.start(OOS);
        choose(TIMER_TYPE, type);
        choose(QUIES_OPT, quiescence);
        set(TIMER_SP, seconds);
        block.start();
    }
    /// A digit for each execution.
    struct Diagram {
        std::string out, elapsed, remaining;
    };
    Diagram play(std::string_view pv) {
        Diagram diagram;
        for (const char level : pv) {
            signal(IN_D1, level == '1');
            block.execute();
            diagram.out += std::to_string(discrete(OUT_D));
            // The columns line up only while the rounded times stay below 10.
            diagram.elapsed += std::to_string(std::lround(value(OUT_EXP)));
            diagram.remaining += std::to_string(std::lround(value(OUT_REM)));
        }
        return diagram;
    }
};

TEST_F(Time, FollowsItsDiagrams) {
    // A column is one execution, and the rise itself counts as 0. In the type 2 row with 2 s, the
    // longer pulse rises in column 5 and has run 2 s in column 7, where OUT_D is still 0; it turns
    // on in column 8. Type 4 delays the fall in the same way, but with 0 s it follows PV at once.
    const struct {
        std::uint8_t type, seconds, quiescence;
        const char *pv, *out, *elapsed, *remaining;
    } cases[] = {
        // clang-format off
        {0, 0, CLEAR, "0111001100",
                      "0111001100",
                      "0012000100", "0000000000"},
        {0, 0, HOLD,  "0111001100",
                      "0111001100",
                      "0012330122", "0000000000"},
        {1, 0, CLEAR, "0111001100",
                      "0111001100",
                      "0012333455", "0000000000"},
        {2, 2, CLEAR, "0110111110",
                      "0000000110",
                      "0010012340", "0210210000"},
        {3, 2, HOLD,  "0100111100",
                      "0000000100",
                      "2011012344", "0211210000"},
        {4, 2, CLEAR, "1001000001",
                      "1111111001",
                      "0010012340", "0210210000"},
        {4, 0, CLEAR, "1001",
                      "1001",
                      "0010", "0000"},
        {5, 2, CLEAR, "1101111010000",
                      "0000001111110",
                      "0100120000120", "2102100202100"},
        {5, 2, HOLD,  "1001111000001",
                      "0000001111000",
                      "0110122012330", "2112100210002"},
        {6, 4, CLEAR, "0101010000000",
                      "0111100000000",
                      "0012300000000", "0432100000000"},
        {6, 2, HOLD,  "1111001000",
                      "1100001100",
                      "0123440122", "2100002100"},
        {7, 3, CLEAR, "0101010000",
                      "0111111100",
                      "0010101200", "0323232100"},
        {7, 3, HOLD,  "1010000",
                      "1111100",
                      "0101233", "3232100"},
        // clang-format on
    };
    // Type 6 with 4 s stays on for four executions although PV rises again meanwhile. Type 7 with
    // 3 s begins anew at each rise, so rises in columns 2, 4 and 6 keep it on through column 8.
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        restart(c.type, c.seconds, c.quiescence);
        const Diagram diagram = play(c.pv);
        EXPECT_EQ(diagram.out, c.out);
        EXPECT_EQ(diagram.elapsed, c.elapsed);
        EXPECT_EQ(diagram.remaining, c.remaining);
    }
}

TEST_F(Time, SumsTheHoursOfYearsWithoutLoss) {
    setPeriod(0.2f);
    for (const float days : {0, 1, 30, 100, 3650}) {
        restart(1, 0);
        block.at<FloatStatus>(OUT_EXP).value = days * 86400;
        for (int i = 0; i < 10; ++i) { // a tenth of an hour, and a pause
            signal(IN_D1, 1);
            // The rise adds nothing and the fall adds the last step, so this gives 1800 * 0.2 =
            // 360 s. At 3650 days neighbouring floats are 32 s apart, and steps of 0.2 s would
            // vanish from OUT_EXP alone.
            block.execute(1800);
            signal(IN_D1, 0);
            block.execute(7);
        }
        EXPECT_EQ(value(OUT_EXP), days * 86400 + 3600) << days;
        EXPECT_EQ(value(OUT_REM), 0);
    }
    // What was left of the sum is no timer.
    block.start(MAN);
    choose(TIMER_TYPE, 0);
    block.execute();
    EXPECT_EQ(value(OUT_REM), 0);
}

TEST_F(Time, CombinesItsConnectedInputs) {
    options(INVERT_OPTS, 1 << 2);
    block.start(MAN);
    const std::pair<std::uint8_t, std::string> cases[] = {
        {0, "0001"},  {1, "0111"},  {2, "0011"},  {3, "0001"},  {21, "0100"},
        {22, "0010"}, {23, "0001"}, {40, "1010"}, {41, "0101"},
    };
    // The digits are PV_D with 0 to 3 inputs on: type 0 wants all of them, 1 to 3 at least that
    // many, 21 to 23 exactly 1 to 3, 40 an even and 41 an odd number.
    for (const auto& [type, expected] : cases) {
        choose(COMB_TYPE, type);
        std::string byCount;
        for (int on = 0; on <= 3; ++on) {
            // A 2 counts as off. IN_D3 is inverted by bit 2, so it is given the opposite level.
            signal(IN_D1, on >= 1 ? 1 : 2);
            signal(IN_D2, on >= 2);
            signal(IN_D3, on < 3);
            block.execute();
            byCount += std::to_string(discrete(PV_D));
        }
        EXPECT_EQ(byCount, expected) << int{type};
    }
    EXPECT_EQ(status(OUT_D), GOOD | CONSTANT);
}

TEST_F(Time, AFailedInputStopsItAndLeavesTheTimesUncertain) {
    restart(1, 3);
    play("111");
    // Time stops at 2 and later goes on from there. The gap makes OUT_EXP uncertain, but the
    // recovery is no new start, so N_START ends at 2.
    signal(IN_D2, 0, BAD_NO_COMMUNICATION);
    EXPECT_EQ(play("11").elapsed, "22");
    EXPECT_EQ(status(OUT_D), BAD);
    signal(IN_D2, 0);
    EXPECT_EQ(play("1").elapsed, "3");
    EXPECT_EQ(status(OUT_EXP), UNCERTAIN | HIGH_LIMITED);
    play("01");
    EXPECT_EQ(status(OUT_REM), GOOD | LOW_LIMITED);
    EXPECT_EQ(block.at<be16>(N_START), 2);

    play("0");
    signal(IN_D1, 0, BAD_NO_COMMUNICATION);
    // restart would put a good 0 into IN_D1 and so remove the failure this case needs.
    restartAsItIs(4, 3);
    EXPECT_EQ(play("1").out, "1") << "an off-delay is on while its contact is";
}

TEST_F(Time, ATimeThatAFailureHasCutIsKnownAgainWhenItIsCleared) {
    const auto statusAfterFailure = [this](std::uint8_t type, const char* before,
                                           const char* behind) {
        restart(type, 9);
        play(before);
        signal(IN_D2, 0, BAD_NO_COMMUNICATION);
        play("1");
        signal(IN_D2, 0);
        play(behind);
        return status(OUT_EXP);
    };
    // The fall clears the time of type 0 and the doubt with it; an idle input does not clear the
    // sum of type 1.
    EXPECT_EQ(statusAfterFailure(0, "11", "1"), UNCERTAIN);
    EXPECT_EQ(statusAfterFailure(0, "11", "10"), GOOD);
    EXPECT_EQ(statusAfterFailure(1, "0", "0"), UNCERTAIN) << "a sum lacks time also while it is 0";
}

TEST_F(Time, RestartsOnceForAResetThatAHostWrites) {
    restart(2, 1);
    play("1111");
    accept(RESET_IN, 2, std::uint8_t{1});
    // OUT_D drops one execution after the reset and returns once the delay has run again.
    EXPECT_EQ(play("1111").out, "1011");
    EXPECT_EQ(discrete(RESET_IN), 0);
    EXPECT_EQ(block.at<be16>(N_START), 0);
}

TEST_F(Time, AVoteTripsWithoutTheSwitchUnderRepair) {
    testShell::inputsLinked = true;
    choose(COMB_TYPE, 2);
    restart(2, 1);
    signal(IN_D2, 1);
    signal(IN_D3, 0, BAD_OUT_OF_SERVICE);
    EXPECT_EQ(play("1111").out, "0011");
    EXPECT_EQ(status(OUT_D), GOOD);
}

TEST_F(Time, AConditionUnderRepairDoesNotHideThatAnotherIsLost) {
    testShell::inputsLinked = true;
    choose(COMB_TYPE, 0);
    signal(IN_D2, 1, BAD_OUT_OF_SERVICE);
    restart(0, 0);
    // With IN_D1 on, the result hangs on IN_D2 and is BAD; with IN_D1 off it is 0 whatever IN_D2
    // says.
    play("11");
    EXPECT_EQ(status(OUT_D), BAD);
    EXPECT_EQ(play("00").out, "00");
    EXPECT_EQ(status(OUT_D), GOOD);
}

TEST_F(Time, AResetThatLastsWhileItsSourceIsOutOfServiceCountsOnce) {
    testShell::inputsLinked = true;
    signal(RESET_IN, 1, BAD_OUT_OF_SERVICE);
    restart(2, 1);
    std::string out;
    for (int i = 0; i < 4; ++i) {
        signal(RESET_IN, 1, BAD_OUT_OF_SERVICE); // by its link
        out += play("1").out;
    }
    // A reset taken anew in each execution would hold the delay at its start and give 0000.
    EXPECT_EQ(out, "0011");
}

TEST_F(Time, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 8 9 15 16 17 18 21 23 24 25 | 1 10 11 12 | "
                       "1 5 6 7 8 9 15 16 17 18 21 22 23 24 25 | 1 3 4 13 14 19 20 26 27");
}

} // namespace
