/*
 * Checks the characterizer block, which draws straight lines between the points of a curve. The
 * helpers load a curve, feed the second input and give its output with the limit bits, or set the
 * block's place in a chain. The curve has to be loaded before the place is set, as setting the
 * place restarts the block with the curve it has. Most cases compare exact values, chosen so that
 * the interpolation meets them.
 */
#include "CoreTest.h"
#include <blocks/names/Calculation.h>

namespace {

using namespace names;

class Char : public CoreTest<kEcharBlock> {
protected:
    // Fills both rows up to 21 points with INFINITE, which marks a point as unused. The start
    // makes the block take up the new curve.
    void curve(Values x, Values y, bool swap = false) {
        x.resize(21, INFINITE);
        y.resize(21, INFINITE);
        setPoints(CURVE_X, x);
        setPoints(CURVE_Y, y);
        choose(SWAP_2, swap ? 2 : 1);
        block.start();
    }
    /// The value of OUT_2 and its limit bits.
    using Result = std::pair<float, int>;
    // The status apart from its limits has to be GOOD here; an input for which no value is
    // expected needs another helper.
    Result of(float input, std::uint8_t limits = 0) {
        feed(IN_2, input, GOOD | limits);
        block.execute();
        EXPECT_EQ(status(OUT_2) & WITHOUT_LIMITS, GOOD);
        return {value(OUT_2), status(OUT_2) & LIMITS};
    }
    // CAS_CONTROL is chosen out of service and takes effect with the start after it.
    void place(std::uint8_t casControl) {
        block.start(OOS);
        choose(CAS_CONTROL, casControl);
        block.start();
    }
};

TEST_F(Char, InterpolatesAndHoldsItsEnds) {
    curve({0, 10, 20}, {0, 100, 400});
    EXPECT_EQ(of(5, CONSTANT), Result(50, 0));
    // Halfway between 100 and 400. The limit bits tell of the output: below the first point a
    // rising curve is limited low, a falling one high.
    EXPECT_EQ(of(15), Result(250, 0));
    EXPECT_EQ(of(20), Result(400, 0));
    EXPECT_EQ(of(-1), Result(0, LOW_LIMITED));
    EXPECT_EQ(of(INFINITE), Result(400, HIGH_LIMITED));
    curve({0, 10, 20}, {400, 100, 0});
    EXPECT_EQ(of(-1), Result(400, HIGH_LIMITED));
    EXPECT_EQ(of(25), Result(0, LOW_LIMITED));
    curve({10}, {7});
    EXPECT_EQ(of(9), Result(7, LOW_LIMITED));
    EXPECT_EQ(of(11), Result(7, CONSTANT));

    Values x, y;
    for (float i = 0; i < 21; ++i) {
        x.push_back(i);
        y.push_back(i * i);
    }
    curve(x, y);
    // With all 21 points in use, the middle of each piece lies at (i^2 + (i + 1)^2) / 2 = i^2 + i
    // + 0.5.
    for (float i = 0; i < 20; ++i)
        EXPECT_EQ(of(i + 0.5f), Result(i * i + i + 0.5f, 0));
}

TEST_F(Char, ReadsItsCurveBackwardsForTheSecondInput) {
    feed(IN_1, 5);
    curve({0, 10, 20}, {0, 100, 400}, true);
    // From y to x: 250 lies halfway between 100 and 400, hence 15 between 10 and 20. IN_1 still
    // reads the curve forwards.
    EXPECT_EQ(of(250), Result(15, 0));
    EXPECT_EQ(of(500), Result(20, HIGH_LIMITED));
    EXPECT_EQ(value(OUT_1), 50);
    curve({0, 10, 20}, {400, 100, 0}, true);
    EXPECT_EQ(of(50), Result(15, 0));
    EXPECT_EQ(of(500), Result(0, LOW_LIMITED));
    EXPECT_EQ(of(-1), Result(20, HIGH_LIMITED));

    feed(IN_2, NAN);
    block.execute();
    EXPECT_EQ(status(OUT_2), BAD);
    EXPECT_EQ(status(OUT_1), GOOD);
}

TEST_F(Char, AnUnusableCurveKeepsItOutOfAuto) {
    // The x values have to rise without a gap, and a gap within the y values is refused too. One
    // row may be longer than the other. Read backwards, a flat stretch at the end of the curve is
    // refused, one at its start is not.
    const struct {
        Values x, y;
        bool swap, usable;
    } cases[] = {
        {{}, {}, false, false},
        {{0, 10, 10}, {0, 1, 2}, false, false},
        {{0, 10, INFINITE, 30}, {0, 1}, false, false},
        {{0, 10, NAN}, {0, 1, 2}, false, false},
        {{0, 10, 20}, {0, 1}, false, true},
        {{0, 10, 20}, {0, INFINITE, 1}, false, false},
        {{0, 10}, {0, 1, 2}, false, true},
        {{0, 10, 20}, {0, 5, 5}, false, true},
        {{0, 10, 20}, {0, 5, 5}, true, false},
        {{0, 10, 20}, {5, 5, 3}, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        curve(c.x, c.y, c.swap);
        EXPECT_EQ(block.errors(), c.usable ? 0 : ERR_CONFIGURATION | ERR_OUT_OF_SERVICE);
        // The curve is missed in Auto alone: in Man even an unusable one is no error.
        block.start(MAN);
        EXPECT_EQ(block.errors(), 0);
    }
}

TEST_F(Char, OnlyInputsInItsUnfinishedPartHaveNoValue) {
    const auto hasNone = [this](float input) {
        feed(IN_2, input);
        block.execute();
        return status(OUT_2) == BAD && actual() == AUTO;
    };
    feed(IN_1, 5);
    for (const bool falls : {false, true}) {
        const float last = falls ? -100 : 100;
        // The point at 20 has no y yet, so the curve ends at 10. Inputs beyond that turn the
        // output bad, but the block stays in Auto.
        curve({0, 10, 20}, {0, last});
        EXPECT_EQ(of(5), Result(last / 2, 0));
        EXPECT_EQ(of(10), Result(last, 0));
        for (const float input : {10.1f, 20.0f, 30.0f})
            EXPECT_TRUE(hasNone(input)) << input;
        EXPECT_EQ(status(OUT_1), GOOD);

        curve({0, 10, 20}, {0, last}, true);
        EXPECT_EQ(of(last / 2), Result(5, 0));
        EXPECT_EQ(of(last), Result(10, 0));
        EXPECT_TRUE(hasNone(last * 1.1f));
    }
    curve({0, 10}, {7});
    EXPECT_EQ(of(-1), Result(7, LOW_LIMITED));
    EXPECT_TRUE(hasNone(5));

    // the next block of a chain has its own part of the curve
    curve({0, 10, 20}, {0, 100});
    place(1);
    // Not a missing value: 25 lies beyond this block's last x and goes on unchanged to the next
    // block.
    EXPECT_EQ(of(25), Result(25, HIGH_LIMITED));
    EXPECT_TRUE(hasNone(15));
}

// The limit bits tell the next block of a chain whether a value is done. HIGH_LIMITED means that
// it lay beyond the curve so far and is still an input; CONSTANT or LOW_LIMITED means a result,
// which passes through.
TEST_F(Char, SharesALongerCurveWithOthersInAChain) {
    curve({10, 20}, {100, 200});
    place(1);
    EXPECT_EQ(of(5), Result(100, LOW_LIMITED));
    EXPECT_EQ(of(15), Result(150, CONSTANT));
    EXPECT_EQ(of(25), Result(25, HIGH_LIMITED));
    place(2);
    EXPECT_EQ(of(15, CONSTANT), Result(15, CONSTANT));
    EXPECT_EQ(of(15, LOW_LIMITED), Result(15, LOW_LIMITED));
    // 5 lies before this block's first point, where the curve of the block before it ended, so the
    // first piece is drawn on downwards: 100 - 50 = 50.
    EXPECT_EQ(of(5, HIGH_LIMITED), Result(50, CONSTANT));
    EXPECT_EQ(of(15, HIGH_LIMITED), Result(150, CONSTANT));
    EXPECT_EQ(of(25, HIGH_LIMITED), Result(25, HIGH_LIMITED));
    place(3);
    // The last block takes the mark CONSTANT off a finished value, while a real low limit stays.
    // Beyond its end it holds 200, as nobody follows.
    EXPECT_EQ(of(15, CONSTANT), Result(15, 0));
    EXPECT_EQ(of(15, LOW_LIMITED), Result(15, LOW_LIMITED));
    EXPECT_EQ(of(5, HIGH_LIMITED), Result(50, 0));
    EXPECT_EQ(of(15, HIGH_LIMITED), Result(150, 0));
    EXPECT_EQ(of(25, HIGH_LIMITED), Result(200, HIGH_LIMITED));
}

TEST_F(Char, HasItsViews) {
    const std::string standard = "1 5 6 7 8 12 13 | 1 9 10 11 | 1 5 6 7 8 12 13 | 1 3 4 14";
    EXPECT_EQ(views(kScharBlock), standard);
    EXPECT_EQ(views(), standard + " 19");
}

} // namespace
