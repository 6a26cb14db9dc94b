// The ladder's tables as the byte images that travel: what is mirrored, and in which order.
//
// One walk over the tables describes each image. It serves to build it, to apply it, to measure it
// and to compute its CRC.
#pragma once

#include "link/Frame.h"

#include <cstdint>
#include <span>

namespace redund {

inline constexpr std::size_t MAX_1131_DATA_IMAGE_SIZE = 512000;

enum LadderService : std::uint8_t {
    RED_1131_LADDER1 = 111,
    RED_1131_LADDER2,
    RED_1131_PGX,
    RED_1131_TAGS,
    RED_1131_IO,
    RED_1131_MODULES,
    RED_1131_VARIABLES, ///< with the static values
    RED_1131_MODBUS_DI,
    RED_1131_MODBUS_DO,
    RED_1131_MODBUS_AI,
    RED_1131_MODBUS_AO,
};

/// The length of the image; 0 for a service that is not the ladder's.
std::size_t RedGet1131Databases(std::span<std::uint8_t> room, std::uint8_t service);
/// False, and nothing is changed, when the image has not the length that follows from its service
/// and the configuration, or holds a count or index beyond its table. Not during a pass of the
/// ladder.
bool RedUpdate1131Databases(Bytes image, std::uint8_t service);

/// The CRC that an image of the dynamic data would have now.
std::uint32_t crcOfDynamicData();
/// The scan delta that came with the last image, in ms.
extern std::int32_t l1131DifRef;
/// The last image of the dynamic data had the results of the program's moves. Those of older builds
/// have none.
extern bool resultsHaveCome;

// For the console.
extern bool uc1131RedTest; ///< logs strange scan deltas
void UpdateLog_CRC_1131();
void Test1131Redundancy_1(); ///< logs the lengths of the tables, and the ranges in use
void Test1131Redundancy_2(); ///< the scan deltas
void Test1131Redundancy_3(); ///< the HART parts of the images

} // namespace redund
