// The I/O server's commands of the maintenance console.

#include <rackio/Debug.h>

#include "Handlers.h"
#include <Platform/Console.h>
#include <bsp/Text.h>
#include <rackio/Downloads.h>
#include <rackio/RemoteIo.h>
#include <rackio/Temperature.h>

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

namespace {

// No value means that the text was refused; the commands then return false and change nothing.
std::optional<std::uint8_t> number(const char* text) {
    return bsp::parseNumber<std::uint8_t>(text);
}
/// An argument that may be left out.
std::optional<std::uint8_t> numberOrZero(const char* text) {
    // An argument left out arrives as an empty string, not as null. Text that is there but is no
    // number still gives no value, so a typing error is not taken for 0.
    return *text ? number(text) : 0;
}

// Each line goes through "%s", so a percent sign in a text is printed and not taken as a format.
void reply(int connection, std::initializer_list<const char*> lines) {
    for (const char* line : lines)
        DbgAddReply(connection, "%s", line);
}

// --- switches and settings -----------------------------------------------------------------------

bool setLogLevel(int connection, char* const* arguments) {
    changeLogLevel(connection, arguments, "IOServer", ucIOSLogLevel);
    return true;
}

bool toggleDownloadLog(int connection, char* const*) {
    toggleLogSwitch(connection, "DBG_IOM_DOWNLOAD", DBG_IOM_DOWNLOAD);
    sayNoSuchLog(connection);
    return true;
}

// The help text is made from the flag's own name: the entry for DBG_IOR_MAO reads "Change
// DBG_IOR_MAO". Renaming a flag therefore changes what the operator sees.
#define TOGGLE(command, flag) {command, "", "Change " #flag, TOGGLE_LOG_SWITCH(flag)}

// The setting is assigned while the reply is put together, and only when the text gave a value.
// Otherwise it keeps its old value and the command returns false.
bool change(int connection, const char* text, std::uint8_t& setting, const char* name) {
    const auto value = number(text);
    if (value)
        DbgAddReply(connection, "Changed %s: %d ", name, setting = *value);
    return value.has_value();
}
bool setInterval(int connection, char* const* arguments) {
    return change(connection, arguments[1], ucCurrentReadsInterval, "CurrentReadsInterval");
}
bool setPages(int connection, char* const* arguments) {
    return change(connection, arguments[1], ucMaxPagePerCard, "MaxPagePerCycle");
}

// --- the configuration ---------------------------------------------------------------------------

void showModule(int connection, const ConfModule& module, std::uint8_t rack, std::uint8_t slot) {
    // The row joins two sources: the module as it is configured, and the state and last command of
    // the card in that slot.
    const ModuleState card = getModuleState(rack, slot);
    char head[64];
    std::snprintf(head, sizeof head, "[%d,%d]   %d   %d   %d   %d   %d   %d   |", rack, slot,
                  module.type, module.direction, module.registrations, module.clients, card.state,
                  card.command);
    // The points of an input module have no single owner, so its row ends here, with blanks under
    // the owners and the error bits to keep the columns in line.
    if (module.direction == IO_INPUT)
        return DbgAddReply(connection, "%s                   |  %d            |", head,
                           module.error);
    std::string owners;
    // One digit for each of 16 points, whatever the module has, with a gap after point 7 to fit
    // the heading. By the legend, a module with its first group owned by the blocks and its second
    // by the ladder shows 22222222 11111111.
    for (int point = 0; point < 16; ++point)
        owners += (point == 8 ? " " : "") + std::to_string(IOClients{module.owners[point]});
    DbgAddReply(connection, "%s %s |  %d   %2x   %2x  |", head, owners.c_str(), module.error,
                module.errorPoints[0], module.errorPoints[1]);
}

bool showArea(int connection, char* const* arguments) {
    const auto wanted = numberOrZero(arguments[1]);
    if (!wanted)
        return false;
    // 0, or no argument, stands for the active area. A number above 2 gets the refusal, but the
    // heading and the legend still follow, and the command counts as handled.
    if (*wanted == 0)
        DbgAddReply(connection, "Show Area Ativa: %d", ucActiveMioArea);
    else if (*wanted <= 2)
        DbgAddReply(connection, "Show Area : %d Ativa=%d", *wanted, ucActiveMioArea);
    else
        DbgAddReply(connection, " Comando Invalido!!!! ");
    DbgAddReply(connection, "SMState : %d ", ucSMState);
    reply(connection, {"[R,S], Io ,In ,Num,Cli ,MIO ,Cur | Grupo[0] Grupo[1] | Err , BitErr  |",
                       "[R,S],Type,Out,Cli,Type,Stat,Cmd | 01234567 01234567 | Code, [0],[1] |",
                       "---------------------------------|-------------------|---------------|"});
    // There are two areas, so a number that is not the active one's means the backup: while area 2
    // is active, "miocfg 1" shows the backup.
    const ModuleArea& area = IOSgetMIOArea(
        *wanted == 0 || *wanted == ucActiveMioArea ? MioArea::Active : MioArea::Backup);
    // The condition on the number keeps the table empty after a refusal. Places count through the
    // racks, so the quotient by IO_SLOTS is the rack and the remainder the slot.
    for (std::uint8_t place = 0; *wanted <= 2 && place < area.size(); ++place)
        if (area[place].type != IO_NONE)
            showModule(connection, area[place], place / IO_SLOTS, place % IO_SLOTS);
    reply(connection,
          {"---------Legend: ", "CliType : 1-Ladder;2-Blocks;3-Both",
           " IOType : 1-NoIO;2-8DI;3-16DI;4-8DO;5-16DO;6-8DI4DO;7-8AI;8-4AO;9-8Temp;10-16Pul",
           "          11-8HartIn;12-8HartOut;13-16DI_IOR;14-16DO_IOR;15-8AI_IOR;16-8AO_IOR",
           "  InOut : 0-Input;1-Output;2-InOut",
           "ErrorModule: 0-NoErr;1-SlotUsedLadder;2-PointUsedLadder;3-TempUsedLadder;"
           "4-SlotUsedBlock;5-PointUsedBlock;6-TempUsedBlock"});
    return true;
}

/// Null for a code without a text.
const char* getErrCodeStr(std::uint8_t code) {
    // The index is the error code, so the order has to stay that of the ErrorModule legend in
    // showArea(). The blank after \x96 ends the escape; a hexadecimal digit directly behind it
    // would become part of it.
    static constexpr const char* TEXTS[] = {
        nullptr,
        "Slot conflicts with other module.",
        "Point not available, used by ladder.",
        "Different configurations for the module. Used by the ladder.",
        "Slot Not Available \x96 This slot is being used by a block.",
        "Point Not Available \x96 This point is being used by a block.",
        "Different configurations for the module. Used by the block.",
    };
    // Code 0 and codes past the table both give null, by which showErrors() passes over a slot.
    return code < std::size(TEXTS) ? TEXTS[code] : nullptr;
}

std::string getErrPointStr(std::uint16_t points) {
    std::string list;
    // Bit n stands for point n. One-digit numbers get a blank in front, so 0x0401, with bits 0 and
    // 10, gives " 0 10 ".
    for (int point = 0; point < 16; ++point)
        if (points >> point & 1)
            list += (point < 10 ? " " : "") + std::to_string(point) + " ";
    logIf(ucIOSLogLevel, " getErrPointStr uiErrorPoint=%d - Points: %s", points, list.c_str());
    return list;
}

bool showErrors(int connection, char* const*) {
    reply(connection,
          {" Error Detected in the folowing modules ", " -------------------------------------- "});
    for (std::uint8_t place = 0; place < IO_RACKS * IO_SLOTS; ++place) {
        const std::uint8_t rack = place / IO_SLOTS, slot = place % IO_SLOTS;
        const auto [code, points] = IOSgetModuleErr(rack, slot);
        const char* text = getErrCodeStr(code);
        if (!text)
            continue;
        // A conflict over a whole slot names no points and gets the short line. Otherwise the
        // second byte holds points 8 to 15: bytes 1 and 4 join to 0x0401, that is points 0 and 10.
        if (points[0] || points[1])
            DbgAddReply(connection, " Rack:%2d Slot:%d Points: %s ", rack, slot,
                        getErrPointStr(points[1] << 8 | points[0]).c_str());
        else
            DbgAddReply(connection, " Rack:%2d Slot:%d ", rack, slot);
        DbgAddReply(connection, " Error = %2d - %-60s ", code, text);
    }
    return true;
}

bool showFlags(int connection, char* const*) {
    // Everything is widened to 32 bits here, so that one format serves flags, enumerations and
    // times alike.
    const auto show = [&](const char* name, std::uint32_t value) {
        DbgAddReply(connection, "%-21s = %u ", name, value);
    };
    show("MIOClients", ucMIOClients);
    show("CallMIOScan", static_cast<std::uint8_t>(ucCallMIOScan));
    show("Macrocycle_Ladder", ladderSide.ladderGetActualMacrocyle());
    // The cast is needed because a scoped enumeration does not convert to a number by itself.
    show("MacroCycle_Blocks", blocksSide.SmGetTargetFbMacrocycle() / 32);
    // The blocks count their macrocycle in 1/32 ms. Divided, 32000 shows as 1000 and can be
    // compared with the ladder's line above, as passDuration() does it.
    show("FlagBlkNewDownload", getFlagBlkNewDownload());
    show("FlagLadderNewDownload", getFlagLadderNewDownload());
    // The HC block is asked only while the blocks are a client; without them the line shows 0.
    show("FlagHcBlkOnline", (ucMIOClients & IO_BLOCKS) && getFlagHcBlkOnline());
    show("BlkInScanType", ucBlkInScanType);
    show("BlkOutScanType", ucBlkOutScanType);
    show("IO_RunScan ? (0/1)", ucIO_RunScan);
    show("IMBRackType", IMBRackType());
    show("ulTypeOfRack", ladderSide.getTypeOfRack());
    DbgAddReply(connection, "--------- Hart custom scan configuration flags: ");
    show("CurrentReadsInterval", ucCurrentReadsInterval);
    show("MaxPagePerCycle", ucMaxPagePerCard);
    reply(connection,
          {"---------Legend : ", "ClientType(MIOClients,CallMIOScan) : 1-Ladder;2-Blocks",
           "ScanType : 0-InScan,1-OutScanMirror,2-OutScanFault,3-OutScanPowerUp,4-BlockStop,"
           "5-LadSafeMode,6-LadFreeze,7-LadStop"});
    return true;
}

// --- temperature modules -------------------------------------------------------------------------

void showChannel(int connection, int channel, const SConfigTemp* blocks, const SConfigTemp* ladder,
                 std::uint8_t view) {
    // A view of one side prints only that side, in its own half of each column. If that side is
    // absent, the last branch fails as well and the channel gets no line. Any view other than 1 or
    // 2 compares, which takes both sides.
    if (view == IO_LADDER && ladder)
        DbgAddReply(connection, "[%d] |      %2d  |        %2d  |      %2d  |      %2d ", channel,
                    ladder->SensorClass, ladder->Connection, ladder->BurnoutSt, ladder->EngUnit);
    else if (view == IO_BLOCKS && blocks)
        DbgAddReply(connection, "[%d] | %2d       |  %2d        | %2d       | %2d      ", channel,
                    blocks->SensorClass, blocks->Connection, blocks->BurnoutSt, blocks->EngUnit);
    else if (blocks && ladder)
        DbgAddReply(
            connection,
            "[%d] | %2d  %2d  | %2d  %2d  | %2d  %2d  | %2d  %2d | %4.2f %4.2f | %4.2f %4.2f ",
            channel, blocks->SensorClass, ladder->SensorClass, blocks->Connection,
            ladder->Connection, blocks->BurnoutSt, ladder->BurnoutSt, blocks->EngUnit,
            ladder->EngUnit, blocks->fHighRange.get(), ladder->fHighRange.get(),
            blocks->fLowRange.get(), ladder->fLowRange.get());
}

bool compareTemperatures(int connection, char* const* arguments) {
    // The channel is read with 16 bits, as it carries the rack and the slot together.
    const auto channel = bsp::parseNumber<std::uint16_t>(arguments[1]);
    const auto view = numberOrZero(arguments[2]);
    // The 0 only allows the channel to be built before the check; a missing number is still
    // refused below.
    const IOChannel at(channel.value_or(0));
    // This has to come before the area is asked, since the result of that call is dereferenced
    // without a test.
    if (!channel || !view || !at.inRack())
        return false;
    const ConfModule& module = *IOSgetMIOAreaRS(MioArea::Active, at.rack, at.slot);
    // Another type keeps a different record in the same place. With no users both pointers become
    // null, so nothing is read as a temperature configuration and no channel is printed.
    const IOClients users = module.type == IO_8TEMP ? usersOf(module) : 0;
    const auto* blocks = imageOfBlocks<ImageTemp>(users, module);
    const auto* ladder = recordOfLadder<STemperatureIn>(users, module);
    DbgAddReply(connection, " TEMP CONFIGURATION [%d,%d] RetchkConf=%d", at.rack, at.slot,
                IOSchkTempCfg(blocks, ladder));
    reply(connection, {"Pos | SenClas | Connect | BOutSta | EngUni |  EU100        |    EU0  ",
                       "    | Blk Lad | Blk Lad | Blk Lad | Bk Lad | Blk     Lad   | Blk    Lad "});
    for (int i = 0; i < 8; ++i)
        showChannel(connection, i, blocks ? &blocks->channel[i] : nullptr,
                    ladder ? &ladder->channel[i] : nullptr, *view);
    return true;
}

// --- remote I/O ----------------------------------------------------------------------------------

bool showRemoteStatus(int connection, char* const* arguments) {
    const auto first = number(arguments[1]);
    const auto count = numberOrZero(arguments[2]);
    if (!first || !count)
        return false;
    // A count of 0, or none, becomes 1: "iorgetstatus 5" shows index 5 alone, and "iorgetstatus 5
    // 3" shows 5, 6 and 7.
    for (int index = *first; index < *first + std::max<int>(*count, 1); ++index) {
        if (const auto status = GetIORStatus(index))
            DbgAddReply(connection, "IOR Status [%d] = %x ", index, *status);
        else
            DbgAddReply(connection, " IOR Status [%d] Not Found!!! ", index);
    }
    return true;
}

void showBytes(int connection, std::span<const std::uint8_t> bytes) {
    constexpr std::size_t IN_A_LINE = 16;
    // Each line begins with the decimal offset of its first byte. 20 bytes give a line at 0 with
    // 16 of them and one at 16 with the other 4; an empty span prints nothing.
    for (std::size_t first = 0; first < bytes.size(); first += IN_A_LINE) {
        // A byte takes a blank and two digits, and the terminator one more: 3 * 16 + 1 = 49
        // characters.
        char line[3 * IN_A_LINE + 1];
        // The limit of 4 includes the terminator, which the next byte overwrites; the last one
        // ends the line, also a short one.
        for (std::size_t i = 0; i < IN_A_LINE && first + i < bytes.size(); ++i)
            std::snprintf(line + 3 * i, 4, " %02X", bytes[first + i]);
        DbgAddReply(connection, "%2zu:%s", first, line);
    }
}

using Window = std::array<std::uint8_t, IO_WINDOW_SIZE>;
bool showWindow(int connection, IORResult result, const Window& window) {
    if (result == IOR_DONE)
        showBytes(connection, window);
    else if (result == IOR_SILENT)
        DbgAddReply(connection, "No master scanner answers.");
    // Only a page or place out of range counts as a wrong argument. A silent scanner was asked
    // properly, so the command succeeded.
    return result != IOR_OUT_OF_RANGE;
}

bool showMasterPage(int connection, char* const* arguments) {
    const auto page = number(arguments[1]);
    Window window;
    // The window is passed by reference and filled by the inner call before showWindow() runs. It
    // starts without values, which is why showWindow() reads it only after IOR_DONE.
    return page && showWindow(connection, IOR_GetMSBytes(*page, 0, window), window);
}

bool showSlavePage(int connection, char* const* arguments) {
    // With the window left out, 0 asks for the scanner itself; 1 to 4 ask for a pair of cards.
    const auto rack = number(arguments[1]), slot = numberOrZero(arguments[2]);
    Window window;
    return rack && slot &&
           showWindow(connection, IOR_GetSSIOBytes(*rack, *slot, 0, window), window);
}

bool sendCommand(int connection, char* const* arguments) {
    std::vector<std::uint8_t> numbers;
    // The first step passes over the command's own name, and the empty string after the last
    // argument ends the loop. One bad number refuses the whole command before anything is sent.
    for (++arguments; **arguments; ++arguments) {
        const auto value = number(*arguments);
        if (!value)
            return false;
        numbers.push_back(*value);
    }
    // The size is tested first, as the places that are compared next exist only then.
    if (numbers.size() < 3 || numbers[0] >= IOR_RACKS || numbers[1] >= IO_SLOTS)
        return false;
    IORResponse response;
    // The operator types rack, slot, command, but the call takes the command first. What follows
    // the third number is the command's data and may be empty: "iorcmd 1 2 7 9" carries the single
    // byte 9.
    const IORAnswer answer =
        IOR_DoSendcmd(numbers[2], numbers[0], numbers[1], std::span(numbers).subspan(3), response);
    // A refusal or a failure of the card is a result to show, not a wrong argument, so the command
    // returns true in either case.
    DbgAddReply(connection, "Answer 0x%02X: %s", answer,
                answer == IOR_CMD_RESP_OK          ? "done"
                : answer == IOR_CMD_RESP_NOT_READY ? "busy"
                                                   : "failed");
    // Only the part that the answer filled is shown; its size has to stay within the buffer.
    showBytes(connection, std::span(response.bytes).first(response.size));
    return true;
}

// Each entry has the name, the arguments, the help text and the handler. The dispatcher and the
// help both go through this table, so a new entry appears in both.
constexpr ConsoleCommand COMMANDS[] = {
    {"eniomdownload", "", "Change DBG_IOM_DOWNLOAD", toggleDownloadLog},
    TOGGLE("eniosscanin", DBG_IOS_SCAN_IN),
    TOGGLE("enioscanout", DBG_IOS_SCAN_OUT),
    TOGGLE("eniosmiocfg", DBG_IOS_MIOCFG),
    TOGGLE("eniormao", DBG_IOR_MAO),
    TOGGLE("eniomaov", DBG_IOS_MAO_V),
    TOGGLE("eniorscan", DBG_IOR_SCAN),
    {"iorgetstatus", "[Param] [NrParam] ", "Return the IOR Status", showRemoteStatus},
    {"mioflags", "", "mioflags", showFlags},
    {"miocfg", "[Area]", "mioconfig 1-area1 2-Area2 Blank-Active", showArea},
    {"miogeterr", "", "lists the slots with a configuration error", showErrors},
    {"IOSloglvl", "0..4", "sets the log level; 0 is off", setLogLevel},
    {"setcurrent", "PASSES", "HART: passes for devices between two for currents", setInterval},
    {"setpage", "DEVICES", "HART: devices of a module that one pass visits", setPages},
    {"chktemp", "CHANNEL [1|2]",
     "compares the temperature configurations, or shows the ladder's "
     "(1) or the blocks' (2)",
     compareTemperatures},
    {"iormaster", "PAGE", "shows page 0 to 7 of the master scanner", showMasterPage},
    {"iorslave", "RACK [WINDOW]", "shows a slave scanner, or with 1 to 4 a pair of cards",
     showSlavePage},
    {"iorcmd", "RACK SLOT COMMAND [BYTE...]", "sends a command to a remote card", sendCommand},
};

} // namespace

void IOSEnableDebug() {
    RegisterDebugCallBack(IOServerCallback, IOServerHelpCallback);
}

bool IOServerCallback(int connection, char* const* arguments) {
    return runConsoleCommand(COMMANDS, connection, arguments);
}

void IOServerHelpCallback(int connection, char* const* arguments) {
    // Without a topic this is an empty string, which matches neither name, so the I/O server adds
    // nothing to the general help.
    const std::string_view topic = arguments[1];
    if (topic != "all" && topic != "ios")
        return;
    // The rule has a name because the reply keeps only pointers to its characters, twice.
    const std::string line(79, '-');
    reply(connection,
          {"", line.c_str(), "IOSERVER: Supported debug commands.", line.c_str(), "Commands:\n"});
    for (const ConsoleCommand& command : COMMANDS) {
        // The blank is added only before arguments, which keeps bare names clean. Usages are
        // padded to 13 characters: "miocfg [Area]" just fits, while "iormaster PAGE" has 14 and
        // moves its colon by one.
        const std::string usage =
            command.name + std::string(*command.arguments ? " " : "") + command.arguments;
        DbgAddReply(connection, "%-13s : %s", usage.c_str(), command.help);
    }
}
