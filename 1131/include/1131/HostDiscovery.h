// How hosts find the module and ask it for a link: small datagrams at UDP port 4987.
//
// The module listens at the address of each interface, and for what is broadcast to the networks
// around them. A host is answered from the address at which it asked.
#pragma once

#include <1131/HostProtocol.h>
#include <Platform/HostInterface.h>
#include <Platform/Socket.h>

#include <array>
#include <cstdint>

class CDevQKICli;

inline SocketAddress socketAddress(const HostAddress& host, std::uint16_t port) {
    return {{host[0], host[1], host[2], host[3]}, port};
}

class CUDP {
public:
    /// Opens the sockets and announces the module. A port that cannot be had is fatal.
    explicit CUDP(CDevQKICli& links);

    /// Waits for datagrams, at most a second, and does what they ask for.
    void OnReceive();
    /// Tells a connected host that the module is there.
    void annunciate(const HostAddress& host, std::uint8_t interface);

private:
    struct Interface {
        HostInterface place;
        Socket own;
        Socket broadcasts;
    };
    struct Reply {
        SocketAddress host;
        std::uint8_t interface;
        bool waits = false;
        std::uint32_t due = 0; ///< tick
    };

    void listen(Interface& interface);
    void take(Socket& socket, const Interface* interface);
    void act(ladder::HostDiscoveryCode code, const SocketAddress& host, std::uint8_t interface);
    void replyLater(const SocketAddress& host, std::uint8_t interface);
    void sendDueReplies();
    void sendIdentity(ladder::HostDiscoveryCode code, const SocketAddress& to,
                      std::uint8_t interface);

    CDevQKICli& _links;
    std::array<Interface, 2> _interfaces;
    Socket _limitedBroadcasts; ///< those to 255.255.255.255
    std::array<Reply, 16> _replies;
};
