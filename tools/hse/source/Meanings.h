// What a block's parameters mean, in a person's words.
#pragma once

#include <blocks/BlockType.h>

#include <string_view>
#include <vector>

namespace hsehost {

// Each line is short enough for a terminal behind an indent.

std::string_view meaningOf(blocks::ParameterName name);
/// In that type it may be another one, and have more lines.
std::vector<std::string_view> meaningsIn(const blocks::BlockType& type, blocks::ParameterName name);
/// What a new block needs before it does its work, besides its target mode and its place in the
/// schedule.
std::vector<std::string_view> needsOf(const blocks::BlockType& type);

} // namespace hsehost
