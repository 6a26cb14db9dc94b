/*
 * Maps the running program's own file into memory for reading and turns addresses in it into
 * positions relative to its start.
 */
#include <bsp/ProgramFile.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

extern "C" const char __executable_start[]; // the linker's

namespace bsp {

ProgramFile::ProgramFile() {
    const int file = open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
    struct stat status;
    if (file >= 0 && fstat(file, &status) == 0) {
        const auto size = static_cast<std::size_t>(status.st_size);
        const void* image = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
        if (image != MAP_FAILED) {
            // The mapping outlasts the file descriptor. If a step fails, _bytes stays empty and
            // the destructor unmaps nothing.
            _bytes = {static_cast<const char*>(image), size};
            _written = status.st_mtime;
        }
    }
    if (file >= 0)
        close(file);
}

ProgramFile::~ProgramFile() {
    if (!_bytes.empty())
        munmap(const_cast<char*>(_bytes.data()), _bytes.size());
}

std::uint32_t programPosition(const void* address) {
    // Independent of where the program was loaded: with the start at 0x5000 and the address at
    // 0x6234 it is 0x1234.
    return static_cast<std::uint32_t>(static_cast<const char*>(address) - __executable_start);
}

} // namespace bsp
