// What every block type has in common.
#include <blocks/BlockType.h>

ModeBlock& modeOf(const Block& block, std::uint16_t) {
    ModeBlock& mode = block.staticArea.mode;
    if (block.type.mode)
        mode.actual = block.type.mode(block);
    return mode;
}

std::uint8_t rules::registeredModes(BlockWrite& write) {
    return modeRecord(write, write.block.type.modes);
}
