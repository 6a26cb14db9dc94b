// A critical section for those who cannot wait for long.
#pragma once

#include <Platform/Rtos.h>

/// False when it does not become free within so many ms. One that was entered is left as usual.
bool RTOS_TryCriticalSection(RtosCriticalSection* section, std::int32_t ms);
