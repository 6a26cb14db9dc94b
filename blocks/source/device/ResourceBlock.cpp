// The resource block: the device as a host sees it, and the source of what every other block reads
// in sRsPrmUsed.
//
// It knows only OOS and Auto. While it is out of service every block is. It runs first in every
// macrocycle, so that the others find its values of the same macrocycle.

#include "framework/InternalLinks.h"
#include <Platform/FloodProtection.h>
#include <Platform/Hardware.h>
#include <Platform/NvRam.h>
#include <blocks/Alarms.h>
#include <blocks/FBAccess.h>
#include <blocks/Mirrored.h>
#include <blocks/ResourceBlock.h>
#include <blocks/names/Device.h>
#include <bsp/KeptMemory.h>
#include <bsp/Settings.h>
#include <rackio/Downloads.h>
#include <rackio/PowerSupply.h>

namespace blocks {

// Every execution of the block sets these anew.
NV_COLDZ RsPrmUsed sRsPrmUsed;

NV_COLDZ std::uint8_t ucSchedOverFlow;
NV_COLDZ std::uint32_t ulMinMCycleCalculated;

// The partner takes over with the same identity and tuning.
NV_GLOBAL_STATIC std::uint8_t ucInitPrm;
NV_GLOBAL_STATIC be32 ulRManufId;
NV_GLOBAL_STATIC be16 uiRDevType;
NV_GLOBAL_STATIC std::uint8_t ucFastSchedule;
NV_GLOBAL_STATIC std::uint8_t ucOptimizLevel;
NV_GLOBAL_STATIC std::uint8_t ucNumBlksSeq;

std::uint8_t ucLinkSetState = RS_ONLINE;
std::uint32_t ulTimeoutDownlInProgress;

namespace {

settings::Number simulateJumper(
    "simulate-jumper", "0",
    "1 when the jumper is fitted that lets hosts simulate the inputs of function blocks");

/// TEST_RW: a value of each simple data type, for hosts to try reading and writing with.
struct TestValues {
    std::uint8_t boolean;
    std::int8_t integer8;
    be16s integer16;
    be32s integer32;
    std::uint8_t unsigned8;
    be16 unsigned16;
    be32 unsigned32;
    befloat floatingPoint;
    Text<32> visibleString;
    Text<32> octetString;
    std::array<std::uint8_t, 7> date;
    std::array<std::uint8_t, 6> timeOfDay;
    std::array<std::uint8_t, 6> timeDifference;
    bits16 bitString;
    be64 timeValue;
};

} // namespace

template <>
struct TypeOf<TestValues>
    : RecordType<85, TestValues, Opaque<TYPE_BOOLEAN, 1>, std::int8_t, be16s, be32s, std::uint8_t,
                 be16, be32, befloat, Opaque<TYPE_VISIBLE_STRING, 32>, Text<32>,
                 Opaque<TYPE_DATE, 7>, Opaque<TYPE_TIME_OF_DAY, 6>, Opaque<TYPE_TIME_DIFFERENCE, 6>,
                 bits16, be64> {};

namespace {

using namespace names;

/// FEATURES: what may be selected in FEATURE_SEL
constexpr std::uint16_t SUPPORTED_FEATURES = 0x838E;
constexpr std::uint16_t SELECTED_FEATURES = 0x8100;
/// RES_OPTS
constexpr std::uint16_t FAST_SCHEDULE = 1 << 0;

constexpr std::uint8_t MAXIMUM_NOTIFY = 4;
constexpr std::uint32_t TWENTY_SECONDS = 640000; // 1/32 ms
constexpr std::uint32_t DOWNLOAD_TIMEOUT = 120;  // s

struct ResourceStatic : BlockStatic {
    Text<32> ddResource = Text<32>::of("");
    std::uint8_t devRev = PRODUCT_DEV_REV;
    std::uint8_t ddRev = PRODUCT_DD_REV;
    bits16 hardTypes = 0;
    bits16 features = SUPPORTED_FEATURES;
    bits16 featureSel = SELECTED_FEATURES;
    bits16 cycleType = 0x0007;
    bits16 cycleSel = 0;
    be32 minCycleT = 0;
    be16 memorySize = 0;
    be32 nvCycleT = 0;
    be32 shedRcas = TWENTY_SECONDS;
    be32 shedRout = TWENTY_SECONDS;
    std::uint8_t maxNotify = MAXIMUM_NOTIFY;
    std::uint8_t limNotify = 0;
    be32 confirmTime = TWENTY_SECONDS;
    std::uint8_t writeLock = UNLOCKED;
    AlarmSummary alarmSum{0, 0, 0, 0};
    bits16 ackOption = 0;
    std::uint8_t writePri = 0;
    be16 itkVer = 6;
    bits16 resOpts = 0;
    std::uint8_t optimLevel = 3;
};

struct ResourceDynamic : BlockDynamic {
    std::uint8_t rsState = RS_START;
    TestValues testRw{.visibleString = Text<32>::of(""), .octetString = Text<32>::of("")};
    std::uint8_t restart = RESTART_RUN;
    befloat freeSpace = 0.0f;
    befloat freeTime = 0.0f;
    std::uint8_t faultState = FAULT_STATE_CLEAR;
    std::uint8_t setFstate = 1;
    std::uint8_t clrFstate = 1;
    DiscreteAlarm writeAlm{};
    bits16 resStatus = 0;
    be32 minMcycle = 0;

    std::uint8_t supplyFailed = 0; ///< a failed power supply of a rack set the fault state
    std::uint8_t openGuards = 0;   ///< guarded parameters that take the next write
};

using ResourceBlock = BlockOf<ResourceStatic, ResourceDynamic>;

// --- the board -----------------------------------------------------------------------------------

/// Whether the jumper is fitted that lets blocks simulate.
bool RdSimulateJumper() {
    static const bool fitted = simulateJumper.value() != 0;
    return fitted;
}

[[noreturn]] void FbsWaitDeviceReset() {
    HrdwShutdownNow();
}

/// The next start is a factory start.
[[noreturn]] void CallDefaultProcedure() {
    HrdwEraseNVRamSignature();
    HrdwShutdownNow();
}

// --- writes --------------------------------------------------------------------------------------

be32& manufacturer(const Block&, std::uint16_t) {
    return ulRManufId;
}
be16& deviceType(const Block&, std::uint16_t) {
    return uiRDevType;
}

FBWriteResult writeRestart(BlockWrite& write) {
    const auto result = rules::range<RESTART_RUN, RESTART_FACTORY>(write);
    if (result != WRITE_DONE)
        return result;
    switch (write.value<std::uint8_t>()) {
    case RESTART_DEFAULTS:
        FBDefault();
        break;
    case RESTART_PROCESSOR:
        FbsWaitDeviceReset();
    case RESTART_FACTORY:
        CallDefaultProcedure();
    }
    return WRITE_DONE;
}

/// SET_FSTATE and CLR_FSTATE: 2 is the order, and they always read as 1.
template <std::uint8_t State>
FBWriteResult orderFaultState(BlockWrite& write) {
    ResourceBlock resource{write.block};
    const auto order = write.value<std::uint8_t>();
    if (order != 1 && order != 2)
        return WRITE_OUT_OF_RANGE;
    if (order == 1)
        return WRITE_DONE;
    if (State == FAULT_STATE_SET && !(resource.s.featureSel & FEATURE_FAULT_STATE))
        return WRITE_BAD_INDEX;
    resource.d.faultState = State;
    resource.d.supplyFailed = 0;
    return WRITE_DONE;
}

/// Taking the lock away is an alarm, setting it again clears the alarm.
FBWriteResult writeLock(BlockWrite& write) {
    ResourceBlock resource{write.block};
    const auto lock = write.value<std::uint8_t>();
    const bool locks = lock == LOCKED && (resource.s.featureSel & FEATURE_SOFT_WRITE_LOCK);
    if (lock != UNLOCKED && !locks)
        return WRITE_BAD_INDEX;
    resource.s.writeLock = lock;
    setDiscreteAlarm(resource, {resource.d.writeAlm, resource.s.writePri, resource.s.ackOption},
                     lock, !locks);
    return WRITE_DONE;
}

/// RES_STATUS: announces a download of the block configuration or ends it. Hosts give the order in
/// the first octet, as the bit or as its number.
FBWriteResult writeStatus(BlockWrite& write) {
    ResourceBlock resource{write.block};
    const std::uint8_t order = write.data.empty() ? 0 : write.data[0];
    const bool announces = order == DOWNLOADING || order == InvBitString(DOWNLOADING);
    if (order != 0 && !announces)
        return WRITE_READ_ONLY;
    if (!announces)
        IOSEndDownload(IO_BLOCKS);
    else if (!IOSIsDownloading(IO_BLOCKS))
        IOSIniDownload(IO_BLOCKS);
    resource.d.resStatus.set(DOWNLOADING, announces);
    ulTimeoutDownlInProgress = 0;
    return WRITE_DONE;
}

// --- the block -----------------------------------------------------------------------------------

struct Resource {
    using Static = ResourceStatic;
    using Dynamic = ResourceDynamic;
    using Run = blocks::Run<Resource>;
    static constexpr bool quietOutOfService = true;

    /// Reading the mode does not change it.
    static constexpr auto common =
        commonWith(parameter<&BlockStatic::mode>(MODE_BLK, rules::modeRecord, VIEW_1 | VIEW_3));
    static constexpr Parameter parameters[] = {
        parameter<&ResourceDynamic::rsState>(RS_STATE, rules::readOnly, VIEW_1 | VIEW_3)
            .means<ResourceState>(),
        parameter<&ResourceDynamic::testRw>(TEST_RW, rules::any),
        parameter<&ResourceStatic::ddResource>(DD_RESOURCE, rules::readOnly),
        elsewhere<be32, manufacturer>(MANUFAC_ID, true,
                                      rules::guarded<&ResourceDynamic::openGuards, 1>, VIEW_4),
        elsewhere<be16, deviceType>(DEV_TYPE, true, rules::guarded<&ResourceDynamic::openGuards, 2>,
                                    VIEW_4),
        parameter<&ResourceStatic::devRev>(DEV_REV, rules::readOnly, VIEW_4),
        parameter<&ResourceStatic::ddRev>(DD_REV, rules::readOnly, VIEW_4),
        kGrantDeny,
        parameter<&ResourceStatic::hardTypes>(HARD_TYPES, rules::readOnly, VIEW_4),
        parameter<&ResourceDynamic::restart>(RESTART, writeRestart).means<Restart>(),
        parameter<&ResourceStatic::features>(FEATURES, rules::readOnly, VIEW_4).means<Feature>(),
        parameter<&ResourceStatic::featureSel>(FEATURE_SEL, rules::masked<SUPPORTED_FEATURES>,
                                               VIEW_2)
            .means<Feature>(),
        parameter<&ResourceStatic::cycleType>(CYCLE_TYPE, rules::readOnly, VIEW_4),
        parameter<&ResourceStatic::cycleSel>(CYCLE_SEL, rules::any, VIEW_2),
        parameter<&ResourceStatic::minCycleT>(MIN_CYCLE_T, rules::readOnly, VIEW_4),
        parameter<&ResourceStatic::memorySize>(MEMORY_SIZE, rules::readOnly, VIEW_4),
        parameter<&ResourceStatic::nvCycleT>(NV_CYCLE_T, rules::readOnly, VIEW_2),
        parameter<&ResourceDynamic::freeSpace>(FREE_SPACE, rules::readOnly, VIEW_2),
        parameter<&ResourceDynamic::freeTime>(FREE_TIME, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&ResourceStatic::shedRcas>(SHED_RCAS, rules::any, VIEW_2),
        parameter<&ResourceStatic::shedRout>(SHED_ROUT, rules::any, VIEW_2),
        parameter<&ResourceDynamic::faultState>(FAULT_STATE, rules::readOnly, VIEW_1 | VIEW_3)
            .means<FaultState>(),
        parameter<&ResourceDynamic::setFstate>(SET_FSTATE, orderFaultState<FAULT_STATE_SET>),
        parameter<&ResourceDynamic::clrFstate>(CLR_FSTATE, orderFaultState<FAULT_STATE_CLEAR>),
        parameter<&ResourceStatic::maxNotify>(MAX_NOTIFY, rules::readOnly, VIEW_4),
        parameter<&ResourceStatic::limNotify>(LIM_NOTIFY, rules::range<0, MAXIMUM_NOTIFY>, VIEW_2),
        parameter<&ResourceStatic::confirmTime>(CONFIRM_TIME, rules::any, VIEW_2),
        parameter<&ResourceStatic::writeLock>(WRITE_LOCK, writeLock, VIEW_2).means<WriteLock>(),
        kUpdateEvent,
        kBlockAlarm,
        parameter<&ResourceStatic::alarmSum>(
            ALARM_SUM, rules::alarmSummary<DISCRETE_ALARM | BLOCK_ALARM>, VIEW_1 | VIEW_3),
        parameter<&ResourceStatic::ackOption>(ACK_OPTION,
                                              rules::masked<DISCRETE_ALARM | BLOCK_ALARM>, VIEW_4),
        parameter<&ResourceStatic::writePri>(WRITE_PRI, rules::range<0, 15>, VIEW_4),
        parameter<&ResourceDynamic::writeAlm>(WRITE_ALM, rules::alarm<DISCRETE_ALARM>)
            .reports(Alert::Write, WRITE_PRI),
        parameter<&ResourceStatic::itkVer>(ITK_VER, rules::readOnly, VIEW_4),
        parameter<&ResourceStatic::resOpts>(RES_OPTS, rules::masked<FAST_SCHEDULE>, VIEW_4),
        parameter<&ResourceStatic::optimLevel>(OPTIM_LEVEL, rules::range<0, 3>, VIEW_4),
        parameter<&ResourceDynamic::resStatus>(RES_STATUS, writeStatus, VIEW_1),
        parameter<&ResourceDynamic::minMcycle>(MIN_MCYCLE, rules::readOnly, VIEW_1)};

    static std::uint8_t mode(Run& run) { return run.s.mode.target & OOS ? OOS : AUTO; }

    /// While the resource runs, its state is that of its links.
    static void updateState(Run& run) {
        run.d.rsState = mode(run) == OOS ? std::uint8_t{RS_STANDBY} : ucLinkSetState;
    }

    static void publish(Run& run) {
        sRsPrmUsed.shedRcas = run.s.shedRcas;
        sRsPrmUsed.shedRout = run.s.shedRout;
        sRsPrmUsed.featureSel = run.s.featureSel;
        sRsPrmUsed.writeLock = run.s.writeLock;
        sRsPrmUsed.faultState = run.d.faultState;
        sRsPrmUsed.rsState = run.d.rsState;
        sRsPrmUsed.simulate = RdSimulateJumper() ? SIMULATION_ENABLED : SIMULATION_DISABLED;
        ucDoSProtectionActive = (run.s.featureSel & FEATURE_FLOOD_PROTECTION) != 0;
        SetOptimLevel(run.s.optimLevel, static_cast<std::uint8_t>(run.s.resOpts));
    }

    /// Hosts that ask for reports from now on want no list of what was written before.
    static void forgetUpdates() {
        for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
            if (isOccupied(slot))
                blockAt(slot).dynamicArea.updateEvt.state = UPDATE_REPORTED;
    }

    static void makerDefaults(Run& run) { run.s.mode.target = AUTO; }

    static void initialised(Run& run, FBInitKind kind) {
        if (kind == FBInitKind::New || kind == FBInitKind::DefaultsKeepingHeader) {
            ulRManufId = PRODUCT_MANUFAC_ID;
            uiRDevType = PRODUCT_DEV_TYPE;
        }
        run.d.rsState = RS_START;
        run.d.restart = RESTART_RUN;
        publish(run);
    }

    static void before(Run& run) {
        countMacrocycle();
        run.d.restart = RESTART_RUN;
        updateState(run);
    }

    /// A failed power supply of a rack sets the fault state and its return clears it, unless the
    /// fault state was set by hand.
    static void run(Run& run) {
        const bool failed = !IsRackStatusPS_EnableInOut();
        if (failed && run.d.faultState == FAULT_STATE_CLEAR) {
            run.d.faultState = FAULT_STATE_SET;
            run.d.supplyFailed = 1;
        } else if (!failed && run.d.supplyFailed) {
            run.d.faultState = FAULT_STATE_CLEAR;
            run.d.supplyFailed = 0;
        }
    }

    static void after(Run& run) {
        if (run.d.faultState == FAULT_STATE_SET)
            run.errors |= ERR_FAULT_STATE_SET;
        if (ucSchedOverFlow) {
            run.errors |= ERR_OTHER;
            for (const ScheduleOverload overload : {OVERLOAD_MACROCYCLE, OVERLOAD_PROCESSOR})
                run.d.resStatus.set(overload, ucSchedOverFlow & overload);
        }
        run.d.minMcycle = ulMinMCycleCalculated;
        publish(run);
        if (sRsPrmUsed.simulate == SIMULATION_ENABLED)
            run.errors |= ERR_SIMULATE_ACTIVE;
    }

    static void written(Run& run, std::uint16_t relativeIndex) {
        if (run.type.find(relativeIndex)->name == MODE_BLK)
            updateState(run);
        const bool reported = reportsAlerts();
        publish(run);
        if (!reported && reportsAlerts())
            forgetUpdates();
    }
};

} // namespace

constinit const BlockType kResourceBlock = blockType<Resource>({
    .mnemonic = "RES",
    .purpose = "the device: features, restart, write lock, alarms",
    .ddItem = 0x80020AF0,
    .profile = 0x0133,
    .profileRevision = 0x0101,
    .maximum = 1,
    .atFirstStart = 1,
    .blockClass = BlockClass::Rs,
    .alarmsDisabled = DISCRETE_ALARM | BLOCK_ALARM,
    .fixedPeriod = true,
    .keepsBlockAlarmState = true,
    .tellsOfModule = true,
    .viewItem = 0x80020311,
});
static_assert(7 + std::size(Resource::parameters) == 46);

void publishResource() {
    Resource::Run run{blockAt(0)};
    run.d.resStatus.set(DOWNLOADING, IOSIsDownloading(IO_BLOCKS));
    Resource::updateState(run);
    Resource::publish(run);
}

void SetOptimLevel(std::uint8_t level, std::uint8_t options) {
    struct Tuning {
        std::uint8_t gap;
        std::uint8_t blocks;
    };
    const Tuning tuning = level == 1 ? Tuning{5, 5} : level == 2 ? Tuning{15, 10} : Tuning{30, 15};
    ucFastSchedule = options & FAST_SCHEDULE;
    ucOptimizLevel = tuning.gap;
    ucNumBlksSeq = tuning.blocks;
}

void TimerDownloadInProgress() {
    if (ulTimeoutDownlInProgress < DOWNLOAD_TIMEOUT)
        ++ulTimeoutDownlInProgress;
    else
        writeInternally(0, kResourceBlock.indexOf(RES_STATUS), std::uint8_t{0});
}

} // namespace blocks
