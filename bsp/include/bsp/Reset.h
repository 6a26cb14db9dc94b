// Resets, and what the host's signals mean to the module.
#pragma once

#include <cstdint>

namespace bsp {

enum class ResetCause : std::uint8_t {
    Request, ///< somebody has asked for it
    Outside, ///< the machine lacks what it may have again later: a port, a thread, memory
    Fault,   ///< the firmware has failed
};

/// Resets the module: the same program starts again with the same arguments over the kept memory
/// (see FailedStarts.h). Callable from every host thread and from a signal handler.
[[noreturn]] void resetModule(ResetCause cause = ResetCause::Request);

/// Whether the module has started this program by a reset, and no person or service manager.
bool startedByReset();

/// For tests: a reset ends the process with this exit code and the line "The module resets."
void endOnReset();
inline constexpr int RESET_EXIT_CODE = 86;

/// Gets the number of a processor exception, the program counter, and what an event should call it.
/// It has the processor seized, and resets the module.
using Trap = void (*)(std::int32_t exception, std::uintptr_t pc, const char* what);

/// SIGINT and SIGTERM end the program, with exit code 0, as soon as the disk has what the module
/// keeps or a second has passed; SIGPIPE, SIGTTOU and SIGTSTP are ignored. The signals of a crash
/// enter `trap`, and so does a broken rule (Guard.h). With null, and for the signals in builds with
/// sanitizers, crashes stay the host's affair.
///
/// Exceptions: 1 undefined instruction, 2 software interrupt, 3 instruction fetch, 4 data access,
/// 5 arithmetic, 6 program aborted.
void handleHostSignals(Trap trap);
/// Enters the trap if there is one.
void enterTrap(std::int32_t exception, std::uintptr_t pc, const char* what);

} // namespace bsp
