// Commands in a table, for every subsystem that has some.

#include <Platform/Console.h>

#include <cstring>

int runConsoleCommand(std::span<const ConsoleCommand> commands, int connection,
                      char* const* arguments) {
    for (auto& command : commands) {
        if (std::strcmp(command.name, arguments[0]) != 0)
            continue;
        if (!command.run(connection, arguments))
            DbgAddReply(connection, "Usage: %s %s", command.name, command.arguments);
        return 1;
    }
    return 0;
}

void helpConsoleCommands(std::span<const ConsoleCommand> commands, int connection) {
    for (auto& command : commands)
        DbgAddReply(connection, "%s %s\n    %s", command.name, command.arguments, command.help);
}
