#include <1131/Staging.h>

#include <Platform/Hardware.h>
#include <bsp/KeptMemory.h>
#include <rackio/ModuleAreas.h>

namespace ladder {

NV_COLDZ StagedDownload stagedDownload{};

namespace {

/// Visits the configuration tables that a download replaces as a whole: the one in force and the
/// one staged.
template <typename Visit>
void forEachTable(StagedDownload& staged, Visit visit) {
    visit(nvol1131.sNumIO, staged.sNumIO);
    visit(nvol1131.sIOLocator, staged.sIOLocator);
    visit(nvol1131.ucModuleIdDWL, staged.ucModuleIdDWL);
    visit(nvol1131.ulTypeOfRack, staged.ulTypeOfRack);
    visit(nvol1131.asTag1131, staged.asTag1131);
    visit(nvol1131.ucPgx, staged.ucPgx);
    visit(nvol1131.ucSaveMode, staged.ucSaveMode);
    visit(nvol1131.ucSaveIORSafeBehavior, staged.ucSaveIORSafeBehavior);
    visit(nvol1131.uiBoolRetentive, staged.uiBoolRetentive);
    visit(nvol1131.sModBusDI, staged.sModBusDI);
    visit(nvol1131.sModBusDO, staged.sModBusDO);
    visit(nvol1131.sModBusAI, staged.sModBusAI);
    visit(nvol1131.sModBusAO, staged.sModBusAO);
    staged.forEachModuleTable([&](auto& inForce, auto& own, IOType) { visit(inForce, own); });
    visit(static_cast<SProjectStamp&>(nvol1131.sVar1131), static_cast<SProjectStamp&>(staged));
    visit(static_cast<SExtent&>(nvol1131.sVar1131), static_cast<SExtent&>(staged));
    visit(static_cast<SModuleCounts&>(nvol1131.sVar1131), static_cast<SModuleCounts&>(staged));
}

/// The output points of a local group that the I/O server knows as the ladder's.
std::uint8_t claimedPoints(std::size_t group) {
    constexpr std::uint8_t OWN = 1;
    const std::size_t placesOfSlot = nvol1131.ulTypeOfRack == REMOTE_RACK ? 2 : 1;
    const auto rack = static_cast<std::uint8_t>(group / 8);
    const auto place = static_cast<std::uint8_t>(group / 2 % IO_LOCAL_SLOTS * placesOfSlot);
    std::uint8_t claimed = 0;
    for (std::uint8_t point = 0; point < 8; ++point)
        claimed |= (chkPointAvailable(rack, place, group % 2, point, IO_LADDER) == OWN) << point;
    return claimed;
}

} // namespace

void StagedDownload::begin() {
    // No start may take the record over from here on.
    ready = false;
    bsp::orderStores();
    open = true;
    declaresModules = declaresBlock = false;
    aucLastDwBlock.fill(NO_BLOCK_TAKEN);
    half.fill({});
    modules.state.fill(FamilyState::Awaited);
    modules.carried = false;
    programWords = 0;
    tags = 0;
    ulPgxOffset = 0;
    LS.given.reset();
    FS.given.reset();
    internalBools.given.reset();
    keepLD.reset();
    keepFD.reset();
    keepB.reset();
    for (std::size_t group = 0; lacksPointMask && group < NUM_LOCAL_GROUPS; ++group)
        aucRetainPointMask[group] = claimedPoints(group);
    lacksPointMask = false;
    sPoint = nvol1131.sPoint;
    ucMaxRack = nvol1131.sVar1131.ucMaxRackActive;
    forEachTable(*this, [](const auto& inForce, auto& copy) { copy = inForce; });
}

void StagedDownload::touch() {
    if (!open)
        begin();
    lastUse = HrdwGet1msTickCounter();
}

bool StagedDownload::isInUse() const {
    constexpr std::uint32_t LONGEST_PAUSE_MS = 30'000;
    return open && HrdwGet1msTickCounter() - lastUse < LONGEST_PAUSE_MS;
}

void StagedDownload::startSession() {
    begin();
    lastUse = HrdwGet1msTickCounter();
    declaresModules = true;
    declareNoModules();
    aucRetainPointMask.fill(0);
    for (std::size_t group = 0; group < NUM_LOCAL_GROUPS; ++group)
        sPoint[group].configured = FLAG_OFF;
    ucMaxRack = 0;
    uiBoolRetentive.fill(NO_INDEX);

    uiLongRangeS = uiLongRangeD = uiFloatRangeS = uiFloatRangeD = 0;
    uiRangeBoolUser = uiRangeBoolFFB = uiRangeBoolFunction = uiRangeBoolTemp = 0;
    uiBRetainEnd = FIRST_TEMPORARY_BOOL - 1;
    ulNumLS = ulNumFS = 0;

    // An address finds its entry in a Modbus map at address + 1.
    static_cast<SModuleCounts&>(*this) = {};
    uiNumModbusDI = uiNumModbusDO = uiNumModbusAI = uiNumModbusAO = 1;
}

void StagedDownload::putInForce() {
    forEachTable(*this, [](auto& inForce, const auto& brought) { inForce = brought; });
    for (std::size_t group = 0; group < sPoint.size(); ++group) {
        nvol1131.sPoint[group].input = sPoint[group].input;
        nvol1131.sPoint[group].configured = sPoint[group].configured;
    }
}

} // namespace ladder
