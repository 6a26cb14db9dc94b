// The console commands of the block library. They come with the diagnostics block.
#pragma once

namespace blocks {

void registerBlockCommands();

} // namespace blocks
