// The module's TCP links to its hosts: configuration tools and operator stations.
//
// A host asks for its link by datagram, and the module connects to it. Hosts are known by their
// address; each has one link. Their frames go into one ring for the configuration service, and the
// replies come out of the other.
//
// Thread "DEVQKICL" begins links, "DEVTCPCL" completes them and receives, "KT_ANNUN" supervises
// them, and "Fcpi" and the senders of publications write. No call waits for a host, so the table's
// lock is never held for long, and a host that does not answer keeps nobody else waiting.
#pragma once

#include <1131/HostDiscovery.h>
#include <1131/HostProtocol.h>
#include <1131/PacketRings.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>

class CFcpi;

/// One link.
struct Server : Socket {
    enum State : std::uint8_t { Free, Connecting, Connected };

    State state = Free;
    HostAddress aucHostAddr;
    std::uint16_t number;   ///< of the link
    std::uint8_t interface; ///< over which the host is reached
    bool usAlive;           ///< a sign of life came since the last check
    std::uint32_t since;    ///< tick at which connecting began
    /// Received and not yet taken as frames.
    std::array<std::uint8_t, ladder::LONGEST_FRAME> aucRxBuf;
    std::size_t ulRxCount;
    bool framesWait; ///< whole ones, for room in the ring
};

class CDevQKICli {
public:
    explicit CDevQKICli(CFcpi& service);

    CAdp rings;
    CUDP discovery;

    /// Begins a link to a host, from the module's own address there. One that the host has ends
    /// first. While all are in use, or one to the host is being made, nothing happens.
    void connect(const HostAddress& host, const std::uint8_t* own, std::uint8_t interface);
    /// Notes a sign of life; false when the host has no link.
    bool keepAlive(const HostAddress& host);
    bool isConnected(const HostAddress& host) { return Get_Socket(host) != nullptr; }
    std::optional<HostLink> linkOf(const HostAddress& host) {
        const Server* server = Get_Socket(host);
        return server ? std::optional(HostLink{host, server->number}) : std::nullopt;
    }

    /// One pass of thread "DEVTCPCL": waits for the hosts for a moment, makes links, receives.
    void OnTCPReceive();
    /// One step of thread "KT_ANNUN", every 2000 ms: tells each host that the module is there, and
    /// ends links without a sign of life.
    void OnTimer();

    /// Sends the replies that wait in the ring. Thread "Fcpi" only.
    void SendDPToEthernet();
    /// Sends a frame at once, unless its host has no room for it.
    void NotificationDevQKIEx(std::span<const std::uint8_t> frame);

private:
    /// Why a link ends, as the log names it.
    enum EndOfLink : int {
        HOST_ASKED_AGAIN = 513,
        HOST_GONE = 718,
        NO_SIGN_OF_LIFE = 741,
        REPLY_NOT_TAKEN = 827,
        PUBLICATION_NOT_TAKEN = 882,
    };

    Server* Get_Socket(const HostAddress& host);
    bool Pop_Server(const HostAddress& host, EndOfLink why); ///< whether the host had a link
    void Pop_Server(Server& host, EndOfLink why);
    void finishConnecting(Server& host);
    void TCPReceiveData(Server& host);
    void takeFrames(Server& host);
    void SendEthernetToDP(const Server& host, std::span<const std::uint8_t> frame);
    void waitForHosts();

    CFcpi& _service;
    RtosCriticalSection* _table;
    std::array<Server, 16> _hosts;
    std::uint16_t _links = 0;        ///< that there have been
    std::uint8_t ucCheckCounter = 1; ///< steps of OnTimer since the last check for signs of life
};
