/*
 * Samples the standby LED every 10 ms and compares the picture with the blink pattern and the two
 * steady states.
 */
#include <Platform/Hardware.h>
#include <bsp/Kernel.h>

#include <gtest/gtest.h>
#include <string>

TEST(FrontPanel, StandbyLedRunsItsPattern) {
    const auto watch = [](int steps) {
        std::string seen;
        for (int i = 0; i < steps; ++i) {
            seen += HrdwGetLed(Led::Standby) ? '#' : '.';
            kernel::sleep(10);
        }
        return seen;
    };
    ProgBlinkStandbyLed(20, 10, 2, 40);
    // Moves the samples halfway between the changes. One period is 2 * (20 + 10) + 40 = 100 ms,
    // that is ten samples: "##.##.....".
    kernel::sleep(5);
    EXPECT_EQ(watch(20), "##.##.....##.##.....");
    SetStandbyStatus(false);
    EXPECT_EQ(watch(5), ".....");
    SetStandbyStatus(true);
    EXPECT_EQ(watch(5), "#####");
}
