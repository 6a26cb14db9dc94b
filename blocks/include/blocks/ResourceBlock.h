// What the resource block sets for the whole device beside sRsPrmUsed.
#pragma once

#include <blocks/Resource.h>
#include <blocks/Types.h>

namespace blocks {

inline constexpr std::uint32_t PRODUCT_MANUFAC_ID = 0x00A5E1;
inline constexpr std::uint16_t PRODUCT_DEV_TYPE = 0x002B;
inline constexpr std::uint8_t PRODUCT_DEV_REV = 4, PRODUCT_DD_REV = 1;

// MANUFAC_ID and DEV_TYPE; the downloaded ladder configuration may replace them.
extern be32 ulRManufId;
extern be16 uiRDevType;

/// RS_STATE of a running resource: RS_ONLINE, or RS_LINKING while a link to another device is not
/// established. The shell's supervision of links sets it.
extern std::uint8_t ucLinkSetState;

// Tuning of the block schedule.
extern std::uint8_t ucFastSchedule; ///< not 0: groups of blocks run at a pace of their own
extern std::uint8_t ucOptimizLevel; ///< gap between two groups in ms
extern std::uint8_t ucNumBlksSeq;   ///< blocks of a group
/// Sets the tuning from OPTIM_LEVEL and the low octet of RES_OPTS.
void SetOptimLevel(std::uint8_t level, std::uint8_t options);

/// RESTART. The module answers no write from RESTART_PROCESSOR on.
enum Restart : std::uint8_t {
    RESTART_RUN = 1,
    RESTART_RESOURCE = 2,
    RESTART_DEFAULTS = 3,
    RESTART_PROCESSOR = 4,
    RESTART_FACTORY = 5,
};

// The load of the block schedule, which the shell computes every 5 macrocycles.
enum ScheduleOverload : std::uint8_t {
    OVERLOAD_MACROCYCLE = 1 << 0, ///< the blocks need longer than the macrocycle
    OVERLOAD_PROCESSOR = 1 << 2,  ///< the processor is in use for more than 80 %
};
extern std::uint8_t ucSchedOverFlow;
/// The shortest macrocycle that the blocks would fit into, in ms.
extern std::uint32_t ulMinMCycleCalculated;

/// The bit of RES_STATUS, beside those of ScheduleOverload, that announces a download of blocks.
inline constexpr std::uint16_t DOWNLOADING = 1 << 1;
/// Seconds since it was last announced.
extern std::uint32_t ulTimeoutDownlInProgress;
/// Once a second while a download of the block configuration is announced; ends it when its time is
/// over.
void TimerDownloadInProgress();

} // namespace blocks
