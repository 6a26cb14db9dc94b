/*
 * Works out where each parameter of the 1131 block goes when a project binds the block anew. The
 * parameters fall into groups by kind and direction, and a parameter moves within its group alone.
 * placesAfter() compares the data behind the old and the new parameters, and leavePlacesFor()
 * hands the result to the block. The latter takes the old binding from sFfbNumIO and nvol1131, so
 * it has to run before the new locators are put in force.
 */
#include <1131/BlockPlaces.h>

#include <algorithm>
#include <bitset>
#include <numeric>

namespace ladder {
namespace {

/// The inputs of one kind, or the outputs.
struct Group {
    std::size_t count;
    std::size_t firstNumber;  ///< among all inputs and outputs
    std::size_t firstLocator; ///< of the values
    std::size_t stride;       ///< from one's locators to those of the next
    std::size_t values;       ///< of each one
};

Group groupOf(const SNumIO& io, std::size_t group) {
    const LocatorLayout layout(io);
    const auto counts = io.counts();
    // Even groups are inputs, odd ones the outputs of the same kind. If the counts begin with 4,
    // 2, 3 and 1, group 3 starts at number 4 + 2 + 3 = 9 and at the locator 3 behind
    // layout.analog.
    const std::size_t before = group % 2 ? counts[group - 1] : 0; // inputs and outputs share a part
    const auto make = [&](std::size_t first, std::size_t stride, std::size_t values) {
        return Group{counts[group],
                     std::reduce(counts.begin(), counts.begin() + group, std::size_t{0}),
                     first + before * stride, stride, values};
    };
    constexpr std::size_t BITS = LocatorLayout::OF_64_BITS - 1;
    switch (group / 2) {
    case 0:
        return make(0, 1, 1);
    case 1:
        return make(layout.analog, 1, 1);
    case 2:
        // The one skips the status, which leads each entry, so that just the bits are compared.
        return make(layout.multipleDiscrete + 1, LocatorLayout::OF_64_BITS, BITS);
    default:
        return make(layout.multipleAnalog, LocatorLayout::OF_16_VALUES,
                    LocatorLayout::OF_16_VALUES);
    }
}

auto dataOf(const BlockBinding& binding, const Group& group, std::size_t n) {
    return binding.locators.subspan(group.firstLocator + n * group.stride, group.values);
}

bool areSame(std::span<const SIOLocator> one, std::span<const SIOLocator> other) {
    return std::ranges::equal(one, other, [](const SIOLocator& a, const SIOLocator& b) {
        return a.kind == b.kind && a.address == b.address;
    });
}

// Guards the fixed arrays and the spans: counts that fail here must not be used for a number or a
// locator.
bool hasParameters(const SNumIO& io) {
    return blocks::fitsBlock(io) && hasRoomFor(io);
}

} // namespace

bool declaresBlock(const SNumIO& io) {
    constexpr std::uint16_t NO_DEVICE_TYPE = 0xCDCD;
    return io.uiFFBDevType != 0 && io.uiFFBDevType != NO_DEVICE_TYPE;
}

blocks::LadderPlaces placesAfter(const BlockBinding& before, const BlockBinding& now) {
    blocks::LadderPlaces places;
    // Numbers beyond the old parameters keep this value, as the loop writes to the old ones alone.
    std::iota(places.begin(), places.end(), std::uint16_t{0});
    if (!hasParameters(before.io))
        return places;
    std::bitset<blocks::MOST_LADDER_PARAMETERS> taken;
    for (std::size_t group = 0; group < before.io.counts().size(); ++group) {
        const Group old = groupOf(before.io, group), present = groupOf(now.io, group);
        const std::span mine = std::span(places).subspan(old.firstNumber, old.count);
        std::ranges::fill(mine, blocks::NO_LADDER_PLACE);
        if (!hasParameters(now.io))
            continue;
        // Gives each old parameter the first free new number that belongs to it. One that is
        // settled stays so in later passes, and no new number is given twice.
        const auto settle = [&](auto belongs) {
            for (std::size_t from = 0; from < old.count; ++from)
                for (std::size_t to = 0; to < present.count; ++to)
                    if (const std::size_t number = present.firstNumber + to;
                        mine[from] == blocks::NO_LADDER_PLACE && !taken[number] &&
                        belongs(from, to)) {
                        mine[from] = static_cast<std::uint16_t>(number);
                        taken.set(number);
                    }
        };
        const auto isSame = [&](std::size_t from, std::size_t to) {
            return areSame(dataOf(before, old, from), dataOf(now, present, to));
        };
        // Several may be bound to the same data: those that can stay do.
        settle([&](std::size_t from, std::size_t to) { return from == to && isSame(from, to); });
        settle(isSame);
        // What is left keeps its position if that is still free. With old data A, B and new data
        // B, C, the second pass moves B from 0-based position 1 to 0; A then finds 0 taken and
        // ends without a place.
        settle([](std::size_t from, std::size_t to) { return from == to; });
    }
    return places;
}

std::optional<SNumIO> blockUnder(const SNumIO& io, bool isDeclared) {
    if (isDeclared)
        return io;
    // An undeclared block carries on if all its counts match; the device type is not compared.
    if (blocks::isLadderBlockDeclared() && io.counts() == blocks::sFfbNumIO.counts())
        return blocks::sFfbNumIO;
    return std::nullopt;
}

void leavePlacesFor(const BlockBinding& now) {
    // A project under which the block rests leaves the locators as they were.
    const BlockBinding before{blocks::sFfbNumIO, nvol1131.sIOLocator};
    blocks::FB1131LeavePlaces(now.io, placesAfter(before, now));
}

} // namespace ladder
