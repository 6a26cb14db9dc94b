/*
 * Keeps a register of the module's network services and opens their sockets on both interfaces.
 * Each Service enters itself when it is constructed, with a port that is fixed or comes from a
 * setting. servicesObjection() tries the ports out beforehand and returns the first obstacle as
 * text. Later listen() opens the real sockets and notes the port for each interface, and
 * announceServices() prints these notes. It therefore has to run after the services have begun to
 * listen.
 */
#include <Platform/Service.h>

#include "InterfaceSetting.h"
#include <Platform/HostInterface.h>
#include <Platform/Log.h>
#include <bsp/Guard.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <list>
#include <map>
#include <utility>

namespace {

constexpr std::uint32_t INTERFACES[] = {0, 1};
constexpr int BACKLOG = 16;

/// By name, so that the order of linking does not count.
std::map<std::string_view, const Service*>& declared() {
    static std::map<std::string_view, const Service*> services;
    return services;
}

std::string protocolOf(Socket::Type type) {
    return type == Socket::Stream ? "TCP" : "UDP";
}

/// What stands before the places in a service's line.
std::string howOf(const Service::Declaration& declaration) {
    if (declaration.scheme)
        return {};
    return (declaration.how ? declaration.how : protocolOf(declaration.type) + " at") + " ";
}

std::string placeOf(const Service::Declaration& declaration, std::uint32_t interface,
                    std::uint16_t port) {
    const std::string address = interfaceSetting(interface).text();
    // The parentheses make a std::string first, as the scheme and the literal are both plain
    // character pointers and cannot be added.
    if (declaration.scheme)
        return declaration.scheme + ("://" + address) + ":" + std::to_string(port) + "/";
    return address + " " + std::to_string(port);
}

// Stops at the first step that fails and leaves its error in errno for the caller. The socket may
// then be half set up; listen() closes it.
bool open(Socket& socket, Socket::Type type, std::uint32_t interface, std::uint16_t port) {
    return socket.create(port, type, interfaceSetting(interface).value().data()) &&
           socket.setBlocking(false) && (type != Socket::Stream || socket.listen(BACKLOG));
}

} // namespace

// The register keeps the address of this object, which must therefore neither move nor end while
// the register is in use.
Service::Service(const Declaration& declaration)
    : _declaration(declaration), _standardPort(std::to_string(declaration.port)),
      _help(declaration.name + std::string(": its ") + protocolOf(declaration.type) + " port") {
    if (!declared().emplace(declaration.name, this).second)
        bsp::endForMistake("The service \"%s\" is declared twice", declaration.name);
    if (declaration.setting)
        _setting.emplace(declaration.setting, _standardPort, _help);
}

std::uint16_t Service::port() const {
    return _setting ? _setting->value() : _declaration.port;
}

// Opens the service's socket on one interface, at its own port when `otherPort` is 0. On failure
// it returns false with the reason in errno, and the caller may try again later.
bool Service::listen(Socket& socket, std::uint32_t interface, std::uint16_t otherPort) {
    const std::uint16_t wanted = otherPort != 0 ? otherPort : port();
    if (open(socket, _declaration.type, interface, wanted)) {
        _listensAt.at(interface) = wanted;
        // Forgets the last failure, so that a new one is logged again.
        _missed.at(interface) = 0;
        return true;
    }
    // Saved at once, because logging and closing can overwrite errno; it is put back before
    // returning.
    const int error = errno;
    // Fatal only while starting, at the service's own port, and when the service waits for
    // nothing. In other cases the module runs on without this socket.
    if (bsp::isStarting() && !_declaration.awaits && wanted == port())
        bsp::endForMistake("%s", objection(interface, wanted, error).c_str());
    // Logs a port once however often it is retried. Three failures at port 5000 give one line; a
    // failure at another port, or one after a success, gives a new one.
    if (std::exchange(_missed.at(interface), wanted) != wanted)
        UdpLogMsg("%s cannot listen at port %u of interface %c (%s).", _declaration.name, wanted,
                  'A' + interface, std::strerror(error));
    socket.close();
    errno = error;
    return false;
}

// Takes the error as an argument, since building the text could change errno.
std::string Service::objection(std::uint32_t interface, std::uint16_t wanted, int error) const {
    std::string text = _declaration.name + (": port " + std::to_string(wanted)) + " at " +
                       interfaceSetting(interface).text();
    if (error == EADDRINUSE)
        text += " is in use; a second module needs addresses of its own, --interface-a= and "
                "--interface-b=";
    else
        text += " cannot be had (" + std::string(std::strerror(error)) + ")";
    return _setting ? text + "; the port is chosen with --" + _declaration.setting + "=" : text;
}

// Empty when nothing stands in the way. The addresses are checked before the ports, because a
// wrong address would make every port on it fail with a less helpful message.
std::string servicesObjection() {
    if (settings::interfaceA.value() == settings::interfaceB.value())
        return "Both interfaces have the address " + settings::interfaceA.text() +
               "; choose another with --interface-a= or --interface-b=";
    for (const std::uint32_t interface : INTERFACES)
        if (const settings::Address& address = interfaceSetting(interface);
            addressState(interface) == AddressState::Foreign)
            return address.text() + " is no address of this machine; choose another with --" +
                   std::string(address.name) + "=";
    std::list<Socket> probes; // all at once: two services at one port are found too
    // Every probe stays open until the function returns. If two TCP services both want port 5000,
    // the second cannot open it and is reported as in use. Optional services and those that wait
    // for something are left out, as their failure is no obstacle.
    for (const auto& [name, service] : declared())
        for (const std::uint32_t interface : INTERFACES)
            if (!service->_declaration.optional && !service->_declaration.awaits &&
                !open(probes.emplace_back(), service->_declaration.type, interface,
                      service->port()))
                return service->objection(interface, service->port(), errno);
    return {};
}

void announceServices() {
    for (const std::uint32_t interface : INTERFACES)
        if (addressState(interface) == AddressState::Gone)
            std::printf("%-20s %s is no address of this machine now; the services wait for it\n",
                        interface == 0 ? "Interface A" : "Interface B",
                        interfaceSetting(interface).text().c_str());
    for (const auto& [name, service] : declared()) {
        const Service::Declaration& declaration = service->_declaration;
        std::string places;
        // A port of 0 means that the service does not listen on this interface, which is then
        // skipped. For one that waits, the intended port is shown instead.
        for (const std::uint32_t interface : INTERFACES)
            if (const std::uint16_t port =
                    declaration.awaits ? service->port() : service->_listensAt[interface])
                places += (places.empty() ? "" : ", or ") + placeOf(declaration, interface, port);
        if (declaration.awaits)
            places += std::string("; waits for ") + declaration.awaits;
        // A service without a place gives its reason for being closed, if it has one. An optional
        // one is passed over in silence, and any other ends the program, so a declared service
        // cannot be forgotten unnoticed.
        if (!places.empty())
            std::printf("%-20s %s%s\n", declaration.name, howOf(declaration).c_str(),
                        places.c_str());
        else if (service->_closed)
            std::printf("%-20s %s\n", declaration.name, service->_closed);
        else if (!declaration.optional)
            bsp::endForMistake("The service \"%s\" is declared and does not listen",
                               declaration.name);
    }
}
