// Taking a download over, at the end of a scan or at the next start.
//
// It is put in force in one go, without a call that lets another thread run: no scan, no exchange
// with the 1131 flexible block and no new download meets half of it. Then the I/O server learns of
// its modules, and serves those before for as long as it needs. Of the data areas a download keeps
// what it names, unless it belongs to another project.
//
// Power may fail in the middle. The staging record then still says that it is committed, and the
// next start does everything again before it runs the program. Each step can be repeated; the
// identity, which tells that a project is new, is put in force after the old data are gone.

#include <1131/LadderHW.h>

#include "engine/SaveValues.h"
#include <1131/BlockPlaces.h>
#include <1131/ModbusAccess.h>
#include <1131/Supervision.h>
#include <Platform/Hardware.h>
#include <Platform/Log.h>
#include <Platform/Traceback.h>
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>

#include <algorithm>
#include <bit>

using namespace ladder;

namespace {

constexpr std::uint32_t BYTES_CODE_HEAD = 130; ///< that the tool counts as part of a program

/// Another project begins on empty data. Inputs keep what the rack has read.
void clearData(const StagedDownload& staged) {
    nvol1131.B.fill(BOOL_OFF);
    nvol1131.LS.fill(0);
    nvol1131.LD.fill(0);
    nvol1131.FS.fill(0);
    nvol1131.FD.fill(0);
    for (std::size_t group = 0; group < NUM_LOCAL_GROUPS; ++group)
        if (!staged.sPoint[group].configured || !staged.sPoint[group].input)
            nvol1131.sPoint[group].bits = 0;
}

/// An output that the project does not keep is off. Groups that it brings back still have what they
/// had when it dropped them, and those that were inputs what was read there. The program sees what
/// the blocks have on from its first scan on.
void dropOutputs(const StagedDownload& staged) {
    const bool tellsPoints = staged.tellsWhatStays(COMMAND_KEEP_POINTS);
    for (std::size_t group = 0; group < NUM_LOCAL_GROUPS; ++group) {
        SPoint& point = nvol1131.sPoint[group];
        if (!staged.sPoint[group].configured || staged.sPoint[group].input)
            continue;
        if (!point.configured || point.input)
            point.bits = 0;
        if (tellsPoints)
            point.bits &= staged.aucRetainPointMask[group];
        point.bits |= IOSOutputsOfBlocks(group);
    }
}

template <typename Area, typename Values>
void takeValues(Area& area, const Values& values) {
    for (std::size_t i = 0; i < area.size(); ++i)
        if (values.given[i])
            area[i] = values.value[i];
}

template <typename Value>
std::uint32_t bitsOf(Value value) {
    if constexpr (std::is_floating_point_v<Value>)
        return std::bit_cast<std::uint32_t>(value);
    else
        return value;
}

template <typename Area, typename Kept>
void clearUnlessKept(Area& area, const Kept& kept) {
    for (std::size_t i = 0; i < area.size(); ++i)
        if (!kept[i])
            area[i] = 0;
}

std::uint32_t timeOfTwoScans() {
    constexpr std::uint32_t LEAST_MS = 1000, MOST_MS = 8000; // hosts wait for 10 s
    const std::uint32_t scan =
        std::max<std::uint32_t>(ladderGetActualMacrocyle(), nvol1131.sVar1131.ulBackgroundTime);
    return std::clamp(std::min(scan, MOST_MS) * 2, LEAST_MS, MOST_MS);
}

/// The first entries of a bit map name channels; the others bools.
template <typename Map>
void findModbusChannels(Map& map) {
    for (std::size_t i = 1; i <= LAST_MODBUS_CHANNEL; ++i)
        map[i].channel = CLadder::Scan_sChannel(map[i].item).value_or(NO_INDEX);
}

} // namespace

bool CLadderHW::takesDownloads() {
    return awaitActivation() && !redundancy().RedDeviceRoleIsSecondary();
}

HostResult CLadderHW::commitDownload(const HostLink& link, std::uint32_t hostStamp) {
    if (!takesDownloads())
        return LADDER_FAILED;
    if (!staged.isOf(link)) {
        if (!staged.admitsCommit(link))
            return LADDER_FAILED;
        nvol1131.sVar1131.ulHostStamp = hostStamp;
        return LADDER_DONE;
    }
    staged.noteUse();
    if (staged.lacksModules()) {
        UdpLogMsg("Download refused: its modules have not all come");
        return LADDER_FAILED;
    }
    const std::uint16_t firstEdge = firstEdgeMemory(staged);
    std::optional<Fault> fault =
        staged.programWords == 0 ? findFault(activeProgram(), Form::Prepared, firstEdge)
                                 : findFault(std::span(staged.program).first(staged.programWords),
                                             Form::Downloaded, firstEdge);
    if (fault) {
        LogTracebackEvent(TRACEBACK_LADDER, fault->position, HrdwGetThreadID(), "1131Error B",
                          __LINE__);
        UdpLogMsg("Download refused at word %u: %s", fault->position, fault->reason);
        return LADDER_FAILED;
    }
    staged.ulHostStamp = hostStamp;
    _patience = timeOfTwoScans();
    staged.commit();
    return LADDER_DONE;
}

void CLadderHW::commitAtOnce() {
    _patience = timeOfTwoScans();
    staged.commitAtOnce();
}

bool CLadderHW::awaitActivation() {
    constexpr std::uint32_t ROUND_MS = 10;
    for (; staged.state() == DownloadState::Committed && _patience >= ROUND_MS;
         _patience -= ROUND_MS)
        RTOS_Sleep(ROUND_MS);
    return staged.state() != DownloadState::Committed;
}

bool CLadderHW::mayTakeOverDownload() const {
    return !IOSIsDownloading(IO_BLOCKS) || staged.leavesProjectAsItIs();
}

void CLadderHW::CheckNewDownload() {
    if (staged.state() != DownloadState::Committed)
        return;
    if (staged.bringsOnlyValues()) {
        writeValues();
    } else {
        activate();
        redundancy().RedSetEndOf1131Download();
    }
    if (staged.declaresModules)
        BuildIOSConfigTable();
    bsp::orderStores();
    staged.discard();
}

/// As any host's write does: the partner gets the values, and stays ready to take over.
void CLadderHW::writeValues() {
    const auto write = [](DataKind kind, const auto& values) {
        for (std::uint16_t i = 0; i < values.given.size(); ++i)
            if (values.given[i])
                writeHostsValue({kind, i}, bitsOf(values.value[i]));
    };
    write(DATA_LS, staged.LS);
    write(DATA_FS, staged.FS);
    write(DATA_BOOL, staged.internalBools);
    nvol1131.sVar1131.ulHostStamp = staged.ulHostStamp;
}

void CLadderHW::activate() {
    // What a slot had to hold before is not read again: its points may be frozen.
    for (std::size_t slot = 0; slot < staged.ucModuleIdDWL.size(); ++slot)
        if (staged.ucModuleIdDWL[slot] != nvol1131.ucModuleIdDWL[slot]) {
            nvol1131.ucModuleIdHW[slot] = 0xFF;
            areModuleIdsOutdated = true;
        }
    takeProgram();
    const bool keepsData = staged.isOfSameProject();
    if (staged.hasSession)
        staged.dropModulesLeftOut();
    staged.carryLiveValues(keepsData);
    if (!keepsData)
        clearData(staged);
    takeValues(nvol1131.LS, staged.LS);
    takeValues(nvol1131.FS, staged.FS);
    redundancy().RedSetLS_TransferencePending();
    redundancy().RedSetFS_TransferencePending();
    takeValues(nvol1131.B, staged.internalBools);
    if (staged.tellsWhatStays(COMMAND_KEEP_LD))
        clearUnlessKept(nvol1131.LD, staged.keepLD);
    if (staged.tellsWhatStays(COMMAND_KEEP_FD))
        clearUnlessKept(nvol1131.FD, staged.keepFD);
    if (staged.tellsWhatStays(COMMAND_KEEP_B))
        clearUnlessKept(nvol1131.B, staged.keepB);
    dropOutputs(staged);

    findModbusChannels(staged.sModBusDI);
    findModbusChannels(staged.sModBusDO);
    nvol1131.sVar1131.ucMaxRackActive = staged.ucMaxRack;
    nvol1131.sVar1131up.uiNumIntBool =
        static_cast<std::uint16_t>(staged.internalBools.given.count());
    const std::optional<SNumIO> io = blockUnder(staged.sNumIO, staged.declaresBlock);
    if (io) {
        leavePlacesFor({*io, staged.sIOLocator});
    } else {
        if (staged.sNumIO.counts() != nvol1131.sNumIO.counts())
            nvol1131.sMirrorVars = {}; // its entries change their meaning
        if (blocks::isLadderBlockDeclared())
            staged.sIOLocator = nvol1131.sIOLocator; // which tell the data of its links
    }
    bsp::orderStores();
    staged.putInForce();
    if (!keepsData)
        saveAnalogOutputs(); // what its program will drive does not go on
    followModuleRecords();
    dropLowHalves();
    if (io)
        blocks::FB1131TakeNumIO(*io);
    if (staged.lists[TAG_BLOCKS].hasBegun())
        tagsReplaced();
}

/// Prepares the program that came and lets it run from the next scan on; without one the program in
/// force goes on. The temporary bools of its edges count as the configuration's, and are kept.
void CLadderHW::takeProgram() {
    const std::span<const be16> before = activeProgram();
    std::span<be16, PROGRAM_WORDS> program = activeProgram();
    if (staged.programWords != 0) {
        program = freeProgram();
        Pre_Process_opcode(std::span(staged.program).first(staged.programWords), program);
        SRunState& state = nvol1131.sVar1131;
        state.ulLastBuffer = state.ulActiveBuffer; // the next scan sees that the program is new
        state.ulActiveBuffer = state.ulActiveBuffer ? FLAG_OFF : FLAG_ON;
        nvol1131.sVar1131up.ulBytesCode = staged.programWords * 2 + BYTES_CODE_HEAD;
    }
    staged.uiRangeBoolTemp = rangeOfTemporaryBools(program, staged);
    load(program, staged);
    newEdges =
        carryEdges(before, firstEdgeMemory(nvol1131.sVar1131), program, firstEdgeMemory(staged),
                   nvol1131.sVar1131.ulRun && staged.isOfSameProject());
    for (int i = firstEdgeMemory(staged); i < results().firstBool(); ++i)
        staged.keepB.set(i);
    UdpLogMsg("TempBool = %d ", static_cast<int>(staged.uiRangeBoolTemp));
}
