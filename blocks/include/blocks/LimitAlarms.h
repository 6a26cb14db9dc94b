// The limit alarms of analog blocks: their parameters, as rows to put into a declaration, and their
// evaluation. A block derives its areas from these instead of from BlockStatic and BlockDynamic.
#pragma once

#include <blocks/Alarms.h>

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
/// scale.
void checkLimits(const Block& block, AlarmedStatic& s, AlarmedDynamic& d, float value,
                 const Scale& scale);
/// Evaluates DV_HI and DV_LO for value minus setpoint.
void checkDeviation(const Block& block, DeviationStatic& s, DeviationDynamic& d, float deviation,
                    const Scale& scale);

/// ALARM_SUM, ACK_OPTION and ALARM_HYS of a block with the given alarms.
template <std::uint16_t Alarms>
constexpr auto kAlarmSettings = rows(
    parameter<&AlarmedStatic::alarmSum>(ParameterName::ALARM_SUM, rules::alarmSummary<Alarms>,
                                        VIEW_1 | VIEW_3),
    parameter<&AlarmedStatic::ackOption>(ParameterName::ACK_OPTION, rules::masked<Alarms>, VIEW_4),
    parameter<&AlarmedStatic::alarmHys>(ParameterName::ALARM_HYS, rules::upTo<50>, VIEW_4));

/// The priorities and limits, which must lie within the scale.
template <auto ScaleMember>
constexpr auto kLimits = rows(
    parameter<&AlarmedStatic::hiHiPri>(ParameterName::HI_HI_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::hiHiLim>(ParameterName::HI_HI_LIM, rules::highLimit<ScaleMember>,
                                       VIEW_4),
    parameter<&AlarmedStatic::hiPri>(ParameterName::HI_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::hiLim>(ParameterName::HI_LIM, rules::highLimit<ScaleMember>, VIEW_4),
    parameter<&AlarmedStatic::loPri>(ParameterName::LO_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::loLim>(ParameterName::LO_LIM, rules::lowLimit<ScaleMember>, VIEW_4),
    parameter<&AlarmedStatic::loLoPri>(ParameterName::LO_LO_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&AlarmedStatic::loLoLim>(ParameterName::LO_LO_LIM, rules::lowLimit<ScaleMember>,
                                       VIEW_4));
template <auto ScaleMember>
constexpr auto kDeviationLimits = rows(
    parameter<&DeviationStatic::dvHiPri>(ParameterName::DV_HI_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&DeviationStatic::dvHiLim>(ParameterName::DV_HI_LIM,
                                         rules::highDeviation<ScaleMember>, VIEW_4),
    parameter<&DeviationStatic::dvLoPri>(ParameterName::DV_LO_PRI, rules::range<0, 15>, VIEW_4),
    parameter<&DeviationStatic::dvLoLim>(ParameterName::DV_LO_LIM, rules::lowDeviation<ScaleMember>,
                                         VIEW_4));

inline constexpr auto kLimitAlarms =
    rows(parameter<&AlarmedDynamic::hiHiAlm>(ParameterName::HI_HI_ALM, rules::alarm<HI_HI_ALARM>)
             .reports(Alert::HiHi, ParameterName::HI_HI_PRI),
         parameter<&AlarmedDynamic::hiAlm>(ParameterName::HI_ALM, rules::alarm<HI_ALARM>)
             .reports(Alert::Hi, ParameterName::HI_PRI),
         parameter<&AlarmedDynamic::loAlm>(ParameterName::LO_ALM, rules::alarm<LO_ALARM>)
             .reports(Alert::Lo, ParameterName::LO_PRI),
         parameter<&AlarmedDynamic::loLoAlm>(ParameterName::LO_LO_ALM, rules::alarm<LO_LO_ALARM>)
             .reports(Alert::LoLo, ParameterName::LO_LO_PRI));
inline constexpr auto kDeviationAlarms =
    rows(parameter<&DeviationDynamic::dvHiAlm>(ParameterName::DV_HI_ALM, rules::alarm<DV_HI_ALARM>)
             .reports(Alert::DvHi, ParameterName::DV_HI_PRI),
         parameter<&DeviationDynamic::dvLoAlm>(ParameterName::DV_LO_ALM, rules::alarm<DV_LO_ALARM>)
             .reports(Alert::DvLo, ParameterName::DV_LO_PRI));
