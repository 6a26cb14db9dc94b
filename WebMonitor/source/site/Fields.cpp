// One row for each field, in the tables at the end.

#include "monitor/FirmwareUpdate.h"
#include "monitor/Html.h"
#include "monitor/Parsing.h"
#include "monitor/Restart.h"
#include "site/Checks.h"
#include "site/Forms.h"
#include <Platform/Eeprom.h>
#include <Platform/RealTimeClock.h>
#include <rackio/MeasuringSupply.h>

#include <cctype>

namespace web {
namespace {

// --- login ---------------------------------------------------------------------------------------

std::string userName() {
    return escaped(textIn(storedLogin().username));
}

const char* setUser(Change& change, std::string_view name) {
    change.user = name;
    return nullptr;
}

const char* setPassword(Change& change, std::string_view password) {
    if (!password.empty())
        change.password = password;
    return nullptr;
}

/// The form's check has compared it with the password.
const char* confirmPassword(Change&, std::string_view) {
    return nullptr;
}

// --- network -------------------------------------------------------------------------------------

bool isDhcpOn() {
    return storedNetworkSetUp().dhcp;
}

void setDhcp(Change& change, bool on) {
    change.setUp.dhcp = on;
}

template <std::size_t INTERFACE>
std::string address() {
    return bsp::dotted(storedNetwork(INTERFACE).address);
}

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
std::string mask() {
    return bsp::dotted(storedNetwork(INTERFACE).mask);
}

template <std::size_t INTERFACE>
const char* setMask(Change& change, std::string_view text) {
    const std::optional<bsp::IpAddress> mask = parseIp(text);
    if (!mask || !bsp::isMask(*mask))
        return "Invalid netmask. ";
    change.setUp.networks[INTERFACE].mask = *mask;
    return nullptr;
}

std::string gateway() {
    return bsp::dotted(HrdwGetDefaultGateway());
}

const char* setGateway(Change& change, std::string_view text) {
    const std::optional<bsp::IpAddress> gateway = parseIp(text);
    const auto& [a, b] = change.setUp.networks;
    if (!gateway || (!a.holds(*gateway) && !b.holds(*gateway)))
        return "Invalid gateway address. ";
    change.setUp.gateway = *gateway;
    return nullptr;
}

// --- clock: the form's check has seen the values -------------------------------------------------

RtcTime localTime() {
    RtcTime now;
    GetRtcTmTimeLocal(&now);
    return now;
}

std::string date() {
    const RtcTime now = localTime();
    return formatted("%02d/%02d/%04d", now.month + 1, now.day.get(), now.year + 1900);
}

const char* setDate(Change&, std::string_view text) {
    const auto [month, day, year] = parseNumbers<std::uint16_t, 3>(text, '/').value();
    RtcTime time = localTime();
    time.month = month - 1;
    time.day = day;
    time.year = year - 1900;
    SetRtcTmTimeLocal(time);
    return nullptr;
}

std::string timeOfDay() {
    const RtcTime now = localTime();
    return formatted("%02d:%02d:%02d", now.hours.get(), now.minutes.get(), now.seconds.get());
}

const char* setTimeOfDay(Change&, std::string_view text) {
    const auto [hours, minutes, seconds] = parseNumbers<std::uint16_t, 3>(text, ':').value();
    RtcTime time = localTime();
    time.hours = hours;
    time.minutes = minutes;
    time.seconds = seconds;
    SetRtcTmTimeLocal(time);
    return nullptr;
}

// --- FTP -----------------------------------------------------------------------------------------

template <auto MEMBER>
std::string ftp() {
    return escaped(textIn(fwftp.*MEMBER));
}

/// A line end in a field would begin a command of its own at the server.
template <auto MEMBER>
const char* setFtp(Change&, std::string_view text) {
    if (std::ranges::any_of(text, [](unsigned char c) { return std::iscntrl(c); }))
        return "An FTP field cannot hold control characters. ";
    auto& field = fwftp.*MEMBER;
    std::ranges::fill(field, '\0');
    text.copy(field, sizeof field - 1);
    return nullptr;
}

const char* setFtpPassword(Change& change, std::string_view text) {
    return text.empty() ? nullptr : setFtp<&FtpRecord::password>(change, text);
}

template <auto MEMBER>
constexpr TextField ftpField(unsigned size, unsigned longest) {
    return {size, longest, ftp<MEMBER>, setFtp<MEMBER>};
}

// --- options -------------------------------------------------------------------------------------

std::vector<Option> restartOptions() {
    return {{"No additional options", RESTART_PLAIN},
            {"Factory init", RESTART_FACTORY_INIT},
            {"Hold", RESTART_HOLD},
            {"Disable web server", RESTART_WITHOUT_WEB_SERVER}};
}

std::vector<Option> numbered(const char* word, std::uint8_t count) {
    std::vector<Option> options;
    for (std::uint8_t number = 0; number < count; ++number)
        options.push_back({word + std::to_string(number), number});
    return options;
}

std::vector<Option> rackOptions() {
    std::vector<Option> options = numbered("Rack ", SupplyPosition::RACK_Z);
    options.push_back({"Rack Z", SupplyPosition::RACK_Z});
    options.push_back({"N.A.", SupplyPosition::NO_RACK});
    return options;
}

std::vector<Option> slotOptions() {
    std::vector<Option> options = numbered("Slot ", SupplyPosition::NO_SLOT);
    options.push_back({"N.A.", SupplyPosition::NO_SLOT});
    return options;
}

// --- the tables ----------------------------------------------------------------------------------

constexpr Field LOGIN[] = {
    {"HTTPUSER", TextField{15, 8, userName, setUser}},
    {"HTTPPASS", PasswordField{15, 8, setPassword}},
    {"HTTPPASSCNF", PasswordField{15, 8, confirmPassword}},
};
constexpr Field NETWORK[] = {
    {"DHCP", CheckBox{isDhcpOn, setDhcp}},
    {"IP_A", TextField{15, 15, address<0>, setAddress<0>}},
    {"NETMASK_A", TextField{15, 15, mask<0>, setMask<0>}},
    {"IP_B", TextField{15, 15, address<1>, setAddress<1>}},
    {"NETMASK_B", TextField{15, 15, mask<1>, setMask<1>}},
    {"DEFGATE", TextField{15, 15, gateway, setGateway}},
};
constexpr Field CLOCK[] = {
    {"RTCDATE", TextField{10, 10, date, setDate}},
    {"RTCTIME", TextField{10, 8, timeOfDay, setTimeOfDay}},
};
constexpr Field FTP[] = {
    {"FTPSVRIP", ftpField<&FtpRecord::server>(15, 15)},
    {"FTPSVRPATH", ftpField<&FtpRecord::path>(30, 100)},
    {"FTPSVRFILENAME", ftpField<&FtpRecord::file>(30, 30)},
    {"FTPSVRUSER", ftpField<&FtpRecord::user>(15, 15)},
    {"FTPSVRPASS", PasswordField{30, 30, setFtpPassword}},
};
constexpr Field SUPPLIES[] = {
    {"pwr0rackoptions", Selection{rackOptions, ps_setup[0].rack}},
    {"pwr0slotoptions", Selection{slotOptions, ps_setup[0].slot}},
    {"pwr1rackoptions", Selection{rackOptions, ps_setup[1].rack}},
    {"pwr1slotoptions", Selection{slotOptions, ps_setup[1].slot}},
};
constexpr Field RESTART[] = {{"rstoptions", Selection{restartOptions, iRestartOption}}};
constexpr Field TASKS[] = {{"GETTASKS", ListBox{WebMonGetTasksText}}};
constexpr Field TRACEBACK[] = {{"GETTRACEBACK", ListBox{WebMonGetTracebackText}}};
constexpr Field HEAPS[] = {{"GETTASKS", ListBox{WebMonGetHeapText}}};
constexpr Field BLOCKS[] = {{"BLOCK-LIST", ListBox{WebMonGetBlockListText}}};

constexpr Form FORMS[] = {
    {"/Forms/login", "/login.html", LOGIN, ValidateLogin},
    {"/Forms/setupnetwork", "/setupnetwork.html", NETWORK},
    {"/Forms/rtc", "/rtc.html", CLOCK, ValidateRTC},
    {"/Forms/fwupdate", "/fwupdate.html", FTP},
    {"/Forms/restartcnf", "/restart.html", RESTART, nullptr, "/restartcnf.html"},
    {"/Forms/pwrsetup", "/pwrsetup.html", SUPPLIES, ValidatePowerSupply},
    {"/Forms/tasks", "/tasks.html", TASKS},
    {"/Forms/traceback", "/traceback.html", TRACEBACK},
    {"/Forms/heap", "/heap.html", HEAPS},
    {"/Forms/h1_0", "/blk_list.html", BLOCKS},
};

} // namespace

std::span<const Form> forms() {
    return FORMS;
}

} // namespace web
