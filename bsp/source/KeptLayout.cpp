// The build reads the layout from the program's debug information and writes its fingerprints into
// the finished program (tools/layout). Nothing has to be declared or counted up by hand.

#include <bsp/KeptLayout.h>

#include <bsp/ProgramFile.h>

#include <functional>
#include <string_view>

namespace {

constexpr std::uint64_t UNKNOWN = ~std::uint64_t{0};

} // namespace

extern "C" {
constinit volatile std::uint64_t kept_layout = UNKNOWN, copied_layout = UNKNOWN;
}

namespace {

std::uint64_t countedTables;

std::uint64_t knownOrOwn(std::uint64_t layout) {
    if (layout != UNKNOWN)
        return layout ^ countedTables;
    static const std::uint64_t own = [] {
        const bsp::ProgramFile program;
        return std::hash<std::string_view>{}({program.bytes().data(), program.bytes().size()});
    }();
    return own;
}

} // namespace

void bsp::countToLayout(std::uint64_t tables) {
    countedTables = tables;
}

std::uint64_t bsp::keptLayoutFingerprint() {
    return knownOrOwn(kept_layout);
}

std::uint64_t bsp::copiedLayoutFingerprint() {
    return knownOrOwn(copied_layout);
}
