// The PID controller blocks in the registry.
#pragma once

#include <blocks/BlockType.h>

extern const BlockType kPidBlock;
extern const BlockType kEpidBlock;
