#include "monitor/FtpClient.h"

#include <Platform/HostInterface.h>
#include <Platform/Rtos.h>

namespace web {

FtpClient::FtpClient(std::uint32_t ms) : _deadline(RTOS_GetTicks() + ms) {}

FtpClient::~FtpClient() {
    constexpr std::string_view QUIT = "QUIT\r\n";
    if (_connected)
        _socket.send(QUIT.data(), QUIT.size());
}

bool FtpClient::connect(const bsp::IpAddress& server, std::uint16_t port) {
    const bool onlyB =
        !hostInterface(0).holds(server.data()) && hostInterface(1).holds(server.data());
    const SocketAddress peer = {{server[0], server[1], server[2], server[3]}, port};
    _connected = _socket.create(0, Socket::Stream, hostInterface(onlyB ? 1 : 0).address) &&
                 _socket.connect(peer, timeLeft()) && _socket.setBlocking(false);
    return _connected && reply() == Done;
}

bool FtpClient::logIn(std::string_view user, std::string_view password) {
    const Reply toUser = command("USER ", user);
    return toUser == Done || (toUser == GoOn && command("PASS ", password) == Done);
}

bool FtpClient::changeDirectory(std::string_view path) {
    return command("CWD ", path) == Done;
}

FtpClient::Reply FtpClient::command(const char* verb, std::string_view argument) {
    const std::string text = verb + std::string(argument) + "\r\n";
    return _socket.send(text.data(), text.size()) == std::ssize(text) ? reply() : None;
}

/// A reply of several lines begins with its code and "-", and ends with its code and a blank.
FtpClient::Reply FtpClient::reply() {
    constexpr std::size_t CODE = 3;
    for (auto first = line(); first && first->size() >= CODE; first = line()) {
        const std::string code = first->substr(0, CODE);
        std::optional<std::string> last = first;
        while (first->starts_with(code + '-') && last && !last->starts_with(code + ' '))
            last = line();
        if (!last)
            return None;
        if (code[0] != Wait)
            return static_cast<Reply>(code[0]);
    }
    return None;
}

std::optional<std::string> FtpClient::line() {
    constexpr std::size_t LONGEST_LINE = 4096;
    std::size_t end;
    while ((end = _received.find('\n')) == _received.npos) {
        char piece[512];
        const Socket* const sockets[] = {&_socket};
        const bool more =
            _received.size() < LONGEST_LINE && timeLeft() > 0 && awaitSockets(sockets, timeLeft());
        const int size = more ? _socket.recv(piece, sizeof piece) : -1;
        if (size < 0)
            return std::nullopt;
        _received.append(piece, static_cast<std::size_t>(size));
    }
    std::string text = _received.substr(0, end);
    _received.erase(0, end + 1);
    return text;
}

std::int32_t FtpClient::timeLeft() const {
    return std::max(0, static_cast<std::int32_t>(_deadline - RTOS_GetTicks()));
}

} // namespace web
