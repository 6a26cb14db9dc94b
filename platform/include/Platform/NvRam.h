// Cold or warm start, and the non-volatile heap.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

enum class NvRamState {
    Valid,        ///< "FIRMWARE_OK     ": warm start
    FactoryStart, ///< "FACTORY_INIT    ": somebody has asked for it
    Unfinished,   ///< "COLD_START BEGUN": it was cut short, and what there is means nothing
    Invalid,      ///< anything else
};

/// How a subsystem starts: with nothing, or with all that the battery has kept.
enum class StartKind { Cold, Warm };

NvRamState HrdwVerifyNVRamSignature();
/// Makes the next start a factory start.
void HrdwEraseNVRamSignature();
/// Ends a successful cold start: the next one is warm.
void HrdwWriteNVRamSignature();
/// Begins a cold start: every battery-backed variable becomes zero, the non-volatile heap empty and
/// the traceback log starts anew. The EEPROM record and the clock chip are kept.
void HrdwEraseNVRam();

// --- the 512 KB non-volatile heap ----------------------------------------------------------------

namespace heapX {
/// For the functions below alone.
extern std::byte heap[512 * 1024];
} // namespace heapX

/// A block that survives a warm start, 8-byte aligned, or null when no free one is large enough.
void* mallocX(std::size_t size);
/// Returns a block; null does nothing. A pointer that is not an allocated block is a soft
/// assertion.
void freeX(void* block);
void initHeapX();  ///< empties the heap
bool checkHeapX(); ///< whether the heap is sound; asked at a warm start, which is a cold one if not
std::size_t get_heap_X_size();
std::size_t get_heap_X_available();

/// Names a place in the non-volatile heap for battery-backed tables. Means the same after a
/// restart, but not in the partner, whose heap has another past: none is sent there. 0 is none.
/// The place may lie inside a block.
using HeapXAddress = std::uint32_t;
HeapXAddress heapXAddress(const void* place); ///< 0 for null or a place outside the heap
/// Null for 0 or an address outside the heap.
inline void* heapXPlace(HeapXAddress address) {
    return address > 0 && address < sizeof heapX::heap ? heapX::heap + address : nullptr;
}
/// Frees every block that does not start at one of the given places: what was lost when the module
/// was killed before the reference to a new block was stored.
void keepInHeapX(std::span<const HeapXAddress> addresses);

/// A battery-backed reference to a T in the non-volatile heap.
template <typename T>
class HeapXRef {
public:
    HeapXRef() = default;
    HeapXRef(T* place) : _address(heapXAddress(place)) {}
    T* get() const { return static_cast<T*>(heapXPlace(_address)); }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }
    explicit operator bool() const { return get() != nullptr; }
    HeapXAddress address() const { return _address; }

private:
    HeapXAddress _address;
};
