// The sockets lie in a table that stays, because the receive thread learns of one before it has the
// stack's lock. If the socket was closed or has found another user meanwhile, that costs a receive
// that finds nothing.

#include "transport/Sockets.h"

#include <CommLib/Lock.h>
#include <CommLib/Trace.h>
#include <bsp/IpAddress.h>
#include <bsp/Kernel.h>

#include <algorithm>

namespace hse {
namespace {

/// Two for each configured session, and those of the automatic endpoints and connections.
constexpr std::size_t SOCKETS = 160;
/// With more messages under way the queues have their turn first. A burst then waits in the
/// sockets, which have room for it.
constexpr std::size_t BACKLOG = 8;

struct Receiver {
    SocketSet set;
    std::array<HseSocket, SOCKETS> sockets;

    Receiver() {
        HseCreateTask(run, reinterpret_cast<std::uintptr_t>(this), "EpRcv", STACK_PRIORITY);
    }

    static void run(std::uintptr_t self) {
        for (;;) {
            if (msgPool.InUse() > BACKLOG)
                kernel::relinquish();
            auto* ready = reinterpret_cast<Receiver*>(self)->set.await(WAIT_FOREVER);
            const StackLock lock;
            if (auto* socket = static_cast<HseSocket*>(ready); socket && socket->user)
                socket->user->readable(*socket);
        }
    }
};

Receiver& receiver() {
    static Receiver& theOne = *new Receiver;
    return theOne;
}

} // namespace

SocketHandle HseCreateSocket(Interface interface, SocketUser& user,
                             const std::function<bool(Socket&)>& open) {
    auto& sockets = receiver().sockets;
    const auto free = std::ranges::find(sockets, nullptr, &HseSocket::user);
    if (free == sockets.end()) {
        HSE_FAILURE(MODULE_TRANSPORT, "HseCreateSocket: no socket is left.");
        return nullptr;
    }
    free->interface = interface;
    free->user = &user;
    SocketHandle socket(&*free);
    if (!open(*socket) || !socket->setBlocking(false) || !receiver().set.add(*socket))
        return nullptr;
    return socket;
}

void HseCloseSocket::operator()(HseSocket* socket) const {
    socket->close();
    socket->user = nullptr;
}

Bytes HseRecvFrom(HseSocket& socket, std::span<std::uint8_t> buffer, Peer& sender) {
    SocketAddress from{};
    const int received = socket.recvfrom(buffer.data(), buffer.size(), from);
    sender = {bsp::numberOf(from.ip), from.port};
    if (sender.ip == 0 || sender.port == 0)
        return {};
    return received == Socket::CUT ? buffer : buffer.first(std::max(received, 0));
}

void HseSendTo(HseSocket& socket, Bytes datagram, Peer to) {
    socket.sendto(datagram.data(), datagram.size(), socketAddressOf(to));
}

SocketAddress socketAddressOf(Peer peer) {
    SocketAddress address{{}, peer.port};
    std::ranges::copy(bytesOf(be32(peer.ip)), address.ip);
    return address;
}

} // namespace hse
