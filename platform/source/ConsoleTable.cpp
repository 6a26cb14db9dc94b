// Commands in a table, for every subsystem that has some.

#include <Platform/Console.h>

#include <cstring>
#include <string>

int runConsoleCommand(std::span<const ConsoleCommand> commands, int connection,
                      char* const* arguments) {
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
