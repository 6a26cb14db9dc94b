// Instructions on the records of analog, HART and pulse modules. The records stand behind an empty
// one, which has the code of rack 0, slot 0 too.

#include "TestInstruction.h"
#include <1131/ModuleFormats.h>
#include <OwnRack.h>
#include <rackio/ModuleBus.h>

using namespace ladder;

namespace {

// E0 and E100 are the values at 0 % and 100 % of the signal. E0 may lie above E100, as in the
// falling range of the filter test.
SChannelScale scale(std::uint16_t range, float low, float high) {
    return {.range = range, .E0 = low, .E100 = high};
}

TEST(AnalogModules, LocalOutputsFollowTheirInputsOrSafeValues) {
    // These are operand positions. Four safe values begin at 3 and the four channel inputs at 7,
    // so IN + 2 drives channel 2.
    enum { SAFE = 3, IN = 7 };
    SAnalogOut& module = nvol1131.sAnalogOut[1];
    // The preset of 1 shows which channels are written at all: channel 3, with range 3, still
    // holds it at the end.
    module = {.value = {1, 1, 1, 1},
              .scale = {scale(0, 0, 100), scale(1, -50, 150), scale(2, 0, 100), scale(3, 0, 100)},
              .present = FLAG_ON};
    const auto words = [&] { return Series(std::begin(module.value), std::end(module.value)); };
    // Channel 1 gets no operand, so its input is 0, a quarter of the way from -50 to 150, which
    // gives 2559. The 150 for channel 2 lies above its range and stops at 4095.
    TestInstruction outputs("_MAO", {{IN, 50}, {IN + 2, 150}, {SAFE, -10}});
    outputs.scan();
    EXPECT_EQ(words(), (Series{3276, 2559, 4095, 1}));
    // An input that is no number leaves the last output standing instead of writing a count made
    // from it.
    outputs.scan({{IN, NO_NUMBER}});
    EXPECT_EQ(module.value[0], 3276);
    // In save mode the outputs come from the SAFE operands, and ENO goes off although EN is still
    // on. Channel 1 keeps 2559 because its safe value is 0 too.
    nvol1131.sVar1131up.ulSaveMode = FLAG_ON;
    EXPECT_EQ(outputs.scan()[ENO], OFF);
    EXPECT_EQ(words(), (Series{2457, 2559, 0, 1}));
}

TEST(AnalogModules, LocalInputsOfAFailedModuleLieAboveTheirRanges) {
    SAnalogIn& module = nvol1131.sAnalogIn[1];
    module = {.value = {16384, 32767},
              .scale = {scale(0, 0, 100), scale(1, -200, -50), scale(4, 0, 1)},
              .bIsThere = 1};
    // Counts fall as the value rises: 16384 is 100 % in range 0, and 32767 is 0 % in range 1.
    // Channel 2 with range 4 is not written, so operand 5 keeps its 7. Address 100 means slot 1,
    // where no module stands: the outputs stay as they were and ENO is on all the same.
    check({{"_MAI", {{5, 7}}, {{3, 100}, {4, -200}, {5, 7}}},
           {"_MAI", {{11, 100}, {3, 7}}, {{3, 7}, {ENO, ON}}}});
    // The count no longer matters once the module has failed. Channel 0 reads 0 + 2.25 x 100 = 225
    // and channel 1 reads -200 + 1.25 x 150 = -12.5.
    module.bIsThere = 2;
    check({{"_MAI", {}, {{3, 225}, {4, -12.5}}}});
}

TEST(AnalogModules, RemoteChannelsTellTheirFaults) {
    const OwnRack rack;
    rack->rebuild(backplane::Kind::Remote);
    IMBInit();
    // The value 8 in failures is bit 3, so channel 3 is faulty although its count equals that of
    // the sound channel 2. Channel 1 is faulty by its count: 11000 lies below 12482, which is 0 %
    // in range 1.
    nvol1131.sAnalogInX[1] = {
        .value = {12482, 11000, 62414, 62414},
        .scale = {scale(1, 4, 20), scale(1, 0, 100), scale(2, 0, 100), scale(2, 0, 100)},
        .failures = 8,
        .bIsThere = 1};
    // Operand 12 of _MAIx has one bit per faulty channel, here 1 and 3. _AIx reads the single
    // channel in operand 4, and a substitute of 1 in operand 11 turns the high 225 into the low
    // -4.5.
    check({
        {"_MAIx", {}, {{3, 4}, {4, 225}, {5, 100}, {6, 225}, {12, 0b1010}}},
        {"_AIx", {{4, 2}}, {{12, 100}, {3, OFF}}},
        {"_AIx", {{4, 3}, {11, 1}}, {{12, -4.5}, {3, ON}}},
    });
    SAnalogOutX& module = nvol1131.sAnalogOutX[1];
    module = {.status = 5, .present = 1};
    module.scale[7] = scale(1, 0, 100);
    module.safe[7] = 25;
    // Operand 7 returns the module's status, so the channel inputs lie on both sides of it and
    // operand 11 drives channel 7.
    TestInstruction outputs("_MAOx", {{11, 50}});
    EXPECT_EQ(outputs.scan()[7], 5);
    // 50 % gives 2340 and the safe 25 % gives 1560, so 25 % are worth 780 counts, and 0 % lies at
    // 780 rather than at 0.
    EXPECT_EQ(module.value[7], 2340);
    outputs.scan({{EN, OFF}});
    EXPECT_EQ(module.value[7], 1560);

    outputs.scan({{EN, ON}});
    module.behaviour[7] = formats::KEEP_LAST;
    nvol1131.sVar1131up.ulSaveMode = FLAG_ON;
    outputs.scan();
    EXPECT_EQ(module.value[7], 2340) << "what it goes on with when the save mode ends";
    // With this behaviour the channel takes the raw count in safeValue, not the scaled value in
    // safe. Channel 6 has the same safeValue but an empty scale, so it stays at 0.
    module.behaviour[7] = 2;
    module.safeValue[6] = module.safeValue[7] = 4095;
    outputs.scan();
    EXPECT_EQ(module.value[7], 4095);
    EXPECT_EQ(module.value[6], 0) << "no program gives a channel without a signal another value";
    nvol1131.sVar1131up.ulSaveMode = FLAG_OFF;
    module.behaviour[7] = formats::KEEP_LAST;
    // KEEP_LAST holds the output in save mode only. With EN off the scaled safe value is still
    // written.
    outputs.scan({{EN, OFF}});
    EXPECT_EQ(module.value[7], 1560) << "a program may switch it to the safe value";
}

TEST(AnalogModules, HartChannelsAreCurrentsWithVariables) {
    SAnalogHart& in = nvol1131.sAnalogInHart[1];
    in = {.code = 2100, .present = 1};
    // Index 8 holds the current in mA: 12 mA is (12 - 4) / 16 = 50 %, hence 250 of f100 = 500. The
    // entries before it are the variables, each with its own status.
    in.channel[3] = {.status = {0, 0, 0, 0, 0xC0, 0, 0, 0, 0x80},
                     .value = {1, 2, 3, 4, 5, 6, 7, 8, 12},
                     .f100 = 500};
    in.channel[7] = {.f100 = 100};
    // The address 2130 is module 2100, channel 3, digit 0, which selects the current. Digits 4 and
    // 5 select single variables: a status of 0xC0 raises no alarm, a status of 0 does. In the mask
    // 0xF7 only bit 3 is clear, as the other channels have a status of 0.
    check({
        {"_AIh", {{11, 2130}}, {{3, 1}, {10, 8}, {12, 250}}},
        {"_AIh", {{11, 2135}}, {{12, 225}}},
        {"_AIh", {{11, 2171}, {12, 7}}, {{12, 7}}},
        {"_MAIx", {{11, 2100}}, {{6, 250}, {10, 225}, {12, 0xF7}}},
        {"_STSh",
         {{11, 2134}, {12, 2135}, {13, 2190}, {3, ON}, {5, 7}},
         {{3, OFF}, {4, ON}, {5, 7}}},
    });

    nvol1131.sAnalogOutHart[1].present = 1;
    SHart& out = nvol1131.sAnalogOutHart[1].channel[1];
    out.f100 = 250;
    TestInstruction output("_AOh", {{11, -5}, {13, 10}});
    // The comma makes the scan run before the current is read. The results below also build on
    // each other, since a braced list is evaluated from left to right.
    const auto current = [&](const Operands& values) {
        return output.scan(values), out.value[8].get();
    };
    // 100 of 250 is 4 + 16 x 0.4 = 10.4 mA, and an input that is no number keeps it. Both 300 and
    // the safe value -5 lie outside the range and stop at 20 and 4 mA.
    EXPECT_TRUE(near({current({{12, 100}}), current({{12, NO_NUMBER}}), current({{12, 300}}),
                      current({{EN, OFF}})},
                     {10.4, 10.4, 20, 4}));
    // _MAOx reaches HART outputs too: operand 4 is channel 1, and 125 of 250 makes 12 mA.
    TestInstruction("_MAOx", {{4, 125}}).scan();
    EXPECT_EQ(out.value[8], 12);
}

TEST(AnalogModules, AnInputIsCheckedAndFiltered) {
    // Position 10 is left out here; it is the filter's memory, which the next test calls STATE.
    enum { ALARM = 3, ADDRESS, ROOT, CUT_OFF, PERCENT, TIME, BIAS, SUBSTITUTE = 11, OUT };
    SAnalogIn& module = nvol1131.sAnalogIn[1];
    // A substitute of 1 or 2 replaces a value outside the range by one 2 % beyond the limit
    // itself, not 2 % of the span: 20 x 1.02 = 20.4, 4 x 0.98 = 3.92, -10 + 0.2 = -9.8. A low
    // limit of 0 takes its 2 % from the high one, hence -2. A substitute of 0 lets the measured
    // value through. The alarm stays off at 0.4 % below the range and is on at 0.6 %. A scale of 0
    // to 1 is given out as 0 to 10000.
    const struct {
        float low, high, fraction;
        std::uint8_t state;
        double substitute, out, alarm;
    } cases[] = {
        {0, 100, -0.004f, 1, 1, -0.4, OFF}, {0, 100, -0.006f, 1, 1, -2, ON},
        {0, 5, -0.08f, 1, 0, -0.4, ON},     {4, 20, 1.03f, 1, 2, 20.4, ON},
        {4, 20, -0.01f, 1, 1, 3.92, ON},    {-100, -10, 1.01f, 1, 2, -9.8, ON},
        {0, 100, 0.5f, 2, 1, -4.5, ON},     {0, 100, 0.5f, 2, 2, 225, ON},
        {0, 1, 1, 1, 1, 10000, OFF},        {0, 1, 1, 2, 0, 22500, ON},
    };
    for (const auto& c : cases) {
        // Range 0 has 29491 counts at 0 % and 16384 at 100 %, so a fraction of -0.004 becomes
        // 29543.
        module = {.value = {static_cast<std::uint16_t>(std::lround(29491 - 13107 * c.fraction))},
                  .scale = {scale(0, c.low, c.high)},
                  .bIsThere = c.state};
        TestInstruction input("_AI");
        input.scan({{SUBSTITUTE, c.substitute}});
        EXPECT_TRUE(near({input[OUT], input[ALARM]}, {c.out, c.alarm}, 0.01)) << &c - cases;
    }
    // A count of 0 is 100 % in range 2. With TIME at 0.4 each scan covers a fifth of the distance
    // left: 0 to 20, then to 36. The scan whose TIME is no number holds 36, and the next adds 0.2
    // x 64.
    module = {.scale = {scale(2, 0, 100)}, .bIsThere = 1};
    EXPECT_TRUE(near(TestInstruction("_AI").trace(OUT, TIME, {0.4, 0.4, NO_NUMBER, 0.4}),
                     {20, 36, 36, 48.8}));
    // The bias is added after the root and the cut-off test, but a value below the cut-off gives a
    // plain 0 without it.
    check({
        {"_AI", {{ROOT, ON}, {PERCENT, ON}, {BIAS, 1}}, {{OUT, 101}}},
        {"_AI", {{ROOT, ON}, {CUT_OFF, 101}, {BIAS, 1}}, {{OUT, 0}}},
        {"_AI", {{ADDRESS, 8}, {OUT, 7}}, {{OUT, 0}, {ALARM, ON}}},
    });
}

TEST(AnalogModules, AFilterBeginsAnewAtTheFirstValueThatIsKnownAgain) {
    enum { TIME = 8, STATE = 10, SUBSTITUTE, OUT };
    SAnalogIn& module = nvol1131.sAnalogIn[1];
    // 4 mA is 0 % and 20 mA is 100 %, so on 0 to 100 a current of 12 mA reads 50 and 16 mA reads
    // 75.
    const auto measure = [&](double mA, std::uint8_t state = 1, float low = 0, float high = 100) {
        module = {.value = {static_cast<std::uint16_t>(std::lround(32768 - 819.2 * mA))},
                  .scale = {scale(0, low, high)},
                  .bIsThere = state};
    };
    const struct {
        double mA;
        std::uint8_t state;
        double substitute, out, back;
    } cases[] = {
        {12, 2, 1, 39.1, 75},   {12, 2, 2, 85, 75},      {3.5, 1, 1, 39.6, 75},
        {21.1, 1, 0, 61.4, 75}, {3.7, 1, 0, 39.6, 46.7}, {20.9, 1, 0, 61.1, 63.9},
    };
    // From a settled 50, the first case gives 50 + 0.2 x (-4.5 - 50) = 39.1. Afterwards 16 mA
    // gives 75 at once if the value before was unknown. 3.7 and 20.9 mA with a substitute of 0
    // still count as measured, so the filter goes on: 39.6 + 0.2 x (75 - 39.6) = 46.7.
    for (const auto& c : cases) {
        measure(12);
        TestInstruction input("_AI", {{TIME, 0.4}, {SUBSTITUTE, c.substitute}});
        EXPECT_NEAR(input.scan()[OUT], 10, 0.1) << "a new filter begins at 0";
        input.scan({}, 100);
        measure(c.mA, c.state);
        // The 7 put into OUT must not matter, because the filter remembers its value elsewhere.
        EXPECT_NEAR(input.scan({{OUT, 7}})[OUT], c.out, 0.1) << &c - cases;
        measure(16);
        EXPECT_NEAR(input.scan({{OUT, 7}})[OUT], c.back, 0.1) << &c - cases;
        measure(12);
        EXPECT_NEAR(input.scan()[OUT], c.back * 0.8 + 10, 0.1) << "and it filters";
    }

    measure(12);
    TestInstruction mended("_AI", {{TIME, 0.4}, {SUBSTITUTE, 1}});
    mended.scan({}, 100);
    // After the failure at 0 mA, 3.7 mA is measurable but still out of range, so the filter waits
    // for 16 mA and begins there.
    for (const double mA : {0.0, 3.7, 16.0}) {
        measure(mA);
        mended.scan();
    }
    EXPECT_NEAR(mended[OUT], 75, 0.1) << "no value outside the range is one to begin with";

    // With E0 above E100 the failed state is ignored and 12 mA settles at 50. 16 mA is now 25, and
    // 50 + 0.2 x (25 - 50) = 45 shows that the filter did not begin anew.
    measure(12, 2, 100, 0);
    TestInstruction falling("_AI", {{TIME, 0.4}});
    falling.scan({}, 100);
    measure(16, 1, 100, 0);
    EXPECT_NEAR(falling.scan()[OUT], 45, 0.1) << "no failure is known in such a range";

    // The memory of 1 shrinks to 0.8 of itself in each scan and is practically 0 after 170. It
    // must still count as a known value, or the next scan would jump to 50.
    measure(4);
    TestInstruction empty("_AI", {{TIME, 0.4}, {STATE, 1}});
    empty.scan({}, 170);
    measure(12);
    EXPECT_NEAR(empty.scan()[OUT], 10, 0.1) << "a memory that has faded is no unknown value";

    // On the first scan the memory of 60 is not filtered on, which would give 58. The output
    // starts at the measured 50, or at the substitute if the module has failed.
    nvol1131.sVar1131.ulFirstScan = FLAG_ON;
    const Operands left{{TIME, 0.4}, {SUBSTITUTE, 1}, {STATE, 60}, {OUT, -4}};
    EXPECT_NEAR(TestInstruction("_AI", left).scan()[OUT], 50, 0.1) << "an older build's memory";
    measure(12, 2);
    EXPECT_NEAR(TestInstruction("_AI", left).scan()[OUT], -4.5, 0.1);
    nvol1131.sVar1131.ulFirstScan = FLAG_OFF;
}

// Runs pulse instructions on channel 10 of record 1. The address 12 is group 1, point 2, and 8 + 2
// makes 10.
class PulseAccumulators : public testing::Test {
protected:
    static constexpr double ADDRESS = 12;

    PulseAccumulators() { nvol1131.sDataPulse[1].present = FLAG_ON; }

    // The pulses and milliseconds are those since the scan before, not running totals, and they
    // must stand in the channel before the scan reads them.
    TestInstruction& after(TestInstruction& instruction, std::uint16_t pulses, std::int32_t ms) {
        channel.count = pulses;
        channel.elapsed = ms;
        return instruction.scan();
    }

    SPulseChannel& channel = nvol1131.sDataPulse[1].channel[10];
};

TEST_F(PulseAccumulators, RatesAreAveragedOverTwentyScans) {
    enum { RATE = 3, RESET = 5, Q, AVERAGE = 8, TOTAL, LAST };
    channel = {.HI = 100, .LO = 50, .P = 600};
    TestInstruction meter("_ACC", {{7, ADDRESS}});
    // The rate is pulses x P / elapsed, cut to a whole number: 7 x 600 / 250 = 16.8 gives 16. Q
    // goes on at 120, above HI, holds at 70 between the limits and goes off at 50, which is LO
    // itself.
    EXPECT_EQ(after(meter, 7, 250)[RATE], 16);
    EXPECT_EQ(diagram({after(meter, 20, 100)[Q], after(meter, 7, 60)[Q], after(meter, 5, 60)[Q]}),
              "110");
    // RESET stays on through all the scans below, yet TOTAL grows to 210 + 2 = 212, so only its
    // edge resets. LAST takes the 7 + 20 + 7 + 5 = 39 pulses from before. Until 20 rates are
    // there, AVERAGE shows the latest rate.
    meter.set({{RESET, ON}});
    for (std::uint16_t i = 1; i <= 20; ++i)
        EXPECT_EQ(after(meter, i, 600)[AVERAGE], i);
    EXPECT_EQ((Series{after(meter, 2, 600)[AVERAGE], after(meter, 0, 600)[AVERAGE], meter[TOTAL],
                      meter[LAST]}),
              (Series{10, 11, 212, 39}));
    // 10 x 3'000'000'000 does not fit into 32 bits, although the quotient does.
    channel.P = 3'000'000'000;
    EXPECT_EQ(after(meter, 10, 100)[RATE], 300'000'000);

    EXPECT_EQ(meter.scan({{EN, OFF}})[LAST], 39);
    nvol1131.sVar1131.ulNewProgram = FLAG_ON;
    EXPECT_EQ((Series{meter.scan()[LAST], meter[RATE]}), (Series{39, 300'000'000}));
    // In a new program TOTAL and LAST tell whether the operands were carried over. If both are 0,
    // the channel's rate count and state start afresh too.
    nvol1131.sDataPulse[1].rateCount[10] = 20;
    channel.state = BOOL_ON;
    meter.scan({{TOTAL, 0}, {LAST, 0}}); // the version has kept nothing
    EXPECT_EQ(nvol1131.sDataPulse[1].rateCount[10], 0);
    EXPECT_EQ(channel.state, BOOL_OFF);
}

TEST_F(PulseAccumulators, WindowsCloseOnceAlsoAfterAPause) {
    enum { COUNT = 6, TIME = 10, Q = 19, TOTAL = 23 };
    channel = {.HI = 10, .LO = 5, .P = 1000};
    TestInstruction counters("_ACC_N", {{14, 18}, {15, 20}, {17, ADDRESS}});
    // The window of P = 1000 ms closes in the third scan, at 1200 ms. Its 3 + 3 + 4 = 10 pulses
    // reach HI, and the 200 ms left over go into the next window.
    EXPECT_EQ(diagram({after(counters, 3, 300)[Q], after(counters, 3, 600)[Q],
                       after(counters, 4, 300)[Q]}),
              "001");
    EXPECT_EQ((Series{counters[COUNT], counters[TIME], counters[TOTAL]}), (Series{0, 200, 10}));
    // After 9000 ms the long window closes only once. Had further windows stayed due, the next
    // scan would close one with 3 pulses, below LO, and switch Q off.
    EXPECT_EQ(diagram({after(counters, 90, 9000)[Q], after(counters, 3, 300)[Q]}), "11");
}

} // namespace
