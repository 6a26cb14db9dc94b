// The console's commands that try the serial line between the modules, beside the link layer.
#pragma once

namespace redund {

/// Sends frames of 1 to 248 random bytes. The partner counts them as refused.
bool txsync(int connection, char* const* arguments);
/// Waits for frames, or for 10 s without one, and tells how fast they came. It only counts what the
/// link layer receives: a second reader would take bytes out of the partner's frames.
bool rxsync(int connection, char* const* arguments);

} // namespace redund
