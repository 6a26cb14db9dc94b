// The function block shell: its start, its threads and its duties of every second.
#pragma once

#include <Platform/NvRam.h>

#include <cstdint>

/// Lets the blocks reach the shell; before they are made or powered up.
void connectToBlocks();
/// Lets the HSE stack reach the shell; before the stack reads its stored configuration.
void connectToStack();

/// Starts the shell after the blocks were made (FBFirstTime) or powered up (FBPowerUp) and before
/// its threads run.
void APShellInit(StartKind start);

/// Once a second, before the blocks' own routine.
void apsCycle_1s_Routine();

// --- bodies of the shell's threads ---------------------------------------------------------------
// The argument is the event group in which the thread waits for its wake-up event, as given
// to registerWakeUpEvent.

void FunctionBlocksTask(std::uintptr_t eventGroup); ///< "FB-TSK"
void SendInfoReportTask(std::uintptr_t eventGroup); ///< "SEND_IR"
void ApInterfaceTask(std::uintptr_t eventGroup);    ///< "OdTask"
/// "ApShellChangeMacroIndTask"
void ApShellChangeMacrocycleTask(std::uintptr_t eventGroup);
void Cyclic1sTask(std::uintptr_t); ///< "Cyclic1s Task"; waits for no event
