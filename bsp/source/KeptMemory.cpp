// The state directory holds one file for the battery-backed RAM, "nvram", and one for each small
// battery-backed chip. The files are mapped, so a store is kept from the moment it is made,
// whatever ends the process. The directory itself is locked while the module runs.
//
// "nvram" starts with a head that names the layout of the program that wrote it. It is made
// complete under another name and then renamed: there is always a whole one or none. One that
// cannot be used becomes "nvram.1", "nvram.2" and so on: no file with memory in it is ever
// replaced.

#include <bsp/KeptMemory.h>

#include <bsp/Guard.h>
#include <bsp/KeptLayout.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <string_view>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#define KEPT_SECTIONS(ENTRY)                                                                       \
    ENTRY(nvram_signature)                                                                         \
    ENTRY(boot_info)                                                                               \
    ENTRY(traceback)                                                                               \
    ENTRY(mjf)                                                                                     \
    ENTRY(HeapX)                                                                                   \
    ENTRY(ColdZ)                                                                                   \
    ENTRY(nvol_1131)                                                                               \
    ENTRY(nvolred)                                                                                 \
    ENTRY(NVGStatVars)

// Where the linker script has put them.
#define DECLARE(name) extern std::byte kept_##name[], kept_##name##_end[];
extern "C" {
extern std::byte kept_start[], kept_end[];
KEPT_SECTIONS(DECLARE)
}

namespace {

/// Room for the head in front of the memory image: a page, also where pages are large.
constexpr std::size_t HEAD_ROOM = 65536;

struct Head {
    char magic[8];
    std::uint64_t layout;
    std::uint64_t size;
    bool operator==(const Head&) const = default;
};

/// An open file, closed at the end of the scope.
class File {
public:
    File(const std::string& path, int flags)
        : _descriptor(open(path.c_str(), flags | O_CLOEXEC, 0600)) {}
    ~File() {
        if (_descriptor >= 0)
            close(_descriptor);
    }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    int descriptor() const { return _descriptor; }
    explicit operator bool() const { return _descriptor >= 0; }

private:
    int _descriptor;
};

struct Chip {
    std::string name;
    std::span<std::uint8_t> memory;
};

constexpr char MEMORY_FILE[] = "nvram";
constexpr const char* BOARD_FILES[] = {MEMORY_FILE, "eeprom", "clock"};
constexpr bsp::KeptMemoryResult DONE{.ok = true, .error = nullptr};

std::string directory; ///< empty until one is open
std::string asideName;
std::vector<Chip> chips;

[[gnu::format(printf, 1, 2)]] bsp::KeptMemoryResult refuse(const char* format, ...) {
    static char message[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    return {.ok = false, .error = message};
}

bsp::KeptMemoryResult refuseFile(const std::string& path, const char* what, int error) {
    return refuse("%s cannot be %s: %s", path.c_str(), what, std::strerror(error));
}

std::string memoryPath() {
    return directory + "/" + MEMORY_FILE;
}

std::size_t memorySize() {
    return static_cast<std::size_t>(kept_end - kept_start);
}

Head expectedHead() {
    return {{'Q', 'K', 'R', 'M', ' ', 'N', 'V', '1'}, bsp::keptLayoutFingerprint(), memorySize()};
}

/// Makes a file of zeros behind the head; 0 or the error.
int createMemoryFile(const std::string& path) {
    const Head head = expectedHead();
    File file(path, O_RDWR | O_CREAT | O_TRUNC);
    if (!file)
        return errno;
    // All of the room is taken now: a full disk later would end the module at a plain store.
    if (const int error =
            posix_fallocate(file.descriptor(), 0, static_cast<off_t>(HEAD_ROOM + head.size)))
        return error;
    return write(file.descriptor(), &head, sizeof head) == sizeof head ? 0 : errno;
}

/// Renames the memory file, if there is one; 0 or the error. The directory is ours alone.
int putAside() {
    std::string name;
    struct stat status;
    int number = 0;
    do
        name = MEMORY_FILE + ("." + std::to_string(++number));
    while (lstat((directory + "/" + name).c_str(), &status) == 0);
    if (rename(memoryPath().c_str(), (directory + "/" + name).c_str()) != 0)
        return errno == ENOENT ? 0 : errno;
    asideName = name;
    return 0;
}

bsp::KeptMemoryResult mapMemory() {
    File file(memoryPath(), O_RDWR);
    if (!file || mmap(kept_start, memorySize(), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED,
                      file.descriptor(), HEAD_ROOM) != kept_start)
        return refuseFile(memoryPath(), "mapped", errno);
    return DONE;
}

/// Goes on with zeros. What was there stays in its place until they are ready.
bsp::KeptMemoryResult mapNewMemory() {
    const std::string unfinished = memoryPath() + ".new";
    const int notWritten = createMemoryFile(unfinished);
    if (const int error = notWritten ? notWritten : putAside()) {
        unlink(unfinished.c_str());
        return refuseFile(memoryPath(), notWritten ? "written" : "put aside", error);
    }
    if (rename(unfinished.c_str(), memoryPath().c_str()) != 0)
        return refuseFile(memoryPath(), "written", errno);
    return mapMemory();
}

/// Held until the process ends: the descriptor is never closed.
bool lockDirectory(const std::string& path) {
    static int lock = -1;
    lock = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    return lock >= 0 && flock(lock, LOCK_EX | LOCK_NB) == 0;
}

/// The chip's file, mapped; a chip that cannot be had is a board that does not work.
std::span<std::uint8_t> openChip(const std::string& name, std::size_t size) {
    const std::string path = directory + "/" + name;
    File file(path, O_RDWR | O_CREAT);
    struct stat status;
    int error = !file || fstat(file.descriptor(), &status) != 0 ? errno : 0;
    if (!error && static_cast<std::size_t>(status.st_size) < size)
        error = posix_fallocate(file.descriptor(), 0, static_cast<off_t>(size));
    void* memory = MAP_FAILED;
    if (!error) {
        memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.descriptor(), 0);
        error = errno;
    }
    if (memory == MAP_FAILED)
        bsp::endForMistake("%s", refuseFile(path, "used", error).error);
    return {static_cast<std::uint8_t*>(memory), size};
}

} // namespace

bsp::KeptMemoryResult bsp::openStateDirectory(const char* path) {
    if (!directory.empty())
        return refuse("The module already keeps its memory in %s", directory.c_str());

    std::error_code error;
    if (std::filesystem::create_directories(path, error))
        std::filesystem::permissions(path, std::filesystem::perms::owner_all, error);
    if (error)
        return refuse("%s cannot be made: %s. The setting \"state\" names another directory.", path,
                      error.message().c_str());
    if (!lockDirectory(path)) {
        if (errno == EWOULDBLOCK)
            return refuse(
                "Another module runs on %s. Give this one a directory of its own with the "
                "setting \"state\".",
                path);
        return refuse("%s cannot be used: %s. The setting \"state\" names another directory.", path,
                      std::strerror(errno));
    }
    for (const char* name : BOARD_FILES)
        if (const std::string file = std::string(path) + "/" + name;
            !File(file, O_RDWR) && errno != ENOENT)
            return refuseFile(file, "opened", errno);
    directory = path;
    return DONE;
}

bsp::KeptMemoryResult bsp::attachKeptMemory(const char* path) {
    if (const KeptMemoryResult opened = directory == path ? DONE : openStateDirectory(path);
        !opened.ok)
        return opened;
    const File file(memoryPath(), O_RDONLY);
    if (!file)
        return errno == ENOENT ? mapNewMemory() : refuseFile(memoryPath(), "opened", errno);
    struct stat status;
    Head head{};
    if (fstat(file.descriptor(), &status) != 0 || read(file.descriptor(), &head, sizeof head) < 0)
        return refuseFile(memoryPath(), "read", errno);
    const bool whole = static_cast<std::size_t>(status.st_size) >= HEAD_ROOM + memorySize();
    return whole && head == expectedHead() ? mapMemory() : mapNewMemory();
}

bsp::KeptMemoryResult bsp::putKeptMemoryAside() {
    const bool blank =
        std::all_of(kept_start, kept_end, [](std::byte byte) { return byte == std::byte{0}; });
    return blank || directory.empty() ? DONE : mapNewMemory();
}

const char* bsp::stateDirectory() {
    return directory.empty() ? nullptr : directory.c_str();
}

const char* bsp::memoryPutAside() {
    return asideName.empty() ? nullptr : asideName.c_str();
}

std::span<std::byte> bsp::keptMemory() {
    return {kept_start, kept_end};
}

std::span<std::byte> bsp::keptSection(const char* name) {
    struct Section {
        std::string_view name;
        std::byte* start;
        std::byte* end;
    };
#define LIST(name) Section{"." #name, kept_##name, kept_##name##_end},
    static constexpr std::array SECTIONS{KEPT_SECTIONS(LIST)};
    for (const Section& section : SECTIONS)
        if (section.name == name)
            return {section.start, section.end};
    return {};
}

std::span<std::uint8_t> bsp::keptChip(const char* name, std::size_t size) {
    for (const Chip& chip : chips)
        if (chip.name == name)
            return chip.memory;
    const auto memory = directory.empty()
                            ? std::span(static_cast<std::uint8_t*>(std::calloc(size, 1)), size)
                            : openChip(name, size);
    chips.push_back({name, memory});
    return memory;
}
