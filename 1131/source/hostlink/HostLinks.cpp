#include <1131/HostLinks.h>

#include <1131/ConfigurationService.h>
#include <1131/HostFrames.h>
#include <Platform/Hardware.h>
#include <Platform/Log.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <tuple>
#include <utility>

using namespace ladder;

namespace {

constexpr std::uint32_t CONNECT_MS = 5000;
constexpr std::uint32_t PAUSE_BEFORE_NEW_LINK_MS = 100;
constexpr std::int32_t PASS_MS = 100;
constexpr std::uint32_t FULL_RING_MS = 10;
constexpr std::uint8_t STEPS_BETWEEN_CHECKS = 14;

} // namespace

CDevQKICli::CDevQKICli(CFcpi& service)
    : discovery(*this), _service(service), _table(RTOS_CreateCriticalSection("Host links")) {}

// --- links ---------------------------------------------------------------------------------------

Server* CDevQKICli::Get_Socket(const HostAddress& address) {
    const auto found = std::ranges::find_if(_hosts, [&](const Server& host) {
        return host.state == Server::Connected && host.aucHostAddr == address;
    });
    return found != _hosts.end() ? &*found : nullptr;
}

bool CDevQKICli::Pop_Server(const HostAddress& address, EndOfLink why) {
    RtosLock lock(_table);
    Server* host = Get_Socket(address);
    if (host)
        Pop_Server(*host, why);
    return host != nullptr;
}

void CDevQKICli::Pop_Server(Server& host, EndOfLink why) {
    UdpLogMsg("POP at line %d.", why);
    host.close();
    host.state = Server::Free;
    _service.UnregisterSupUser(host.aucHostAddr);
}

bool CDevQKICli::keepAlive(const HostAddress& address) {
    RtosLock lock(_table);
    Server* host = Get_Socket(address);
    if (host)
        host->usAlive = true;
    return host != nullptr;
}

void CDevQKICli::connect(const HostAddress& address, const std::uint8_t* own,
                         std::uint8_t interface) {
    if (Pop_Server(address, HOST_ASKED_AGAIN))
        RTOS_Sleep(PAUSE_BEFORE_NEW_LINK_MS); // the host sees the end of the old link first
    RtosLock lock(_table);
    for (const Server& host : _hosts)
        if (host.state == Server::Connecting && host.aucHostAddr == address)
            return;
    const auto host = std::ranges::find(_hosts, Server::Free, &Server::state);
    if (host == _hosts.end() || !host->create(0, Socket::Stream, own))
        return;
    host->state = Server::Connecting;
    host->aucHostAddr = address;
    host->number = ++_links;
    host->interface = interface;
    host->since = HrdwGet1msTickCounter();
    host->ulRxCount = 0;
    host->framesWait = false;
    host->setBlocking(false);
    host->connect(socketAddress(address, HOST_LINK_PORT));
    finishConnecting(*host);
}

void CDevQKICli::finishConnecting(Server& host) {
    if (host.isconnected()) {
        host.state = Server::Connected;
        host.usAlive = true;
    } else if (host.geterror() != 0 || HrdwGet1msTickCounter() - host.since > CONNECT_MS) {
        host.close();
        host.state = Server::Free;
    }
}

void CDevQKICli::OnTimer() {
    RtosLock lock(_table);
    bool any = false;
    for (Server& host : _hosts) {
        if (host.state != Server::Connected)
            continue;
        any = true;
        if (host.isconnected())
            discovery.annunciate(host.aucHostAddr, host.interface);
        else
            Pop_Server(host, HOST_GONE);
    }
    if (!any || ++ucCheckCounter <= STEPS_BETWEEN_CHECKS)
        return;
    ucCheckCounter = 0;
    for (Server& host : _hosts)
        if (host.state == Server::Connected && !std::exchange(host.usAlive, false))
            Pop_Server(host, NO_SIGN_OF_LIFE);
}

// --- from the hosts ------------------------------------------------------------------------------

void CDevQKICli::OnTCPReceive() {
    bool ringIsFull = false;
    {
        RtosLock lock(_table);
        for (Server& host : _hosts) {
            if (host.state == Server::Connecting)
                finishConnecting(host);
            if (host.state == Server::Connected && !host.framesWait)
                TCPReceiveData(host);
            if (host.state == Server::Connected)
                takeFrames(host);
            ringIsFull |= host.state == Server::Connected && host.framesWait;
        }
    }
    ringIsFull ? RTOS_Sleep(FULL_RING_MS) : waitForHosts();
}

void CDevQKICli::waitForHosts() {
    std::array<const Socket*, std::tuple_size_v<decltype(_hosts)>> connected;
    std::size_t count = 0;
    for (const Server& host : _hosts)
        if (host.state == Server::Connected)
            connected[count++] = &host;
    awaitSockets(std::span(connected).first(count), PASS_MS);
}

void CDevQKICli::TCPReceiveData(Server& host) {
    const int received =
        host.recv(&host.aucRxBuf[host.ulRxCount], host.aucRxBuf.size() - host.ulRxCount);
    if (received < 0)
        Pop_Server(host, HOST_GONE);
    else
        host.ulRxCount += static_cast<std::size_t>(received);
}

/// Queues the whole frames. What the ring has no room for stays with the link, and what follows it
/// with the host. A link whose bytes cannot be understood any more ends.
void CDevQKICli::takeFrames(Server& host) {
    std::span<std::uint8_t> rest = std::span(host.aucRxBuf).first(host.ulRxCount);
    FoundFrame found = findFrame(rest);
    for (; found.what == FoundFrame::Whole && rings.DrvDev.room() > 0; found = findFrame(rest)) {
        SendEthernetToDP(host, rest.first(found.used));
        rest = rest.subspan(found.length);
    }
    std::memmove(host.aucRxBuf.data(), rest.data(), rest.size());
    host.ulRxCount = rest.size();
    host.framesWait = found.what == FoundFrame::Whole;

    if (found.what == FoundFrame::BadLength)
        UdpLogMsg("Invalid KT message: usMsgLen = %d", found.length);
    if (found.what == FoundFrame::BadCrc)
        UdpLogMsg("Invalid CRC in KT message.");
    if (found.what == FoundFrame::BadLength || found.what == FoundFrame::BadCrc)
        Pop_Server(host, HOST_GONE);
}

/// Queues a frame, without its CRC, in the ring, which has room. There its head tells the link.
void CDevQKICli::SendEthernetToDP(const Server& host, std::span<const std::uint8_t> frame) {
    if (frame.size() >= LONGEST_FRAME) {
        UdpLogMsg("CDevQKICli::SendEthernetToDP NumBytes >= MAX_PACKET_SIZE");
        return;
    }
    FcpiFrame head = ByteReader(frame).take<FcpiFrame>();
    head.length = static_cast<std::uint16_t>(frame.size());
    head.host = host.aucHostAddr;
    head.link = host.number;
    ByteWriter(*rings.DrvDev.PutStart()).put(head).bytes(frame.subspan(sizeof head));
    rings.DrvDev.PutEnd();
}

// --- to the hosts --------------------------------------------------------------------------------

void CDevQKICli::SendDPToEthernet() {
    while (const SPacketBuf* packet = rings.DevDrv.GetStart()) {
        const FcpiFrame head = ByteReader(*packet).take<FcpiFrame>();
        const auto frame = std::span(*packet).first(head.length);
        RtosLock lock(_table);
        for (Server& host : _hosts)
            if (host.state == Server::Connected &&
                (head.host == EVERY_HOST || head.host == host.aucHostAddr) &&
                host.send(frame.data(), frame.size()) != static_cast<int>(frame.size()))
                Pop_Server(host, REPLY_NOT_TAKEN);
        rings.DevDrv.GetEnd();
    }
}

void CDevQKICli::NotificationDevQKIEx(std::span<const std::uint8_t> frame) {
    RtosLock lock(_table);
    Server* host = Get_Socket(ByteReader(frame).take<FcpiFrame>().host);
    if (!host)
        return;
    const int sent = host->send(frame.data(), frame.size());
    // The next publication is newer; but the end of a frame that was cut short cannot follow later.
    if (sent != static_cast<int>(frame.size()) && !(sent < 0 && errno == EAGAIN))
        Pop_Server(*host, PUBLICATION_NOT_TAKEN);
}
