// Commands in a table, for every subsystem that has some.

#include <Platform/Console.h>

#include "ConsoleSession.h"
#include <bsp/Guard.h>

#include <cstring>
#include <set>
#include <string>

void introduceCommands(std::span<const ConsoleCommand> commands) {
    static std::set<std::string_view> known{"help"};
    for (const ConsoleCommand& command : commands)
        if (!known.insert(command.name).second)
            bsp::endForMistake("The console command \"%s\" is declared twice", command.name);
}

bool runConsoleCommand(std::span<const ConsoleCommand> commands, int connection,
                       char* const* arguments) {
    if (connection == INTRODUCTION)
        introduceCommands(commands);
    for (const ConsoleCommand& command : commands) {
        if (std::strcmp(command.name, arguments[0]) != 0)
            continue;
        if (!command.run(connection, arguments))
            DbgAddReply(connection, "Usage: %s %s", command.name, command.arguments);
        return true;
    }
    return false;
}

void helpConsoleCommands(std::span<const ConsoleCommand> commands, int connection) {
    constexpr std::size_t WIDTH = 24;
    for (const ConsoleCommand& command : commands) {
        std::string usage = command.name + std::string(" ") + command.arguments;
        if (usage.size() < WIDTH)
            usage.resize(WIDTH, ' ');
        else
            usage += "\n" + std::string(WIDTH, ' ');
        DbgAddReply(connection, "%s%s", usage.c_str(), command.help);
    }
}

void changeLogLevel(int connection, char* const* arguments, const char* subsystem,
                    std::uint8_t& level) {
    static constexpr const char* NAMES[] = {"Exception", "Warning", "Debug", "Deep Debug"};
    const std::string_view wanted = arguments[1];
    DbgAddReply(connection, "CMD=%s, P1=%s", arguments[0], arguments[1]);
    if (wanted.size() != 1 || wanted < "0" || wanted > "4") {
        DbgAddReply(connection, "Invalid %s log level!", subsystem);
        DbgAddReply(connection, "Current log level : %d ", level);
        return;
    }
    level = static_cast<std::uint8_t>(wanted[0] - '0');
    if (level == 0)
        DbgAddReply(connection, "%s - all logs disabled!", subsystem);
    else
        DbgAddReply(connection, "%s %s log level enabled!", subsystem, NAMES[level - 1]);
}

void toggleLogSwitch(int connection, const char* name, bool& logSwitch) {
    logSwitch = !logSwitch;
    DbgAddReply(connection, "Changed %s : %d ", name, logSwitch);
}

void sayNoSuchLog(int connection) {
    DbgAddReply(connection, "This module has no such log");
}
