// The registry of block types. A type's number is its place here; it lies in battery-backed memory
// and in the messages to the partner, so a place never changes.

#include <blocks/Types.h>

namespace blocks {

namespace {

/// No instance of it can be made.
constexpr BlockType kNoBlock{Registration{.blockClass = BlockClass::None}};

// clang-format off
constexpr const BlockType* ksStdFunctionInfo[] = {
    &kNoBlock, // a free slot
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
    &kNoBlock, // 47, a customer's block
};
// clang-format on
static_assert(std::size(ksStdFunctionInfo) <= 255);

} // namespace

const BlockType* FunctionInfoAccess(std::uint8_t type) {
    return type < std::size(ksStdFunctionInfo) ? ksStdFunctionInfo[type] : nullptr;
}

} // namespace blocks
