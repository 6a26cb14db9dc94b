// The level from which on the shell's log lines are sent, set with the console command "apsloglvl".
#pragma once

#include <Platform/Log.h>

#include <cstdint>

enum LogLevel : std::int32_t { LOG_DEBUG = 0, LOG_WARNING = 1, LOG_EXCEPTION = 2, LOG_OFF = 3 };
extern std::int32_t iApShellLogLevel;

/// Whether lines of that level are sent: `if (logs(LOG_WARNING)) UdpLogMsg(...);`
inline bool logs(LogLevel level) {
    return level >= iApShellLogLevel;
}
