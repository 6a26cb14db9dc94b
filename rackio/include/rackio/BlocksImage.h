// The Blocks' image of the rack: for every slot the module type the function blocks declared and
// the area in which the module scan and the blocks' channel services meet.
//
// Each area holds the record of its module's type. Bit n of every mask belongs to point n of the
// group. The image is battery-backed and mirrored to the partner module.
#pragma once

#include <Platform/OneOf.h>
#include <Platform/Records.h>
#include <rackio/IoTypes.h>
#include <rackio/LadderRecords.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

inline constexpr std::size_t IO_IMAGE_SIZE = 208; ///< area of one slot
inline constexpr std::size_t IO_HART_SIZE = 7520; ///< area of one HART module
inline constexpr std::uint8_t IO_HART_MODULES = 16;

// --- records of the areas ------------------------------------------------------------------------

/// FF unit codes of the analog channels.
inline constexpr std::uint16_t MILLIAMPERE = 1211;
inline constexpr std::uint16_t VOLT = 1240;

/// What a fault byte holds while the module does not answer.
inline constexpr std::uint8_t IO_FAULT = 0xFF;

struct ImageDI { ///< one group of 8 discrete inputs
    std::uint8_t inUse;
    std::uint8_t inputs;
    std::uint8_t faults;
};

struct ImageDO { ///< one group of up to 8 discrete outputs
    std::uint8_t inUse;
    std::uint8_t faultValues;    ///< the outputs in fault state
    std::uint8_t faultSelection; ///< the points that take them when the module starts again
    std::uint8_t held;           ///< points that the blocks must not write
    std::uint8_t outputs;
    std::uint8_t faults;
};

struct Image8DI4DO {
    ImageDI inputs;
    ImageDO outputs;
};

struct Image8AI {
    std::uint8_t inUse;
    std::uint8_t spare;
    std::array<be16, 8> units; ///< FF unit codes
    std::array<be16, 8> raw;   ///< converter counts
    std::uint8_t notReady;
    std::uint8_t faults;
};

struct Image4AO {
    std::uint8_t inUse;
    std::uint8_t spare;
    std::array<be16, 4> faultValues; ///< converter counts
    std::uint8_t faultSelection;
    std::uint8_t held;
    std::array<be16, 4> units;
    std::array<be16, 4> outputs; ///< converter counts
    std::uint8_t notReady;
    std::uint8_t faults;
};

struct ImagePulse { ///< one pulse channel: what has arrived since its reader took it
    be16 pulses;
    be16 untimed;       ///< further ones, which came while nobody read the module's counter
    be32 milliseconds;  ///< over which the pulses were counted
    std::uint8_t taken; ///< set by the reader, until the next scan
    std::uint8_t more;  ///< times that 65,536 of them were carried
    std::uint8_t spare2[2];

    std::uint32_t counted() const { return pulses + (std::uint32_t{more} << 16); }
};

struct ImagePul { ///< one group of 8 pulse channels
    std::uint8_t inUse;
    std::uint8_t spare1[3];
    std::array<ImagePulse, 8> channels;
    std::uint8_t faults;
    std::uint8_t spare2[3];
};

/// In the place of a transducer block's position: none.
inline constexpr std::uint8_t NO_BLOCK_POSITION = 100;

struct ImageTemp {
    std::uint8_t inUse;        ///< channels that input blocks are bound to
    std::uint8_t transducer;   ///< channels that the TEMP block is bound to
    std::uint8_t configurable; ///< channels whose range it may change
    std::uint8_t spare;
    SConfigTemp channel[8];
    std::uint8_t pending[4];  ///< commands for the module, 0 is free
    std::uint8_t configuring; ///< not 0: the TEMP block is out of service, no values are read
    std::uint8_t differs[2];  ///< not 0: the module has not that half of the configuration
    std::uint8_t block;       ///< position of the TEMP block
    befloat value[8];
    std::uint8_t failed;
    std::uint8_t notReady;
    std::uint8_t spare2[2];
};

static_assert(sizeof(ImageTemp) == 176);
static_assert(sizeof(ImageDI) == 3 && sizeof(ImageDO) == 6 && sizeof(Image8DI4DO) == 9);
static_assert(sizeof(Image8AI) == 36 && offsetof(Image8AI, raw) == 18);
static_assert(sizeof(Image4AO) == 30 && offsetof(Image4AO, outputs) == 20);
static_assert(sizeof(ImagePulse) == 12 && sizeof(ImagePul) == 104 &&
              offsetof(ImagePul, faults) == 100);

/// What an area holds once its module has been declared, until the first good scan.
extern const std::array<ImageDI, 1> ksData8DI;
extern const std::array<ImageDI, 2> ksData16DI;
extern const std::array<ImageDO, 1> ksData8DO;
extern const std::array<ImageDO, 2> ksData16DO;
extern const Image8DI4DO ksData8DI4DO;
extern const Image8AI ksData8AI;
extern const Image4AO ksData4AO;
extern const ImageTemp ksData8Temp;
extern const std::array<ImagePul, 2> ksData16Pul;

// --- the image -----------------------------------------------------------------------------------

struct ImageHart;
/// All that an area can hold: of a slot, and of a HART module.
using SlotImage = records::OneOf<IO_IMAGE_SIZE, ImageDI, ImageDO, Image8DI4DO, Image8AI, Image4AO,
                                 ImageTemp, ImagePul>;
using HartArea = records::OneOf<IO_HART_SIZE, ImageHart>;

/// Names an area of the image. Means the same after a restart and in both modules of a pair.
class BlocksRef {
public:
    BlocksRef() = default;
    static BlocksRef slotArea(std::uint8_t rack, std::uint8_t slot);
    static BlocksRef hartArea(std::uint8_t number);

    /// The area as the record of its module's type; null when there is none.
    template <typename Record>
    Record* as() const {
        static_assert(records::holds<SlotImage, Record> || records::holds<HartArea, Record>);
        return static_cast<Record*>(place());
    }
    /// Its bytes, for a whole record to be copied into; null when there is none.
    std::uint8_t* bytes() const { return static_cast<std::uint8_t*>(place()); }
    explicit operator bool() const { return _area != 0; }
    bool operator==(const BlocksRef&) const = default;
    /// The number of the HART area it names, none for another area.
    std::optional<std::uint8_t> hartNumber() const;

private:
    explicit BlocksRef(std::uint32_t area) : _area(area) {}
    void* place() const;

    be32 _area; ///< 0 none, then one number for every slot area and HART area
};
static_assert(sizeof(BlocksRef) == 4);

/// One slot as the function blocks declared it. The type belongs to the channel services; the area
/// is set by IOSSetModule and valid while the type is above IO_NOIO.
struct ModuleInfo {
    std::uint8_t type;
    std::uint8_t spare[3];
    BlocksRef area;
};

extern std::array<ModuleInfo, IO_RACKS * IO_SLOTS> sModuleInfo; ///< index rack x 8 + slot
/// The module that the blocks declared in the channel's slot; none beyond the rack.
ModuleInfo declaredModule(const IOChannel& channel);
extern std::array<SlotImage, IO_RACKS * IO_SLOTS> uImageIO;
extern std::uint32_t ulAllocHartModule; ///< bit n: sWiredHart[n] is in use
