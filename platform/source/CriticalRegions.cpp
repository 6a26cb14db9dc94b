// Short critical regions and the wake-up events of the shell's threads.

#include <Platform/Hardware.h>

#include <Platform/Rtos.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <iterator>

namespace {

// Shields short stretches of code, by turning interrupts off or by changing the calling thread's
// urgency, and passes wake-up events on to the event group registered for each.
constexpr std::uint8_t LOCKED_PRIORITY = 3;
constexpr std::uint32_t NOT_PREEMPTABLE = 0x100; ///< beside the priority in the saved settings

RtosEventGroup* wakeUpGroups[8];

} // namespace

void HrdwDisableInterrupts() {
    kernel::disableInterrupts();
}
void HrdwEnableInterrupts() {
    kernel::enableInterrupts();
}

InterruptLock::InterruptLock() {
    if (kernel::interruptsDisabled())
        processor::breakRule("An InterruptLock with interrupts disabled");
    HrdwDisableInterrupts();
}

// A thread whose priority number is already below 3 keeps it. Priority 10 gives 10 when
// preemptable and 0x10A when not. Nested regions must hand their values to HrdwEnablePreemption in
// reverse order.
std::uint32_t HrdwDisablePreemption() {
    const kernel::Urgency old = kernel::urgency();
    kernel::setUrgency({std::min(old.priority, LOCKED_PRIORITY), old.preemptable});
    return old.priority | (old.preemptable ? 0 : NOT_PREEMPTABLE);
}

void HrdwEnablePreemption(std::uint32_t savedSettings) {
    kernel::setUrgency(
        {static_cast<std::uint8_t>(savedSettings), (savedSettings & NOT_PREEMPTABLE) == 0});
}

void registerWakeUpEvent(ShellWakeUpEvent event, RtosEventGroup* group) {
    wakeUpGroups[event] = group;
}

// An event without a registered group is dropped.
void HrdwSetEvents(ShellWakeUpEvent event) {
    if (wakeUpGroups[event])
        RTOS_SetEvents(wakeUpGroups[event], WAKE_UP_FLAG);
}
