// The blocks, the shell and its threads, started as the module starts them.
#pragma once

#include <APShell/Shell.h>
#include <Platform/Hardware.h>
#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>

inline RtosEventGroup* blockQueuedEvent; ///< of "FB-TSK"

/// Makes a thread of the shell and its event.
inline RtosEventGroup* startThread(const char* name, RtosThreadEntry entry, std::uint32_t priority,
                                   ShellWakeUpEvent event) {
    RtosEventGroup* group = RTOS_CreateEventGroup(name);
    registerWakeUpEvent(event, group);
    RTOS_CreateThread(entry, reinterpret_cast<std::uintptr_t>(group), name, 40000, 0, priority);
    return group;
}

inline void startShell(StartKind start) {
    redundancy().RedundancyFirstStartUp();
    connectToBlocks();
    if (start == StartKind::Cold)
        blocks::FBFirstTime();
    else
        blocks::FBPowerUp();
    APShellInit(start);
    blockQueuedEvent = startThread("FB-TSK", FunctionBlocksTask, 4, EVENT_BLOCK_QUEUED);
    startThread("SEND_IR", SendInfoReportTask, 8, EVENT_BLOCK_EXECUTED);
    startThread("ApShellChangeMacroIndTask", ApShellChangeMacrocycleTask, 8,
                EVENT_MACROCYCLE_CHANGED);
}
