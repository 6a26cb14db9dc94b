// Console commands that show and change the EEPROM record. What they refuse would leave the module
// out of reach of its hosts.

#include "ConsoleSession.h"
#include <Platform/Eeprom.h>
#include <Platform/HostInterface.h>
#include <Platform/Provisioning.h>

#include <array>
#include <string>
#include <string_view>

namespace {

using bsp::dotted;
using bsp::Network;

void showNetworks(int connection) {
    for (std::uint32_t interface = 0; interface < 2; ++interface) {
        const Network network = storedNetwork(interface);
        const auto mac = HrdwGetMacAddr(interface);
        DbgAddReply(connection,
                    "Interface %c: address %s, mask %s, MAC %02X:%02X:%02X:%02X:%02X:%02X; "
                    "services at %s",
                    interface == 0 ? 'A' : 'B', dotted(network.address).c_str(),
                    dotted(network.mask).c_str(), mac[0], mac[1], mac[2], mac[3], mac[4], mac[5],
                    dotted(hostInterface(interface).address).c_str());
    }
    DbgAddReply(connection, "Gateway: %s", dotted(HrdwGetDefaultGateway()).c_str());
    DbgAddReply(connection, "DHCP: %s", HrdwGetStartUpConditions() & START_DHCP ? "on" : "off");
}

void setInterface(int connection, std::uint32_t interface, const Network& network) {
    if (!network.isUsable())
        return DbgAddReply(connection, "No module can have this address in a network so masked.");
    if (network.overlaps(storedNetwork(1 - interface)))
        return DbgAddReply(connection, "The interfaces need two separate networks.");
    HrdwSetNetwork(network, interface);
}

void setGateway(int connection, const bsp::IpAddress& gateway) {
    if (!storedNetwork(0).holds(gateway) && !storedNetwork(1).holds(gateway))
        return DbgAddReply(connection, "The gateway must be in the network of an interface.");
    HrdwSetDefaultGateway(gateway);
}

void setDhcp(bool on) {
    const auto others = HrdwGetStartUpConditions() & ~START_DHCP;
    HrdwSetStartUpConditions(static_cast<std::uint16_t>(others | (on ? START_DHCP : 0)));
}

} // namespace

bool networkCommand(int connection, char* const* arguments) {
    const std::string_view what = arguments[1];
    const std::string_view value = arguments[2];
    const auto address = bsp::parseAddress(arguments[2]);
    const auto mask = bsp::parseAddress(arguments[3]);
    if ((what == "a" || what == "b") && address && mask)
        setInterface(connection, what == "b", {*address, *mask});
    else if (what == "gateway" && address)
        setGateway(connection, *address);
    else if (what == "dhcp" && (value == "on" || value == "off"))
        setDhcp(value == "on");
    else if (!what.empty())
        return false;
    showNetworks(connection);
    return true;
}

bool loginCommand(int connection, char* const*) {
    if (isLoginSet()) {
        DbgAddReply(connection,
                    "The login stays as it was: every start takes it from the settings (%s).",
                    passwordVariable().c_str());
        return true;
    }
    const auto typed = [](const char* answer) { return std::string(answer ? answer : ""); };
    const std::string user =
        typed(consoleAsk(connection, "New user, at most 8 letters and digits: "));
    const std::string password =
        typed(consoleAskSecret(connection, "New password, 8 characters count: "));
    const std::string again = typed(consoleAskSecret(connection, "The password again: "));
    const char* const objection = !isUserName(user)   ? "a user has 1 to 8 letters, digits and _"
                                  : password.empty()  ? "a password is needed"
                                  : password != again ? "the two passwords differ"
                                  : !HrdwSetLogin(user.c_str(), password.c_str())
                                      ? "the set-up record cannot be written"
                                      : nullptr;
    if (objection)
        DbgAddReply(connection, "The login stays as it was: %s.", objection);
    else
        DbgAddReply(connection, "The login is changed.");
    return true;
}
