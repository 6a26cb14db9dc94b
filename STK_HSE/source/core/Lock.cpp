// The stack's mutex is the kernel's, so a more urgent thread that waits at the door hurries the one
// inside.

#include <CommLib/Lock.h>

#include <bsp/Kernel.h>

namespace hse {

kernel::Mutex* PLW_CreateSemaphore() {
    return new kernel::Mutex;
}

bool PLW_WaitForSemaphore(kernel::Mutex* semaphore, std::int32_t timeout) {
    return semaphore->enter(timeout) == kernel::Wait::Done;
}

bool PLW_ReleaseSemaphore(kernel::Mutex* semaphore) {
    return semaphore->leave();
}

kernel::Mutex* stackSemaphore() {
    static kernel::Mutex* const semaphore = PLW_CreateSemaphore();
    return semaphore;
}

} // namespace hse
