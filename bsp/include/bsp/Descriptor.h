// Waiting for a descriptor of the host: a socket, a serial line.
#pragma once

#include <cstdint>

namespace processor {

/// Gives the processor away until the descriptor has one of the events (POLLIN, POLLOUT; an error
/// or the other end's closing always counts) or `ms` of the module's time have passed, -1 for no
/// limit. Answers whether it has. The descriptor stays open meanwhile.
bool awaitDescriptor(int descriptor, short events, std::int32_t ms = -1);

} // namespace processor
