// What the disk holds of battery-backed memory: always the whole state of one moment, also when the
// machine loses power while it is written.
//
// It lies in a part of a file. First comes a base, the memory as it once was, and then a journal of
// what has changed since: a record for each state, with a checksum. Once the journal is full the
// base is brought up to date and the journal begins again. A base that was cut short is mended by
// the old journal, which has every byte in which the two differ.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <sys/types.h>
#include <vector>

namespace bsp {

class DiskImage {
public:
    DiskImage() = default;
    ~DiskImage() { close(); }
    DiskImage(const DiskImage&) = delete;
    DiskImage& operator=(const DiskImage&) = delete;

    /// What it takes of the file for so much memory, which is whole pages.
    static std::size_t room(std::size_t memory);

    /// Names the newest record. It lies elsewhere in the file and does not wait for the disk.
    struct Note {
        std::uint64_t round, number;
    };

    /// Reads the state from the file, which stays open for writing, or answers an error. Room full
    /// of zeros is memory full of zeros.
    int open(const char* path, off_t place, std::size_t memory, off_t note);

    /// The one on the disk.
    std::span<const std::byte> state() const { return _state; }
    /// Whether the file lacks what did not wait for the disk, as after the disk went away and came
    /// back. Memory mapped from it is then no moment's state.
    bool hasLostTheRest() const { return _hasLostTheRest; }
    /// Says that such memory is as the state again.
    int noteState();

    /// Notes in what the memory differs from the state.
    void compare(std::span<const std::byte> memory);
    /// Makes the state that of the last comparison. Waits for the disk, and answers 0 or an error:
    /// then the state stays as it was.
    int write();
    /// Waits until all of the file is on the disk, whoever wrote it.
    int writeWholeFile();

private:
    struct Record;

    void close();
    int readJournal();
    int readNote();
    int settle();
    void beginJournal();

    int _file = -1;
    int _withoutWaiting = -1; ///< the same file
    off_t _note = 0;
    bool _hasLostTheRest = false;
    off_t _base = 0;
    off_t _journal = 0;
    std::size_t _journalSize = 0;
    std::size_t _end = 0; ///< of the journal's records
    std::uint64_t _round = 0;
    std::uint32_t _number = 0; ///< of the next record in this round
    std::vector<std::byte> _state;
    std::vector<std::byte> _record;
};

} // namespace bsp
