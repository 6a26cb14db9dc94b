/*
 * Answers questions about a stored report through one byte: a write to byte 0 selects the
 * question, and later reads of byte 0 work out the answer afresh, so a changed report shows
 * without a new command.
 */
#include "SupplyModule.h"

#include <algorithm>

namespace backplane {
namespace {

constexpr std::uint8_t MARK_OFFSET = 0x20, MARK = 0xF4;
constexpr std::uint8_t KIND = 1, PRESENCE = 2, SUMMARY = 0x2F;
constexpr std::uint8_t PRESENT = 0xA5;
// A command's position here is its index into the report's states: 0x21 stands third and reads
// states[2].
constexpr std::array<std::uint8_t, 5> MEASUREMENTS = {0x20, 0x23, 0x21, 0x24, 0x25};

/// Whether all is good or something fails, and in the low bits which measurement is to blame,
/// from 1.
std::uint8_t summaryOf(const SupplyReport& report) {
    constexpr std::uint8_t FAILURE_BITS = 0x0C, ALL_GOOD = 0x20, FAILING = 0x10;
    // States compare as plain numbers, and the first of equals wins. For 0, 1, 4, 0, 0 the answer
    // is 3 | 0x10 = 0x13.
    const auto worst = std::ranges::max_element(report.states);
    if (*worst == 0)
        return ALL_GOOD;
    const auto number = worst - report.states.begin() + 1;
    return static_cast<std::uint8_t>(number | (*worst & FAILURE_BITS ? FAILING : 0));
}

} // namespace

std::uint8_t SupplyModule::read(std::uint8_t offset) const {
    if (offset != 0)
        return offset == MARK_OFFSET ? MARK : 0;
    if (const auto found = std::ranges::find(MEASUREMENTS, command); found != MEASUREMENTS.end())
        return report.states[static_cast<std::size_t>(found - MEASUREMENTS.begin())];
    return command == KIND       ? report.kind
           : command == PRESENCE ? PRESENT
           : command == SUMMARY  ? summaryOf(report)
                                 : 0;
}

void SupplyModule::write(std::uint8_t offset, std::uint8_t value) {
    if (offset == 0)
        command = value;
}

} // namespace backplane
