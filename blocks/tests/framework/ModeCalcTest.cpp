/*
 * Runs the mode calculation and the alarm processing on plain structures, without a block
 * instance. Most checks are tables: an entry gives the start, what differs from the defaults and
 * the expected result, and one loop works through them. The alarm tests feed one record and one
 * summary through successive calls, because the outcome depends on what earlier calls left there.
 * Application time and the selected features are globals that the tests set themselves.
 */
#include "TestShell.h"
#include <blocks/Alarms.h>
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>

#include <gtest/gtest.h>
#include <vector>

using namespace blocks;

namespace {

// IMAN and LO are left out: in the table they occur only as actual modes that the calculation
// arrives at.
constexpr std::uint8_t EVERY_MODE = OOS | MAN | AUTO | CAS | RCAS | ROUT;

// One call of ModeCalc. The change is a plain function pointer, so its lambdas cannot capture
// anything and an entry stands for itself.
struct Case {
    const char* what;
    // May combine bits: AUTO | CAS asks for Cas with Auto to fall back on. CAS alone names no
    // mode, and the last entry expects OOS for both target and actual.
    std::uint8_t target;
    std::uint8_t actual;
    std::uint8_t permitted;
    void (*change)(ModeCalcInput& input);
    std::uint8_t expectedActual;
    std::uint8_t expectedTarget;
};

TEST(ModeCalc, DecidesByInputsAndOptions) {
    const Case cases[] = {
        {"Auto", AUTO, MAN, EVERY_MODE, [](auto&) {}, AUTO, AUTO},
        {"resource stands by", AUTO, AUTO, EVERY_MODE,
         [](auto& i) { i.resourceState = RS_STANDBY; }, OOS, AUTO},
        {"leaving OOS passes through Man", AUTO, OOS, EVERY_MODE,
         [](auto& i) { i.previousTarget = OOS; }, MAN, AUTO},
        {"bad input", AUTO, AUTO, EVERY_MODE, [](auto& i) { i.in = 0; }, MAN, AUTO},
        {"uncertain input used as good", AUTO, AUTO, EVERY_MODE,
         [](auto& i) {
             i.in = UNCERTAIN;
             i.statusOpts = USE_UNCERTAIN_AS_GOOD;
         },
         AUTO, AUTO},
        {"bad input takes the target along", AUTO, AUTO, EVERY_MODE,
         [](auto& i) {
             // Without this option, as in the entry "bad input", only the actual mode goes to Man
             // and the target stays Auto. With it the target is rewritten as well.
             i.in = 0;
             i.statusOpts = TARGET_TO_MAN_IF_BAD_IN;
         },
         MAN, MAN},
        {"the output block asks for initialisation", AUTO, AUTO, EVERY_MODE,
         [](auto& i) { i.bkcalIn = INITIALIZATION_REQUEST | LOW_LIMITED; }, IMAN, AUTO},
        {"fault state where honoured", AUTO, AUTO, EVERY_MODE,
         [](auto& i) {
             i.faultState = FAULT_STATE_SET;
             i.honoursFaultState = 1;
         },
         LO, AUTO},
        {"tracking", AUTO, AUTO, EVERY_MODE,
         [](auto& i) {
             i.controlOpts = TRACK_ENABLE;
             i.trkInD = {GOOD, 1};
         },
         LO, AUTO},
        {"tracking leaves Man alone unless told otherwise", MAN, MAN, EVERY_MODE,
         [](auto& i) {
             // Same input as in the entry before. Only the mode differs, and Man wins over
             // tracking here.
             i.controlOpts = TRACK_ENABLE;
             i.trkInD = {GOOD, 1};
         },
         MAN, MAN},
        {"Cas with a value that asks no handshake", AUTO | CAS, AUTO, EVERY_MODE,
         [](auto& i) { i.casIn = GOOD; }, CAS, AUTO | CAS},
        {"Cas waits for the acknowledgement", AUTO | CAS, AUTO, EVERY_MODE,
         [](auto& i) { i.casIn = GOOD_CASCADE; }, AUTO, AUTO | CAS},
        {"Cas acknowledged", AUTO | CAS, AUTO, EVERY_MODE,
         [](auto& i) { i.casIn = INITIALIZATION_ACKNOWLEDGE; }, CAS, AUTO | CAS},
        {"bad cascade input sheds", AUTO | CAS, CAS, EVERY_MODE, [](auto& i) { i.casIn = 0; }, AUTO,
         AUTO | CAS},
        {"... to what is permitted, for good", AUTO | CAS, CAS, OOS | MAN | CAS,
         [](auto& i) {
             // Auto would be next below Cas but is not permitted, so the block goes on to Man. The
             // option also replaces the target, so the wish for Cas is lost.
             i.casIn = 0;
             i.statusOpts = TARGET_TO_NEXT_IF_BAD_CAS_IN;
         },
         MAN, MAN},
        {"ROut fails, SHED_OPT 3 returns", AUTO | ROUT, ROUT, EVERY_MODE,
         [](auto& i) {
             // Options 3 and 4 both shed to Auto. They differ in the target: 3 keeps the ROUT bit,
             // 4 removes it.
             i.routIn = 0;
             i.shedOpt = 3;
         },
         AUTO, AUTO | ROUT},
        {"ROut fails, SHED_OPT 4 does not", AUTO | ROUT, ROUT, EVERY_MODE,
         [](auto& i) {
             i.routIn = 0;
             i.shedOpt = 4;
         },
         AUTO, AUTO},
        {"RCas fails into a working cascade", AUTO | CAS | RCAS, RCAS, EVERY_MODE,
         [](auto& i) {
             // The cascade input is left at its default, which counts as working, so shedding
             // stops at Cas and does not go down to Auto. Option 2 takes RCAS out of the target.
             i.rcasIn = 0;
             i.shedOpt = 2;
         },
         CAS, AUTO | CAS},
        {"a target that names no mode", CAS, AUTO, EVERY_MODE, [](auto&) {}, OOS, OOS},
    };
    for (const Case& one : cases) {
        ModeCalcInput input;
        // Set before the change is applied, so that an entry can override it, as the one that
        // leaves OOS does.
        input.previousTarget = one.target;
        one.change(input);
        ModeBlock mode{one.target, one.actual, one.permitted, OOS};
        ModeCalc(input, mode);
        EXPECT_EQ(mode.actual, one.expectedActual) << one.what;
        EXPECT_EQ(mode.target, one.expectedTarget) << one.what;
    }
}

TEST(AlarmProcessing, RisesAtTheLimitAndClearsBeyondTheHysteresis) {
    FloatAlarm record{};
    AlarmSummary summary{0, 0, 0, 0};
    // Refers to the record rather than copying it: the lambda below reads the new state from the
    // record after each call.
    const LimitAlarm high{HI_ALARM, record, 3, 80.0f};
    const auto at = [&](float value) {
        AlarmProcessing(high, value, 2.0f, summary, 0);
        return record.state;
    };

    EXPECT_EQ(at(79.9f), 0);
    EXPECT_EQ(at(80.0f), ACTIVE_NOT_REPORTED);
    EXPECT_EQ(record.unacknowledged, UNACKNOWLEDGED);
    EXPECT_EQ(summary.current, HI_ALARM);
    EXPECT_EQ(summary.unacknowledged, HI_ALARM);
    // With the limit at 80 and a hysteresis of 2, the alarm rises at 80.0, is still active at 78.5
    // and clears at 78.0.
    EXPECT_EQ(at(78.5f), ACTIVE_NOT_REPORTED);
    EXPECT_EQ(summary.current, HI_ALARM);
    // The clearing is itself an event that waits to be reported.
    EXPECT_EQ(at(78.0f), CLEAR_NOT_REPORTED);
    EXPECT_EQ(summary.current, 0);

    // Without hysteresis a value that stays at the limit stays one alarm.
    for (const int time : {1, 2}) {
        // With a hysteresis of 0, the value 80 meets the condition for rising and the one for
        // clearing. If the second call cleared the alarm and raised it again, the time stamp would
        // become 2.
        testShell::applicationTime = static_cast<std::uint64_t>(time);
        AlarmProcessing(high, 80.0f, 0.0f, summary, 0);
        EXPECT_EQ(record.timeStamp, 1u);
    }

    // An infinite limit switches the alarm off and leaves nothing behind.
    AlarmProcessing({HI_ALARM, record, 3, INFINITE}, 99.0f, 0, summary, 0);
    // Unlike a normal clearing, this one leaves nothing to report.
    EXPECT_EQ(record.state, CLEAR_REPORTED);
    EXPECT_EQ(summary.current, 0);
    EXPECT_EQ(summary.unreported, 0);
}

// The record has room for one subcode, so simultaneous errors take turns. In the first case
// CONFIGURATION stays until its report is confirmed in step three, then INPUT takes over and
// remains.
TEST(BlockAlarm, NamesOneErrorAfterTheOtherUntilAllAreOver) {
    constexpr int CONFIGURATION = 1, INPUT = 7; // bits of BLOCK_ERR, and so the subcodes
    struct Step {
        std::uint16_t errors; ///< of an execution
        bool confirms;        ///< whether a host has confirmed the last report before
        bool active;
        int subcode;
    };
    constexpr std::uint16_t BOTH = ERR_CONFIGURATION | ERR_INPUT_FAILURE;
    const struct {
        const char* what;
        bool reports;
        std::vector<Step> steps;
    } cases[] = {
        {"the second waits for the report of the first only",
         true,
         {{BOTH, false, true, CONFIGURATION},
          {BOTH, false, true, CONFIGURATION},
          {BOTH, true, true, INPUT},
          {BOTH, true, true, INPUT}}},
        {"one that lasts hides none that comes later",
         true,
         {{ERR_CONFIGURATION, false, true, CONFIGURATION},
          {ERR_CONFIGURATION, true, true, CONFIGURATION},
          {BOTH, true, true, INPUT}}},
        {"one that is over gives way to one that lasts",
         true,
         {{ERR_CONFIGURATION, false, true, CONFIGURATION},
          {BOTH, true, true, INPUT},
          {ERR_CONFIGURATION, true, true, CONFIGURATION},
          {0, true, false, CONFIGURATION}}},
        {"one goes as another comes",
         true,
         {{ERR_CONFIGURATION, false, true, CONFIGURATION},
          {ERR_INPUT_FAILURE, false, true, CONFIGURATION},
          {ERR_INPUT_FAILURE, true, true, INPUT},
          {0, false, true, INPUT},
          {0, true, false, INPUT},
          {ERR_INPUT_FAILURE, false, true, INPUT}}},
        {"without reports none waits",
         false,
         {{BOTH, false, true, CONFIGURATION},
          {BOTH, false, true, INPUT},
          {0, false, false, INPUT}}},
    };
    for (const auto& [what, reports, steps] : cases) {
        // Without the report feature there is no confirmation to wait for, so the next error is
        // named at the next execution.
        sRsPrmUsed.featureSel = reports ? FEATURE_REPORTS : 0;
        DiscreteAlarm record{};
        AlarmSummary summary{0, 0, 0, 0};
        // Declared for each case and not for each step, like the record and the summary, because
        // the steps are successive executions of one block.
        bits16 named = 0;
        for (const Step& step : steps) {
            // Plays the host: the state becomes reported but stays active or clear. This relies on
            // the order of the values, where active states are not below ACTIVE_REPORTED and clear
            // ones are.
            if (step.confirms)
                record.state = record.state >= ACTIVE_REPORTED ? ACTIVE_REPORTED : CLEAR_REPORTED;
            BlkAlmProcessing(step.errors, named, record, &summary);
            EXPECT_EQ(record.state >= ACTIVE_REPORTED, step.active) << what;
            EXPECT_EQ(record.subcode, step.subcode) << what;
            // The summary follows the errors at once, while the record may lag. In the fourth case
            // step four has no errors left, yet INPUT stays active until its report is confirmed.
            EXPECT_EQ(summary.current != 0, step.errors != 0) << what;
        }
    }
}

} // namespace
