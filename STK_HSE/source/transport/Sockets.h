// The stack's socket calls. No socket blocks, and one thread waits for all of them.
#pragma once

#include <CommLib/Message.h>
#include <Platform/Socket.h>

#include <functional>

namespace hse {

struct HseSocket;

class SocketUser {
public:
    /// The socket may have something. Runs in the receive thread, under the stack's lock; takes one
    /// datagram.
    virtual void readable(HseSocket& socket) = 0;

protected:
    ~SocketUser() = default;
};

struct HseSocket : Socket {
    Interface interface = ITF_NONE;
    SocketUser* user = nullptr; ///< null while the socket is free
};

struct HseCloseSocket {
    void operator()(HseSocket* socket) const;
};
using SocketHandle = std::unique_ptr<HseSocket, HseCloseSocket>;

/// A socket as `open` makes it; null when that fails or none is left.
SocketHandle HseCreateSocket(Interface interface, SocketUser& user,
                             const std::function<bool(Socket&)>& open);

/// The next datagram, cut to the buffer; empty when there is none that can be answered.
Bytes HseRecvFrom(HseSocket& socket, std::span<std::uint8_t> buffer, Peer& sender);
void HseSendTo(HseSocket& socket, Bytes datagram, Peer to);

SocketAddress socketAddressOf(Peer peer);

} // namespace hse
