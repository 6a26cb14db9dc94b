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
    &kPulBlock,
    &kHcBlock,
    &kTempBlock,
    &kIdshBlock,
    &kMbcfBlock,
    &kMbssBlock,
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
    &kSmdoBlock,
    &kSmaoBlock, // 40
    &kSmdiBlock,
    &kSmaiBlock,
    &kAdtBlock,
    &kDdtBlock,
    &kEaiBlock,
    &kTbhBlock,
    {}, // 47, a customer's block
};

} // namespace

const BlockType* FunctionInfoAccess(std::uint8_t type) {
    return type < BLOCK_TYPES ? &ksStdFunctionInfo[type].type() : nullptr;
}

} // namespace blocks
