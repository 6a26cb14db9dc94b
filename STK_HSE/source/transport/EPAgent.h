// The Ethernet presence agent: where the two interfaces are, by which one a message leaves, and the
// endpoints of the stack's own layers.
#pragma once

#include "transport/Sockets.h"
#include <Ethernet/Endpoints.h>
#include <Platform/HostInterface.h>

namespace hse {

class CLre;

enum class AutoEp : std::uint8_t {
    Sm,            ///< also hears the group, on interface A
    Fms,           ///< gets what no server session claims
    LanRedundancy, ///< its groups are the entity's affair
};

class EPAgent {
public:
    /// There is one. It becomes `_theEPAgent`.
    EPAgent();

    /// Reads where the interfaces are and opens the sender.
    bool InitializeHMA();
    /// From now on the entity tells which interface is healthy.
    void setLre(const CLre& lre) { _lre = &lre; }

    std::uint32_t getIpAddr(Interface interface) const;
    std::uint32_t getMulticastIp() const { return _group; }
    /// A and B are on one network, as on the loopback: what is sent to a group reaches both.
    bool interfacesShareALink() const;

    /// Opens a datagram socket at the interface's address; with port 0 the machine chooses one.
    bool bind(Socket& socket, Interface interface, std::uint16_t port) const;

    /// The interface with that address becomes the operational one.
    void setOperationalAddress(std::uint32_t ip);
    /// The interface whose subnet alone holds the address. For a group and any other address the
    /// operational one while it is healthy.
    Interface interfaceFor(std::uint32_t ip) const;
    /// By which interface a publication to a group leaves as well: the other one, while a device is
    /// heard there that is missed on this one.
    std::optional<Interface> detourFor(std::uint32_t ip) const;

    /// The client gets the first message of each datagram that others send there, at the layer's
    /// usual port or at `port`. Null when a socket cannot be had.
    std::unique_ptr<EPEndpoint> Bind2AutoEp(AutoEp which, Client& client, std::uint16_t port = 0);
    /// The same for what is sent to a group over one interface.
    std::unique_ptr<RcvEp> JoinAutoEp(Peer group, Interface interface, Client& client);
    /// The sender of annunciations and publications.
    EPEndpoint& sender() { return *_sender; }

private:
    std::array<HostInterface, 2> _interfaces{};
    std::uint32_t _group = 0;
    Interface _operational = ITF_A;
    const CLre* _lre = nullptr;
    std::unique_ptr<EPEndpoint> _sender;
};

extern EPAgent* _theEPAgent;

} // namespace hse
