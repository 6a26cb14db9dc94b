// One row for each key, or family of keys, in the table at the end.

#include "monitor/Keys.h"

#include "monitor/FirmwareUpdate.h"
#include "monitor/Html.h"
#include "monitor/Restart.h"
#include "monitor/Supplies.h"
#include <HotStandby/HotStandby.h>
#include <Platform/Crc.h>
#include <Platform/Eeprom.h>
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Redund/Redundancy.h>
#include <labeling/Identity.h>
#include <rackio/ModuleBus.h>

#include <algorithm>
#include <ctime>

namespace web {
namespace {

/// A key's request, and which member of its family it names.
struct Asked : Context {
    unsigned member;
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

std::string macAddress(const Asked& asked) {
    const auto mac = HrdwGetMacAddr(asked.member);
    return formatted("%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                     mac[5]);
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

std::string badConditions(const Asked& asked) {
    const redund::PairStatus pair = redundancy().pairStatus();
    return badConditionsText((asked.member == 0 ? pair.primary : pair.secondary).badConditions);
}

// --- the table -----------------------------------------------------------------------------------

struct Key {
    std::string_view name;
    std::string (*answer)(const Asked&);
    std::string_view members = {}; ///< of a family: one of these characters follows the name
    bool acts = false;
};

constexpr std::string_view DIGITS = "0123456789";
using enum SupplyMeasurement;

#define ANSWER(text) []([[maybe_unused]] const Asked& asked) -> std::string { return text; }
constexpr Key KEYS[] = {
    {"CFGSTAT", ANSWER(escaped(asked.status))},
    {"GETDEVNAME", ANSWER("QKRM ")},
    {"GETCOMPLINK", ANSWER("<a href=\"https://zarn.example/\" target=\"_blank\">ZARN</a>")},
    {"GETCOPYRIGHT", ANSWER("Copyright &copy; ZARN")},
    {"GETFIRMVER", firmwareVersion},
    {"GETMONVER", monitorVersion},
    {"GETRUNMODE", runningMode},
    {"GETSERIAL", serialNumber},
    {"GETDEVTAG", deviceTag},
    {"GETBATINFO", battery},
    {"GETPLDVER", busLogic},
    {"GETRACKINFO", rackKind},
    {"MAC_", macAddress, "AB"},
    {"GETFTPSTATUS", ftpStatus},
    {"GETFTPCOMP", monitorCompatibility},
    {"FWUPDISABLED", ANSWER(fwupOldVersion ? "disabled" : "")},
    {"FWUPNOTICE", updateNotice},
    {"RESET_FWUP", restartForUpdate, {}, true},
    {"RESTART", restart, {}, true},
    {"GETREDSTATUS", syncStatus},
    {"GETREDROLE", role},
    {"GETREDPRISN", ANSWER(std::to_string(redundancy().pairStatus().primary.serialNumber))},
    {"GETREDSECSN", ANSWER(std::to_string(redundancy().pairStatus().secondary.serialNumber))},
    {"GETREDIP0", ANSWER(bsp::dotted(redund::RedGetPrimaryIpAddress(asked.member))), "01"},
    {"GETREDIP1", ANSWER(bsp::dotted(redund::RedGetSecondaryIpAddress(asked.member))), "01"},
    {"GETREDBADC", badConditions, "01"},
    {"GETRACKST0", ANSWER(rackCell(asked.member)), DIGITS},
    {"GETRACKST1", ANSWER(rackCell(10 + asked.member)), "012345"},
    {"GETPWRADDR", ANSWER(supplyField(asked.member, {})), DIGITS},
    {"GETPWRINPV", ANSWER(supplyField(asked.member, InputVoltage)), DIGITS},
    {"GETPWROUTV", ANSWER(supplyField(asked.member, OutputVoltage)), DIGITS},
    {"GETPWROUTC", ANSWER(supplyField(asked.member, OutputCurrent)), DIGITS},
    {"GETPWRRIPP", ANSWER(supplyField(asked.member, Ripple)), DIGITS},
    {"GETPWRTEMP", ANSWER(supplyField(asked.member, Temperature)), DIGITS},
};
#undef ANSWER

const Key* find(std::string_view key) {
    const auto found = std::ranges::find_if(KEYS, [&](const Key& row) {
        return row.members.empty()
                   ? key == row.name
                   : key.size() == row.name.size() + 1 && key.starts_with(row.name) &&
                         row.members.find(key.back()) != key.npos;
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
    return row ? row->answer({context, static_cast<unsigned>(row->members.find(key.back()))}) : "";
}

bool isKey(std::string_view key) {
    return find(key) != nullptr;
}

bool keyActs(std::string_view key) {
    return isKey(key) && find(key)->acts;
}

} // namespace web
