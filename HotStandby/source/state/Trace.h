// What the redundancy tells of itself: events in the traceback log, and log lines behind switches.
#pragma once

#include <cstdint>

namespace redund {

/// The value is the console's option that toggles the switch; hosts know more of them. DBG_NVOL and
/// its numbered siblings are battery-backed.
enum DebugSwitch : std::uint8_t {
    DBG_STK = 1,
    DBG_RDSM_EVS = 6,
    DBG_MOD_EVS = 9,
    DBG_ETH_EVS = 11,
    DBG_INTERF_EVS = 12,
    DBG_DS_EVS = 14,
    DBG_SERV = 15,
    DBG_UNPACK = 19,
    DBG_HSE_CMDS = 27,
    DBG_1131_CMDS = 29,
    DBG_ROLE = 30,
    DBG_ROLE_EVS = 31,
    DBG_FB_EVS = 33,
    DBG_1131 = 38,
    DBG_SER = 41,
    DBG_CA = 42,
    DBG_CA_EVS = 43,
    DBG_CRC_FB_SCH = 49,
    DBG_CRC_MVC = 50,
    DBG_FAIL1131_EVS = 51,
    DBG_CRC_STK = 52,
    DBG_CRC_FB = 53,
    DBG_CRC_1131 = 54,
    DBG_NVOL = 68,
    DBG_1131_DYN_LEN = 69,
    DBG_EN_WR = 70,
    DBG_EN_RD = 71,
    DBG_CRC_IOS = 72,
    DBG_NVOL2 = 85,
    DBG_NVOL8 = 92,
};

/// Whether a log line depends on the switch: it does on few of those that the console toggles.
bool gatesLines(DebugSwitch debugSwitch);
bool isOn(DebugSwitch debugSwitch);
void toggle(DebugSwitch debugSwitch);
/// Gives every switch that is not battery-backed its default.
void defaultDebugOption();

/// A log line, while the switch is on.
[[gnu::format(printf, 2, 3)]] void trace(DebugSwitch debugSwitch, const char* format, ...);

/// Records an event; the log keeps 25 characters.
void recordEvent(const char* text);

} // namespace redund
