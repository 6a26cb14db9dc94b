// The journaling file area holds two copies of the file. A write goes into the older one, which is
// void until the write is complete; then one store makes it the newer. A copy that was damaged, or
// left half written by a crash of the whole machine, is known by its check sum, and the other one
// counts.

#include <Platform/Persistency.h>

#include <Platform/Crc.h>
#include <Platform/Log.h>
#include <Platform/Records.h>
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::uint32_t FILE_SIZE = 20480;
constexpr std::uint32_t SAVE_DELAY_MS = 500;

struct Copy {
    le32 sequence; ///< the higher one is newer; 0: void
    le32 crc;      ///< over the data, then the sequence
    std::uint8_t data[FILE_SIZE];

    std::uint32_t crcWith(le32 number) const {
        return crc32_buffer_update(&number, sizeof number, crc32_calculate(data, sizeof data));
    }
    bool valid() const { return sequence != 0 && crc == crcWith(sequence); }
};

NV_MJF Copy copies[2];

/// A file that is open for reading or writing.
struct Stream {
    Copy* copy = nullptr;
    std::uint32_t position = 0;
    bool complete = true; ///< everything asked for was moved

    /// The number of bytes that can be moved now.
    std::uint32_t advance(std::uint32_t length) {
        const std::uint32_t moved = copy ? std::min(length, FILE_SIZE - position) : 0;
        complete = complete && moved == length;
        position += moved;
        return moved;
    }
};

Stream reading;
Stream writing;
PersistencySave saver{};
bool saveScheduled = false;

/// The file as it was last written, or null when it does not exist.
Copy* newestCopy() {
    Copy* newest = nullptr;
    for (Copy& copy : copies)
        if (copy.valid() && (!newest || copy.sequence > newest->sequence))
            newest = &copy;
    return newest;
}

void save(std::uintptr_t) {
    saveScheduled = false;
    if (saver.soon)
        saver.soon();
}

} // namespace

bool InitiateWrite() {
    const Copy* current = newestCopy();
    Copy& target = current == &copies[0] ? copies[1] : copies[0];
    if (!SoftAssertion(!writing.copy) || !SoftAssertion(reading.copy != &target))
        return false;
    target.sequence = 0;
    bsp::orderStores();
    if (current)
        std::memcpy(target.data, current->data, FILE_SIZE);
    else
        std::memset(target.data, 0, FILE_SIZE);
    writing = {.copy = &target};
    return true;
}

std::uint32_t WriteSegment(const void* data, std::uint32_t length) {
    const std::uint32_t start = writing.position;
    const std::uint32_t moved = writing.advance(length);
    if (moved > 0)
        std::memcpy(writing.copy->data + start, data, moved);
    return moved;
}

bool TerminateWrite() {
    const Stream finished = writing;
    writing = {};
    if (!SoftAssertion(finished.copy) || !SoftAssertion(finished.complete))
        return false;
    const Copy* current = newestCopy();
    const le32 sequence = current ? current->sequence + 1 : 1;
    finished.copy->crc = finished.copy->crcWith(sequence);
    bsp::orderStores();
    finished.copy->sequence = sequence;
    return true;
}

bool InitiateRead() {
    reading = {.copy = newestCopy()};
    return reading.copy != nullptr;
}

std::uint32_t ReadSegment(void* buffer, std::uint32_t length) {
    const std::uint32_t start = reading.position;
    const std::uint32_t moved = reading.advance(length);
    if (moved > 0)
        std::memcpy(buffer, reading.copy->data + start, moved);
    return moved;
}

void TerminateRead() {
    reading = {};
}

std::uint32_t persistencyWrites() {
    const Copy* current = newestCopy();
    return current ? current->sequence.get() : 0;
}

void HsePersistencyContextChanging() {
    static kernel::Timer timer(save, 0);
    if (!std::exchange(saveScheduled, true))
        timer.start(SAVE_DELAY_MS, 0);
}

void savePersistencyNow() {
    if (saver.now)
        saver.now();
}

void setPersistencySave(const PersistencySave& save) {
    saver = save;
}
