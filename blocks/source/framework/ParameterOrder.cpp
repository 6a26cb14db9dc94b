#include <blocks/FBAccess.h>

namespace blocks {

std::uint64_t parameterOrder() {
    std::uint64_t fingerprint = 0xCBF29CE484222325; // FNV-1a
    const auto count = [&fingerprint](std::uint32_t number) {
        fingerprint = (fingerprint ^ number) * 0x100000001B3;
    };
    for (std::uint8_t number = 0; const BlockType* type = FunctionInfoAccess(number); ++number) {
        count(type->ddItem);
        count(type->parameterRoom());
        for (std::uint16_t i = 0; i < type->numberOfParameters; ++i)
            count(type->find(i)->name.number);
    }
    return fingerprint;
}

} // namespace blocks
