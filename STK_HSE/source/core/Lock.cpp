// A semaphore of one place that knows who has it, and how often.

#include <CommLib/Lock.h>

#include <Platform/Traceback.h>

namespace hse {

PlwSemaphore PLW_CreateSemaphore(const char* name) {
    return {.free = HseCreateSemaphore(name, 1)};
}

int PLW_WaitForSemaphore(PlwSemaphore& semaphore, std::int32_t timeout) {
    const std::uint32_t caller = HrdwGetThreadID();
    if (semaphore.depth == 0 || semaphore.owner != caller) {
        if (const int result = HseWaitForSemaphore(semaphore.free, timeout); result != HSE_OK)
            return result;
        semaphore.owner = caller;
    }
    ++semaphore.depth;
    return HSE_OK;
}

bool PLW_ReleaseSemaphore(PlwSemaphore& semaphore) {
    if (semaphore.depth == 0 || semaphore.owner != HrdwGetThreadID())
        return false;
    if (--semaphore.depth == 0)
        HseReleaseSemaphore(semaphore.free);
    return true;
}

PlwSemaphore& stackSemaphore() {
    static PlwSemaphore semaphore = PLW_CreateSemaphore("Protect");
    return semaphore;
}

} // namespace hse
