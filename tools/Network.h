// The tools' side of the network: addresses as people write them, and sockets.
#pragma once

#include <bsp/IpAddress.h>
#include <tools/CommandLine.h>

#include <arpa/inet.h>
#include <bit>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

namespace tools {

using Address = bsp::IpAddress;
using Clock = std::chrono::steady_clock;

inline constexpr std::chrono::milliseconds PATIENCE(10'000); ///< for a module that is there

inline Address parseAddress(const std::string& text) {
    const auto address = bsp::parseAddress(text);
    if (!address)
        throw Failure("\"" + text + "\" is not an address such as 127.0.0.1");
    return *address;
}

/// The text of a message's field, without the blanks or zeros that fill it up.
inline std::string unpadded(std::span<const char> field) {
    const std::string_view all(field.data(), field.size());
    return std::string(all.substr(0, all.find_last_not_of(std::string_view(" \0", 2)) + 1));
}

/// An address with a port, as the system's calls take and give it.
struct Place : sockaddr_in {
    Place(const Address& address = {}, std::uint16_t port = 0) : sockaddr_in{} {
        sin_family = AF_INET;
        sin_port = htons(port);
        std::memcpy(&sin_addr, address.data(), address.size());
    }
    Address address() const { return std::bit_cast<Address>(sin_addr); }
    sockaddr* generic() { return reinterpret_cast<sockaddr*>(this); }
};

/// A descriptor that is closed with its owner.
class Descriptor {
public:
    explicit Descriptor(int descriptor = -1) : _descriptor(descriptor) {}
    Descriptor(Descriptor&& other) : _descriptor(std::exchange(other._descriptor, -1)) {}
    Descriptor& operator=(Descriptor&& other) {
        std::swap(_descriptor, other._descriptor);
        return *this;
    }
    ~Descriptor() {
        if (_descriptor >= 0)
            close(_descriptor);
    }
    operator int() const { return _descriptor; }

    bool bind(Place place) const { return ::bind(_descriptor, place.generic(), sizeof place) == 0; }
    bool connect(Place place) const {
        return ::connect(_descriptor, place.generic(), sizeof place) == 0;
    }
    template <typename Value>
    void set(int level, int option, const Value& value) const {
        setsockopt(_descriptor, level, option, &value, sizeof value);
    }
    /// Waits until there is something to receive.
    bool await(Clock::time_point end) const {
        using std::chrono::milliseconds;
        pollfd waiting{_descriptor, POLLIN, 0};
        int ready;
        do {
            const auto left = std::chrono::ceil<milliseconds>(end - Clock::now()).count();
            ready = left > 0 ? poll(&waiting, 1, static_cast<int>(left)) : 0;
        } while (ready < 0 && errno == EINTR);
        return ready > 0;
    }

private:
    int _descriptor;
};

inline Descriptor datagramSocket() {
    return Descriptor(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
}

/// The address from which this machine reaches another. Nothing is sent to find it.
inline Address ownAddressToward(const Address& other) {
    constexpr std::uint16_t ANY_PORT = 9;
    const Descriptor probe = datagramSocket();
    Place own;
    socklen_t size = sizeof own;
    if (!probe.connect({other, ANY_PORT}) || getsockname(probe, own.generic(), &size) != 0)
        failBy("there is no way to " + bsp::dotted(other));
    return own.address();
}

} // namespace tools
