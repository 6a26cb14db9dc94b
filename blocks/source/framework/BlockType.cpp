// What every block type has in common.

#include <blocks/FBAccess.h>

#include <cstring>

namespace blocks {

ModeBlock& modeOf(const Block& block, std::uint16_t) {
    ModeBlock& mode = block.staticArea.mode;
    // The actual mode is worked out anew at each call, if the type has a function for it.
    if (block.type.mode)
        mode.actual = block.type.mode(block);
    return mode;
}

std::uint16_t GetBlockNrParam(std::uint8_t number) {
    const BlockType* type = FunctionInfoAccess(number);
    if (!type)
        return 0;
    return type->blockClass == BlockClass::FlexFB ? FLEXIBLE_PARAMETER_ROOM
                                                  : type->numberOfParameters;
}

std::uint16_t getFBlockMnemonic(std::uint8_t number, char* text) {
    const BlockType* type = FunctionInfoAccess(number);
    const bool known = type && *type->mnemonic;
    std::memcpy(text, "     ", 6);
    const char* mnemonic = known ? type->mnemonic : "MMMM";
    // Copies no terminator: the one from the blanks stays, and a short name is padded, as "PID" to
    // "PID  ". The text needs room for 6 characters, and a mnemonic may have 5 at most.
    std::memcpy(text, mnemonic, std::strlen(mnemonic));
    return known ? type->profile : 0;
}

} // namespace blocks
