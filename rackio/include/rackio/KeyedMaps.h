// Two small maps from a 32-bit key to a 32-bit value. Each takes its memory once, when it is made.
#pragma once

#include <cstddef>
#include <cstdint>
#include <forward_list>
#include <optional>
#include <vector>

enum class MapResult { Done, Full, KeyPresent };

/// Negative, 0 or positive as the first key stands before, with or behind the second.
using KeyComparator = int (*)(std::uint32_t first, std::uint32_t second);
/// The keys' difference, with a sign.
int compareKeys(std::uint32_t first, std::uint32_t second);

struct MapEntry {
    std::uint32_t value, key;
};

/// Keeps its entries sorted, and halves them to find one.
class BinMap {
public:
    explicit BinMap(std::size_t capacity, KeyComparator compare = compareKeys);

    void reset() { _entries.clear(); }
    MapResult insert(std::uint32_t value, std::uint32_t key);
    std::optional<std::uint32_t> search(std::uint32_t key) const;
    std::optional<std::uint32_t> remove(std::uint32_t key); ///< answers its value

private:
    using Place = std::vector<MapEntry>::const_iterator;
    Place placeOf(std::uint32_t key) const;
    bool holds(Place place, std::uint32_t key) const;

    const std::size_t _capacity;
    const KeyComparator _compare;
    std::vector<MapEntry> _entries;
};

/// Chains the entries of each bucket, from a pool of nodes.
class HashMap {
public:
    using Hash = std::uint32_t (*)(std::uint32_t key);
    /// There must be a bucket.
    HashMap(std::size_t buckets, std::size_t nodes, Hash hash, KeyComparator compare = compareKeys);

    void reset();
    MapResult insert(std::uint32_t value, std::uint32_t key);
    std::optional<std::uint32_t> search(std::uint32_t key);
    std::optional<std::uint32_t> remove(std::uint32_t key); ///< answers its value

private:
    using Chain = std::forward_list<MapEntry>;
    Chain& bucketOf(std::uint32_t key) { return _buckets[_hash(key) % _buckets.size()]; }
    /// The node before the key's, or the end of the chain.
    Chain::iterator before(Chain& chain, std::uint32_t key) const;

    const Hash _hash;
    const KeyComparator _compare;
    std::vector<Chain> _buckets;
    Chain _free;
};

std::uint32_t hash_ip(std::uint32_t address);
std::uint32_t hash_str(const char* text); ///< 0 for none
