#include "monitor/SetUp.h"

#include "monitor/FirmwareUpdate.h"
#include "monitor/Parsing.h"
#include <Platform/Eeprom.h>
#include <Platform/RealTimeClock.h>

#include <cctype>

namespace web {
namespace {

/// Answers why it refuses the value, or null.
using Setter = const char* (*)(Change& change, std::string_view value);

// --- login ---------------------------------------------------------------------------------------

constexpr char LOGIN_NOT_SET[] = "Could not set username/password. ";

const char* setUser(Change& change, std::string_view name) {
    change.user = name;
    return nullptr;
}

const char* setPassword(Change& change, std::string_view password) {
    if (!password.empty())
        change.password = password;
    return nullptr;
}

bool storeLogin(const Change& change) {
    const char* const user = change.user ? change.user->c_str() : nullptr;
    if (change.password)
        return HrdwSetLogin(user, change.password->c_str());
    if (user)
        HrdwSetUsername(user);
    return true;
}

// --- network -------------------------------------------------------------------------------------

template <std::size_t INTERFACE>
const char* setAddress(Change& change, std::string_view text) {
    const std::optional<bsp::IpAddress> address = parseIp(text);
    if (!address || !bsp::isOfAHost(*address))
        return "Invalid IP address. ";
    if (change.setUp.networks[1 - INTERFACE].holds(*address))
        return "IP or network conflict. ";
    change.setUp.networks[INTERFACE].address = *address;
    return nullptr;
}

template <std::size_t INTERFACE>
const char* setMask(Change& change, std::string_view text) {
    const std::optional<bsp::IpAddress> mask = parseIp(text);
    if (!mask || !bsp::isMask(*mask))
        return "Invalid netmask. ";
    change.setUp.networks[INTERFACE].mask = *mask;
    return nullptr;
}

const char* setGateway(Change& change, std::string_view text) {
    const std::optional<bsp::IpAddress> gateway = parseIp(text);
    const auto& [a, b] = change.setUp.networks;
    if (!gateway || (!a.holds(*gateway) && !b.holds(*gateway)))
        return "Invalid gateway address. ";
    change.setUp.gateway = *gateway;
    return nullptr;
}

/// What no single field shows: why no module can have these networks, or null.
const char* objectionTo(const std::array<bsp::Network, 2>& networks,
                        const std::array<bsp::Network, 2>& before) {
    for (std::size_t interface = 0; interface < networks.size(); ++interface)
        if (networks[interface] != before[interface] && !networks[interface].isUsable())
            return "Invalid IP address. ";
    return networks != before && networks[0].overlaps(networks[1]) ? "IP or network conflict. "
                                                                   : nullptr;
}

// --- clock: the form's check has seen the values -------------------------------------------------

/// The separator tells the date from the time of day.
template <char SEPARATOR>
const char* setClock(Change&, std::string_view text) {
    const auto [first, second, third] = parseNumbers<std::uint16_t, 3>(text, SEPARATOR).value();
    RtcTime time;
    GetRtcTmTimeLocal(&time);
    if (SEPARATOR == '/') {
        time.month = first - 1;
        time.day = second;
        time.year = third - 1900;
    } else {
        time.hours = first;
        time.minutes = second;
        time.seconds = third;
    }
    SetRtcTmTimeLocal(time);
    return nullptr;
}

// --- FTP -----------------------------------------------------------------------------------------

/// A line end in a field would begin a command of its own at the server.
template <auto FIELD>
const char* setFtp(Change&, std::string_view text) {
    if (std::ranges::any_of(text, [](unsigned char c) { return std::iscntrl(c); }))
        return "An FTP field cannot hold control characters. ";
    auto& field = fwftp.*FIELD;
    std::ranges::fill(field, '\0');
    text.copy(field, sizeof field - 1);
    return nullptr;
}

const char* setFtpPassword(Change& change, std::string_view text) {
    return text.empty() ? nullptr : setFtp<&FtpRecord::password>(change, text);
}

constexpr std::pair<std::string_view, Setter> SETTERS[] = {
    {"HTTPUSER", setUser},
    {"HTTPPASS", setPassword},
    {"IP_A", setAddress<0>},
    {"NETMASK_A", setMask<0>},
    {"IP_B", setAddress<1>},
    {"NETMASK_B", setMask<1>},
    {"DEFGATE", setGateway},
    {"RTCDATE", setClock<'/'>},
    {"RTCTIME", setClock<':'>},
    {"FTPSVRIP", setFtp<&FtpRecord::server>},
    {"FTPSVRPATH", setFtp<&FtpRecord::path>},
    {"FTPSVRFILENAME", setFtp<&FtpRecord::file>},
    {"FTPSVRUSER", setFtp<&FtpRecord::user>},
    {"FTPSVRPASS", setFtpPassword},
};

} // namespace

std::string Change::finish() {
    if (const char* objection = objectionTo(setUp.networks, before.networks)) {
        setUp.networks = before.networks;
        setUp.gateway = before.gateway;
        status += objection;
    }
    if (setUp != before)
        storeNetworkSetUp(setUp);
    return storeLogin(*this) ? status : status + LOGIN_NOT_SET;
}

void WebMonSetText(Change& change, std::string_view value, std::string_view key) {
    for (const auto& [name, set] : SETTERS)
        if (const char* objection = name == key ? set(change, value) : nullptr)
            change.status += objection;
}

void WebMonSetInt(Change& change, bool ticked, std::string_view key) {
    if (key == "DHCP")
        change.setUp.dhcp = ticked;
}

} // namespace web
