// The analog and discrete input and output blocks in the registry.
#pragma once

#include <blocks/BlockType.h>

extern const BlockType kAiBlock;
extern const BlockType kEaiBlock;
extern const BlockType kAoBlock;
extern const BlockType kDiBlock;
extern const BlockType kDoBlock;
