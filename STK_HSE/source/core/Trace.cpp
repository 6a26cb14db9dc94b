// The gate of the stack's log lines. From the start it lets errors pass.

#include <CommLib/Trace.h>

#include <cstdarg>
#include <cstdio>

namespace hse {

NV_COLDZ std::uint32_t ulTrackedFdaAddress;

LogStatus& HseGetLogStatus() {
    static LogStatus status{.level = 1, .mask = static_cast<std::uint32_t>(Log::Errors)};
    return status;
}

void trace(Log about, const char* format, ...) {
    const LogStatus& status = HseGetLogStatus();
    if (status.level != 1 || (status.mask & static_cast<std::uint32_t>(about)) == 0)
        return;
    char line[256];
    va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    UdpLogMsg("%s", line);
}

} // namespace hse
