// The two rings of packets between the host links and the configuration service, one for each
// direction. They part the threads. Nothing is allocated after the start.
#pragma once

#include <1131/HostProtocol.h>
#include <Platform/Ring.h>

#include <array>
#include <cstdint>

/// One frame. It begins with its length.
using SPacketBuf = std::array<std::uint8_t, ladder::LONGEST_FRAME>;

using PacketRing = Ring<SPacketBuf, 50>;

struct CAdp {
    PacketRing DrvDev; ///< frames of the hosts, for the service
    PacketRing DevDrv; ///< replies, for the hosts
};
