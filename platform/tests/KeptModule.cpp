// A module for KeptMemoryTest to kill: it checks what its last life left in the state directory,
// says "ready" with the number of its lives, and changes battery-backed memory until it is killed.
//
//     kept_module DIRECTORY heap|file
//
// With "chips" it changes the EEPROM record and the clock chip once and says what they held before.

#include <KeptProgram.h>
#include <Platform/Eeprom.h>
#include <Platform/NvRam.h>
#include <Platform/Persistency.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Traceback.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <span>
#include <string_view>

namespace {

// One block that the module holds, or a free place if the reference is empty. All words of a block
// contain the index of its entry, which is how checkHeap() recognises them.
struct Entry {
    HeapXRef<std::uint32_t> block;
    std::uint32_t words;
};

// Counted up once per start, after the checks; it also seeds the random numbers, so that lives
// differ in their course.
NV_COLDZ std::uint32_t lives;
NV_COLDZ Entry entries[ENTRIES];
NV_COLDZ std::uint32_t confirmed; ///< number of the last file whose write was confirmed

void checkHeap() {
    require(checkHeapX(), "heap is damaged");
    HeapXAddress kept[std::size(entries)];
    std::ranges::transform(entries, kept, [](const Entry& entry) { return entry.block.address(); });
    // A kill between mallocX() and the store into the entry, or between clearing the entry and
    // freeX(), leaves a block that no entry names. The heap is told here which blocks are still in
    // use.
    keepInHeapX(kept);
    for (std::uint32_t i = 0; i < std::size(entries); ++i)
        if (entries[i].block)
            for (const std::uint32_t word : std::span(entries[i].block.get(), entries[i].words))
                require(word == i, "block has lost its content");
}

[[noreturn]] void useHeap() {
    std::minstd_rand random(lives);
    for (;;) {
        const std::uint32_t i = random() % std::size(entries);
        if (auto block = entries[i].block) {
            // The entry is cleared before the block is freed. The other way round, a kill in
            // between would leave an entry that names a freed block.
            entries[i].block = nullptr;
            bsp::orderStores();
            freeX(block.get());
        } else {
            // From 0 to 1999 words; an empty block is held as well, but has no content to check.
            const std::uint32_t words = random() % 2000;
            auto* made = static_cast<std::uint32_t*>(mallocX(words * 4));
            require(made, "heap is full");
            std::fill_n(made, words, i);
            entries[i].words = words;
            bsp::orderStores();
            // Stored last: once the entry names the block, its content and length must already be
            // there for the next life to check.
            entries[i].block = made;
        }
        bsp::orderStores();
    }
}

// 20480 bytes, which is as much as a persistency file holds.
constexpr std::uint32_t FILE_WORDS = 5120;

void checkFile() {
    // No file is right only as long as no write was ever confirmed.
    if (!InitiateRead())
        return require(confirmed == 0, "file is gone");
    std::uint32_t words[FILE_WORDS];
    require(ReadSegment(words, sizeof words) == sizeof words, "file is short");
    TerminateRead();
    require(std::count(words, std::end(words), words[0]) == FILE_WORDS, "file is half written");
    // The kill may have come after the file was complete but before its number was noted. With 7
    // confirmed, 7 and 8 are both right, while 6 would mean that a confirmed file was lost.
    require(words[0] == confirmed || words[0] == confirmed + 1, "file is old");
    confirmed = words[0];
}

[[noreturn]] void writeFiles() {
    for (;;) {
        std::uint32_t number = confirmed + 1;
        InitiateWrite();
        for (std::uint32_t i = 0; i < FILE_WORDS; ++i)
            WriteSegment(&number, sizeof number);
        require(TerminateWrite(), "file was not written");
        bsp::orderStores();
        // Noted only after TerminateWrite() has succeeded, with the stores kept in this order, so
        // that the number never runs ahead of the file.
        confirmed = number;
        bsp::orderStores();
    }
}

void changeChips() {
    // Each old value is read before the new one is written, as the line printed at the end tells
    // what the last run left.
    const std::uint32_t serialNumber = HrdwGetSerialNumber();
    HrdwSetSerialNumber(serialNumber + 1);
    std::uint8_t cell;
    Ds1501ExtRamReadBuffer(&cell, 7, 1);
    std::uint8_t next = cell + 1;
    Ds1501ExtRamWriteBuffer(7, &next, 1);
    RtcTime time;
    GetRtcTmTimeGmt(&time);
    // Months count from 0, so this is 15 July 1999, a year by which the next run knows that the
    // clock was kept.
    SetRtcTmTimeGmt({0, 0, 0, 15, 6, 1999 - 1900, 0, 0, 0});
    std::printf("serial number %u, RAM %u, %s\n", serialNumber, cell,
                time.year == 1999 - 1900 ? "1999" : "today");
}

} // namespace

int main(int, char** arguments) {
    processor::Visitor visitor("Module", 16);
    attachDirectory(arguments[1]);
    // The signature is written after the erasing: a kill in between leaves the memory unsigned,
    // and the next start erases it again.
    if (HrdwVerifyNVRamSignature() != NvRamState::Valid) {
        HrdwEraseNVRam();
        HrdwWriteNVRamSignature();
    }
    TracebackPowerOn();
    const std::string_view task = arguments[2];
    if (task == "chips") {
        changeChips();
        return EXIT_SUCCESS;
    }
    const bool heap = task == "heap";
    heap ? checkHeap() : checkFile();
    // Said only after the checks have passed. The two numbers, one counted here and one by the
    // traceback, should agree.
    sayReady(++lives, GetTraceBackHeader().restarts.get());
    heap ? useHeap() : writeFiles();
}
