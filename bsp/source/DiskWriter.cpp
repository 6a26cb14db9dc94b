#include "DiskWriter.h"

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
#include <system_error>
#include <unistd.h>
#include <vector>

namespace {

constexpr long PERIOD = 500'000'000; // ns

bsp::disk::Ram& theRam = *new bsp::disk::Ram; // in use until the process is gone

struct Chip {
    bsp::WorkingMemory memory;
    int file;
    std::vector<std::byte> next; ///< that is to be written, or none
    bool isSure;                 ///< the disk has what is written, not only the system's cache
    Chip* previous;
};
std::atomic<Chip*> lastChip; ///< of a list that only grows

std::atomic<bool> filesChanged{true}; // perhaps a person has just put them there

// --- the state of one moment ---------------------------------------------------------------------

template <typename Read>
bool readWhileFree(Read read) {
    const std::uint64_t time = kernel::freeTime();
    if (time == 0)
        return false;
    read();
    return kernel::freeTime() == time;
}

/// Holds the firmware up, for some 0.1 ms, only when it never pauses for that long. What is read
/// may have to be read again.
template <typename Read>
void readOneMoment(Read read) {
    constexpr int ATTEMPTS = 50;
    constexpr timespec PAUSE{0, 1'000'000};
    for (int attempt = 0; attempt < ATTEMPTS && !kernel::hasProcessor(); ++attempt) {
        if (readWhileFree(read))
            return;
        nanosleep(&PAUSE, nullptr);
    }
    constexpr unsigned PRIORITY = 8;
    const processor::Visitor visitor("Kept memory", PRIORITY);
    read();
}

// --- a round -------------------------------------------------------------------------------------

int writeRam() {
    auto& [image, memory] = theRam;
    if (image.isUnfinished())
        if (const int error = image.write(*memory.contents))
            return error;
    readOneMoment([&] { image.compare(memory.bytes); });
    return image.write(*memory.contents);
}

int writeNext(Chip& chip) {
    if (chip.next.empty())
        return 0;
    if (const int error = bsp::disk::writeChip(chip.file, chip.next, *chip.memory.contents))
        return error;
    chip.next.clear();
    chip.isSure = true;
    return 0;
}

int writeChanges(Chip& chip) {
    const auto& [bytes, contents] = chip.memory;
    if (const int error = writeNext(chip)) // which has failed before
        return error;
    if (!chip.isSure || bsp::checksumOf(bytes) != contents->written)
        readOneMoment([&] { chip.next.assign(bytes.begin(), bytes.end()); });
    return writeNext(chip);
}

int writeChips() {
    int error = 0;
    for (Chip* chip = lastChip; chip; chip = chip->previous)
        if (const int failed = writeChanges(*chip))
            error = failed;
    return error;
}

int writeDirectory(const std::filesystem::path& path) {
    const int directory = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (directory < 0)
        return errno;
    const int error = fsync(directory) == 0 ? 0 : errno;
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
    int error = theRam.image.writeWholeFile();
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

/// Answers whether the disk has all.
bool writeAll() {
    const int errors[] = {writeRam(), writeChips(), writeFiles()};
    const int* const error = std::ranges::find_if(errors, [](int one) { return one != 0; });
    tell(error == std::end(errors) ? 0 : *error);
    return error == std::end(errors);
}

/// The firmware stands still with what is written in the end. Its files are then all that it needs.
void writeToTheEnd() {
    auto& [image, memory] = theRam;
    if (!writeAll() || image.settle(*memory.contents) != 0)
        return;
    constexpr unsigned FIRST = 0;
    new processor::Visitor("End", FIRST);
    if (!writeAll() || image.settle(*memory.contents) != 0)
        return;
    bsp::removeWorkingMemory(image.file());
    for (const Chip* chip = lastChip; chip; chip = chip->previous)
        bsp::removeWorkingMemory(chip->file);
}

// --- the thread ----------------------------------------------------------------------------------

sem_t endWanted;
std::atomic<bool> isRunning{false}, hasEnded{false};

bool isEndWantedSoon() {
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    end.tv_nsec += PERIOD;
    end.tv_sec += end.tv_nsec / 1'000'000'000;
    end.tv_nsec %= 1'000'000'000;
    return sem_clockwait(&endWanted, CLOCK_MONOTONIC, &end) == 0;
}

[[noreturn]] void write() {
    while (!isEndWantedSoon())
        writeAll();
    writeToTheEnd();
    hasEnded = true;
    for (;;)
        pause();
}

} // namespace

bsp::disk::Ram& bsp::disk::ram() {
    return theRam;
}

int bsp::disk::writeChip(int file, std::span<const std::byte> bytes, Contents& contents) {
    contents.next = checksumOf(bytes);
    const int error = writeAt(file, bytes, 0);
    if (!error)
        contents.written = contents.next;
    return error;
}

void bsp::disk::addChip(const WorkingMemory& memory, int file) {
    lastChip = new Chip{memory, file, {}, false, lastChip};
    filesChanged = true;
}

void bsp::disk::writeLast() {
    constexpr timespec PAUSE{0, 1'000'000};
    constexpr int MOST_PAUSES = 5000;
    if (!isRunning)
        return;
    sem_post(&endWanted);
    for (int pause = 0; !hasEnded && pause < MOST_PAUSES; ++pause)
        nanosleep(&PAUSE, nullptr);
}

void bsp::startWritingToDisk() {
    sem_init(&endWanted, 0, 0);
    startHostThread(write);
    isRunning = true;
}
