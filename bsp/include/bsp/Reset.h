// Resets, and what the host's signals mean to the module.
#pragma once

#include <cstdint>

namespace bsp {

/// Resets the module: the same program starts again with the same arguments over the kept memory.
/// Callable from every host thread and from a signal handler.
[[noreturn]] void resetModule();

/// For tests: a reset ends the process with this exit code and the line "The module resets."
void endOnReset();
inline constexpr int RESET_EXIT_CODE = 86;

/// SIGINT and SIGTERM end the program, with exit code 0, as soon as the disk has what the module
/// keeps or a second has passed; SIGPIPE and SIGTTOU are ignored. The signals of
/// a crash call `trap` with the processor seized, the number of the processor exception and the
/// program counter; `trap` resets the module. With null, and in builds with sanitizers, crashes
/// stay the host's affair.
///
/// Exceptions: 1 undefined instruction, 2 software interrupt, 3 instruction fetch, 4 data access,
/// 5 arithmetic, 6 program aborted.
void handleHostSignals(void (*trap)(std::int32_t exception, std::uintptr_t pc));

} // namespace bsp
