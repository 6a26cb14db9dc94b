/*
 * Runs a setpoint program through its segments and checks the output, the position and the state
 * after each execution. A test writes a recipe, starts it by command or signal, then disturbs it
 * by a pause, a change of mode, a request from the downstream block or a new recipe. The expected
 * courses follow from the fixture's recipe unless the test writes another. What a test writes
 * stays for its later steps, so their order matters.
 */
#include "CoreTest.h"
#include "TestShell.h"
#include <blocks/names/Control.h>

namespace {

using namespace names;

enum : std::uint8_t { RESET_PROGRAM = 1, START_PROGRAM, NEXT_SEGMENT, REPEAT_SEGMENT };
enum : std::uint8_t { READY = 1, RUNNING, PAUSED, FINISHED };

/// From 0 to 100 in 4 s, level for 2 s, and to 200 in 10 s.
class Spg : public CoreTest<kEspgBlock> {
protected:
    Spg() {
        // A segment runs from its own start value to the next one, so three durations need four
        // values. Points that a later, shorter list doesn't name keep what they had.
        setPoints(START_VAL, {0, 100, 100, 200});
        setPoints(DURATION, {4, 2, 10});
        feed(BKCAL_IN, 0, GOOD_CASCADE);
        block.start();
    }
    void command(std::uint8_t value) {
        choose(OP_CMD_SPG, value);
        block.execute();
    }
    // Resets first, so that a program still under way can start anew. The measured value is fed
    // before that, because the start takes it up.
    void startAt(std::uint8_t type, float measured, std::uint8_t quality = GOOD) {
        choose(START_TYPE, type);
        feed(BKCAL_IN, measured, quality);
        command(RESET_PROGRAM);
        command(START_PROGRAM);
    }
    /// The next execution is the first that moves again.
    void resume() {
        // Neither of these two executions moves the program: one runs in Man with what the test
        // has written, the other changes to AUTO.
        block.execute();
        block.mode().target = AUTO;
        block.execute();
    }
    int state() { return block.at<std::uint8_t>(SPG_STATE); }
    Values position() { return {value(OUT_1), value(TIME_POSN), value(TIME_POSN_T)}; }
};

TEST_F(Spg, RunsItsProfileFromARisingStart) {
    EXPECT_EQ(state(), READY);
    signal(START, 1);
    // A start by signal shows the first value in its own execution. After command(), which already
    // executes once, a course begins with 25 instead.
    expectCourse(OUT, {0, 25, 50, 75, 100});
    EXPECT_EQ(position(), (Values{2, 0, 4}));
    expectCourse(OUT, {100, 100, 110});
    block.execute(12);
    EXPECT_EQ(state(), FINISHED);
    EXPECT_EQ(position(), (Values{3, 10, 16}));
    EXPECT_EQ(value(OUT), 200);

    choose(AUTO_CYCLE, 1);
    expectCourse(OUT, {0, 25});
    command(RESET_PROGRAM);
    expectCourse(OUT, {0, 0});
    EXPECT_EQ(state(), READY);
}

TEST_F(Spg, CarriesAnOverrunAndEndsOnItsLastValue) {
    setPeriod(3);
    command(START_PROGRAM);
    expectCourse(TIME_POSN_T, {3, 4, 6, 9, 12, 16});

    setPoints(DURATION, {4, 0});
    command(RESET_PROGRAM);
    command(START_PROGRAM);
    // One period of 3 s covers 3/4 of the first segment, hence 75, and the next one stops at 100
    // instead of passing it.
    expectCourse(OUT, {75, 100});
    signal(PAUSE, 1);
    block.execute();
    signal(PAUSE, 0);
    expectCourse(OUT, {100, 100, 100});
}

TEST_F(Spg, PausesForItsInputAndForADeviation) {
    command(START_PROGRAM);
    block.execute();
    signal(PAUSE, 1);
    expectCourse(OUT, {25, 25});
    EXPECT_EQ(block.at<std::uint8_t>(PAUSE_CAUSE), 2);
    signal(PAUSE, 0);
    accept(ALARM_SUM, 4, bits16{0});
    set(DV_LO_LIM, -30);
    // The first execution only releases the pause. At 25 the process at 0 lies 25 below, within
    // the limit of 30, but at 50 it lies too far below and the program stops.
    expectCourse(OUT, {25, 50, 50, 50});
    EXPECT_EQ(block.at<std::uint8_t>(PAUSE_CAUSE), 4);
    feed(BKCAL_IN, 50, GOOD_CASCADE);
    expectCourse(OUT, {50, 75});
}

TEST_F(Spg, ADeviationHoldsItsTimeAndNotItsOutput) {
    accept(ALARM_SUM, 4, bits16{0});
    set(DV_LO_LIM, -30);
    set(DV_HI_LIM, 30);
    const auto mistake = [this](float value) {
        accept(START_VAL, 2, befloat{value});
        accept(START_VAL, 3, befloat{value});
    };
    feed(BKCAL_IN, 90, GOOD_CASCADE);
    block.start(MAN);
    resume();
    EXPECT_EQ(state(), READY) << "also where the process is warm";

    setPoints(START_VAL, {80});
    command(START_PROGRAM);
    block.execute(4);
    mistake(850);
    expectCourse(OUT, {850, 850, 850});
    signal(PAUSE, 1);
    mistake(100);
    // A pause by the input freezes the output too, so the corrected 100 shows only after its
    // release.
    expectCourse(OUT, {850});
    signal(PAUSE, 0);
    expectCourse(OUT, {100, 100, 100});
    // Eleven executions have followed the start, yet only 6 s have passed in the program.
    EXPECT_EQ(position(), (Values{3, 0, 6}));

    set(BAL_TIME, 10); // a return aims at the corrected value, in the time that is left
    block.start(MAN);
    mistake(850);
    resume();
    // The return covers 750 in 10 s, which makes the first step 75.
    expectCourse(OUT, {175, 175});
    mistake(95);
    // From 175 to 95 in the 9 s that are left is 80 / 9 = 8.8889 a second.
    expectCourse(OUT, {166.1111f, 157.2222f});
    block.execute(6);
    // The third segment now starts at 95 and rises by (200 - 95) / 10 = 10.5 a second.
    expectCourse(OUT, {103.8889f, 95, 105.5f});
}

TEST_F(Spg, ReturnsToItsProfileWithinTheBalanceTime) {
    set(BAL_TIME, 4);
    command(START_PROGRAM);
    block.execute(7);
    feed(BKCAL_IN, 30, INITIALIZATION_REQUEST);
    expectCourse(OUT, {30});
    EXPECT_EQ(status(OUT), INITIALIZATION_ACKNOWLEDGE);
    feed(BKCAL_IN, 30, GOOD_CASCADE);
    // The program waits at 7 s, where its value is 110, while the output returns by (110 - 30) / 4
    // = 20 a second. Only then does its time go on.
    expectCourse(OUT, {30, 50, 70, 90, 110, 120, 130});
    EXPECT_EQ(position(), (Values{3, 3, 9}));
}

TEST_F(Spg, AnswersTheBlockBehindItAlsoInReset) {
    block.start(OOS);
    signal(RESET_IN, 1);
    feed(BKCAL_IN, 30, INITIALIZATION_REQUEST);
    block.mode().target = AUTO;
    expectCourse(OUT, {30});
    EXPECT_EQ(status(OUT), INITIALIZATION_ACKNOWLEDGE);
    EXPECT_EQ(state(), READY);
    feed(BKCAL_IN, 30, GOOD_CASCADE);
    // In reset the output goes back to the first value of the recipe once the request is over.
    expectCourse(OUT, {0, 0});
    EXPECT_EQ(status(OUT), GOOD_CASCADE);
    EXPECT_EQ(status(STEP_POSN), GOOD);
}

TEST_F(Spg, AWrittenBalanceTimeIsForTheNextBalance) {
    set(BAL_TIME, 10);
    command(START_PROGRAM);
    block.execute(5);
    block.start(MAN);
    setValue(OUT, 50);
    resume();
    expectCourse(OUT, {55, 60});
    set(BAL_TIME, 1);
    // The balance under way keeps its 5 a second, (100 - 50) / 10, although one of 1 s would have
    // arrived in the next execution.
    expectCourse(OUT, {65, 70, 75, 80, 85, 90, 95, 100, 100});
}

TEST_F(Spg, ReturnsToWhereverItsPositionWasPut) {
    setPoints(START_VAL, {20});
    set(BAL_TIME, 4);
    command(START_PROGRAM);
    block.execute(3);
    for (const bool throughDownstream : {false, true}) {
        // Segment 0 counts as the first one, so both give the same course.
        for (const std::uint8_t segment : {0, 1}) {
            block.start(throughDownstream ? OOS : MAN);
            setValue(OUT, 80);
            accept(STEP_POSN, 2, segment);
            if (throughDownstream) {
                feed(BKCAL_IN, 80, INITIALIZATION_REQUEST);
                block.start(AUTO);
                feed(BKCAL_IN, 80, GOOD_CASCADE);
                block.execute();
            } else {
                resume();
            }
            // The return takes (80 - 20) / 4 = 15 a second down to the start of segment 1, from
            // where the program climbs by 20.
            expectCourse(OUT, {65, 50, 35, 20, 40, 60});
        }
    }
}

TEST_F(Spg, AFirstStartBalancesToTheFirstValue) {
    setPoints(START_VAL, {60});
    set(BAL_TIME, 2);
    command(RESET_PROGRAM);
    block.start(MAN);
    setValue(OUT, 20);
    accept(STEP_POSN, 2, std::uint8_t{2});
    block.execute();
    // Moving the position away and back before the start must not lose the balance to the first
    // value.
    accept(STEP_POSN, 2, std::uint8_t{0});
    resume();
    command(START_PROGRAM);
    // The balance takes (60 - 20) / 2 = 20 a second, then the segment (100 - 60) / 4 = 10.
    expectCourse(OUT, {40, 60, 70, 80});
}

TEST_F(Spg, APositionBehindItsLastSegmentIsItsEnd) {
    for (const float balance : {0.0f, 4.0f}) {
        SCOPED_TRACE(balance);
        set(BAL_TIME, balance);
        setPoints(DURATION, {4, 2, 10, 0});
        command(RESET_PROGRAM);
        command(START_PROGRAM);
        block.execute(16);
        EXPECT_EQ(state(), FINISHED);

        // a recipe with fewer segments, of which the last one's old successor is left
        setPoints(DURATION, {4, 0, 0, 5});
        feed(BKCAL_IN, 200, INITIALIZATION_REQUEST);
        block.execute();
        feed(BKCAL_IN, 200, GOOD_CASCADE);
        // The zeros end the recipe before the fourth segment, so its 5 s are never run and the
        // output stays where it ended.
        expectCourse(OUT, {200, 200, 200, 200, 200, 200, 200, 200});
        EXPECT_EQ(state(), FINISHED);

        // put there by hand, while the program runs or before it starts
        for (const bool runs : {true, false}) {
            command(RESET_PROGRAM);
            if (runs)
                command(START_PROGRAM);
            block.execute(2);
            // This is 50 where the program ran for 2 s and 0 where it was only reset. A position
            // behind the end keeps this value instead of jumping to the recipe's last one.
            const float reached = value(OUT);
            block.start(MAN);
            setValue(TIME_POSN_T, 1000);
            resume();
            command(START_PROGRAM);
            expectCourse(OUT, Values(10, reached));
            EXPECT_EQ(state(), FINISHED);
        }
    }
    block.start(MAN);
    setValue(OUT, 80);
    accept(STEP_POSN, 2, std::uint8_t{7});
    resume();
    // The last pass of the loop left 0 as the reached value and 4 s as the balance time, so 80
    // returns by 20 a second.
    expectCourse(OUT, {60, 40, 20, 0, 0, 0});
    EXPECT_EQ(state(), FINISHED);
}

TEST_F(Spg, AnEndedProgramStaysSoWhateverItsRecipeBecomes) {
    // Interrupts the ended program in one of four ways, 0 by pause, 1 by the downstream block, 2
    // by Man and 3 by OOS, and puts in a longer recipe meanwhile. It then takes back all four
    // causes, whichever was used.
    const auto interrupt = [this](int way) {
        if (way == 0) {
            signal(PAUSE, 1);
        } else if (way == 1) {
            feed(BKCAL_IN, 200, INITIALIZATION_REQUEST);
        } else {
            block.start(way == 2 ? MAN : OOS);
        }
        block.execute(2);
        setPoints(START_VAL, {0, 100, 100, 600, 700, 800});
        setPoints(DURATION, {4, 2, 20, 5, 5});
        signal(PAUSE, 0);
        feed(BKCAL_IN, 200, GOOD_CASCADE);
        block.start(AUTO);
    };
    for (const float balance : {0.0f, 3.0f})
        for (const int way : {0, 1, 2, 3}) {
            SCOPED_TRACE(way);
            set(BAL_TIME, balance);
            setPoints(START_VAL, {0, 100, 100, 200});
            setPoints(DURATION, {4, 2, 10, 0, 0});
            command(RESET_PROGRAM);
            command(START_PROGRAM);
            block.execute(17);
            ASSERT_EQ(state(), FINISHED);
            interrupt(way);
            // The new recipe has more segments behind the old end, but an ended program doesn't
            // enter them.
            expectCourse(OUT, Values(30, 200));
            EXPECT_EQ(state(), FINISHED);

            block.start(MAN);
            setValue(OUT, 170);
            resume();
            block.execute(4);
            expectCourse(OUT, {200, 200}); // within the balance time
        }
    set(BAL_TIME, 0);
    block.start(MAN);
    accept(STEP_POSN, 2, std::uint8_t{4});
    resume();
    // An operator's move does take it out of its end: the fourth segment goes from 600 to 700 in 5
    // s, 20 a second.
    expectCourse(OUT, {620, 640});
    command(RESET_PROGRAM);
    command(START_PROGRAM);
    expectCourse(OUT, {25, 50});
}

TEST_F(Spg, ASegmentThatLosesItsDurationEndsItself) {
    const auto loseSecond = [this] { accept(DURATION, 2, befloat{0.0f}); };
    command(START_PROGRAM);
    block.execute(4);
    loseSecond();
    // A duration of 0 normally ends the recipe, but a segment that loses its time while it is
    // current passes on to the next one.
    expectCourse(OUT, {100, 100, 110, 120});

    for (const float balance : {0.0f, 1.0f}) {
        set(BAL_TIME, balance);
        setPoints(DURATION, {4, 2, 10});
        command(RESET_PROGRAM);
        command(START_PROGRAM);
        block.execute(4 + (balance != 0));
        block.start(MAN);
        setValue(OUT, 90);
        loseSecond();
        resume();
        expectCourse(OUT, {100, 100, 110, 120});
    }
}

TEST_F(Spg, GoesOnFromWhereItIsWithANewDuration) {
    // Brings the program to 5 s within its third segment, at 150, and changes the duration of that
    // segment there.
    const auto changeAt150 = [this](float duration) {
        setPoints(DURATION, {4, 2, 10});
        command(RESET_PROGRAM);
        command(START_PROGRAM);
        block.execute(11);
        EXPECT_EQ(value(OUT), 150);
        accept(DURATION, 3, befloat{duration});
    };
    changeAt150(15);
    // The remaining 50 is spread over the remaining 15 - 5 = 10 s, so there is no jump.
    expectCourse(OUT, {155, 160, 165});
    EXPECT_EQ(position(), (Values{3, 8, 14}));
    block.start(MAN);
    resume();
    expectCourse(OUT, {170});
    block.start(MAN);
    accept(DURATION, 3, befloat{21.0f});
    resume();
    // 9 s have passed at 170, which leaves 30 for 12 s, or 2.5 a second.
    expectCourse(OUT, {172.5, 175});
    block.execute(10);
    EXPECT_EQ(value(OUT), 200);
    EXPECT_EQ(position(), (Values{3, 21, 27}));

    changeAt150(4); // no faster than the new segment
    setPoints(DURATION, {4, 2, 4});
    // With 5 s gone of only 4 nothing is left to spread over, so it moves at the slope of the new
    // segment, 100 / 4 = 25 a second.
    expectCourse(OUT, {175, 200, 200});

    changeAt150(20);
    accept(DURATION, 3, befloat{10.0f});
    expectCourse(OUT, {160, 170});
    accept(DURATION, 3, befloat{0.0f});
    // Without a duration the segment finishes at the speed it had.
    expectCourse(OUT, {180, 190, 200, 200});

    changeAt150(1e30f); // a mistake, put right at once
    accept(DURATION, 3, befloat{10.0f});
    expectCourse(OUT, {160, 170});
    // The time already passed must survive the huge duration: 5 s and two executions make 7.
    EXPECT_EQ(position(), (Values{3, 7, 13}));
}

TEST_F(Spg, FollowsNewValuesOfItsRecipeButGoesOnInTheFirstSegment) {
    command(START_PROGRAM);
    block.execute();
    accept(START_VAL, 1, befloat{50.0f}); // for the next batch
    expectCourse(OUT, {50});
    accept(START_VAL, 2, befloat{200.0f});
    // From 50 the new end of 200 is reached in the 2 s left, by 75 a second.
    expectCourse(OUT, {125, 200});
    accept(START_VAL, 3, befloat{400.0f});
    expectCourse(OUT, {300});

    command(RESET_PROGRAM);
    accept(DURATION, 1, befloat{5.0f});
    block.start(MAN);
    EXPECT_EQ(value(PRE_OUT), 50);
    resume();
    command(START_PROGRAM);
    expectCourse(OUT, {80, 110});
    block.start(MAN);
    accept(START_VAL, 1, befloat{100.0f});
    resume();
    // In Man the new first value does count: 2 s into a segment from 100 to 200 in 5 s is 140, and
    // each second adds 20.
    expectCourse(OUT, {160, 180});
}

TEST_F(Spg, GoesOnFromWhereTheOperatorHasMovedIt) {
    command(START_PROGRAM);
    block.execute();
    EXPECT_EQ(block.write(OP_CMD_SPG, std::uint8_t{NEXT_SEGMENT}), WRITE_WRONG_MODE);
    block.start(MAN);
    // Two commands lead from segment 1 to 3, and the third has no further segment to go to.
    for (int i = 0; i < 3; ++i)
        command(NEXT_SEGMENT);
    EXPECT_EQ(position(), (Values{3, 0, 6}));
    resume();
    expectCourse(OUT, {110, 120, 130, 140, 150});

    block.start(MAN);
    command(REPEAT_SEGMENT);
    EXPECT_EQ(value(PRE_OUT), 100);
    // There are ten segments, so 11 is refused and the position stays as it was.
    EXPECT_EQ(block.write(STEP_POSN, 2, std::uint8_t{11}), WRITE_BAD_INDEX);
    accept(STEP_POSN, 2, std::uint8_t{1});
    setValue(TIME_POSN, 2);
    resume();
    expectCourse(OUT, {75, 100, 100, 100, 110});
}

TEST_F(Spg, FindsTheSegmentOfAWrittenTime) {
    block.start(MAN);
    const auto at = [this](float seconds) {
        setValue(TIME_POSN_T, seconds);
        block.execute();
        return position();
    };
    EXPECT_EQ(at(5), (Values{2, 0, 5}));
    // The recipe lasts 16 s, so a later time lies in the segment behind the last one. With all ten
    // in use there is none behind, and the number stays at 10.
    EXPECT_EQ(at(40), (Values{4, 0, 40}));
    setPoints(DURATION, Values(10, 2));
    EXPECT_EQ(at(1e9f), (Values{10, 2, 1e9f}));
}

TEST_F(Spg, StartsAtTheProcessValue) {
    startAt(2, 60);
    // Start type 2 replaces the first value by the measured one and keeps the duration: (100 - 60)
    // / 4 = 10 a second.
    expectCourse(OUT, {70, 80, 90, 100, 100});
    startAt(2, 60, BAD);
    expectCourse(OUT, {25, 50});
    EXPECT_EQ(status(OUT), GOOD);
    startAt(3, 25);
    // Start type 3 keeps the slope instead and enters the segment where it has the measured value,
    // here 25 after 1 s.
    EXPECT_EQ(position(), (Values{1, 1, 1}));
    expectCourse(OUT, {50, 75, 100, 100});
    startAt(3, 150);
    // A value above the segment's end comes down to it with the same slope, 25 a second.
    expectCourse(OUT, {125, 100, 100});

    command(RESET_PROGRAM);
    // The value changes after the reset, which shows that the start is what reads it.
    feed(BKCAL_IN, 50);
    command(START_PROGRAM);
    expectCourse(OUT, {75, 100, 100});
}

TEST_F(Spg, GoesOnAfterManFromWhereItIsAtOnce) {
    // These uneven numbers make a rounding error show that would otherwise hide in whole steps.
    constexpr float FROM = 20.1f, TO = 90.7f, TIME = 351, SLOPE = (TO - FROM) / TIME;
    setPoints(START_VAL, {FROM, TO, TO});
    setPoints(DURATION, {TIME});
    set(BAL_TIME, 20);
    setPeriod(0.2f);
    struct Case {
        std::uint8_t startType;
        float begin, slope;
    };
    for (const auto [startType, begin, slope] :
         {Case{1, FROM, SLOPE}, {2, 80, (TO - 80) / TIME}, {3, 80, SLOPE}, {3, 95, -SLOPE}}) {
        SCOPED_TRACE(begin);
        startAt(startType, begin, GOOD_CASCADE);
        for (int step = 1; step <= 20; ++step) {
            expectCourse(OUT, {begin + slope * 0.2f * step});
            // Passing through Man in every step must neither lose time nor begin a balance of 20
            // s, as the output has not been moved.
            block.start(MAN);
            resume();
        }
    }
    startAt(2, 80);
    block.start(MAN);
    setValue(TIME_POSN, 0);
    block.execute();
    EXPECT_EQ(value(PRE_OUT), FROM) << "an operator moves it to the recipe's value";
}

TEST_F(Spg, ANewRecipeInManKeepsTheStartAtTheProcess) {
    const struct {
        std::uint8_t startType;
        float measured, time;
        Values recipe;
        const ParameterName& changed;
        float first, out;
    } cases[] = {{3, 40, 60, {80, 82, 82}, START_VAL, 20, 40},
                 {2, 88, 33, {66, 62, 62}, DURATION, 5, 86}};
    for (const auto& one : cases) {
        setPoints(START_VAL, one.recipe);
        setPoints(DURATION, {one.time, 600});
        startAt(one.startType, one.measured);
        block.execute(3);
        block.start(MAN);
        accept(one.changed, 1, befloat{one.first});
        accept(START_VAL, 1, befloat{45.0f});
        resume();
        block.execute();
        // In the second case 88 falls by 26 / 33 a second to about 85 in four steps. Applying the
        // 5 s from the start on would give about 72 after only three, far outside the tolerance.
        EXPECT_NEAR(value(OUT), one.out, 2);
    }
}

TEST_F(Spg, ItsTimeGoesOnAfterWeeks) {
    setPoints(DURATION, {4e6f});
    setPeriod(0.1f);
    command(START_PROGRAM);
    block.start(MAN);
    // At 3e6 neighbouring floats lie 0.25 apart, so a period of 0.1 added to a float would vanish.
    // The 4000 executions must still add 400 s.
    setValue(TIME_POSN, 3e6f);
    resume();
    block.execute(4000);
    EXPECT_EQ(position(), (Values{1, 3000400, 3000400}));
    EXPECT_FLOAT_EQ(value(OUT), 75.01f);
}

TEST_F(Spg, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 15 17 18 20 21 22 23 24 25 26 31 | 1 8 9 11 12 19 | "
                       "1 5 6 7 14 15 17 18 20 21 22 23 24 25 26 31 | "
                       "1 3 4 10 13 16 27 28 32 33 34 35 36 37");
}

TEST_F(Spg, GoesOnOrStaysPausedWhenItsSignalsGoOutOfService) {
    testShell::inputsLinked = true;
    signal(START, 1);
    block.execute(2);
    for (const ParameterName input : {START, RESET_IN, PAUSE})
        signal(input, input == START, BAD_OUT_OF_SERVICE);
    // The signals keep their last meaning when they go out of service, so a running program moves
    // on from 25 to 50.
    expectCourse(OUT, {50});
    signal(PAUSE, 1);
    block.execute();
    signal(PAUSE, 1, BAD_OUT_OF_SERVICE);
    // For the same reason a pause stays in force, and only a good 0 releases it.
    expectCourse(OUT, {50, 50, 50});
    EXPECT_EQ(actual(), AUTO);
    signal(PAUSE, 0);
    expectCourse(OUT, {50, 75});
}

} // namespace
