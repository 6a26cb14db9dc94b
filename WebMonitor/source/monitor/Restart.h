// Restarts that the pages ask for.
#pragma once

#include <cstdint>

namespace web {

enum RestartOption : std::uint8_t {
    RESTART_HOLD = 0, ///< in the boot monitor
    RESTART_FIRMWARE = 1,
    RESTART_FTP_UPDATE = 2, ///< the boot monitor finds the FTP settings in the clock chip
    RESTART_FACTORY_INIT = 3,
    RESTART_PLAIN = 4,
    RESTART_WITHOUT_WEB_SERVER = 5,
};

extern std::uint8_t iRestartOption; ///< as last chosen on the restart page

/// Prepares the next start by the option; the module resets 5 s after the first such call, whatever
/// follows. Any other number does nothing.
void WebMonReset(std::uint8_t option);

/// Whether the server is to be started. Battery-backed.
bool GetWebServerState();

} // namespace web
