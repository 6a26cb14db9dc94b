// Brings what the module keeps to the disk, for the case that the machine loses power.
//
// The files are mapped, and the machine writes mapped pages late and in any order. So a thread
// beside the firmware writes the state of one moment every half second: of the battery-backed RAM
// into the image behind it, of the small chips in their place. The firmware never waits for the
// disk.
#pragma once

#include "DiskImage.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <sys/types.h>

namespace bsp::disk {

/// The name of the file that the address lies in; null for memory that is not kept. Callable from a
/// signal handler.
const char* fileAt(const void* address);

/// What the disk has of the battery-backed RAM. It is the writer's own once that has started.
DiskImage& image();

/// A chip's file, as it is mapped.
void addChip(std::span<std::uint8_t> memory);

/// Something has been written into the file with the image or into the directory.
void filesHaveChanged();

/// Has the present state written, and waits for that no longer than a second. Callable from a
/// signal handler.
void writeNow();

} // namespace bsp::disk
