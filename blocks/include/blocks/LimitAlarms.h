// The limit alarms of analog blocks: their parameters, as rows to put into a declaration, and their
// evaluation. A block derives its areas from these instead of from BlockStatic and BlockDynamic.
#pragma once

#include <blocks/Alarms.h>

namespace blocks {

struct AlarmedStatic : BlockStatic {
    AlarmSummary alarmSum{0, 0, 0, 0};
    bits16 ackOption = 0;
    befloat alarmHys = 0.5f; ///< percent of the scale's span
    std::uint8_t hiHiPri = 0;
    befloat hiHiLim = INFINITE;
    std::uint8_t hiPri = 0;
    befloat hiLim = INFINITE;
    std::uint8_t loPri = 0;
    befloat loLim = -INFINITE;
    std::uint8_t loLoPri = 0;
    befloat loLoLim = -INFINITE;
};
struct AlarmedDynamic : BlockDynamic {
    FloatAlarm hiHiAlm{};
    FloatAlarm hiAlm{};
    FloatAlarm loAlm{};
    FloatAlarm loLoAlm{};
};

/// With alarms of the deviation from the setpoint besides.
struct DeviationStatic : AlarmedStatic {
    std::uint8_t dvHiPri = 0;
    befloat dvHiLim = INFINITE;
    std::uint8_t dvLoPri = 0;
    befloat dvLoLim = -INFINITE;
};
struct DeviationDynamic : AlarmedDynamic {
    FloatAlarm dvHiAlm{};
    FloatAlarm dvLoAlm{};
};

/// Evaluates HI_HI, HI, LO_LO and LO for a value; the hysteresis follows from ALARM_HYS and the
/// scale. None is evaluated while the block comes back from OOS in Man, with a value of before.
void checkLimits(AlarmedStatic& s, AlarmedDynamic& d, float value, const Scale& scale);
/// Evaluates DV_HI and DV_LO for value minus setpoint.
void checkDeviation(DeviationStatic& s, DeviationDynamic& d, float deviation, const Scale& scale);

/// ALARM_SUM, ACK_OPTION and ALARM_HYS of a block with the given alarms.
template <std::uint16_t Alarms>
constexpr Rows kAlarmSettings{
    parameter<&AlarmedStatic::alarmSum>(names::ALARM_SUM, rules::alarmSummary<Alarms>,
                                        VIEW_1 | VIEW_3),
    parameter<&AlarmedStatic::ackOption>(names::ACK_OPTION, rules::masked<Alarms>, VIEW_4),
    parameter<&AlarmedStatic::alarmHys>(names::ALARM_HYS, rules::upTo<50>, VIEW_4),
};

/// The priorities and limits, which must lie within the scale.
template <auto ScaleMember>
constexpr Rows kLimits{
    parameter<&AlarmedStatic::hiHiPri>(names::HI_HI_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::hiHiLim>(names::HI_HI_LIM, rules::highLimit<ScaleMember>, VIEW_4),
    parameter<&AlarmedStatic::hiPri>(names::HI_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::hiLim>(names::HI_LIM, rules::highLimit<ScaleMember>, VIEW_4),
    parameter<&AlarmedStatic::loPri>(names::LO_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::loLim>(names::LO_LIM, rules::lowLimit<ScaleMember>, VIEW_4),
    parameter<&AlarmedStatic::loLoPri>(names::LO_LO_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::loLoLim>(names::LO_LO_LIM, rules::lowLimit<ScaleMember>, VIEW_4),
};
template <auto ScaleMember>
constexpr Rows kDeviationLimits{
    parameter<&DeviationStatic::dvHiPri>(names::DV_HI_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&DeviationStatic::dvHiLim>(names::DV_HI_LIM, rules::highDeviation<ScaleMember>,
                                         VIEW_4),
    parameter<&DeviationStatic::dvLoPri>(names::DV_LO_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&DeviationStatic::dvLoLim>(names::DV_LO_LIM, rules::lowDeviation<ScaleMember>,
                                         VIEW_4),
};

inline constexpr Rows kLimitAlarms{
    parameter<&AlarmedDynamic::hiHiAlm>(names::HI_HI_ALM, rules::alarm<HI_HI_ALARM>)
        .reports(Alert::HiHi, names::HI_HI_PRI),
    parameter<&AlarmedDynamic::hiAlm>(names::HI_ALM, rules::alarm<HI_ALARM>)
        .reports(Alert::Hi, names::HI_PRI),
    parameter<&AlarmedDynamic::loAlm>(names::LO_ALM, rules::alarm<LO_ALARM>)
        .reports(Alert::Lo, names::LO_PRI),
    parameter<&AlarmedDynamic::loLoAlm>(names::LO_LO_ALM, rules::alarm<LO_LO_ALARM>)
        .reports(Alert::LoLo, names::LO_LO_PRI),
};
inline constexpr Rows kDeviationAlarms{
    parameter<&DeviationDynamic::dvHiAlm>(names::DV_HI_ALM, rules::alarm<DV_HI_ALARM>)
        .reports(Alert::DvHi, names::DV_HI_PRI),
    parameter<&DeviationDynamic::dvLoAlm>(names::DV_LO_ALM, rules::alarm<DV_LO_ALARM>)
        .reports(Alert::DvLo, names::DV_LO_PRI),
};

} // namespace blocks
