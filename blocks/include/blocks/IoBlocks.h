// The blocks of the rack's I/O in the registry.
#pragma once

#include <blocks/BlockType.h>

extern const BlockType kAiBlock;
extern const BlockType kEaiBlock;
extern const BlockType kAoBlock;
extern const BlockType kDiBlock;
extern const BlockType kDoBlock;
extern const BlockType kHcBlock; ///< the hardware configuration
