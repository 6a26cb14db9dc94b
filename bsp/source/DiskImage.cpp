#include "DiskImage.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <fcntl.h>
#include <sys/random.h>
#include <unistd.h>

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

/// The largest record has every second line in a change of its own.
constexpr std::size_t journalFor(std::size_t memory) {
    return wholeBlocks(BLOCK + memory + memory / LINE * sizeof(Change));
}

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

/// 0 or the error.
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

/// Applies the changes of a record; one that lies elsewhere ends them.
void apply(std::span<const std::byte> changes, std::span<std::byte> state) {
    Change change;
    while (changes.size() >= sizeof change) {
        std::memcpy(&change, changes.data(), sizeof change);
        changes = changes.subspan(sizeof change);
        if (change.size > changes.size() || change.place > state.size() ||
            change.size > state.size() - change.place)
            return;
        std::ranges::copy(changes.first(change.size), state.begin() + change.place);
        changes = changes.subspan(change.size);
    }
}

} // namespace

std::size_t DiskImage::room(std::size_t memory) {
    return memory + journalFor(memory);
}

int DiskImage::open(const char* path, off_t place, std::size_t memory, off_t note) {
    close();
    // What is written waits for its own way to the disk, and for nothing else in the file.
    _file = ::open(path, O_RDWR | O_DSYNC | O_CLOEXEC);
    _withoutWaiting = ::open(path, O_RDWR | O_CLOEXEC);
    if (_file < 0 || _withoutWaiting < 0)
        return errno;
    _note = note;
    _base = place;
    _journal = place + static_cast<off_t>(memory);
    _journalSize = journalFor(memory);
    _record.reserve(_journalSize);
    _state.resize(memory);
    int error = readAt(_file, _state, _base);
    if (!error)
        error = readJournal();
    return error ? error : readNote();
}

void DiskImage::close() {
    for (int* const file : {&_file, &_withoutWaiting}) {
        if (*file >= 0)
            ::close(*file);
        *file = -1;
    }
}

int DiskImage::readJournal() {
    beginJournal();
    Record record;
    while (_end + sizeof record <= _journalSize) {
        const auto place = _journal + static_cast<off_t>(_end);
        _record.resize(sizeof record);
        if (const int error = readAt(_file, _record, place))
            return error;
        std::memcpy(&record, _record.data(), sizeof record);
        if (record.number != _number || (_number > 0 && record.round != _round) ||
            record.size < sizeof record || record.size > _journalSize - _end)
            break;
        _record.resize(record.size);
        if (const int error = readAt(_file, _record, place))
            return error;
        const std::span<const std::byte> whole(_record);
        if (record.checksum != checksumOf(whole.subspan(offsetof(Record, number))))
            break;
        bsp::apply(whole.subspan(sizeof record), _state);
        _round = record.round;
        _end += wholeBlocks(record.size);
        ++_number;
    }
    return 0;
}

/// A record is noted before it is written, so the journal is never ahead while nothing is lost.
int DiskImage::readNote() {
    Note note;
    const int error = readAt(_withoutWaiting, std::as_writable_bytes(std::span(&note, 1)), _note);
    const bool isNewest = note.round == _round && note.number + 1 >= _number;
    const bool isNone = note.round == 0; // of a program that made no notes
    _hasLostTheRest = !error && _number > 0 && !isNone && !isNewest;
    return error;
}

int DiskImage::noteState() {
    const Note next{_round, _number};
    return writeAt(_withoutWaiting, std::as_bytes(std::span(&next, 1)), _note);
}

void DiskImage::beginJournal() {
    _end = 0;
    _number = 0;
    while (getrandom(&_round, sizeof _round, 0) != sizeof _round) {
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
    _record.resize(sizeof(Record));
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
}

int DiskImage::write() {
    if (_record.size() <= sizeof(Record))
        return 0;
    const std::size_t size = wholeBlocks(_record.size());
    if (size > _journalSize - _end)
        if (const int error = settle())
            return error;
    Record record{_round, 0, _number, static_cast<std::uint32_t>(_record.size())};
    std::memcpy(_record.data(), &record, sizeof record);
    const std::span<const std::byte> whole(_record);
    record.checksum = checksumOf(whole.subspan(offsetof(Record, number)));
    std::memcpy(_record.data(), &record, sizeof record);
    _record.resize(size);
    if (const int error = noteState())
        return error;
    if (const int error = writeAt(_file, _record, _journal + static_cast<off_t>(_end)))
        return error;
    bsp::apply(std::span(_record).first(record.size).subspan(sizeof record), _state);
    _end += size;
    ++_number;
    return 0;
}

/// Brings the base up to date and begins the journal again. The old one ends at once: what remained
/// of it beside new records would be no moment's state.
int DiskImage::settle() {
    constexpr std::size_t PIECE = 16 * BLOCK;
    std::vector<std::byte> old(PIECE);
    for (std::size_t place = 0; place < _state.size(); place += PIECE) {
        const auto piece =
            std::span(_state).subspan(place).first(std::min(PIECE, _state.size() - place));
        const auto before = std::span(old).first(piece.size());
        const auto there = _base + static_cast<off_t>(place);
        int error = readAt(_file, before, there);
        if (!error && !std::ranges::equal(piece, before))
            error = writeAt(_file, piece, there);
        if (error)
            return error;
    }
    if (const int error = writeAt(_file, std::array<std::byte, BLOCK>{}, _journal))
        return error;
    beginJournal();
    return 0;
}

int DiskImage::writeWholeFile() {
    return fsync(_file) == 0 ? 0 : errno;
}

} // namespace bsp
