// Where the module can be reached from outside.
//
// A service is an object at file scope in the subsystem that serves it:
//
//     Service console({.name = "Maintenance console", .type = Socket::Stream, .port = 2323,
//                      .setting = "telnet-port", .how = "telnet"});
//
// From that follow its setting, the check of its port before the module acts, its sockets and its
// line at the end of the start. The line is made of what really listens.
#pragma once

#include <Platform/Socket.h>
#include <bsp/Settings.h>

#include <array>
#include <optional>
#include <string>

class Service {
public:
    struct Declaration {
        const char* name;
        Socket::Type type;
        std::uint16_t port;
        const char* setting = nullptr; ///< that moves the port; none when peers rely on it
        const char* how = nullptr;     ///< what reaches it, in the line; else "UDP at" or "TCP at"
        bool optional = false;         ///< the module's configuration may leave it closed
        /// What it opens for, later, which its line says. It keeps no module from starting.
        const char* awaits = nullptr;
        const char* scheme = nullptr; ///< the line shows URLs that begin with it, and no `how`
    };

    static constexpr std::int32_t RETRY_MS = 2000;

    explicit Service(const Declaration& declaration);
    Service(const Service&) = delete;
    Service& operator=(const Service&) = delete;

    std::uint16_t port() const;

    /// Opens the socket at the address of interface 0 (A) or 1 (B), non-blocking; a stream socket
    /// takes connections. The port is `otherPort` where a host has assigned one. An address that
    /// the machine has lost is waited for by the socket itself.
    ///
    /// False when another program holds the port, which the log is told once. That ends a start;
    /// but who opens the service later, or at a port that nobody checked, tries again after
    /// RETRY_MS.
    bool listen(Socket& socket, std::uint32_t interface, std::uint16_t otherPort = 0);
    /// In the place of listening, for this run; the line tells why.
    void stayClosed(const char* why) { _closed = why; }

private:
    friend std::string servicesObjection();
    friend void announceServices();

    std::string objection(std::uint32_t interface, std::uint16_t wanted, int error) const;

    const Declaration _declaration;
    const std::string _standardPort;
    const std::string _help;
    std::optional<settings::Port> _setting;
    std::array<std::uint16_t, 2> _listensAt{}; ///< by interface; 0: it has not listened
    std::array<std::uint16_t, 2> _missed{};    ///< the port of the last failure, until it listens
    const char* _closed = nullptr;
};

/// What keeps a service from listening, with the settings that move it; empty when nothing does.
std::string servicesObjection();

/// Prints one line for each service that listens. One that does not, and is not optional, ends the
/// start.
void announceServices();
