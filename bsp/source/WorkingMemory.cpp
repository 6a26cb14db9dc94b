/*
 * Keeps a copy of a file's bytes in shared memory that can outlast the program, and maps it. The
 * object's name comes from the file's owner, device and inode, so finding, making and removing
 * agree on it. The head lies at offset 0 and says which content the bytes from HEAD_ROOM on belong
 * to. makeWorkingMemory() writes it last, and findWorkingMemory() accepts only an object whose
 * head fits.
 */
#include "WorkingMemory.h"

#include <bsp/KeptMemory.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// In front of the bytes: a page, also where pages are large.
constexpr std::size_t HEAD_ROOM = 65536;

/// Another user's is in nobody's way: a file may change its owner.
std::string nameOf(const struct stat& file) {
    char name[80];
    std::snprintf(
        name, sizeof name, "/dev/shm/qkrm-%ju-%jx-%jx", static_cast<std::uintmax_t>(file.st_uid),
        static_cast<std::uintmax_t>(file.st_dev), static_cast<std::uintmax_t>(file.st_ino));
    return name;
}

/// Takes the descriptor, which may be none.
bsp::WorkingMemory map(int memory, std::size_t size, void* place) {
    if (memory < 0)
        return {};
    constexpr int ACCESS = PROT_READ | PROT_WRITE;
    // MAP_FIXED replaces whatever is mapped at the place, so the caller must have that range to
    // give away.
    const int fixed = place ? MAP_FIXED : 0;
    // Head and bytes are mapped separately, so that the bytes can begin exactly at the place asked
    // for.
    void* const head = mmap(nullptr, sizeof(bsp::Contents), ACCESS, MAP_SHARED, memory, 0);
    void* const bytes = head == MAP_FAILED
                            ? MAP_FAILED
                            : mmap(place, size, ACCESS, MAP_SHARED | fixed, memory, HEAD_ROOM);
    // The mappings outlive the descriptor, but close() may change the errno that tells the caller
    // why mmap failed.
    const int error = errno;
    close(memory);
    errno = error;
    if (bytes == MAP_FAILED)
        return {};
    return {{static_cast<std::byte*>(bytes), size}, static_cast<bsp::Contents*>(head)};
}

/// 0 or the error. Without its room, a store could end the module.
int reserve(int memory, std::size_t size) {
    // posix_fallocate returns its error instead of setting errno. It also lets the file grow to
    // HEAD_ROOM + size, the length that openOwn() expects.
    const int error = posix_fallocate(memory, 0, sizeof(bsp::Contents));
    return error ? error : posix_fallocate(memory, HEAD_ROOM, static_cast<off_t>(size));
}

/// Others can make files there, too.
int openOwn(const struct stat& file, std::size_t size) {
    const int memory = open(nameOf(file).c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    struct stat status;
    if (memory < 0 ||
        (fstat(memory, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == file.st_uid &&
         static_cast<std::size_t>(status.st_size) == HEAD_ROOM + size))
        return memory;
    close(memory);
    return -1;
}

/// Under its name or, if that cannot be had, without one.
int create(const struct stat& file, std::size_t size) {
    const std::string name = nameOf(file);
    // A new object replaces the old one, which lives on for those who still have it mapped.
    unlink(name.c_str());
    int memory = open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    int error = memory < 0 ? errno : reserve(memory, size);
    // The object must belong to the file's owner, even when another user runs the program, or
    // openOwn() will not accept it later.
    if (!error && fchown(memory, file.st_uid, getegid()) != 0)
        error = errno;
    if (!error)
        return memory;
    if (memory >= 0) {
        unlink(name.c_str());
        close(memory);
    }
    std::printf(
        "%-20s %s cannot be used: %s. A reset or the program's end may lose what changed in "
        "the last second.\n",
        "Memory", name.c_str(), std::strerror(error));
    // This memory has no name, so no later start can find it.
    memory = memfd_create("qkrm", MFD_CLOEXEC);
    error = memory < 0 ? errno : reserve(memory, size);
    if (!error)
        return memory;
    close(memory);
    errno = error;
    return -1;
}

} // namespace

bsp::WorkingMemory bsp::findWorkingMemory(int file, std::uint64_t content, std::size_t size,
                                          void* place) {
    struct stat status;
    if (fstat(file, &status) != 0)
        return {};
    Contents contents{};
    const int memory = openOwn(status, size);
    // Without a descriptor, map() answers with empty memory. A head that is too short or names
    // other content counts as nothing found.
    if (memory >= 0 && (pread(memory, &contents, sizeof contents, 0) != sizeof contents ||
                        !contents.include(content))) {
        close(memory);
        return {};
    }
    return map(memory, size, place);
}

bsp::WorkingMemory bsp::makeWorkingMemory(int file, std::uint64_t content,
                                          std::span<const std::byte> bytes, void* place) {
    struct stat status;
    if (fstat(file, &status) != 0)
        return {};
    const WorkingMemory memory = map(create(status, bytes.size()), bytes.size(), place);
    if (!memory.bytes.empty()) {
        std::ranges::copy(bytes, memory.bytes.begin());
        // The bytes must be in place before the head vouches for them: a program that ends during
        // the copy leaves a head that is not yet written.
        orderStores();
        *memory.contents = {content, content}; // from now on it can be found
    }
    return memory;
}

// The name stays, so the bytes can be found again.
void bsp::unmapWorkingMemory(const WorkingMemory& memory) {
    munmap(memory.bytes.data(), memory.bytes.size());
    munmap(memory.contents, sizeof(Contents));
}

// Takes away only the name; existing mappings stay usable until they are unmapped.
void bsp::removeWorkingMemory(int file) {
    struct stat status;
    if (fstat(file, &status) == 0)
        unlink(nameOf(status).c_str());
}
