// Limit alarms, valves and the alarm clock.

#include "TestInstruction.h"

#include <chrono>

using namespace ladder;

namespace {

TEST(Alarms, HaveHysteresis) {
    // With a limit of 5 from 100 and a hysteresis of 2, type 0 comes below 105 and goes above 107,
    // and type 1 comes above 105 and goes below 103. Type 2 is on at 3 from 100 and goes only
    // beyond 7.
    const auto second = [](double type, const Series& values) {
        return diagram(TestInstruction("_ALM", {{11, 100}, {12, type}, {13, 2}, {14, 5}})
                           .trace(9, 10, values));
    };
    EXPECT_EQ(second(0, {105, 104, 107, 108}), "0110");
    EXPECT_EQ(second(1, {105, 106, 103, 102}), "0110");
    EXPECT_EQ(second(2, {102, 103, 107, 107.5}), "0110");
    EXPECT_EQ(second(3, {0, 105, 200}), "000");
    check({{"_ALM", {{3, 1}, {4, -5}}, {{3, 1}}}});

    // For the limit of 90, the alarm comes above 90 and goes below 88. Reversed, it comes below 88
    // and goes above 90: the hysteresis then delays its coming, not its going.
    const auto levels = [](double reversed, int alarm, const Series& values) {
        return diagram(TestInstruction("_ALM4", {{4, 90},
                                                 {5, 80},
                                                 {6, 20},
                                                 {7, 10},
                                                 {8, reversed},
                                                 {9, 2},
                                                 {11, 2},
                                                 {13, 2},
                                                 {15, 2},
                                                 {16, 1}})
                           .trace(alarm, 18, values));
    };
    EXPECT_EQ(levels(0, 3, {85, 95, 89, 85}), "0110");
    EXPECT_EQ(levels(0, 17, {80, 85, 78, 77}), "0110");
    EXPECT_EQ(levels(0, 19, {20, 19, 22, 23}), "0110");
    EXPECT_EQ(levels(1, 3, {89, 87, 90, 91}), "0110");
    EXPECT_EQ(levels(1, 20, {12, 14, 12, 10}), "0110");
}

enum { COMMAND = 1, SWITCH_1 = 3, SWITCH_2 = 5 };

TEST(Valves, AlarmWhileTheSwitchesDisagree) {
    enum { ALARM = 7, HAS_1, HAS_2, DELAY, TIMER = 12, SHOWS_1 };
    struct {
        const char* name;
        double command, switch1, switch2, has2, alarm;
    } cases[] = {
        {"_VALC", OFF, ON, OFF, 1, OFF}, {"_VALC", ON, ON, OFF, 1, ON},
        {"_VALC", ON, OFF, OFF, 0, OFF}, {"_VALC", ON, ON, ON, 1, ON},
        {"_VALO", ON, ON, OFF, 1, OFF},  {"_VALO", OFF, ON, OFF, 1, ON},
    };
    for (const auto& c : cases) {
        // HAS_1 is given as 7 and expected as 1 below: the instruction writes the flag back.
        TestInstruction valve(c.name, {{HAS_1, 7}, {HAS_2, c.has2}});
        valve.scan({{COMMAND, c.command}, {SWITCH_1, c.switch1}, {SWITCH_2, c.switch2}}, 3);
        EXPECT_EQ(
            (Series{valve[ALARM], valve[2], valve[4], valve[6], valve[HAS_1], valve[SHOWS_1]}),
            (Series{c.alarm, c.command, c.switch1, c.switch2, 1, ON}))
            << "case " << &c - cases;
    }
    // A delay of 2 seconds at 500 ms a scan: the alarm comes with the fifth scan, and the timer
    // stops at 2000. The switch then ends the alarm in the same scan.
    TestInstruction valve("_VALC", {{HAS_2, 1}, {DELAY, 2}});
    valve.delta = 500;
    EXPECT_EQ(diagram(valve.trace(ALARM, 6)), "000011");
    EXPECT_EQ(valve[TIMER], 2000);
    EXPECT_EQ(valve.scan({{SWITCH_2, ON}})[ALARM], OFF);
}

TEST(Valves, ALatchedAlarmComesOnceForEachDiscrepancy) {
    enum { RESET = 7, ALARM, HAS_1, HAS_2, DELAY, PULSE };
    const auto alarms = [](double delay, double pulse, double reset) {
        TestInstruction valve("_VALO1",
                              {{HAS_1, 1}, {DELAY, delay}, {PULSE, pulse}, {RESET, reset}});
        valve.delta = 500;
        // The switch disagrees from the start, agrees in the tenth scan only, and disagrees again
        // after it. With the reset on, the alarm goes although the disagreement lasts, and returns
        // only for the second one: in the fourth scan, then in the fourteenth.
        return diagram(valve.trace(ALARM, SWITCH_1, {0, 0, 0, 0, 0, 0, 0, 0, 0, ON, 0, 0, 0, 0}));
    };
    EXPECT_EQ(alarms(1, 2, OFF), "00011111111111");
    EXPECT_EQ(alarms(1, 2, ON), "00011100000001");
    EXPECT_EQ(alarms(1, 0, ON), "00100000000010");
    EXPECT_EQ(alarms(0, 1, ON), "00100000000010");
}

class AlarmClock : public testing::Test {
protected:
    enum { ACKNOWLEDGE = 3, ALARM, PERIOD = 7, DUE };
    static constexpr double DAY = 86400;

    // Runs a single scan at that time and returns the same clock, so a result has to be read
    // before the next call.
    TestInstruction& at(double time) {
        clock.ladder().lCurrentTime = static_cast<std::uint32_t>(time);
        return clock.scan();
    }
    static double date(std::chrono::year_month_day day) {
        return static_cast<double>(std::chrono::sys_days(day).time_since_epoch().count()) * DAY;
    }

    PartnerMarks marks;
    TestInstruction clock{"_RTA"};
};

TEST_F(AlarmClock, RingsInItsWindowUntilAcknowledged) {
    clock.set({{PERIOD, 1}, {DUE, 1000}});
    // The values in braces are evaluated from left to right, so the scans run in the order of
    // their times.
    EXPECT_EQ(diagram({at(999)[ALARM], at(1002)[ALARM], at(5000)[ALARM]}), "011");
    EXPECT_EQ(clock[DUE], 1000 + DAY);
    EXPECT_EQ(marks.ls, 1);
    clock.set({{ACKNOWLEDGE, ON}});
    EXPECT_EQ(at(1000 + DAY)[ALARM], OFF);
    clock.set({{ACKNOWLEDGE, OFF}});
    // Three seconds after the due time is too late to ring, while two were still in time above.
    // The due time moves on all the same.
    EXPECT_EQ(at(1003 + 2 * DAY)[ALARM], OFF) << "the window was missed";
    EXPECT_EQ(clock[DUE], 1000 + 3 * DAY);

    clock.set({{PERIOD, 0}, {DUE, 3e9}});
    // 3e9 lies above 2147483647, the largest signed 32-bit number. With a period of 0 the due time
    // stays where it is.
    EXPECT_EQ(at(3e9)[ALARM], ON) << "after 2038";
    EXPECT_EQ(clock[DUE], 3e9);
}

TEST_F(AlarmClock, ASingleOneRingsOnceForAProgramThatAcknowledgesAtOnce) {
    const auto alarms = [&](const Series& times) {
        Series result;
        for (const double time : times) {
            result.push_back(at(time)[ALARM]);
            // Each result is acknowledged in the very next scan, which may still lie within the
            // window of the same due time.
            clock.set({{ACKNOWLEDGE, result.back()}});
        }
        return diagram(result);
    };
    clock.set({{DUE, 1000}});
    EXPECT_EQ(alarms({999, 1000, 1000, 1001, 1002, 1003}), "010000");
    EXPECT_EQ(alarms({1002, 1002, 1002}), "100") << "the clock was set back";
    clock.set({{DUE, 1001}});
    EXPECT_EQ(alarms({1002, 1002, 1003}), "100") << "a new due time";

    // The acknowledgement is already on when the new time comes. The first scan uses it up for the
    // old alarm, and the second rings.
    clock.set({{DUE, 2000}, {ALARM, ON}, {ACKNOWLEDGE, ON}});
    EXPECT_EQ(alarms({2000, 2001}), "01") << "what was acknowledged is the alarm before";
    clock.set({{ALARM, OFF}, {ACKNOWLEDGE, OFF}});
    EXPECT_EQ(alarms({2002, 2002}), "10") << "a restart came before the acknowledgement";
    // A disabled scan with a new program takes note of the time, so the window still open at 2002
    // does not ring again when the instruction is enabled.
    clock.set({{EN, OFF}});
    nvol1131.sVar1131.ulNewProgram = FLAG_ON;
    alarms({2002});
    clock.set({{EN, ON}});
    EXPECT_EQ(alarms({2002}), "0") << "a new version came after it";
}

TEST_F(AlarmClock, SkipsMonthsThatLackTheDay) {
    using namespace std::chrono;
    // The first pair is 61 days apart, from 31 August to 31 October 2026, as September has no
    // 31st. 29 February is left out in 2027 but met in 2028, a leap year.
    const std::pair<double, double> steps[] = {
        {1788163200, 1793433600},
        {date(2027y / 1 / 29), date(2027y / 3 / 29)},
        {date(2028y / 1 / 29), date(2028y / 2 / 29)},
        {date(2028y / 12 / 31), date(2029y / 1 / 31)},
    };
    for (const auto& [due, next] : steps) {
        clock.set({{PERIOD, 3}, {DUE, due}});
        EXPECT_EQ(at(due)[DUE], next);
    }
    // The due time was 31 January 2029 by now. It is reckoned back to the first 31st after the new
    // time, and February has none.
    EXPECT_EQ(at(date(2028y / 2 / 1))[DUE], date(2028y / 3 / 31)) << "the clock was set back";
    clock.set({{PERIOD, 2}});
    // In steps of a week: 21 January is ten weeks before 31 March, and the first such day after
    // the 15th.
    EXPECT_EQ(at(date(2028y / 1 / 15))[DUE], date(2028y / 1 / 21));
}

TEST_F(AlarmClock, ANewProgramCatchesUpAlsoWhileDisabled) {
    nvol1131.sVar1131.ulNewProgram = FLAG_ON;
    clock.set({{EN, OFF}, {PERIOD, 1}, {DUE, 1000}, {ALARM, ON}});
    // The times 1000 and 1000 + DAY have both passed, so the due time moves two days at once, and
    // the old alarm is cleared although EN is off.
    EXPECT_EQ(at(2000 + DAY)[DUE], 1000 + 2 * DAY);
    EXPECT_EQ(clock[ALARM], OFF);
}

} // namespace
