// The one lock of the stack.
//
// It stands behind every protection and every list, so there is no order of locks to get wrong. The
// stack's own threads hold it whenever they work: receiving, dispatching, timers. Whoever comes
// from outside takes it at the door. Never wait for a socket or a thread while holding it.
#pragma once

#include <Platform/HseOs.h>

#include <cstdint>

namespace kernel {
class Mutex;
}

namespace hse {

inline constexpr std::uint32_t STACK_PRIORITY = 8; ///< of its threads
inline constexpr std::int32_t WAIT_FOREVER = -1;

/// A mutex that its owner may take again, and that lives as long as the module.
kernel::Mutex* PLW_CreateSemaphore();
bool PLW_WaitForSemaphore(kernel::Mutex* semaphore, std::int32_t timeout);
bool PLW_ReleaseSemaphore(kernel::Mutex* semaphore); ///< false for another than the owner

kernel::Mutex* stackSemaphore();

/// Holds the lock for the life of the object.
class StackLock {
public:
    StackLock() { PLW_WaitForSemaphore(stackSemaphore(), WAIT_FOREVER); }
    ~StackLock() { PLW_ReleaseSemaphore(stackSemaphore()); }
    StackLock(const StackLock&) = delete;
    StackLock& operator=(const StackLock&) = delete;
};

} // namespace hse
