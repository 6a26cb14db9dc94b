#include "Link.h"

#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <ifaddrs.h>
#include <memory>
#include <net/if.h>
#include <netinet/in.h>
#include <poll.h>
#include <random>
#include <sys/socket.h>
#include <unistd.h>

namespace host {
namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::milliseconds PATIENCE(10'000); ///< for a module that is there
constexpr std::chrono::milliseconds FIND_TIME(3'000); ///< modules spread their answers over 2 s

sockaddr_in socketAddress(const HostAddress& address, std::uint16_t port) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = htons(port);
    std::memcpy(&result.sin_addr, address.data(), address.size());
    return result;
}
const sockaddr* generic(const sockaddr_in& address) {
    return reinterpret_cast<const sockaddr*>(&address);
}
HostAddress hostAddress(const sockaddr_in& address) {
    HostAddress result;
    std::memcpy(result.data(), &address.sin_addr, result.size());
    return result;
}

/// Waits until there is something to receive.
bool await(int descriptor, Clock::time_point end) {
    pollfd waiting{descriptor, POLLIN, 0};
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
    return left.count() > 0 && poll(&waiting, 1, static_cast<int>(left.count())) > 0;
}

Descriptor datagramSocket() {
    Descriptor result(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const int allowed = 1;
    setsockopt(result, SOL_SOCKET, SO_BROADCAST, &allowed, sizeof allowed);
    return result;
}

/// Sends a datagram of the discovery; false when the machine cannot, or knows that nobody is there.
bool sendCode(int descriptor, HostDiscoveryCode code, const HostAddress& to) {
    const HostDatagram datagram{.code = code};
    const sockaddr_in address = socketAddress(to, HOST_DISCOVERY_PORT);
    return sendto(descriptor, &datagram, sizeof datagram, 0, generic(address), sizeof address) > 0;
}

std::vector<HostAddress> broadcastAddresses() {
    std::vector<HostAddress> result;
    ifaddrs* list = nullptr;
    getifaddrs(&list);
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || !entry->ifa_netmask)
            continue;
        HostAddress address = hostAddress(*reinterpret_cast<sockaddr_in*>(entry->ifa_addr));
        const HostAddress mask = hostAddress(*reinterpret_cast<sockaddr_in*>(entry->ifa_netmask));
        for (std::size_t i = 0; i < address.size(); ++i)
            address[i] = static_cast<std::uint8_t>(address[i] | ~mask[i]);
        result.push_back(address);
    }
    return result;
}

bool isLoopback(const HostAddress& address) {
    return address[0] == 127;
}

/// The address at which the module can reach this host. On the loopback any will do, so every host
/// takes one of its own there: a module knows its hosts by their addresses.
HostAddress ownAddressFor(const HostAddress& module) {
    if (isLoopback(module)) {
        std::random_device random;
        std::uniform_int_distribution<unsigned> first(200, 250), other(1, 254);
        return {127, static_cast<std::uint8_t>(first(random)),
                static_cast<std::uint8_t>(other(random)), static_cast<std::uint8_t>(other(random))};
    }
    const Descriptor probe = datagramSocket();
    sockaddr_in address = socketAddress(module, HOST_DISCOVERY_PORT);
    socklen_t size = sizeof address;
    if (connect(probe, generic(address), size) != 0 ||
        getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        failBy("there is no way to " + textOf(module));
    return hostAddress(address);
}

} // namespace

std::string textOf(const HostAddress& address) {
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, address.data(), text, sizeof text);
}

Descriptor::~Descriptor() {
    if (_descriptor >= 0)
        close(_descriptor);
}

std::vector<Module> findModules() {
    const Descriptor datagrams = datagramSocket();
    for (const HostAddress& network : broadcastAddresses())
        sendCode(datagrams, HOST_IDENTIFY, network);
    std::vector<Module> result;
    for (const auto end = Clock::now() + FIND_TIME; await(datagrams, end);) {
        Module module;
        sockaddr_in address;
        socklen_t size = sizeof address;
        if (recvfrom(datagrams, &module.identity, sizeof module.identity, 0,
                     reinterpret_cast<sockaddr*>(&address), &size) != sizeof module.identity)
            continue;
        module.address = hostAddress(address);
        result.push_back(module);
    }
    return result;
}

Module askModule(const HostAddress& address) {
    const Descriptor datagrams = datagramSocket();
    const sockaddr_in peer = socketAddress(address, HOST_DISCOVERY_PORT);
    Module module{address, {}};
    // A keep-alive is answered at once, unless another program of this machine has a link.
    if (connect(datagrams, generic(peer), sizeof peer) != 0 ||
        !sendCode(datagrams, HOST_KEEP_ALIVE, address) ||
        !sendCode(datagrams, HOST_IDENTIFY, address) ||
        !await(datagrams, Clock::now() + PATIENCE) ||
        recv(datagrams, &module.identity, sizeof module.identity, 0) != sizeof module.identity)
        throw Failure("no module answers at " + textOf(address));
    return module;
}

Link::Link(const HostAddress& module, HostAddress own) {
    if (own == HostAddress{})
        own = ownAddressFor(module);
    const Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int again = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &again, sizeof again);
    const sockaddr_in place = socketAddress(own, HOST_LINK_PORT);
    if (bind(listener, generic(place), sizeof place) != 0 || listen(listener, 1) != 0)
        failBy("port " + std::to_string(HOST_LINK_PORT) + " at " + textOf(own) +
               ", where the module would connect to, cannot be had");

    const Descriptor datagrams = datagramSocket();
    const sockaddr_in any = socketAddress(own, 0),
                      peer = socketAddress(module, HOST_DISCOVERY_PORT);
    if (bind(datagrams, generic(any), sizeof any) != 0 ||
        connect(datagrams, generic(peer), sizeof peer) != 0)
        failBy("there is no way to " + textOf(module));
    sendCode(datagrams, HOST_CONNECT, module);
    pollfd waiting[] = {{listener, POLLIN, 0}, {datagrams, POLLIN, 0}};
    poll(waiting, 2, static_cast<int>(PATIENCE.count()));
    if (waiting[1].revents != 0) // the machine tells when nobody has the datagram's port
        throw Failure("no module answers at " + textOf(module));
    if (waiting[0].revents == 0)
        throw Failure("no module at " + textOf(module) + " connects to port " +
                      std::to_string(HOST_LINK_PORT) + " of " + textOf(own) +
                      "; perhaps it has all the hosts that it can serve");
    sockaddr_in caller;
    socklen_t size = sizeof caller;
    _link =
        Descriptor(accept4(listener, reinterpret_cast<sockaddr*>(&caller), &size, SOCK_CLOEXEC));
    if (_link < 0 || hostAddress(caller) != module)
        throw Failure("another than the module has connected to " + textOf(own));
}

void Link::send(std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t sent = ::send(_link, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0)
            throw Failure("the module has ended the link");
        bytes = bytes.subspan(static_cast<std::size_t>(sent));
    }
}

JoinedMessage& Link::receive() {
    for (const auto end = Clock::now() + PATIENCE;;) {
        const FoundFrame found = findFrame(_received);
        if (found.what == FoundFrame::Incomplete) {
            std::uint8_t buffer[4096];
            if (!await(_link, end))
                throw Failure("the module does not answer");
            const ssize_t size = recv(_link, buffer, sizeof buffer, 0);
            if (size <= 0)
                throw Failure("the module has ended the link");
            _received.insert(_received.end(), buffer, buffer + size);
            continue;
        }
        if (found.what != FoundFrame::Whole)
            throw Failure("the module's answer was damaged on its way");
        const auto joined = _message.add(std::span(_received).first(found.used));
        _received.erase(_received.begin(), _received.begin() + found.length);
        if (joined == JoinedMessage::Result::Whole)
            return _message;
    }
}

Bytes Link::ask(FcpiServiceCode service, const Bytes& data) {
    if (++_handle == 0)
        ++_handle;
    std::array<std::uint8_t, LONGEST_FRAME> frame;
    for (MessageCutter cutter({.handle = _handle, .service = service}, data);
         cutter.framesLeft() > 0;)
        send(cutter.next(frame));
    while (receive().head().handle != _handle) {
    }
    ByteReader reply(_message.data());
    const auto head = reply.take<SVRHEADER>();
    const auto rest = reply.rest();
    if (!reply.good() || head.result != 0)
        throw Failure("the module refuses it");
    return {rest.begin(), rest.end()};
}

Bytes Link::command(LadderCommandCode code, const Bytes& data, std::uint8_t block) {
    Bytes request;
    request.put(block).put(le16(static_cast<std::uint16_t>(1 + data.size()))).put(code).add(data);
    return ask(SERVICE_GENERAL_COMMAND, request);
}

Bytes Link::readBack(LadderCommandCode code, std::size_t size, const std::string& what) {
    Bytes result;
    while (result.size() < size) {
        const std::size_t left = size - result.size();
        const Bytes part = command(code, Bytes().put(le32(static_cast<std::uint32_t>(left))));
        if (part.empty() || part.size() > left)
            throw Failure("the module answers with something else than " + what);
        result.add(part);
    }
    return result;
}

} // namespace host
