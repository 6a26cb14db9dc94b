// A ring in battery-backed memory, the oldest event overwritten by the newest. A record is marked
// empty while it is filled, and the ring position moves last: a kill in between costs the event,
// not the ring.

#include <Platform/Traceback.h>

#include "CodePosition.h"
#include <Platform/Log.h>
#include <Platform/RealTimeClock.h>
#include <bsp/KeptMemory.h>

#include <atomic>
#include <cstring>

namespace {

constexpr std::uint32_t RING_MAGIC = 0x54524331;

struct TracebackRing {
    TracebackHeader header;
    TracebackEvent events[TRACEBACK_RECORDS];
};

NV_TRACEBACK TracebackRing ring;

kernel::Semaphore control(1);
std::atomic_flag appending; ///< host threads outside the processor log too

void makeRing() {
    ring = {};
    for (TracebackEvent& event : ring.events)
        event.code = TRACEBACK_EMPTY;
    bsp::orderStores();
    ring.header.magic = RING_MAGIC;
}

TracebackRing& soundRing() {
    if (ring.header.magic != RING_MAGIC || ring.header.next >= TRACEBACK_RECORDS)
        makeRing();
    return ring;
}

void append(const TracebackEvent& event) {
    auto& [header, events] = soundRing();
    auto& place = events[header.next];
    place.code = TRACEBACK_EMPTY;
    bsp::orderStores();
    std::memcpy(reinterpret_cast<char*>(&place) + sizeof place.code,
                reinterpret_cast<const char*>(&event) + sizeof event.code,
                sizeof event - sizeof event.code);
    bsp::orderStores();
    place.code = event.code;
    header.next = (header.next + 1) % TRACEBACK_RECORDS;
}

TracebackEvent eventNow(std::int32_t code, std::uint32_t pc, std::uint32_t thread, const char* text,
                        std::uint16_t line) {
    RtcTime now;
    GetRtcTmTimeLocal(&now);
    TracebackEvent event{
        .code = code,
        .pc = pc,
        .thread = thread,
        .time = static_cast<std::uint32_t>(now.hours * 10000 + now.minutes * 100 + now.seconds),
        .date =
            static_cast<std::uint32_t>((now.year + 1900) * 10000 + (now.month + 1) * 100 + now.day),
        .line = line,
        .file = {},
    };
    std::strncpy(event.file, baseName(text), sizeof event.file - 1);
    return event;
}

} // namespace

kernel::Semaphore& tracebackControl() {
    return control;
}

void LogTracebackEvent(std::int32_t code, std::uint32_t pc, std::uint32_t thread, const char* text,
                       std::uint16_t line) {
    if (control.count() == 0 || appending.test_and_set()) {
        ++soundRing().header.lost;
        return;
    }
    append(eventNow(code, pc, thread, text, line));
    appending.clear();
}

void EraseTraceback() {
    control.take(kernel::FOREVER);
    makeRing();
    control.give();
    LogTracebackEvent(TRACEBACK_ERASED, GetCurPC(), HrdwGetThreadID(), "ERASED", 0);
}

void TracebackPowerOn() {
    ++soundRing().header.restarts;
    LogTracebackEvent(TRACEBACK_POWER_ON, GetCurPC(), HrdwGetThreadID(), "POWER ON", 0);
}

std::int32_t GetFirstTraceBackIdx() {
    return static_cast<std::int32_t>(soundRing().header.next);
}

std::optional<std::int32_t> GetNextTraceBackIdx(std::int32_t idx) {
    const std::int32_t next = (idx + 1) % TRACEBACK_RECORDS;
    return next == GetFirstTraceBackIdx() ? std::nullopt : std::optional(next);
}

const TracebackEvent& GetTraceBack(std::int32_t idx) {
    const bool inRing = SoftAssertion(idx >= 0 && idx < TRACEBACK_RECORDS);
    return soundRing().events[inRing ? idx : 0];
}

const TracebackHeader& GetTraceBackHeader() {
    return soundRing().header;
}

std::uint32_t HrdwGetThreadID() {
    return kernel::currentThread();
}
