/*
 * Carries HSE messages over datagram sockets and turns errors into exceptions with readable text.
 * An Endpoint is made for one module, for asking the group or for listening to it, and these
 * differ in how the socket is bound and connected. Sending numbers each request; receiving cuts
 * datagrams into messages and keeps the remainder for the next call. Asking combines both: it
 * sends, passes over what does not belong to the request, and ends with an answer, a Refusal or a
 * Silence.
 */
#include "talk/Requests.h"

#include <Ethernet/Group.h>
#include <tools/UsualModule.h>

namespace hsehost {
namespace {

constexpr std::uint8_t OTHER_ERROR = 8; ///< the class whose codes are the answers of blocks

struct Reason {
    std::uint8_t errorClass, code;
    const char* text;
};
// Class and code must both match, as the same code means different things in different classes:
// 6/3 and 7/3, for example.
constexpr Reason REASONS[] = {
    {4, 3, "it has all the sessions that it can serve"},
    {5, 12, "it has changed meanwhile; perhaps another host is at work"},
    {6, 3, "the object does not allow it"},
    {6, 7, "there is no such object"},
    {6, 8, "the object has another length or other elements"},
    {6, 11, "another host is configuring it"},
    {7, 3, "the object can only be read"},
    {OTHER_ERROR, blocks::WRITE_BAD_INDEX, "it does not take this value now"},
    {OTHER_ERROR, blocks::WRITE_OUT_OF_RANGE, "out of range"},
    {OTHER_ERROR, blocks::WRITE_WRONG_MODE,
     "not in the block's present mode: settings want OOS, outputs Man, setpoints Auto"},
    {OTHER_ERROR, blocks::WRITE_REFUSED, "writing is locked, or not possible now"},
    {OTHER_ERROR, blocks::WRITE_READ_ONLY, "the parameter can only be read"},
    {OTHER_ERROR, blocks::WRITE_BUSY, "the block is busy"},
};

std::string reasonOf(const hse::SCommonError& error) {
    for (const Reason& reason : REASONS)
        if (reason.errorClass == error.errorClass && reason.code == error.errorCode)
            return reason.text;
    return {};
}

std::string textOf(const hse::SCommonError& error, const std::string& reason) {
    const std::string text =
        "the module refuses it" + (reason.empty() ? std::string() : ": " + reason);
    std::string description = unpadded(error.description);
    // The description comes from the module and may hold bytes that would disturb a terminal. The
    // letter is unsigned because isprint is undefined for negative values.
    std::erase_if(description, [](unsigned char letter) { return !std::isprint(letter); });
    return text + " (error " + std::to_string(error.errorClass) + "/" +
           std::to_string(error.errorCode) + (description.empty() ? "" : ", " + description) + ")";
}

/// With the system's reason, which may pass: a cable is pulled.
[[noreturn]] void failOnTheWay(const std::string& what) {
    // Reads errno, so it has to be called right after the system call that failed.
    throw Silence(what + ": " + std::strerror(errno));
}

} // namespace

Refusal::Refusal(const hse::SCommonError& answer)
    : ModuleFailure(textOf(answer, reasonOf(answer))), error(answer) {}

bool Refusal::is(blocks::FBWriteResult result) const {
    return error.errorClass == OTHER_ERROR && error.errorCode == result;
}

void Refusal::explain(const std::string& reason) {
    // The text is built anew from the stored error, so its class, code and description stay
    // visible behind the better reason.
    if (!reason.empty())
        text = textOf(error, reason);
}

Address group() {
    tools::loadSettings();
    return hse::hseGroup.value();
}

Endpoint Endpoint::to(const Address& module, std::uint16_t port, std::uint16_t ownPort) {
    Endpoint endpoint({module, port});
    // The result of bind is ignored on purpose: if the port is taken, connect picks a free one.
    if (ownPort != 0)
        endpoint._socket.bind({tools::ownAddressToward(module), ownPort});
    // Connecting a datagram socket sends nothing. It limits what is received to this peer, and
    // lets the system report a closed port as an error of recvfrom.
    if (!endpoint._socket.connect(endpoint._peer))
        failOnTheWay("there is no way to " + bsp::dotted(module));
    return endpoint;
}

Endpoint Endpoint::toGroup(const Address& module, std::uint16_t port) {
    Endpoint endpoint({group(), port});
    // The own address chooses the network: without one the machine would take its default route.
    if (!endpoint._socket.bind(tools::ownAddressToward(module)))
        tools::failBy("there is no way to the group");
    return endpoint;
}

Endpoint Endpoint::inGroup(const Address& module, std::uint16_t port) {
    Endpoint endpoint({group(), port});
    const tools::Descriptor& socket = endpoint._socket;
    // Must come before bind, so that several programs on this host can listen on the port. With
    // IP_MULTICAST_ALL off, the socket hears just the groups that it has joined itself.
    socket.set(SOL_SOCKET, SO_REUSEADDR, 1);
    socket.set(IPPROTO_IP, IP_MULTICAST_ALL, 0);
    socket.set(
        IPPROTO_IP, IP_ADD_MEMBERSHIP,
        ip_mreq{endpoint._peer.sin_addr, tools::Place(tools::ownAddressToward(module)).sin_addr});
    if (!socket.bind(endpoint._peer))
        tools::failBy("the group cannot be heard");
    return endpoint;
}

void Endpoint::send(hse::ServiceWord service, std::uint32_t fdaAddress, Bytes parameters) {
    std::array<std::uint8_t, hse::MAX_MESSAGE_LENGTH> room;
    ByteWriter out(room);
    hse::putPdu(out,
                {{.options = hse::WITH_INVOKE_ID, .service = service, .fdaAddress = fdaAddress},
                 parameters,
                 {.invokeId = ++_invokeId}});
    if (!out.good())
        throw Failure("that is more than a message takes");
    // The peer is named each time because the sockets for the group are not connected.
    if (sendto(_socket, room.data(), out.written().size(), 0, _peer.generic(), sizeof _peer) < 0)
        failOnTheWay("nothing can be sent to " + bsp::dotted(_peer.address()));
}

std::optional<Message> Endpoint::receive(Clock::time_point end) {
    for (;;) {
        // One datagram can hold several messages, so the remainder is tried before waiting. What
        // cannot be read as a message is dropped when the next datagram replaces it.
        ByteReader in(_rest);
        const hse::Pdu pdu = hse::takePdu(in);
        if (in.good()) {
            // The parameters still point into _rest, so they are copied into the message before
            // _rest is replaced.
            Message message{_sender, pdu.header, pdu.trailer.invokeId, joined(pdu.params)};
            _rest = joined(in.rest());
            return message;
        }
        if (!_socket.await(end))
            return std::nullopt;
        std::array<std::uint8_t, hse::MAX_MESSAGE_LENGTH> room;
        tools::Place sender;
        socklen_t size = sizeof sender;
        const auto length = recvfrom(_socket, room.data(), room.size(), 0, sender.generic(), &size);
        if (length < 0) // the machine knows that nobody has the port
            return std::nullopt;
        _rest.assign(room.begin(), room.begin() + length);
        _sender = sender.address();
    }
}

Message Endpoint::ask(hse::ServiceWord service, std::uint32_t fdaAddress, Bytes parameters,
                      std::chrono::milliseconds interval) {
    // An answer to any repetition counts, but not one to an earlier call. If the last id was 4,
    // this call sends 5, then 6, and accepts a late answer to 5 while it ignores one to 4.
    const std::uint32_t first = _invokeId + 1;
    for (const auto end = Clock::now() + patience; Clock::now() < end;) {
        send(service, fdaAddress, parameters);
        // With a patience of 3 s and an interval of 1 s, requests go out at about 0, 1 and 2 s. If
        // both are equal, there is one.
        const auto next = std::min(end, Clock::now() + interval);
        while (const auto message = receive(next)) {
            if (message->invokeId < first || message->header.type() == hse::MessageType::Request)
                continue;
            if (message->header.type() == hse::MessageType::Error)
                throw Refusal(answered<hse::SCommonError>(message->parameters));
            return *message;
        }
        // receive comes back before its time only after an error of the socket, so waiting longer
        // would be useless.
        if (Clock::now() < next)
            break; // nobody has the port
    }
    throw Silence("no module answers at " + bsp::dotted(_peer.address()));
}

} // namespace hsehost
