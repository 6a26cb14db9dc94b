#include "RackTest.h"

#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>

#include <cstring>

TestClients clients;
NV_1131 LadderSection nvol1131;

namespace {

// The pointers lead straight into nvol1131, so what a case writes to the identities and save
// settings there is what the server finds.
const LadderSide ladder = {
    .getLadInScanType = [] { return clients.ladderInScan; },
    .getLadOutScanType = [] { return clients.ladderOutScan; },
    .ladderGetActualMacrocyle = [] { return clients.ladderScanTime; },
    .getTypeOfRack = [] { return nvol1131.ulTypeOfRack.get(); },
    .ucModuleIdHW = nvol1131.ucModuleIdHW.data(),
    .ucIORModuleIdHW = nvol1131.ucIORModuleIdHW.data(),
    .ucSaveMode = nvol1131.ucSaveMode.data(),
    .ucSaveIORSafeBehavior = nvol1131.ucSaveIORSafeBehavior.data(),
    .pointsWithValue = [](std::size_t) { return clients.ladderCoils; },
};

const BlocksSide blocks = {
    .featureSel = [] { return clients.featureSel; },
    .SmGetTargetFbMacrocycle = [] { return clients.macrocycle; },
    .blockType = [](std::uint8_t) { return std::uint8_t{0}; },
    .ReleaseChannel = [](std::uint8_t, std::uint8_t) { return clients.releasesChannels; },
    .FbkApExecuteFunctionBlock =
        [](std::uint8_t position) { clients.executed.push_back(position); },
};

struct Pair : redund::Redundancy {
    redund::RedundancyRole role() const override {
        return clients.primary ? redund::ACTIVE_RED : redund::NO_ROLE;
    }
    bool RedundDeviceIsStandAlone() const override { return clients.standAlone; }
} pair;

} // namespace

RackTest::RackTest() {
    redund::connect(pair);
    IOSConnectLadder(ladder);
    IOSConnectBlocks(blocks);
    nvol1131.ulTypeOfRack = 1;
    IOSInitPointerMioAreas(StartKind::Cold);
    ucMIOClients = IO_BOTH;
    IOSHcBlockExecutes();
    ucBlkOutScanType = OutScanMirror;
}

// The first IMBInit() runs without a rack and so lets go of the old one, the second one starts on
// the rebuilt rack. A failed ASSERT leaves this function but not the case that called it.
void RackTest::start(backplane::Kind kind, unsigned revision) {
    // A module that runs on the rack keeps it from being rebuilt.
    settings::set("rack", "");
    IMBInit();
    settings::set("rack", rack.path);
    ASSERT_EQ(rack->rebuild(kind, revision), "");
    IMBInit();
    ASSERT_TRUE(IMBTryAcquireBus());
    releaseOutputs();
}

// Opens the same rack by its path and plugs a board into position 2. The caller owns the board and
// has to keep it as long as the partner is to be there.
std::unique_ptr<backplane::Board> RackTest::plugPartner() {
    std::string error;
    auto partner = backplane::Board::plug(backplane::Rack::open(rack.path, error), 2, error);
    EXPECT_TRUE(partner) << error;
    return partner;
}

std::uint8_t RackTest::declareForBlocks(std::uint8_t rack, std::uint8_t slot, std::uint8_t type) {
    const std::uint8_t result = IOSSetModule(rack, slot, type, IO_BLOCKS);
    // A refused declaration leaves the slot's information as it was. A type that has no image of
    // its own changes the type but not the bytes of the area.
    if (result == iIOSDone) {
        ModuleInfo& info = sModuleInfo[rack * IO_SLOTS + slot];
        info.type = type;
        if (const IoServerInfo& row = ksIoServerInfo[type]; row.image)
            std::memcpy(info.area.bytes(), row.image, row.imageSize);
    }
    return result;
}
