// The program that runs: its file, and where in it something lies.
#pragma once

#include <cstdint>
#include <ctime>
#include <span>

namespace bsp {

/// The program's own file, mapped for reading. Empty when the host does not give it.
class ProgramFile {
public:
    ProgramFile();
    ~ProgramFile();
    ProgramFile(const ProgramFile&) = delete;
    ProgramFile& operator=(const ProgramFile&) = delete;

    std::span<const char> bytes() const { return _bytes; }
    std::time_t written() const { return _written; }

private:
    std::span<const char> _bytes;
    std::time_t _written = 0;
};

/// An address of the running program relative to where it was loaded, as `addr2line` takes it.
std::uint32_t programPosition(const void* address);

} // namespace bsp
