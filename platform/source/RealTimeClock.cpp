// The clock chip runs on while the module is off. Here that is the machine's clock plus an offset
// kept in the chip's memory: setting the clock changes the offset, never the machine's time. The SM
// time and the NTP time are readings of the same clock.

#include <Platform/RealTimeClock.h>

#include <Platform/Log.h>
#include <bsp/Clock.h>
#include <bsp/KeptMemory.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <ctime>

namespace {

using namespace std::chrono;

constexpr int FIRST_YEAR = 1973;
constexpr int LAST_YEAR = 2035;
constexpr seconds SM_EPOCH = sys_days{1972y / January / 1}.time_since_epoch();
constexpr seconds NTP_EPOCH = sys_days{1900y / January / 1}.time_since_epoch();

/// The battery-backed memory of the chip.
struct ClockChip {
    std::uint8_t extendedRam[256];
    records::Field<std::int64_t, std::endian::little> offset; ///< to the machine's clock, in ns
};

LocalTimeRule localRule{};
TimeSyncListener timeSyncListener = nullptr;
PartnerClockSetter partnerClockSetter = nullptr;

ClockChip& chip() {
    static auto memory = bsp::keptChip("clock", sizeof(ClockChip));
    return *reinterpret_cast<ClockChip*>(memory.data());
}

nanoseconds machineTime() {
    return bsp::wallClock().time_since_epoch();
}
nanoseconds clockTime() {
    return machineTime() + nanoseconds(chip().offset);
}
void setClockTime(nanoseconds time) {
    chip().offset = (time - machineTime()).count();
}

/// The time 1/32 ms are counted in.
using SmTicks = duration<std::int64_t, std::ratio<1, 32000>>;

std::tm brokenDown(std::time_t time) {
    std::tm result;
    gmtime_r(&time, &result);
    return result;
}

RtcTime record(const std::tm& time) {
    return {time.tm_sec,  time.tm_min,  time.tm_hour, time.tm_mday, time.tm_mon,
            time.tm_year, time.tm_wday, time.tm_yday, time.tm_isdst};
}

/// The time moved into the years that the chip can hold.
std::time_t clamped(std::time_t time) {
    std::tm parts = brokenDown(time);
    const int year = std::clamp(parts.tm_year + 1900, FIRST_YEAR, LAST_YEAR);
    if (year == parts.tm_year + 1900)
        return time;
    parts.tm_year = year - 1900;
    return timegm(&parts);
}

std::time_t readClock() {
    const auto time = floor<seconds>(clockTime()).count();
    const auto valid = clamped(time);
    if (valid != time)
        setClockTime(seconds(valid));
    return valid;
}

bool inDaylightPeriod(std::time_t gmt) {
    return gmt >= localRule.daylightStart && gmt < localRule.daylightEnd;
}

bool insideExtendedRam(std::uint32_t address, std::uint32_t length) {
    constexpr std::uint32_t size = sizeof(ClockChip::extendedRam);
    return SoftAssertion(address <= size && length <= size - address);
}

} // namespace

std::time_t secondsOf(const RtcTime& time) {
    std::tm parts{};
    parts.tm_sec = time.seconds;
    parts.tm_min = time.minutes;
    parts.tm_hour = time.hours;
    parts.tm_mday = time.day;
    parts.tm_mon = time.month;
    parts.tm_year = time.year;
    return timegm(&parts);
}

void GetRtcTmTimeGmt(RtcTime* time) {
    *time = record(brokenDown(readClock()));
}

void GetRtcTmTimeLocal(RtcTime* time) {
    const std::time_t gmt = readClock();
    const bool summer = inDaylightPeriod(gmt);
    *time =
        record(brokenDown(gmt + (summer ? localRule.daylightDifference : localRule.difference)));
    time->daylight = summer;
}

void SetRtcTmTimeGmt(const RtcTime& time) {
    setClockTime(seconds(clamped(secondsOf(time))));
}

void SetRtcTmTimeLocal(const RtcTime& time) {
    const std::time_t local = secondsOf(time);
    std::time_t gmt = local - localRule.daylightDifference;
    if (!inDaylightPeriod(gmt))
        gmt = local - localRule.difference;
    const RtcTime record = ::record(brokenDown(clamped(gmt)));
    SetRtcTmTimeGmt(record);
    if (partnerClockSetter)
        partnerClockSetter(record);
}

void setPartnerClockSetter(PartnerClockSetter setter) {
    partnerClockSetter = setter;
}
void setLocalTimeRule(const LocalTimeRule& rule) {
    localRule = rule;
}

void Ds1501ExtRamReadBuffer(void* destination, std::uint32_t chipAddress, std::uint32_t length) {
    if (insideExtendedRam(chipAddress, length))
        std::memcpy(destination, chip().extendedRam + chipAddress, length);
    else
        std::memset(destination, 0, length);
}

void Ds1501ExtRamWriteBuffer(std::uint32_t chipAddress, const void* source, std::uint32_t length) {
    if (insideExtendedRam(chipAddress, length))
        std::memcpy(chip().extendedRam + chipAddress, source, length);
}

std::uint64_t HseGet_SmCurrentTime() {
    return static_cast<std::uint64_t>(duration_cast<SmTicks>(clockTime() - SM_EPOCH).count());
}

void HseSet_NTPsystime(std::uint64_t ntpTime) {
    const auto whole = NTP_EPOCH + seconds(ntpTime >> 32);
    const auto fraction = nanoseconds((ntpTime & 0xFFFFFFFF) * 1'000'000'000 >> 32);
    setClockTime(seconds(clamped(whole.count())) + fraction);
    if (timeSyncListener)
        timeSyncListener(HseGet_SmCurrentTime());
}

std::uint64_t HseGet_NTPsystime() {
    const auto time = clockTime() - NTP_EPOCH;
    const auto whole = floor<seconds>(time);
    const auto fraction = static_cast<std::uint64_t>((time - whole).count());
    return static_cast<std::uint64_t>(whole.count()) << 32 | (fraction << 32) / 1'000'000'000;
}

void setTimeSyncListener(TimeSyncListener listener) {
    timeSyncListener = listener;
}
