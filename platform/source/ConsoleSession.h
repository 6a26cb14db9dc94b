// What the console's own commands may ask of their connection, and what the console asks of them.
#pragma once

#include <Platform/Console.h>

/// Shows the question and waits for one line, which stays valid until the next question. Null when
/// the connection has ended.
char* consoleAsk(int connection, const char* question);
/// The same for a secret: the peer does not show what is typed.
char* consoleAskSecret(int connection, const char* question);
/// Ends the connection after the command.
void consoleClose(int connection);

std::span<const ConsoleCommand> consoleCommands();

/// Notes the names of a table; one that the console knows already ends the program.
void introduceCommands(std::span<const ConsoleCommand> commands);
/// The connection with which a new callback is called once, so that its tables are introduced.
inline constexpr int INTRODUCTION = -1;

// Commands that change the EEPROM record.
bool networkCommand(int connection, char* const* arguments);
bool loginCommand(int connection, char* const* arguments);
