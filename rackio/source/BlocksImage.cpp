/*
 * Gives the blocks' I/O images their values until a scan fills them, and holds the kept memory in
 * which the images lie. A BlocksRef names an area by number instead of by address: the slot areas
 * count from 1, rack by rack, and the HART areas follow them. place() turns the number back into
 * an address when an image is used.
 */
#include <rackio/BlocksImage.h>

#include <bsp/KeptMemory.h>
#include <rackio/HartImage.h>

#include <algorithm>

static_assert(sizeof(SlotImage) == IO_IMAGE_SIZE && alignof(SlotImage) == 1);
static_assert(sizeof(HartArea) == IO_HART_SIZE && alignof(HartArea) == 1);

namespace {

constexpr std::uint16_t HALF_SCALE = 32768;
constexpr std::uint16_t NO_SIGNAL = 2048; ///< 0 mA or 0 V; 0 counts would be the lowest voltage

// The inputs read as off, but with IO_FAULT, so that a block can tell them from inputs that were
// really scanned.
constexpr ImageDI INPUTS_UNTIL_SCANNED = {0, 0, IO_FAULT};
constexpr ImageDO OUTPUTS_UNTIL_SCANNED = {0, 0, 0, 0, 0, IO_FAULT};
constexpr ImagePul PULSES_UNTIL_SCANNED = {.faults = IO_FAULT};

constexpr std::uint32_t FIRST_SLOT_AREA = 1;
constexpr std::uint32_t FIRST_HART_AREA = FIRST_SLOT_AREA + IO_RACKS * IO_SLOTS;

template <std::size_t Size>
consteval std::array<be16, Size> all(std::uint16_t value) {
    std::array<be16, Size> values;
    values.fill(value);
    return values;
}

} // namespace

const std::array<ImageDI, 1> ksData8DI = {INPUTS_UNTIL_SCANNED};
const std::array<ImageDI, 2> ksData16DI = {INPUTS_UNTIL_SCANNED, INPUTS_UNTIL_SCANNED};
const std::array<ImageDO, 1> ksData8DO = {OUTPUTS_UNTIL_SCANNED};
const std::array<ImageDO, 2> ksData16DO = {OUTPUTS_UNTIL_SCANNED, OUTPUTS_UNTIL_SCANNED};
const Image8DI4DO ksData8DI4DO = {INPUTS_UNTIL_SCANNED, OUTPUTS_UNTIL_SCANNED};
const Image8AI ksData8AI = {
    .units = all<8>(MILLIAMPERE), .raw = all<8>(HALF_SCALE), .faults = IO_FAULT};
const Image4AO ksData4AO = {.faultValues = all<4>(NO_SIGNAL),
                            .units = all<4>(MILLIAMPERE),
                            .outputs = all<4>(NO_SIGNAL),
                            .faults = IO_FAULT};
const std::array<ImagePul, 2> ksData16Pul = {PULSES_UNTIL_SCANNED, PULSES_UNTIL_SCANNED};

// constinit makes the compiler compute the image, so it is complete before any static initialiser
// runs.
constinit const ImageTemp ksData8Temp = [] {
    ImageTemp image{
        .configurable = 0xFF, .configuring = 1, .block = NO_BLOCK_POSITION, .failed = IO_FAULT};
    std::ranges::fill(image.channel, SConfigTemp{0, 4, 3, 1, 2, {}, -200.0f, 850.0f});
    return image;
}();

constinit const ImageHart ksWiredHart = [] {
    HartLoop loop{.device = NO_HART_DEVICE, .safeBehaviour = 1, .block = NO_BLOCK_POSITION};
    loop.variables.fill({HART_OUT_OF_SERVICE, 0.0f});
    loop.codes.fill(HART_NO_VARIABLE);
    ImageHart image{};
    image.loops.fill(loop);
    return image;
}();

NV_GLOBAL_STATIC std::array<ModuleInfo, IO_RACKS * IO_SLOTS> sModuleInfo;
NV_GLOBAL_STATIC std::array<SlotImage, IO_RACKS * IO_SLOTS> uImageIO;
NV_GLOBAL_STATIC std::array<HartArea, IO_HART_MODULES> sWiredHart;
NV_GLOBAL_STATIC std::uint32_t ulAllocHartModule;

ModuleInfo declaredModule(const IOChannel& channel) {
    // The check comes first, as a channel outside the rack would index past the array; it gets an
    // empty ModuleInfo.
    return channel.inRack() ? sModuleInfo[channel.rack * IO_SLOTS + channel.slot] : ModuleInfo{};
}

BlocksRef BlocksRef::slotArea(std::uint8_t rack, std::uint8_t slot) {
    // Nothing is checked here: a slot of IO_SLOTS or more would name a place in the next rack.
    return BlocksRef(FIRST_SLOT_AREA + rack * IO_SLOTS + slot);
}

BlocksRef BlocksRef::hartArea(std::uint8_t number) {
    return BlocksRef(FIRST_HART_AREA + number);
}

std::optional<std::uint8_t> BlocksRef::hartNumber() const {
    // The subtraction is unsigned, so a slot area's number wraps to a huge value and the one
    // comparison rejects it, too.
    const std::uint32_t number = _area - FIRST_HART_AREA;
    if (number >= IO_HART_MODULES)
        return std::nullopt;
    return static_cast<std::uint8_t>(number);
}

void* BlocksRef::place() const {
    // Number 0 wraps here and in hartNumber(), fails both tests and gives null.
    const std::uint32_t slot = _area - FIRST_SLOT_AREA;
    if (slot < uImageIO.size())
        return &uImageIO[slot];
    const auto hart = hartNumber();
    return hart ? &sWiredHart[*hart] : nullptr;
}
