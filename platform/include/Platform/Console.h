// Extending the telnet maintenance console.
#pragma once

/// Gets every command that the console itself does not know. `arguments[0]` is the command; answers
/// 1 when it handled it. Runs in the connection's thread.
using DebugCallBack = int (*)(int connection, int count, char* const* arguments);

/// Registers a command callback and the one that prints its help lines: 1, or 0 when all 15 slots are
/// taken.
int RegisterDebugCallBack(DebugCallBack command, DebugCallBack help);

/// Sends one reply line to a console connection.
[[gnu::format(printf, 2, 3)]] void DbgAddReply(int connection, const char* format, ...);
