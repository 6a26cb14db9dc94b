// What the resource block tells every other block, read without a lock.
#pragma once

#include <blocks/Fields.h>

namespace blocks {

/// Bits of FEATURE_SEL.
enum Feature : std::uint16_t {
    FEATURE_REPORTS = 1 << 1,
    FEATURE_FAULT_STATE = 1 << 2,
    FEATURE_SOFT_WRITE_LOCK = 1 << 3,
    FEATURE_BYPASS_IN_AUTO = 1 << 7,
    FEATURE_FLOOD_PROTECTION = 1 << 15,
};

enum WriteLock : std::uint8_t { UNLOCKED = 1, LOCKED = 2 };
enum FaultState : std::uint8_t { FAULT_STATE_CLEAR = 1, FAULT_STATE_SET = 2 };
enum ResourceState : std::uint8_t { RS_START = 1, RS_LINKING = 3, RS_ONLINE = 4, RS_STANDBY = 5 };

struct RsPrmUsed {
    std::uint32_t shedRcas; ///< 1/32 ms, 0 never
    std::uint32_t shedRout;
    std::uint16_t featureSel;
    std::uint8_t writeLock;
    std::uint8_t faultState;
    std::uint8_t rsState;
    std::uint8_t simulate;     ///< 2 while blocks may simulate
    std::uint8_t measuredSlot; ///< block whose execution time is measured, 255 none
    float minimumTime;         ///< milliseconds
    float maximumTime;
    float lastTime;
};
extern RsPrmUsed sRsPrmUsed;

/// While not 0, new blocks keep their stored defaults and writes are judged by the target mode.
extern std::uint8_t ucInitPrm;

inline bool reportsAlerts() {
    return (sRsPrmUsed.featureSel & FEATURE_REPORTS) != 0;
}

} // namespace blocks
