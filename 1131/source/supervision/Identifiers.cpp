/*
 * Gives tags and views numeric IDs by keeping them in a fixed table, where the position of an
 * entry determines its ID. holdTag splits a dotted name and looks up the tag, holdView checks the
 * view number, and both pass a wanted entry to hold. That reuses a valid entry of the same name
 * and view, or fills another, and adds the user's bit to its holders.
 */
#include "supervision/Identifiers.h"

#include <algorithm>

namespace ladder {

std::array<ID1131, NUM_IDS> asID1131;

namespace {

/// Takes the next part of a name: up to a ".", or its full width, padded with blanks.
template <std::size_t Width>
std::array<char, Width> takePart(std::span<const char>& name) {
    const auto room = name.first(std::min(Width, name.size()));
    const auto end = std::ranges::find(room, '.');
    std::array<char, Width> part;
    std::fill(std::copy(room.begin(), end, part.begin()), part.end(), ' ');
    // Skips a dot found within the width. After a part of full width nothing is skipped, so the
    // next part follows at once.
    name = name.subspan(end - room.begin() + (end != room.end()));
    return part;
}

const ID1131* hold(const ID1131& wanted, std::uint16_t user) {
    auto entry = std::ranges::find_if(asID1131, [&](const ID1131& each) {
        return each.isValid() && each.view == wanted.view && each.name == wanted.name;
    });
    if (entry == asID1131.end()) {
        // A free entry is preferred, then the one outdated by the most downloads, even if it is
        // still held. If the highest count is 0, the whole table is in valid use and the request
        // fails.
        entry = std::ranges::find(asID1131, 0, &ID1131::holders);
        if (entry == asID1131.end())
            entry = std::ranges::max_element(asID1131, {}, &ID1131::downloadsSince);
        if (entry->isValid())
            return nullptr;
        *entry = wanted;
    }
    entry->holders |= user;
    return &*entry;
}

} // namespace

std::uint16_t ID1131::id() const {
    return static_cast<std::uint16_t>(FIRST_ID + (this - asID1131.data()));
}

ID1131* entryOf(std::uint16_t id) {
    return id >= FIRST_ID && id < FIRST_ID + NUM_IDS ? &asID1131[id - FIRST_ID] : nullptr;
}

const ID1131* holdTag(const SupervisedName& name, std::uint16_t user) {
    std::span<const char> rest = name.text;
    if (blocks::getFFBTag() != takePart<32>(rest))
        return nullptr;
    takePart<16>(rest); // means nothing here
    const ID1131::TagName wanted = takePart<16>(rest);
    for (const STag1131& tag : nvol1131.asTag1131) {
        const Datum datum{tag.type, tag.index};
        if (std::ranges::equal(tag.name, wanted) && (datum.isBit() || datum.isWord()))
            return hold({.name = wanted, .tag = datum}, user);
    }
    return nullptr;
}

const ID1131* holdView(std::uint16_t view, std::uint16_t user) {
    return View::numbered(view) ? hold({.view = view}, user) : nullptr;
}

} // namespace ladder
