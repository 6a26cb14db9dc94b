// Addresses to and from their texts.

#include <bsp/IpAddress.h>

#include <arpa/inet.h>

namespace bsp {

std::optional<IpAddress> parseAddress(const std::string& text) {
    IpAddress address;
    return inet_pton(AF_INET, text.c_str(), address.data()) == 1 ? std::optional(address)
                                                                 : std::nullopt;
}

std::string dotted(IpBytes address) {
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, address.data(), text, sizeof text);
}

} // namespace bsp
