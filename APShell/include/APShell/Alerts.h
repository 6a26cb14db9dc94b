// Alerts of the blocks, on their way to the hosts that watch them.
//
// A block marks an alarm or event parameter; after its execution "SEND_IR" sends the alert, and
// sends it again until a host confirms it. Update events do not survive a restart.
#pragma once

#include <blocks/Shell.h>

/// Marks the block's alarm or event parameter for reporting. A parameter that no alert belongs to
/// is not reported.
void FbsAlertNotifyReq(blocks::AlertMessage message, std::uint16_t relativeIndex,
                       std::uint8_t slot);
/// A host acknowledged the alarm.
void FbsAlertAck(std::uint16_t relativeIndex, std::uint8_t slot);
/// The block went out of service: none of its alerts waits for an acknowledgement any more.
void FbsClrAllBlkAlerts(std::uint8_t slot);

/// Forgets the alerts of a slot and learns those of the block that it holds now, if any.
void FbAlertInit(std::uint8_t slot);
/// The same for all slots.
void FbAlertInit();
/// The same for a module that goes on with blocks which have run before, here or in the partner:
/// an alarm that no host has confirmed is sent again, and the end of a confirmed one will be sent.
void resumeAlarms();
