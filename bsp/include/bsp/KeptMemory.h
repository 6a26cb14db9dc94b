// Battery-backed memory: what survives power loss, a reset and `kill -9` at any moment.
//
// A battery-backed variable is an ordinary variable with one of the section names below in front:
//
//     NV_COLDZ std::uint8_t ucFastSchedule;
//
// The state file is mapped over the sections at power on, so every store is kept at once. Such a
// variable has a trivial type without pointers and no initialiser: it starts as zeros after a
// factory start and otherwise with what it held before.
//
// A program whose battery-backed variables differ from those in the state file in name, place or
// size starts cold. A change inside a variable that keeps its size is not seen: give the variable a
// new name then.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#define NV_SECTION(name) __attribute__((section(name)))
#define NV_SIGNATURE NV_SECTION(".nvram_signature") ///< cold or warm start
#define NV_BOOT_INFO NV_SECTION(".boot_info")
#define NV_TRACEBACK NV_SECTION(".traceback")
#define NV_MJF NV_SECTION(".mjf")     ///< journaling file area
#define NV_HEAP NV_SECTION(".HeapX")  ///< non-volatile heap
#define NV_COLDZ NV_SECTION(".ColdZ") ///< any subsystem's persistent variables
#define NV_1131 NV_SECTION(".nvol_1131")
#define NV_REDUNDANCY NV_SECTION(".nvolred")
#define NV_GLOBAL_STATIC                                                                           \
    NV_SECTION(".NVGStatVars") ///< the global static variables that are mirrored

namespace bsp {

struct KeptMemoryResult {
    bool ok;
    const char* error; ///< what went wrong and which setting helps, for a person
};

/// Maps the state directory's battery-backed RAM over the sections and makes the directory when it
/// is new. Another module that runs on the directory is an error. Called once at power on, before
/// anything reads a battery-backed variable. Tests leave it out: the variables are then plain
/// zeros.
KeptMemoryResult attachKeptMemory(const char* directory);

/// The directory given to attachKeptMemory, or null.
const char* stateDirectory();
/// Whether the directory held the memory of a program that is laid out differently. It is gone.
bool hadOtherLayout();

/// Between two stores: battery-backed memory gets the first one before the second, whenever the
/// module is killed.
inline void orderStores() {
    std::atomic_signal_fence(std::memory_order_seq_cst);
}

/// All battery-backed memory.
std::span<std::byte> keptMemory();
/// The section with the given name, as the linker laid it out.
std::span<std::byte> keptSection(const char* name);

/// A small battery-backed chip beside the RAM (the serial EEPROM, the clock chip's RAM): a file of
/// its own in the state directory, mapped, `size` bytes, zeros when new; plain memory when no state
/// directory is attached. The same name always answers the same memory.
std::span<std::uint8_t> keptChip(const char* name, std::size_t size);

} // namespace bsp
