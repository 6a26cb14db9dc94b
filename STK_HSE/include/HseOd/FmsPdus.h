// The parameters of the FMS services that reach objects. Data follows behind them.
//
// Needs no kernel: host tools use it too.
#pragma once

#include <CommLib/Wire.h>

namespace hse {

// Read and Write begin with the u32 index, and with the u32 subindex where the service has one. A
// report, and the start and the end of a download, begin with the index.

struct GetOdParameters {
    std::uint8_t longForm = 0;
    std::uint8_t andFollowing = 0;
    be16 spare = 0;
    be32 index = 0;
};

/// Followed by the descriptions.
struct GetOdAnswer {
    std::uint8_t moreFollows = 0;
    std::uint8_t descriptions = 0;
    be16 spare = 0;
};

struct DescriptionHeader {
    be16 mark = 0xFFFF;
    std::uint8_t code = 0;
    std::uint8_t longForm = 0;
    be16 length = 0; ///< of the description with this header
    be16 spare = 0;
    be32 index = 0;
};
static_assert(sizeof(DescriptionHeader) == 12);

struct SegmentParameters {
    be32 index = 0;
    std::uint8_t moreFollows = 0;
    std::uint8_t spare[3] = {};
};

struct TerminateDownloadAnswer {
    std::uint8_t finalResult = 0xFF;
    std::uint8_t spare[3] = {};
};

/// Of an event notification, and of its acknowledgement.
struct EventParameters {
    be32 index = 0; ///< of the alert object
    be32 eventNumber = 0;
};

} // namespace hse
