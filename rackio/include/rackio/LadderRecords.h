// The ladder engine's records of the rack's modules, which the module scan reads and writes.
//
// The tables lie in the engine's battery-backed section and are mirrored to the partner module; the
// engine registers a module with a reference to its record (IOSSetModule).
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

/// One group of 8 discrete points; a module has one entry for each of its groups.
struct SPoint {
    std::uint8_t points; ///< bit n is point n
    std::uint8_t spare[3];
    be32 input;      ///< 0xFF input group, 0 output group
    be32 configured; ///< 0xFF when the configuration lists the group
};
static_assert(sizeof(SPoint) == 12);

struct SAnalogScale {
    be16 range;
    std::uint8_t spare[2];
    befloat e0;
    befloat e100;
};

/// 8AI module.
struct SAnalogIn {
    be16 values[8];
    be16 code; ///< rack x 1000 + slot x 100
    std::uint8_t spare[2];
    SAnalogScale scales[8];
    std::uint8_t rack;
    std::uint8_t slot;
    std::uint8_t failures; ///< consecutive failed reads, up to 25; the scan's
    std::uint8_t bIsThere; ///< 0 empty, 1 good, 2 failed; the scan's once it is not 0
};
static_assert(sizeof(SAnalogIn) == 120 && offsetof(SAnalogIn, failures) == 118);

/// 4AO module.
struct SAnalogOut {
    be16 values[4]; ///< converter counts
    be16 code;
    std::uint8_t spare1[2];
    SAnalogScale scales[4];
    be32 present; ///< 0xFF configured, 0 empty
    std::uint8_t rack;
    std::uint8_t slot;
    std::uint8_t spare2[2];
};
static_assert(sizeof(SAnalogOut) == 68);

struct SPulseChannel {
    be32 high;
    be32 low;
    be32 third;
    be16 pulses; ///< from here on the scan's sums
    std::uint8_t spare1[2];
    be32 milliseconds;
    std::uint8_t taken; ///< set by the reader: the next scan starts new sums
    std::uint8_t spare2;
    be16 state; ///< of the pulse instructions
};
static_assert(sizeof(SPulseChannel) == 24);

/// 16Pul module.
struct SDataPulse {
    be16 code;
    std::uint8_t rack;
    std::uint8_t slot;
    std::uint8_t spare[4];
    SPulseChannel channels[16]; ///< index group x 8 + point
    befloat rings[16][20];      ///< state of the pulse instructions, with the two arrays at the end
    be32 present;               ///< 0xFF configured, 0 empty
    std::uint8_t ringPositions[16];
    std::uint8_t ringCounts[16];
};
static_assert(sizeof(SDataPulse) == 1708 && offsetof(SDataPulse, channels) == 8);
