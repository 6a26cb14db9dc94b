// A subsystem that serves the outside adds its row here; it listens by itself, at the address of
// each interface and the port of the setting.

#include "Services.h"

#include <1131/HostProtocol.h>
#include <Platform/HostInterface.h>
#include <bsp/Settings.h>

#include <arpa/inet.h>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// With a port setting, fixedPort is not read; without one it is the port on both interfaces.
struct Service {
    const char* name;
    int type;                ///< SOCK_STREAM or SOCK_DGRAM
    const char* portSetting; ///< null when peers rely on the port
    std::uint16_t fixedPort;
    const char* how; ///< what comes before the address and the port when the user reaches for it
};

constexpr Service SERVICES[] = {
    {"Maintenance console", SOCK_STREAM, "telnet-port", 0, "telnet"},
    {"Configuration tools", SOCK_DGRAM, nullptr, HOST_DISCOVERY_PORT, "UDP at"},
};

// Names of settings, not addresses. They also serve as option names in the messages.
constexpr const char* INTERFACES[] = {"interface-a", "interface-b"};

std::uint16_t portOf(const Service& service) {
    return service.portSetting ? settings::port(service.portSetting) : service.fixedPort;
}

// Finds out by trying: binds a socket of the service's type to the address and port, then closes
// it so that the service can have the port later. The answer holds for that moment only.
std::string objection(const Service& service, const char* interface) {
    const std::string address = settings::text(interface);
    sockaddr_in own{};
    own.sin_family = AF_INET;
    own.sin_port = htons(portOf(service));
    inet_pton(AF_INET, address.c_str(), &own.sin_addr);

    const int probe = socket(AF_INET, service.type | SOCK_CLOEXEC, 0);
    // For TCP the option passes over connections in TIME_WAIT, while a listener still gives
    // EADDRINUSE. For UDP it stays off, as it could let the probe share a port that is taken.
    int reuse = service.type == SOCK_STREAM; // connections that fade are no hindrance
    setsockopt(probe, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    // errno is kept before close() can change it.
    const int error = bind(probe, reinterpret_cast<sockaddr*>(&own), sizeof own) == 0 ? 0 : errno;
    close(probe);

    const std::string port = std::to_string(portOf(service));
    // A fixed port cannot be moved, so the advice is then to change the interface:
    // "--telnet-port=" for the console, but "--interface-b=" for the configuration tools on the
    // second one.
    const std::string remedy = std::string("; choose another with --") +
                               (service.portSetting ? service.portSetting : interface) + "=";
    switch (error) {
    case 0:
        return {};
    case EADDRNOTAVAIL:
        // Another port would not help here, so only the interface is named.
        return address + " is no address of this machine; choose another with --" + interface + "=";
    case EADDRINUSE:
        return std::string(service.name) + ": port " + port + " at " + address + " is in use" +
               remedy;
    default:
        return std::string(service.name) + ": port " + port + " at " + address +
               " cannot be had (" + std::strerror(error) + ")" + remedy;
    }
}

} // namespace

std::string servicesObjection() {
    // Compared first, because the probes would not notice: each one closes its socket before the
    // next binds the same address.
    if (settings::text(INTERFACES[0]) == settings::text(INTERFACES[1]))
        return "Both interfaces have the address " + settings::text(INTERFACES[0]) +
               "; choose another with --interface-a= or --interface-b=";
    // The first objection ends the search; a start without one makes four probes, two services on
    // two interfaces.
    for (const Service& service : SERVICES)
        for (const char* interface : INTERFACES)
            if (auto wrong = objection(service, interface); !wrong.empty())
                return wrong;
    return {};
}

void showServices() {
    for (const Service& service : SERVICES)
        std::printf("%-20s %s %s %u, or %s %u\n", service.name, service.how,
                    settings::text(INTERFACES[0]).c_str(), portOf(service),
                    settings::text(INTERFACES[1]).c_str(), portOf(service));
    // The log goes to the broadcast address of the first interface only, so it has no second
    // address to show.
    const HostInterface host = hostInterface(0);
    std::printf("%-20s UDP to %u.%u.%u.%u port %u\n", "Log stream", host.broadcast[0],
                host.broadcast[1], host.broadcast[2], host.broadcast[3],
                settings::port("log-port"));
}
