// Where messages enter and leave the stack.
//
// An endpoint is a claim on some of what the sockets receive. Each message of a datagram goes to
// the client's ConveyDownward on its own, in the receive thread and under the stack's lock. An
// endpoint may be destroyed at any time under that lock, also by the call that it is making.
// Sending never waits.
#pragma once

#include <CommLib/Client.h>

namespace hse {

class EPEndpoint {
public:
    EPEndpoint() = default;
    EPEndpoint(const EPEndpoint&) = delete;
    EPEndpoint& operator=(const EPEndpoint&) = delete;
    virtual ~EPEndpoint() = default;

    /// Sends the message to its peer, by the interface on which its request came.
    void Send(Message message);
    /// Sends whole messages as one datagram; with ITF_NONE by the interface that serves the peer.
    virtual void Transmit(Bytes datagram, Peer to, Interface by = ITF_NONE) = 0;
};

/// The endpoint of a server session. It sends to its host, whatever peer a message names.
class CliSerEp : public EPEndpoint {
public:
    virtual Peer GetRemoteEp() const = 0;
    /// From now on that client gets the messages, and hears of the end of a connection.
    virtual void ConnectToAnotherClient(Client& client) = 0;
};

/// While it exists, a session receives at a group, or at the module's own addresses, and a port.
class RcvEp {
public:
    virtual ~RcvEp() = default;
};

/// What the host sends to the FMS port goes to the client while the endpoint exists, and to the FDA
/// agent otherwise. Null unless the SMK is Operational and fewer than five such endpoints exist.
std::unique_ptr<CliSerEp> CreateCliSerEp(Peer host, Interface interface, Client& client);
/// Null when the socket cannot be had.
std::unique_ptr<RcvEp> CreateRcvEp(Peer address, Client& client);
/// The sender that all publishers and report sources share.
EPEndpoint& CreateSndEp();

} // namespace hse
