// The telnet maintenance console: its start, and how other subsystems add their commands.
#pragma once

#include <cstdint>
#include <span>

/// Gets every command that the console itself does not know. `arguments[0]` is the command; behind
/// the last of the `count` arguments the array goes on with empty texts, so a command may read the
/// arguments that it takes without counting them. Answers 1 when it handled the command. Runs in
/// the connection's thread.
using DebugCallBack = int (*)(int connection, int count, char* const* arguments);

/// Registers a command callback and the one that prints its help lines, which gets the arguments of
/// "help": 1, or 0 when all 15 slots are taken. The same pair again takes no other slot. A command
/// that stands in the callback's table and in another one ends the program; to find that out, the
/// callback gets an empty command once.
int RegisterDebugCallBack(DebugCallBack command, DebugCallBack help);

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

/// Runs the command of the table that `arguments[0]` names: 1, or 0 when there is none.
int runConsoleCommand(std::span<const ConsoleCommand> commands, int connection,
                      char* const* arguments);
void helpConsoleCommands(std::span<const ConsoleCommand> commands, int connection);

/// Registers a table whose help is a line for each command.
template <const auto& Commands>
void registerCommandTable() {
    RegisterDebugCallBack(
        [](int connection, int, char* const* arguments) {
            return runConsoleCommand(Commands, connection, arguments);
        },
        [](int connection, int, char* const*) {
            helpConsoleCommands(Commands, connection);
            return 1;
        });
}

// --- commands that several subsystems have; they answer true -------------------------------------

/// Takes `arguments[1]` as the subsystem's log level, from 0 (none) to 4 (deep debug).
bool changeLogLevel(int connection, char* const* arguments, const char* subsystem,
                    std::uint8_t& level);

bool toggleLogSwitch(int connection, const char* name, std::uint8_t& logSwitch);
/// The `run` of a row that toggles a variable and tells its name.
#define TOGGLE_LOG_SWITCH(variable)                                                                \
    [](int connection, char* const*) { return toggleLogSwitch(connection, #variable, variable); }

/// Follows the answer about a level or switch that hosts know and on which no log line depends.
bool sayNoSuchLog(int connection);
