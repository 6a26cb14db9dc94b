// References from the I/O server's tables to the ladder engine's records of the rack's modules.
//
// The records lie in the engine's battery-backed section and are mirrored to the partner module.
// The engine registers a module with a reference to its record; the module scan reads and writes
// it.
#pragma once

#include <Platform/Records.h>

#include <cstddef>
#include <cstdint>

/// Names a place in the ladder engine's battery-backed section. Means the same after a restart and
/// in both modules of a pair.
class LadderRef {
public:
    LadderRef() = default;
    /// Of a place outside the section, or null: no reference.
    LadderRef(const void* place);

    /// The record at the place, or null when there is none or it would pass the end of the section.
    template <typename Record>
    Record* as(std::size_t count = 1) const {
        static_assert(alignof(Record) == 1);
        return static_cast<Record*>(place(sizeof(Record) * count));
    }
    explicit operator bool() const { return _position != 0; }
    /// The place `bytes` further on; none stays none.
    LadderRef operator+(std::uint32_t bytes) const;

private:
    void* place(std::size_t size) const;

    be32 _position; ///< 0 none, else 1 + offset in the section
};
static_assert(sizeof(LadderRef) == 4);
