// Where the module's Ethernet interfaces A and B really are on this machine.
//
// The EEPROM record holds the device's own network set-up: what it shows, keeps and lets its users
// change. A program cannot take such an address on a machine that has others, so the wiring is a
// setting: "interface-a" and "interface-b" name the host addresses on which the services listen.
// What a peer needs to reach the module (the addresses of its announcements, the subnet of a host)
// comes from here; what tells about the device's set-up comes from the record.
#pragma once

#include <cstdint>

struct HostInterface {
    std::uint8_t address[4];
    std::uint8_t mask[4];
    std::uint8_t broadcast[4]; ///< the loopback has none: there it is the address itself
    bool up;                   ///< the machine has the address, its link works, and the plug is in

    bool holds(const std::uint8_t* peer) const; ///< whether the peer's address is in the subnet
};

/// Interface 0 (A) or 1 (B). Mask and broadcast address are those of the machine's network that
/// holds the address; of an address that is gone, those that it had.
HostInterface hostInterface(std::uint32_t interface);

enum class AddressState : std::uint8_t {
    Here,
    Gone,    ///< the machine had it when the module ran last; sockets wait for it
    Foreign, ///< it is none that a service can have on this machine
};
AddressState addressState(std::uint32_t interface);

/// The loopback never loses its link, so each port has a plug: one byte of this file in the state
/// directory, not 0 while it is pulled. The port has no link then, and its datagrams vanish.
inline constexpr char PLUGS_FILE[] = "plugs";
bool isUnplugged(std::uint32_t interface);

/// What has passed the machine's interface that has a port's address, whoever's traffic it was.
/// They wrap. What the machine does not count is 0.
struct EthernetCounters {
    std::uint32_t packetsSent;
    std::uint32_t packetsReceived;
    std::uint32_t multicastSent;
    std::uint32_t multicastReceived;
    std::uint32_t dropped; ///< received, and lost for want of buffers
    std::uint32_t crcErrors;
    std::uint32_t collisions;
};
/// Since the port's last reset.
EthernetCounters ethernetCounters(std::uint32_t interface);
void resetEthernetCounters(std::uint32_t interface);
