// The parameters that the MBSS blocks name, as of the last apply.
//
// The module has no source for their values: the list tells what is wanted, and stays unfilled.
#pragma once

#include <blocks/ModbusBlocks.h>

#include <optional>
#include <vector>

namespace modbus {

enum class ElementType : std::uint8_t { Float = 1, Integer = 2, Boolean = 3 };

struct listFFTag {
    std::uint16_t reference; ///< tells its place in its block
    blocks::ParameterId id;  ///< subindex 255 for a whole parameter
    std::uint8_t slot;
    std::uint8_t instance; ///< the block's local map number
    ElementType type;
    std::optional<std::uint32_t> value; ///< its bits
};

extern std::vector<listFFTag> monitoredTags;

/// Makes the list anew, and lets the blocks that were reconfigured go on.
void BuildList();
/// Gives a block the values that the list has for it.
void MbssGetValue(blocks::MbssDynamic& values, const blocks::MbssStatic& block);

} // namespace modbus
