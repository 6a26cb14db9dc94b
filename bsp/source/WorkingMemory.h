// The memory that the firmware writes to: it outlives the process, and no file system can hold it
// up, run out of room for it or lose a part of it. The machine has it until it starts again.
//
// Each belongs to a file in the state directory, to which the disk writer brings it. It is found
// again by the file itself, wherever that has been moved, and only while the file still holds what
// came from it: one that somebody has put in its place counts as it is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace bsp {

/// What the file holds, as a number that no other content has; 0 is none.
struct Contents {
    std::uint64_t written;
    std::uint64_t next; ///< or this one: it is being written, or that has failed

    bool include(std::uint64_t content) const {
        return content != 0 && (content == written || content == next);
    }
};

struct WorkingMemory {
    std::span<std::byte> bytes; ///< none: there is no such memory
    Contents* contents;
};

/// Maps what a program has left that went on from this content of the open file; at `place` if that
/// is given.
WorkingMemory findWorkingMemory(int file, std::uint64_t content, std::size_t size,
                                void* place = nullptr);
/// Maps new memory with those bytes, which are the file's content. None is without memory, which
/// `errno` explains.
WorkingMemory makeWorkingMemory(int file, std::uint64_t content, std::span<const std::byte> bytes,
                                void* place = nullptr);
void unmapWorkingMemory(const WorkingMemory& memory);
/// Once the file has all of it. What is mapped stays so.
void removeWorkingMemory(int file);

} // namespace bsp
