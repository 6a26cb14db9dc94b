// What the transducer blocks of the rack do alike. Each is bound to a whole group of its module,
// and the module scan executes it after every exchange with that module.
#pragma once

#include <blocks/BlockType.h>
#include <blocks/RackPoint.h>
#include <rackio/BlocksImage.h>

namespace blocks {

/// While the block is out of service, so are its module's values.
inline void followTarget(const Block& block, std::uint16_t channel) {
    if (channel != 0)
        HcWrConfig(channel, HC_CONFIGURING,
                   std::uint8_t{(block.staticArea.mode.target & OOS) != 0});
}

/// Moves the block from the group `bound` to the one wanted; 0 is none. False when that is refused:
/// nothing has changed then.
inline bool bindTransducer(const Block& block, HcChannelType type, be16& bound,
                           std::uint16_t wanted) {
    if (wanted == bound)
        return true;
    if (wanted != 0 && HcChkCh(wanted, type, BIND_ALL) != HC_DONE)
        return false;
    if (bound != 0 && HcChkCh(bound, type, RELEASE) == HC_DONE)
        HcWrConfig(bound, HC_TRANSDUCER_BLOCK, NO_BLOCK_POSITION);
    bound = wanted;
    if (wanted != 0)
        HcWrConfig(wanted, HC_TRANSDUCER_BLOCK, block.slot);
    followTarget(block, wanted);
    return true;
}

/// An item of the bound group; without one the value given.
template <typename T>
T configurationOf(std::uint16_t channel, HcItem item, T value = {}) {
    if (channel != 0)
        HcRdConfig(channel, item, memoryOf(value));
    return value;
}

/// The static area of a transducer has the type's DD item at both ends.
template <class Core>
consteval BlockType transducerType(Registration registration) {
    BlockType type = blockType<Core>(registration);
    type.isDamaged = [](const Block& block) {
        const auto& s = Run<Core>{block}.s;
        const std::uint32_t ddItem = block.type.ddItem;
        return s.header.ddMember != 0 || s.header.ddItem != ddItem || s.trailingDdItem != ddItem;
    };
    return type;
}

} // namespace blocks
