// The engine's commands of the maintenance console.

#include <1131/LadderHW.h>

#include <Platform/Console.h>
#include <Platform/Log.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

// Holds 0 to 4. setLogLevel checks the range before it stores, because it then uses the same value
// as an index into its texts.
NV_COLDZ std::uint8_t ucLadLogLevel;
std::uint8_t DBGLOG_SCAN_LADDER = 0;
std::uint8_t DBG_LAD_MIOCFG = 0;

namespace {

// Takes exactly one digit from 0 to 4: "3" gives '3' - '0' = 3 and the fourth text. Anything else,
// such as "10" or an empty parameter, leaves the level as it is and answers with the current one,
// so the command without a parameter serves as a query.
void setLogLevel(int connection, const char* level) {
    static constexpr const char* texts[] = {
        "Ladder - all logs disabled!", "Ladder Exception log level enabled!",
        "Ladder Warning log level enabled!", "Ladder Debug log level enabled!",
        "Ladder Deep Debug log level enabled!"};
    DbgAddReply(connection, "CMD=%s, P1=%s", "ladloglvl", level);
    std::string_view digit = level;
    if (digit.size() == 1 && digit[0] >= '0' && digit[0] <= '4') {
        ucLadLogLevel = static_cast<std::uint8_t>(digit[0] - '0');
        DbgAddReply(connection, "%s", texts[ucLadLogLevel]);
    } else {
        DbgAddReply(connection, "Invalid Ladder log level!");
        DbgAddReply(connection, "Current log level : %d ", ucLadLogLevel);
    }
}

/// The instructions count nothing; who watches the module still gets the lines.
void logAnalogStatistics(int, const char*) {
    UdpLogMsg("-- DBG MAI Statistics --");
    UdpLogMsg("FAIL_TRY_1 = %d , FAIL_TRY_2 = %d , FAIL_TRY_3 = %d , FAIL_TRY_4 = %d , "
              "FAIL_TRY_5 = %d",
              0, 0, 0, 0, 0);
    UdpLogMsg("SCAN_TIME_NOK = %d , READY_OK = %d , READY_NOK = %d", 0, 0, 0);
    UdpLogMsg("READ_OK = %d , DIFF_VALUE = %d , BURNOUT1 = %d , BURNOUT2 = %d", 0, 0, 0, 0);
    UdpLogMsg("RST_OUT_1 = %d , RST_OUT_2 = %d , IS_THERE_2A = %d , IS_THERE_2B = %d", 0, 0, 0, 0);
    UdpLogMsg("-- DBG MAI Statistics --");
}
// Goes to the log like the analog lines, not to the connection that asked; the unused parameters
// are there to fit Command::run.
void logDigitalStatistics(int, const char*) {
    UdpLogMsg("-- DBG MDO Statistics --");
    UdpLogMsg("READY_OK = %d , READY_NOK = %d", 0, 0);
    UdpLogMsg("-- DBG MDO Statistics --");
}

/// The modules found in racks 0 to `last`.
void listModules(int connection, const char* last) {
    // An empty or non-numeric parameter gives 0, so rack 0 alone is listed. The cast keeps the low
    // eight bits before the limit applies: -1 becomes 255 and is then cut to the last rack, while
    // 256 becomes 0.
    auto lastRack = std::min<unsigned>(static_cast<std::uint8_t>(std::atoi(last)), IO_RACKS - 1);
    DbgAddReply(connection, "[R,S] IDHW - Module ");
    for (unsigned rack = 0; rack <= lastRack; ++rack)
        for (unsigned slot = 0; slot < IO_LOCAL_SLOTS; ++slot) {
            std::uint8_t id = nvol1131.ucModuleIdHW[rack * IO_LOCAL_SLOTS + slot];
            // Four characters and the closing zero, as getModID writes them. It is read only when
            // getModID has found the code, since otherwise its first four bytes are not set.
            char name[5];
            DbgAddReply(connection, "[%d,%d]  %3d - %s ", rack, slot, id,
                        getModID(id, name) ? name : "Empty");
        }
}

// Swaps 0 and 1; the switch must hold one of the two for this to work.
void toggle(int connection, const char* name, std::uint8_t& debugSwitch) {
    debugSwitch = 1 - debugSwitch;
    DbgAddReply(connection, "Changed %s : %d ", name, debugSwitch);
}

/// By the identification byte that a module shows.
struct ModuleName {
    std::uint8_t code;
    // Exactly four characters, padded with blanks, because getModID copies four whatever the text.
    const char* name;
};
constexpr ModuleName moduleNames[] = {{12, "8DI "}, {13, "16DI"}, {14, "8DO "}, {15, "16DO"},
                                      {16, "DIDO"}, {17, "8AI "}, {18, "4AO "}, {20, "PULS"}};

struct Command {
    std::string_view name;
    // The parameter is never null: LadCallback passes an empty string when none was typed.
    void (*run)(int connection, const char* parameter);
};
constexpr Command commands[] = {
    {"ladloglvl", setLogLevel},
    {"maistats", logAnalogStatistics},
    {"mairst", [](int, const char*) { UdpLogMsg("Reseting MAI Statistics"); }},
    {"mdostats", logDigitalStatistics},
    {"mdorst", [](int, const char*) { UdpLogMsg("Reseting MDO Statistics"); }},
    {"modid", listModules},
    {"enscanladder",
     [](int connection, const char*) {
         toggle(connection, "DBGLOG_SCAN_LADDER", DBGLOG_SCAN_LADDER);
     }},
    {"enladmiocfg",
     [](int connection, const char*) { toggle(connection, "DBG_LAD_MIOCFG", DBG_LAD_MIOCFG); }},
};

} // namespace

// The name must match entirely and in case. Answers 1 when a command of the table has run, even if
// it refused its parameter, and 0 when the name is not in the table.
int LadCallback(int connection, int count, char* const* arguments) {
    for (const Command& command : commands)
        if (command.name == arguments[0]) {
            command.run(connection, count > 1 ? arguments[1] : "");
            return 1;
        }
    return 0;
}

int LadHelpCallback(int connection, int count, char* const* arguments) {
    std::string_view topic = count > 1 ? arguments[1] : "";
    if (topic != "all" && topic != "lad")
        return 0;
    const std::string line(79, '-');
    DbgAddReply(connection, "\n");
    DbgAddReply(connection, "%s\n", line.c_str());
    DbgAddReply(connection, "Ladder: Supported debug commands.");
    DbgAddReply(connection, "%s\n", line.c_str());
    DbgAddReply(connection, "Commands:\n");
    return 1;
}

// `name` needs room for five bytes. An unknown code, such as 19, gives 0 and leaves all but the
// closing zero untouched.
int getModID(std::uint8_t code, char* name) {
    name[4] = 0;
    for (const ModuleName& module : moduleNames)
        if (module.code == code) {
            std::copy_n(module.name, 4, name);
            return 1;
        }
    return 0;
}
