#include "DiskImage.h"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>
#include <utility>

namespace bsp {

/// The head of a record. Its changes follow, each with a head of its own; it fills whole blocks, so
/// that no block is written twice in a round.
struct DiskImage::Record {
    std::uint64_t round;    ///< a random number: records of earlier rounds may lie behind
    std::uint64_t checksum; ///< of all that follows here
    std::uint32_t number;   ///< in the round, from 0
    std::uint32_t size;     ///< without the fill
};

namespace {

struct Change {
    std::uint32_t place, size;
};

constexpr std::size_t BLOCK = 4096;
constexpr std::size_t LINE = 64; ///< what is compared and written as a whole

constexpr std::size_t wholeBlocks(std::size_t size) {
    return (size + BLOCK - 1) / BLOCK * BLOCK;
}

/// Room for its first record and for the largest one, which has everything.
constexpr std::size_t journalFor(std::size_t memory) {
    return BLOCK + memory + BLOCK;
}

std::uint64_t newRound() {
    std::uint64_t round = 0;
    while (round == 0)
        if (getrandom(&round, sizeof round, 0) != sizeof round)
            round = 0;
    return round;
}

} // namespace

std::uint64_t checksumOf(std::span<const std::byte> bytes) {
    std::uint64_t sum = 0xCBF29CE484222325;
    for (; bytes.size() >= sizeof sum; bytes = bytes.subspan(sizeof sum)) {
        std::uint64_t word;
        std::memcpy(&word, bytes.data(), sizeof word);
        sum = (sum ^ word) * 0x100000001B3;
        sum ^= sum >> 32;
    }
    for (const std::byte byte : bytes)
        sum = (sum ^ static_cast<std::uint64_t>(byte)) * 0x100000001B3;
    return sum;
}

int readAt(int file, std::span<std::byte> bytes, off_t place) {
    while (!bytes.empty()) {
        const ssize_t read = pread(file, bytes.data(), bytes.size(), place);
        if (read < 0 && errno == EINTR)
            continue;
        if (read <= 0)
            return read < 0 ? errno : EIO;
        bytes = bytes.subspan(static_cast<std::size_t>(read));
        place += read;
    }
    return 0;
}
int writeAt(int file, std::span<const std::byte> bytes, off_t place) {
    while (!bytes.empty()) {
        const ssize_t written = pwrite(file, bytes.data(), bytes.size(), place);
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            return written < 0 ? errno : EIO;
        bytes = bytes.subspan(static_cast<std::size_t>(written));
        place += written;
    }
    return 0;
}

std::size_t DiskImage::room(std::size_t memory) {
    return memory + journalFor(memory);
}

int DiskImage::open(const char* path, off_t place, std::size_t memory) {
    close();
    // What is written waits for its own way to the disk, and for nothing else in the file.
    _file = ::open(path, O_RDWR | O_DSYNC | O_CLOEXEC);
    if (_file < 0)
        return errno;
    _base = place;
    _journal = place + static_cast<off_t>(memory);
    _journalSize = journalFor(memory);
    _end = 0;
    _number = 0;
    _nextRound = 0;
    _state.resize(memory);
    _changed.assign(memory / BLOCK, false);
    _unsure.clear();
    _record.clear();
    _record.reserve(_journalSize);
    const int error = readAt(_file, _state, _base);
    return error ? error : readJournal();
}

void DiskImage::close() {
    if (_file >= 0)
        ::close(_file);
    _file = -1;
}

int DiskImage::readJournal() {
    Record record;
    std::vector<std::byte> whole;
    while (_end + sizeof record <= _journalSize) {
        const auto place = _journal + static_cast<off_t>(_end);
        if (const int error = readAt(_file, std::as_writable_bytes(std::span(&record, 1)), place))
            return error;
        if (record.number != _number || (_number > 0 && record.round != _round) ||
            record.size < sizeof record || record.size > _journalSize - _end)
            break;
        whole.resize(record.size);
        if (const int error = readAt(_file, whole, place))
            return error;
        if (record.checksum != checksumOf(std::span(whole).subspan(offsetof(Record, number))))
            break;
        apply(std::span(whole).subspan(sizeof record));
        whole.resize(wholeBlocks(record.size));
        _unsure.insert(_unsure.end(), whole.begin(), whole.end());
        _round = record.round;
        _end += whole.size();
        ++_number;
    }
    return 0;
}

/// Applies the changes of a record to the state; one that lies elsewhere ends them.
void DiskImage::apply(std::span<const std::byte> changes) {
    Change change;
    while (changes.size() >= sizeof change) {
        std::memcpy(&change, changes.data(), sizeof change);
        changes = changes.subspan(sizeof change);
        if (change.size > changes.size() || change.place > _state.size() ||
            change.size > _state.size() - change.place)
            return;
        std::ranges::copy(changes.first(change.size), _state.begin() + change.place);
        for (std::size_t at = change.place; at < change.place + change.size; at += LINE)
            _changed[at / BLOCK] = true;
        changes = changes.subspan(change.size);
    }
}

void DiskImage::compare(std::span<const std::byte> memory) {
    const auto differs = [&](std::size_t place, std::size_t size) {
        return std::memcmp(&memory[place], &_state[place], size) != 0;
    };
    const auto append = [&](const void* bytes, std::size_t size) {
        const auto* const first = static_cast<const std::byte*>(bytes);
        _record.insert(_record.end(), first, first + size);
    };
    _record.assign(sizeof(Record), std::byte{0});
    Change* last = nullptr; // which may go on; the record has room for all, so it stays in place
    for (std::size_t block = 0; block < memory.size(); block += BLOCK) {
        if (!differs(block, BLOCK))
            continue;
        for (std::size_t line = block; line < block + BLOCK; line += LINE) {
            if (!differs(line, LINE))
                continue;
            if (!last || last->place + last->size != line) {
                const Change change{static_cast<std::uint32_t>(line), 0};
                append(&change, sizeof change);
                last = reinterpret_cast<Change*>(&*_record.end() - sizeof change);
            }
            append(&memory[line], LINE);
            last->size += LINE;
        }
    }
    if (!last)
        _record.clear();
}

int DiskImage::write(Contents& contents) {
    if (const int error = writeJournalAgain(contents))
        return error;
    const std::size_t size = wholeBlocks(_record.size());
    const bool hasNoRoom = size > 0 && (_number == 0 || size > _journalSize - _end);
    if (hasNoRoom || _nextRound != 0)
        if (const int error = settle(contents))
            return error;
    if (_record.empty())
        return 0;
    const auto place = _journal + static_cast<off_t>(_end);
    if (const int error = writeRecord(_record, place, _round, _number, contents))
        return error;
    apply(std::span(_record).subspan(sizeof(Record)));
    _record.clear();
    _end += size;
    ++_number;
    return 0;
}

/// Unless the last program's last write went well, its newest records may be in the cache only.
int DiskImage::writeJournalAgain(Contents& contents) {
    if (!_unsure.empty() && contents.written != contents.next) {
        if (const int error = writeAt(_file, _unsure, _journal))
            return error;
        contents.written = content();
    }
    _unsure = {};
    return 0;
}

/// The record keeps its size.
int DiskImage::writeRecord(std::vector<std::byte>& record, off_t place, std::uint64_t round,
                           std::uint32_t number, Contents& contents) {
    const std::size_t size = record.size();
    Record head{round, 0, number, static_cast<std::uint32_t>(size)};
    std::memcpy(record.data(), &head, sizeof head);
    head.checksum = checksumOf(std::span(record).subspan(offsetof(Record, number)));
    std::memcpy(record.data(), &head, sizeof head);
    record.resize(wholeBlocks(size));
    contents.next = round + number + 1;
    const int error = writeAt(_file, record, place);
    record.resize(size);
    if (!error)
        contents.written = contents.next;
    return error;
}

/// The old journal ends at once, by the first record of the new one: what remained of it beside new
/// records would be no moment's state.
int DiskImage::settle(Contents& contents) {
    if (const int error = writeJournalAgain(contents))
        return error;
    if (_nextRound == 0)
        _nextRound = newRound();
    for (std::size_t block = 0; block < _changed.size(); ++block) {
        const std::size_t first = block;
        while (block < _changed.size() && _changed[block])
            ++block;
        const auto piece = std::span(_state).subspan(first * BLOCK, (block - first) * BLOCK);
        if (const int error = writeAt(_file, piece, _base + static_cast<off_t>(first * BLOCK)))
            return error;
    }
    std::vector<std::byte> beginning(sizeof(Record));
    if (const int error = writeRecord(beginning, _journal, _nextRound, 0, contents))
        return error;
    _changed.assign(_changed.size(), false);
    _round = std::exchange(_nextRound, 0);
    _number = 1;
    _end = BLOCK;
    return 0;
}

int DiskImage::writeWholeFile() {
    if (fsync(_file) == 0)
        return 0;
    const int error = errno;
    _changed.assign(_changed.size(), true);
    if (_nextRound == 0)
        _nextRound = newRound();
    return error;
}

} // namespace bsp
