#include "SharedRack.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace backplane {
namespace {

constexpr char MAGIC[8] = {'Q', 'K', 'R', 'M', 'R', 'A', 'C', 'K'};
/// Changes with the meaning of SharedRack; its size takes part in the check too.
constexpr std::uint32_t LAYOUT = 4;
/// The byte of the file that stands for a controller's position lies beyond the contents.
constexpr off_t POSITION_LOCKS = sizeof(SharedRack) + 1;

std::string bootIdentity() {
    std::string identity;
    std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), identity);
    return identity.substr(0, sizeof(SharedRack::boot) - 1);
}

void makeLock(pthread_mutex_t& lock) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    pthread_mutex_init(&lock, &attributes);
    pthread_mutexattr_destroy(&attributes);
}

/// Makes the mapped contents usable: new ones become an empty standard rack, and a lock that was
/// made before the host's last start, whose holder can no longer return it, is made anew. Contents
/// are new until they are complete.
bool prepare(SharedRack& shared) {
    const bool isNew = shared.magic[0] == 0;
    if (!isNew && (std::memcmp(shared.magic, MAGIC, sizeof MAGIC) != 0 || shared.layout != LAYOUT))
        return false;
    const std::string boot = bootIdentity();
    if (isNew || (!boot.empty() && shared.boot != boot)) { // without /proc nobody knows
        makeLock(shared.lock);
        shared.remote.scannedAt = {}; // the clock began anew
        std::strcpy(shared.boot, boot.c_str());
    }
    if (isNew) {
        shared.layout = LAYOUT;
        shared.revision = 2;
        shared.boardVersion = 2;
        std::atomic_signal_fence(std::memory_order_seq_cst);
        std::memcpy(shared.magic, MAGIC, sizeof MAGIC);
    }
    return true;
}

/// Takes the file's room: a store to the mapping then fails on btrfs only. 0 or the error. Some
/// file systems want as much again of a file that has it all.
int reserve(int file, const struct stat& info) {
    constexpr blkcnt_t UNIT = 512;
    const bool hasAll = info.st_blocks * UNIT >= static_cast<blkcnt_t>(sizeof(SharedRack));
    return hasAll ? 0 : posix_fallocate(file, 0, sizeof(SharedRack));
}

/// Whether a store would pass now, which could end the program otherwise.
bool takesStores(void* place) {
    return madvise(place, 1, MADV_POPULATE_WRITE) == 0 || errno != EFAULT;
}

/// Whether no other user has the file open: only then the system leases it. Whoever opens it
/// meanwhile waits, and causes a signal, which is one that ends nobody.
bool isAlone(int file) {
    fcntl(file, F_SETSIG, SIGURG);
    const bool alone = fcntl(file, F_SETLEASE, F_WRLCK) == 0;
    fcntl(file, F_SETLEASE, F_UNLCK);
    return alone;
}

struct flock positionLock(unsigned index) {
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    lock.l_start = POSITION_LOCKS + static_cast<off_t>(index);
    lock.l_len = 1;
    return lock;
}

} // namespace

std::unique_ptr<Mapping> Mapping::open(const std::string& path, std::string& error) {
    const auto fail = [&](const std::string& what) {
        error = "rack \"" + path + "\": " + what;
        return nullptr;
    };
    const int file = path.empty() ? memfd_create("rack", MFD_CLOEXEC)
                                  : ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
    if (file < 0)
        return fail(std::strerror(errno));

    // Whoever opens the file first prepares it; the others wait here meanwhile.
    flock(file, LOCK_EX);
    struct stat info;
    void* place = MAP_FAILED;
    const char* wrong = "is not a rack of this version; remove the file to start with a new one";
    if (fstat(file, &info) == 0 && S_ISREG(info.st_mode) &&
        (info.st_size == 0 || info.st_size == sizeof(SharedRack))) {
        if (const int refused = reserve(file, info); refused != 0)
            wrong = std::strerror(refused);
        else
            place = mmap(nullptr, sizeof(SharedRack), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    }
    auto* shared = static_cast<SharedRack*>(place);
    const bool refusesStores = place != MAP_FAILED && !takesStores(place);
    if (refusesStores)
        wrong = "its disk takes no changes; it may be full";
    const bool usable = place != MAP_FAILED && !refusesStores && prepare(*shared);
    if (usable && isAlone(file)) // whoever still seems to have the lock is gone
        makeLock(shared->lock);
    flock(file, LOCK_UN);
    if (!usable) {
        if (place != MAP_FAILED)
            munmap(place, sizeof(SharedRack));
        close(file);
        return fail(wrong);
    }
    // What is mapped may stay open for a moment after the system has told of a process's end. So
    // the locks that tell which controllers run lie on another descriptor, where one can be had.
    const std::string same = "/proc/self/fd/" + std::to_string(file);
    const int locks = ::open(same.c_str(), O_RDWR | O_CLOEXEC);
    if (locks >= 0)
        close(file);
    return std::unique_ptr<Mapping>(new Mapping(locks >= 0 ? locks : file, shared));
}

Mapping::~Mapping() {
    munmap(_shared, sizeof(SharedRack));
    close(_file);
}

bool Mapping::takeController(unsigned index) {
    struct flock lock = positionLock(index);
    if (fcntl(_file, F_OFD_SETLK, &lock) != 0)
        return false;
    _own = index;
    return true;
}

bool Mapping::controllerRuns(unsigned index) const {
    struct flock lock = positionLock(index);
    return index == _own || (fcntl(_file, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK);
}

Access::Access(const Mapping& mapping) : _mapping(mapping) {
    if (pthread_mutex_lock(&_mapping.shared().lock) == EOWNERDEAD)
        pthread_mutex_consistent(&_mapping.shared().lock);
}

Access::~Access() {
    pthread_mutex_unlock(&_mapping.shared().lock);
}

void Access::settle() {
    SharedRack& rack = _mapping.shared();
    for (unsigned index = 0; index < rack.controllers.size(); ++index)
        if (rack.controllers[index].plugged && !_mapping.controllerRuns(index))
            rack.controllers[index] = {};
    noteScans(rack);

    const auto asks = [&](unsigned number) { return rack.controllers[number - 1].failLine != 0; };
    if (rack.busHolder != 0 && !asks(rack.busHolder))
        rack.busHolder = 0;
    for (std::uint8_t number = 1; number <= rack.controllers.size(); ++number)
        if (rack.busHolder == 0 && asks(number))
            rack.busHolder = number;

    // On a shared rack a request keeps the line up but does not raise it.
    const bool asked = asks(1) || asks(2);
    rack.failLineFalls += rack.failLineUp && !asked;
    rack.failLineUp = asked && (rack.failLineUp || rack.kind != Kind::Shared);
}

} // namespace backplane
