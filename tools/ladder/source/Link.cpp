/*
 * Finds modules by broadcast datagram and exchanges requests and replies with one of them over a
 * TCP connection that the module opens. The constructor listens, asks the module by datagram to
 * connect, and accepts. After that request() cuts data into frames, receive() joins incoming
 * frames into `_message`, and ask() matches the two by handle; command(), commit() and readBack()
 * build on ask(). `_received` keeps bytes that are not yet parsed, and `_message` holds one
 * message at a time, so replyData() has to be called before the next receive().
 */
#include "Link.h"

#include <ifaddrs.h>
#include <memory>
#include <random>

namespace host {
namespace {

using tools::Clock;
using tools::Descriptor;
using tools::PATIENCE;
using tools::Place;

constexpr std::chrono::milliseconds FIND_TIME(3'000); ///< modules spread their answers over 2 s
constexpr std::chrono::milliseconds ROUND(50);
// Ten refusals in a row, with nine pauses of ROUND between them, take about 450 ms before inTurn()
// passes the refusal on.
constexpr int REFUSALS_THAT_COUNT = 10;

HostAddress hostAddress(const sockaddr* address) {
    return std::bit_cast<HostAddress>(reinterpret_cast<const sockaddr_in*>(address)->sin_addr);
}

Descriptor datagramSocket() {
    Descriptor result = tools::datagramSocket();
    // Without this option the kernel refuses to send to a broadcast address.
    result.set(SOL_SOCKET, SO_BROADCAST, 1);
    return result;
}

/// Sends a datagram of the discovery; false when the machine cannot, or knows that nobody is there.
bool sendCode(int descriptor, ladder::HostDiscoveryCode code, const HostAddress& to) {
    const HostDatagram datagram{.code = code};
    Place address(to, ladder::HOST_DISCOVERY_PORT);
    return sendto(descriptor, &datagram, sizeof datagram, 0, address.generic(), sizeof address) > 0;
}

std::vector<HostAddress> broadcastAddresses() {
    std::vector<HostAddress> result;
    // Starts as null, so that without a list the loop does not run and the owner frees nothing.
    ifaddrs* list = nullptr;
    getifaddrs(&list);
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        // An interface may have no address at all, and hostAddress() reads the record as IPv4, so
        // other families must not get there.
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || !entry->ifa_netmask)
            continue;
        HostAddress address = hostAddress(entry->ifa_addr);
        const HostAddress mask = hostAddress(entry->ifa_netmask);
        // Sets the host bits: an address byte 7 under mask byte 0 becomes 255, and under mask byte
        // 255 it stays 7. The cast drops the upper bits that ~ sets in the promoted int.
        for (std::size_t i = 0; i < address.size(); ++i)
            address[i] = static_cast<std::uint8_t>(address[i] | ~mask[i]);
        result.push_back(address);
    }
    return result;
}

/// The address at which the module can reach this host. On the loopback any will do, so every host
/// takes one of its own there: a module knows its hosts by their addresses.
HostAddress ownAddressFor(const HostAddress& module) {
    if (bsp::isLoopback(module)) {
        // There are 51 * 254 * 254, about 3.3 million, such addresses, so two hosts seldom draw
        // the same one. The last three bytes are never 0 or 255.
        std::random_device random;
        std::uniform_int_distribution<unsigned> first(200, 250), other(1, 254);
        return {127, static_cast<std::uint8_t>(first(random)),
                static_cast<std::uint8_t>(other(random)), static_cast<std::uint8_t>(other(random))};
    }
    return tools::ownAddressToward(module);
}

} // namespace

std::vector<Module> findModules() {
    const Descriptor datagrams = datagramSocket();
    for (const HostAddress& network : broadcastAddresses())
        sendCode(datagrams, ladder::HOST_IDENTIFY, network);
    std::vector<Module> result;
    // Listens until the time is up, however many have answered, since the number of modules is not
    // known. Datagrams of another size are passed over, and a module that answers twice is listed
    // twice.
    for (const auto end = Clock::now() + FIND_TIME; datagrams.await(end);) {
        Module module;
        Place address;
        // recvfrom overwrites the size with that of the sender's address, so it is set anew for
        // each datagram.
        socklen_t size = sizeof address;
        if (recvfrom(datagrams, &module.identity, sizeof module.identity, 0, address.generic(),
                     &size) != sizeof module.identity)
            continue;
        module.address = address.address();
        result.push_back(module);
    }
    return result;
}

Module askModule(const HostAddress& address) {
    // Once connected, the socket takes datagrams from this one address and port only, and an ICMP
    // refusal comes back as an error of a later call.
    const Descriptor datagrams = datagramSocket();
    Module module{address, {}};
    // A keep-alive is answered at once, unless another program of this machine has a link.
    if (!datagrams.connect({address, ladder::HOST_DISCOVERY_PORT}) ||
        !sendCode(datagrams, ladder::HOST_KEEP_ALIVE, address) ||
        !sendCode(datagrams, ladder::HOST_IDENTIFY, address) ||
        !datagrams.await(Clock::now() + PATIENCE) ||
        recv(datagrams, &module.identity, sizeof module.identity, 0) != sizeof module.identity)
        throw Failure("no module answers at " + bsp::dotted(address));
    return module;
}

Link::Link(const HostAddress& module, HostAddress own)
    : _module(module), _datagrams(datagramSocket()) {
    if (own == HostAddress{})
        own = ownAddressFor(module);
    _own = own;
    // The port has to be listening before HOST_CONNECT goes out, or the module's connection could
    // come too early and be refused.
    const Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // Lets a new link have the port while an ended connection at the same address still lingers in
    // TIME_WAIT.
    listener.set(SOL_SOCKET, SO_REUSEADDR, 1);
    if (!listener.bind({own, ladder::HOST_LINK_PORT}) || listen(listener, 1) != 0)
        failBy("port " + std::to_string(ladder::HOST_LINK_PORT) + " at " + bsp::dotted(own) +
               ", where the module would connect to, cannot be had");

    // The datagrams leave from the same address at which the listener waits, because the module
    // knows its hosts by their addresses.
    if (!_datagrams.bind(own) || !_datagrams.connect({module, ladder::HOST_DISCOVERY_PORT}))
        failBy("there is no way to " + bsp::dotted(module));
    sendCode(_datagrams, ladder::HOST_CONNECT, module);
    pollfd waiting[] = {{listener, POLLIN, 0}, {_datagrams, POLLIN, 0}};
    poll(waiting, 2, static_cast<int>(PATIENCE.count()));
    if (waiting[1].revents != 0) // the machine tells when nobody has the datagram's port
        throw Failure("no module answers at " + bsp::dotted(module));
    if (waiting[0].revents == 0)
        throw Failure("no module at " + bsp::dotted(module) + " connects to port " +
                      std::to_string(ladder::HOST_LINK_PORT) + " of " + bsp::dotted(own) +
                      "; perhaps it has all the hosts that it can serve");
    Place caller;
    socklen_t size = sizeof caller;
    _link = Descriptor(accept4(listener, caller.generic(), &size, SOCK_CLOEXEC));
    // Whoever reaches the port can connect, so the caller's address is compared. A failed accept
    // is tested first, since `caller` is not filled in then.
    if (_link < 0 || caller.address() != module)
        throw Failure("another than the module has connected to " + bsp::dotted(own));
    // What another tool has begun at this address and not ended is not this one's.
    command(COMMAND_SEPARATE_LINK);
}

void Link::send(std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        // The kernel may take only part of the bytes, and the loop goes on with the rest.
        // MSG_NOSIGNAL turns a closed connection into an error here, where SIGPIPE would end the
        // program.
        const ssize_t sent = ::send(_link, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0)
            throw Failure("the module has ended the link");
        bytes = bytes.subspan(static_cast<std::size_t>(sent));
    }
}

/// The module ends a link whose host gives no sign of life for half a minute of its time, and
/// requests are none.
bool Link::receive(Clock::time_point end) {
    // Goes out once per call and not again while waiting, so `end` has to lie well within that
    // half minute.
    sendCode(_datagrams, ladder::HOST_KEEP_ALIVE, _module);
    for (;;) {
        // Looks at the bytes at hand before it reads more: one recv may have brought several
        // frames, and waiting for the socket first could miss a reply that is here already.
        const FoundFrame found = findFrame(_received);
        if (found.what == FoundFrame::Incomplete) {
            std::uint8_t buffer[4096];
            // A part of a frame stays in `_received` when the time is up, and the next call goes
            // on from there.
            if (!_link.await(end))
                return false;
            const ssize_t size = recv(_link, buffer, sizeof buffer, 0);
            if (size <= 0)
                throw Failure("the module has ended the link");
            _received.insert(_received.end(), buffer, buffer + size);
            continue;
        }
        if (found.what != FoundFrame::Whole)
            throw Failure("the module's answer was damaged on its way");
        // The span points into `_received`, so the frame is added to the message before its bytes
        // are erased. A message of several frames takes several rounds.
        const auto joined = _message.add(std::span(_received).first(found.used));
        _received.erase(_received.begin(), _received.begin() + found.length);
        if (joined == JoinedMessage::Result::Whole)
            return true;
    }
}

std::uint16_t Link::request(ladder::FcpiServiceCode service, const Bytes& data) {
    // After 65535 the counter wraps to 0, which is skipped, so the next handle is 1.
    if (++_handle == 0)
        ++_handle;
    std::array<std::uint8_t, ladder::LONGEST_FRAME> frame;
    for (MessageCutter cutter({.handle = _handle, .service = service}, data);
         cutter.framesLeft() > 0;)
        send(cutter.next(frame));
    return _handle;
}

std::uint32_t Link::handleOfNextReply() {
    if (!receive(Clock::now() + PATIENCE))
        throw Failure("the module does not answer");
    return _message.head().handle;
}

Bytes Link::replyData() const {
    ByteReader reply(_message.data());
    const auto head = reply.take<SVRHEADER>();
    const auto rest = reply.rest();
    // A reply too short for its header counts as a refusal too.
    if (!reply.good() || head.result != LADDER_DONE)
        throw Refused();
    return {rest.begin(), rest.end()};
}

Bytes Link::ask(ladder::FcpiServiceCode service, const Bytes& data) {
    // Messages with another handle are dropped, for instance the echo that askPerhaps() leaves
    // unread.
    for (const std::uint16_t handle = request(service, data); handleOfNextReply() != handle;) {
    }
    return replyData();
}

/// The module serves in order: what has no reply before that of an echo behind it gets none.
std::optional<Bytes> Link::askPerhaps(ladder::FcpiServiceCode service, const Bytes& data) {
    // Both go out before a reply is read, the request first. With handles 7 and 8, a reply to 7 is
    // returned, while one to 8 shows that 7 was passed over.
    const std::uint16_t own = request(service, data), echo = request(SERVICE_ECHO, counted({}, 0));
    for (std::uint32_t handle; (handle = handleOfNextReply()) != echo;)
        if (handle == own)
            return replyData();
    return std::nullopt;
}

std::optional<Bytes> Link::awaitPublication(Clock::time_point end) {
    while (receive(end))
        if (ByteReader(_message.data()).take<SVRHEADER>().kind == ladder::REPLY_PUBLICATION)
            return replyData();
    return std::nullopt;
}

Bytes Link::command(ladder::LadderCommandCode code, const Bytes& data, std::uint8_t block) {
    Bytes request;
    // The length counts the code as well: four bytes of data give 5.
    request.put(block).put(le16(static_cast<std::uint16_t>(1 + data.size()))).put(code).add(data);
    return ask(SERVICE_GENERAL_COMMAND, request);
}

ladder::DownloadUnderWay Link::readDownload() {
    const Bytes reply = command(COMMAND_READ_DOWNLOAD);
    return ByteReader(reply).take<ladder::DownloadUnderWay>();
}

/// Another host's short one may have ended before the module is asked for it. So a refusal counts
/// as one of the request itself only when it has lasted.
void Link::inTurn(const std::function<void()>& begin) {
    using enum ladder::DownloadState;
    const auto end = Clock::now() + PATIENCE;
    for (int refusals = 0;; std::this_thread::sleep_for(ROUND)) {
        // `begin` runs again from its start after each refusal, so it must bear being repeated.
        // Failures other than Refused leave at once.
        try {
            return begin();
        } catch (const Refused&) {
            const auto [state, host] = readDownload();
            // A committed download blocks whoever sent it, but an arriving one only when it is
            // another host's.
            const bool inTheWay = state == Committed || (state == Arriving && host != _own);
            // Refusals have to follow each other: nine of them and then a download in the way
            // start the count again at 0.
            refusals = inTheWay ? 0 : refusals + 1;
            if (refusals == REFUSALS_THAT_COUNT)
                throw;
            if (inTheWay && Clock::now() > end)
                throw Failure(state == Arriving
                                  ? "another host is downloading to the module, from " +
                                        bsp::dotted(host)
                                  : "the module has not taken over yet what " + bsp::dotted(host) +
                                        " has downloaded");
        }
    }
}

void Link::commit(const Bytes& stamp) {
    command(COMMAND_COMMIT, stamp);
    // The state is read before the clock, so a module that is done at once costs no pause. The
    // failure below does not take the download back.
    for (const auto end = Clock::now() + PATIENCE;
         readDownload().state == ladder::DownloadState::Committed;
         std::this_thread::sleep_for(ROUND))
        if (Clock::now() > end)
            throw Failure("the module goes on as before, and takes this over by itself when its "
                          "blocks are no longer being downloaded");
}

bool Link::awaitModules() {
    const auto areInUse = [&] {
        const Bytes reply = command(COMMAND_READ_DOWNLOAD);
        ByteReader in(reply);
        // The byte that tells the use stands behind this record, which is taken only to get past
        // it.
        in.take<ladder::DownloadUnderWay>();
        return ladder::ModuleUse{in.byte()} == ladder::ModuleUse::Now;
    };
    for (const auto end = Clock::now() + PATIENCE; !areInUse(); std::this_thread::sleep_for(ROUND))
        if (Clock::now() > end)
            return false;
    return true;
}

Bytes Link::readBack(ladder::LadderCommandCode code, std::size_t size, const std::string& what) {
    Bytes result;
    while (result.size() < size) {
        const std::size_t left = size - result.size();
        // Asks for all that is missing and takes what comes: 1000 bytes in parts of 400 are asked
        // for as 1000, 600 and 200. No offset is sent, so the module has to keep the place itself.
        const Bytes part = command(code, Bytes().put(le32(static_cast<std::uint32_t>(left))));
        // An empty part would make the loop endless, and a longer one would overrun the size.
        if (part.empty() || part.size() > left)
            throw Failure("the module answers with something else than " + what);
        result.add(part);
    }
    return result;
}

} // namespace host
