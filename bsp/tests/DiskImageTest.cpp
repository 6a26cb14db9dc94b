// At random the disk refuses writes, the module is killed in one, or the power goes: the next start
// finds the state of one moment, and everything that was said to be on the disk.

#include "DiskImage.h"

#include <algorithm>
#include <cerrno>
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

std::minstd_rand randomNumber{1};
bool isOneOf(unsigned number) {
    return randomNumber() % number == 0;
}

struct Killed {};

/// Below the file, which shows the system's cache.
struct Disk {
    Bytes bytes = Bytes(PLACE + bsp::DiskImage::room(MEMORY));
    bool hasPower = true;
    bool isWell = true;

    void take(const void* from, std::size_t size, off_t place, bool wholly) {
        for (std::size_t done = 0; done < size; done += SECTOR)
            if (wholly || isOneOf(2))
                std::memcpy(&bytes[static_cast<std::size_t>(place) + done],
                            static_cast<const std::byte*>(from) + done,
                            std::min(SECTOR, size - done));
    }
} disk;

} // namespace

/// The library's, which everyone in this program calls.
extern "C" ssize_t pwrite(int file, const void* bytes, std::size_t size, off_t place) {
    const auto intoCache = [&](const void* from, std::size_t much) {
        return syscall(SYS_pwrite64, file, from, much, place);
    };
    if (isOneOf(60)) {
        intoCache(bytes, randomNumber() % size);
        throw Killed();
    }
    const ssize_t written = intoCache(bytes, size);
    const bool goesWell = disk.isWell || isOneOf(2);
    if (disk.hasPower) {
        disk.hasPower = !isOneOf(60);
        disk.take(bytes, size, place, goesWell && disk.hasPower);
    }
    if (goesWell)
        return written;
    if (isOneOf(2)) // some systems forget what they could not write
        intoCache(&disk.bytes[static_cast<std::size_t>(place)], size);
    errno = EIO;
    return -1;
}

namespace {

class DiskImageTest : public testing::Test {
protected:
    /// The module runs for some rounds.
    void run(bsp::DiskImage& image) {
        for (int round = 0; round < 12; ++round) {
            disk.isWell = !isOneOf(4);
            change();
            if (image.isUnfinished() && !write(image))
                continue;
            image.compare(memory);
            tried.push_back(memory);
            write(image);
        }
    }

    /// Answers whether the module takes it for done.
    bool write(bsp::DiskImage& image) {
        if (image.write(contents) != 0)
            return false;
        if (disk.hasPower)
            tried = {tried.back()};
        return true;
    }

    /// Some places, everything, or nothing.
    void change() {
        const bool all = isOneOf(16);
        for (std::size_t left = all ? MEMORY : randomNumber() % 20; left > 0; --left)
            memory[all ? left - 1 : randomNumber() % MEMORY] = std::byte(randomNumber() % 4);
    }

    void startMachine() {
        syscall(SYS_pwrite64, file, disk.bytes.data(), disk.bytes.size(), 0);
        disk.hasPower = true;
    }

    const int file = memfd_create("cache", MFD_CLOEXEC);
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    Bytes memory = Bytes(MEMORY);
    std::vector<Bytes> tried{memory}; ///< the first one is on the disk for sure
    bsp::Contents contents{};         ///< outlives the module, not the machine
};

TEST_F(DiskImageTest, HoldsWhatItSaysWhateverFails) {
    startMachine();
    int cuts = 0, kills = 0;
    for (int start = 0; start < 1000; ++start) {
        bsp::DiskImage image;
        ASSERT_EQ(image.open(path.c_str(), PLACE, MEMORY), 0);
        if (contents.written == 0) {
            memory.assign(image.state().begin(), image.state().end());
            const auto found = std::ranges::find(tried, memory);
            ASSERT_NE(found, tried.end()) << "start " << start;
            tried = {memory};
            contents = {image.content(), image.content()};
        } else {
            ASSERT_TRUE(contents.include(image.content())) << "start " << start;
        }
        try {
            run(image);
        } catch (Killed) {
            ++kills;
        }
        if (!disk.hasPower) {
            ++cuts;
            startMachine();
            contents = {};
        }
    }
    EXPECT_GT(cuts, 100);
    EXPECT_GT(kills, 100);
}

} // namespace
