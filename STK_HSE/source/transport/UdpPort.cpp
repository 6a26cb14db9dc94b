// A datagram is checked as a whole. A sound one is taken apart, and its messages are delivered one
// by one; of a malformed one the clients get the header, with the fault, to refuse it.

#include "transport/UdpPort.h"

#include "transport/EPAgent.h"
#include <CommLib/Trace.h>
#include <Platform/Service.h>

#include <algorithm>

namespace hse {
namespace {

HSE_COUNTER(numOfReceivedDatagrams);
HSE_COUNTER(numOfMalformedDatagrams);
HSE_COUNTER(numOfMessagesLostForLackOfBuffers);
HSE_COUNTER(numOfSentDatagrams);

std::vector<UdpPort*>& openPorts() {
    static auto& ports = *new std::vector<UdpPort*>;
    return ports;
}

/// The header of a malformed datagram, and its last bytes as the trailer, where the invoke id for
/// the refusal is most likely to be.
Pdu remainsOf(Bytes datagram) {
    ByteReader in(datagram);
    Pdu pdu{.header = in.take<SMsgHeader>()};
    in.skip(in.left() - trailerLength(pdu.header.options));
    takeTrailer(in, pdu);
    return pdu;
}

} // namespace

const SCommonError* faultOf(Bytes datagram) {
    ByteReader in(datagram);
    do {
        if (takePdu(in).header.version != HSE_VERSION && in.good())
            return &errors::WRONG_VERSION;
    } while (in.left() > 0);
    return in.good() && datagram.size() <= MAX_MESSAGE_LENGTH ? nullptr : &errors::WRONG_LENGTH;
}

void conveyCopy(const CMessage& received, Client& client, EPEndpoint* answerBy) {
    Message message = msgPool.GetGeneralMsg();
    if (!message) {
        ++numOfMessagesLostForLackOfBuffers;
        return;
    }
    message->assign(received.pdu(), received.CheckMsg().fault);
    message->peer = received.peer;
    message->interface = received.interface;
    message->endpoint = answerBy;
    client.ConveyDownward(std::move(message));
}

UdpPort::UdpPort(Peer address, Interface interface) : _address(address), _interface(interface) {
    openPorts().push_back(this);
}

UdpPort::~UdpPort() {
    std::erase(openPorts(), this);
}

std::shared_ptr<UdpPort> UdpPort::find(Peer address, Interface interface) {
    for (UdpPort* port : openPorts())
        if (address.port != 0 && port->_address == address && port->_interface == interface)
            return port->shared_from_this();
    return nullptr;
}

std::shared_ptr<UdpPort> UdpPort::own(std::uint16_t number, Service* service) {
    if (auto port = find({0, number}, ITF_NONE))
        return port;
    auto port = std::make_shared<UdpPort>(Peer{0, number}, ITF_NONE);
    for (const Interface interface : INTERFACES) {
        port->_sockets[interface] = HseCreateSocket(interface, *port, [&](Socket& socket) {
            return service ? service->listen(socket, interface, number)
                           : _theEPAgent->bind(socket, interface, number);
        });
        if (!port->_sockets[interface])
            return nullptr;
    }
    return port;
}

std::shared_ptr<UdpPort> UdpPort::inGroup(Peer group, Interface interface) {
    if (auto port = find(group, interface))
        return port;
    auto port = std::make_shared<UdpPort>(group, interface);
    const SocketAddress address = socketAddressOf({_theEPAgent->getIpAddr(interface)});
    port->_sockets[interface] = HseCreateSocket(interface, *port, [&](Socket& socket) {
        return socket.createInGroup(group.port, socketAddressOf(group).ip, address.ip);
    });
    return port->_sockets[interface] ? port : nullptr;
}

void UdpPort::send(Bytes datagram, Peer to, Interface by) {
    ++numOfSentDatagrams;
    HseSendTo(*_sockets[by != ITF_NONE ? by : _theEPAgent->interfaceFor(to.ip)], datagram, to);
}

void UdpPort::readable(HseSocket& socket) {
    std::array<std::uint8_t, MAX_MESSAGE_LENGTH + 1> buffer;
    CMessage received;
    received.interface = socket.interface;
    const Bytes datagram = HseRecvFrom(socket, buffer, received.peer);
    if (datagram.empty())
        return;
    ++numOfReceivedDatagrams;
    const auto keep = shared_from_this(); // a client may give up the last claim
    if (const SCommonError* fault = faultOf(datagram)) {
        ++numOfMalformedDatagrams;
        received.assign(remainsOf(datagram), fault);
        if (datagram.size() >= sizeof(SMsgHeader))
            deliver(received, true);
        return;
    }
    for (ByteReader in(datagram); in.left() > 0;) {
        const bool first = in.left() == datagram.size();
        received.assign(takePdu(in));
        deliver(received, first);
    }
}

void UdpPort::deliver(const CMessage& received, bool first) {
    const bool isPublication = isInformationReport(received.header.service);
    for (const Claim* claim : _claims)
        if (claim->terms.host == received.peer && !isPublication)
            return conveyCopy(received, *claim->terms.client);
    for (std::size_t place = 0; place < _claims.size(); ++place) { // which may change meanwhile
        const Claim::Terms terms = _claims[place]->terms;
        if (terms.client && !terms.host && (!terms.automatic || (first && !isOwn(received.peer))))
            conveyCopy(received, *terms.client, terms.answerBy);
    }
}

bool UdpPort::isOwn(Peer sender) const {
    return std::ranges::any_of(INTERFACES, [&](Interface interface) {
        return sender == Peer{_theEPAgent->getIpAddr(interface), _address.port};
    });
}

UdpPort::Claim::Claim(std::shared_ptr<UdpPort> port, Terms ownTerms)
    : terms(ownTerms), _port(std::move(port)) {
    _port->_claims.push_back(this);
}

UdpPort::Claim::~Claim() {
    std::erase(_port->_claims, this);
}

} // namespace hse
