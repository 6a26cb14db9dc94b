// The processor's and the board's calls: short critical regions, resets, wake-up events of the
// shell's threads, watchdog, time bases, LEDs, battery and Ethernet links.
#pragma once

#include <chrono>
#include <cstdint>

// --- short critical regions ----------------------------------------------------------------------

/// Disables interrupts, and with them thread switches. Does not nest: one enable ends any number of
/// disables. A thread must not wait in between.
void HrdwDisableInterrupts();
void HrdwEnableInterrupts();

/// Raises the calling thread to priority 3 and answers its old settings for the matching release.
/// Nests.
std::uint32_t HrdwDisablePreemption();
void HrdwEnablePreemption(std::uint32_t savedSettings);

/// One inside another ends the program: its end would end the outer one.
class InterruptLock {
public:
    InterruptLock();
    ~InterruptLock() { HrdwEnableInterrupts(); }
    InterruptLock(const InterruptLock&) = delete;
    InterruptLock& operator=(const InterruptLock&) = delete;
};

class PreemptionLock {
public:
    PreemptionLock() : _saved(HrdwDisablePreemption()) {}
    ~PreemptionLock() { HrdwEnablePreemption(_saved); }
    PreemptionLock(const PreemptionLock&) = delete;
    PreemptionLock& operator=(const PreemptionLock&) = delete;

private:
    std::uint32_t _saved;
};

// --- resets --------------------------------------------------------------------------------------

/// Records "RST REQ" and resets the module.
[[noreturn]] void HrdwShutdownNow();
/// Restarts the module for its boot monitor. The module has none of its own to run, so the firmware
/// starts again.
[[noreturn]] void HrdwRunMonitor();
/// The fatal trap: records a traceback event and resets the module. What the machine lacks ends a
/// start that is no reset's.
[[noreturn]] void HrdwSystemErrorTrace(std::int32_t code, std::uint32_t pc, const char* file,
                                       std::uint16_t line);
#define FATAL(code) HrdwSystemErrorTrace((code), GetCurPC(), __FILE__, __LINE__)
/// The fatal trap for a processor exception, 0 to 6, at the given code address. The event gets the
/// name. In a warm start it resets too: the fault may lie in what is kept.
[[noreturn]] void HrdwProcessorException(std::int32_t exception, std::uintptr_t pc,
                                         const char* name);

// --- wake-up events ------------------------------------------------------------------------------

enum ShellWakeUpEvent : std::uint32_t {
    EVENT_REQUEST_QUEUED = 2,     ///< "OdTask"
    EVENT_BLOCK_QUEUED = 3,       ///< "FB-TSK"
    EVENT_MACROCYCLE_CHANGED = 4, ///< "ApShellChangeMacroIndTask"
    EVENT_BLOCK_EXECUTED = 6,     ///< "SEND_IR"
};

/// Gives an event the group in which its thread waits for WAKE_UP_FLAG.
void registerWakeUpEvent(ShellWakeUpEvent event, struct RtosEventGroup* group);
inline constexpr std::uint32_t WAKE_UP_FLAG = 1;

/// Raises the wake-up event of one shell thread; does nothing while the event does not exist yet.
/// Callable from interrupts.
void HrdwSetEvents(ShellWakeUpEvent event);

// --- time bases ----------------------------------------------------------------------------------

std::uint32_t HrdwGet1msTickCounter(); ///< wraps at 2^32
std::uint64_t HRTimers_Get_25ns_Timer();
std::uint64_t HRTimers_Get_1_8192ms_Timer();
std::uint32_t GetRunningTimeSec();

/// Starts the measurement of the processor's load.
void HrdwStartTimers();

using HrTimerCallback = void (*)(std::uintptr_t argument);
/// Arms the one-shot hardware timer of the block schedule at an absolute time, in 1/32 ms since
/// power on (the 1/8192 ms time stamp shifted right by 8). A time that has passed fires at once.
/// Arming again replaces the time; a null callback disarms. The callback runs as an interrupt.
void HRTimers_Program1_32ms_Timer(HrTimerCallback callback, std::uint64_t time,
                                  std::uintptr_t argument);

/// Share of the processor in use, in percent, smoothed over some seconds.
float GetCPULoad();

// --- front panel, battery and links --------------------------------------------------------------

enum class Led { Run, Force, Standby };
void HrdwSetLed(Led led, bool on);
bool HrdwGetLed(Led led);
/// Drives the STANDBY LED: on and off `count` times, then off for the pause, and again. Replaces
/// any running pattern; a time of 0 is taken as 1 ms.
void ProgBlinkStandbyLed(std::uint32_t onMs, std::uint32_t offMs, std::uint32_t count,
                         std::uint32_t pauseMs);
/// Stops the pattern and sets the LED steadily.
void SetStandbyStatus(bool on);

enum BatteryState : std::uint32_t {
    RETENTION_BAD = 0, ///< the module keeps nothing, because it has no state directory
    BATTERY_GOOD = 1,
    BATTERY_FULL = 2,
};
BatteryState HrdwGetBatteryState();

/// Reads the state of each port's link.
void HrdwPollEthernetPorts();
bool HrdwGetEthernetPortLinkStatus(std::uint32_t port);
/// Reads that of both together as well, which can change the roles of a pair. Called once a second.
void HrdwPollEthernetLinks();
bool HrdwGetEthernetLinkStatus(); ///< whether a port has a link

// --- watchdogs -----------------------------------------------------------------------------------

/// Without a kick for so long the module resets; when its time passes slowly, later. The reset
/// hands the rack to a STANDBY, if it comes before that one takes the cables for cut and keeps
/// still: 4.5 s after the last word.
constexpr std::chrono::milliseconds HARDWARE_WATCHDOG(3500);

/// Starts the thread "WatchDog", which kicks the hardware watchdog every 100 ms and checks the
/// watched threads every 15 s. The hardware watchdog starts with it, except in jumping time.
/// While `awaitRack` waits, outside the processor, nobody is reset: the system lets a thread that
/// writes to a frozen disk end no earlier, and no STANDBY could act on the rack either.
void HrdwStartWatchDog(void (*awaitRack)() = nullptr);
/// Kicks the hardware watchdog at once; for long start-up steps.
void HrdwResetWatchDog();

/// Watches a long-running thread: when one check finds it waiting for the processor or for a
/// critical section and the next one finds that it has not run since, it is hung and the module
/// resets.
void HrdwWatchThread(struct RtosThread* thread);
bool HrdwIsThreadWatched(std::uint32_t number);
