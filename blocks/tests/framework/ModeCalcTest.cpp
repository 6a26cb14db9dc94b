#include <blocks/Alarms.h>
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>

#include <gtest/gtest.h>

using namespace blocks;

namespace {

constexpr std::uint8_t EVERY_MODE = OOS | MAN | AUTO | CAS | RCAS | ROUT;

struct Case {
    const char* what;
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
             i.casIn = 0;
             i.statusOpts = TARGET_TO_NEXT_IF_BAD_CAS_IN;
         },
         MAN, MAN},
        {"ROut fails, SHED_OPT 3 returns", AUTO | ROUT, ROUT, EVERY_MODE,
         [](auto& i) {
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
             i.rcasIn = 0;
             i.shedOpt = 2;
         },
         CAS, AUTO | CAS},
        {"a target that names no mode", CAS, AUTO, EVERY_MODE, [](auto&) {}, OOS, OOS},
    };
    for (const Case& one : cases) {
        ModeCalcInput input;
        input.previousTarget = one.target;
        one.change(input);
        ModeBlock mode{one.target, one.actual, one.permitted, OOS};
        const bool changed = ModeCalc(input, mode);
        EXPECT_EQ(mode.actual, one.expectedActual) << one.what;
        EXPECT_EQ(mode.target, one.expectedTarget) << one.what;
        EXPECT_EQ(changed, one.target != one.expectedTarget) << one.what;
    }
}

TEST(AlarmProcessing, RisesAtTheLimitAndClearsBeyondTheHysteresis) {
    sRsPrmUsed.featureSel = FEATURE_REPORTS;
    FloatAlarm record{};
    AlarmSummary summary{0, 0, 0, 0};
    const LimitAlarm high{HI_ALARM, record, 3, 80.0f};
    const auto at = [&](float value) { return AlarmProcessing(high, value, 2.0f, summary, 0); };

    EXPECT_EQ(at(79.9f), AlertMessage::None);
    EXPECT_EQ(at(80.0f), AlertMessage::Raised);
    EXPECT_EQ(record.state, ACTIVE_NOT_REPORTED);
    EXPECT_EQ(record.unacknowledged, UNACKNOWLEDGED);
    EXPECT_EQ(summary.current, HI_ALARM);
    EXPECT_EQ(summary.unacknowledged, HI_ALARM);
    EXPECT_EQ(at(78.5f), AlertMessage::None);
    EXPECT_EQ(summary.current, HI_ALARM);
    EXPECT_EQ(at(78.0f), AlertMessage::Cleared);
    EXPECT_EQ(summary.current, 0);

    // Without hysteresis a value that stays at the limit stays one alarm.
    EXPECT_EQ(AlarmProcessing(high, 80.0f, 0.0f, summary, 0), AlertMessage::Raised);
    EXPECT_EQ(AlarmProcessing(high, 80.0f, 0.0f, summary, 0), AlertMessage::None);

    // An infinite limit switches the alarm off and leaves nothing behind.
    EXPECT_EQ(AlarmProcessing({HI_ALARM, record, 3, INFINITE}, 99.0f, 0, summary, 0),
              AlertMessage::None);
    EXPECT_EQ(summary.current, 0);
    EXPECT_EQ(summary.unreported, 0);
}

class BlockAlarm : public testing::Test {
protected:
    /// One execution that ends with the given errors.
    AlertMessage errors(std::uint16_t now) {
        const auto change = BlkAlmProcessing(_before, now, _pending, record, &summary);
        _before = now;
        return change;
    }
    /// The alert service has sent the report.
    void report() {
        record.state = record.state == ACTIVE_NOT_REPORTED ? ACTIVE_REPORTED : CLEAR_REPORTED;
    }

    DiscreteAlarm record{};
    AlarmSummary summary{0, 0, 0, 0};

private:
    std::uint16_t _before = 0;
    bits16 _pending = 0;
};

TEST_F(BlockAlarm, ReportsOneChangeAtATimeAndForgetsNone) {
    sRsPrmUsed.featureSel = FEATURE_REPORTS;
    EXPECT_EQ(errors(ERR_CONFIGURATION), AlertMessage::Raised);
    EXPECT_EQ(record.subcode, 1);
    report();
    // One error goes as another comes: the new one is not lost behind the old one.
    errors(ERR_INPUT_FAILURE);
    EXPECT_EQ(summary.current, BLOCK_ALARM);
    EXPECT_EQ(errors(0), AlertMessage::Cleared);
    report();
    EXPECT_EQ(summary.current, 0);
    while (errors(0) != AlertMessage::None)
        report();
    EXPECT_EQ(errors(ERR_INPUT_FAILURE), AlertMessage::Raised);
    EXPECT_EQ(record.subcode, 7);
}

TEST_F(BlockAlarm, NeedsNoReportWhereReportsAreOff) {
    sRsPrmUsed.featureSel = 0;
    EXPECT_EQ(errors(ERR_CONFIGURATION | ERR_INPUT_FAILURE), AlertMessage::None);
    EXPECT_EQ(record.state, ACTIVE_REPORTED);
    EXPECT_EQ(record.subcode, 1);
    errors(ERR_CONFIGURATION | ERR_INPUT_FAILURE);
    EXPECT_EQ(record.subcode, 7);
}

} // namespace
