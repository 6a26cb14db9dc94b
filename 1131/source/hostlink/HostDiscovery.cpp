// A broadcast reaches many modules at once, so each takes its own time to answer. Other hosts are
// served meanwhile: answers wait in a list.

#include <1131/HostDiscovery.h>

#include <1131/HostLinks.h>
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/Service.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <labeling/Identity.h>

#include <algorithm>

using namespace ladder;

namespace {

constexpr std::uint32_t LONGEST_REPLY_DELAY_MS = 2000;
constexpr std::int32_t PASS_MS = 1000;
constexpr HostAddress EVERYWHERE = {255, 255, 255, 255};

Service discovery({.name = "Configuration tools",
                   .type = Socket::Datagram,
                   .port = HOST_DISCOVERY_PORT});

/// The broadcast address of the interface's network; on a single address it is that one.
HostAddress broadcastOf(const HostInterface& place) {
    HostAddress result;
    for (std::size_t i = 0; i < result.size(); ++i)
        result[i] = static_cast<std::uint8_t>(place.address[i] | ~place.mask[i]);
    return result;
}

HostIdentityRecord identity(HostDiscoveryCode code, const SocketAddress& host) {
    HostIdentityRecord record{};
    record.head.code = code;
    record.serialNumber = MON_GetSerialNumber();
    record.hardware = MON_GetHardwareCompatibilityByIp(host.ip);
    record.firmwareDate = MON_GetFirmwareDate();
    record.monitorDate = MON_GetMonitorDate();
    record.runningProgram = MON_GetProgramRunningId();
    MON_GetFirmwareVersion(record.firmwareVersion);
    MON_GetMonitorVersion(record.monitorVersion);
    record.partnerSerialNumber = redundancy().RedGetRemoteSerialNumber();
    return record;
}

} // namespace

CUDP::CUDP(CDevQKICli& links) : _links(links) {
    for (std::uint32_t i = 0; i < _interfaces.size(); ++i) {
        _interfaces[i].place = hostInterface(i);
        listen(_interfaces[i]);
    }
    _limitedBroadcasts.createShared(HOST_DISCOVERY_PORT, EVERYWHERE.data());
    _limitedBroadcasts.setBlocking(false);
}

void CUDP::listen(Interface& interface) {
    if (!discovery.listen(interface.own,
                          static_cast<std::uint32_t>(&interface - _interfaces.data())))
        FATAL(TRACEBACK_HOST_SOCKET);
    interface.own.setBroadcast(true);

    const HostAddress broadcast = broadcastOf(interface.place);
    const HostDatagram started{.code = MODULE_STARTED};
    interface.own.sendto(&started, sizeof started, socketAddress(broadcast, HOST_DISCOVERY_PORT));

    // Two interfaces in one network hear the same broadcasts: the first one takes them.
    const bool heard =
        &interface != &_interfaces[0] && broadcast == broadcastOf(_interfaces[0].place);
    const bool single = std::ranges::equal(broadcast, interface.place.address);
    if (!heard && !single)
        interface.broadcasts.createShared(HOST_DISCOVERY_PORT, broadcast.data());
    interface.broadcasts.setBlocking(false);
}

void CUDP::OnReceive() {
    const Socket* sockets[] = {&_interfaces[0].own, &_interfaces[0].broadcasts, &_interfaces[1].own,
                               &_interfaces[1].broadcasts, &_limitedBroadcasts};
    std::int32_t wait = PASS_MS;
    for (const Reply& reply : _replies)
        if (reply.waits)
            wait =
                std::clamp(static_cast<std::int32_t>(reply.due - HrdwGet1msTickCounter()), 0, wait);
    awaitSockets(sockets, wait);
    for (Interface& interface : _interfaces) {
        take(interface.own, &interface);
        take(interface.broadcasts, nullptr);
    }
    take(_limitedBroadcasts, nullptr);
    sendDueReplies();
}

/// Acts on one datagram, if there is one. A broadcast counts when it came from the network of an
/// interface: others are not for this module, although the machine hears them.
void CUDP::take(Socket& socket, const Interface* interface) {
    std::array<std::uint8_t, sizeof(HostDatagram)> datagram;
    SocketAddress sender;
    int size = socket.recvfrom(datagram.data(), datagram.size(), sender);
    if (size == Socket::CUT) // what follows the code does not count
        size = datagram.size();
    if (size <= 0)
        return;
    if (!interface)
        interface = std::ranges::find_if(
            _interfaces, [&](const Interface& each) { return each.place.holds(sender.ip); });
    ByteReader in{std::span(datagram).first(static_cast<std::size_t>(size))};
    in.skip(1);
    const std::uint16_t code = in.take<le16>();
    if (in.good() && interface != _interfaces.end())
        act(static_cast<HostDiscoveryCode>(code), sender,
            static_cast<std::uint8_t>(interface - _interfaces.data()));
}

void CUDP::act(HostDiscoveryCode code, const SocketAddress& host, std::uint8_t interface) {
    const HostAddress address = std::to_array(host.ip);
    switch (code) {
    case HOST_IDENTIFY:
        replyLater(host, interface);
        break;
    case HOST_CONNECT:
        _links.connect(address, _interfaces[interface].place.address, interface);
        break;
    case HOST_KEEP_ALIVE:
        if (!_links.keepAlive(address))
            sendIdentity(MODULE_IDENTITY, host, interface);
        break;
    default:
        break;
    }
}

void CUDP::replyLater(const SocketAddress& host, std::uint8_t interface) {
    const std::uint32_t now = HrdwGet1msTickCounter();
    const auto free = std::ranges::find(_replies, false, &Reply::waits);
    if (free == _replies.end())
        sendIdentity(MODULE_IDENTITY, host, interface);
    else
        *free = {host, interface, true, now + now % LONGEST_REPLY_DELAY_MS};
}

void CUDP::sendDueReplies() {
    for (Reply& reply : _replies)
        if (reply.waits && static_cast<std::int32_t>(reply.due - HrdwGet1msTickCounter()) <= 0) {
            reply.waits = false;
            sendIdentity(MODULE_IDENTITY, reply.host, reply.interface);
        }
}

void CUDP::annunciate(const HostAddress& host, std::uint8_t interface) {
    sendIdentity(MODULE_ANNUNCIATION, socketAddress(host, HOST_DISCOVERY_PORT), interface);
}

void CUDP::sendIdentity(HostDiscoveryCode code, const SocketAddress& to, std::uint8_t interface) {
    const HostIdentityRecord record = identity(code, to);
    _interfaces[interface].own.sendto(&record, sizeof record, to);
}
