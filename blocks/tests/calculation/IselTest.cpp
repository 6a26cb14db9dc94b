/*
 * Checks which of four inputs the selector block passes on, and with what status. The fixture
 * gives the inputs distinct values; by sets a selection type, starts the block and returns value,
 * status and SELECTED together, so whatever a test changed before the call shows in its result.
 * SELECTED is an input's number, the count of inputs averaged, or 0 where no single input supplies
 * the value.
 */
#include "CoreTest.h"
#include "TestShell.h"
#include <blocks/ModeCalc.h>
#include <blocks/names/Calculation.h>

namespace {

using namespace names;

enum : std::uint8_t { FIRST_GOOD = 1, MINIMUM, MAXIMUM, MIDDLE, AVERAGE };

class Isel : public CoreTest<kSiselBlock> {
protected:
    Isel() {
        // 0x84 differs from GOOD, so a status taken over from IN_1 can be told from one that the
        // block makes.
        feed(IN_1, 20, 0x84);
        feed(IN_2, 10);
        feed(IN_3, 40);
        feed(IN_4, 30);
    }
    /// OUT, its status and SELECTED.
    using Result = std::tuple<float, int, int>;
    Result by(std::uint8_t type) {
        choose(SELECT_TYPE, type);
        block.start();
        return {value(OUT), status(OUT), discrete(SELECTED)};
    }
};

TEST_F(Isel, SelectsAmongTheUsableInputs) {
    EXPECT_EQ(by(FIRST_GOOD), Result(20, 0x84, 1));
    EXPECT_EQ(by(MINIMUM), Result(10, GOOD, 2));
    EXPECT_EQ(by(MAXIMUM), Result(40, GOOD, 3));
    // The middle of four is the mean of the inner two, (20 + 30) / 2.
    EXPECT_EQ(by(MIDDLE), Result(25, GOOD, 0));
    EXPECT_EQ(by(AVERAGE), Result(25, GOOD, 4));
    feed(IN_3, 40, UNCERTAIN);
    EXPECT_EQ(by(MIDDLE), Result(20, 0x84, 1));
    EXPECT_EQ(by(AVERAGE), Result(20, GOOD, 3));
    feed(IN_1, NAN);
    EXPECT_EQ(by(MIDDLE), Result(20, GOOD, 0));
    EXPECT_EQ(by(MAXIMUM), Result(30, GOOD, 4));
    signal(DISABLE_2, 1, BAD_NO_COMMUNICATION);
    EXPECT_EQ(by(FIRST_GOOD), Result(10, GOOD, 2));
    // Unlike lost communication, these statuses leave the 1 in force, so IN_2 is passed over.
    for (const std::uint8_t status : {GOOD, UNCERTAIN, BAD_DEVICE_FAILURE}) {
        signal(DISABLE_2, 1, status);
        EXPECT_EQ(by(FIRST_GOOD), Result(30, GOOD, 4));
    }
}

TEST_F(Isel, OfEqualValuesTakesTheBetterAndThenTheFirst) {
    feed(IN_2, 20, GOOD_CASCADE);
    feed(IN_3, 20, GOOD_CASCADE);
    feed(IN_4, 0, BAD);
    // IN_2 wins over IN_1 by its status and over the equal IN_3 by its place.
    EXPECT_EQ(by(MINIMUM), Result(20, GOOD_CASCADE, 2));
    EXPECT_EQ(by(MAXIMUM), Result(20, GOOD_CASCADE, 2));
    EXPECT_EQ(by(MIDDLE), Result(20, GOOD, 0));
}

TEST_F(Isel, ObeysTheOperatorWhileEnoughInputsAreGood) {
    feed(IN_3, 40, BAD_SENSOR_FAILURE);
    signal(OP_SELECT, 3);
    // The operator's choice passes even a failed input, with its status.
    EXPECT_EQ(by(MINIMUM), Result(40, BAD_SENSOR_FAILURE, 3));
    signal(OP_SELECT, 4, BAD_NO_COMMUNICATION_LAST_USABLE);
    EXPECT_EQ(by(MINIMUM), Result(30, GOOD, 4));
    signal(OP_SELECT, 4, BAD_OUT_OF_SERVICE);
    EXPECT_EQ(by(MINIMUM), Result(10, GOOD, 2));
    signal(OP_SELECT, 200); // from a link
    EXPECT_EQ(by(MINIMUM), Result(10, GOOD, 2));
    signal(OP_SELECT, 1);
    // Three inputs are good, so a minimum of 4 makes OUT BAD and sets the operator's choice aside;
    // 3 brings it back.
    choose(MIN_GOOD, 4);
    EXPECT_EQ(by(MINIMUM), Result(10, BAD, 0));
    choose(MIN_GOOD, 3);
    EXPECT_EQ(by(MINIMUM), Result(20, 0x84, 1));
    EXPECT_EQ(block.write(OP_SELECT, 2, std::uint8_t{5}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(block.write(DISABLE_1, 3, std::uint8_t{1}), WRITE_DONE);
    testShell::inputsLinked = true;
    EXPECT_EQ(block.write(DISABLE_1, 3, std::uint8_t{1}), WRITE_BAD_INDEX);
    testShell::inputsLinked = false;
}

TEST_F(Isel, FollowsItsStatusOptions) {
    options(STATUS_OPTS, USE_UNCERTAIN_AS_GOOD | UNCERTAIN_IF_MAN);
    feed(IN_1, 12.5f, UNCERTAIN);
    EXPECT_EQ(by(FIRST_GOOD), Result(12.5f, GOOD, 1));
    block.start(MAN);
    EXPECT_EQ(status(OUT), UNCERTAIN | CONSTANT);
    EXPECT_EQ(status(SELECTED), GOOD | CONSTANT);
}

TEST_F(Isel, HasItsViews) {
    EXPECT_EQ(views(), "1 5 6 7 11 12 13 14 15 16 17 18 21 22 | 1 8 9 | "
                       "1 5 6 7 11 12 13 14 15 16 17 18 21 22 | 1 3 4 10 19 20");
}

} // namespace
