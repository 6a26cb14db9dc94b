// A request is as long as its function says, however the bytes come. TIME_TO_RESTART delays each
// answer by a deadline of its connection, while the others go on.
//
// The server may be closed during any kernel call. Its sockets then fail, and nothing opens them.

#include "tcp/TcpServer.h"

#include "CommPort.h"
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <Platform/Service.h>
#include <Redund/ModbusControls.h>
#include <bsp/Clock.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace modbus {
namespace {

using namespace std::chrono;

Service service({.name = "Modbus TCP",
                 .type = Socket::Stream,
                 .port = 1502,
                 .setting = "modbus-port",
                 .awaits = "an MBCF block"});

constexpr std::int32_t RETRY_MS = Service::RETRY_MS; ///< also after a failure to accept
constexpr milliseconds LEAST_IDLE_LIMIT = 15s;
constexpr milliseconds ATTENTION_PERIOD = 1s; ///< in which new connections and limits are noticed

constexpr std::size_t LEAST_REQUEST = sizeof(TcpHeader) + LEAST_LENGTH;

/// Whether a request for a served function may begin there.
bool beginsRequest(std::span<const std::uint8_t> bytes) {
    ByteReader in(bytes);
    const bool usual = in.take<TcpHeader>().protocol == 0;
    return bytes.size() >= LEAST_REQUEST && usual && in.rest()[0] != 0 &&
           requestLength(in.rest()) > 0;
}

} // namespace

void TcpServer::close() {
    _closed = true;
    for (Socket& socket : _listeners)
        socket.close();
    for (Socket& socket : _connections)
        socket.close();
    _listening.wake();
    _receiving.wake();
}

// --- accepting -----------------------------------------------------------------------------------

bool TcpServer::acceptNext() {
    for (std::uint32_t interface = 0; interface < _listeners.size(); ++interface)
        if (!_listeners[interface].isopen() && !_closed)
            listen(interface);
    Socket* const listener = _listening.await(RETRY_MS);
    return listener && admit(*listener);
}

void TcpServer::listen(std::uint32_t interface) {
    Socket& listener = _listeners[interface];
    // After an apply all masters come back at once.
    if (service.listen(listener, interface) && listener.listen(MOST_CONNECTIONS) &&
        _listening.add(listener))
        return;
    listener.close();
}

/// A free place, or one of the host that has the most: there, that of the connection whose last
/// request is the oldest. So a master that leaves its connections open harms neither those who go
/// on asking nor one on another host that seldom asks.
TcpServer::SocketMod& TcpServer::placeForNext() {
    const auto free = std::ranges::find_if_not(_connections, &Socket::isopen);
    if (free != _connections.end())
        return *free;
    const auto worth = [this](const SocketMod& connection) {
        const Time lastUse = &connection == _served
                                 ? Time::max()
                                 : connection.answerDue.value_or(connection.lastRequest);
        return std::pair{-std::ranges::count(_connections, connection.host, &SocketMod::host),
                         lastUse};
    };
    return *std::ranges::min_element(_connections, {}, worth);
}

bool TcpServer::admit(Socket& listener) {
    SocketMod& place = placeForNext();
    SocketAddress peer;
    if (!listener.accept(place, peer)) {
        if (errno != EAGAIN && errno != ECONNABORTED && !_closed)
            RTOS_Sleep(RETRY_MS);
        return false;
    }
    place.host = std::to_array(peer.ip);
    place.size = place.padding = 0;
    place.lastRequest = bsp::now();
    place.answerDue.reset();
    place.setBlocking(false);
    if (!_receiving.add(place))
        place.close();
    return place.isopen();
}

// --- serving -------------------------------------------------------------------------------------

void TcpServer::serveNext() {
    const milliseconds left = ceil<milliseconds>(_nextAttention - bsp::now());
    if (left <= 0ms)
        attendToTimes();
    else if (Socket* const ready = _receiving.await(static_cast<std::int32_t>(left.count())))
        receive(static_cast<SocketMod&>(*ready));
}

void TcpServer::receive(SocketMod& connection) {
    const auto room = std::span(connection.received).subspan(connection.size);
    const int count = connection.recv(room.data(), room.size());
    if (count < 0)
        return connection.close();
    connection.size += static_cast<std::size_t>(count);
    takeRequests(connection);
}

void TcpServer::SocketMod::drop(std::size_t count) {
    size -= count;
    std::memmove(received.data(), received.data() + count, size);
}

/// Some masters put more into a request than its function has, a CRC for one, and count it.
void TcpServer::SocketMod::skipPadding() {
    const std::span<const std::uint8_t> all(received.data(), size);
    if (padding == 0 || size < padding || size < LEAST_REQUEST || beginsRequest(all))
        return;
    if (size == padding || beginsRequest(all.subspan(padding)))
        drop(std::exchange(padding, 0));
}

std::span<const std::uint8_t> TcpServer::SocketMod::findRequestOrClose() {
    skipPadding();
    ByteReader in({received.data(), size});
    const std::size_t told = in.take<TcpHeader>().length;
    const std::span rest = in.rest();
    const std::size_t length = requestLength(rest, told);
    if (length < LEAST_LENGTH || length > MOST_LENGTH)
        close();
    if (!isopen() || rest.size() < length)
        return {};
    return {received.data(), sizeof(TcpHeader) + length};
}

/// Serves the whole requests that a connection has sent, or lets the first one wait.
void TcpServer::takeRequests(SocketMod& connection) {
    for (std::span<const std::uint8_t> request;
         !(request = connection.findRequestOrClose()).empty();) {
        if (const milliseconds delay{presentSettings().timeToRestart.get()}; delay > 0ms) {
            connection.answerDue = bsp::now() + delay;
            _nextAttention = std::min(_nextAttention, *connection.answerDue);
            return _receiving.remove(connection);
        }
        Response(connection, request);
    }
}

/// A master that does not take its answer is given up.
void TcpServer::Response(SocketMod& connection, std::span<const std::uint8_t> request) {
    connection.lastRequest = bsp::now();
    modbusControls().RedCheckSlaveTCPCommunication();
    Buffer answer;
    _served = &connection;
    const std::size_t size = respond(Form::Tcp, _slaveAddress, request, answer);
    _served = nullptr;
    const std::size_t told = sizeof(TcpHeader) + ByteReader(request).take<TcpHeader>().length;
    connection.padding = std::max(told, request.size()) - request.size();
    connection.drop(request.size());
    if (size > 0 && connection.send(answer.data(), size) != static_cast<int>(size))
        connection.close();
}

/// Attends to the connection whose time comes first: it gives the answer that is due, or closes one
/// that has been idle for too long. So an order that has waited comes after no newer one; that of a
/// master that has gone since would.
void TcpServer::attendToTimes() {
    const milliseconds timeout{presentSettings().timeout.get()};
    const auto timeOf = [limit = std::max(timeout, LEAST_IDLE_LIMIT) + 1ms](const SocketMod& one) {
        return one.isopen() ? one.answerDue.value_or(one.lastRequest + limit) : Time::max();
    };
    SocketMod& next = *std::ranges::min_element(_connections, {}, timeOf);
    const Time now = bsp::now(), due = timeOf(next);
    if (now < due) {
        _nextAttention = std::min(now + ATTENTION_PERIOD, due);
    } else if (next.answerDue && next.isconnected() && _receiving.add(next)) {
        next.answerDue.reset();
        Response(next, next.findRequestOrClose());
        takeRequests(next);
    } else {
        next.close();
    }
}

} // namespace modbus
