// The non-volatile heap: blocks that lie one behind the other from the heap's start to its end,
// each with its size in front. The first free one that is large enough is taken; a freed one is
// joined with its free neighbours at once.
//
// Every change takes effect with the one store of one head. Whenever the module is killed, the heap
// is as it was before the call or as it is after it.

#include <Platform/NvRam.h>

#include <Platform/Log.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <atomic>
#include <bit>

using heapX::heap;

namespace {

constexpr std::uint32_t HEAP_SIZE = sizeof heap;
constexpr std::uint32_t GRAIN = 8;

/// What stands in front of a block. A store of all of it cannot be cut in two.
struct Head {
    std::uint32_t size; ///< with the head; a multiple of GRAIN, plus 1 while the block is in use
    std::uint32_t check;
};
static_assert(sizeof(Head) == GRAIN && std::atomic_ref<std::uint64_t>::is_always_lock_free);

/// A block by the place of its head in the heap.
class Block {
public:
    explicit Block(std::uint32_t place) : _place(place) {}

    std::uint32_t place() const { return _place; }
    std::uint32_t size() const { return head().size & ~1u; }
    bool used() const { return head().size & 1; }
    std::byte* content() const { return heap + _place + sizeof(Head); }
    Block next() const { return Block(_place + size()); }

    /// Whether a sound head stands here. The end of the heap has none.
    bool sound() const {
        return _place < HEAP_SIZE && head().check == ~head().size && size() >= GRAIN &&
               size() % GRAIN == 0 && size() <= HEAP_SIZE - _place;
    }
    bool blank() const { return std::bit_cast<std::uint64_t>(head()) == 0; }

    void set(std::uint32_t size, bool used) {
        const std::uint32_t word = size | used;
        stored().store(std::bit_cast<std::uint64_t>(Head{word, ~word}), std::memory_order_release);
    }

private:
    Head head() const { return std::bit_cast<Head>(stored().load(std::memory_order_relaxed)); }
    std::atomic_ref<std::uint64_t> stored() const {
        return std::atomic_ref(*reinterpret_cast<std::uint64_t*>(heap + _place));
    }

    std::uint32_t _place;
};

/// The block at the heap's start. A heap of zeros is an empty one.
Block first() {
    Block block(0);
    if (block.blank())
        block.set(HEAP_SIZE, false);
    return block;
}

/// Calls `visit` for the blocks in their order until it answers false. Answers whether the heap is
/// sound as far as it was visited.
template <typename Visit>
bool forEachBlock(Visit visit) {
    Block block = first();
    for (; block.sound(); block = block.next())
        if (!visit(block))
            return true;
    return block.place() == HEAP_SIZE;
}

} // namespace

alignas(GRAIN) NV_HEAP std::byte heapX::heap[HEAP_SIZE];

void initHeapX() {
    Block(0).set(HEAP_SIZE, false);
}

void keepInHeapX(std::span<const HeapXAddress> addresses) {
    void* lost;
    do { // freeing joins blocks, so the search starts anew
        lost = nullptr;
        forEachBlock([&](Block block) {
            if (block.used() &&
                std::ranges::find(addresses, heapXAddress(block.content())) == addresses.end())
                lost = block.content();
            return !lost;
        });
        freeX(lost);
    } while (lost);
}

bool checkHeapX() {
    return forEachBlock([](Block) { return true; });
}

void* mallocX(std::size_t size) {
    processor::require("mallocX");
    if (size > HEAP_SIZE)
        return nullptr;
    size = std::max<std::size_t>(size, 1);
    const auto wanted =
        static_cast<std::uint32_t>(sizeof(Head) + (size + GRAIN - 1) / GRAIN * GRAIN);
    void* content = nullptr;
    const bool sound = forEachBlock([&](Block block) {
        const std::uint32_t room = block.size();
        if (block.used() || room < wanted)
            return true;
        if (room > wanted)
            Block(block.place() + wanted).set(room - wanted, false);
        block.set(wanted, true);
        content = block.content();
        return false;
    });
    SoftAssertion(sound);
    return content;
}

void freeX(void* content) {
    processor::require("freeX");
    if (!content)
        return;
    bool freed = false;
    Block before = first();
    forEachBlock([&](Block block) {
        if (block.content() != content) {
            before = block;
            return true;
        }
        if (block.used()) {
            const Block after = block.next();
            const std::uint32_t end =
                after.sound() && !after.used() ? after.next().place() : after.place();
            Block joined = before.used() ? block : before;
            joined.set(end - joined.place(), false);
            freed = true;
        }
        return false;
    });
    SoftAssertion(freed);
}

std::size_t get_heap_X_size() {
    return HEAP_SIZE;
}

std::size_t get_heap_X_available() {
    std::size_t available = 0;
    forEachBlock([&](Block block) {
        if (!block.used())
            available += block.size() - sizeof(Head);
        return true;
    });
    return available;
}

HeapXAddress heapXAddress(const void* place) {
    const auto offset =
        reinterpret_cast<std::uintptr_t>(place) - reinterpret_cast<std::uintptr_t>(heap);
    return offset < HEAP_SIZE ? static_cast<HeapXAddress>(offset) : 0;
}
