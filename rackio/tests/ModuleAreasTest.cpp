/*
 * Checks who holds a slot and its points when two clients, the ladder and the blocks, declare
 * modules, and how a new configuration comes into use. The first fixture declares modules and
 * reads the outcome from the active table, the point checks and the slot's error. The derived one
 * starts with a module of each client and takes downloads through their phases: begin, declare,
 * end, two views by the HC block, input scan. The tables are global and shared by both clients, so
 * the order of calls within a test matters.
 */
#include "RackTest.h"

#include <utility>

namespace {

struct ModuleAreasTest : RackTest {
    // A slot has two point records and a rack four slots here, so rack 1, slot 2 gets the records
    // from sPoint[12] on.
    static std::uint8_t declareForLadder(std::uint8_t rack, std::uint8_t slot, std::uint8_t type) {
        return IOSSetModule(rack, slot, type, IO_LADDER, &nvol1131.sPoint[rack * 8 + slot * 2]);
    }
    static std::uint8_t declare(IOClient client, std::uint8_t type) {
        return client == IO_LADDER ? declareForLadder(1, 2, type) : declareForBlocks(1, 2, type);
    }
    /// The slot's error and its points, as the console and the ladder read them.
    static std::vector<int> errorOf(std::uint8_t rack, std::uint8_t slot) {
        // There is a byte of points for each of two groups and a bit for each point: point 3 of
        // group 1 reads as {code, 0, 0x08}.
        const auto [code, points] = IOSgetModuleErr(rack, slot);
        return {code, points[0], points[1]};
    }
    using Error = std::vector<int>;
};

TEST_F(ModuleAreasTest, TwoDeclarationsForOneSlot) {
    struct Case {
        const char* what;
        IOClient first;
        std::uint8_t firstType;
        IOClient second;
        std::uint8_t secondType;
        // The result is that of the second declaration; the other four describe the slot
        // afterwards. Clients and users differ when the blocks want 8AI beside the ladder's 16DO:
        // both have declared something, but the active type serves the ladder alone.
        std::uint8_t result, type, clients, users, error;
    };
    // With types that do not agree the order decides: blocks that come second are noted beside the
    // ladder's module, while a ladder that comes second is refused. Types that agree in their
    // first group are merged into the larger one, so 8DO and then 16DO gives 16DO for both.
    for (const Case& a : {
             Case{"the same module is shared", IO_LADDER, IO_16DO, IO_BLOCKS, IO_16DO, iIOSDone,
                  IO_16DO, IO_BOTH, IO_BOTH, NoErr},
             Case{"the ladder's module stays beside another type of the blocks", IO_LADDER, IO_16DO,
                  IO_BLOCKS, IO_8AI, iIOSDone, IO_16DO, IO_BOTH, IO_LADDER, SlotUsedBlock},
             Case{"the ladder is refused beside the blocks' module", IO_BLOCKS, IO_8AI, IO_LADDER,
                  IO_16DO, iIOSRejectedConflict, IO_8AI, IO_BLOCKS, IO_BLOCKS, SlotUsedBlock},
             Case{"once is enough", IO_BLOCKS, IO_8AI, IO_BLOCKS, IO_8AI, iIOSNrClientExceeded,
                  IO_8AI, IO_BLOCKS, IO_BLOCKS, SlotUsedLadder},
             Case{"the ladder names the first group of the blocks' module", IO_BLOCKS, IO_16DI,
                  IO_LADDER, IO_8DI, iIOSDone, IO_16DI, IO_BOTH, IO_BOTH, NoErr},
             Case{"or has named it before", IO_LADDER, IO_8DO, IO_BLOCKS, IO_16DO, iIOSDone,
                  IO_16DO, IO_BOTH, IO_BOTH, NoErr},
             Case{"a client changes its mind", IO_LADDER, IO_8DI, IO_LADDER, IO_16DO, iIOSDone,
                  IO_16DO, IO_LADDER, IO_LADDER, NoErr},
             Case{"a slot declared as not used is free", IO_BLOCKS, IO_NOIO, IO_LADDER, IO_16DO,
                  iIOSDone, IO_16DO, IO_LADDER, IO_LADDER, NoErr},
             Case{"there is no such type", IO_LADDER, IO_8DI, IO_BLOCKS, 17, iIOSInvalidType,
                  IO_8DI, IO_LADDER, IO_LADDER, SlotUsedLadder},
         }) {
        SCOPED_TRACE(a.what);
        IOSInitPointerMioAreas(StartKind::Cold);
        ASSERT_EQ(declare(a.first, a.firstType), iIOSDone);
        EXPECT_EQ(declare(a.second, a.secondType), a.result);
        const ConfModule& module = active(1, 2);
        EXPECT_EQ(module.type, a.type);
        EXPECT_EQ(module.clients, a.clients);
        EXPECT_EQ(usersOf(module), a.users);
        EXPECT_EQ(module.error, a.error);
    }
    EXPECT_EQ(declareForLadder(16, 0, IO_8DI), iIOSInvalidType) << "beyond the racks";
}

TEST_F(ModuleAreasTest, AKeptNumberThatChoosesNoRowIsFound) {
    declare(IO_LADDER, IO_16DO);
    declare(IO_BLOCKS, IO_8AI);
    declareForBlocks(2, 0, IO_8HARTIN);
    ASSERT_TRUE(IOSCheckKept());

    constexpr std::size_t SLOT = 2 * IO_SLOTS;
    std::uint8_t* const numbers[] = {
        &sModuleInfo[0].type,      &sModuleInfo[SLOT].type,         &asConfModule1[0].type,
        &asConfModule2[SLOT].type, &asConfModule1[SLOT].blocksType, &ucActiveMioArea};
    for (std::uint8_t* const number : numbers) {
        const std::uint8_t sound = std::exchange(*number, 39);
        EXPECT_FALSE(IOSCheckKept()) << number - numbers[0];
        *number = sound;
    }
    // Both area numbers stay valid and distinct, they are just with the wrong slots. The check
    // therefore has to compare an area with the type it serves; a test of the range would not
    // notice.
    std::swap(sModuleInfo[SLOT].area, sModuleInfo[IO_SLOTS + 2].area);
    EXPECT_FALSE(IOSCheckKept()) << "a HART module has an area that is too small";
}

TEST_F(ModuleAreasTest, TheBlocksModuleRemainsWhenTheLadderLeavesTheSlot) {
    declare(IO_LADDER, IO_16DO);
    declare(IO_BLOCKS, IO_8AI);
    IOSDelModule(1, 2, IO_LADDER);
    EXPECT_EQ(active(1, 2).type, IO_8AI);
    EXPECT_EQ(usersOf(active(1, 2)), IO_BLOCKS);
    IOSDelModule(1, 2, IO_BLOCKS);
    const auto [holder, type] = chkRackSlot(1, 2, IO_LADDER);
    EXPECT_EQ(holder, SlotHolder::Nobody);
    EXPECT_EQ(type, IO_NONE);
}

TEST_F(ModuleAreasTest, AModuleStaysWhileABlockKeepsItsChannel) {
    declare(IO_BLOCKS, IO_8AI);
    // A new type needs the channels of the old one released first. While a block refuses, the old
    // module stays as it was. The result is iIOSInvalidType although 16DI is a valid type, as the
    // same call shows below.
    clients.releasesChannels = false;
    EXPECT_EQ(declare(IO_BLOCKS, IO_16DI), iIOSInvalidType);
    EXPECT_EQ(active(1, 2).type, IO_8AI);
    clients.releasesChannels = true;
    EXPECT_EQ(declare(IO_BLOCKS, IO_16DI), iIOSDone);
}

TEST_F(ModuleAreasTest, PointsHaveOneOwnerAndTheBlocksTakeThemOver) {
    declare(IO_LADDER, IO_16DO);
    declare(IO_BLOCKS, IO_16DO);
    // For the ladder this claim on group 0 reaches over both groups of the 16DO, as point 7 of
    // group 1 shows. The same claim by the blocks further down takes group 0 alone.
    EXPECT_TRUE(IOSAddMIOPoint(1, 2, 0, IO_WHOLE_GROUP, IO_LADDER)) << "the whole module";
    EXPECT_EQ(chkPointAvailable(1, 2, 1, 7, IO_LADDER), PointHolder::ThisClient);
    EXPECT_EQ(chkPointAvailable(1, 2, 1, 7, IO_BLOCKS), PointHolder::OtherClient);
    EXPECT_EQ(chkPointAvailable(1, 2, 2, 0, IO_BLOCKS), PointHolder::NoSuchPoint);

    // The blocks may take a point that the ladder has, but not the other way round. The error
    // marks the point in the byte of its group: 1 << 3 = 0x08.
    EXPECT_TRUE(IOSAddMIOPoint(1, 2, 1, 3, IO_BLOCKS));
    EXPECT_EQ(errorOf(1, 2), (Error{PointUsedBlock, 0, 0x08}));
    EXPECT_FALSE(IOSAddMIOPoint(1, 2, 1, 3, IO_LADDER));

    EXPECT_TRUE(IOSAddMIOPoint(1, 2, 0, IO_WHOLE_GROUP, IO_BLOCKS));
    EXPECT_EQ(chkPointAvailable(1, 2, 1, 4, IO_BLOCKS), PointHolder::OtherClient)
        << "the other group stays the ladder's";
    IOSDelMIOPoint(1, 2, 0, IO_WHOLE_GROUP, IO_BLOCKS);
    EXPECT_EQ(chkPointAvailable(1, 2, 0, 4, IO_LADDER), PointHolder::ThisClient) << "given back";

    IOSSetErrorModule(1, 2, 0, 0, PointUsedLadder, IO_BLOCKS);
    IOSSetErrorModule(1, 2, 0, 0, PointUsedBlock, IO_BLOCKS);
    EXPECT_EQ(errorOf(1, 2)[0], PointUsedLadder) << "the smaller code wins";
    IOSSetErrorModule(1, 2, 0, IO_WHOLE_MODULE, NoErr, IO_BLOCKS);
    EXPECT_EQ(errorOf(1, 2), (Error{NoErr, 0, 0}));

    EXPECT_FALSE(IOSAddMIOPoint(1, 3, 0, 0, IO_BLOCKS)) << "not registered";
}

TEST_F(ModuleAreasTest, SixteenHartModulesFit) {
    for (std::uint8_t i = 0; i < IO_HART_MODULES; ++i)
        ASSERT_EQ(declareForBlocks(i / 4, i % 4, IO_8HARTIN), iIOSDone);
    EXPECT_EQ(declareForBlocks(4, 0, IO_8HARTOUT), iIOSNumOfModulesExceeded);
    EXPECT_EQ(active(4, 0).error, TooManyHartModules);
    // A replacement succeeds with sixteen modules in use because it is not a further one. The slot
    // keeps its number, 2 * 4 + 1 = 9.
    EXPECT_EQ(declareForBlocks(2, 1, IO_8HARTOUT), iIOSDone) << "in place of another one";
    EXPECT_EQ(active(2, 1).blocks.hartNumber(), 9);
}

// --- downloads -----------------------------------------------------------------------------------

struct DownloadTest : ModuleAreasTest {
    // Declarations outside a download act at once, so the tests start with 16DO in slot 0, 8AI in
    // slot 1 and two slots without a module.
    DownloadTest() {
        start();
        declareForLadder(0, 0, IO_16DO);
        declareForBlocks(0, 1, IO_8AI);
    }
    /// The end of the blocks' download, if there is one, and two executions of the HC block.
    static void blocksComplete() {
        IOSEndDownload(IO_BLOCKS);
        // The ladder's download waits for these two views as well, so tests in which the ladder
        // alone downloads also come through here.
        IOSHcBlockSeesConfiguration();
        IOSHcBlockSeesConfiguration();
    }
    static void ladderComplete() { IOSEndDownload(IO_LADDER); }
    /// Types of the first four slots.
    static std::vector<int> slots() {
        std::vector<int> types;
        for (std::uint8_t slot = 0; slot < 4; ++slot)
            types.push_back(active(0, slot).type);
        return types;
    }
    using Slots = std::vector<int>;
};

TEST_F(DownloadTest, OfTheBlocksAloneTakesEffectAndKeepsTheLaddersModules) {
    IOSIniDownload(IO_BLOCKS);
    declareForBlocks(0, 2, IO_4AO);
    IOSMIOScanIn();
    EXPECT_EQ(slots(), (Slots{IO_16DO, IO_8AI, IO_NONE, IO_NONE})) << "the old one is still in use";
    blocksComplete();
    EXPECT_TRUE(IOSAddMIOPoint(0, 2, 0, 1, IO_BLOCKS)) << "a change before the next scan";
    IOSMIOScanIn();
    EXPECT_EQ(slots(), (Slots{IO_16DO, IO_8AI, IO_4AO, IO_NONE}));
    EXPECT_EQ(chkPointAvailable(0, 2, 0, 1, IO_BLOCKS), PointHolder::ThisClient);
    EXPECT_EQ(active(0, 0).ladder.as<SPoint>(), &nvol1131.sPoint[0]);
    EXPECT_EQ(phaseOf(IO_BLOCKS), ConfigPhase::Scanned);
}

TEST_F(DownloadTest, OfTheLadderReplacesItsModulesAndWaitsForTheBlocks) {
    IOSIniDownload(IO_LADDER);
    declareForLadder(0, 3, IO_8DI);
    ladderComplete();
    IOSMIOScanIn();
    EXPECT_EQ(slots(), (Slots{IO_16DO, IO_8AI, IO_NONE, IO_8DI})) << "only its inputs do not";
    blocksComplete();
    nvol1131.ucModuleIdHW[0] = 15;
    IOSMIOScanIn();
    EXPECT_EQ(slots(), (Slots{IO_NONE, IO_8AI, IO_NONE, IO_8DI}));
    EXPECT_EQ(nvol1131.ucModuleIdHW[0], 0) << "it has no module there any more";
    EXPECT_FALSE(getFlagLadderNewDownload());
}

TEST_F(DownloadTest, OfTheSameLadderModulesKeepsTheirSlots) {
    declareForBlocks(0, 0, IO_8AI); // beside the ladder's module
    IOSIniDownload(IO_LADDER);
    // A ladder that comes second to another type of the blocks is normally refused. Here the
    // blocks' 8AI is already in the slot, but the ladder has to find its old place again in its
    // own download.
    EXPECT_EQ(declareForLadder(0, 0, IO_16DO), iIOSDone);
    ladderComplete();
    blocksComplete();
    IOSMIOScanIn();
    EXPECT_EQ(slots(), (Slots{IO_16DO, IO_8AI, IO_NONE, IO_NONE}));
    EXPECT_EQ(usersOf(active(0, 0)), IO_LADDER);
    EXPECT_EQ(errorOf(0, 0), (Error{SlotUsedBlock, 0, 0}));
}

TEST_F(DownloadTest, OfTheLadderKeepsWhatTheBlocksClaimMeanwhile) {
    declareForBlocks(0, 2, IO_4AO);
    IOSIniDownload(IO_LADDER);
    ladderComplete();
    EXPECT_TRUE(IOSAddMIOPoint(0, 2, 0, 1, IO_BLOCKS));
    blocksComplete();
    IOSMIOScanIn();
    EXPECT_EQ(chkPointAvailable(0, 2, 0, 1, IO_BLOCKS), PointHolder::ThisClient);
}

TEST_F(DownloadTest, GoesOnAfterARestartInEachOfItsPhases) {
    const auto restart = [] { IOSInitPointerMioAreas(StartKind::Warm); };
    IOSIniDownload(IO_BLOCKS);
    restart();
    EXPECT_TRUE(IOSIsDownloading(IO_BLOCKS));
    EXPECT_FALSE(getFlagHcBlkOnline());
    declareForBlocks(0, 2, IO_4AO);
    IOSEndDownload(IO_BLOCKS);
    // A restart comes before each view, so the views already made have to survive it. A count that
    // began again would still be waiting after the loop.
    for (int execution = 0; execution < 2; ++execution) {
        EXPECT_TRUE(IOSAwaitsHcBlock(IO_BLOCKS));
        restart();
        IOSHcBlockSeesConfiguration();
        EXPECT_TRUE(getFlagHcBlkOnline());
    }
    restart();
    // Both views are done, but the change of tables belongs to the input scan, so the old modules
    // still show after this restart.
    EXPECT_EQ(slots(), (Slots{IO_16DO, IO_8AI, IO_NONE, IO_NONE}));
    IOSHcBlockExecutes();
    IOSMIOScanIn();
    EXPECT_EQ(slots(), (Slots{IO_16DO, IO_8AI, IO_4AO, IO_NONE}));
    EXPECT_EQ(phaseOf(IO_BLOCKS), ConfigPhase::Scanned);
}

TEST_F(DownloadTest, OfBothAtOnceTakeEffectTogether) {
    for (const bool ladderFirst : {true, false}) {
        SCOPED_TRACE(ladderFirst);
        ladderFirst ? IOSIniDownload(IO_LADDER) : IOSIniDownload(IO_BLOCKS);
        if (ladderFirst)
            declareForLadder(0, 3, IO_8DI);
        else
            declareForBlocks(0, 2, IO_4AO);
        ladderFirst ? IOSIniDownload(IO_BLOCKS) : IOSIniDownload(IO_LADDER);
        if (ladderFirst)
            declareForBlocks(0, 2, IO_4AO);
        else
            declareForLadder(0, 3, IO_8DI);
        // The blocks are ready here and the ladder is not, so the scan must change nothing. After
        // the ladder's end the HC block gets two more views before the new modules are expected.
        blocksComplete();
        IOSMIOScanIn();
        EXPECT_EQ(slots(), (Slots{IO_16DO, IO_8AI, IO_NONE, IO_NONE})) << "the ladder is not ready";
        ladderComplete();
        blocksComplete();
        IOSMIOScanIn();
        EXPECT_EQ(slots(), (Slots{IO_NONE, IO_8AI, IO_4AO, IO_8DI}));

        IOSDelModule(0, 2, IO_BLOCKS); // as before, for the other order
        IOSDelModule(0, 3, IO_LADDER);
        declareForLadder(0, 0, IO_16DO);
    }
}

} // namespace
