// A set of the ladder's data, with room for all of them.
#pragma once

#include <1131/Datum.h>

#include <array>
#include <cstdint>
#include <optional>

namespace redund {

/// Each datum has a place. Those that do not exist have none, and are never members.
class DatumSet {
public:
    static constexpr std::size_t PLACES =
        ladder::NUM_CHANNELS + ladder::NUM_BOOLS + 4 * ladder::NUM_VALUES;

    static std::optional<std::size_t> placeOf(const ladder::Datum& datum);
    static ladder::Datum datumAt(std::size_t place);

    void add(const ladder::Datum& datum);
    void add(const DatumSet& other);
    void remove(const ladder::Datum& datum);
    void clear() { _words = {}; }
    /// Moves all members of the other set into this one.
    void take(DatumSet& other);
    /// The place of the first member from that place on.
    std::optional<std::size_t> next(std::size_t from) const;

private:
    static constexpr std::size_t WORD_BITS = 64;

    std::array<std::uint64_t, PLACES / WORD_BITS> _words{};
};

} // namespace redund
