// A module for KilledLadderTest to kill: it starts as the module does, checks that every link,
// every value and every place in a container is at its datum, and then binds the 1131 block to the
// same data in other orders, between others, until it is killed.
//
//     killed_binding DIRECTORY downloads

#include "Wire.h"
#include <1131/Datum.h>
#include <1131/LadderHW.h>
#include <APShell/Mirrored.h>
#include <APShell/Shell.h>
#include <KeptProgram.h>
#include <Platform/NvRam.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <algorithm>
#include <random>

using namespace blocks;
using namespace ladder;

namespace {

constexpr std::uint16_t DATA = 20; ///< of each kind; those above come and go
// OD index of the block's first bound parameter; indexOf() counts on from it through DI, DO, AI
// and AO.
constexpr std::uint16_t FIRST_INDEX = FIRST_FLEXIBLE_INDEX + FIRST_LADDER_PARAMETER;
// DI and DO are both bools, told apart by their index alone. A group has at most 29 data, so DI
// reaches index 28 and DO stays within 100 to 128.
constexpr Datum FIRST_DATA[] = {
    {DATA_BOOL, 0}, {DATA_BOOL, 100}, {DATA_FD, 0}, {DATA_FS, 0}}; ///< of DI, DO, AI and AO

// Counts the lives whose first check passed; it outlasts the kill and seeds the next life's draw.
NV_COLDZ std::uint32_t lives;

std::minstd_rand draw;

void start() {
    // Read before anything else is started, since every later step depends on whether the kept
    // data can be used.
    const bool cold = HrdwVerifyNVRamSignature() != NvRamState::Valid;
    if (cold)
        HrdwEraseNVRam();
    TracebackPowerOn();
    IMBInit();
    cold ? redundancy().RedundancyFirstStartUp() : redundancy().RedundancyNotFirstStartUp();
    const StartKind kind = cold ? StartKind::Cold : StartKind::Warm;
    IOSInitPointerMioAreas(kind);
    connectToBlocks();
    pLadder = new CLadderHW;
    pLadder->InitLadder(kind);
    require(cold ? FBFirstTime() : FBPowerUp(), "a block did not start");
}

/// Binds the block to all data, and some others, at random places of their kinds.
void bind() {
    std::vector<std::vector<le16>> groups(4);
    for (std::vector<le16>& group : groups) {
        // The limit is drawn anew on each pass, so a group gets 20 to 29 data. The data 0 to 19
        // are in every binding, and check() relies on that.
        for (std::uint16_t i = 0; i < DATA + draw() % 10; ++i)
            group.push_back(FIRST_DATA[&group - groups.data()].index + i);
        // Only the place changes here; the kind and index of a datum stay the same.
        std::ranges::shuffle(group, draw);
    }
    const auto send = [](LadderCommandCode code, const Bytes& data) {
        require(pLadder->GeneralCommand({}, 0, LAST_BLOCK, wire(std::uint8_t{code}) + data) ==
                    LADDER_DONE,
                "a command is refused");
    };
    std::vector<std::uint32_t> counts(groups.size());
    std::ranges::transform(groups, counts.begin(), std::ranges::size);
    // The four group sizes come first, in the order in which the locator lists below follow.
    send(COMMAND_IO_COUNTS,
         wireList<le32>(counts + std::vector<std::uint32_t>{0x8500, 2, 0x77, 0x1234, 5, 6}));
    // The value 0 sends DI followed by DO as digital locators, 2 sends AI followed by AO as analog
    // ones.
    for (const int inputs : {0, 2}) {
        Bytes list;
        for (const int group : {inputs, inputs + 1})
            for (const le16 index : groups[group])
                list = list + wire(index, FIRST_DATA[group].kind);
        // Doubling the list appends zeros, one empty locator for each datum, where the failure
        // flags would stand.
        list.resize(2 * list.size()); // no failure flags
        send(inputs == 0 ? COMMAND_DIGITAL_LOCATORS : COMMAND_ANALOG_LOCATORS, list);
    }
    // Counts and both locator lists take effect together with this commit, so a kill before it
    // must leave the old binding.
    require(pLadder->commitDownload({}, 0) == LADDER_DONE, "a download is refused");
    pLadder->CheckNewDownload();
}

/// The OD index of the parameter that is bound to the datum.
std::uint16_t indexOf(std::size_t group, std::uint16_t datum) {
    // Counts and locators are read from the binding in force, so the result holds only until the
    // next bind().
    const auto counts = nvol1131.sNumIO.counts();
    const LocatorLayout layout(nvol1131.sNumIO);
    // Digital locators start at 0 and analog ones at layout.analog, while the parameters run on
    // without a gap. With 22 DI and 25 DO, the AI at place 3 is parameter 47 + 3 = 50.
    const std::size_t first = group < 2 ? 0 : layout.analog;
    const std::size_t count = group < 2 ? counts[0] + counts[1] : counts[2] + counts[3];
    const std::size_t before = group < 2 ? 0 : counts[0] + counts[1];
    // Inputs and outputs are searched together; kind and index suffice to tell the groups apart.
    for (std::size_t i = 0; i < count; ++i)
        if (const SIOLocator& locator = nvol1131.sIOLocator[first + i];
            locator.kind == FIRST_DATA[group].kind &&
            locator.address == FIRST_DATA[group].index + datum)
            return static_cast<std::uint16_t>(FIRST_INDEX + before + i);
    require(false, "a datum is not bound");
    return 0;
}

// Writes status and value at once, by the index relative to the block.
template <typename Value>
void putValue(std::uint16_t index, Value value) {
    require(writeParameter(LADDER_BLOCK_SLOT, FbsGetRelativeIndex(index), SUB_WHOLE, value) ==
                WRITE_DONE,
            "a value is refused");
}
// Compares the bytes, so a wrong status is found as well as a wrong value.
template <typename Value>
void requireValue(std::uint16_t index, Value expected) {
    Value value{};
    require(readParameter(LADDER_BLOCK_SLOT, FbsGetRelativeIndex(index), SUB_WHOLE, value) &&
                std::ranges::equal(memoryOf(value), memoryOf(expected)),
            "a value is elsewhere");
}

// Datum 5 gives 205 as an AI and 305 as an AO. With 20 data to a group no two values coincide, so
// a value that went to the wrong place shows.
FloatStatus floatOf(std::size_t group, std::uint16_t datum) {
    return {GOOD, static_cast<float>(100 * group + datum)};
}
// The value is the datum's own number, so no two data of one group share it.
DiscreteStatus discreteOf(std::uint16_t datum) {
    return {GOOD, static_cast<std::uint8_t>(datum)};
}

/// Each output feeds an input of another block, each analog input subscribes, and the discrete ones
/// come in a container.
void join() {
    for (std::uint16_t i = 0; i < DATA; ++i) {
        putValue(indexOf(0, i), discreteOf(i));
        putValue(indexOf(1, i), discreteOf(i));
        putValue(indexOf(2, i), floatOf(2, i));
        putValue(indexOf(3, i), floatOf(3, i));
        // Links 0 to 19 lead out of the block to the indexes from 2000 on. Rebinding must change
        // their local end only.
        asLinkObject[i] = {
            .localIndex = indexOf(1, i), .remoteIndex = 2000u + i, .service = LinkService::Local};
        // Links 20 to 39 have both ends in the block, so rebinding must move both.
        asLinkObject[DATA + i] = {.localIndex = indexOf(3, i),
                                  .remoteIndex = indexOf(2, i),
                                  .service = LinkService::Local};
        // Entry 0 of the list is left as it is; the block's data take entries 1 to 20.
        shell::auiConfVarList[0].entries[1 + i] = indexOf(0, i);
        shell::asMVCObject[0].lengths[1 + i] = sizeof(DiscreteStatus);
    }
    // Counts the first entry too, hence 21.
    shell::asMVCObject[0].entries = 1 + DATA;
}

// Looks up every index anew, because bind() moves the parameters. Links, container entries and
// values were set only once, in join(), so they agree only if each rebinding carried them along.
void check() {
    for (std::uint16_t i = 0; i < DATA; ++i) {
        const LinkObject &discrete = asLinkObject[i], &analog = asLinkObject[DATA + i];
        require(discrete.localIndex == indexOf(1, i) && discrete.remoteIndex == 2000u + i,
                "a link is elsewhere");
        require(analog.localIndex == indexOf(3, i) && analog.remoteIndex == indexOf(2, i),
                "a link in the block is elsewhere");
        require(shell::auiConfVarList[0].entries[1 + i] == indexOf(0, i),
                "a container lists another datum");
        requireValue(indexOf(0, i), discreteOf(i));
        requireValue(indexOf(1, i), discreteOf(i));
        requireValue(indexOf(2, i), floatOf(2, i));
        requireValue(indexOf(3, i), floatOf(3, i));
    }
}

} // namespace

int main(int, char** arguments) {
    processor::Visitor visitor("Module", 2);
    attachDirectory(arguments[1]);
    start();
    // The library turns a seed of 0 into 1, so without the addition lives 0 and 1 would draw the
    // same orders.
    draw.seed(lives + 1);
    // start() leaves the signature unwritten after a cold start, so this part runs until it has
    // once been completed. A kill before the last line of it makes the next life cold again.
    if (HrdwVerifyNVRamSignature() != NvRamState::Valid) {
        require(FBInstantiate(k1131Block.ddItem).has_value(), "no 1131 block");
        bind();
        join();
        HrdwWriteNVRamSignature();
    }
    // Looks at what the kill left behind, before a new binding could cover it up.
    check();
    ++lives;
    sayReady(lives, GetTraceBackHeader().restarts.get());
    for (;;) {
        bind();
        check();
    }
}
