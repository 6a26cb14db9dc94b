// The engine's commands of the maintenance console.

#include <Platform/Console.h>

#include <1131/LadderHW.h>
#include <Platform/Log.h>

#include <algorithm>
#include <string>
#include <string_view>

// A cold start sets this to LADDER_LOG_EXCEPTION. A warm start does not touch it, so a level
// chosen with ladloglvl is kept.
NV_COLDZ std::uint8_t ucLadLogLevel;
// Starts as off and is flipped by enscanladder, as DBG_LAD_MIOCFG is by enladmiocfg.
bool DBGLOG_SCAN_LADDER = false;
bool DBG_LAD_MIOCFG = false;

namespace {

// Passes ucLadLogLevel on to changeLogLevel together with the raw arguments, so the text of the
// new level is not looked at here.
bool setLogLevel(int connection, char* const* arguments) {
    changeLogLevel(connection, arguments, "Ladder", ucLadLogLevel);
    sayNoSuchLog(connection);
    return true;
}

// The module instructions count nothing; their counters are always 0.

bool logAnalogStatistics(int, char* const*) {
    UdpLogMsg("-- DBG MAI Statistics --");
    UdpLogMsg("FAIL_TRY_1 = %d , FAIL_TRY_2 = %d , FAIL_TRY_3 = %d , FAIL_TRY_4 = %d , "
              "FAIL_TRY_5 = %d",
              0, 0, 0, 0, 0);
    UdpLogMsg("SCAN_TIME_NOK = %d , READY_OK = %d , READY_NOK = %d", 0, 0, 0);
    UdpLogMsg("READ_OK = %d , DIFF_VALUE = %d , BURNOUT1 = %d , BURNOUT2 = %d", 0, 0, 0, 0);
    UdpLogMsg("RST_OUT_1 = %d , RST_OUT_2 = %d , IS_THERE_2A = %d , IS_THERE_2B = %d", 0, 0, 0, 0);
    UdpLogMsg("-- DBG MAI Statistics --");
    return true;
}
bool resetAnalogStatistics(int, char* const*) {
    UdpLogMsg("Reseting MAI Statistics");
    return true;
}
bool logDigitalStatistics(int, char* const*) {
    UdpLogMsg("-- DBG MDO Statistics --");
    UdpLogMsg("READY_OK = %d , READY_NOK = %d", 0, 0);
    UdpLogMsg("-- DBG MDO Statistics --");
    return true;
}
bool resetDigitalStatistics(int, char* const*) {
    UdpLogMsg("Reseting MDO Statistics");
    return true;
}

/// By the identification byte that a module shows.
struct ModuleName {
    // The key of the search in getModID. The codes have to differ, because the first match wins.
    std::uint8_t code;
    const char* name;
};
// The names are padded with blanks to four characters, which keeps the columns of modid aligned.
constexpr ModuleName MODULE_NAMES[] = {
    {12, "8DI "}, {13, "16DI"}, {14, "8DO "}, {15, "16DO"}, {16, "DIDO"}, {17, "8AI "},
    {18, "4AO "}, {19, "TEMP"}, {20, "PULS"}, {21, "8HI "}, {22, "8HO "},
};

// Searches the table by code: 19 gives "TEMP". A code without a row gives "Empty", so an unknown
// module reads the same as an empty slot; the number printed beside it by listModules tells them
// apart.
const char* getModID(std::uint8_t code) {
    const auto* module = std::ranges::find(MODULE_NAMES, code, &ModuleName::code);
    return module == std::end(MODULE_NAMES) ? "Empty" : module->name;
}

bool listModules(int connection, char* const* arguments) {
    // Text that is no number gives 0, and then rack 0 alone is listed.
    const auto last = static_cast<std::uint8_t>(std::atoi(arguments[1]));
    DbgAddReply(connection, "[R,S] IDHW - Module ");
    // The limit is inclusive: RACK 2 lists racks 0, 1 and 2. Capping it at IO_RACKS - 1 keeps a
    // larger number from indexing beyond the module table.
    for (unsigned rack = 0; rack <= std::min<unsigned>(last, IO_RACKS - 1); ++rack)
        for (unsigned slot = 0; slot < IO_LOCAL_SLOTS; ++slot) {
            // The identifications lie rack by rack, IO_LOCAL_SLOTS of them for each rack.
            const std::uint8_t id = nvol1131.ucModuleIdHW[rack * IO_LOCAL_SLOTS + slot];
            DbgAddReply(connection, "[%d,%d]  %3d - %s ", rack, slot, id, getModID(id));
        }
    return true;
}

// Both the execution in LadCallback and the help in LadHelpCallback read this table, so a new
// command needs no more than a row here. A row has the name, the arguments, the help text and the
// handler.
constexpr ConsoleCommand COMMANDS[] = {
    {"ladloglvl", "0..4",
     "how much the ladder engine logs. At every level, \"POP at line 718.\" after a host's "
     "commands is normal: the host has left",
     setLogLevel},
    {"maistats", "", "logs the statistics of the analog input instructions", logAnalogStatistics},
    {"mairst", "", "resets them", resetAnalogStatistics},
    {"mdostats", "", "logs the statistics of the digital output instructions",
     logDigitalStatistics},
    {"mdorst", "", "resets them", resetDigitalStatistics},
    {"modid", "RACK", "the modules found in the racks up to this one", listModules},
    {"enscanladder", "", "switches the log of the pulse accumulators",
     TOGGLE_LOG_SWITCH(DBGLOG_SCAN_LADDER)},
    {"enladmiocfg", "", "switches the log of the module registration",
     TOGGLE_LOG_SWITCH(DBG_LAD_MIOCFG)},
};

} // namespace

bool LadCallback(int connection, char* const* arguments) {
    return runConsoleCommand(COMMANDS, connection, arguments);
}

void LadHelpCallback(int connection, char* const* arguments) {
    // The topic must be a real string, since a string_view cannot be built from null. Topics other
    // than "all" and "lad" get no answer.
    const std::string_view topic = arguments[1];
    if (topic != "all" && topic != "lad")
        return;
    const std::string line(79, '-');
    DbgAddReply(connection, "\n");
    DbgAddReply(connection, "%s\n", line.c_str());
    DbgAddReply(connection, "Ladder: Supported debug commands.");
    DbgAddReply(connection, "%s\n", line.c_str());
    DbgAddReply(connection, "Commands:\n");
    helpConsoleCommands(COMMANDS, connection);
}
