// The state directory holds one file for the battery-backed RAM, "nvram", and one for each small
// battery-backed chip. The files are mapped, so a store is kept from the moment it is made,
// whatever ends the process. The directory itself is locked while the module runs.
//
// "nvram" starts with a head that names the layout of the program that wrote it. Then come the
// memory and what the disk has of it for sure (DiskImage.h). The memory itself is good until the
// machine starts again: it may have lost power with only some of the pages on the disk.
//
// The file is made complete under another name and then renamed: there is always a whole one or
// none. One that cannot be used becomes "nvram.1", "nvram.2" and so on: no file with memory in it
// is ever replaced. The file that comes after it keeps its name until the module has started.

#include <bsp/KeptMemory.h>

#include "DiskImage.h"
#include "DiskWriter.h"
#include "FailedStarts.h"
#include <bsp/Clock.h>
#include <bsp/Guard.h>
#include <bsp/KeptLayout.h>
#include <bsp/MemoryAside.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <optional>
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
    ENTRY(ColdZ)                                                                                   \
    ENTRY(nvolred)                                                                                 \
    ENTRY(HeapX)                                                                                   \
    ENTRY(mirrored)                                                                                \
    ENTRY(nvol_1131)                                                                               \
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

struct Layout {
    char magic[8];
    std::uint64_t fingerprint;
    std::uint64_t size;
    bool operator==(const Layout&) const = default;
};

struct Head {
    Layout layout;
    char putAside[24]; ///< the file that was this one's predecessor, until that is forgotten
    char program[40];  ///< that ran on it last
    /// The start of the machine since which the memory has been in use; 0 when that is not known.
    std::uint64_t machineStart;
    bsp::DiskImage::Note written; ///< newest record of what the disk has for sure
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

constexpr std::string_view MAGIC = "QKRM NV2";
constexpr char MEMORY_FILE[] = "nvram";
constexpr const char* CHIP_FILES[] = {"eeprom", "clock"};
constexpr const char* BOARD_FILES[] = {MEMORY_FILE, CHIP_FILES[0], CHIP_FILES[1]};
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
/// Of a memory file that has not taken its place yet.
std::string unfinishedPath() {
    return memoryPath() + ".new";
}
bool exists(const std::string& path) {
    struct stat status;
    return lstat(path.c_str(), &status) == 0;
}

std::size_t memorySize() {
    return static_cast<std::size_t>(kept_end - kept_start);
}

std::size_t fileSize() {
    return HEAD_ROOM + memorySize() + bsp::DiskImage::room(memorySize());
}

Layout expectedLayout() {
    Layout layout{{}, bsp::keptLayoutFingerprint(), memorySize()};
    std::ranges::copy(MAGIC, layout.magic);
    return layout;
}

/// The head of a file with any program's memory.
std::optional<Head> anyHeadOf(const File& file) {
    Head head;
    const bool whole = pread(file.descriptor(), &head, sizeof head, 0) == sizeof head;
    return whole && std::ranges::equal(head.layout.magic, MAGIC) ? std::optional(head)
                                                                 : std::nullopt;
}

/// The head of a file that holds this program's memory as a whole; none for another.
std::optional<Head> headOf(const File& file) {
    struct stat status;
    const bool whole = fstat(file.descriptor(), &status) == 0 &&
                       static_cast<std::size_t>(status.st_size) >= fileSize();
    const std::optional<Head> head = whole ? anyHeadOf(file) : std::nullopt;
    return head && head->layout == expectedLayout() ? head : std::nullopt;
}

/// Changes the head of the memory in use, and answers whether that is done.
bool writeIntoHead(std::size_t place, const void* bytes, std::size_t size) {
    const File file(memoryPath(), O_WRONLY);
    const ssize_t written = pwrite(file.descriptor(), bytes, size, static_cast<off_t>(place));
    bsp::disk::filesHaveChanged();
    return written == static_cast<ssize_t>(size);
}
template <std::size_t Size>
bool writeIntoHead(std::size_t place, const std::string& text) {
    std::array<char, Size> field{};
    text.copy(field.data(), Size - 1);
    return writeIntoHead(place, field.data(), Size);
}

/// Takes all of the file's room, also where it has holes: with a full disk a plain store into one
/// would end the module. 0 or the error.
int reserve(const File& file, std::size_t size) {
    return posix_fallocate(file.descriptor(), 0, static_cast<off_t>(size));
}

/// Makes a file of zeros behind the head; 0 or the error.
int createMemoryFile(const std::string& path, const std::string& predecessor) {
    Head head{expectedLayout(), {}, {}, bsp::hostClock().identity, {}};
    predecessor.copy(head.putAside, sizeof head.putAside - 1);
    File file(path, O_RDWR | O_CREAT | O_TRUNC);
    if (!file)
        return errno;
    if (const int error = reserve(file, fileSize()))
        return error;
    const bool written = write(file.descriptor(), &head, sizeof head) == sizeof head &&
                         fsync(file.descriptor()) == 0; // before it gets its name
    return written ? 0 : errno;
}

/// What the disk has for sure of the memory in use; 0 or an error.
int openImage(bsp::DiskImage& image) {
    return image.open(memoryPath().c_str(), static_cast<off_t>(HEAD_ROOM + memorySize()),
                      memorySize(), offsetof(Head, written));
}

/// Whether neither the machine nor the disk has lost anything since the memory was last in use.
bool isWhole(const Head& head, const bsp::DiskImage& image) {
    const std::uint64_t machineStart = bsp::hostClock().identity;
    return machineStart != 0 && head.machineStart == machineStart && !image.hasLostTheRest();
}

/// Puts what the disk has for sure in the memory's place.
void restoreFromDisk(bsp::DiskImage& image) {
    const std::uint64_t machineStart = bsp::hostClock().identity;
    std::ranges::copy(image.state(), kept_start);
    image.noteState();
    writeIntoHead(offsetof(Head, machineStart), &machineStart, sizeof machineStart);
}

/// Brings to the disk what the last program had no time for. This one may have none either, if its
/// start fails or it is soon ended.
void writeWhatWasLeft() {
    for (const char* const chip : CHIP_FILES)
        fsync(File(directory + "/" + chip, O_RDWR).descriptor());
    const File file(memoryPath(), O_RDWR);
    const std::optional<Head> head = file ? headOf(file) : std::nullopt;
    bsp::DiskImage image;
    if (!head || openImage(image) != 0 || !isWhole(*head, image))
        return;
    void* const memory =
        mmap(nullptr, memorySize(), PROT_READ, MAP_SHARED, file.descriptor(), HEAD_ROOM);
    if (memory == MAP_FAILED)
        return;
    image.compare({static_cast<const std::byte*>(memory), memorySize()});
    image.write(); // the writer tells of an error
    munmap(memory, memorySize());
}

bsp::KeptMemoryResult mapMemory() {
    File file(memoryPath(), O_RDWR);
    const std::optional<Head> head = file ? headOf(file) : std::nullopt;
    if (const int error = head ? reserve(file, fileSize()) : EIO)
        return refuseFile(memoryPath(), "used", error);
    bsp::DiskImage& image = bsp::disk::image();
    if (const int error = openImage(image))
        return refuseFile(memoryPath(), "read", error);
    if (mmap(kept_start, memorySize(), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED,
             file.descriptor(), HEAD_ROOM) != kept_start)
        return refuseFile(memoryPath(), "mapped", errno);
    if (!isWhole(*head, image))
        restoreFromDisk(image);
    asideName = head->putAside;
    return DONE;
}

/// The last step of a change to new memory, which a start that was cut short may have left undone.
bsp::KeptMemoryResult finishNewMemory() {
    if (rename(unfinishedPath().c_str(), memoryPath().c_str()) != 0)
        return refuseFile(memoryPath(), "written", errno);
    return mapMemory();
}

/// Goes on with zeros. What was there stays in its place until they are ready.
bsp::KeptMemoryResult mapNewMemory() {
    const std::string unfinished = unfinishedPath();
    const std::string aside = exists(memoryPath()) ? bsp::nextNameAside() : "";
    int error = createMemoryFile(unfinished, aside);
    const char* const failure = error ? "written" : "put aside";
    if (!error && !aside.empty() &&
        rename(memoryPath().c_str(), (directory + "/" + aside).c_str()) != 0)
        error = errno;
    if (!error)
        return finishNewMemory();
    unlink(unfinished.c_str());
    return refuseFile(memoryPath(), failure, error);
}

/// A full disk has no room for new memory, and a plant that fails at times is better than none.
bsp::KeptMemoryResult goOnWithSuspectedMemory(const char* why) {
    std::printf("%-20s stays in use, though the module fails with it: %s\n", "Memory", why);
    kernel::memoryStaysInUse();
    return mapMemory();
}

/// Whether the memory was put aside by a start that then had no time to put the new one in place.
bool wasPutAsideOnly() {
    const File unfinished(unfinishedPath(), O_RDONLY);
    const std::optional<Head> head = unfinished ? headOf(unfinished) : std::nullopt;
    return head && head->putAside[0] != '\0' && exists(directory + "/" + head->putAside);
}

/// The memory put aside last and the present one change places.
void takeMemoryBack() {
    const std::vector<bsp::MemoryAside> aside = bsp::memoriesAside();
    const auto last = std::ranges::find_if(aside, &bsp::MemoryAside::isReadable);
    if (last != aside.end())
        renameat2(AT_FDCWD, (directory + "/" + last->name).c_str(), AT_FDCWD, memoryPath().c_str(),
                  RENAME_EXCHANGE);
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
    int error = file ? reserve(file, size) : errno;
    void* memory = MAP_FAILED;
    if (!error) {
        memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.descriptor(), 0);
        error = errno;
    }
    if (memory == MAP_FAILED)
        bsp::endForMistake("%s", refuseFile(path, "used", error).error);
    const std::span mapped(static_cast<std::uint8_t*>(memory), size);
    bsp::disk::addChip(mapped);
    return mapped;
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
    writeWhatWasLeft();
    return DONE;
}

bsp::KeptMemoryResult bsp::attachKeptMemory(const char* path) {
    if (const KeptMemoryResult opened = directory == path ? DONE : openStateDirectory(path);
        !opened.ok)
        return opened;
    const kernel::MemoryToUse wanted = kernel::memoryToUse();
    if (wanted == kernel::MemoryToUse::PutAside)
        takeMemoryBack();
    const File file(memoryPath(), O_RDONLY);
    if (!file && errno != ENOENT)
        return refuseFile(memoryPath(), "opened", errno);
    if (!file && wasPutAsideOnly())
        return finishNewMemory();
    errno = 0;
    const bool usable = file && headOf(file);
    if (file && errno != 0)
        return refuseFile(memoryPath(), "read", errno);
    const bool suspected = usable && wanted == kernel::MemoryToUse::New;
    const KeptMemoryResult mapped = usable && !suspected ? mapMemory() : mapNewMemory();
    if (mapped.ok)
        kernel::memoryIsInUse();
    return mapped.ok || !suspected ? mapped : goOnWithSuspectedMemory(mapped.error);
}

bsp::KeptMemoryResult bsp::putKeptMemoryAside() {
    const bool blank =
        std::all_of(kept_start, kept_end, [](std::byte byte) { return byte == std::byte{0}; });
    return blank || directory.empty() ? DONE : mapNewMemory();
}

const char* bsp::disk::fileAt(const void* address) {
    const auto isIn = [&](const void* begin, const void* end) {
        return std::less_equal()(begin, address) && std::less()(address, end);
    };
    if (directory.empty())
        return nullptr;
    if (isIn(kept_start, kept_end))
        return MEMORY_FILE;
    for (const Chip& chip : chips)
        if (isIn(chip.memory.data(), chip.memory.data() + chip.memory.size()))
            return chip.name.c_str();
    return nullptr;
}

const char* bsp::stateDirectory() {
    return directory.empty() ? nullptr : directory.c_str();
}

void bsp::signKeptMemory(const std::string& program) {
    if (!directory.empty())
        writeIntoHead<sizeof Head::program>(offsetof(Head, program), program);
}

std::vector<bsp::MemoryAside> bsp::memoriesAside() {
    constexpr std::string_view BEGINNING = "nvram.";
    std::vector<MemoryAside> found;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(directory, error)) {
        const std::string name = entry.path().filename();
        const bool isAside = name.starts_with(BEGINNING) && entry.path() != unfinishedPath();
        if (!isAside || !entry.is_regular_file(error)) // a terminal would become the module's
            continue;
        const File file(entry.path(), O_RDONLY);
        struct stat status;
        if (fstat(file.descriptor(), &status) != 0)
            continue;
        const std::optional<Head> head = anyHeadOf(file);
        const std::size_t length = head ? strnlen(head->program, sizeof head->program) : 0;
        found.push_back({.name = name,
                         .program = head ? std::string(head->program, length) : "",
                         .used = status.st_mtime,
                         .isReadable = headOf(file).has_value()});
    }
    std::ranges::sort(found, std::greater(), &MemoryAside::used);
    return found;
}

/// The directory is ours alone: nobody else takes it.
std::string bsp::nextNameAside() {
    std::string name;
    int number = 0;
    do
        name = MEMORY_FILE + ("." + std::to_string(++number));
    while (exists(directory + "/" + name));
    return name;
}

const char* bsp::memoryPutAside() {
    return asideName.empty() ? nullptr : asideName.c_str();
}

void bsp::forgetMemoryPutAside() {
    if (!asideName.empty() &&
        writeIntoHead<sizeof Head::putAside>(offsetof(Head, putAside), std::string()))
        asideName.clear();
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
