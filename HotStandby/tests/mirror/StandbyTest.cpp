// The module as the STANDBY: its walk, and what it takes from its partner.

#include "MirrorTest.h"
#include "mirror/Applications.h"
#include "mirror/IoServerImage.h"
#include <1131/LadderHW.h>
#include <1131/ModbusAccess.h>
#include <APShell/Mirrored.h>
#include <APShell/Schedule.h>
#include <CommLib/Wire.h>
#include <Fuzzer.h>
#include <HseNma/NmibImages.h>
#include <HseOd/Smib.h>
#include <HseSmk/SmkImages.h>
#include <blocks/Mirrored.h>
#include <blocks/Resource.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <rackio/ModuleAreas.h>

#include <map>

using namespace blocks;
using namespace blocks::names;

namespace redund {
namespace {

constexpr std::uint32_t CYCLE = 36000; ///< ms, a little more than one

struct StandbyTest : MirrorTest {
    void join() {
        confirmIndications();
        solveAs(STANDBY_RED);
    }
    void synchronise() {
        join();
        waitFor(SYNC_STANDBY, 50000);
    }

    /// The group as it is now.
    static std::map<int, Item> copyOf(Group group) {
        std::map<int, Item> items;
        for (const MirroredTable& table : tablesOf(group))
            items[table.service] = itemOf(table.place);
        return items;
    }
    void sendAll(const std::map<int, Item>& items, int lost = 0) {
        for (const auto& [service, item] : items)
            for (int n = 0; const auto& frame : segments(static_cast<std::uint8_t>(service), item))
                if (service != lost || n++ != 1)
                    partner.send(frame);
    }
    void sendBlocks(const std::vector<Item>& messages) {
        for (const Item& message : messages)
            send(RED_FB_PARAMETERS, message);
    }
    static Item ioServer() {
        Item image;
        for (const Bytes piece : ioServerImage())
            image.insert(image.end(), piece.begin(), piece.end());
        return image;
    }
    /// Slots, types and areas.
    static Item allBlocks() {
        Item all;
        for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
            all.push_back(sBlockInfoStatic[slot].type);
            if (isOccupied(slot) && slot != 0)
                for (const Bytes area : {areasOf(slot).staticArea, areasOf(slot).dynamicArea})
                    all.insert(all.end(), area.begin(), area.end());
        }
        return all;
    }
};

// --- the walk ------------------------------------------------------------------------------------

TEST_F(StandbyTest, WithoutADifferenceItIsSynchronisedAfterOneCycle) {
    join();
    const std::uint32_t time = waitFor(SYNC_STANDBY, 50000);
    EXPECT_NEAR(time, (4 + 17 + 2) * 2040, 200) << "8 s of waiting, 17 applications, the blocks";
    own.analysis.uc1131DownloadComplete = RED_TRUE;
    EXPECT_EQ(redundancy().RedDeviceRoleIsPrimaryAndHasTheBus(), Readiness::SynchronisedStandby)
        << "without a schedule, too";
    EXPECT_EQ(recorded("R: SecSynchronized"), 1);
    RTOS_Sleep(5000);
    indications.erase(std::unique(indications.begin(), indications.end()), indications.end());
    EXPECT_EQ(indications,
              (std::vector{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 1}));
}

TEST_F(StandbyTest, WhatWasNotComparedEqualKeepsItIncomplete) {
    join();
    const auto staysIncomplete = [this](const char* reason) {
        RTOS_Sleep(3 * CYCLE);
        EXPECT_EQ(localState(), SYNCHRONIZING) << reason;
        EXPECT_FALSE(canTakeOver()) << reason;
    };
    notReady = {IO_S};
    staysIncomplete("not ready");
    EXPECT_GE(std::ranges::count(indications, FAKE_APP), 2) << "the walk goes on";
    stale = {RED_1131_LAST};
    notReady = {};
    staysIncomplete("confirmations of earlier indications");
    otherLinks = 1;
    RedundDisableCheckOfConfiguration();
    stale = {};
    staysIncomplete("other links");
    otherLinks = 0;
    waitFor(SYNC_STANDBY, 2 * CYCLE);
}

TEST_F(StandbyTest, TwoStandbysDoNotProveEachOtherComplete) {
    solveAs(STANDBY_RED);
    partner.become(STANDBY_RED, SYNCHRONIZING);
    for (std::uint8_t application = 0; application <= FAKE_APP; ++application)
        indicate(application);
    EXPECT_FALSE(canTakeOver());
}

TEST_F(StandbyTest, ADifferenceInTheMiddleOfACycleMakesItLookAtEverything) {
    synchronise();
    update(RED_FB_SCHEDULE, [&] {
        EXPECT_FALSE(canTakeOver());
        sendAll(copyOf(Group::Schedule));
    });
    EXPECT_EQ(localState(), SYNCHRONIZING);
    indications.clear();
    waitFor(canTakeOver, 2 * CYCLE);
    EXPECT_EQ(std::set(indications.begin(), indications.end()).size(), 16u);
}

TEST_F(StandbyTest, ToldOfADownloadItLooksAtOnceAndCanTakeOverUntilItFindsIt) {
    synchronise();
    waitFor([] { return own.analysis.ucApp == 9; });
    indications.clear();
    different = {RED_1131_CONFIG};
    partner.analysis.uc1131DownloadComplete = partner.analysis.ucSetLS_FS_Transf = RED_TRUE;
    partner.become(ACTIVE_RED, SYNCHRONIZING);
    partner.tell(DIAG_ANALYSIS);
    EXPECT_EQ(localState(), SYNCHRONIZING);
    EXPECT_TRUE(canTakeOver());
    const std::uint8_t on = 1;
    EXPECT_FALSE(redundancy().RedForward1131WriteToPrimary({ladder::DATA_BOOL, 5, 0, {&on, 1}}));
    waitFor(MAINTENANCE, 13000);
    EXPECT_EQ(indications.front(), RED_STK_HSE_FF);
    EXPECT_EQ(own.analysis.ucApp, RED_1131_CONFIG);
}

TEST_F(StandbyTest, ALowHalfOfItsOwnIsForgottenWhenItBecomesSynchronised) {
    pLadder = new CLadderHW;
    nvol1131.sModBusAO[1] = nvol1131.sModBusAO[2] = {0, 0, ladder::DATA_LS, 0};
    pLadder->Set_1131(0, ladder::WRITE_REGISTER, 0x77);
    synchronise();
    pLadder->Set_1131(1, ladder::WRITE_REGISTER, 1);
    EXPECT_EQ(nvol1131.LS[0], 0x10000);
}

TEST_F(StandbyTest, ATransferThatNeverEndsIsAskedForAgain) {
    synchronise();
    update(RED_FB_CONFIG, [] {});
    EXPECT_NEAR(waitFor(SYNCHRONIZING, 125000), 120000, 1000);
    EXPECT_EQ(recorded("R: -- Fuga FB_CONFIG fail 1"), 1);
    waitFor(MAINTENANCE, 5000);
    EXPECT_EQ(own.analysis.ucApp, RED_FB_CONFIG) << "although its CRC is equal";
}

TEST_F(StandbyTest, AWalkThatStandsStillAsksForTheFirstApplication) {
    synchronise();
    stale = {7};
    waitFor([] { return own.analysis.ucApp == 7; });
    EXPECT_NEAR(waitFor(MAINTENANCE, 310000), 301000, 1500);
    EXPECT_EQ(own.analysis.ucApp, RED_STK_HSE_FF);
}

// --- tables --------------------------------------------------------------------------------------

TEST_F(StandbyTest, TheStackIsRestoredOnlyFromAWholeGroup) {
    using namespace hse;
    sDeviceIdentification = {padded<32>("PARTNER"), padded<32>("TANK"), 7};
    sNonVolRedSmParams.deviceIndex = 7;
    sSyncAndScheduling.requestInterval = 320;
    const auto partners = copyOf(Group::Stack);
    own.identity.ulRedSN = 2000; // the partner's, for as long as this is the partner
    const std::uint32_t crc = crcOf(Group::Stack);
    sDeviceIdentification = {padded<32>("OWN")};
    sNonVolRedSmParams = {};
    sSyncAndScheduling = {.currentTime = 5};
    join();

    update(RED_STK_HSE_FF, [&] { sendAll(partners, RED_SESSIONS); });
    EXPECT_EQ(sDeviceIdentification.deviceIndex, 0);
    EXPECT_EQ(transferCounters.uiCntHSEStk_Tr_Er, 4);
    auto tooShort = partners;
    tooShort[RED_SYNC_AND_SCHEDULING].pop_back();
    update(RED_STK_HSE_FF, [&] { sendAll(tooShort); });
    EXPECT_EQ(sDeviceIdentification.deviceIndex, 0);
    sendAll(partners);
    EXPECT_EQ(sDeviceIdentification.deviceIndex, 0) << "nobody has asked for them";

    ucFakeUpdFail = true;
    update(RED_STK_HSE_FF, [&] { sendAll(partners); });
    EXPECT_EQ(sDeviceIdentification.deviceIndex, 0);
    EXPECT_EQ(localState(), MAINTENANCE) << "the switch spoils one transfer";

    update(RED_STK_HSE_FF, [&] { sendAll(partners); });
    EXPECT_EQ(sDeviceIdentification.deviceId, padded<32>("OWN"));
    EXPECT_EQ(sDeviceIdentification.deviceIndex, 8);
    sSyncAndScheduling.currentTime = 99;
    ++sNmCharacteristics.nmibRevision;
    ++sNonVolSmkAttribs.stateCounter;
    EXPECT_EQ(crcOf(Group::Stack), crc) << "what is each module's own is not compared";
    sDeviceIdentification.deviceIndex = 7;
    EXPECT_NE(crcOf(Group::Stack), crc) << "the partner has this one";
}

TEST_F(StandbyTest, OfTheH1VcrsOnlyThoseThatCountAreComparedAndWithoutTheNodeAddress) {
    const std::span<std::uint8_t> entries = findTable(RED_VCR_STATIC)->place;
    entries[0] = 0x76;
    entries[52] = 0x66;
    for (const auto& [place, compared] :
         {std::pair{6, false}, {7, true}, {52 + 6, true}, {2 * 52 + 7, false}}) {
        const std::uint32_t before = RedGetFFStackInfo();
        ++entries[place];
        EXPECT_EQ(RedGetFFStackInfo() != before, compared) << place;
    }
}

TEST_F(StandbyTest, LinksArriveSilentlyAndAGroupThatBreaksOffStopsNothing) {
    asLinkObject[3].staleCountLimit = 9;
    auto partners = copyOf(Group::Links);
    asLinkObject[3] = {};
    synchronise();

    sendAll(partners, RED_LINK_OBJECT);
    EXPECT_EQ(asLinkObject[3].staleCountLimit, 0);
    send(RED_LINK_OBJECT, partners[RED_LINK_OBJECT]);
    EXPECT_EQ(own.analysis.ucApp, RED_NONE) << "the walk starts over";
    indications.clear();
    EXPECT_GE(waitFor([&] { return !indications.empty(); }, 5000), 2000u);
    EXPECT_EQ(asLinkObject[3].staleCountLimit, 0);

    sendAll(partners);
    EXPECT_EQ(asLinkObject[3].staleCountLimit, 9);
    EXPECT_FALSE(ucMVC_OnProgress);
    EXPECT_EQ(localState(), SYNC_STANDBY);
}

TEST_F(StandbyTest, AScheduleRunsWhenItHasArrived) {
    using namespace hse;
    auto partners = copyOf(Group::Schedule);
    ByteWriter(std::span(partners[RED_FB_DOMAIN]).subspan(SCHEDULE_DOMAIN_SIZE))
        .put(ScheduleHead{SCHEDULE_MARK, 5})
        .put(be16{0})
        .put(ScheduleCycle{0, 6400, 0});
    const ScheduleListCharacteristics list{1, 5, od::FIRST_SCHEDULE_DOMAIN + 1};
    partners[RED_HSE_FBSCHEDULELISTCHARACT] = itemOf(bytesOf(list));
    join();
    update(RED_FB_SCHEDULE, [&] { sendAll(partners); });
    EXPECT_EQ(SmGetActualFbMacrocycle(), 6400u);
    EXPECT_EQ(copyOf(Group::Schedule), partners);
}

TEST_F(StandbyTest, EqualBlocksGetThePartnersValuesWhenTheTwoMeet) {
    write(0, SHED_RCAS, be32{777});
    const std::vector<Item> partners = fullCopy();
    write(0, SHED_RCAS, be32{5});
    givesBlocks = false;
    join();
    waitFor(MAINTENANCE, CYCLE);
    EXPECT_EQ(own.analysis.ucApp, RED_FB_CONFIG);
    sendBlocks(partners);
    waitFor(SYNC_STANDBY, CYCLE);
    EXPECT_EQ(sRsPrmUsed.shedRcas, 777u);
}

// --- rack and blocks -----------------------------------------------------------------------------

TEST_F(StandbyTest, BlocksComeIntoTheirSlotsAndLeaveTheRackConfigurationAlone) {
    const std::uint8_t gap = make(kAiBlock), hc = make(kHcBlock), pid = make(kPidBlock);
    write(hc, IO_TYPE_R0, std::array<std::uint8_t, 4>{IO_8AI, IO_4AO});
    IOSSwapMIOArea();
    write(pid, GAIN, befloat{2.5f});
    write(0, SHED_RCAS, be32{777});
    while (FBInstantiate(kPidBlock.ddItem)) {
    }
    FBDelete(gap);
    knownPartner.identity.ucRdsmVersion = 40;
    EXPECT_EQ(ioServer().size(), 23555u);
    knownPartner.identity.ucRdsmVersion = RED_RDSM_VERSION;
    const Item image = ioServer(), blocks = allBlocks();
    const std::vector<Item> messages = fullCopy();
    EXPECT_EQ(image.size(), 23554u);
    IOSInitPointerMioAreas(StartKind::Cold);
    sModuleInfo = {};
    FBFirstTime();
    make(kHcBlock); // of an earlier life
    IOSSwapMIOArea();

    join();
    update(IO_S, [&] { send(RED_IO_SERVER, image); });
    update(RED_FB_CONFIG, [&] { sendBlocks(messages); });
    waitFor(SYNC_STANDBY, CYCLE);
    EXPECT_EQ(ioServer(), image);
    EXPECT_EQ(allBlocks(), blocks);
    EXPECT_EQ(ucHC_position, hc);
    EXPECT_EQ(sModuleInfo[1].type, IO_4AO);
    EXPECT_EQ(sRsPrmUsed.shedRcas, 777u) << "without an execution of the resource block";
}

TEST_F(StandbyTest, AFullCopyWithAnyMessageMissingIsAskedForAgain) {
    const std::vector<Item> messages = fullCopy();
    join();
    for (std::size_t lost = 0; lost + 1 < messages.size(); ++lost) {
        std::vector<Item> rest = messages;
        rest.erase(rest.begin() + static_cast<int>(lost));
        update(RED_FB_CONFIG, [&] { sendBlocks(rest); });
        EXPECT_EQ(localState(), SYNCHRONIZING);
        waitFor(MAINTENANCE, 5000);
    }
    update(RED_FB_CONFIG, [&] {
        sendBlocks({{0, 3, 0, 50, 4, 1}}); // a block that it has not, from before it asked
        sendBlocks(messages);
    });
    waitFor(SYNC_STANDBY, CYCLE);
}

TEST_F(StandbyTest, VariablesThatWereTornWhileSynchronisedCostAFullCopy) {
    std::vector<Item> variables = fullCopy();
    variables.erase(variables.begin(), variables.begin() + 2);
    for (Item& message : variables)
        message[1] = static_cast<std::uint8_t>(TransferPhase::Mirroring);
    Item block{0, 3, 0, 1, sBlockInfoStatic[1].type, 1};
    std::ranges::copy(areasOf(1).dynamicArea, std::back_inserter(block));
    synchronise();
    sendBlocks(variables);
    write(0, SHED_RCAS, be32{777}); // its own writes, as of a Modbus configuration, cost none
    RTOS_Sleep(CYCLE);
    EXPECT_EQ(localState(), SYNC_STANDBY);
    sendBlocks({variables[0]});
    RedGoToStateSyncActive();
    RedGoToStateSyncStandby();
    sendBlocks({block});
    EXPECT_FALSE(needsFullCopy()) << "meanwhile its own were the valid ones";
    variables.erase(variables.begin() + 2);
    sendBlocks(variables);
    waitFor(MAINTENANCE, CYCLE);
    EXPECT_EQ(own.analysis.ucApp, RED_FB_CONFIG);
}

TEST_F(StandbyTest, AMessageThatIsNotSoundChangesNothing) {
    const std::uint8_t pid = make(kPidBlock), type = sBlockInfoStatic[pid].type;
    const Item area(kPidBlock.dynamicSize, 0x11);
    const auto message = [](Item head, const Item& data, int more = 0) {
        head.insert(head.end(), data.begin(), data.end());
        head.resize(head.size() + more);
        return head;
    };
    const auto size = static_cast<std::uint32_t>(globalStaticVariables().size());
    Item beyond{3, 3, 3, 0, 0, 0, 0, 0, 0, 0, 2, 0x11, 0x11};
    ByteWriter(std::span(beyond).subspan(3)).put(be32{size - 1});
    synchronise();
    const Item blocks = allBlocks(), variables = itemOf(globalStaticVariables());
    sendBlocks({message({0, 3, 0, pid, type, 1}, area, -1),
                message({0, 3, 0, pid, type, 1}, area, 1),
                message({0, 3, 0, pid, type, 2}, area),
                message({0, 3, 1, pid, type, 1}, area),
                message({0, 3, 0, 50, type, 1}, area),
                message({0, 4, 0, pid, type, 1}, area),
                {0, 1, 0, 0, 0, 0}, // a list that nobody waits for
                {3, 3, 3, 0, 0, 0, 0, 0, 0, 0, 9, 0x11},
                beyond});
    EXPECT_EQ(allBlocks(), blocks);
    EXPECT_EQ(itemOf(globalStaticVariables()), variables);
    sendBlocks({message({0, 3, 0, pid, type, 1}, area)});
    EXPECT_EQ(itemOf(areasOf(pid).dynamicArea), area);

    Item image = ioServer();
    const Item sound = image;
    image[5 * sizeof(ConfModule)] = IO_TYPES;
    EXPECT_FALSE(RedUpdateIO_S(image));
    const ConfModule wrongPlaces[] = {
        {.type = IO_8DI, .clients = IO_LADDER, .ladder = &nvol1131.sNumIO},
        {.type = IO_8AI, .clients = IO_LADDER, .ladder = &nvol1131.sAnalogIn.back().code},
        {.type = IO_16PUL, .clients = IO_LADDER, .ladder = &nvol1131.sPoint},
        {.type = IO_16DI_IOR, .clients = IO_LADDER, .ladderStatus = &nvol1131.sPoint.back()},
        {.type = IO_8TEMP, .clients = IO_BLOCKS, .blocksType = IO_8TEMP},
        {.clients = IO_BLOCKS, .blocksType = IO_8HARTIN, .blocks = BlocksRef::slotArea(0, 0)},
    };
    for (const ConfModule& slot : wrongPlaces) {
        image = sound;
        ByteWriter(image).put(slot);
        EXPECT_FALSE(RedUpdateIO_S(image)) << &slot - wrongPlaces;
    }
    EXPECT_FALSE(RedUpdateIO_S(Bytes(sound).subspan(1)));
    EXPECT_EQ(ioServer(), sound);
}

// --- nonsense ------------------------------------------------------------------------------------

TEST_F(StandbyTest, NonsenseOfThePartnerHarmsNothingThatAFullCopyWouldNotMend) {
    make(kAiBlock);
    make(kPidBlock);
    const std::vector<Item> messages = fullCopy();
    const Item blocks = allBlocks();
    // An example is the service and its item, or 0 and a frame from its class on.
    std::vector<Item> examples;
    const auto add = [&](int service, Bytes bytes) {
        examples.push_back(itemOf(bytes));
        examples.back().insert(examples.back().begin(), static_cast<std::uint8_t>(service));
    };
    for (const Item& message : {messages[0], messages[1], messages.back()})
        add(RED_FB_PARAMETERS, message);
    knownPartner.identity.ucRdsmVersion = RED_RDSM_VERSION;
    add(RED_IO_SERVER, ioServer());
    for (const Group group : {Group::Stack, Group::Links, Group::Versions, Group::Schedule})
        for (const auto& [service, item] : copyOf(group))
            add(service, item);
    for (const RedSyncFrame& frame : segments(RED_FB_PARAMETERS, messages[1]))
        add(0, frame.bytes().subspan(6));
    synchronise();
    for (int i = 0; i < 6; ++i)
        add(0, packDiag(DIAG_ANALYSIS, {partner.identity, partner.analysis, partner.status})
                   .bytes()
                   .subspan(6));

    for (Fuzzer fuzzer(examples, 2000); fuzzer.more();) {
        const Item input = fuzzer.next();
        ByteReader in(input);
        if (fuzzer.below(8) == 0) {
            setState(fuzzer.below(4) ? MAINTENANCE : SYNCHRONIZING);
            own.analysis.ucApp = static_cast<std::uint8_t>(1 + fuzzer.below(5));
        }
        if (const std::uint8_t service = in.byte()) {
            send(service, in.bytes(std::min(in.left(), LONGEST_ITEM + 10)));
        } else if (const auto frameClass = FrameClass{in.byte()};
                   frameClass == FrameClass::Database || frameClass == FrameClass::Diag) {
            const std::uint8_t kind = frameClass == FrameClass::Diag ? (in.skip(1), 2) : in.byte();
            partner.send({frameClass, kind, in.bytes(std::min(in.left(), MAX_PAYLOAD))});
            RTOS_Sleep(PASS);
            ucDisableFBP = false; // an analysis can ask for it, and would stop the test's sending
        }
    }
    RedGoToStateSynchronizing();
    own.analysis.ucApp = RED_FB_CONFIG;
    update(RED_FB_CONFIG, [&] { sendBlocks(messages); });
    EXPECT_EQ(allBlocks(), blocks);
    waitFor(SYNC_STANDBY, 3 * CYCLE);
}

} // namespace
} // namespace redund
