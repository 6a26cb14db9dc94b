// The state directory holds one file for the battery-backed RAM, "nvram", and one for each small
// battery-backed chip. What the firmware stores goes into working memory, which the machine keeps
// when the process ends (WorkingMemory.h), and from there to the files (DiskWriter.h). A start goes
// on with the working memory that belongs to the files, or without it from what they hold. The
// directory itself is locked while the module runs.
//
// "nvram" starts with a head that names the layout of the program that wrote it. Then comes the
// image of the memory (DiskImage.h).
//
// The file is made complete under another name and then renamed: there is always a whole one or
// none. One that cannot be used becomes "nvram.1", "nvram.2" and so on: no file with memory in it
// is ever replaced. The file that comes after it keeps its name.

#include <bsp/KeptMemory.h>

#include "DiskImage.h"
#include "DiskWriter.h"
#include "FailedStarts.h"
#include "WorkingMemory.h"
#include <bsp/Guard.h>
#include <bsp/KeptLayout.h>
#include <bsp/MemoryAside.h>
#include <bsp/Processor.h>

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
#include <linux/fs.h>
#include <linux/magic.h>
#include <optional>
#include <string>
#include <string_view>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>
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

/// In front of the image.
constexpr std::size_t HEAD_ROOM = 4096;

struct Layout {
    char magic[8];
    std::uint64_t fingerprint;
    std::uint64_t size;
    bool operator==(const Layout&) const = default;
};

struct Head {
    Layout layout;
    char putAside[24];    ///< the file that was this one's predecessor
    char program[40];     ///< that ran on it last
    std::uint8_t isInUse; ///< the module has started on it: nobody has to know of the predecessor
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

constexpr std::string_view MAGIC = "QKRM NV3";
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

std::size_t fileSize(std::size_t memory) {
    return HEAD_ROOM + bsp::DiskImage::room(memory);
}
/// Whether there is a file with so much memory.
bool isSound(std::size_t memory, const struct stat& file) {
    const auto size = static_cast<std::size_t>(file.st_size);
    return memory % HEAD_ROOM == 0 && memory <= size && fileSize(memory) <= size;
}

Layout expectedLayout() {
    Layout layout{{}, bsp::keptLayoutFingerprint(), memorySize()};
    std::ranges::copy(MAGIC, layout.magic);
    return layout;
}

/// The head of a file that holds any program's memory as a whole; none for another file.
std::optional<Head> anyHeadOf(const File& file) {
    Head head;
    struct stat status;
    const bool whole = pread(file.descriptor(), &head, sizeof head, 0) == sizeof head &&
                       std::ranges::equal(head.layout.magic, MAGIC) &&
                       fstat(file.descriptor(), &status) == 0 && isSound(head.layout.size, status);
    return whole ? std::optional(head) : std::nullopt;
}

/// The head of a file with this program's memory.
std::optional<Head> headOf(const File& file) {
    const std::optional<Head> head = anyHeadOf(file);
    return head && head->layout == expectedLayout() ? head : std::nullopt;
}

/// Changes the head of the memory in use, and answers whether that is done.
bool writeIntoHead(std::size_t place, const void* bytes, std::size_t size) {
    const processor::Away away(processor::Away::On::File);
    const File file(memoryPath(), O_WRONLY | O_DSYNC);
    const ssize_t written = pwrite(file.descriptor(), bytes, size, static_cast<off_t>(place));
    return written == static_cast<ssize_t>(size);
}

/// Takes all of the file's room, so that a disk that becomes full does not matter to it. 0 or the
/// error. Some file systems want as much again of a file that has it all.
int reserve(int file, std::size_t size) {
    constexpr std::size_t UNIT = 512;
    struct stat status;
    if (fstat(file, &status) == 0 && static_cast<std::size_t>(status.st_size) >= size &&
        static_cast<std::size_t>(status.st_blocks) * UNIT >= size)
        return 0;
    int error = posix_fallocate(file, 0, static_cast<off_t>(size));
    // Where nothing was ever written, some file systems lose what is written after a failure.
    std::vector<std::byte> piece;
    for (std::size_t place = 0; !error && place < size; place += piece.size()) {
        piece.resize(std::min(HEAD_ROOM, size - place));
        error = bsp::readAt(file, piece, static_cast<off_t>(place));
        if (!error)
            error = bsp::writeAt(file, piece, static_cast<off_t>(place));
    }
    return error;
}

int openImage(bsp::DiskImage& image, const std::string& path, std::size_t size) {
    return image.open(path.c_str(), HEAD_ROOM, size);
}

/// Makes a file of zeros behind the head; 0 or the error.
int createMemoryFile(const std::string& path, const std::string& predecessor) {
    Head head{expectedLayout(), {}, {}, false};
    predecessor.copy(head.putAside, sizeof head.putAside - 1);
    File file(path, O_RDWR | O_CREAT | O_TRUNC);
    if (!file)
        return errno;
    int error = reserve(file.descriptor(), fileSize(memorySize()));
    if (!error)
        error = bsp::writeAt(file.descriptor(), std::as_bytes(std::span(&head, 1)), 0);
    bsp::DiskImage image;
    bsp::Contents contents{};
    if (!error)
        error = openImage(image, path, memorySize());
    if (!error)
        error = image.settle(contents);
    return error ? error : image.writeWholeFile(); // before it gets its name
}

void writeWhatIsLeftOf(const char* chip) {
    const File file(directory + "/" + chip, O_RDWR | O_DSYNC);
    struct stat status;
    if (!file || fstat(file.descriptor(), &status) != 0)
        return;
    std::vector<std::byte> held(static_cast<std::size_t>(status.st_size));
    if (bsp::readAt(file.descriptor(), held, 0) != 0)
        return;
    const bsp::WorkingMemory left =
        bsp::findWorkingMemory(file.descriptor(), bsp::checksumOf(held), held.size());
    if (left.bytes.empty())
        return;
    if (bsp::disk::writeChip(file.descriptor(), left.bytes, *left.contents) == 0)
        bsp::removeWorkingMemory(file.descriptor());
    bsp::unmapWorkingMemory(left);
}

void forgetWhatIsLeftOf(const char* chip) {
    if (const File file(directory + "/" + chip, O_RDONLY); file)
        bsp::removeWorkingMemory(file.descriptor());
}

/// Brings to the disk what the last program had no time for. This one may have none either, if its
/// start fails or it is soon ended, or may put the memory aside. What the disk refuses stays where
/// it is, and this program goes on with it.
///
/// A copy may have got the place of a deleted one on the disk, and its chips look like that one's.
/// Only the RAM tells: what has not gone on from this RAM is not this module's. So it comes last.
void writeWhatIsLeft() {
    const File file(memoryPath(), O_RDWR);
    const std::optional<Head> head = file ? anyHeadOf(file) : std::nullopt;
    const std::size_t size = head ? head->layout.size : 0;
    bsp::DiskImage image;
    const bool hasRam = head && openImage(image, memoryPath(), size) == 0;
    bsp::WorkingMemory left{};
    if (hasRam)
        left = bsp::findWorkingMemory(file.descriptor(), image.content(), size);
    const bool isAnothers = hasRam && left.bytes.empty();
    std::ranges::for_each(CHIP_FILES, isAnothers ? forgetWhatIsLeftOf : writeWhatIsLeftOf);
    if (left.bytes.empty())
        return;
    image.compare(left.bytes);
    if (image.write(*left.contents) == 0)
        bsp::removeWorkingMemory(file.descriptor());
    bsp::unmapWorkingMemory(left);
}

bsp::KeptMemoryResult mapMemory() {
    const File file(memoryPath(), O_RDWR);
    const std::optional<Head> head = file ? headOf(file) : std::nullopt;
    if (!head)
        return refuseFile(memoryPath(), "used", EIO);
    reserve(file.descriptor(), fileSize(memorySize())); // a copy may have holes
    auto& [image, memory] = bsp::disk::ram();
    if (const int error = openImage(image, memoryPath(), memorySize()))
        return refuseFile(memoryPath(), "read", error);
    const std::uint64_t content = image.content();
    memory = bsp::findWorkingMemory(file.descriptor(), content, memorySize(), kept_start);
    if (memory.bytes.empty())
        memory = bsp::makeWorkingMemory(file.descriptor(), content, image.state(), kept_start);
    if (memory.bytes.empty())
        return refuse("There is no memory for the module: %s", std::strerror(errno));
    image.settle(*memory.contents); // a copy of the file begins with the same content
    asideName = head->isInUse ? "" : head->putAside;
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
    if (auto& [image, memory] = bsp::disk::ram(); !memory.bytes.empty()) {
        image.compare(memory.bytes);
        if (image.write(*memory.contents) == 0)
            bsp::removeWorkingMemory(image.file());
    }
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

/// The present memory and the one that it replaced change places.
void takeMemoryBack() {
    const std::optional<Head> present = headOf(File(memoryPath(), O_RDONLY));
    const std::string name = present ? present->putAside : "";
    const std::string path = directory + "/" + name;
    if (!name.empty() && headOf(File(path, O_RDONLY)) &&
        renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, memoryPath().c_str(), RENAME_EXCHANGE) == 0)
        std::printf("%-20s taken back, as the module fails without it, too. The one since then is "
                    "now %s\n",
                    "Memory", name.c_str());
}

/// Held until the process ends: the descriptor is never closed.
bool lockDirectory(const std::string& path) {
    static int lock = -1;
    lock = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    return lock >= 0 && flock(lock, LOCK_EX | LOCK_NB) == 0;
}

/// On btrfs, whose full disk has no room even for what a file already has, unless the file was made
/// in such a directory.
void writeInPlace(const std::string& path) {
    const File opened(path, O_RDONLY | O_DIRECTORY);
    struct statfs status;
    int flags = 0;
    if (fstatfs(opened.descriptor(), &status) != 0 || status.f_type != BTRFS_SUPER_MAGIC ||
        ioctl(opened.descriptor(), FS_IOC_GETFLAGS, &flags) != 0 || (flags & FS_NOCOW_FL))
        return;
    flags |= FS_NOCOW_FL;
    ioctl(opened.descriptor(), FS_IOC_SETFLAGS, &flags);
}

/// The open file, which has all its room. One that cannot be had is a board that does not work.
int openBoardFile(const std::string& path, std::size_t size, int flags) {
    const int file = open(path.c_str(), flags | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0)
        bsp::endForMistake("%s", refuseFile(path, "used", errno).error);
    if (const int error = reserve(file, size))
        bsp::endForMistake("%s", refuseFile(path, "used", error).error);
    return file;
}

std::span<std::byte> openChip(const std::string& path, std::size_t size) {
    const bool isNew = !exists(path);
    const int file = openBoardFile(path, size, O_RDWR | O_DSYNC);
    std::vector<std::byte> held(size);
    if (const int error = bsp::readAt(file, held, 0))
        bsp::endForMistake("%s", refuseFile(path, "read", error).error);
    const std::uint64_t content = bsp::checksumOf(held);
    bsp::WorkingMemory memory;
    if (!isNew)
        memory = bsp::findWorkingMemory(file, content, size);
    if (memory.bytes.empty())
        memory = bsp::makeWorkingMemory(file, content, held);
    if (memory.bytes.empty())
        bsp::endForMistake("%s", refuseFile(path, "used", errno).error);
    bsp::disk::addChip(memory, file);
    return memory.bytes;
}

/// Mapped once and for all: the module reads it also when the disk is gone.
std::span<std::byte> openSwitches(const std::string& path, std::size_t size) {
    const int file = openBoardFile(path, size, O_RDWR);
    void* const memory = mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED)
        bsp::endForMistake("%s", refuseFile(path, "used", errno).error);
    mlock(memory, size);
    close(file);
    return {static_cast<std::byte*>(memory), size};
}

/// Answers the same memory each time.
std::span<std::uint8_t> boardFile(const char* name, std::size_t size,
                                  std::span<std::byte> (*open)(const std::string&, std::size_t)) {
    for (const Chip& chip : chips)
        if (chip.name == name)
            return chip.memory;
    auto* const memory =
        directory.empty()
            ? static_cast<std::uint8_t*>(std::calloc(size, 1))
            : reinterpret_cast<std::uint8_t*>(open(directory + "/" + name, size).data());
    return chips.emplace_back(name, std::span(memory, size)).memory;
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
    writeInPlace(directory);
    writeWhatIsLeft();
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

const char* bsp::stateDirectory() {
    return directory.empty() ? nullptr : directory.c_str();
}

void bsp::signKeptMemory(const std::string& program) {
    const std::optional<Head> head = headOf(File(memoryPath(), O_RDONLY));
    char signature[sizeof Head::program]{};
    program.copy(signature, sizeof signature - 1);
    if (head && !std::ranges::equal(head->program, signature))
        writeIntoHead(offsetof(Head, program), signature, sizeof signature);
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
    const std::uint8_t isInUse = true;
    if (!asideName.empty() && writeIntoHead(offsetof(Head, isInUse), &isInUse, sizeof isInUse))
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
    return boardFile(name, size, openChip);
}

std::span<const std::uint8_t> bsp::boardSwitches(const char* name, std::size_t size) {
    return boardFile(name, size, openSwitches);
}
