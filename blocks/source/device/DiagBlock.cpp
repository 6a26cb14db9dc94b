// The diagnostics block: the execution time of one chosen block, what the factory wrote into the
// module, and how new blocks start.
//
// No schedule needs to run it: its mode follows the target whenever it is read.

#include "device/Console.h"
#include <Platform/Eeprom.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <blocks/names/Device.h>
#include <bsp/KeptMemory.h>

namespace blocks {

struct FactoryRecord {
    Text<5> hardwareRevision;
    be32 deviceSerialNumber;
    be32 mainBoardSerialNumber;
};
NV_GLOBAL_STATIC FactoryRecord sRDiagStaticFactory;

namespace {

using namespace names;

constexpr std::uint8_t NOTHING_MEASURED = 255;

struct DiagStatic : BlockStatic {
    Text<5> firmwareRev = Text<5>::of(" 3.01");
    std::uint8_t initPrm = 0;
};

struct DiagDynamic : BlockDynamic {
    Text<32> exeTimeTag = Text<32>::of("");
    befloat exeTime = 0.0f; ///< the one of the three that was asked for last
    std::uint8_t pubSubStatus = 0;
    std::uint8_t linkSelection = 0;
    be16 linkNumber = 0;
    std::uint8_t linkStatus = 0;
    std::uint8_t linkRecover = 0;
    std::uint8_t savingConfig = 0;

    std::uint8_t openGuards = 0; ///< guarded parameters that take the next write
};

ModeBlock& currentMode(const Block& block, std::uint16_t) {
    ModeBlock& mode = block.staticArea.mode;
    const bool outOfService = (mode.target & OOS) || sRsPrmUsed.rsState == RS_STANDBY;
    mode.actual = outOfService ? OOS : AUTO;
    block.dynamicArea.blockErr.set(ERR_OUT_OF_SERVICE, outOfService);
    return mode;
}

template <float RsPrmUsed::* Time>
befloat& measured(const Block& block, std::uint16_t) {
    return parameters::memberOf<&DiagDynamic::exeTime>(block) = sRsPrmUsed.*Time;
}

template <float RsPrmUsed::* Time>
constexpr Parameter executionTime(ParameterName name) {
    return elsewhere<befloat, measured<Time>>(name, false, rules::readOnly, VIEW_1 | VIEW_3);
}

template <typename T, T FactoryRecord::* Member>
T& fromFactory(const Block&, std::uint16_t) {
    return sRDiagStaticFactory.*Member;
}

template <std::uint8_t Guard>
FBWriteResult writeFactoryValue(BlockWrite& write) {
    const FBWriteResult result = rules::guarded<&DiagDynamic::openGuards, Guard>(write);
    if (result == WRITE_DONE)
        ucNeedTransfNVGStat = 1;
    return result;
}

template <typename T, T FactoryRecord::* Member, std::uint8_t Guard>
constexpr Parameter factoryValue(ParameterName name) {
    return elsewhere<T, fromFactory<T, Member>>(name, false, writeFactoryValue<Guard>, VIEW_2);
}

/// One of the choices from 0 to Last.
template <std::uint8_t Last>
FBWriteResult choice(BlockWrite& write) {
    return write.value<std::uint8_t>() <= Last ? write.store() : WRITE_BAD_INDEX;
}

/// Measures the block with that tag from now on.
FBWriteResult writeExeTimeTag(BlockWrite& write) {
    sRsPrmUsed.measuredSlot = FBFindTag(write.data).value_or(NOTHING_MEASURED);
    sRsPrmUsed.minimumTime = std::numeric_limits<float>::max();
    sRsPrmUsed.maximumTime = sRsPrmUsed.lastTime = 0.0f;
    return write.store();
}

struct Diag {
    using Static = DiagStatic;
    using Dynamic = DiagDynamic;
    using Run = blocks::Run<Diag>;

    static constexpr auto common = commonWith(
        elsewhere<ModeBlock, currentMode>(MODE_BLK, true, rules::modeRecord, VIEW_1 | VIEW_3));
    static constexpr Parameter parameters[] = {
        parameter<&DiagDynamic::exeTimeTag>(EXE_TIME_TAG, writeExeTimeTag, VIEW_4),
        executionTime<&RsPrmUsed::minimumTime>(MIN_EXE_TIME),
        executionTime<&RsPrmUsed::lastTime>(CUR_EXE_TIME),
        executionTime<&RsPrmUsed::maximumTime>(MAX_EXE_TIME),
        factoryValue<Text<5>, &FactoryRecord::hardwareRevision, 1>(HW_REV),
        parameter<&DiagStatic::firmwareRev>(FIRMWARE_REV, rules::readOnly, VIEW_2),
        factoryValue<be32, &FactoryRecord::deviceSerialNumber, 2>(DEV_SN),
        factoryValue<be32, &FactoryRecord::mainBoardSerialNumber, 4>(MAIN_BOARD_SN),
        parameter<&DiagStatic::initPrm>(INIT_PRM, choice<2>, VIEW_2),
        parameter<&DiagDynamic::pubSubStatus>(PUB_SUB_STATUS, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&DiagDynamic::linkSelection>(LINK_SELECTION, choice<2>),
        parameter<&DiagDynamic::linkNumber>(LINK_NUMBER, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&DiagDynamic::linkStatus>(LINK_STATUS, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&DiagDynamic::linkRecover>(LINK_RECOVER, choice<1>),
        kBlockAlarm,
        parameter<&DiagDynamic::savingConfig>(SAVING_CONFIG, rules::readOnly),
    };

    static void run(Run&) {}

    static void initialised(Run& run, FBInitKind kind) {
        sRsPrmUsed.measuredSlot = NOTHING_MEASURED;
        if (kind == FBInitKind::PowerUp)
            ucInitPrm = run.s.initPrm;
        if (kind == FBInitKind::New)
            run.s.initPrm = ucInitPrm; // which outlives the block
        if (kind == FBInitKind::New && sRDiagStaticFactory.deviceSerialNumber == 0)
            sRDiagStaticFactory = {Text<5>::of(""), HrdwGetSerialNumber(), 0};
        registerBlockCommands();
    }

    static void written(Run& run, std::uint16_t relativeIndex) {
        if (run.type.find(relativeIndex)->name == INIT_PRM)
            ucInitPrm = run.s.initPrm;
    }
};

} // namespace

constinit const BlockType kDiagBlock = blockType<Diag>({
    .mnemonic = "DIAG",
    .purpose = "diagnostics, and how new blocks start",
    .ddItem = 0x000201EA,
    .profile = 0x8018,
    .profileRevision = 0x0201,
    .maximum = 1,
    .atFirstStart = 1,
    .blockClass = BlockClass::Trd,
    .fixedPeriod = true,
    .keepsBlockAlarmState = true,
    .tellsOfModule = true,
});
static_assert(7 + std::size(Diag::parameters) == 23);

} // namespace blocks
