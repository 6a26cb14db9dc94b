// What the STANDBY has got of the data that never rest, as check sums.
//
// Nothing is acknowledged. But both modules keep this account, the ACTIVE of what it has sent and
// the STANDBY of what has arrived. So one sum over it tells whether anything was lost. It outlives
// a change of roles.
#pragma once

#include "link/Frame.h"
#include <Platform/Crc.h>
#include <Platform/Records.h>
#include <blocks/Instances.h>

#include <array>
#include <cstdint>

namespace redund {

/// Where nothing has gone yet, or it is not known what has arrived, there is 0.
struct Delivery {
    struct Areas {
        be32 staticArea = 0, dynamicArea = 0;
    };
    /// A message may bring no static area.
    void note(std::uint8_t slot, Bytes staticArea, Bytes dynamicArea) {
        if (!staticArea.empty())
            blocks[slot].staticArea = crc32_calculate(staticArea.data(), staticArea.size());
        blocks[slot].dynamicArea = crc32_calculate(dynamicArea.data(), dynamicArea.size());
    }

    std::array<Areas, blocks::BLOCK_SLOTS> blocks{};
    be32 variables = 0; ///< the blocks' global ones, as their last series brought them
    be32 ladder = 0;    ///< the last image of its dynamic data

    std::uint32_t sum() const { return crc32_calculate(this, sizeof *this); }
};
inline Delivery delivered;

} // namespace redund
