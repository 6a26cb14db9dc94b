#include <rackio/KeyedMaps.h>

#include <algorithm>

int compareKeys(std::uint32_t first, std::uint32_t second) {
    return static_cast<std::int32_t>(first - second);
}

// --- sorted array --------------------------------------------------------------------------------

BinMap::BinMap(std::size_t capacity, KeyComparator compare)
    : _capacity(capacity), _compare(compare) {
    _entries.reserve(capacity);
}

BinMap::Place BinMap::placeOf(std::uint32_t key) const {
    return std::ranges::partition_point(
        _entries, [&](const MapEntry& entry) { return _compare(entry.key, key) < 0; });
}

bool BinMap::holds(Place place, std::uint32_t key) const {
    return place != _entries.end() && _compare(place->key, key) == 0;
}

MapResult BinMap::insert(std::uint32_t value, std::uint32_t key) {
    const Place place = placeOf(key);
    if (_entries.size() == _capacity)
        return MapResult::Full;
    if (holds(place, key))
        return MapResult::KeyPresent;
    _entries.insert(place, {value, key});
    return MapResult::Done;
}

std::optional<std::uint32_t> BinMap::search(std::uint32_t key) const {
    const Place place = placeOf(key);
    return holds(place, key) ? std::optional(place->value) : std::nullopt;
}

std::optional<std::uint32_t> BinMap::remove(std::uint32_t key) {
    const Place place = placeOf(key);
    if (!holds(place, key))
        return std::nullopt;
    const std::uint32_t value = place->value;
    _entries.erase(place);
    return value;
}

// --- hash map ------------------------------------------------------------------------------------

HashMap::HashMap(std::size_t buckets, std::size_t nodes, Hash hash, KeyComparator compare)
    : _hash(hash), _compare(compare), _buckets(buckets), _free(nodes) {}

void HashMap::reset() {
    for (Chain& chain : _buckets)
        _free.splice_after(_free.before_begin(), chain);
}

HashMap::Chain::iterator HashMap::before(Chain& chain, std::uint32_t key) const {
    auto previous = chain.before_begin();
    for (auto node = chain.begin(); node != chain.end(); previous = node++)
        if (_hash(node->key) == _hash(key) && _compare(node->key, key) == 0)
            return previous;
    return chain.end();
}

MapResult HashMap::insert(std::uint32_t value, std::uint32_t key) {
    Chain& chain = bucketOf(key);
    if (_free.empty())
        return MapResult::Full;
    if (before(chain, key) != chain.end())
        return MapResult::KeyPresent;
    chain.splice_after(chain.before_begin(), _free, _free.before_begin());
    chain.front() = {value, key};
    return MapResult::Done;
}

std::optional<std::uint32_t> HashMap::search(std::uint32_t key) {
    Chain& chain = bucketOf(key);
    const auto previous = before(chain, key);
    return previous != chain.end() ? std::optional(std::next(previous)->value) : std::nullopt;
}

std::optional<std::uint32_t> HashMap::remove(std::uint32_t key) {
    Chain& chain = bucketOf(key);
    const auto previous = before(chain, key);
    if (previous == chain.end())
        return std::nullopt;
    _free.splice_after(_free.before_begin(), chain, previous);
    return _free.front().value;
}

// --- hash functions ------------------------------------------------------------------------------

std::uint32_t hash_ip(std::uint32_t address) {
    std::uint32_t hash = 0;
    for (int shift = 24; shift >= 0; shift -= 8)
        hash = hash * 16 + (address >> shift & 0xFF);
    return hash;
}

std::uint32_t hash_str(const char* text) {
    std::uint32_t hash = 0;
    for (; text && *text; ++text)
        hash = hash * 4 + static_cast<unsigned char>(*text);
    return hash;
}
