// A critical section for those who cannot wait for long.
#pragma once

#include <Platform/Rtos.h>

/// False when it does not become free within so many ms. One that was entered is left as usual.
bool RTOS_TryCriticalSection(RtosCriticalSection* section, std::int32_t ms);

/// Holds it for the life of the object, if it could be entered.
class RtosTryLock {
public:
    RtosTryLock(RtosCriticalSection* section, std::int32_t ms)
        : _section(RTOS_TryCriticalSection(section, ms) ? section : nullptr) {}
    ~RtosTryLock() {
        if (_section)
            RTOS_LeaveCriticalSection(_section);
    }
    RtosTryLock(const RtosTryLock&) = delete;
    RtosTryLock& operator=(const RtosTryLock&) = delete;
    explicit operator bool() const { return _section != nullptr; }

private:
    RtosCriticalSection* const _section;
};
