// The non-volatile traceback log: why the module restarted and what went wrong before.
#pragma once

#include <Platform/Records.h>
#include <bsp/Kernel.h>

#include <cstdint>
#include <optional>

enum TracebackCode : std::int32_t {
    TRACEBACK_POWER_ON = -2,
    TRACEBACK_EMPTY = -1,
    TRACEBACK_LADDER = 1,
    TRACEBACK_SOFTWARE_WATCHDOG = 7,
    TRACEBACK_THREAD_CREATION = 10,
    TRACEBACK_MEMORY = 13,
    TRACEBACK_HOST_SOCKET = 16,
    TRACEBACK_CONFIGURATION_SERVER = 21,
    TRACEBACK_MODBUS = 22,
    TRACEBACK_SOFT_ASSERTION = 27,
    TRACEBACK_RESET_REQUEST = 30,
    TRACEBACK_ERASED = 31,
    TRACEBACK_NULL_SEMAPHORE = 35,
    TRACEBACK_PERSISTENCY = 41,
    TRACEBACK_REDUNDANCY = 60,
    TRACEBACK_PROCESSOR_KEPT = 70, ///< for seconds, by the thread that is named
};

struct TracebackEvent {
    be32s code;
    be32 pc; ///< program counter or value
    be32 thread;
    be32 time; ///< hh * 10000 + mm * 100 + ss
    be32 date; ///< yyyymmdd
    be16 line;
    char file[26]; ///< source file base name or event text, ends in NUL
};
static_assert(sizeof(TracebackEvent) == 48);

struct TracebackHeader {
    be32 restarts;
    be32 lost;  ///< events that found the ring busy
    be32 next;  ///< ring position of the next event
    be32 magic; ///< present once the ring was made
};

inline constexpr int TRACEBACK_RECORDS = 163;

/// Appends one event. Of a text with a path only the base name is kept, at most 25 characters.
/// Makes no kernel call and needs no processor: an event that finds the ring busy is only counted
/// as lost.
void LogTracebackEvent(std::int32_t code, std::uint32_t pc, std::uint32_t thread, const char* text,
                       std::uint16_t line);

std::int32_t GetFirstTraceBackIdx(); ///< the oldest record
std::optional<std::int32_t> GetNextTraceBackIdx(std::int32_t idx);
const TracebackEvent& GetTraceBack(std::int32_t idx);
const TracebackHeader& GetTraceBackHeader();
/// Empties the ring and records that it was erased.
void EraseTraceback();
/// Counts the restart and records the power on. Called once a start, before other events.
void TracebackPowerOn();

/// Whoever holds it keeps the ring as it is; events are then lost.
kernel::Semaphore& tracebackControl();

/// The caller's code position, relative to the program's load address.
std::uint32_t GetCurPC();
/// The number of the running thread, 0 in interrupt context.
std::uint32_t HrdwGetThreadID();
