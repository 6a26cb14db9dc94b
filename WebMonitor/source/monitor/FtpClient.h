// The control connection of FTP (RFC 959), as far as it takes to log in and enter a directory.
#pragma once

#include <Platform/Socket.h>
#include <bsp/IpAddress.h>

#include <string>

namespace web {

class FtpClient {
public:
    /// Every step fails once that time has passed.
    explicit FtpClient(std::uint32_t ms);
    ~FtpClient();

    /// From the interface in whose network the server is, or else from A.
    bool connect(const bsp::IpAddress& server, std::uint16_t port);
    // Arguments hold no control characters.
    bool logIn(std::string_view user, std::string_view password);
    bool changeDirectory(std::string_view path);

private:
    /// The first digit of a reply's code.
    enum Reply : char { None = 0, Wait = '1', Done = '2', GoOn = '3' };

    Reply command(const char* verb, std::string_view argument);
    Reply reply();
    std::optional<std::string> line();
    std::int32_t timeLeft() const;

    const std::uint32_t _deadline;
    Socket _socket;
    bool _connected = false;
    std::string _received;
};

} // namespace web
