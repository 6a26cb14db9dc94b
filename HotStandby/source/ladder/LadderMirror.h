// The ladder's part of the mirror: when its configuration and its dynamic data travel.
//
// Both go through one transaction object and one slot. The configuration is sent by "Redundancy"
// while the partner is updated, the dynamic data by "Ladder" in the middle of a scan. While only
// the serial line is left, the scan just begins their image, and "Redundancy" sends the rest.
#pragma once

#include "mirror/DataSeg.h"

#include <cstdint>

namespace redund {

/// An application of the ladder's configuration travels as this service.
constexpr std::uint8_t serviceOf1131(std::uint8_t application) {
    return application + 105;
}
inline constexpr std::uint8_t FIRST_1131_SERVICE = 111;
inline constexpr std::uint8_t RED_1131_DYNAMIC = 122; ///< the last one

/// 0 for an application that is not the ladder's.
std::uint32_t RedCalculateCrcOver1131Config(std::uint8_t application);

// --- on the ACTIVE -------------------------------------------------------------------------------

/// Segments of an image are still to be sent.
bool is1131TransferInProgress();
/// The update of that application begins.
void RedRestart1131ConfigService(std::uint8_t application);
/// In every pass: one step of that update, which ends by setting ucServConf. Also gives up what
/// has broken off, and sends the writes that the partner lacks.
void RedTransfer1131Config();

/// The partner has the data's layout, and nothing of its configuration is being transferred.
bool isMirroringDynamicData();
/// Sends the next part of them. True when that was the last one, or nothing may be sent any more.
bool mirrorDynamicData();
/// Whether the ladder may rest for a change of roles: not before the last scan of a program that a
/// host has stopped, and on the serial line not before a whole image has gone.
bool ladderMayRest();
/// Whether a change of roles between two scans would lose nothing of the ladder, if all that was
/// sent has arrived.
bool ladderIsDelivered();
/// Sends what is missing for that. Over Ethernet this is an image; over the serial line that would
/// take seconds, so the bits go that have changed since the last one.
void sendLastData();
/// The ms from one image to the next, smoothed; 0 in a pair that is not synchronised.
std::uint32_t timeToMirrorDynamicData();
/// A segment of the dynamic data waits in sDBDin1131QueueTx.
bool slotHoldsDynamicData();
/// An image of the dynamic data has been built, and nothing of it has left. It lacks the writes
/// that have been made since, so they must not overtake it: the STANDBY would let it undo them.
bool ladderImageMustGoFirst();

/// Nothing of the ladder is compared or mirrored while a download is not complete.
void setDownloadComplete(bool complete);

/// Abandons the transaction of either side, and frees its slot.
void reinit1131Transactions();

// --- on the STANDBY ------------------------------------------------------------------------------

/// Takes a segment of one of the ladder's services, and counts it. True when it has completed a
/// part of the configuration, which is then in force. In the receive threads, one at a time.
bool treat1131Segment(const RedSyncFrame& segment);

/// Applies the dynamic data that have come since the last pass of the ladder, before its next one.
/// The static values that the program moves follow them, also after a take-over.
void applyDynamicData();

} // namespace redund
