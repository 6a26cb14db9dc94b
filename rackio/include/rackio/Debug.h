// Switches of the I/O server's diagnostic lines in the UDP log, and its commands of the maintenance
// console, which set them.
#pragma once

#include <Platform/Log.h>

#include <cstdint>

inline std::uint8_t ucIOSLogLevel; ///< not 0: errors are logged

inline bool DBG_IOS_MIOCFG;   ///< registration, downloads, errors
inline bool DBG_IOS_SCAN_IN;  ///< read handlers
inline bool DBG_IOS_SCAN_OUT; ///< write handlers
inline bool DBG_IOS_MAO_V;    ///< every 50th value of the remote analog outputs
inline bool DBG_IOR_MAO;      ///< the remote-I/O mailbox and the modules' states
inline bool DBG_IOR_SCAN;     ///< the remote-I/O scanner
inline bool DBG_IOM_DOWNLOAD;

template <typename... Values>
void logIf(bool switchedOn, const char* format, Values... values) {
    if (switchedOn) [[unlikely]]
        UdpLogMsg(format, values...);
}

/// Registers the commands with the console.
void IOSEnableDebug();
bool IOServerCallback(int connection, char* const* arguments);
void IOServerHelpCallback(int connection, char* const* arguments);
