// Nobody assigns the interfaces' addresses: they are the module's settings. An assignment only
// chooses the operational one, and no socket changes with it.

#include "transport/EPAgent.h"

#include "lan/Lre.h"
#include "transport/UdpPort.h"
#include <CommLib/Trace.h>
#include <Ethernet/Group.h>
#include <HseSmk/State.h>
#include <Platform/Service.h>
#include <bsp/IpAddress.h>

namespace hse {

EPAgent* _theEPAgent = nullptr;

namespace {

Service smService({.name = "HSE management", .type = Socket::Datagram, .port = SM_PORT});
Service fmsService({.name = "HSE sessions", .type = Socket::Datagram, .port = FMS_PORT});
Service lanService({.name = "HSE LAN redundancy",
                    .type = Socket::Datagram,
                    .port = LAN_REDUNDANCY_PORT});

/// By AutoEp.
constexpr std::array SERVICES{&smService, &fmsService, &lanService};

constexpr std::size_t MAX_CLIENT_SERVER_ENDPOINTS = 5;

/// Sends from a port that it has a claim on.
template <typename Kind>
class PortEndpoint : public Kind {
public:
    PortEndpoint(std::shared_ptr<UdpPort> port, UdpPort::Claim::Terms terms)
        : _claim(std::move(port), terms) {}

    void Transmit(Bytes datagram, Peer to, Interface by) override {
        _claim.port().send(datagram, to, by);
    }

protected:
    UdpPort::Claim _claim;
};

class AutomaticEp final : public PortEndpoint<EPEndpoint> {
public:
    AutomaticEp(std::shared_ptr<UdpPort> port, std::shared_ptr<UdpPort> group, Client& client)
        : PortEndpoint(std::move(port), {.client = &client, .automatic = true, .answerBy = this}) {
        if (group)
            _group.emplace(std::move(group), _claim.terms);
    }

private:
    std::optional<UdpPort::Claim> _group;
};

class UdpCliSerEp final : public PortEndpoint<CliSerEp> {
public:
    static inline std::size_t count = 0;

    UdpCliSerEp(std::shared_ptr<UdpPort> port, Peer host, Interface interface, Client& client)
        : PortEndpoint(std::move(port), {.client = &client, .host = host}), _interface(interface) {
        ++count;
    }
    ~UdpCliSerEp() override { --count; }

    void Transmit(Bytes datagram, Peer, Interface by) override {
        PortEndpoint::Transmit(datagram, GetRemoteEp(), by != ITF_NONE ? by : _interface);
    }
    Peer GetRemoteEp() const override { return *_claim.terms.host; }
    void ConnectToAnotherClient(Client& client) override { _claim.terms.client = &client; }

private:
    Interface _interface;
};

class PortRcvEp final : public RcvEp {
public:
    /// Adds a port; false when it could not be opened.
    bool hear(std::shared_ptr<UdpPort> port, UdpPort::Claim::Terms terms) {
        if (port)
            _claims[_claims[0] ? 1 : 0].emplace(port, terms);
        return port != nullptr;
    }

private:
    std::array<std::optional<UdpPort::Claim>, 2> _claims;
};

} // namespace

EPAgent::EPAgent() {
    _theEPAgent = this;
}

bool EPAgent::InitializeHMA() {
    for (const Interface interface : INTERFACES)
        _interfaces[interface] = hostInterface(interface);
    _group = bsp::numberOf(hseGroup.value());
    if (auto port = UdpPort::own(0))
        _sender = std::make_unique<PortEndpoint<EPEndpoint>>(port, UdpPort::Claim::Terms{});
    return _sender != nullptr;
}

std::uint32_t EPAgent::getIpAddr(Interface itf) const {
    return SoftAssertion((itf == ITF_A) || (itf == ITF_B)) ? bsp::numberOf(_interfaces[itf].address)
                                                           : 0;
}

bool EPAgent::interfacesShareALink() const {
    return _interfaces[ITF_A].holds(_interfaces[ITF_B].address);
}

bool EPAgent::bind(Socket& socket, Interface interface, std::uint16_t port) const {
    return socket.create(port, Socket::Datagram, _interfaces[interface].address);
}

void EPAgent::setOperationalAddress(std::uint32_t ip) {
    _operational = ip == getIpAddr(ITF_B) ? ITF_B : ITF_A;
}

Interface EPAgent::interfaceFor(std::uint32_t ip) const {
    const SocketAddress address = socketAddressOf({ip});
    const bool onA = _interfaces[ITF_A].holds(address.ip);
    if (onA != _interfaces[ITF_B].holds(address.ip))
        return onA ? ITF_A : ITF_B;
    const Interface other = otherThan(_operational);
    return _lre && !_lre->isHealthy(_operational) && _lre->isHealthy(other) ? other : _operational;
}

std::optional<Interface> EPAgent::detourFor(std::uint32_t ip) const {
    const Interface other = otherThan(interfaceFor(ip));
    return isGroup(ip) && _lre && _lre->isDetour(other) ? std::optional(other) : std::nullopt;
}

std::unique_ptr<EPEndpoint> EPAgent::Bind2AutoEp(AutoEp which, Client& client, std::uint16_t port) {
    Service& service = *SERVICES[static_cast<std::size_t>(which)];
    const auto own = UdpPort::own(port != 0 ? port : service.port(), &service);
    const auto group = which == AutoEp::Sm ? UdpPort::inGroup({_group, SM_PORT}, ITF_A) : nullptr;
    if (!own || (which == AutoEp::Sm && !group))
        return nullptr;
    return std::make_unique<AutomaticEp>(own, group, client);
}

std::unique_ptr<RcvEp> EPAgent::JoinAutoEp(Peer group, Interface interface, Client& client) {
    auto endpoint = std::make_unique<PortRcvEp>();
    if (!endpoint->hear(UdpPort::inGroup(group, interface), {.client = &client, .automatic = true}))
        return nullptr;
    return endpoint;
}

void EPEndpoint::Send(Message message) {
    std::array<std::uint8_t, MAX_MESSAGE_LENGTH + sizeof(SMsgTrailer)> datagram;
    ByteWriter out(datagram);
    putPdu(out, message->pdu());
    Transmit(out.written(), message->peer, message->interface);
}

std::unique_ptr<CliSerEp> CreateCliSerEp(Peer host, Interface interface, Client& client) {
    if (!smkIsOperational() || UdpCliSerEp::count == MAX_CLIENT_SERVER_ENDPOINTS)
        return nullptr;
    const auto port = UdpPort::own(FMS_PORT, &fmsService);
    return port ? std::make_unique<UdpCliSerEp>(port, host, interface, client) : nullptr;
}

std::unique_ptr<RcvEp> CreateRcvEp(Peer address, Client& client) {
    auto endpoint = std::make_unique<PortRcvEp>();
    const auto hear = [&](auto port) { return endpoint->hear(port, {.client = &client}); };
    const bool opened = !isGroup(address.ip) ? hear(UdpPort::own(address.port))
                                             : hear(UdpPort::inGroup(address, ITF_A)) &&
                                                   (_theEPAgent->interfacesShareALink() ||
                                                    hear(UdpPort::inGroup(address, ITF_B)));
    return opened ? std::move(endpoint) : nullptr;
}

EPEndpoint& CreateSndEp() {
    return _theEPAgent->sender();
}

} // namespace hse
