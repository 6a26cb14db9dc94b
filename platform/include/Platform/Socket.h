// A thin class over one IPv4 socket. Calls that wait for the network give the processor away.
//
// Services get their sockets through Service.h. Callers have the processor.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

struct SocketAddress {
    std::uint8_t ip[4];
    std::uint16_t port;
};

class SocketSet;

class Socket {
public:
    enum Type { Stream = 1, Datagram = 2 };

    /// What a receive answers for a datagram that is longer than the buffer, which holds its
    /// beginning then. The sender is known, and the socket goes on.
    static constexpr int CUT = -2;

    // Where a call answers false or a negative number, `errno` tells why.

    Socket() = default;
    virtual ~Socket();
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;

    /// Opens a socket and binds it to the port at `address` (null: every address).
    bool create(std::uint16_t port, Type type, const std::uint8_t* address = nullptr);
    /// A datagram socket for broadcasts and multicast: every program that binds the port so gets
    /// each of them.
    bool createShared(std::uint16_t port, const std::uint8_t* address);
    /// Opens a datagram socket that hears what is sent to the group's port over the interface with
    /// that address, and nothing else. It is shared, and not for sending.
    bool createInGroup(std::uint16_t port, const std::uint8_t* group,
                       const std::uint8_t* interfaceAddress);
    bool connect(const SocketAddress& peer, std::int32_t timeoutMs = -1);
    bool listen(int backlog);
    /// Stores the new connection in `connection`; false when none is pending on a non-blocking
    /// socket, and on error.
    bool accept(Socket& connection, SocketAddress& peer);

    /// Bytes received; 0 when nothing is waiting on a non-blocking socket; negative on error and
    /// when the peer has closed.
    int recv(void* buffer, std::size_t size);
    int recvfrom(void* buffer, std::size_t size, SocketAddress& sender);
    int send(const void* data, std::size_t length); ///< errors are counted for "sockstat"
    /// Sends until every byte is out, or until it has found the way to a slow peer full three
    /// times.
    bool sendall(const void* data, std::size_t length);
    bool sendto(const void* data, std::size_t length, const SocketAddress& to);

    bool setBlocking(bool blocking); ///< new sockets and new connections block
    /// A blocking receive answers 0 after that time without data; 0 waits without limit.
    void setReceiveTimeout(std::uint32_t ms);
    void setBroadcast(bool allowed);
    /// Through an interface whose address the machine has lost, it joins when that is back.
    bool joinMulticast(const std::uint8_t* group, const std::uint8_t* interfaceAddress);
    /// Ends the connection and frees the port; a thread that waits in it returns with an error.
    void close();

    bool isopen() const { return _connection != nullptr; }
    bool isconnected() const;
    int geterror() const;   ///< the pending error, errno value
    int descriptor() const; ///< -1 when not open
    /// The socket's own address.
    SocketAddress local() const;

private:
    friend class SocketSet;
    struct Connection;
    bool bind(std::uint16_t port, Type type, const std::uint8_t* address, bool reuses);
    template <typename Call>
    int attempt(short event, Call call);

    std::shared_ptr<Connection> _connection;
    SocketSet* _set = nullptr;
};

/// Sockets that one thread waits for. Any thread may add, remove and close them meanwhile; a wait
/// costs the same for any number of them.
class SocketSet {
public:
    SocketSet();
    ~SocketSet();
    SocketSet(const SocketSet&) = delete;
    SocketSet& operator=(const SocketSet&) = delete;

    /// Takes an open socket in, out of another set too, until it is removed or closed. Make it
    /// non-blocking: another thread may be the first to receive.
    bool add(Socket& socket);
    void remove(Socket& socket);

    /// Waits for at most `ms`, -1 without limit, and answers a socket that has something to receive
    /// or to accept, or whose peer has closed; several take turns. Null at the time-out, and early
    /// for `wake` and when a socket of the set is closed.
    Socket* await(std::int32_t ms);
    /// Ends the present wait, or else the next one that finds nothing.
    void wake();

private:
    Socket* nextReady();

    int _descriptor;
    bool _woken = false;
    std::vector<Socket*> _sockets;
    std::vector<Socket*> _ready; ///< those whose turn is to come, the next one last
};

/// Waits until one of the sockets has something to receive, has ended or is closed, for at most
/// `ms`. Answers whether one has.
bool awaitSockets(std::span<const Socket* const> sockets, std::int32_t ms);

/// Joins the groups whose interface has its address back. Called once a second with the links.
void joinAwaitedGroups();

/// How many sends have failed since the start, as the console's "sockstat" shows.
std::uint32_t socketSendErrors();
