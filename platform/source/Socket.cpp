// Every descriptor is non-blocking for the host. A call that may wait tries first, so what is
// already there costs no switch, and then awaits the descriptor outside the processor.
//
// A call keeps the connection it works on: a socket that is closed meanwhile, or even destroyed,
// wakes it, and the call finds the connection without its descriptor.

#include <Platform/Socket.h>

#include "InterfaceSetting.h"
#include <Platform/FloodProtection.h>
#include <Platform/HostInterface.h>
#include <bsp/Descriptor.h>
#include <bsp/Kernel.h>
#include <bsp/Processor.h>

#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <functional>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <optional>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

struct Socket::Connection {
    int descriptor; ///< -1 once it is closed
    int type;
    bool blocking = true;
    std::int32_t receiveTimeout = -1;
    std::optional<std::uint32_t> interface; ///< through which its datagrams go
    std::vector<ip_mreq> groups;            ///< that it has joined

    Connection(int openDescriptor, int socketType) : descriptor(openDescriptor), type(socketType) {
        // Peers wait for answers: what is sent leaves at once, however little it is.
        int atOnce = 1;
        if (type == Stream)
            setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &atOnce, sizeof atOnce);
    }
    bool closed() const { return descriptor < 0; }
    bool unplugged() const { return interface && isUnplugged(*interface); }
};

namespace {

constexpr int OPEN_FLAGS = SOCK_NONBLOCK | SOCK_CLOEXEC;
constexpr std::uint32_t PARTIAL_SEND_PAUSE_MS = 100;
constexpr std::uint32_t FULL_BUFFER_PAUSE_MS = 500;
constexpr int FULL_BUFFER_RETRIES = 2;

std::uint32_t sendErrors = 0;

sockaddr_in hostAddress(const SocketAddress& address) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = htons(address.port);
    std::memcpy(&result.sin_addr, address.ip, sizeof address.ip);
    return result;
}

SocketAddress moduleAddress(const sockaddr_in& address) {
    SocketAddress result{{}, ntohs(address.sin_port)};
    std::memcpy(result.ip, &address.sin_addr, sizeof result.ip);
    return result;
}

const sockaddr* generic(const sockaddr_in& address) {
    return reinterpret_cast<const sockaddr*>(&address);
}
sockaddr* generic(sockaddr_in& address) {
    return reinterpret_cast<sockaddr*>(&address);
}

std::optional<std::uint32_t> interfaceWith(const std::uint8_t* address) {
    for (const std::uint32_t interface : {0, 1})
        if (std::memcmp(interfaceSetting(interface).value().data(), address, 4) == 0)
            return interface;
    return std::nullopt;
}

int failed(int error) {
    errno = error;
    return -1;
}

template <typename T>
bool setOption(int descriptor, int level, int option, const T& value) {
    return setsockopt(descriptor, level, option, &value, sizeof value) == 0;
}

ip_mreq membershipOf(const std::uint8_t* group, const std::uint8_t* interfaceAddress) {
    ip_mreq membership;
    std::memcpy(&membership.imr_multiaddr, group, 4);
    std::memcpy(&membership.imr_interface, interfaceAddress, 4);
    return membership;
}

/// Each sees to the groups of one socket, and answers whether that is closed.
std::vector<std::function<bool()>> members;

/// Joins again where the machine has lost the interface since, which takes the membership along.
void renewMembership(int descriptor, const ip_mreq& group) {
    const auto change = [&](int option) {
        return setOption(descriptor, IPPROTO_IP, option, group);
    };
    if (!change(IP_ADD_MEMBERSHIP))
        return;
    // The entry for the lost interface stays with the socket, which has room for few.
    while (change(IP_DROP_MEMBERSHIP)) {
    }
    change(IP_ADD_MEMBERSHIP);
}

/// Closes a socket that could not be made ready, and keeps the reason.
bool giveUp(Socket& socket) {
    const int error = errno;
    socket.close();
    errno = error;
    return false;
}

} // namespace

/// Makes the call until it does not have to wait any more. Fails with EAGAIN on a non-blocking
/// socket and at the time-out, with EBADF when the socket is or gets closed.
template <typename Call>
int Socket::attempt(short event, Call call) {
    const std::shared_ptr<Connection> connection = _connection;
    processor::poll();
    if (!connection)
        return failed(EBADF);
    const bool awaitsInput = event == POLLIN && connection->blocking;
    if (awaitsInput)
        throttleReception();
    for (;;) {
        if (connection->closed())
            return failed(EBADF);
        const auto result = static_cast<int>(call(connection->descriptor));
        if (result >= 0 && event == POLLIN && connection->unplugged())
            continue;
        if (result >= 0 || (errno != EAGAIN && errno != EINTR))
            return result;
        if (errno == EINTR)
            continue;
        if (awaitsInput)
            receptionRests();
        const std::int32_t timeout = event == POLLIN ? connection->receiveTimeout : -1;
        if (!connection->blocking ||
            !processor::awaitDescriptor(connection->descriptor, event, timeout))
            return failed(EAGAIN);
    }
}

Socket::~Socket() {
    close();
}

bool Socket::create(std::uint16_t port, Type type, const std::uint8_t* address) {
    // A listener that comes back after a restart finds connections of its predecessor still fading.
    return bind(port, type, address, type == Stream);
}

bool Socket::createShared(std::uint16_t port, const std::uint8_t* address) {
    return bind(port, Datagram, address, true);
}

bool Socket::bind(std::uint16_t port, Type type, const std::uint8_t* address, bool reuses) {
    close();
    const int descriptor =
        socket(AF_INET, (type == Stream ? SOCK_STREAM : SOCK_DGRAM) | OPEN_FLAGS, 0);
    if (descriptor < 0)
        return false;
    _connection = std::make_shared<Connection>(descriptor, type);
    SocketAddress own{{}, port};
    if (address)
        std::memcpy(own.ip, address, sizeof own.ip);
    // The address may be gone, as it may go while the socket is open: it works when that comes
    // back.
    setOption(descriptor, IPPROTO_IP, IP_FREEBIND, 1);
    if (reuses)
        setOption(descriptor, SOL_SOCKET, SO_REUSEADDR, 1);
    // Otherwise it would hear every group that anybody on the machine has joined, on any cable.
    if (type == Datagram) {
        setOption(descriptor, IPPROTO_IP, IP_MULTICAST_ALL, 0);
        _connection->interface = interfaceWith(own.ip);
    }
    return ::bind(descriptor, generic(hostAddress(own)), sizeof(sockaddr_in)) == 0 || giveUp(*this);
}

bool Socket::createInGroup(std::uint16_t port, const std::uint8_t* group,
                           const std::uint8_t* interfaceAddress) {
    if (!createShared(port, group) || !joinMulticast(group, interfaceAddress))
        return giveUp(*this);
    _connection->interface = interfaceWith(interfaceAddress);
    return true;
}

bool Socket::connect(const SocketAddress& peer, std::int32_t timeoutMs) {
    const auto connection = _connection;
    if (connection &&
        ::connect(connection->descriptor, generic(hostAddress(peer)), sizeof(sockaddr_in)) == 0)
        return true;
    if (connection && (errno != EINPROGRESS || !connection->blocking))
        return false;
    if (!connection || connection->closed())
        errno = EBADF;
    else if (!processor::awaitDescriptor(connection->descriptor, POLLOUT, timeoutMs))
        errno = ETIMEDOUT;
    else
        errno = connection->closed() ? EBADF : geterror();
    return errno == 0;
}

bool Socket::listen(int backlog) {
    return ::listen(descriptor(), backlog) == 0;
}

bool Socket::accept(Socket& connection, SocketAddress& peer) {
    sockaddr_in address{};
    const int accepted = attempt(POLLIN, [&](int descriptor) {
        socklen_t size = sizeof address;
        return accept4(descriptor, generic(address), &size, OPEN_FLAGS);
    });
    if (accepted < 0)
        return false;
    peer = moduleAddress(address);
    connection.close();
    connection._connection = std::make_shared<Connection>(accepted, Stream);
    return true;
}

int Socket::recv(void* buffer, std::size_t size) {
    SocketAddress sender;
    return recvfrom(buffer, size, sender);
}

int Socket::recvfrom(void* buffer, std::size_t size, SocketAddress& sender) {
    const bool stream = _connection && _connection->type == Stream;
    sockaddr_in address{};
    const int received = attempt(POLLIN, [&](int descriptor) {
        socklen_t length = sizeof address;
        return ::recvfrom(descriptor, buffer, size, stream ? 0 : MSG_TRUNC, generic(address),
                          &length);
    });
    if (received == 0 && stream && size > 0)
        return failed(ENOTCONN);
    if (received < 0)
        return errno == EAGAIN ? 0 : received;
    sender = moduleAddress(address);
    if (static_cast<std::size_t>(received) <= size)
        return received;
    errno = EMSGSIZE;
    return CUT;
}

int Socket::send(const void* data, std::size_t length) {
    const int sent = attempt(
        POLLOUT, [&](int descriptor) { return ::send(descriptor, data, length, MSG_NOSIGNAL); });
    sendErrors += sent < 0;
    return sent;
}

bool Socket::sendto(const void* data, std::size_t length, const SocketAddress& to) {
    if (_connection && _connection->unplugged())
        return true;
    sockaddr_in address = hostAddress(to);
    const int sent = attempt(POLLOUT, [&](int descriptor) {
        return ::sendto(descriptor, data, length, MSG_NOSIGNAL, generic(address), sizeof address);
    });
    sendErrors += sent < 0;
    return sent >= 0;
}

bool Socket::sendall(const void* data, std::size_t length) {
    const auto connection = _connection;
    auto next = static_cast<const std::uint8_t*>(data);
    std::size_t left = length;
    int retries = 0;
    while (left > 0) {
        ssize_t sent = -1;
        errno = EBADF;
        if (connection && !connection->closed())
            sent = ::send(connection->descriptor, next, left, MSG_NOSIGNAL);
        if (sent >= 0) {
            next += sent;
            left -= static_cast<std::size_t>(sent);
            if (left > 0)
                kernel::sleep(PARTIAL_SEND_PAUSE_MS);
        } else if (errno == EAGAIN && retries < FULL_BUFFER_RETRIES) {
            ++retries;
            kernel::sleep(FULL_BUFFER_PAUSE_MS);
        } else if (errno != EINTR) {
            ++sendErrors;
            return false;
        }
    }
    return true;
}

bool Socket::setBlocking(bool blocking) {
    if (_connection)
        _connection->blocking = blocking;
    return isopen();
}

void Socket::setReceiveTimeout(std::uint32_t ms) {
    if (_connection)
        _connection->receiveTimeout = ms == 0 ? -1 : static_cast<std::int32_t>(ms);
}

void Socket::setBroadcast(bool allowed) {
    setOption(descriptor(), SOL_SOCKET, SO_BROADCAST, int{allowed});
}

bool Socket::joinMulticast(const std::uint8_t* group, const std::uint8_t* interfaceAddress) {
    const ip_mreq membership = membershipOf(group, interfaceAddress);
    if (!setOption(descriptor(), IPPROTO_IP, IP_ADD_MEMBERSHIP, membership) &&
        (errno != ENODEV || !interfaceWith(interfaceAddress)))
        return false;
    if (_connection->groups.empty())
        members.push_back([member = std::weak_ptr(_connection)] {
            const auto connection = member.lock();
            if (!connection || connection->closed())
                return true;
            for (const ip_mreq& joined : connection->groups)
                renewMembership(connection->descriptor, joined);
            return false;
        });
    _connection->groups.push_back(membership);
    return true;
}

void Socket::close() {
    if (!_connection)
        return;
    if (SocketSet* const set = _set) {
        set->remove(*this);
        set->wake();
    }
    const int open = std::exchange(_connection->descriptor, -1);
    _connection.reset();
    processor::wakeWaiters(open);
    shutdown(open, SHUT_RDWR); // the peer sees an end, also when it has sent more
    ::close(open);
}

bool Socket::isconnected() const {
    sockaddr_in peer;
    socklen_t size = sizeof peer;
    return getpeername(descriptor(), generic(peer), &size) == 0;
}

int Socket::geterror() const {
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(descriptor(), SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

int Socket::descriptor() const {
    return _connection ? _connection->descriptor : -1;
}

SocketAddress Socket::local() const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(descriptor(), generic(address), &size);
    return moduleAddress(address);
}

bool awaitSockets(std::span<const Socket* const> sockets, std::int32_t ms) {
    thread_local std::vector<int> descriptors;
    descriptors.clear();
    for (const Socket* socket : sockets)
        descriptors.push_back(socket->descriptor());
    return processor::awaitDescriptors(descriptors, POLLIN, ms);
}

void joinAwaitedGroups() {
    std::erase_if(members, [](const auto& isClosed) { return isClosed(); });
}

std::uint32_t socketSendErrors() {
    return sendErrors;
}

// --- SocketSet: a descriptor itself, readable while one of its sockets is ------------------------

SocketSet::SocketSet() : _descriptor(epoll_create1(EPOLL_CLOEXEC)) {}

SocketSet::~SocketSet() {
    for (Socket* socket : _sockets)
        socket->_set = nullptr;
    ::close(_descriptor);
}

bool SocketSet::add(Socket& socket) {
    if (socket._set)
        socket._set->remove(socket);
    epoll_event event{.events = EPOLLIN, .data = {.ptr = &socket}};
    if (epoll_ctl(_descriptor, EPOLL_CTL_ADD, socket.descriptor(), &event) != 0)
        return false;
    socket._set = this;
    _sockets.push_back(&socket);
    _ready.reserve(_sockets.capacity());
    return true;
}

void SocketSet::remove(Socket& socket) {
    if (std::erase(_sockets, &socket) == 0)
        return;
    std::erase(_ready, &socket);
    epoll_ctl(_descriptor, EPOLL_CTL_DEL, socket.descriptor(), nullptr);
    socket._set = nullptr;
}

/// The host is asked once for a whole round of turns.
Socket* SocketSet::nextReady() {
    constexpr int LONGEST_ROUND = 64;
    if (_ready.empty()) {
        epoll_event events[LONGEST_ROUND];
        for (int left = epoll_wait(_descriptor, events, LONGEST_ROUND, 0); left > 0; --left)
            _ready.push_back(static_cast<Socket*>(events[left - 1].data.ptr));
    }
    if (_ready.empty())
        return nullptr;
    Socket* const next = _ready.back();
    _ready.pop_back();
    return next;
}

Socket* SocketSet::await(std::int32_t ms) {
    processor::poll();
    if (ms != 0)
        throttleReception();
    if (Socket* ready = nextReady())
        return ready;
    receptionRests();
    if (ms != 0 && !_woken)
        processor::awaitDescriptor(_descriptor, POLLIN, ms);
    return std::exchange(_woken, false) ? nullptr : nextReady();
}

void SocketSet::wake() {
    _woken = true;
    processor::wakeWaiters(_descriptor);
}
