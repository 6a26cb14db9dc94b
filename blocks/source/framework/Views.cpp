/*
 * Packs the values of listed parameters one after another, for a type's own views and for one
 * configured list per slot. configureView tries a list out on the block before it keeps it;
 * readView and takeSnapshot then read through the kept pointers. List and buffer must therefore
 * outlive their entry in the table, and a null view ends the use of both.
 */
#include "framework/Views.h"

namespace blocks {

namespace {

constexpr unsigned CONFIGURED_VIEW = 5;

/// Configured views do not survive a restart.
struct {
    const ConfiguredView* view;
    ViewBuffer* buffer;
} configured[BLOCK_SLOTS];

std::span<const std::uint16_t> listOf(const ConfiguredView& view) {
    // A count larger than the array is cut to its size, so no reader runs past the list.
    return {view.relativeIndexes,
            std::min<std::size_t>(view.count, std::size(view.relativeIndexes))};
}

/// Appends a parameter's value, nothing for an index without one.
void append(ByteWriter& values, const Block& block, std::uint16_t relativeIndex) {
    if (const Parameter* parameter = block.type.find(relativeIndex))
        values.bytes({parameter->place(block, relativeIndex), parameter->type->size});
}

std::uint16_t lengthOf(const ByteWriter& values) {
    return values.good() ? static_cast<std::uint16_t>(values.size()) : std::uint16_t{0};
}

std::uint16_t readList(const Block& block, std::span<const std::uint16_t> list,
                       std::span<std::uint8_t> room) {
    ByteWriter values(room);
    for (const std::uint16_t relativeIndex : list)
        append(values, block, relativeIndex);
    return lengthOf(values);
}

} // namespace

std::uint16_t readView(const Block& block, unsigned view, std::span<std::uint8_t> room) {
    if (view == CONFIGURED_VIEW) {
        const ConfiguredView* own = configured[block.slot].view;
        return own ? readList(block, listOf(*own), room) : std::uint16_t{0};
    }
    if (view >= block.type.ownViews.size())
        return 0;
    ByteWriter values(room);
    block.type.forEachInView(view, [&](std::uint16_t i) { append(values, block, i); });
    return lengthOf(values);
}

std::uint8_t configureView(std::uint8_t slot, const ConfiguredView* view, ViewBuffer* buffer) {
    if (view) {
        const auto isParameter = [slot](std::uint16_t i) {
            return i < blockAt(slot).type.parameterRoom();
        };
        // An index within the room that has no parameter passes here and adds no octets to the
        // length.
        if (view->count == 0 || !std::ranges::all_of(listOf(*view), isParameter))
            return 1;
        std::array<std::uint8_t, sizeof(ViewBuffer::values)> values;
        if (readList(blockAt(slot), listOf(*view), values) != view->length)
            return 2;
    }
    configured[slot] = {view, buffer};
    return 0;
}

void takeSnapshot(const Block& block) {
    const auto [view, buffer] = configured[block.slot];
    if (!view || !buffer || !buffer->requested)
        return;
    readList(block, listOf(*view), buffer->values);
    // Cleared after the values are written, because a cleared request tells the buffer's owner
    // that they are there.
    buffer->requested = 0;
}

} // namespace blocks
