// The choice of the medium that carries the slots' frames: the first that works of Ethernet 1,
// Ethernet 2 and the serial line. One that has failed comes last for 30 s. Only the link layer's
// sending and reception use this; Link.h is for the others.
#pragma once

#include "link/Link.h"

#include <optional>

namespace redund {

inline constexpr std::uint8_t SET_CLOCK = 181; ///< the one service of FrameClass::Clock

/// The step of a send pass that chooses the medium and watches the others.
void chooseMedium();
/// Sends idle frames on the Ethernet media that have been quiet, and on the serial line.
void keepEthernetAlive();
void keepSerialAlive();

/// Whether the whole frame went out.
bool RedundSendPacket(const RedSyncFrame& frame, SyncMedium medium);
/// Waits for a frame: its length, or none when one was refused.
std::optional<std::size_t> receivePacket(RedSyncFrame& frame, SyncMedium medium);

} // namespace redund
