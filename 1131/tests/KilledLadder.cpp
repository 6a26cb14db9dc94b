// A module for KilledLadderTest to kill: it starts as the module does, checks that the engine holds
// one download and nothing of another, and then commits one download after the other until it is
// killed.
//
//     killed_ladder DIRECTORY downloads

#include <1131/LadderHW.h>
#include <KeptProgram.h>
#include <Platform/NvRam.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <algorithm>
#include <numeric>
#include <string>

namespace {

// Counts the lives whose check passed, for the report to the test.
NV_COLDZ std::uint32_t lives;
NV_COLDZ std::uint32_t confirmed; ///< number of the last download whose commit was answered

void start() {
    const bool cold = HrdwVerifyNVRamSignature() != NvRamState::Valid;
    if (cold)
        HrdwEraseNVRam();
    TracebackPowerOn();
    IMBInit();
    cold ? redundancy().RedundancyFirstStartUp() : redundancy().RedundancyNotFirstStartUp();
    IOSInitPointerMioAreas(cold ? StartKind::Cold : StartKind::Warm);
    pLadder = new CLadderHW;
    pLadder->InitLadder(cold ? StartKind::Cold : StartKind::Warm);
    // Written last, so that a kill during the first start leads to another cold one. Stamp and
    // confirmed number are then both 0, which check() accepts.
    if (cold)
        HrdwWriteNVRamSignature();
}

/// The program number n reads bool n again and again.
std::array<le16, 20001> programOf(std::uint32_t number) {
    constexpr std::uint16_t LDM = 35;
    std::array<le16, 20001> words;
    // Fills 10000 pairs of instruction and operand, words 0 to 19999, and leaves word 20000 for
    // the end.
    for (std::size_t i = 0; i + 1 < words.size(); i += 2) {
        words[i] = LDM;
        // Keeps the operand below 8192: program 8193 reads bool 1.
        words[i + 1] = static_cast<std::uint16_t>(number % 8192);
    }
    words.back() = ladder::OPCODE_END;
    return words;
}

// Puts the number into identity, program and every value, so that a mixture of two downloads can
// be recognized. Nothing of it may become active before commit().
void stage(std::uint32_t number) {
    static std::array<le16, ladder::NUM_VALUES> indexes;
    static std::array<le32, ladder::NUM_VALUES> values;
    // Value i goes to index i, so the whole range is overwritten.
    std::iota(indexes.begin(), indexes.end(), std::uint16_t{0});
    values.fill(number);
    const std::string identity = std::to_string(number);
    pLadder->DownloadConf(
        {}, {reinterpret_cast<const std::uint8_t*>(identity.data()), identity.size()}, {}, {});
    pLadder->DownloadProg({}, ladder::LAST_BLOCK, programOf(number));
    pLadder->DownloadParam({}, ladder::LAST_BLOCK, indexes, values);
}

void check() {
    const std::uint32_t number = nvol1131.sVar1131.ulHostStamp;
    // A kill may fall between the commit and the note of it. With 7 confirmed, a stamp of 7 or 8
    // is right, and 6 would be a loss.
    require(number == confirmed || number == confirmed + 1, "a confirmed download is lost");
    // Nothing has been committed yet, so there is no content to compare.
    if (number == 0)
        return;
    require(std::atoi(nvol1131.sVar1131.aucIdentity) == static_cast<int>(number),
            "another identity");
    require(std::ranges::all_of(nvol1131.LS, [&](std::uint32_t value) { return value == number; }),
            "another download's data");
    const auto program = programOf(number);
    // These 100 words name the number's bool 50 times.
    require(std::ranges::equal(CLadder::activeProgram().first(100), std::span(program).first(100)),
            "another program");
    require(getFlagLadderNewDownload(), "the I/O server misses the new modules");
    // Catches up when the kill came before commit() could note the number; main() counts on from
    // here.
    confirmed = number;
}

void commit(std::uint32_t number) {
    require(pLadder->commitDownload({}, number) == LADDER_DONE, "a download is refused");
    // The note must not reach memory before the commit does, or a kill between them would look
    // like a lost download.
    bsp::orderStores();
    confirmed = number;
    // The note must also be there before the next download is staged and committed, or the stamp
    // could run ahead by two.
    bsp::orderStores();
    pLadder->CheckNewDownload();
}

} // namespace

int main(int, char** arguments) {
    processor::Visitor visitor("Module", 2);
    attachDirectory(arguments[1]);
    start();
    check();
    std::uint32_t number = confirmed + 1;
    // Staged before the module reports ready, so the first kill can already meet a commit.
    stage(number);
    ++lives;
    sayReady(lives, GetTraceBackHeader().restarts.get());
    for (;;) {
        commit(number);
        // The next download is staged while the last one is active; a kill here must leave the
        // active one whole.
        stage(++number);
    }
}
