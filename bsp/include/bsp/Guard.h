// What becomes of a developer's mistake: a broken rule ends the program, a failed soft assertion is
// told to whoever listens.
#pragma once

namespace bsp {

/// Ends the program with one line on the standard error and a failing exit code. There is no reset:
/// the same program would make the same mistake again. Callable from every host thread.
[[noreturn, gnu::format(printf, 1, 2)]] void endForMistake(const char* format, ...);

/// The program says when its start-up begins and ends. In between, what would reset a running
/// module ends the start.
void setStarting(bool starting);
bool isStarting();

/// For tests: is called for every soft assertion that fails.
extern void (*softAssertionListener)(const char* expression, const char* file, int line);

} // namespace bsp
