// The stack's log lines, exceptions and counters.
#pragma once

#include <Platform/HseOs.h>
#include <Platform/Log.h>
#include <bsp/KeptMemory.h>

#include <cstdint>

namespace hse {

/// What a line is about; one bit of the gate's mask.
enum class Log : std::uint32_t {
    Errors = 0x1,
    Progress = 0x2,
    Events = 0x4,
    TimeSync = 0x10,
    Persistence = 0x20,
    Defaults = 0x80,
    OpenSession = 0x200,
    Macrocycle = 0x400,
    SmServices = 0x2000,
    Dispatch = 0x4000,
    RefusedDispatch = 0x8000,
    Aborts = 0x10000,
    Queueing = 0x20000,
    Timers = 0x100000,
    Subscriptions = 0x200000,
    NmaCommands = 0x400000,
    SessionCleanUp = 0x1000000,
    SendingCheck = 0x20000000,
};

/// The gate: a line is written when the level is 1 and its bit is set in the mask.
struct LogStatus {
    std::uint32_t level;
    std::uint32_t mask;
};
LogStatus& HseGetLogStatus();

/// Writes a line when the gate lets it pass.
[[gnu::format(printf, 2, 3)]] void trace(Log about, const char* format, ...);

/// Who reports an exception.
enum Module : int {
    MODULE_CORE = 1,
    MODULE_SMK = 2,
    MODULE_TRANSPORT = 4,
    MODULE_NMA = 12,
    MODULE_SESSIONS = 14,
    MODULE_VCRS = 16,
    MODULE_OBJECT_SERVER = 18,
    MODULE_STACK = 24,
    MODULE_STANDBY = 32,
    MODULE_PERSISTENCY = 38,
};

/// An error line and an exception.
#define HSE_FAILURE(module, ...)                                                                   \
    (hse::trace(hse::Log::Errors, __VA_ARGS__), HSE_HIGH_EXCEPTION(module))

/// A number that the console shows. It joins the list of all counters when the program starts.
class Counter {
public:
    Counter(const char* counterName, std::uint32_t& count)
        : name(counterName), next(first), value(count) {
        first = this;
    }
    Counter(const Counter&) = delete;
    Counter& operator=(const Counter&) = delete;

    std::uint32_t operator++() { return ++value; }

    static inline constinit Counter* first = nullptr;
    const char* const name;
    Counter* const next;
    std::uint32_t& value;
};

/// Defines a counter, outside every function: `HSE_COUNTER(numOfSentDatagrams);`
#define HSE_COUNTER(name)                                                                          \
    std::uint32_t name##Count;                                                                     \
    hse::Counter name(#name, name##Count)
/// One in battery-backed memory, which still tells what led up to a reset.
#define HSE_KEPT_COUNTER(name) NV_COLDZ HSE_COUNTER(name)

/// The FDA address whose information reports the counters follow.
extern std::uint32_t ulTrackedFdaAddress;

} // namespace hse
