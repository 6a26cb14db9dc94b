// The build reads the layout from the program's debug information and writes its fingerprint into
// the finished program (tools/layout). Nothing has to be declared or counted up by hand.

#include <bsp/KeptLayout.h>

#include <bsp/ProgramFile.h>

#include <functional>
#include <string_view>

namespace {

constexpr std::uint64_t UNKNOWN = ~std::uint64_t{0};

} // namespace

extern "C" {
constinit volatile std::uint64_t kept_layout = UNKNOWN;
}

std::uint64_t bsp::keptLayoutFingerprint() {
    if (kept_layout != UNKNOWN)
        return kept_layout;
    const ProgramFile program;
    return std::hash<std::string_view>{}({program.bytes().data(), program.bytes().size()});
}
