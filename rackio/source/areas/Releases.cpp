// Blocks that are bound to a module give their channels back when the module goes.

#include <rackio/ModuleAreas.h>

namespace {

/// A type of block that can be bound to a module, and where its `CHANNEL` is.
struct ChannelUser {
    std::uint8_t blockType;
    std::uint8_t relativeIndex;
};
constexpr ChannelUser AO = {2, 22}, AI = {3, 15}, DO = {10, 18}, DI = {11, 15}, STEP = {13, 28},
                      PUL = {14, 17}, TEMP = {16, 7}, SMDO = {39, 7}, SMAO = {40, 7},
                      SMDI = {41, 7}, SMAI = {42, 7}, EAI = {45, 15};
/// A TBH block names its channel in RRSGP, or with 19999 there in STRATEGY.
constexpr ChannelUser TBH = {46, 70};
constexpr std::uint16_t BY_STRATEGY = 19999;
constexpr std::uint8_t STRATEGY_INDEX = 3;

constexpr std::array<std::array<ChannelUser, 5>, IO_TYPES> ksIoConfigInfo = {{
    {},
    {},
    {SMDI, DI},
    {SMDI, DI},
    {SMDO, DO, STEP},
    {SMDO, DO, STEP},
    {SMDI, DI, SMDO, DO, STEP},
    {SMAI, AI, EAI},
    {SMAO, AO},
    {SMAI, AI, EAI, TEMP},
    {PUL},
    {SMAI, AI, EAI, TBH},
    {SMAO, AO, TBH},
}};

/// False when the block is bound to the slot and stays so.
bool releaseBlock(std::uint8_t position, const ChannelUser& user, std::uint8_t rack,
                  std::uint8_t slot) {
    std::uint16_t channel = 0;
    if (!blocksSide.readChannel(position, user.relativeIndex, &channel))
        return true;
    if (channel == BY_STRATEGY && user.relativeIndex == TBH.relativeIndex)
        return releaseBlock(position, {TBH.blockType, STRATEGY_INDEX}, rack, slot);
    const IOChannel at(channel);
    return channel == 0 || at.rack != rack || at.slot != slot ||
           blocksSide.releaseChannel(position, user.relativeIndex);
}

} // namespace

bool ReleaseChannel(std::uint8_t rack, std::uint8_t slot, std::uint8_t oldType) {
    if (oldType >= IO_TYPES)
        return true;
    bool all = true;
    for (std::uint8_t position = 0; position < NO_BLOCK_POSITION; ++position) {
        const std::uint8_t blockType = blocksSide.blockType(position);
        if (blockType == 0)
            continue;
        for (const ChannelUser& user : ksIoConfigInfo[oldType])
            if (user.blockType == blockType)
                all = releaseBlock(position, user, rack, slot) && all;
    }
    return all;
}
