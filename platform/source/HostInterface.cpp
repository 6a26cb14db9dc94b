#include <Platform/HostInterface.h>

#include "InterfaceSetting.h"
#include <bsp/IpAddress.h>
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
#include <sys/socket.h>
#include <unistd.h>

namespace {

in_addr_t ipOf(const sockaddr* address) {
    return reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr;
}

struct Network {
    bool here = false;            ///< the machine has it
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
        found = {true, mask, (entry->ifa_flags & IFF_RUNNING) != 0, loopback,
                 countersOf(list, entry->ifa_name)};
        if (own == address)
            break;
    }
    return found;
}

in_addr_t addressOf(std::uint32_t interface) {
    return std::bit_cast<in_addr_t>(interfaceSetting(interface).value());
}

/// An address that the machine had while the module ran. It may lose it for some time, as many do
/// with a pulled cable, and also while the module is off.
struct KnownAddress {
    in_addr_t address;
    in_addr_t mask;
};

/// Of the interface; all of it is written at once.
std::uint64_t& knownAddress(std::uint32_t interface) {
    static const std::span<std::uint8_t> both = bsp::keptChip("networks", 2 * sizeof(KnownAddress));
    return reinterpret_cast<std::uint64_t*>(both.data())[interface];
}

/// Whether a socket can be bound to the address and reached there; to a broadcast address it can
/// only be bound.
bool isOfThisMachine(in_addr_t address) {
    constexpr std::uint16_t ANY = 9;
    sockaddr_in place{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {address}, .sin_zero = {}};
    const auto* const generic = reinterpret_cast<const sockaddr*>(&place);
    const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    bool reached = bind(probe, generic, sizeof place) == 0;
    place.sin_port = htons(ANY);
    reached = reached && connect(probe, generic, sizeof place) == 0;
    close(probe);
    return reached;
}

} // namespace

AddressState addressState(std::uint32_t interface) {
    const in_addr_t address = addressOf(interface);
    if (!bsp::isOfAHost(interfaceSetting(interface).value()))
        return AddressState::Foreign;
    if (isOfThisMachine(address))
        return AddressState::Here;
    return std::bit_cast<KnownAddress>(knownAddress(interface)).address == address
               ? AddressState::Gone
               : AddressState::Foreign;
}

const settings::Address& interfaceSetting(std::uint32_t interface) {
    return interface == 0 ? settings::interfaceA : settings::interfaceB;
}

bool isUnplugged(std::uint32_t interface) {
    static const std::span<const std::uint8_t> plugs = bsp::boardSwitches(PLUGS_FILE, 2);
    return plugs[interface != 0] != 0;
}

HostInterface hostInterface(std::uint32_t interface) {
    const in_addr_t address = addressOf(interface);
    auto [here, mask, up, loopback, counted] = networkOf(address);
    std::uint64_t& kept = knownAddress(interface);
    const auto last = std::bit_cast<KnownAddress>(kept);
    if (here && (last.address != address || last.mask != mask))
        kept = std::bit_cast<std::uint64_t>(KnownAddress{address, mask});
    else if (!here && last.address == address)
        mask = last.mask;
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
