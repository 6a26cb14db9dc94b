// The Modbus configuration block, MBCF: the settings of the Modbus slave, which starts anew with
// them when ON_APPLY is written. The block does that at its next execution, in any mode, and shows
// it for ten seconds; on a STANDBY, where no block executes, it is done at once.

#include <blocks/ModbusBlocks.h>

#include <Platform/Crc.h>
#include <Platform/Rtos.h>
#include <Redund/ModbusControls.h>
#include <blocks/FBAccess.h>
#include <blocks/Instances.h>
#include <blocks/Types.h>
#include <bsp/KeptMemory.h>

#include <blocks/names/Transfer.h>

#include <optional>

namespace blocks {

NV_GLOBAL_STATIC std::uint8_t ucMBCFBlkPos;
NV_GLOBAL_STATIC std::uint16_t uiTimeout;
ModbusSide modbusSide;

template <>
struct TypeOf<SlaveAddresses> : RecordType<263, SlaveAddresses, Text<16>, Text<16>, Text<16>,
                                           Text<16>, Text<16>, Text<16>, std::uint8_t, std::uint8_t,
                                           std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t> {
};

namespace {

using namespace names;

constexpr std::uint32_t SHOWN_MS = 10000;
constexpr std::uint32_t LAST_BAUD_RATE = 10;
constexpr std::uint16_t LEAST_TIMEOUT_MS = 200;

/// The tick of the apply that ON_APPLY shows; none while that asks for one. It tells of this
/// module's slave, so neither a restart nor the partner gets it.
std::optional<std::uint32_t> appliedAt;

template <std::uint32_t Value>
FBWriteResult always(BlockWrite& write) {
    write.target<be32>() = Value;
    return WRITE_DONE;
}

FBWriteResult baudRate(BlockWrite& write) {
    return write.value<be32>() <= LAST_BAUD_RATE ? write.store()
                                                 : always<STANDARD_BAUD_RATE>(write);
}

template <typename T>
FBWriteResult zeroOrOne(BlockWrite& write) {
    write.target<T>() = write.value<T>() != 0;
    return WRITE_DONE;
}

FBWriteResult parity(BlockWrite& write) {
    return write.storeIf(write.value<be32>() <= PARITY_NONE, WRITE_DONE);
}

FBWriteResult timeout(BlockWrite& write) {
    uiTimeout = std::max<std::uint16_t>(write.value<be16>(), LEAST_TIMEOUT_MS);
    write.target<be16>() = uiTimeout;
    return WRITE_DONE;
}

struct Mbcf {
    using Static = MbcfStatic;
    using Dynamic = BlockDynamic;

    static constexpr Parameter parameters[] = {
        parameter<&Static::media>(MEDIA, always<0>, VIEW_4),
        parameter<&Static::masterSlave>(MASTER_SLAVE, always<1>, VIEW_4),
        parameter<&Static::deviceAddress>(DEVICE_ADDRESS, rules::range<1, 247>, VIEW_4),
        parameter<&Static::baudRate>(BAUD_RATE, baudRate, VIEW_4),
        parameter<&Static::stopBits>(STOP_BITS, zeroOrOne<be32>, VIEW_4),
        parameter<&Static::parity>(PARITY, parity, VIEW_4).means<ModbusParity>(),
        parameter<&Static::timeout>(TIMEOUT, timeout, VIEW_4),
        parameter<&Static::numberRetransmissions>(NUMBER_RETRANSMISSIONS, rules::any, VIEW_4),
        parameter<&Static::slaveAddresses>(SLAVE_ADDRESSES, rules::any, VIEW_2),
        parameter<&Static::restartModbus>(RESTART_MODBUS, rules::any, VIEW_4),
        parameter<&Static::timeToRestart>(TIME_TO_RESTART, rules::any, VIEW_4),
        parameter<&Static::rtsCts>(RTS_CTS, rules::any, VIEW_4),
        parameter<&Static::onApply>(ON_APPLY, zeroOrOne<std::uint8_t>, VIEW_4),
        parameter<&Static::checkCommStandBy>(CHECK_COMM_STAND_BY, rules::any, VIEW_4),
    };
    static_assert(parameters[ON_APPLY_INDEX - COMMON_PARAMETERS].name == ON_APPLY);

    static void initialised(Run<Mbcf>& run, FBInitKind kind) {
        appliedAt.reset();
        ucMBCFBlkPos = kind == FBInitKind::Delete ? 0 : run.slot;
        if (kind == FBInitKind::PowerUp)
            return;
        ucNeedTransfNVGStat = 1;
        if (kind == FBInitKind::Delete)
            return modbusSide.mbcfDeleted();
        run.s.mode = {AUTO, AUTO, OOS | AUTO, AUTO};
        modbusControls().RedSetModbusControlsInDefault();
        modbusControls().RedSetRedCheckCommSby(run.s.checkCommStandBy);
    }

    static void written(Run<Mbcf>& run, std::uint16_t relativeIndex) {
        const ParameterName name = run.type.find(relativeIndex)->name;
        if (name == MEDIA)
            modbusControls().RedSetUsingModbusSerialAndTCP();
        if (name == MASTER_SLAVE)
            modbusControls().RedClearModMaster();
        if (name == CHECK_COMM_STAND_BY)
            modbusControls().RedSetRedCheckCommSby(run.s.checkCommStandBy);
        if (name == ON_APPLY)
            takeRequest(run);
    }

    static void takeRequest(Run<Mbcf>& run) {
        appliedAt.reset();
        if (!run.s.onApply)
            return;
        ucMBCFBlkPos = run.slot;
        if (modbusControls().RedIfLocalStateNotActive()) {
            modbusSide.MbcfOnApply(run.slot, run.s);
            run.s.onApply = 0;
        }
    }

    static void run(Run<Mbcf>&) {}

    static void after(Run<Mbcf>& run) {
        if (!run.s.onApply) {
            appliedAt.reset();
        } else if (!appliedAt) {
            appliedAt = RTOS_GetTicks();
            modbusSide.MbcfOnApply(run.slot, run.s);
            modbusControls().RedIncrementLocalOnApply_Rev();
        } else if (RTOS_GetTicks() - *appliedAt > SHOWN_MS) {
            writeInternally(run.slot, ON_APPLY_INDEX, std::uint8_t{0});
        }
    }
};

/// Null unless the slot holds a block of that type.
template <typename Static>
const Static* staticAreaAt(std::uint8_t slot, std::uint8_t type) {
    const bool there = isOccupied(slot) && sBlockInfoStatic[slot].type == type;
    return there ? static_cast<const Static*>(&blockAt(slot).staticArea) : nullptr;
}

} // namespace

constinit const BlockType kMbcfBlock = blockType<Mbcf>({
    .mnemonic = "MBCF",
    .purpose = "settings of the Modbus slave",
    .ddItem = 0x00020344,
    .profile = 0x802A,
    .profileRevision = 0x0101,
    .executionTime = 32,
    .maximum = 1,
    .blockClass = BlockClass::FBIo,
});

// --- for the slave -------------------------------------------------------------------------------

const MbcfStatic* modbusSettings() {
    return staticAreaAt<MbcfStatic>(ucMBCFBlkPos, MBCF_TYPE);
}

std::uint32_t crcOfModbusSettings() {
    std::uint32_t crc = 0;
    const auto add = [&](const auto&... fields) {
        ((crc = crc32_buffer_update(&fields, sizeof fields, crc)), ...);
    };
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        if (const auto* s = staticAreaAt<MbcfStatic>(slot, MBCF_TYPE))
            add(s->deviceAddress, s->baudRate, s->stopBits, s->parity);
        if (const auto* s = staticAreaAt<MbssStatic>(slot, MBSS_TYPE))
            add(s->localModMap, s->floatIds, s->integerIds, s->booleanIds);
    }
    return crc;
}

} // namespace blocks
