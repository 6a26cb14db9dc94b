#include "state/Trace.h"

#include <Platform/Log.h>
#include <Platform/Traceback.h>
#include <bsp/KeptMemory.h>

#include <array>
#include <cstdarg>
#include <cstdio>

namespace redund {
namespace {

using Switches = std::array<bool, DBG_NVOL8 + 1>;
Switches plainSwitches;
NV_REDUNDANCY Switches keptSwitches;

constexpr DebugSwitch ON_BY_DEFAULT[] = {
    DBG_STK_EVS,    DBG_STK_HSE_EVS, DBG_RDSM_EVS, DBG_MOD_EVS,  DBG_H1PORT_EVS,
    DBG_ETH_EVS,    DBG_INTERF_EVS,  DBG_DS_EVS,   DBG_SERV_EVS, DBG_PHI_RX_EVS,
    DBG_SETONAPPLY, DBG_ROLE,        DBG_ROLE_EVS, DBG_FB_EVS,   DBG_MVC_LO_EVS,
    DBG_FB_SCH_EVS, DBG_1131_EVS,    DBG_SER,      DBG_CA_EVS,
};

bool& valueOf(DebugSwitch debugSwitch) {
    const bool kept = debugSwitch == DBG_NVOL || debugSwitch >= DBG_NVOL2;
    return (kept ? keptSwitches : plainSwitches)[debugSwitch];
}

} // namespace

bool isOn(DebugSwitch debugSwitch) {
    return valueOf(debugSwitch);
}

void toggle(DebugSwitch debugSwitch) {
    valueOf(debugSwitch) = !valueOf(debugSwitch);
}

void defaultDebugOption() {
    plainSwitches = {};
    for (const DebugSwitch debugSwitch : ON_BY_DEFAULT)
        plainSwitches[debugSwitch] = true;
}

void trace(DebugSwitch debugSwitch, const char* format, ...) {
    if (!isOn(debugSwitch))
        return;
    char line[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    UdpLogMsg("%s", line);
}

void recordEvent(const char* text) {
    LogTracebackEvent(TRACEBACK_REDUNDANCY, GetCurPC(), HrdwGetThreadID(), text, 0);
}

} // namespace redund
