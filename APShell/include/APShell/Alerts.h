// Alerts of the blocks, on their way to the hosts that watch them.
//
// What the record of an alarm or event has still to tell is sent after an execution of the block,
// or a second later, and again until a host confirms it.
#pragma once

#include <cstdint>

/// Learns the alarms and events of the block that a slot holds now, if any. What was on its way
/// from there is not repeated, nor can it be confirmed: what the block has still to tell is sent
/// anew.
void FbAlertInit(std::uint8_t slot);
/// The same for all slots.
void FbAlertInit();
