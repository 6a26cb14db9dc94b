// Waiting for descriptors of the host: sockets, a serial line.
#pragma once

#include <cstdint>
#include <span>

namespace processor {

/// Gives the processor away until one of the descriptors has one of the events (POLLIN, POLLOUT; an
/// error or the other end's closing always counts), until `wakeWaiters` is called for one, or until
/// `ms` of the module's time have passed, -1 for no limit. Answers false in the last case. Negative
/// descriptors are left out.
bool awaitDescriptors(std::span<const int> descriptors, short events, std::int32_t ms = -1);
inline bool awaitDescriptor(int descriptor, short events, std::int32_t ms = -1) {
    return awaitDescriptors({&descriptor, 1}, events, ms);
}

/// Ends every wait for the descriptor; no other thread runs for that. The host has let go of the
/// descriptor when the call returns: closing it then frees what it holds.
void wakeWaiters(int descriptor);

} // namespace processor
