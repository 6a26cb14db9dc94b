// What a command of the console may ask of its connection, besides the replies of DbgAddReply.
#pragma once

/// Shows the question and waits for one line, which stays valid until the next question. Null when
/// the connection has ended.
char* consoleAsk(int connection, const char* question);
/// The same for a secret: the peer does not show what is typed.
char* consoleAskSecret(int connection, const char* question);
/// Ends the connection after the command.
void consoleClose(int connection);

/// Runs one of the console's own commands; false when there is none of that name. Behind the last
/// argument the array goes on with empty texts.
bool runConsoleCommand(int connection, char* const* arguments);
/// The help lines of the console's own commands.
void helpConsoleCommands(int connection);
