// Switches of the I/O server's diagnostic lines in the UDP log, 0 or 1 each; for a debugger.
#pragma once

#include <cstdint>

inline std::uint8_t DBG_IOS_MIOCFG;   ///< registration, downloads, errors
inline std::uint8_t DBG_IOS_SCAN_IN;  ///< read handlers
inline std::uint8_t DBG_IOS_SCAN_OUT; ///< write handlers
