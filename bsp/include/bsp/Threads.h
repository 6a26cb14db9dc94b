// A view of the firmware's threads, for the console and the pages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace bsp {

enum class ThreadState : std::uint8_t {
    Ready, ///< or running
    Completed,
    Terminated,
    Suspended,
    Sleep,
    Queue,
    Semaphore,
    EventFlag,
    BlockMemory,
    ByteMemory,
    Io,
    File,
    Network,
    Mutex,
};

struct ThreadInfo {
    std::uint32_t number; ///< as traceback events name it
    char name[32];
    ThreadState state;
    std::uint8_t priority; ///< with what it inherits
    bool preemptable;
    std::uint32_t timeSlice;     ///< ms, 0 none
    std::uint32_t runs;          ///< how often it got the processor
    std::uint32_t stackSize;     ///< as accounted in "SYSMEM", 0 for a visiting host thread
    std::uint32_t hostStackSize; ///< what the host gives it
    std::uint32_t hostStackUsed; ///< the deepest use, in whole pages
};

/// Fills in the threads in the order of their creation and answers how many there are, which may be
/// more than fit. The caller has the processor.
std::size_t listThreads(std::span<ThreadInfo> threads);

/// What a watchdog wants to know of a thread.
struct ThreadProgress {
    bool exists;
    ThreadState state;
    std::uint32_t runs;
    const char* name;
};
ThreadProgress threadProgress(std::uint32_t number);

inline constexpr std::size_t MAXIMUM_THREADS = 1024;

} // namespace bsp

/// The texts of the thread states, indexed by ThreadState; the last one is for anything else.
inline constexpr char dbgcmd_thread_states[15][15] = {
    "READY         ", "COMPLETED     ", "TERMINATED    ", "SUSPENDED     ", "SLEEP         ",
    "QUEUE_SUSP    ", "SEMAPHORE_SUSP", "EVENT_FLAG    ", "BLOCK_MEMORY  ", "BYTE_MEMORY   ",
    "I/O_DRIVER    ", "FILE          ", "TCP/IP        ", "MUTEX_SUSP    ", "-NULL-        ",
};
