#include <blocks/LimitAlarms.h>

namespace blocks {

namespace {

void check(const Block& block, AlarmedStatic& s, const LimitAlarm& limit, ParameterName name,
           float value, const Scale& scale) {
    const auto hysteresis = static_cast<float>(scale.span() * s.alarmHys / 100.0);
    tellHosts(block, name, AlarmProcessing(limit, value, hysteresis, s.alarmSum, s.ackOption));
}

} // namespace

void checkLimits(const Block& block, AlarmedStatic& s, AlarmedDynamic& d, float value,
                 const Scale& scale) {
    using namespace names;
    check(block, s, {HI_HI_ALARM, d.hiHiAlm, s.hiHiPri, s.hiHiLim}, HI_HI_ALM, value, scale);
    check(block, s, {HI_ALARM, d.hiAlm, s.hiPri, s.hiLim}, HI_ALM, value, scale);
    check(block, s, {LO_LO_ALARM, d.loLoAlm, s.loLoPri, s.loLoLim}, LO_LO_ALM, value, scale);
    check(block, s, {LO_ALARM, d.loAlm, s.loPri, s.loLim}, LO_ALM, value, scale);
}

void checkDeviation(const Block& block, DeviationStatic& s, DeviationDynamic& d, float deviation,
                    const Scale& scale) {
    using namespace names;
    check(block, s, {DV_HI_ALARM, d.dvHiAlm, s.dvHiPri, s.dvHiLim}, DV_HI_ALM, deviation, scale);
    check(block, s, {DV_LO_ALARM, d.dvLoAlm, s.dvLoPri, s.dvLoLim}, DV_LO_ALM, deviation, scale);
}

} // namespace blocks
