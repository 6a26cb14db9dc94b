/*
 * Checks that a software timer calls back once, after its time, with expiries noted in
 * milliseconds since start.
 */
#include <APShell/SoftTimers.h>
#include <Platform/Rtos.h>

#include <gtest/gtest.h>
#include <vector>

namespace {

struct Expiry {
    std::uint8_t id;
    std::uint32_t time;
    bool operator==(const Expiry&) const = default;
};
std::uint32_t start;
std::vector<Expiry> expiries;

void expired(std::uint8_t id) {
    expiries.push_back({id, RTOS_GetTicks() - start});
}

} // namespace

TEST(SoftTimers, ExpireOnceUnlessStoppedOrRestarted) {
    HrdwSoftTimerSet(16, 1, expired); // before there are any
    SoftTimerInit();
    start = RTOS_GetTicks();
    HrdwSoftTimerSet(17, 500, expired);
    HrdwSoftTimerSet(16, 200, expired);
    HrdwSoftTimerSet(18, 300, expired);
    // No expiry of 19 is expected, though its 100 ms pass.
    HrdwSoftTimerSet(19, 100, expired);
    // A time of 0 leaves the running timer 16 alone; it still expires at 200.
    HrdwSoftTimerSet(16, 0, expired);
    RTOS_Sleep(100);
    HrdwSoftTimerStop(18);
    // Restarted at 100 ms, 17 expires at 100 + 600 = 700 instead of 500.
    HrdwSoftTimerSet(17, 600, expired);
    RTOS_Sleep(1000);
    EXPECT_EQ(expiries, (std::vector<Expiry>{{16, 200}, {17, 700}}));

    // One that sets itself again from its expiry.
    expiries.clear();
    start = RTOS_GetTicks();
    HrdwSoftTimerSet(18, 100, [](std::uint8_t id) {
        expired(id);
        HrdwSoftTimerSet(id, 50, expired);
    });
    RTOS_Sleep(1000);
    EXPECT_EQ(expiries, (std::vector<Expiry>{{18, 100}, {18, 150}}));
}
