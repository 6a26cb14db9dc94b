// The function block VFD as hosts see it: the OD indexes and records of its objects besides the
// blocks (blocks/FBAccess.h) and the link objects (Links.h).
//
// Needs no kernel: host tools use it too.
#pragma once

#include <Platform/Records.h>

namespace shell {

/// OD indexes that follow each other.
struct IndexRange {
    std::uint16_t first;
    std::uint16_t count = 1;

    constexpr bool has(std::uint32_t index) const { return index - first < count; }
};

// --- the directory -------------------------------------------------------------------------------

/// The directory is one row of u32 words, cut into objects. It begins with this head; one
/// DirectoryEntry for each block follows, with its OD index and its number of parameters.
inline constexpr std::uint16_t FIRST_DIRECTORY_INDEX = 1024;
inline constexpr std::size_t WORDS_PER_DIRECTORY_OBJECT = 25;

struct DirectoryEntry {
    be32 start;
    be32 count;
};
struct DirectoryHead {
    be32 reserved;
    be32 revision;
    be32 objects;
    be32 entries;
    DirectoryEntry lists; ///< here and in `blocks`, start counts words from 1
    DirectoryEntry composites[7];
    DirectoryEntry blocks[3]; ///< resource, transducer and function blocks
};
static_assert(sizeof(DirectoryHead) == 26 * 4);

// --- making and deleting blocks ------------------------------------------------------------------

inline constexpr std::uint16_t ACTION_INDEX = 1100;

struct ActionObject {
    enum Action : std::uint8_t { INSTANTIATE = 1, DELETE = 2 } action;
    be32 ddItem;  ///< of the block's type
    be16 ordinal; ///< which block of that type to delete, from 1 in the order of the slots
};
static_assert(sizeof(ActionObject) == 7);

// --- alerts --------------------------------------------------------------------------------------

/// One object for each of the four records below, in their order.
inline constexpr IndexRange ALERT_OBJECTS{19968, 4};

struct AlertHead {
    be32 block; ///< OD index
    std::uint8_t alertKey;
    std::uint8_t standardType; ///< a blocks::Alert
    std::uint8_t manufacturerType;
    std::uint8_t messageType; ///< a blocks::AlertMessage
    std::uint8_t priority;
    be64 timeStamp;
};
struct AnalogAlert {
    AlertHead head;
    be16 subcode;
    befloat value;
    be32 relativeIndex;
    be16 units;
};
struct DiscreteAlert {
    AlertHead head;
    be16 subcode;
    std::uint8_t value;
    be32 relativeIndex;
    be16 units;
};
struct UpdateAlert {
    AlertHead head;
    be16 staticRevision;
    be32 relativeIndex; ///< of the parameter that changed
};
struct DeviceStatusAlert {
    AlertHead head;
    be16 subcode;
    std::array<std::uint8_t, 256> status;
    be32 relativeIndex;
};
static_assert(sizeof(AnalogAlert) == 29 && sizeof(DiscreteAlert) == 26 &&
              sizeof(UpdateAlert) == 23 && sizeof(DeviceStatusAlert) == 279);

// --- multi-variable containers -------------------------------------------------------------------

inline constexpr std::uint16_t CONTAINERS = 37;
inline constexpr IndexRange CONTAINER_OBJECTS{19972, CONTAINERS}; ///< where hosts reach them
inline constexpr IndexRange CONTAINER_REVISIONS{20009, CONTAINERS};
inline constexpr IndexRange CONTAINER_NAMES{20680, CONTAINERS}; ///< in link objects and reports

/// The subindexes of a container, an array of u32 that is written element by element.
enum ContainerElement : std::uint8_t {
    CONTAINER_KIND = 1,     ///< the service of its link, or 0
    CONTAINER_REVISION = 2, ///< begins every report; a subscriber takes only those of its own
    CONTAINER_PERIOD = 3,   ///< macrocycles from one report to the next
    CONTAINER_NAME = 4,
    CONTAINER_ENTRIES = 5,
    /// The first entry stands for the revision and must not be 0. The others are OD indexes of
    /// block parameters; a subscriber skips as many bytes as any other number says.
    CONTAINER_LIST = 6,
};
inline constexpr std::size_t CONTAINER_LIST_LENGTH = 250;

} // namespace shell
