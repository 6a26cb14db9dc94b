// The masters' connections. One thread accepts them and another serves all of them; neither waits
// for a single master.
#pragma once

#include "Engine.h"
#include <Platform/Socket.h>

#include <array>
#include <chrono>
#include <optional>

namespace modbus {

class TcpServer {
public:
    /// One more takes the place of another.
    static constexpr std::size_t MOST_CONNECTIONS = 128;

    explicit TcpServer(std::uint8_t slaveAddress) : _slaveAddress(slaveAddress) {}

    /// Listens where it does not yet, and waits a while for a master. True when one has connected.
    bool acceptNext();
    /// Waits for the next thing to do for a connection, and does it.
    void serveNext();
    /// Frees the port and ends every connection, for good. Wakes both threads.
    void close();

private:
    using Time = std::chrono::nanoseconds;

    struct SocketMod : Socket {
        std::array<std::uint8_t, 4> host{}; ///< the master's address
        Buffer received;
        std::size_t size = 0;
        std::size_t padding = 0; ///< what the last request's header counted beyond its end
        Time lastRequest{};
        std::optional<Time> answerDue; ///< of its first request; it is not listened to meanwhile

        void drop(std::size_t count);
        void skipPadding();
        /// Answers the first request if it is whole. Closes a connection where its length cannot be
        /// one.
        std::span<const std::uint8_t> findRequestOrClose();
    };

    void listen(std::uint32_t interface);
    SocketMod& placeForNext();
    bool admit(Socket& listener);

    void receive(SocketMod& connection);
    void takeRequests(SocketMod& connection);
    void Response(SocketMod& connection, std::span<const std::uint8_t> request);
    void attendToTimes();

    const std::uint8_t _slaveAddress;
    bool _closed = false;
    std::array<Socket, 2> _listeners;
    std::array<SocketMod, MOST_CONNECTIONS> _connections; ///< one that is not open is free
    const SocketMod* _served = nullptr;                   ///< its write may wait for the partner
    SocketSet _listening, _receiving;
    Time _nextAttention{};
};

} // namespace modbus
