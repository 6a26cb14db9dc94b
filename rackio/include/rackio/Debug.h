// Switches of the I/O server's diagnostic lines in the UDP log, and its commands of the maintenance
// console, which set them.
#pragma once

#include <Platform/Log.h>

#include <cstdint>

inline std::uint8_t ucIOSLogLevel; ///< not 0: errors are logged

// 0 or 1 each.
inline std::uint8_t DBG_IOS_MIOCFG;   ///< registration, downloads, errors
inline std::uint8_t DBG_IOS_SCAN_IN;  ///< read handlers
inline std::uint8_t DBG_IOS_SCAN_OUT; ///< write handlers
inline std::uint8_t DBG_IOS_MAO_V;    ///< every 50th value of the remote analog outputs
inline std::uint8_t DBG_IOR_MAO;      ///< the remote-I/O mailbox and the modules' states
inline std::uint8_t DBG_IOR_SCAN;     ///< the remote-I/O scanner
inline std::uint8_t DBG_IOM_DOWNLOAD;

template <typename... Values>
void logIf(std::uint8_t switchedOn, const char* format, Values... values) {
    if (switchedOn) [[unlikely]]
        UdpLogMsg(format, values...);
}

/// Registers the commands with the console.
void IOSEnableDebug();
int IOServerCallback(int connection, int count, char* const* arguments);
int IOServerHelpCallback(int connection, int count, char* const* arguments);
