// The FMS port for hosts that come by TCP.
#pragma once

#include "transport/Sockets.h"

namespace hse {

/// Offers each new connection to the client's AttachTcpEndpointToSession.
class TcpListener final : SocketUser {
public:
    explicit TcpListener(Client& client) : _client(client) {}

    bool open();

private:
    void readable(HseSocket& socket) override;

    Client& _client;
    std::array<SocketHandle, 2> _sockets;
};

} // namespace hse
