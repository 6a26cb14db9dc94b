// The battery-backed clock chip and its extended RAM.
#pragma once

#include <Platform/Records.h>

#include <cstdint>

/// Broken-down time as it is shown, stored and sent to the partner.
struct RtcTime {
    be32 seconds;
    be32 minutes;
    be32 hours;
    be32 day;   ///< of the month, from 1
    be32 month; ///< 0 to 11
    be32 year;  ///< since 1900
    be32 weekday;
    be32 yearday;
    be32 daylight;
};
static_assert(sizeof(RtcTime) == 36);

/// A year outside 1973 to 2035 is clamped and written back to the clock.
void GetRtcTmTimeGmt(RtcTime* time);
void GetRtcTmTimeLocal(RtcTime* time);
void SetRtcTmTimeGmt(const RtcTime& time);
/// Converts to GMT, sets the clock and passes the time to the redundant partner.
void SetRtcTmTimeLocal(const RtcTime& time);

/// Local time differs from GMT by these, in seconds; the daylight difference holds from its start to
/// its end, both in seconds since 1970. Set by system management.
struct LocalTimeRule {
    std::int32_t difference;
    std::int32_t daylightDifference;
    std::uint32_t daylightStart;
    std::uint32_t daylightEnd;
};
void setLocalTimeRule(const LocalTimeRule& rule);

void Ds1501ExtRamReadBuffer(void* destination, std::uint32_t chipAddress, std::uint32_t length);
void Ds1501ExtRamWriteBuffer(std::uint32_t chipAddress, const void* source, std::uint32_t length);

/// SM time: 1/32 ms since 1972-01-01, as two words, less significant first.
void HseGet_SmCurrentTime(std::uint32_t time[2]);
void HseSet_NTPsystime(std::uint64_t ntpTime);
std::uint64_t HseGet_NTPsystime();
