#include <Platform/FloodProtection.h>

#include <Platform/Rtos.h>
#include <bsp/KeptMemory.h>

#include <optional>

NV_GLOBAL_STATIC std::uint8_t ucDoSProtectionActive;

namespace {

constexpr std::uint32_t LONGEST_RUN_MS = 10;

thread_local std::optional<std::uint32_t> receivingSince; ///< tick
/// The tick of the last pause. It is everyone's, or two flooded threads would fill each other's.
std::optional<std::uint32_t> pauseTick;

} // namespace

void throttleReception() {
    if (!ucDoSProtectionActive)
        return;
    const std::uint32_t now = RTOS_GetTicks();
    if (!receivingSince) {
        receivingSince = now;
    } else if (now - *receivingSince >= LONGEST_RUN_MS || now == pauseTick) {
        pauseTick = now;
        RTOS_Sleep(1);
        receivingSince = RTOS_GetTicks();
    }
}

void receptionRests() {
    receivingSince.reset();
}
