// Whether an input takes part in what its block computes.
//
// An input without a value is one that nobody uses, or one whose source is out of service, perhaps
// for a repair. The status does not tell which. A block asks one of two questions, and so decides
// what a repair does to it:
//
//     isAbsent    The others go on without the input: in votes, averages and choices, for signals
//                 that do nothing while they are off, and where something stands in.
//     isMissed    Without it the result would be wrong: in sums, formulas and conditions that must
//                 all hold. True only for a source out of service.
#pragma once

#include <blocks/FBAccess.h>
#include <blocks/Shell.h>

namespace blocks {

constexpr bool isAbsent(std::uint8_t status) {
    const int reason = status & WITHOUT_LIMITS;
    return reason == BAD_OUT_OF_SERVICE || reason == BAD_NOT_CONNECTED;
}

/// Of the input with that relative index and status.
inline bool isMissed(const Block& block, std::uint16_t input, std::uint8_t status) {
    return isAbsent(status) && shellSide.isInputFed(block.slot, input);
}

/// Of a block whose inputs do not let its outputs be good (hasItsInputs): their status if it
/// computes all the same, as what fails the inputs only comes round in a circle. These are good
/// then.
std::optional<std::uint8_t> statusInCircle(const Block& block);

/// Whether a switch that holds something back is on. It stays so while its source fails, as long as
/// that has ever told its state.
constexpr bool holds(const DiscreteStatus& input) {
    return input.value != 0 && !isAbsent(input.status) &&
           (input.status & WITHOUT_LIMITS) != BAD_NO_COMMUNICATION;
}

} // namespace blocks
