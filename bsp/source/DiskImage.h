// What the disk holds of battery-backed memory: always the whole state of one moment, also when the
// machine loses power while it is written.
//
// It lies in a part of a file. First comes a base, the memory as it once was, and then a journal of
// what has changed since: a record for each state, with a checksum. Once the journal is full the
// base is brought up to date and a new journal begins in the old one's place. A base that was cut
// short is mended by the old journal, which has every byte in which the two differ.
//
// After a failed write the disk may have the old bytes, the new ones or some of each, and the
// system's cache tells nothing of that: to read them back finds the new ones, and to wait for them
// once more finds nothing to do. So what failed is written again as it was, before anything else.
#pragma once

#include "WorkingMemory.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <sys/types.h>
#include <vector>

namespace bsp {

std::uint64_t checksumOf(std::span<const std::byte> bytes);

/// 0 or the error, also if the file ends there.
int readAt(int file, std::span<std::byte> bytes, off_t place);
/// Waits until the disk has the bytes, if the file was opened so.
int writeAt(int file, std::span<const std::byte> bytes, off_t place);

class DiskImage {
public:
    DiskImage() = default;
    ~DiskImage() { close(); }
    DiskImage(const DiskImage&) = delete;
    DiskImage& operator=(const DiskImage&) = delete;

    /// What it takes of the file for so much memory, which is whole pages.
    static std::size_t room(std::size_t memory);

    /// Reads the state from the file, which stays open for writing, or answers an error. Room full
    /// of zeros is memory full of zeros.
    int open(const char* path, off_t place, std::size_t memory);

    int file() const { return _file; }
    /// The one in the file.
    std::span<const std::byte> state() const { return _state; }
    /// It has no other state's number.
    std::uint64_t content() const { return _number > 0 ? _round + _number : 0; }

    /// Whether a write has failed. It is to be repeated before the next comparison.
    bool isUnfinished() const { return !_record.empty(); }
    /// Notes in what the memory differs from the state.
    void compare(std::span<const std::byte> memory);
    /// Makes the state that of the last comparison, and tells what the file holds. Waits for the
    /// disk, and answers 0 or an error: then the state stays as it was.
    int write(Contents& contents);
    /// Makes the base the state, and begins a new journal. As write().
    int settle(Contents& contents);
    /// Waits until all of the file is on the disk, whoever wrote it. After an error the next write
    /// is of everything.
    int writeWholeFile();

private:
    struct Record;

    void close();
    int readJournal();
    int writeJournalAgain(Contents& contents);
    void apply(std::span<const std::byte> changes);
    int writeRecord(std::vector<std::byte>& record, off_t place, std::uint64_t round,
                    std::uint32_t number, Contents& contents);

    int _file = -1;
    off_t _base = 0;
    off_t _journal = 0;
    std::size_t _journalSize = 0;
    std::size_t _end = 0; ///< of the journal's records
    std::uint64_t _round = 0;
    std::uint32_t _number = 0;    ///< of the next record in this round
    std::uint64_t _nextRound = 0; ///< whose beginning is under way, or has failed; or 0
    std::vector<std::byte> _state;
    std::vector<bool> _changed;     ///< for each block, whether the base may lack its state
    std::vector<std::byte> _unsure; ///< the journal as it was read: perhaps from the cache only
    std::vector<std::byte> _record; ///< that is to be written, or none
};

} // namespace bsp
