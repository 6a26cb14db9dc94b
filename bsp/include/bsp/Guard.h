// What becomes of a developer's mistake: a broken rule resets the module, a failed soft assertion
// is told to whoever listens; and of what keeps a module from starting.
#pragma once

namespace bsp {

/// Says on the standard error why the program cannot start, and ends it with a failing exit code: a
/// person must mend that. But after a reset nobody may be there, and it starts again, later. A
/// program that runs resets as for a broken rule. Callable from every host thread.
[[noreturn, gnu::format(printf, 1, 2)]] void endForMistake(const char* format, ...);

/// Says which rule is broken and enters the trap of a crash (Reset.h). A program without one ends.
/// Callable from every host thread.
[[noreturn, gnu::format(printf, 1, 2)]] void breakRule(const char* format, ...);

/// The program says when its start-up begins and ends.
void setStarting(bool starting);
bool isStarting();
/// Whether a minute has passed since.
bool hasRunForLong();

/// For tests: is called for every soft assertion that fails.
extern void (*softAssertionListener)(const char* expression, const char* file, int line);

} // namespace bsp
