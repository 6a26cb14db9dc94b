// The battery-backed clock chip and its extended RAM.
#pragma once

#include <Platform/Records.h>

#include <cstdint>
#include <ctime>

/// Broken-down time as it is shown, stored and sent to the partner.
struct RtcTime {
    be32s seconds;
    be32s minutes;
    be32s hours;
    be32s day;   ///< of the month, from 1
    be32s month; ///< 0 to 11
    be32s year;  ///< since 1900
    be32s weekday;
    be32s yearday;
    be32s daylight;
};
static_assert(sizeof(RtcTime) == 36);

/// Whether there is such a day in the years that the clock holds, 1973 to 2035.
bool isDayOfClock(int year, unsigned month, unsigned day);

/// A year that the clock does not hold is shown as the nearest that it does.
void GetRtcTmTimeGmt(RtcTime* time);
void GetRtcTmTimeLocal(RtcTime* time);
/// The day of the week and of the year are not read; fields beyond their range carry over.
void SetRtcTmTimeGmt(const RtcTime& time);
/// Converts to GMT, sets the clock and passes the time to the redundant partner.
void SetRtcTmTimeLocal(const RtcTime& time);

/// Seconds since 1970 of a broken-down time; fields beyond their range carry over.
std::time_t secondsOf(const RtcTime& time);

/// Sends a GMT time to the redundant partner.
using PartnerClockSetter = void (*)(const RtcTime& time);
void setPartnerClockSetter(PartnerClockSetter setter);

/// Local time is GMT plus `difference`, or plus `daylightDifference` from the daylight start to its
/// end, both in seconds since 1970. Set by system management; GMT until then.
struct LocalTimeRule {
    std::int32_t difference;
    std::int32_t daylightDifference;
    std::uint32_t daylightStart;
    std::uint32_t daylightEnd;
};
void setLocalTimeRule(const LocalTimeRule& rule);

/// The chip's 256 bytes of battery-backed RAM. A place outside them is a soft assertion and reads
/// as zeros.
void Ds1501ExtRamReadBuffer(void* destination, std::uint32_t chipAddress, std::uint32_t length);
void Ds1501ExtRamWriteBuffer(std::uint32_t chipAddress, const void* source, std::uint32_t length);

/// SM time: 1/32 ms since 1972-01-01.
std::uint64_t HseGet_SmCurrentTime();
/// NTP time stamps: seconds since 1900 in the high word, their fraction in the low one.
std::uint64_t HseGet_NTPsystime();
/// Sets the clock and passes the new SM time to the listener.
void HseSet_NTPsystime(std::uint64_t ntpTime);

using TimeSyncListener = void (*)(std::uint64_t smTime);
void setTimeSyncListener(TimeSyncListener listener);
