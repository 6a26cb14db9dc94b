// What the redundancy tells of itself: events in the traceback log, and log lines behind switches.
#pragma once

#include <cstdint>

namespace redund {

/// The value is the console's option that toggles the switch. DBG_NVOL and its numbered siblings
/// are battery-backed.
enum DebugSwitch : std::uint8_t {
    DBG_STK = 1,
    DBG_STK_EVS = 2,
    DBG_STK_HSE = 3,
    DBG_STK_HSE_EVS = 4,
    DBG_RDSM = 5,
    DBG_RDSM_EVS = 6,
    DBG_LOCAL_WRITE = 7,
    DBG_MODTASK = 8,
    DBG_MOD_EVS = 9,
    DBG_H1PORT_EVS = 10,
    DBG_ETH_EVS = 11,
    DBG_INTERF_EVS = 12,
    DLL_MEDIA_SO = 13,
    DBG_DS_EVS = 14,
    DBG_SERV = 15,
    DBG_SERV_EVS = 16,
    DBG_SERV_TREAT = 17,
    DBG_PACK = 18,
    DBG_UNPACK = 19,
    DBG_PHI_RX_EVS = 21,
    DBG_PASS_TOKEN = 23,
    DBG_QUEUE_LOG = 24,
    DBG_SETONAPPLY = 25,
    DBG_RTOS = 26,
    DBG_HSE_CMDS = 27,
    DBG_IDS_CMDS = 28,
    DBG_1131_CMDS = 29,
    DBG_ROLE = 30,
    DBG_ROLE_EVS = 31,
    DBG_FB = 32,
    DBG_FB_EVS = 33,
    DBG_MVC_LO = 34,
    DBG_MVC_LO_EVS = 35,
    DBG_FB_SCH = 36,
    DBG_FB_SCH_EVS = 37,
    DBG_1131 = 38,
    DBG_1131_EVS = 39,
    DBG_H1_LL = 40,
    DBG_SER = 41,
    DBG_CA = 42,
    DBG_CA_EVS = 43,
    DBG_IC = 44,
    DBG_MEDIA = 45,
    DBG_CRC_FFB3 = 46,
    DBG_CRC_FFB2 = 47,
    DBG_CRC_FFB = 48,
    DBG_CRC_FB_SCH = 49,
    DBG_CRC_MVC = 50,
    DBG_FAIL1131_EVS = 51,
    DBG_CRC_STK = 52,
    DBG_CRC_FB = 53,
    DBG_CRC_1131 = 54,
    DLL_SEND_A = 55,
    DLL_REC_A = 56,
    DLL_SEND_B = 57,
    DLL_REC_B = 58,
    DLL_MSGS = 59,
    DLL_IDLE = 60,
    DLL_SER_TEST = 61,
    DLL_FB_EXE = 62,
    DBG_DS_DET = 63,
    DLL_REC_SER = 64,
    DBG_CRC_IO = 65,
    DBG_CRC_EC1 = 66,
    DBG_TEST = 67,
    DBG_NVOL = 68,
    DBG_1131_DYN_LEN = 69,
    DBG_EN_WR = 70,
    DBG_EN_RD = 71,
    DBG_CRC_IOS = 72,
    DBG_NVOL2 = 85,
    DBG_NVOL3 = 86,
    DBG_NVOL4 = 87,
    DBG_NVOL1 = 88,
    DBG_NVOL5 = 89,
    DBG_NVOL6 = 90,
    DBG_NVOL7 = 91,
    DBG_NVOL8 = 92,
};

bool isOn(DebugSwitch debugSwitch);
void toggle(DebugSwitch debugSwitch);
/// Gives every switch that is not battery-backed its default.
void defaultDebugOption();

/// A log line, while the switch is on.
[[gnu::format(printf, 2, 3)]] void trace(DebugSwitch debugSwitch, const char* format, ...);

/// Records an event; the log keeps 25 characters.
void recordEvent(const char* text);

} // namespace redund
