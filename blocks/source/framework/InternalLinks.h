// The links between blocks of this device, as the execution of blocks needs them.
#pragma once

#include <blocks/FBAccess.h>

namespace blocks {

/// Brings the linked inputs of a block up to date, in the order of its links.
void copyInternalLinks(std::uint8_t slot);

} // namespace blocks
