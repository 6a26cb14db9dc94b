/*
 * Drives each kind of map and a std::map through the same 5000 random steps and expects equal
 * answers, then checks the two hash functions on known values.
 */
#include <rackio/KeyedMaps.h>

#include <gtest/gtest.h>
#include <map>
#include <random>

namespace {

constexpr std::size_t CAPACITY = 12;

template <typename Map>
void compareWithStandardMap(Map map) {
    std::map<std::uint32_t, std::uint32_t> model;
    std::minstd_rand random;
    for (std::uint32_t value = 0; value < 5000; ++value) {
        // 24 keys from -12 to 11 compete for 12 places, so the maps fill up; the negative ones
        // become large unsigned keys.
        const auto key = static_cast<std::uint32_t>(random() % 24 - 12);
        const auto known = model.contains(key) ? std::optional(model[key]) : std::nullopt;
        ASSERT_EQ(map.search(key), known);
        if (value % 500 == 499) {
            map.reset();
            model.clear();
        } else if (random() % 3 == 0) {
            ASSERT_EQ(map.remove(key), known);
            model.erase(key);
        } else if (model.size() == CAPACITY) {
            // Full takes precedence over KeyPresent, even for a key that is there.
            ASSERT_EQ(map.insert(value, key), MapResult::Full);
        } else {
            // A key already present keeps its old value, as with emplace.
            ASSERT_EQ(map.insert(value, key), known ? MapResult::KeyPresent : MapResult::Done);
            model.emplace(key, value);
        }
    }
}

TEST(KeyedMaps, BehaveLikeAMapOfLimitedSize) {
    compareWithStandardMap(BinMap(CAPACITY));
    compareWithStandardMap(HashMap(5, CAPACITY, hash_ip));
}

TEST(KeyedMaps, Hashes) {
    EXPECT_EQ(hash_ip(0x01020304), 0x1234u);
    EXPECT_EQ(hash_str("AB"), 65u * 4 + 66);
    EXPECT_EQ(hash_str(nullptr), 0u);
}

} // namespace
