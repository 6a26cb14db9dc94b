// The telnet maintenance console: its start, and how other subsystems add their commands.
#pragma once

#include <cstdint>
#include <span>

/// Gets every command that the console itself does not know, and answers whether it handled it.
/// `arguments[0]` is the command; behind the last argument the array goes on with empty texts, so a
/// command may read those that it takes without counting them. Runs in the connection's thread.
using DebugCallBack = bool (*)(int connection, char* const* arguments);
/// Prints the help lines, and gets the arguments of "help".
using DebugHelpCallBack = void (*)(int connection, char* const* arguments);

/// Takes one of 15 slots; the same pair again takes no other. A command that stands in the
/// callback's table and in another one ends the program; to find that out, the callback gets an
/// empty command once.
void RegisterDebugCallBack(DebugCallBack command, DebugHelpCallBack help);

/// Sends one reply line to a console connection.
[[gnu::format(printf, 2, 3)]] void DbgAddReply(int connection, const char* format, ...);

/// Starts "Debug_Monitor", which takes connections on both interfaces at the setting "telnet-port",
/// and the three threads that serve them.
void startConsole();

// --- commands in a table -------------------------------------------------------------------------

struct ConsoleCommand {
    const char* name;
    const char* arguments;
    const char* help;
    /// Answers false when the arguments are none that it takes; the user then sees the usage.
    bool (*run)(int connection, char* const* arguments);
};

/// Runs the command of the table that `arguments[0]` names; false when there is none.
bool runConsoleCommand(std::span<const ConsoleCommand> commands, int connection,
                       char* const* arguments);
void helpConsoleCommands(std::span<const ConsoleCommand> commands, int connection);

/// Registers a table whose help is a line for each command.
template <const auto& Commands>
void registerCommandTable() {
    RegisterDebugCallBack(
        [](int connection, char* const* arguments) {
            return runConsoleCommand(Commands, connection, arguments);
        },
        [](int connection, char* const*) { helpConsoleCommands(Commands, connection); });
}

// --- commands that several subsystems have -------------------------------------------------------

/// Takes `arguments[1]` as the subsystem's log level, from 0 (none) to 4 (deep debug).
void changeLogLevel(int connection, char* const* arguments, const char* subsystem,
                    std::uint8_t& level);

void toggleLogSwitch(int connection, const char* name, bool& logSwitch);
/// The `run` of a row that toggles a variable and tells its name.
#define TOGGLE_LOG_SWITCH(variable)                                                                \
    [](int connection, char* const*) {                                                             \
        toggleLogSwitch(connection, #variable, variable);                                          \
        return true;                                                                               \
    }

/// Follows the answer about a level or switch that hosts know and on which no log line depends.
void sayNoSuchLog(int connection);
