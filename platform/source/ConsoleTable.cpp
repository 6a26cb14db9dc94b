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

int runConsoleCommand(std::span<const ConsoleCommand> commands, int connection,
                      char* const* arguments) {
    if (connection == INTRODUCTION)
        introduceCommands(commands);
    for (const ConsoleCommand& command : commands) {
        if (std::strcmp(command.name, arguments[0]) != 0)
            continue;
        if (!command.run(connection, arguments))
            DbgAddReply(connection, "Usage: %s %s", command.name, command.arguments);
        return 1;
    }
    return 0;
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
