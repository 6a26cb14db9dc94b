// A UDP port of the stack, and who gets what arrives there. It is open while somebody has a claim
// on it.
#pragma once

#include "transport/Sockets.h"

#include <vector>

class Service;

namespace hse {

class UdpPort final : SocketUser, public std::enable_shared_from_this<UdpPort> {
public:
    /// The port at the addresses of both interfaces; with 0, a new one that the machine chooses.
    /// Null, as with a group, when it cannot be opened.
    static std::shared_ptr<UdpPort> own(std::uint16_t number, Service* service = nullptr);
    /// What is sent to the group's port over one interface.
    static std::shared_ptr<UdpPort> inGroup(Peer group, Interface interface);

    UdpPort(Peer address, Interface interface);
    ~UdpPort();

    /// Not for a group's port.
    void send(Bytes datagram, Peer to, Interface by);

    class Claim {
    public:
        struct Terms {
            Client* client = nullptr; ///< null: it only sends
            /// What this host sends goes to this claim alone, but for its publications. All the
            /// rest goes to all the others.
            std::optional<Peer> host;
            /// Gets one message of a datagram, and none that the module sent from the same port.
            bool automatic = false;
            EPEndpoint* answerBy = nullptr;
        };

        Claim(std::shared_ptr<UdpPort> port, Terms ownTerms);
        ~Claim();
        Claim(const Claim&) = delete;
        Claim& operator=(const Claim&) = delete;

        UdpPort& port() const { return *_port; }

        Terms terms;

    private:
        std::shared_ptr<UdpPort> _port;
    };

private:
    static std::shared_ptr<UdpPort> find(Peer address, Interface interface);
    void readable(HseSocket& socket) override;
    void deliver(const CMessage& received, bool first);
    bool isOwn(Peer sender) const;

    const Peer _address;        ///< with IP address 0: the interfaces' own
    const Interface _interface; ///< of a group
    std::array<SocketHandle, 2> _sockets;
    std::vector<const Claim*> _claims;
};

/// Gives the client a copy of a message that was received, unless the network has all the messages
/// that it may have.
void conveyCopy(const CMessage& received, Client& client, EPEndpoint* answerBy = nullptr);

/// What is wrong with a datagram that should be whole messages of this version, or null.
const SCommonError* faultOf(Bytes datagram);

} // namespace hse
