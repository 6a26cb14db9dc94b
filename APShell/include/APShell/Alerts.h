// Alerts of the blocks, on their way to the hosts that watch them.
#pragma once

#include <blocks/Shell.h>

/// Marks the block's alarm or event parameter for reporting. A parameter that no alert belongs to
/// is not reported.
void FbsAlertNotifyReq(blocks::AlertMessage message, std::uint16_t relativeIndex,
                       std::uint8_t slot);
/// A host acknowledged the alarm.
void FbsAlertAck(std::uint16_t relativeIndex, std::uint8_t slot);
/// The block went out of service: none of its alerts is reported any more.
void FbsClrAllBlkAlerts(std::uint8_t slot);
