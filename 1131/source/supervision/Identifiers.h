// The table of IDs, and how names find their tags.
#pragma once

#include "supervision/Views.h"
#include <1131/HostProtocol.h>

#include <array>
#include <optional>

namespace ladder {

inline constexpr std::uint16_t FIRST_ID = 701, NUM_IDS = 600;

struct ID1131 {
    using TagName = std::array<char, sizeof(STag1131::name)>;

    std::uint16_t holders = 0; ///< users; none: the ID is free
    std::uint16_t readers = 0; ///< those of them that get its publications
    std::uint16_t downloadsSince =
        0; ///< of tags, since it was made: from the first on it names nothing
    TagName name{};
    Datum tag;
    std::uint16_t view = 0; ///< its number; 0 for a tag

    std::uint16_t id() const;
    bool isOutdated() const { return downloadsSince != 0; }
    bool isValid() const { return holders != 0 && !isOutdated(); }
    std::uint8_t size() const { return view ? View::BYTES : tag.isBit() ? 1 : sizeof(le32); }
};

extern std::array<ID1131, NUM_IDS> asID1131;

/// The entry of an ID, free or not; null for a number that is no ID.
ID1131* entryOf(std::uint16_t id);
/// The entry that names a tag or a view, made if need be, and now held by the user too. Null when
/// there is no such thing or no free entry.
const ID1131* holdTag(const SupervisedName& name, std::uint16_t user);
const ID1131* holdView(std::uint16_t view, std::uint16_t user);

} // namespace ladder
