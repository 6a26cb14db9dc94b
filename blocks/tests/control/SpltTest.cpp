/*
 * Checks a block that splits one setpoint over two output paths. The fixture feeds both
 * back-calculation inputs a good cascade answer and starts the block; a test then changes lines,
 * ranges or answers, executes, and looks at the outputs, at SP and at what BKCAL_OUT tells
 * upstream. The block keeps state between executions, such as a running balance or a first output
 * that has fallen back, so the order of steps within a test matters. A path is handed back in two
 * steps: INITIALIZATION_REQUEST with its value and an execution, then GOOD_CASCADE.
 */
#include "CoreTest.h"
#include <blocks/ModeCalc.h>
#include <blocks/names/Control.h>

namespace {

using namespace names;

/// OUT_1 falls from 100 over the first half of SP, OUT_2 rises over the second.
class Splt : public CoreTest<kSspltBlock> {
protected:
    // Both answers are good before the start, because a path with a bad answer holds that answer's
    // value instead of following SP.
    Splt() {
        options(STATUS_OPTS, PROPAGATE_FAULT_BACKWARD);
        feed(BKCAL_IN_1, 0, GOOD_CASCADE);
        feed(BKCAL_IN_2, 0, GOOD_CASCADE);
        block.start();
    }
    // One call is one execution, so it also moves a running balance and the hysteresis on.
    Values at(float setpoint) {
        setValue(SP, setpoint);
        block.execute();
        return {value(OUT_1), value(OUT_2)};
    }
};

// 25 is half way through the first range of 0 to 50, so OUT_1 is half way from 100 to 0. At 0 and
// at 110 BKCAL_OUT adds the limit that SP has reached.
TEST_F(Splt, SplitsItsRange) {
    EXPECT_EQ(at(25), (Values{50, 0}));
    EXPECT_EQ(at(75), (Values{0, 50}));
    EXPECT_EQ(status(BKCAL_OUT), NOT_INVITED);
    EXPECT_EQ(at(0), (Values{100, 0}));
    EXPECT_EQ(status(BKCAL_OUT), NOT_INVITED | LOW_LIMITED);
    EXPECT_EQ(at(110), (Values{0, 100}));
    EXPECT_EQ(status(BKCAL_OUT), NOT_INVITED | HIGH_LIMITED);
}

// A limit is told only if both paths bar the same direction of SP. On a falling line an output
// that cannot rise keeps SP from going down, and so does a second one that cannot fall: HIGH and
// LOW together give 1, the low limit.
TEST_F(Splt, TellsTheLimitThatBothPathsSetForItsSetpoint) {
    const Values falling{100, 0, 0, 100}, rising{0, 100, 0, 100};
    for (const auto& [lines, first, second, told] :
         {std::tuple(falling, HIGH_LIMITED, LOW_LIMITED, 1),
          {falling, LOW_LIMITED, HIGH_LIMITED, 2},
          {falling, LOW_LIMITED, LOW_LIMITED, 0},
          {falling, HIGH_LIMITED, HIGH_LIMITED, 0},
          {rising, LOW_LIMITED, LOW_LIMITED, 1},
          {rising, HIGH_LIMITED, HIGH_LIMITED, 2},
          {rising, HIGH_LIMITED, LOW_LIMITED, 0}}) {
        setPoints(OUT_ARRAY, lines);
        feed(BKCAL_IN_1, 0, GOOD_CASCADE | first);
        feed(BKCAL_IN_2, 0, GOOD_CASCADE | second);
        at(50);
        EXPECT_EQ(status(BKCAL_OUT) & LIMITS, told) << lines[0] << ' ' << first << ' ' << second;
    }
    // The ranges now overlap: at 60 the second path is past its end at 50, while the first is
    // still under way to 100.
    setPoints(IN_ARRAY, {0, 100, 0, 50});
    at(60);
    EXPECT_EQ(status(BKCAL_OUT) & LIMITS, 0) << "the first one opens further";
}

// Past its range the first output drops to 0 and comes back only at 50 less HYST_VAL, which is 45.
// So 48 gives 96 on the way up but 0 on the way down, and 45 gives 90.
TEST_F(Splt, TheFirstOutputFallsBackOrLocksWithAHysteresis) {
    setPoints(OUT_ARRAY, {0, 100, 0, 100});
    set(HYST_VAL, 5);
    EXPECT_EQ(at(48)[0], 96);
    EXPECT_EQ(at(60)[0], 0);
    EXPECT_EQ(at(48)[0], 0);
    EXPECT_EQ(at(45)[0], 90);
    // With the lock the output stays at the end of its line instead, and 48 does not yet release
    // it to 96.
    choose(LOCKVAL, 2);
    EXPECT_EQ(at(60)[0], 100);
    EXPECT_EQ(at(48)[0], 100);
}

// Overlapping ranges are allowed. A second range that starts below the first, a range without
// width or a NAN takes the block out of service.
TEST_F(Splt, NeedsOrderedRanges) {
    for (const auto& [ranges, mode] :
         {std::pair(Values{0, 50, 40, 100}, AUTO), std::pair(Values{0, 50, -10, 100}, OOS),
          std::pair(Values{0, 0, 50, 100}, OOS), std::pair(Values{0, 50, 50, NAN}, OOS)}) {
        setPoints(IN_ARRAY, ranges);
        block.execute();
        EXPECT_EQ(actual(), mode);
    }
}

TEST_F(Splt, GoesOnWithOnePathAndBalancesTheOtherIn) {
    set(BAL_TIME, 2);
    // A failed path holds the value of its answer. BKCAL_OUT then follows the other path alone:
    // OUT_2 is 0, which its line has at 50.
    feed(BKCAL_IN_1, 33, BAD_DEVICE_FAILURE);
    EXPECT_EQ(at(25), (Values{33, 0}));
    EXPECT_EQ(value(BKCAL_OUT), 50);
    feed(BKCAL_IN_1, 30, INITIALIZATION_REQUEST);
    EXPECT_EQ(at(25), (Values{30, 0}));
    EXPECT_EQ(status(OUT_1), INITIALIZATION_ACKNOWLEDGE);
    // SP 25 wants 50 and the path starts from 30, so a balance over two executions goes in steps
    // of 10.
    feed(BKCAL_IN_1, 30, GOOD_CASCADE);
    expectCourse(OUT_1, {40, 50, 50});

    feed(BKCAL_IN_2, 10, INITIALIZATION_REQUEST);
    EXPECT_EQ(at(75), (Values{0, 10}));
    EXPECT_EQ(status(OUT_2), INITIALIZATION_ACKNOWLEDGE);
    feed(BKCAL_IN_2, 10, GOOD_CASCADE);
    expectCourse(OUT_2, {30, 50, 50});
}

// The long balance would show as a drift of OUT_1 if any of it survived the hand-over. With the
// other path not invited, SP follows the value of the path given back, so there is no difference
// left to balance.
TEST_F(Splt, APathThatIsGivenBackGoesOnFromItsValue) {
    set(BAL_TIME, 60);
    setPoints(OUT_ARRAY, {0, 100, 0, 100});
    set(HYST_VAL, 5);
    at(60); // beyond the first range
    at(45);
    for (const ParameterName answer : {BKCAL_IN_1, BKCAL_IN_2}) {
        feed(answer, 20, INITIALIZATION_REQUEST);
        block.execute();
        feed(answer, 20, GOOD_CASCADE);
        block.execute();
    }
    feed(BKCAL_IN_1, 20, NOT_INVITED);
    feed(BKCAL_IN_2, 20, NOT_INVITED);
    block.execute(45);
    EXPECT_EQ(actual(), IMAN);
    // 95 belongs to SP 47.5, inside the hysteresis band of 45 to 50. After at(60) the output has
    // fallen back, yet it must go on from 95 and not from 0.
    for (const float valve : {20.0f, 95.0f}) {
        feed(BKCAL_IN_1, valve, INITIALIZATION_REQUEST);
        block.execute();
        feed(BKCAL_IN_1, valve, GOOD_CASCADE);
        expectCourse(OUT_1, {valve, valve, valve});
        at(60);
        feed(BKCAL_IN_1, valve, NOT_INVITED);
        block.execute();
    }
}

// From 30 to 50 in four executions makes steps of 5. While an answer is lost, OUT_1 stays at 40
// and the rest of the balance is kept; it ends with 45 and 50 once the answer is back.
TEST_F(Splt, ABalanceWaitsForAnAnswerThatIsLost) {
    set(BAL_TIME, 4);
    at(25);
    feed(BKCAL_IN_1, 30, INITIALIZATION_REQUEST);
    block.execute();
    feed(BKCAL_IN_1, 30, GOOD_CASCADE);
    expectCourse(OUT_1, {35, 40});
    feed(BKCAL_IN_1, 40, BAD_NO_COMMUNICATION);
    expectCourse(OUT_1, {40});
    feed(BKCAL_IN_2, 0, BAD_NO_COMMUNICATION);
    expectCourse(OUT_1, {40});
    feed(BKCAL_IN_1, 40, GOOD_CASCADE);
    feed(BKCAL_IN_2, 0, GOOD_CASCADE);
    expectCourse(OUT_1, {45, 50, 50});
}

// A balance left over would give 35 here. After the stop OUT_1 goes straight to the 50 of its
// line.
TEST_F(Splt, NoBalanceOutlivesItsService) {
    set(BAL_TIME, 4);
    at(25);
    feed(BKCAL_IN_1, 30, INITIALIZATION_REQUEST);
    block.execute();
    feed(BKCAL_IN_1, 30, GOOD_CASCADE);
    block.start(OOS);
    block.start();
    expectCourse(OUT_1, {50});
}

// The second path asks with 30, which is SP 50 + 30 / 100 * 50 = 65. Once the first asks as well,
// its 20 on the falling line decides, at SP 40.
TEST_F(Splt, FindsItsSetpointFromThePathThatAsks) {
    feed(BKCAL_IN_1, 20, NOT_INVITED);
    feed(BKCAL_IN_2, 30, INITIALIZATION_REQUEST);
    expectCourse(BKCAL_OUT, {65});
    EXPECT_EQ(actual(), IMAN);
    EXPECT_EQ(status(OUT_2), INITIALIZATION_ACKNOWLEDGE);
    feed(BKCAL_IN_1, 20, INITIALIZATION_REQUEST);
    expectCourse(SP, {40});
    // A level line has no single setpoint for a value, so SP keeps its 40. It also keeps it with
    // LOCKVAL 3, where 20 on the new line would mean 10.
    setPoints(OUT_ARRAY, {70, 70});
    expectCourse(SP, {40});
    setPoints(OUT_ARRAY, {0, 100});
    choose(LOCKVAL, 3);
    expectCourse(SP, {40});

    feed(BKCAL_IN_1, 0, BAD);
    feed(BKCAL_IN_2, 0, UNCERTAIN);
    block.execute();
    EXPECT_EQ(status(BKCAL_OUT), BAD_DEVICE_FAILURE);
}

// A first path that rests at the end where it no longer shares the demand leaves the choice to the
// second: 0 and 62 give 50 + 31 = 81. A small remainder such as 0.9 still counts as closed. On a
// rising line the lock decides which end is the resting one: 0 without it, 100 with it.
TEST_F(Splt, WhenBothPathsAskTheOneThatSharesTheDemandFindsTheSetpoint) {
    const Values falling{100, 0, 0, 100}, rising{0, 100, 0, 100};
    enum { NO_LOCK = 1, LOCK };
    for (const auto& [lines, lock, first, second, setpoint] :
         {std::tuple(falling, NO_LOCK, 0.0f, 62.0f, 81.0f),
          {falling, NO_LOCK, 0.9f, 62.0f, 81.0f},
          {falling, NO_LOCK, 20.0f, 62.0f, 40.0f},
          {falling, NO_LOCK, 0.0f, 0.9f, 50.0f},
          {rising, NO_LOCK, 0.0f, 30.0f, 65.0f},
          {rising, LOCK, 100.0f, 30.0f, 65.0f},
          {rising, LOCK, 0.0f, 30.0f, 0.0f}}) {
        setPoints(OUT_ARRAY, lines);
        choose(LOCKVAL, lock);
        feed(BKCAL_IN_1, first, INITIALIZATION_REQUEST);
        feed(BKCAL_IN_2, second, INITIALIZATION_REQUEST);
        expectCourse(SP, {setpoint});
        EXPECT_EQ(value(BKCAL_OUT), value(SP));
        feed(BKCAL_IN_2, second, GOOD_CASCADE);
        if (setpoint > 50)
            expectCourse(OUT_2, {second, second});
    }
    // The second path alone would give 40 + 5 / 100 * 60 = 43, but that lies within the first
    // range of 0 to 60.
    setPoints(IN_ARRAY, {0, 60, 40, 100});
    choose(LOCKVAL, NO_LOCK);
    feed(BKCAL_IN_1, 0, INITIALIZATION_REQUEST);
    feed(BKCAL_IN_2, 5, INITIALIZATION_REQUEST);
    expectCourse(SP, {0}); // at 43 the first one would open
}

// The cascade closes by a handshake: BKCAL_OUT asks, CAS_IN acknowledges, and then the block is in
// CAS.
TEST_F(Splt, ClosesTheCascadeAndPassesFaultStateOn) {
    feed(CAS_IN, 75, GOOD_CASCADE);
    block.start(AUTO | CAS);
    EXPECT_EQ(status(BKCAL_OUT) & WITHOUT_LIMITS, INITIALIZATION_REQUEST);
    feed(CAS_IN, 75, INITIALIZATION_ACKNOWLEDGE);
    expectCourse(OUT_2, {50});
    EXPECT_EQ(actual(), CAS);
    feed(CAS_IN, 75, INITIATE_FAULT_STATE);
    block.execute();
    EXPECT_EQ(status(OUT_1), INITIATE_FAULT_STATE);
    // A NAN counts as a failed input even with a good status: the block falls back to AUTO and
    // OUT_2 stays.
    feed(CAS_IN, NAN, GOOD_CASCADE);
    expectCourse(OUT_2, {50});
    EXPECT_EQ(actual(), AUTO);
}

TEST_F(Splt, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 8 9 14 | 1 10 11 12 | 1 5 6 7 8 9 14 15 19 20 | "
                       "1 3 4 13 16 17 18 21 22");
}

} // namespace
