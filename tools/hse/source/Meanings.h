// What a block's parameters mean, in a person's words.
#pragma once

#include <blocks/BlockType.h>

#include <string_view>
#include <vector>

namespace hsehost {

/// One line or more, each short enough for a terminal behind an indent.
std::vector<std::string_view> meaningsIn(const blocks::BlockType& type, blocks::ParameterName name);

} // namespace hsehost
