#include <Platform/HostInterface.h>

#include "InterfaceSetting.h"
#include <bsp/KeptMemory.h>

#include <arpa/inet.h>
#include <bit>
#include <cstring>
#include <ifaddrs.h>
#include <linux/if_link.h>
#include <memory>
#include <net/if.h>
#include <netinet/in.h>
#include <optional>

namespace {

in_addr_t ipOf(const sockaddr* address) {
    return reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr;
}

struct Network {
    in_addr_t mask = INADDR_NONE; ///< in network byte order, as all addresses here
    bool up = false;
    bool loopback = false;
    std::optional<rtnl_link_stats> counted;
};

std::array<rtnl_link_stats, 2> countedAtReset;

/// The list names an address by its label, which may go on behind the interface's name: "eth0:1".
std::optional<rtnl_link_stats> countersOf(const ifaddrs* list, std::string_view label) {
    for (auto* entry = list; entry; entry = entry->ifa_next)
        if (entry->ifa_data && entry->ifa_name == label.substr(0, label.find(':')))
            return *static_cast<const rtnl_link_stats*>(entry->ifa_data);
    return std::nullopt;
}

/// The machine's network that holds the address. One that has the address itself comes before one
/// that only covers it, as the loopback does.
Network networkOf(in_addr_t address) {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0)
        return {};
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
    Network found;
    for (auto* entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || !entry->ifa_netmask)
            continue;
        const in_addr_t own = ipOf(entry->ifa_addr);
        const in_addr_t mask = ipOf(entry->ifa_netmask);
        const bool loopback = entry->ifa_flags & IFF_LOOPBACK;
        if (own != address && !(loopback && (own & mask) == (address & mask)))
            continue;
        found = {mask, (entry->ifa_flags & IFF_RUNNING) != 0, loopback,
                 countersOf(list, entry->ifa_name)};
        if (own == address)
            break;
    }
    return found;
}

in_addr_t addressOf(std::uint32_t interface) {
    return std::bit_cast<in_addr_t>(interfaceSetting(interface).value());
}

} // namespace

const settings::Address& interfaceSetting(std::uint32_t interface) {
    return interface == 0 ? settings::interfaceA : settings::interfaceB;
}

bool isUnplugged(std::uint32_t interface) {
    static const std::span<std::uint8_t> plugs = bsp::keptChip(PLUGS_FILE, 2);
    return plugs[interface != 0] != 0;
}

HostInterface hostInterface(std::uint32_t interface) {
    const in_addr_t address = addressOf(interface);
    const auto [mask, up, loopback, counted] = networkOf(address);
    in_addr_t broadcast = loopback ? address : address | ~mask;
    HostInterface result{.up = up && !isUnplugged(interface)};
    std::memcpy(result.address, &address, 4);
    std::memcpy(result.mask, &mask, 4);
    std::memcpy(result.broadcast, &broadcast, 4);
    return result;
}

bool HostInterface::holds(const std::uint8_t* peer) const {
    for (int i = 0; i < 4; ++i)
        if ((peer[i] & mask[i]) != (address[i] & mask[i]))
            return false;
    return true;
}

EthernetCounters ethernetCounters(std::uint32_t interface) {
    const rtnl_link_stats& then = countedAtReset.at(interface);
    const rtnl_link_stats now = networkOf(addressOf(interface)).counted.value_or(then);
    return {.packetsSent = now.tx_packets - then.tx_packets,
            .packetsReceived = now.rx_packets - then.rx_packets,
            .multicastSent = 0,
            .multicastReceived = now.multicast - then.multicast,
            .dropped = now.rx_dropped - then.rx_dropped,
            .crcErrors = now.rx_crc_errors - then.rx_crc_errors,
            .collisions = now.collisions - then.collisions};
}

void resetEthernetCounters(std::uint32_t interface) {
    countedAtReset.at(interface) =
        networkOf(addressOf(interface)).counted.value_or(rtnl_link_stats{});
}
