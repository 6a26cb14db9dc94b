// Power losses and kills at every write of the disk image, and a disk that went away: the next
// start finds the state of one moment.

#include "DiskImage.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace {

using Bytes = std::vector<std::byte>;

constexpr std::size_t PAGE = 4096;
constexpr std::size_t SECTOR = 512; ///< what a disk writes whole or not at all
constexpr std::size_t MEMORY = 4 * PAGE;
constexpr off_t PLACE = PAGE;

struct Write {
    off_t place;
    Bytes bytes;
};
std::vector<Write> writes; ///< in their order, as each waits for the disk

} // namespace

/// The library's, which everyone in this program calls.
extern "C" ssize_t pwrite(int file, const void* bytes, std::size_t size, off_t place) {
    const auto* const first = static_cast<const std::byte*>(bytes);
    writes.push_back({place, Bytes(first, first + size)});
    return syscall(SYS_pwrite64, file, bytes, size, place);
}

namespace {

class DiskImageTest : public testing::Test {
protected:
    /// A start of the machine with such a disk.
    void load(bsp::DiskImage& image, const Bytes& disk) {
        EXPECT_EQ(syscall(SYS_pwrite64, file, disk.data(), disk.size(), 0),
                  static_cast<ssize_t>(disk.size()));
        ASSERT_EQ(image.open(("/proc/self/fd/" + std::to_string(file)).c_str(), PLACE, MEMORY, 0),
                  0);
    }

    /// What reaches the disk of a write that the power loss cuts short is up to `isThere`.
    static void apply(const Write& write, Bytes& disk, auto isThere) {
        for (std::size_t done = 0; done < write.bytes.size(); done += SECTOR)
            if (isThere())
                std::memcpy(&disk[static_cast<std::size_t>(write.place) + done], &write.bytes[done],
                            std::min(SECTOR, write.bytes.size() - done));
    }
    static void apply(const Write& write, Bytes& disk) {
        apply(write, disk, [] { return true; });
    }

    /// Changes some places, or sometimes everything.
    void change(Bytes& memory) {
        const bool all = random() % 16 == 0;
        for (std::size_t left = all ? MEMORY : random() % 20; left > 0; --left)
            memory[all ? left - 1 : random() % MEMORY] = static_cast<std::byte>(random());
    }

    const int file = memfd_create("disk", MFD_CLOEXEC);
    std::minstd_rand random{1};
};

TEST_F(DiskImageTest, HoldsOneMomentWheneverThePowerGoes) {
    Bytes disk(PLACE + bsp::DiskImage::room(MEMORY));
    Bytes memory(MEMORY);
    for (int start = 0; start < 300; ++start) {
        bsp::DiskImage image;
        load(image, disk);
        ASSERT_TRUE(std::ranges::equal(image.state(), memory)) << "start " << start;
        writes.clear();
        using State = std::pair<std::size_t, Bytes>; // with the number of writes until it was there
        std::vector<State> states{{0, memory}};
        for (int round = 0; round < 12; ++round) {
            change(memory);
            image.compare(memory);
            ASSERT_EQ(image.write(), 0);
            states.emplace_back(writes.size(), memory);
        }
        const std::size_t cut = random() % writes.size();
        for (std::size_t i = 0; i <= cut; ++i)
            apply(writes[i], disk, [&] { return i < cut || random() % 2; });
        const auto next = std::ranges::find_if(states, [&](auto& one) { return one.first > cut; });
        load(image, disk);
        const Bytes found(image.state().begin(), image.state().end());
        ASSERT_TRUE(found == next->second || found == std::prev(next)->second) << "start " << start;
        memory = found;
    }
}

TEST_F(DiskImageTest, TellsADiskThatWentAwayFromAKill) {
    Bytes memory(MEMORY), killed(PLACE + bsp::DiskImage::room(MEMORY)), lost;
    bsp::DiskImage image;
    load(image, killed);
    writes.clear();
    for (int round = 0; round < 100; ++round) {
        change(memory);
        image.compare(memory);
        ASSERT_EQ(image.write(), 0);
    }
    for (std::size_t i = 0; i < writes.size(); ++i) {
        apply(writes[i], killed);
        load(image, killed);
        EXPECT_FALSE(image.hasLostTheRest()) << "killed after write " << i;
        if (i == 3)
            lost = killed;
        else if (i > 3 && writes[i].place >= PLACE) // the others did not wait for the disk
            apply(writes[i], lost);
    }
    load(image, lost);
    EXPECT_TRUE(image.hasLostTheRest());
    image.noteState();
    image.open(("/proc/self/fd/" + std::to_string(file)).c_str(), PLACE, MEMORY, 0);
    EXPECT_FALSE(image.hasLostTheRest());
}

} // namespace
