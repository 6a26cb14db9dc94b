/*
 * Sets the module's clock and checks what it reads after time has passed. Time passes in three
 * ways: kernel::sleep() for the module, moveHostClock() for a wrong host clock, and a
 * clock_gettime() of the test's own for a suspended machine. Most readings are compared as text,
 * which at() and text() translate from and to the clock's fields. SM and NTP time are checked as
 * other readings of the same clock.
 */
#include <Platform/RealTimeClock.h>
#include <SoftAssertions.h>
#include <bsp/Clock.h>
#include <bsp/Kernel.h>

#include <cstdio>
#include <gtest/gtest.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

// Total time suspended so far; it only grows, as the clocks concerned would not go back either.
std::time_t suspended = 0; ///< s

} // namespace

/// The library's, on a machine that has been suspended: not all of its clocks have gone on.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
    // Asks the kernel directly, since a call of clock_gettime() would end up in this function
    // again.
    const long result = syscall(SYS_clock_gettime, clock, time);
    // On Linux these two go on during a suspension, while CLOCK_MONOTONIC stands still and so is
    // left as it is.
    if (clock == CLOCK_BOOTTIME || clock == CLOCK_REALTIME)
        time->tv_sec += suspended;
    return static_cast<int>(result);
}

namespace {

// Takes the date as people write it. The fields count months from 0 and years from 1900, so
// January 2024 becomes month 0 of year 124.
RtcTime at(int year, int month, int day, int hours, int minutes = 0, int seconds = 0) {
    return {seconds, minutes, hours, day, month - 1, year - 1900, 0, 0, 0};
}

// Takes the getter itself, so GMT and local time are read through the same code.
std::string text(void (*get)(RtcTime*)) {
    RtcTime time;
    get(&time);
    char result[40];
    std::snprintf(result, sizeof result, "%04d-%02d-%02d %02d:%02d:%02d", time.year + 1900,
                  time.month + 1, time.day.get(), time.hours.get(), time.minutes.get(),
                  time.seconds.get());
    return result;
}

RtcTime sentToPartner;

} // namespace

TEST(RealTimeClock, RunsOnFromWhatItIsSetTo) {
    SetRtcTmTimeGmt(at(2023, 12, 31, 23, 59, 58));
    // 23:59:58 and 2.5 s make half a second past midnight, and the text leaves out the fraction.
    kernel::sleep(2500);
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2024-01-01 00:00:00");
    RtcTime time;
    GetRtcTmTimeGmt(&time);
    EXPECT_EQ(time.weekday, 1);
    EXPECT_EQ(time.yearday, 0);
}

TEST(RealTimeClock, StaysInsideItsYears) {
    SetRtcTmTimeGmt(at(2050, 6, 1, 12));
    // A year outside 1973 to 2035 is replaced by the nearer end of the range; the rest of the date
    // stays.
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2035-06-01 12:00:00");
    SetRtcTmTimeGmt(at(1960, 6, 1, 12));
    EXPECT_EQ(text(GetRtcTmTimeGmt), "1973-06-01 12:00:00");
    SetRtcTmTimeGmt(at(2035, 12, 31, 23, 59, 59));
    kernel::sleep(1000);
    // At the end of the last year the clock begins that year again instead of reaching 2036.
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2035-01-01 00:00:00");
}

TEST(RealTimeClock, SurvivesAMachineWhoseClockWasWrong) {
    const std::string today = text(GetRtcTmTimeGmt);
    const auto decades = std::chrono::years(50);
    bsp::moveHostClock(-decades); // as after a start without a clock battery
    // A clock that was not set follows the host, here back into the 1970s, and is right again as
    // soon as the host is.
    EXPECT_TRUE(text(GetRtcTmTimeGmt).starts_with("197")) << text(GetRtcTmTimeGmt);
    bsp::moveHostClock(decades);
    EXPECT_EQ(text(GetRtcTmTimeGmt), today);

    SetRtcTmTimeGmt(at(2028, 2, 29, 12));
    bsp::moveHostClock(-decades);
    // Once set, the clock keeps its own time, however far the host's is moved.
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2028-02-29 12:00:00");
}

TEST(RealTimeClock, GoesOnWhileTheMachineIsSuspended) {
    SetRtcTmTimeGmt(at(2025, 1, 1, 12));
    suspended += 3600;
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2025-01-01 13:00:00");
    kernel::sleep(1000);
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2025-01-01 13:00:01");
}

TEST(RealTimeClock, LocalTimeFollowsTheDaylightPeriod) {
    // Central Europe in 2024: +1 h, and +2 h from 31 March 01:00 to 27 October 01:00 GMT.
    setLocalTimeRule({3600, 7200, 1711846800, 1729990800});
    setPartnerClockSetter([](const RtcTime& time) { sentToPartner = time; });
    SetRtcTmTimeGmt(at(2024, 3, 31, 0, 59, 59));
    EXPECT_EQ(text(GetRtcTmTimeLocal), "2024-03-31 01:59:59");
    // One second takes local time from 01:59:59 to 03:00:00, as the offset grows from one hour to
    // two.
    kernel::sleep(1000);
    EXPECT_EQ(text(GetRtcTmTimeLocal), "2024-03-31 03:00:00");

    SetRtcTmTimeLocal(at(2024, 7, 1, 12));
    // 12:00 in July is two hours ahead of GMT, in December one, hence 10:00 here and 11:00 below.
    // The partner is sent GMT, not the local time that was set.
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2024-07-01 10:00:00");
    EXPECT_EQ(sentToPartner.hours, 10);
    SetRtcTmTimeLocal(at(2024, 12, 1, 12));
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2024-12-01 11:00:00");
}

TEST(RealTimeClock, SmAndNtpTimeAreReadingsOfIt) {
    // Static, because a lambda without captures can reach it only so.
    static std::uint64_t announced = 0;
    setTimeSyncListener([](std::uint64_t smTime) { announced = smTime; });
    // 2024-01-01 00:00:00.5 GMT
    const std::uint64_t ntp = 3913056000ull << 32 | 0x80000000;
    HseSet_NTPsystime(ntp);
    EXPECT_EQ(text(GetRtcTmTimeGmt), "2024-01-01 00:00:00");
    // NTP seconds count from 1900, and 3913056000 of them are 1704067200 since 1970. SM time
    // counts 32000 to the second from 1972, so the two years of 63072000 s come off and the half
    // second adds 16000.
    const std::uint64_t expected = (1704067200ull - 63072000) * 32000 + 16000;
    EXPECT_EQ(HseGet_SmCurrentTime(), expected);
    EXPECT_EQ(announced, expected);
    EXPECT_NEAR(static_cast<double>(HseGet_NTPsystime() - ntp), 0, 10);

    HseSet_NTPsystime(0); // of a server that has no time itself
    EXPECT_EQ(text(GetRtcTmTimeGmt), "1973-01-01 00:00:00");
    // NTP zero lies in 1900 and is raised to the clock's first year. From 1972 to 1973 there are
    // 366 days, as 1972 was a leap year.
    EXPECT_EQ(announced, 366 * 86400 * 32000ull);
}

TEST(RealTimeClock, ExtendedRamHas256Bytes) {
    ExpectedSoftAssertions expected(2);
    std::uint8_t written[4] = {1, 2, 3, 4};
    std::uint8_t read[4] = {};
    // The last four bytes, 252 to 255. Starting at 253, the same length would reach one byte too
    // far.
    Ds1501ExtRamWriteBuffer(252, written, 4);
    Ds1501ExtRamReadBuffer(read, 252, 4);
    EXPECT_EQ(std::memcmp(read, written, 4), 0);
    Ds1501ExtRamWriteBuffer(253, written, 4);
    // The place plus 4 wraps round to 3 in 32 bits, so a check of the sum alone would let it pass.
    // The buffer still held 1 from the reading before; the 0 shows that a refused reading clears
    // it.
    Ds1501ExtRamReadBuffer(read, 0xFFFFFFFF, 4);
    EXPECT_EQ(read[0], 0);
}
