// How the device description identifies parameters.
#pragma once

#include <blocks/FBAccess.h>

namespace blocks {

/// The device description's member for a parameter that the type has.
std::uint32_t ddMember(const BlockType& type, std::uint16_t relativeIndex);

} // namespace blocks
