/*
 * Folds the registry into one 64-bit number, type by type and parameter by parameter, so the order
 * of rows counts as well as their content. A parameter adds its name's number, member and words,
 * but not its rule or views.
 */
#include <blocks/FBAccess.h>

namespace blocks {

namespace {

constexpr std::uint64_t START = 0xCBF29CE484222325; // FNV-1a

std::uint64_t with(std::uint64_t fingerprint, std::uint64_t number) {
    return (fingerprint ^ number) * 0x100000001B3;
}

} // namespace

std::uint64_t fingerprintOf(const Parameter& parameter) {
    std::uint64_t fingerprint = with(with(START, parameter.name.number), parameter.member);
    for (const char* word = wordsFor(parameter); word && *word; ++word)
        fingerprint = with(fingerprint, static_cast<unsigned char>(*word));
    return fingerprint;
}

std::uint64_t fingerprintOfParameters() {
    std::uint64_t fingerprint = START;
    // At most 255 types are registered, so a null row ends the loop before the octet could wrap.
    for (std::uint8_t number = 0; const BlockType* type = FunctionInfoAccess(number); ++number) {
        fingerprint = with(with(fingerprint, type->ddItem), type->parameterRoom());
        for (std::uint16_t i = 0; i < type->numberOfParameters; ++i)
            fingerprint = with(fingerprint, fingerprintOf(*type->find(i)));
    }
    return fingerprint;
}

} // namespace blocks
