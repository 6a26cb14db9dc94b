// The registry of block types. A type's number is its place here; it lies in battery-backed memory
// and in the messages to the partner, so a place never changes.

#include <blocks/Types.h>

namespace blocks {

namespace {

class Row {
public:
    constexpr Row() : Row(Registration{.blockClass = BlockClass::None}) {}
    constexpr Row(const BlockType* type) : _type(type) {}
    /// A type without a core: no instance can be made.
    constexpr Row(const Registration& registration) : _own{registration} {}

    const BlockType& type() const { return _type ? *_type : _own; }

private:
    const BlockType* _type = nullptr;
    BlockType _own;
};

constexpr Row coreless(const char* mnemonic, std::uint16_t profile, std::uint32_t ddItem,
                       BlockClass blockClass = BlockClass::FBFree,
                       std::uint8_t maximum = NO_LIMIT) {
    return Registration{.mnemonic = mnemonic,
                        .ddItem = ddItem,
                        .profile = profile,
                        .maximum = maximum,
                        .blockClass = blockClass};
}

using enum BlockClass;

constexpr Row ksStdFunctionInfo[BLOCK_TYPES] = {
    {}, // a free slot
    &kResourceBlock,
    &kAoBlock,
    &kAiBlock,
    &kPidBlock,
    &kDensBlock,
    &kOsdlBlock,
    &kApidBlock,
    &kDiagBlock,
    &kEpidBlock,
    &kDoBlock, // 10
    &kDiBlock,
    &kFfetBlock,
    &kStepBlock,
    coreless("PUL", 0x8025, 0x00020247, FBIo),
    &kHcBlock,
    coreless("TEMP", 0x8028, 0x0002027E, TrdConfigIo),
    &kIdshBlock,
    coreless("MBCF", 0x802A, 0x00020344, FBIo, 1),
    coreless("MBSS", 0x802C, 0x00020346, FBIo, 16),
    &kAequBlock, // 20
    &kLcfBlock,
    &kFmthBlock,
    &kPredBlock,
    &kTfBlock,
    &kCtrwBlock,
    &kEcharBlock,
    &kEaalmBlock,
    &kEspgBlock,
    &k1131Block,
    &kSarthBlock, // 30
    &kSspltBlock,
    &kScharBlock,
    &kSintgBlock,
    &kSaalmBlock,
    &kSiselBlock,
    &kSspgBlock,
    &kStimeBlock,
    &kSllagBlock,
    coreless("SMDO", 0x012F, 0x80020990, FBIo),
    coreless("SMAO", 0x0131, 0x800209D0, FBIo), // 40
    coreless("SMDI", 0x012E, 0x80020970, FBIo),
    coreless("SMAI", 0x0130, 0x800209B0, FBIo),
    &kAdtBlock,
    &kDdtBlock,
    &kEaiBlock,
    coreless("TBH", 0x014C, 0x80023400, Trd),
    {}, // 47, a customer's block
};

} // namespace

const BlockType* FunctionInfoAccess(std::uint8_t type) {
    return type < BLOCK_TYPES ? &ksStdFunctionInfo[type].type() : nullptr;
}

} // namespace blocks
