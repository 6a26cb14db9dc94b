// What a new block takes over from one of another type that has had its tag.
#pragma once

#include "download/Plan.h"

namespace hsehost {

/// So often are values written that change or bound each other.
constexpr int PASSES = 4;

/// Comes behind the file's lines: these, and what the file leaves to operators, a controller's
/// setpoint too, stay as in any other block. Answers the target mode, if that stays too.
std::optional<std::uint8_t> succeed(Plan& plan);

} // namespace hsehost
