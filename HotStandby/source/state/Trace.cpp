/*
 * Keeps the log switches in two arrays, one plain and one battery-backed, and sends lines and
 * events to the platform's logs. Reads and toggles of a single switch go through valueOf, which
 * picks the array; trace asks isOn before it formats anything.
 */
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
    DBG_RDSM_EVS, DBG_MOD_EVS,  DBG_ETH_EVS, DBG_INTERF_EVS, DBG_DS_EVS,
    DBG_ROLE,     DBG_ROLE_EVS, DBG_FB_EVS,  DBG_SER,        DBG_CA_EVS,
};

// Both arrays are indexed by the option number itself, so a number above DBG_NVOL8 must not get
// here.
bool& valueOf(DebugSwitch debugSwitch) {
    const bool kept = debugSwitch == DBG_NVOL || debugSwitch >= DBG_NVOL2;
    return (kept ? keptSwitches : plainSwitches)[debugSwitch];
}

} // namespace

bool gatesLines(DebugSwitch debugSwitch) {
    // Without a default label, a number that is no enumerator also ends at false.
    switch (debugSwitch) {
    case DBG_STK:
    case DBG_RDSM_EVS:
    case DBG_MOD_EVS:
    case DBG_ETH_EVS:
    case DBG_INTERF_EVS:
    case DBG_DS_EVS:
    case DBG_SERV:
    case DBG_UNPACK:
    case DBG_HSE_CMDS:
    case DBG_1131_CMDS:
    case DBG_ROLE:
    case DBG_ROLE_EVS:
    case DBG_FB_EVS:
    case DBG_1131:
    case DBG_SER:
    case DBG_CA:
    case DBG_CA_EVS:
    case DBG_CRC_FB_SCH:
    case DBG_CRC_MVC:
    case DBG_FAIL1131_EVS:
    case DBG_CRC_STK:
    case DBG_CRC_FB:
    case DBG_CRC_1131:
    case DBG_NVOL:
    case DBG_1131_DYN_LEN:
    case DBG_CRC_IOS:
        return true;
    case DBG_EN_WR:
    case DBG_EN_RD:
    case DBG_NVOL2:
    case DBG_NVOL8:
        break;
    }
    return false;
}

bool isOn(DebugSwitch debugSwitch) {
    return valueOf(debugSwitch);
}

void toggle(DebugSwitch debugSwitch) {
    valueOf(debugSwitch) = !valueOf(debugSwitch);
}

void defaultDebugOption() {
    // Clears the plain switches first, so those toggled on by hand go off again; keptSwitches
    // stays as it is.
    plainSwitches = {};
    for (const DebugSwitch debugSwitch : ON_BY_DEFAULT)
        plainSwitches[debugSwitch] = true;
}

void trace(DebugSwitch debugSwitch, const char* format, ...) {
    if (!isOn(debugSwitch))
        return;
    // Longer lines are cut to 255 characters.
    char line[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    // The finished line goes through "%s", so a percent sign in it is not taken for a format.
    UdpLogMsg("%s", line);
}

void recordEvent(const char* text) {
    LogTracebackEvent(TRACEBACK_REDUNDANCY, GetCurPC(), HrdwGetThreadID(), text, 0);
}

} // namespace redund
