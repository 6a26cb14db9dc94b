// Alerts of the blocks, on their way to the hosts that watch them.
#pragma once

#include <cstdint>

enum class AlertMessage : std::uint8_t { None = 0, UpdateEvent = 1, Cleared = 2, Raised = 3 };

/// Marks the block's alarm or event parameter for reporting. A parameter that no alert belongs to
/// is not reported.
void FbsAlertNotifyReq(AlertMessage message, std::uint16_t relativeIndex, std::uint8_t slot);
/// A host acknowledged the alarm.
void FbsAlertAck(std::uint16_t relativeIndex, std::uint8_t slot);
/// The block went out of service: none of its alerts is reported any more.
void FbsClrAllBlkAlerts(std::uint8_t slot);
