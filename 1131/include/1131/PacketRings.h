// The two rings of packets between the host links and the configuration service, one for each
// direction. They part the threads: a producer fills a free packet in place and then publishes it,
// a consumer reads the oldest one and then releases it. Nothing is allocated after the start.
//
// A ring has no lock: between asking for a packet and publishing it a producer makes no call that
// lets another thread run.
#pragma once

#include <1131/HostProtocol.h>

#include <array>
#include <cstddef>
#include <cstdint>

/// One frame. It begins with its length.
using SPacketBuf = std::array<std::uint8_t, LONGEST_FRAME>;

class PacketRing {
public:
    static constexpr std::size_t DEPTH = 50; ///< one packet always stays free

    /// How many packets can be put before one is taken.
    std::size_t room() const { return (cConsumer + DEPTH - cProducer - 1) % DEPTH; }

    SPacketBuf* PutStart() { return room() > 0 ? &_packets[cProducer] : nullptr; }
    void PutEnd() { cProducer = next(cProducer); }

    /// The oldest packet, or null. The same one until GetEnd releases it.
    const SPacketBuf* GetStart() const {
        return cConsumer != cProducer ? &_packets[cConsumer] : nullptr;
    }
    void GetEnd() { cConsumer = next(cConsumer); }

private:
    static std::uint8_t next(std::uint8_t index) {
        return static_cast<std::uint8_t>((index + 1) % DEPTH);
    }

    std::uint8_t cConsumer = 0; ///< the oldest packet
    std::uint8_t cProducer = 0; ///< the next one to fill
    std::array<SPacketBuf, DEPTH> _packets;
};

struct CAdp {
    PacketRing DrvDev; ///< frames of the hosts, for the service
    PacketRing DevDrv; ///< replies, for the hosts
};
