#include "monitor/Restart.h"

#include "monitor/FirmwareUpdate.h"
#include <Platform/Eeprom.h>
#include <Platform/Hardware.h>
#include <Platform/NvRam.h>
#include <Platform/Rtos.h>
#include <bsp/KeptMemory.h>

namespace web {
namespace {

constexpr std::uint32_t RESET_DELAY = 5000; ///< ms, in which the browser gets its page

NV_COLDZ std::uint8_t iDontStartWebServer;
RtosTimer* resetTimer;

void WebMonResetTmr(std::uintptr_t) {
    HrdwShutdownNow();
}

/// Makes that the program which starts next.
void startNext(unsigned conditions) {
    const unsigned others = HrdwGetStartUpConditions() & ~(START_FIRMWARE | START_MONITOR);
    HrdwSetStartUpConditions(static_cast<std::uint16_t>(others | conditions));
}

} // namespace

std::uint8_t iRestartOption = RESTART_PLAIN;

void WebMonReset(std::uint8_t option) {
    switch (option) {
    case RESTART_HOLD:
        startNext(START_MONITOR);
        break;
    case RESTART_FTP_UPDATE:
        storeFtpRecord();
        startNext(START_MONITOR | START_FTP_UPDATE);
        break;
    case RESTART_FACTORY_INIT:
        HrdwEraseNVRamSignature();
        [[fallthrough]];
    case RESTART_FIRMWARE:
        startNext(START_FIRMWARE);
        break;
    case RESTART_WITHOUT_WEB_SERVER:
        iDontStartWebServer = 1;
        break;
    case RESTART_PLAIN:
        break;
    default:
        return;
    }
    if (!resetTimer)
        resetTimer = RTOS_CreateTimer("WebMon Reset Timer", WebMonResetTmr, 0, RESET_DELAY, 0,
                                      TimerState::Running);
}

bool GetWebServerState() {
    return iDontStartWebServer == 0;
}

} // namespace web
