// A registry of small types beside the resource block, for tests of the framework.
#pragma once

#include <blocks/FBAccess.h>

#include <functional>

using namespace blocks;

enum TestItem : std::uint32_t { ///< DD items
    RESOURCE = 0x80020AF0,
    PLAIN = 0x80021000,
    IO_BLOCK = 0x80021010, ///< of class FBIo; at most two; the schedule calls while it is deleted
    LARGE = 0x80021020,    ///< a tenth of the heap
    FLEXIBLE = 0x00021030, ///< with 8 discrete inputs and 2 analog outputs decided at run time
};

/// Relative indexes of all but the flexible type.
enum : std::uint16_t { IN = 7, IN_D, OUT, GAIN, CURVE, UPDATE, PLAIN_PARAMETERS };

/// What a plain or an I/O block does in its execution.
inline std::function<void(std::uint8_t slot)> duringExecution;
/// Whether a warm start finds the I/O blocks damaged.
inline bool isDamaged = false;
/// What the inputs' own rule does.
inline bool refusesLinkedValues = false;
/// What an I/O block was told last of a link to its input.
inline int announced = -1;
