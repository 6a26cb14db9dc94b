// The hardware configuration: which I/O modules the function blocks use, and their part in the
// rack's module scan.
//
// A host declares the modules rack by rack. The block runs second in every macrocycle, before the
// blocks that use the modules. While the function blocks drive the module scan it writes the
// outputs of the last macrocycle and reads the inputs for this one. Out of service it stops the
// blocks' part in the scan, whoever drives it.
//
// A new configuration comes into use after two executions of the block, so that the output blocks
// can claim their points in between (rackio/Downloads.h).

#include <Platform/Log.h>
#include <blocks/ChannelServices.h>
#include <blocks/Instances.h>
#include <blocks/Mirrored.h>
#include <blocks/RackPoint.h>
#include <blocks/Resource.h>
#include <blocks/Types.h>
#include <blocks/names/Io.h>
#include <rackio/Downloads.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>
#include <rackio/ModuleScan.h>
#include <rackio/PowerSupply.h>
#include <rackio/ScanOwner.h>

#include <utility>

namespace blocks {

namespace {

using namespace names;

/// Racks whose modules can be declared.
constexpr std::uint8_t HC_RACKS = 15;

/// The types of a rack's modules.
using RackTypes = std::array<std::uint8_t, IO_LOCAL_SLOTS>;

struct HcStatic : BlockStatic {
    std::uint8_t remoteIo = 0;
};

struct HcDynamic : BlockDynamic {
    std::array<bits16, 4> moduleStatus{}; ///< of four racks each, a bit for a module that fails
};

/// Whether there was a scan since the start. Until then an execution makes none, but lets the
/// modules switch their outputs on.
bool _ucFirstScanDone = false;

template <typename... Values>
void log(const char* format, Values... values) {
    if (DBG_BLOCKS_MIOCFG)
        UdpLogMsg(format, values...);
}

void takePartInScan(bool stopped) {
    ucStopScanningIO = stopped;
    ucBlkInScanType = stopped ? BlockStop : InScan;
    ucBlkOutScanType = stopped ? BlockStop : OutScanMirror;
}

// --- declaring modules ---------------------------------------------------------------------------

std::uint8_t rackOf(std::uint16_t relativeIndex) {
    constexpr std::uint16_t IO_TYPE_R0_INDEX = 8;
    return static_cast<std::uint8_t>(relativeIndex - IO_TYPE_R0_INDEX);
}

RackTypes& ioTypes(const Block&, std::uint16_t relativeIndex) {
    static RackTypes types;
    for (std::uint8_t slot = 0; slot < types.size(); ++slot)
        types[slot] = sModuleInfo[rackOf(relativeIndex) * IO_SLOTS + slot].type;
    return types;
}

/// On a configuration in use the blocks leave a slot alone that the ladder uses for another module.
bool mayDeclare(std::uint8_t rack, std::uint8_t slot, std::uint8_t type) {
    const auto [holder, present] = chkRackSlot(rack, slot, IO_BLOCKS);
    const bool isLadders = holder == SlotHolder::Both || holder == SlotHolder::OtherClient;
    const bool may = IOSIsDownloading(IO_BLOCKS) || !getFlagHcBlkOnline() || type == IO_NONE ||
                     type == present || !isLadders;
    log(may ? "HCWRITE0 --> chkRackSlot[%d,%d] iotype=%d ucret=%d"
            : "HCWRITE1 --> chkRackSlot[%d,%d] iotype=%d ucret=%d JA USADO!!!!!",
        rack, slot, type, static_cast<int>(holder));
    return may;
}

/// A slot that is refused does not keep the others back.
FBWriteResult writeIoTypes(BlockWrite& write) {
    if (IMBRackType() == RACK_REMOTE_IO)
        return WRITE_REFUSED;
    if (write.block.staticArea.mode.target != OOS)
        return WRITE_WRONG_MODE;
    const auto [first, count] = write.parameter.type->range(write.subindex);
    if (count == 0 || write.data.size() != count)
        return WRITE_BAD_INDEX;
    FBWriteResult result = WRITE_DONE;
    const std::uint8_t rack = rackOf(write.relativeIndex);
    for (std::uint8_t i = 0; i < count; ++i) {
        const auto slot = static_cast<std::uint8_t>(first + i);
        if (mayDeclare(rack, slot, write.data[i]) && !HcSetModule(rack, slot, write.data[i]))
            result = WRITE_BAD_INDEX;
    }
    IOSBlocksChangeModules();
    ucNeedTransfNVGStat = 1; // also when the write counts as refused
    return result;
}

constexpr auto kIoTypes = [] {
    constexpr ParameterName names[HC_RACKS] = {IO_TYPE_R0,  IO_TYPE_R1,  IO_TYPE_R2,  IO_TYPE_R3,
                                               IO_TYPE_R4,  IO_TYPE_R5,  IO_TYPE_R6,  IO_TYPE_R7,
                                               IO_TYPE_R8,  IO_TYPE_R9,  IO_TYPE_R10, IO_TYPE_R11,
                                               IO_TYPE_R12, IO_TYPE_R13, IO_TYPE_R14};
    std::array<Parameter, HC_RACKS> racks;
    for (std::uint8_t rack = 0; rack < HC_RACKS; ++rack)
        racks[rack] = elsewhere<RackTypes, ioTypes>(names[rack], true, writeIoTypes, VIEW_4);
    return racks;
}();

// --- the block -----------------------------------------------------------------------------------

struct Hc {
    using Static = HcStatic;
    using Dynamic = HcDynamic;
    using Run = blocks::Run<Hc>;

    static constexpr Rows parameters{
        parameter<&HcStatic::remoteIo>(REMOTE_IO, rules::readOnly, VIEW_4),
        kIoTypes,
        elements<&HcDynamic::moduleStatus>(
            {MODULE_STATUS_R0_3, MODULE_STATUS_R4_7, MODULE_STATUS_R8_11, MODULE_STATUS_R12_14},
            rules::readOnly, VIEW_1 | VIEW_3),
        kUpdateEvent,
        kBlockAlarm,
    };

    // --- starts and the end ----------------------------------------------------------------------

    /// A new configuration begins without modules.
    static void initialised(Run&, FBInitKind kind) {
        if (kind != FBInitKind::New && kind != FBInitKind::DefaultsKeepingHeader)
            return;
        IOSClientJoins(IO_BLOCKS);
        log("HCInit --> iFirstTime mioclients=%d", ucMIOClients);
        const bool hostGoesOn = IOSIsDownloading(IO_BLOCKS);
        IOSIniDownload(IO_BLOCKS);
        IOSDelAllModule(IO_BLOCKS);
        sModuleInfo = {};
        if (!hostGoesOn)
            IOSEndDownload(IO_BLOCKS);
        ucStopScanningIO = 1;
        _ucFirstScanDone = false;
    }

    /// The blocks begin with the inputs of now. The outputs go on with what they had, or with their
    /// fault-state values where a block asked for that, before the modules may switch them on.
    static void powerUp(Run& run) {
        ucBlkOutScanType = OutScanPowerUp;
        ucBlkInScanType = InScan;
        _ucFirstScanDone = IOSPowerUpBlocks();
        log("HCInit --> iPowerUp mioclients=%d", ucMIOClients);
        ucStopScanningIO = run.s.mode.actual != AUTO;
    }

    /// Leaves the scan to the ladder, and the outputs in fault state where a block asked for that.
    static void remove(Run&) {
        IOSClientLeaves(IO_BLOCKS);
        log("HCInit --> iDestructor mioclients=%d ucCallMIOScan=%d", ucMIOClients,
            static_cast<int>(ucCallMIOScan));
        ucBlkOutScanType = OutScanPowerUp;
        IOSMIOScanOut();
        for (std::uint8_t rack = 0; rack < IO_RACKS; ++rack)
            for (std::uint8_t slot = 0; slot < IO_SLOTS; ++slot)
                HcSetModule(rack, slot, IO_NONE);
    }

    // --- execution -------------------------------------------------------------------------------

    /// Lets one execution pass after a change, then the configuration can come into use.
    static void waitonecycleandclear() {
        IOSHcBlockSeesConfiguration();
        const bool downloads = IOSIsDownloading(IO_BLOCKS), ladder = getFlagLadderNewDownload();
        if (const bool pending = awaitsThis())
            log("waitonecycleandclear0 --> ucFlagDownloadPending=%d BlockNewDownload =%d "
                "DownloadInProgress=%d getFlagLadderNewDownload()=%d",
                pending, getFlagBlkNewDownload(), downloads, ladder);
        else
            log("waitonecycleandclear1 --> BlockNewDownload =%d DownloadInProgress=%d "
                "getFlagLadderNewDownload()=%d",
                getFlagBlkNewDownload(), downloads, ladder);
    }
    static bool awaitsThis() { return IOSAwaitsHcBlock(IO_LADDER) || IOSAwaitsHcBlock(IO_BLOCKS); }

    static void before(Run&) {
        if (!awaitsThis())
            return;
        log("FBHcExe--> getFlagLadderNewDownload()=%d ucFBlkChangeIO=%d ucHcBlkChangeIO=%d",
            getFlagLadderNewDownload(), IOSIsDownloading(IO_BLOCKS), IOSAwaitsHcBlock(IO_BLOCKS));
        waitonecycleandclear();
    }

    static void run(Run&) {}

    static void scan() {
        if (_ucFirstScanDone) {
            IOSMIOScanOut();
            log("HCEXE - IOSMIOScanIn");
            IOSMIOScanIn();
        } else {
            _ucFirstScanDone = true;
            releaseOutputs();
        }
    }

    static void reportFailures(Run& run) {
        const ModuleFailures failures = HcGetModStatus();
        run.d.moduleStatus = failures.modules;
        run.errors |=
            (failures.inputs ? ERR_INPUT_FAILURE : 0) | (failures.outputs ? ERR_OUTPUT_FAILURE : 0);
    }

    /// The scan goes on in every mode: the ladder may have modules in it.
    static void after(Run& run) {
        if (!IsRackStatusPS_EnableInOut() && !execution::staysOutOfService(run)) {
            run.s.mode.actual = OOS;
            run.errors = ERR_INPUT_FAILURE | ERR_OUTPUT_FAILURE;
        }
        const bool stopped = run.s.mode.actual == OOS, wasStopped = ucStopScanningIO;
        takePartInScan(stopped);
        IOSHcBlockExecutes();
        if (ucCallMIOScan == ScanOwner::Blocks)
            scan();
        else if (wasStopped && !stopped)
            HcInOutScan(); // the ladder's next scan may come behind the first blocks
        if (!stopped)
            reportFailures(run);
    }
};

} // namespace

void putBackOutputs() {
    if (!isOccupied(ucHC_position))
        return;
    takePartInScan(blockAt(ucHC_position).staticArea.mode.target & OOS);
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (isOccupied(slot) && blockAt(slot).type.putBack)
            blockAt(slot).type.putBack(blockAt(slot));
}

void ClearIOBeforeMakeActive() {
    IOSForgetModules();
    if (!isOccupied(ucHC_position))
        return;
    takePartInScan(blockAt(ucHC_position).staticArea.mode.target & OOS);
    rebindBlocks();
    IOSHoldOutputsOfBlocks();
    HcInOutScan();
    if (!std::exchange(_ucFirstScanDone, true))
        releaseOutputs();
}

constinit const BlockType kHcBlock = blockType<Hc>({
    .mnemonic = "HC",
    .purpose = "the I/O modules of the rack",
    .ddItem = 0x000202AC,
    .profile = 0x8026,
    .periodOfExecution = 0,
    .maximum = 1,
    .blockClass = BlockClass::Trd,
    .keepsBlockAlarmState = true,
    .tellsOfModule = true,
});
static_assert(7 + Hc::parameters.size() == 29);

} // namespace blocks
