/*
 * Logs events into the traceback ring and reads them back through its index chain to check order,
 * capacity, loss and restart. Numbered events carry their number in the line field, so a list of
 * lines shows which events survived. Each test counts on a ring without earlier events.
 */
#include <Platform/Log.h>
#include <Platform/NvRam.h>
#include <Platform/Traceback.h>
#include <SoftAssertions.h>

#include <gtest/gtest.h>
#include <vector>

namespace {

void logNumber(int number) {
    LogTracebackEvent(TRACEBACK_REDUNDANCY, 0x1234, 5,
                      "a/long/way/to/a_file_with_a_rather_long_name.cpp",
                      static_cast<std::uint16_t>(number));
}

// Walks from the oldest event to the newest and skips empty entries.
std::vector<int> lines() {
    std::vector<int> result;
    for (std::optional i = GetFirstTraceBackIdx(); i; i = GetNextTraceBackIdx(*i))
        if (GetTraceBack(*i).code != TRACEBACK_EMPTY)
            result.push_back(GetTraceBack(*i).line);
    return result;
}

} // namespace

TEST(Traceback, KeepsTheNewestInOrder) {
    for (int number = 1; number <= 3; ++number)
        logNumber(number);
    EXPECT_EQ(lines(), (std::vector{1, 2, 3}));
    for (int number = 4; number <= 1000; ++number)
        logNumber(number);
    const auto kept = lines();
    // The ring holds 163 events: after 1000 the oldest left is 1000 - 162 = 838.
    ASSERT_EQ(kept.size(), 163u);
    EXPECT_EQ(kept.front(), 1000 - 162);
    EXPECT_EQ(kept.back(), 1000);
    auto& event = GetTraceBack(GetFirstTraceBackIdx());
    // The directories are dropped and the name is cut to 25 characters.
    EXPECT_STREQ(event.file, "a_file_with_a_rather_long");
    EXPECT_EQ(event.pc, 0x1234u);
    EXPECT_GT(event.date, 20200101u);
}

TEST(Traceback, CountsWhatFindsTheRingBusy) {
    tracebackControl().take(kernel::FOREVER);
    // With the ring taken, this event is counted as lost instead of stored.
    logNumber(1);
    tracebackControl().give();
    logNumber(2);
    EXPECT_EQ(lines(), std::vector{2});
    EXPECT_EQ(GetTraceBackHeader().lost, 1u);
}

TEST(Traceback, ColdStartLeavesOnlyItsOwnEvent) {
    logNumber(1);
    HrdwWriteNVRamSignature();
    EXPECT_EQ(HrdwVerifyNVRamSignature(), NvRamState::Valid);
    HrdwEraseNVRam();
    EXPECT_EQ(HrdwVerifyNVRamSignature(), NvRamState::Unfinished);
    ASSERT_EQ(lines().size(), 1u);
    EXPECT_EQ(GetTraceBack(0).code, TRACEBACK_ERASED);
    TracebackPowerOn();
    EXPECT_EQ(GetTraceBackHeader().restarts, 1u);
    EXPECT_EQ(GetTraceBack(1).code, TRACEBACK_POWER_ON);
}

TEST(Traceback, SoftAssertionNamesItsPlace) {
    ExpectedSoftAssertions expected;
    // Must stay directly above the failing assertion, whose line it computes.
    const int line = __LINE__ + 1;
    EXPECT_FALSE(SoftAssertion(1 + 1 == 3));
    EXPECT_TRUE(SoftAssertion(1 + 1 == 2));
    ASSERT_EQ(lines(), std::vector{line});
    EXPECT_EQ(GetTraceBack(0).code, TRACEBACK_SOFT_ASSERTION);
    EXPECT_STREQ(GetTraceBack(0).file, "TracebackTest.cpp");
}
