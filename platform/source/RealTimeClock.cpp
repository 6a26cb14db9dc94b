// The clock chip runs on while the module is off. Here that is the machine's clock plus an offset
// kept in the chip's memory: setting the clock changes the offset, never the machine's time. The SM
// time and the NTP time are readings of the same clock.
//
// When somebody sets the machine's clock afterwards, the module's goes on undisturbed until the
// machine starts again. One that was set earlier, or never, follows: the machine began with a wrong
// time, as those without a clock battery do.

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

constexpr year FIRST_YEAR = 1973y;
constexpr year LAST_YEAR = 2035y;
constexpr std::time_t beginOf(year of) {
    return seconds(sys_days{of / January / 1}.time_since_epoch()).count();
}
constexpr seconds SM_EPOCH = sys_days{1972y / January / 1}.time_since_epoch();
constexpr seconds NTP_EPOCH = sys_days{1900y / January / 1}.time_since_epoch();

/// The battery-backed memory of the chip.
struct ClockChip {
    using Nanoseconds = records::Field<std::int64_t, std::endian::little>;

    std::uint8_t extendedRam[256];
    Nanoseconds offset; ///< to the machine's clock
    le64 machineStart;  ///< the one since which the chip was set, or 0
    Nanoseconds timeAtMachineStart;
};

LocalTimeRule localRule{};
TimeSyncListener timeSyncListener = nullptr;
PartnerClockSetter partnerClockSetter = nullptr;

ClockChip& chip() {
    static auto memory = bsp::keptChip("clock", sizeof(ClockChip));
    return *reinterpret_cast<ClockChip*>(memory.data());
}

nanoseconds chipTime() {
    const bsp::HostClock machine = bsp::hostClock();
    if (machine.identity == 0 || chip().machineStart != machine.identity)
        return machine.start + machine.running + nanoseconds(chip().offset);
    const nanoseconds atStart(chip().timeAtMachineStart);
    if (const nanoseconds offset = atStart - machine.start; offset != nanoseconds(chip().offset))
        chip().offset = offset.count();
    return atStart + machine.running;
}
void setChipTime(nanoseconds time) {
    const bsp::HostClock machine = bsp::hostClock();
    const nanoseconds atStart = time - machine.running;
    chip().machineStart = 0;
    bsp::orderStores();
    chip().offset = (atStart - machine.start).count();
    chip().timeAtMachineStart = atStart.count();
    bsp::orderStores();
    chip().machineStart = machine.identity;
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
    if (time >= beginOf(FIRST_YEAR) && time < beginOf(LAST_YEAR + years(1)))
        return time;
    std::tm parts = brokenDown(time);
    parts.tm_year = int(time < beginOf(FIRST_YEAR) ? FIRST_YEAR : LAST_YEAR) - 1900;
    return timegm(&parts);
}

/// What the clock shows. Years that it does not hold leave the offset alone: it is right again as
/// soon as the machine's clock is.
nanoseconds clockTime() {
    const nanoseconds time = chipTime();
    const auto whole = floor<seconds>(time);
    return seconds(clamped(whole.count())) + (time - whole);
}

std::time_t readClock() {
    return floor<seconds>(clockTime()).count();
}

bool inDaylightPeriod(std::time_t gmt) {
    return gmt >= localRule.daylightStart && gmt < localRule.daylightEnd;
}

bool insideExtendedRam(std::uint32_t address, std::uint32_t length) {
    constexpr std::uint32_t size = sizeof(ClockChip::extendedRam);
    return SoftAssertion(address <= size && length <= size - address);
}

} // namespace

bool isDayOfClock(int ofYear, unsigned ofMonth, unsigned ofDay) {
    return (year(ofYear) / month(ofMonth) / day(ofDay)).ok() && year(ofYear) >= FIRST_YEAR &&
           year(ofYear) <= LAST_YEAR;
}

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
    setChipTime(seconds(clamped(secondsOf(time))));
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
    setChipTime(seconds(clamped(whole.count())) + fraction);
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
