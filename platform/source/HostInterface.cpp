#include <Platform/HostInterface.h>

#include <bsp/Settings.h>

#include <arpa/inet.h>
#include <cstring>
#include <ifaddrs.h>
#include <memory>
#include <netinet/in.h>

namespace {

in_addr_t ipOf(const sockaddr* address) {
    return reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr;
}

/// The mask of the machine's network that holds the address, in network byte order. A network that
/// has the address itself comes before one that only covers it, as the loopback does.
in_addr_t maskFor(in_addr_t address) {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0)
        return INADDR_NONE;
    std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
    in_addr_t found = INADDR_NONE;
    for (auto* entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || !entry->ifa_netmask)
            continue;
        in_addr_t mask = ipOf(entry->ifa_netmask);
        if (ipOf(entry->ifa_addr) == address)
            return mask;
        if ((ipOf(entry->ifa_addr) & mask) == (address & mask))
            found = mask;
    }
    return found;
}

} // namespace

HostInterface hostInterface(std::uint32_t interface) {
    in_addr address{};
    inet_pton(AF_INET, settings::text(interface == 0 ? "interface-a" : "interface-b").c_str(),
              &address);
    in_addr_t mask = maskFor(address.s_addr);
    in_addr_t broadcast = address.s_addr | ~mask;
    HostInterface result;
    std::memcpy(result.address, &address.s_addr, 4);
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
