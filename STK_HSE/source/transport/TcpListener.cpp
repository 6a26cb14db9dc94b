// On a connection the messages follow one another, each as long as its header says. A length that
// cannot be leaves no way to find the next message, and a host that does not read would hold up the
// stack: both end the connection.

#include "transport/TcpListener.h"

#include "transport/UdpPort.h"
#include <Ethernet/Endpoints.h>
#include <Platform/Service.h>
#include <bsp/IpAddress.h>

#include <sys/socket.h>
#include <utility>

namespace hse {
namespace {

Service tcpService(
    {.name = "HSE connections", .type = Socket::Stream, .port = FMS_PORT, .optional = true});

class TcpCliSerEp final : public CliSerEp, SocketUser {
public:
    explicit TcpCliSerEp(Client& client) : _client(&client) {}

    bool accept(HseSocket& listener) {
        SocketAddress host{};
        _socket = HseCreateSocket(listener.interface, *this, [&](Socket& connection) {
            return listener.accept(connection, host);
        });
        _host = {bsp::numberOf(host.ip), host.port};
        return _socket != nullptr;
    }

    void Transmit(Bytes bytes, Peer, Interface) override {
        // The receive thread finds the end and tells the client.
        if (_socket && _socket->send(bytes.data(), bytes.size()) != std::ssize(bytes))
            shutdown(_socket->descriptor(), SHUT_RDWR);
    }
    Peer GetRemoteEp() const override { return _host; }
    void ConnectToAnotherClient(Client& client) override { _client = &client; }

private:
    /// How many bytes the message that is being received has, as far as that is known.
    std::size_t expected() const {
        const auto header = ByteReader({_buffer.data(), _filled}).take<SMsgHeader>();
        return _filled < sizeof header ? sizeof header : header.length.get();
    }

    void readable(HseSocket& socket) override {
        const int count = socket.recv(_buffer.data() + _filled, expected() - _filled);
        _filled += static_cast<std::size_t>(std::max(count, 0));
        if (count < 0 || expected() < sizeof(SMsgHeader) || expected() > _buffer.size()) {
            _socket.reset();
            return _client->ErrorToArpm();
        }
        if (_filled == expected())
            deliver({_buffer.data(), std::exchange(_filled, 0)});
    }

    void deliver(Bytes bytes) {
        CMessage received;
        ByteReader in(bytes);
        received.assign(takePdu(in), faultOf(bytes));
        received.peer = _host;
        received.interface = _socket->interface;
        conveyCopy(received, *_client);
    }

    Client* _client;
    SocketHandle _socket;
    Peer _host;
    std::array<std::uint8_t, MAX_MESSAGE_LENGTH> _buffer;
    std::size_t _filled = 0;
};

} // namespace

bool TcpListener::open() {
    return std::ranges::all_of(INTERFACES, [this](Interface interface) {
        _sockets[interface] = HseCreateSocket(
            interface, *this, [=](Socket& socket) { return tcpService.listen(socket, interface); });
        return _sockets[interface] != nullptr;
    });
}

void TcpListener::readable(HseSocket& socket) {
    auto accepted = std::make_unique<TcpCliSerEp>(_client);
    if (!accepted->accept(socket))
        return;
    std::unique_ptr<CliSerEp> connection = std::move(accepted);
    _client.AttachTcpEndpointToSession(connection);
}

} // namespace hse
