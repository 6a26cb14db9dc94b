#include "DiskWriter.h"

#include "DiskImage.h"
#include "HostThread.h"
#include "Scheduler.h"
#include <bsp/Disk.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <semaphore.h>
#include <sys/mman.h>
#include <system_error>
#include <unistd.h>
#include <vector>

namespace {

constexpr long PERIOD = 500'000'000; // ns

bsp::DiskImage diskImage;

/// In a list that only grows.
struct Chip {
    std::span<std::uint8_t> memory;
    std::vector<std::uint8_t> written;
    Chip* next;
};
std::atomic<Chip*> lastChip;

std::atomic<bool> filesChanged{true}; // perhaps a person has just put them there

// --- the state of one moment ---------------------------------------------------------------------

bool compareWhileFree() {
    const std::uint64_t time = kernel::freeTime();
    if (time == 0)
        return false;
    diskImage.compare(bsp::keptMemory());
    return kernel::freeTime() == time;
}

/// Holds the firmware up, for some 0.1 ms, only when it never pauses for that long.
void compare() {
    constexpr int ATTEMPTS = 50;
    constexpr timespec PAUSE{0, 1'000'000};
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        if (compareWhileFree())
            return;
        nanosleep(&PAUSE, nullptr);
    }
    constexpr unsigned PRIORITY = 8;
    const processor::Visitor visitor("Kept memory", PRIORITY);
    diskImage.compare(bsp::keptMemory());
}

// --- a round -------------------------------------------------------------------------------------

int errorOf(int result) {
    return result == 0 ? 0 : errno;
}

int writeChips() {
    int error = 0;
    for (Chip* chip = lastChip; chip; chip = chip->next) {
        if (std::ranges::equal(chip->memory, chip->written))
            continue;
        const std::vector<std::uint8_t> now(chip->memory.begin(), chip->memory.end());
        if (const int failed = errorOf(msync(chip->memory.data(), now.size(), MS_SYNC)))
            error = failed;
        else
            chip->written = now;
    }
    return error;
}

int writeDirectory(const std::filesystem::path& path) {
    const int directory = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (directory < 0)
        return errno;
    const int error = errorOf(fsync(directory));
    close(directory);
    return error;
}

/// Those with the names of the files and of the state directory.
int writeDirectories() {
    std::error_code unknown;
    std::filesystem::path path = std::filesystem::absolute(bsp::stateDirectory(), unknown);
    const int error = unknown ? unknown.value() : writeDirectory(path);
    for (; path != path.parent_path(); path = path.parent_path())
        writeDirectory(path.parent_path()); // one that is not ours to read was there before
    return error;
}

int writeFiles() {
    if (!filesChanged.exchange(false))
        return 0;
    int error = diskImage.writeWholeFile();
    if (!error)
        error = writeDirectories();
    if (error)
        filesChanged = true;
    return error;
}

/// Tells of an error once, until it is over.
void tell(int error) {
    static int told = 0;
    if (error && !told)
        dprintf(STDERR_FILENO,
                "%-20s cannot be written to the disk: %s. A power loss now loses what changes.\n",
                "Memory", std::strerror(error));
    else if (!error && told)
        dprintf(STDERR_FILENO, "%-20s is written to the disk again\n", "Memory");
    told = error;
}

void writeAll() {
    compare();
    const int errors[] = {diskImage.write(), writeChips(), writeFiles()};
    const int* const error = std::ranges::find_if(errors, [](int one) { return one != 0; });
    tell(error == std::end(errors) ? 0 : *error);
}

// --- the thread ----------------------------------------------------------------------------------

sem_t wanted;
std::atomic<bool> running{false};
std::atomic<unsigned> requests{0}, served{0};

void awaitRound() {
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    end.tv_nsec += PERIOD;
    end.tv_sec += end.tv_nsec / 1'000'000'000;
    end.tv_nsec %= 1'000'000'000;
    sem_clockwait(&wanted, CLOCK_MONOTONIC, &end);
}

[[noreturn]] void write() {
    for (;;) {
        awaitRound();
        const unsigned request = requests;
        writeAll();
        served = request;
    }
}

} // namespace

bsp::DiskImage& bsp::disk::image() {
    return diskImage;
}

void bsp::disk::addChip(std::span<std::uint8_t> memory) {
    lastChip = new Chip{.memory = memory, .written = {}, .next = lastChip};
    filesHaveChanged();
}

void bsp::disk::filesHaveChanged() {
    filesChanged = true;
}

void bsp::disk::writeNow() {
    constexpr timespec PAUSE{0, 1'000'000};
    constexpr int MOST_PAUSES = 1000;
    if (!running)
        return;
    const unsigned request = ++requests;
    sem_post(&wanted);
    for (int pause = 0; served < request && pause < MOST_PAUSES; ++pause)
        nanosleep(&PAUSE, nullptr);
}

void bsp::startWritingToDisk() {
    sem_init(&wanted, 0, 0);
    startHostThread(write);
    running = true;
}
