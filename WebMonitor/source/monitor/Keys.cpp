// One row for each key, or family of keys, in the table at the end.

#include "monitor/Keys.h"

#include "monitor/FirmwareUpdate.h"
#include "monitor/Html.h"
#include "monitor/Restart.h"
#include "monitor/SetUp.h"
#include "monitor/Supplies.h"
#include <HotStandby/HotStandby.h>
#include <Platform/Crc.h>
#include <Platform/Eeprom.h>
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/RealTimeClock.h>
#include <Redund/Redundancy.h>
#include <labeling/Identity.h>
#include <rackio/ModuleBus.h>

#include <algorithm>

namespace web {
namespace {

/// A key's request, and what follows the name of its family.
struct Asked : Context {
    std::string_view member;
};

// --- the device ----------------------------------------------------------------------------------

/// Empty for a sound table.
std::string damageOf(const FirmwareIdTable& table, const char* program) {
    const unsigned crc = CalculateCrc(&table, offsetof(FirmwareIdTable, tableCrc));
    return crc == table.tableCrc ? ""
                                 : formatted("Invalid %s CRC (%08X <> %08X).<BR>", program, crc,
                                             table.tableCrc.get());
}

std::string firmwareVersion(const Asked&) {
    const FirmwareIdTable& table = firmwareIdTable();
    if (std::string damage = damageOf(table, "firmware"); !damage.empty())
        return damage;
    const std::time_t built = table.buildDate;
    char date[32];
    return formatted(
        "Firmware name:  %s<BR>Date:  %s<BR>Size:  %u bytes<BR>Firmware CRC:  0x%08X<BR>",
        escaped(textIn(table.version)).c_str(), ctime_r(&built, date), table.imageSize.get(),
        table.firmwareCrc.get());
}

std::string monitorVersion(const Asked&) {
    const FirmwareIdTable& table = monitorIdTable();
    if (std::string damage = damageOf(table, "monitor"); !damage.empty())
        return damage;
    return formatted("Monitor name:  %s<BR>Monitor CRC:  %08X<BR>",
                     escaped(textIn(table.version)).c_str(), table.firmwareCrc.get());
}

std::string runningMode(const Asked&) {
    return MON_GetProgramRunningId() == FIRMWARE_PROGRAM ? "Firmware" : "Monitor";
}

std::string serialNumber(const Asked&) {
    return formatted("Serial number: %u<BR>", HrdwGetSerialNumber());
}

std::string deviceTag(const Asked&) {
    return "TAG: " + escaped({aaucSmPdTag, sizeof aaucSmPdTag}) + "<BR>";
}

std::string battery(const Asked&) {
    constexpr std::array battstate{"Retention bad (check battery switch) ",
                                   "Retention good (2.0V <= Vbatt < 2.5V)",
                                   "Retention good (Vbatt >= 2.5V)       "};
    return escaped(battstate.at(HrdwGetBatteryState()));
}

std::string busLogic(const Asked&) {
    constexpr unsigned EXPECTED_INTERFACE = 2, EXPECTED_DEVICE = 10;
    const BusLogic logic = IMBGetBusLogic();
    return formatted("PLD program version: 0x%02X<BR>"
                     "PLD software interface version: 0x%02X (0x%02X)<BR>"
                     "PLD device identification: 0x%02X (0x%02X)<BR>",
                     logic.program, logic.interface, EXPECTED_INTERFACE, logic.device,
                     EXPECTED_DEVICE);
}

std::string rackKind(const Asked&) {
    constexpr std::uint8_t LEFT_SHARED = 0xC1, LEFT_REMOTE = 0xD1;
    const std::uint8_t kind = IMBRackType();
    const std::string driver = formatted(" detected.<BR>Driver \"%s\" loaded.<BR>",
                                         escaped(IMBGetInterfaceName()).c_str());
    if (kind == RACK_STANDARD)
        return "Non redundant rack" + driver;
    const bool shared = kind == RACK_SHARED;
    const bool left = IMBGetSlotNumber() == (shared ? LEFT_SHARED : LEFT_REMOTE);
    return (shared ? "Shared rack" : "Redundant remote I/O rack") + driver +
           formatted("Current Slot %s.<BR>", left ? "2(Left)" : "3(Right)");
}

// --- the set-up ----------------------------------------------------------------------------------

std::uint32_t interfaceOf(const Asked& asked) {
    return asked.member == "B";
}

std::string macAddress(const Asked& asked) {
    const auto mac = HrdwGetMacAddr(interfaceOf(asked));
    return formatted("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                     mac[5]);
}

std::string userName(const Asked&) {
    return escaped(textIn(storedLogin().username));
}

/// No password is ever sent to a page.
std::string secret(const Asked&) {
    return {};
}

std::string clock(const Asked& asked) {
    RtcTime now;
    GetRtcTmTimeLocal(&now);
    return asked.member == "DATE"
               ? formatted("%02d/%02d/%04d", now.month + 1, now.day.get(), now.year + 1900)
               : formatted("%02d:%02d:%02d", now.hours.get(), now.minutes.get(), now.seconds.get());
}

// --- restarts ------------------------------------------------------------------------------------

constexpr char RESTARTING[] = "<BR><BR>Restarting ...";

std::string restart(const Asked& asked) {
    if (asked.mayAct) {
        UdpLogMsg("Restarting with code %d", iRestartOption);
        WebMonReset(iRestartOption);
    }
    return RESTARTING;
}

std::string restartForUpdate(const Asked& asked) {
    if (fwupOldVersion)
        return {};
    if (asked.mayAct)
        WebMonReset(RESTART_FTP_UPDATE);
    return RESTARTING;
}

std::string updateNotice(const Asked&) {
    return fwupOldVersion
               ? "Nothing was restarted."
               : "The device restarts in five seconds. The update takes about two minutes.";
}

std::string monitorCompatibility(const Asked&) {
    if (!fwupOldVersion)
        return {};
    return "<font color=\"#FF0000\">Your monitor is not compatible with this webserver.<BR>"
           "It's necessary to update it to a newer version if you want to use this resource.<BR>"
           "If you can not update it now, please, execute the firmware update in hold mode,<BR>"
           "using telnet server (fwupdate command) or use Tavrix.</font>";
}

std::string ftpStatus(const Asked& asked) {
    constexpr std::array TEXTS{
        "FTP server and remote path seem OK.",
        "Could not connect to FTP server. Please, check IP, user and password.",
        "The remote path specified does not exist.",
        "Firmware file not found. Please, check remote path and firmware name.",
    };
    const FtpResult result = asked.mayAct ? CheckFtpServer() : FTP_NO_CONNECTION;
    return formatted("FTP Status: &nbsp;<font color=\"%s\">%s</font>",
                     result == FTP_GOOD ? "#00AE00" : "#FF0000",
                     TEXTS.at(static_cast<std::size_t>(-result)));
}

// --- the pair ------------------------------------------------------------------------------------

std::string syncStatus(const Asked&) {
    return formatted("%-15s", redund::textOf(redundancy().pairStatus().syncStatus));
}

std::string role(const Asked&) {
    return redundancy().RedDeviceRoleIsPrimary()     ? "Primary"
           : redundancy().RedDeviceRoleIsSecondary() ? "Secondary"
                                                     : "Undefined";
}

/// The member is the role, 0 for the primary, and the interface.
std::string pairAddress(const Asked& asked) {
    const std::uint32_t interface = asked.member[1] != '0';
    return bsp::dotted(asked.member[0] == '0' ? redund::RedGetPrimaryIpAddress(interface)
                                              : redund::RedGetSecondaryIpAddress(interface));
}

std::string badConditions(const Asked& asked) {
    const redund::PairStatus pair = redundancy().pairStatus();
    return badConditionsText((asked.member == "0" ? pair.primary : pair.secondary).badConditions);
}

// --- the table -----------------------------------------------------------------------------------

struct Key {
    std::string_view name;
    std::size_t member; ///< so many characters follow the name
    std::string (*answer)(const Asked&);
    bool acts = false;
};

#define ANSWER(text) []([[maybe_unused]] const Asked& asked) -> std::string { return text; }
constexpr Key KEYS[] = {
    {"CFGSTAT", 0, ANSWER(escaped(asked.status))},
    {"GETDEVNAME", 0, ANSWER("QKRM ")},
    {"GETCOMPLINK", 0, ANSWER("<a href=\"https://zarn.example/\" target=\"_blank\">ZARN</a>")},
    {"GETCOPYRIGHT", 0, ANSWER("Copyright &copy; ZARN")},
    {"GETFIRMVER", 0, firmwareVersion},
    {"GETMONVER", 0, monitorVersion},
    {"GETRUNMODE", 0, runningMode},
    {"GETSERIAL", 0, serialNumber},
    {"GETDEVTAG", 0, deviceTag},
    {"GETBATINFO", 0, battery},
    {"GETPLDVER", 0, busLogic},
    {"GETRACKINFO", 0, rackKind},
    {"HTTPUSER", 0, userName},
    {"HTTPPASS", 0, secret},
    {"HTTPPASSCNF", 0, secret},
    {"IP_", 1, ANSWER(bsp::dotted(storedNetwork(interfaceOf(asked)).address))},
    {"NETMASK_", 1, ANSWER(bsp::dotted(storedNetwork(interfaceOf(asked)).mask))},
    {"MAC_", 1, macAddress},
    {"DEFGATE", 0, ANSWER(bsp::dotted(HrdwGetDefaultGateway()))},
    {"RTC", 4, clock},
    {"FTPSVRIP", 0, ANSWER(escaped(textIn(fwftp.server)))},
    {"FTPSVRPATH", 0, ANSWER(escaped(textIn(fwftp.path)))},
    {"FTPSVRFILENAME", 0, ANSWER(escaped(textIn(fwftp.file)))},
    {"FTPSVRUSER", 0, ANSWER(escaped(textIn(fwftp.user)))},
    {"FTPSVRPASS", 0, secret},
    {"GETFTPSTATUS", 0, ftpStatus},
    {"GETFTPCOMP", 0, monitorCompatibility},
    {"FWUPDISABLED", 0, ANSWER(fwupOldVersion ? "disabled" : "")},
    {"FWUPNOTICE", 0, updateNotice},
    {"RESET_FWUP", 0, restartForUpdate, true},
    {"RESTART", 0, restart, true},
    {"GETREDSTATUS", 0, syncStatus},
    {"GETREDROLE", 0, role},
    {"GETREDPRISN", 0, ANSWER(std::to_string(redundancy().pairStatus().primary.serialNumber))},
    {"GETREDSECSN", 0, ANSWER(std::to_string(redundancy().pairStatus().secondary.serialNumber))},
    {"GETREDIP", 2, pairAddress},
    {"GETREDBADC", 1, badConditions},
    {"GETRACKST", 2, ANSWER(rackCell(asked.member))},
    {"GETPWR", 5, ANSWER(supplyField(asked.member.substr(0, 4), asked.member[4]))},
};
#undef ANSWER

const Key* find(std::string_view key) {
    const auto found = std::ranges::find_if(KEYS, [&](const Key& row) {
        return key.size() == row.name.size() + row.member && key.starts_with(row.name);
    });
    return found == std::end(KEYS) ? nullptr : found;
}

} // namespace

std::string badConditionsText(std::uint16_t conditions) {
    constexpr std::array red_badcon{"Modbus", "H1-1",       "H1-2",      "H1-3",
                                    "H1-4",   "LiveList",   "Eth1",      "HSE link",
                                    "Eth2",   "SerialSync", "UnableSync"};
    std::string text;
    for (unsigned bit = 0; bit < 16; ++bit)
        if (conditions >> bit & 1)
            text += (text.empty() ? "" : " : ") + (bit < red_badcon.size()
                                                       ? formatted("%-10s", red_badcon[bit])
                                                       : formatted("Bit %-6u", bit));
    return text.empty() ? "None      " : text;
}

std::string WebMonGetText(const Context& context, std::string_view key) {
    const Key* row = find(key);
    return row ? row->answer({context, key.substr(row->name.size())}) : "";
}

bool WebMonGetInt(std::string_view key) {
    return key == "DHCP" && (HrdwGetStartUpConditions() & START_DHCP) != 0;
}

bool isKey(std::string_view key) {
    return find(key) != nullptr;
}

bool keyActs(std::string_view key) {
    return isKey(key) && find(key)->acts;
}

} // namespace web
