// Battery-backed memory: what survives a reset and `kill -9` at any moment (see Disk.h for more).
//
// A battery-backed variable is an ordinary variable with one of the section names below in front:
//
//     NV_COLDZ std::uint8_t ucFastSchedule;
//
// Memory that outlives the process is mapped over the sections at power on, so every store is kept.
// Such a variable stands at file scope and starts as zeros after a factory start, otherwise with
// what it held before. One with an initialiser does not compile; one with a pointer in it fails the
// release's build (tools/layout).
//
// A program that differs from the state file's writer in the name, order, type or size of anything
// kept, in the non-volatile heap too, puts that file aside and starts cold.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#ifdef __clang__ // which editors ask; it takes zeros without an initialiser for no constant
#define NV_SECTION(name) __attribute__((section(".bss.kept" name)))
#else
#define NV_SECTION(name) constinit __attribute__((section(".bss.kept" name)))
#endif
#define NV_SIGNATURE NV_SECTION(".nvram_signature") ///< cold or warm start
#define NV_BOOT_INFO NV_SECTION(".boot_info")
#define NV_TRACEBACK NV_SECTION(".traceback")
#define NV_MJF NV_SECTION(".mjf")     ///< journaling file area
#define NV_HEAP NV_SECTION(".HeapX")  ///< non-volatile heap
#define NV_COLDZ NV_SECTION(".ColdZ") ///< any subsystem's persistent variables
#define NV_REDUNDANCY NV_SECTION(".nvolred")
// What a module copies from its partner as it lies there: these, and the heap.
#define NV_MIRRORED NV_SECTION(".mirrored")
#define NV_1131 NV_SECTION(".nvol_1131")
#define NV_GLOBAL_STATIC NV_SECTION(".NVGStatVars") ///< copied whole

namespace bsp {

struct KeptMemoryResult {
    bool ok;
    const char* error; ///< what went wrong and which setting helps, for a person
};

/// Takes the state directory for this module, and makes it when it is new; what it keeps stays as
/// it is.
/// Another module that runs on it is an error, and so is a file of the board that cannot be opened.
KeptMemoryResult openStateDirectory(const char* directory);
/// Opens the directory unless it is open, and maps its battery-backed RAM over the sections; that
/// of another layout is put aside first. Called once at power on, before anything reads a
/// battery-backed variable. Tests leave it out: the variables are then plain zeros.
KeptMemoryResult attachKeptMemory(const char* directory);
/// Gives the attached memory, unless it is all zeros, a name that no other file has, and goes on
/// with zeros.
KeptMemoryResult putKeptMemoryAside();

/// The open directory, or null.
const char* stateDirectory();

/// Between two stores: battery-backed memory gets the first one before the second, whenever the
/// module is killed.
inline void orderStores() {
    std::atomic_signal_fence(std::memory_order_seq_cst);
}

/// All battery-backed memory.
std::span<std::byte> keptMemory();
/// The section with the given name, as the linker laid it out.
std::span<std::byte> keptSection(const char* name);

/// A small battery-backed chip beside the RAM (the serial EEPROM, the clock chip's RAM), with a
/// file of its own in the state directory: `size` bytes, zeros when new; plain memory when no state
/// directory is attached. The same name always answers the same memory.
std::span<std::uint8_t> keptChip(const char* name, std::size_t size);
/// The same for what somebody outside sets in the file while the module runs.
std::span<const std::uint8_t> boardSwitches(const char* name, std::size_t size);

} // namespace bsp
