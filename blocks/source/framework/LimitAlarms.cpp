/*
 * Compares a value or a deviation with its limits and hands each limit, with a shared hysteresis,
 * to AlarmProcessing.
 */
#include <blocks/LimitAlarms.h>

#include <blocks/ModeCalc.h>

namespace blocks {

namespace {

void check(AlarmedStatic& s, const LimitAlarm& limit, float value, const Scale& scale) {
    // The hysteresis is a percentage of the scale's span: 0.5 on a span of 200 gives 1.0.
    const auto hysteresis = static_cast<float>(scale.span() * s.alarmHys / 100.0);
    AlarmProcessing(limit, value, hysteresis, s.alarmSum, s.ackOption);
}

} // namespace

void checkLimits(AlarmedStatic& s, AlarmedDynamic& d, float value, const Scale& scale) {
    if (comesBackInMan(s, d))
        return;
    check(s, {HI_HI_ALARM, d.hiHiAlm, s.hiHiPri, s.hiHiLim}, value, scale);
    check(s, {HI_ALARM, d.hiAlm, s.hiPri, s.hiLim}, value, scale);
    check(s, {LO_LO_ALARM, d.loLoAlm, s.loLoPri, s.loLoLim}, value, scale);
    check(s, {LO_ALARM, d.loAlm, s.loPri, s.loLim}, value, scale);
}

// Unlike checkLimits, this does not ask comesBackInMan first.
void checkDeviation(DeviationStatic& s, DeviationDynamic& d, float deviation, const Scale& scale) {
    check(s, {DV_HI_ALARM, d.dvHiAlm, s.dvHiPri, s.dvHiLim}, deviation, scale);
    check(s, {DV_LO_ALARM, d.dvLoAlm, s.dvLoPri, s.dvLoLim}, deviation, scale);
}

} // namespace blocks
