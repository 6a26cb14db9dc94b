// Why a block refuses a value. Its answer stands for several reasons; the module's present state
// tells which.
#pragma once

#include "Application.h"
#include <rackio/IoTypes.h>

namespace hsehost {

/// Why such a module has no point for a CHANNEL of the block type; empty where it may have one.
std::string misfitOf(const blocks::BlockType& block, const IOChannel& channel,
                     std::uint8_t moduleType);
/// Has the refusal of a value say why, as far as the module shows it.
void explain(Refusal& refusal, Session& session, const Variable& variable, const Buffer& value);

} // namespace hsehost
