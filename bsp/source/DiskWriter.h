// Brings what the module keeps to the disk, for the case that the machine loses power.
//
// A thread beside the firmware writes the state of one moment every half second: of the
// battery-backed RAM into its image (DiskImage.h), of the small chips into a file each. The
// firmware never waits for the disk, nor does it notice that one is full, frozen or gone.
#pragma once

#include "DiskImage.h"
#include "WorkingMemory.h"

#include <cstddef>
#include <span>

namespace bsp::disk {

/// What the disk has of the battery-backed RAM. It is the writer's own once that has started.
struct Ram {
    DiskImage image;
    WorkingMemory memory;
};
Ram& ram();

/// Brings a chip's content to its file, which waits for the disk. 0 or the error.
int writeChip(int file, std::span<const std::byte> bytes, Contents& contents);

/// A chip's memory and its open file, which is the writer's from now on.
void addChip(const WorkingMemory& memory, int file);

/// Has the present state written and the module stand still with it, and waits for that no longer
/// than five seconds. Callable from a signal handler.
void writeLast();

} // namespace bsp::disk
