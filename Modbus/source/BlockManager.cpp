// The slave's life: idle after the start, made anew by every apply, and idle again when its block
// is deleted. Each change happens with preemption disabled and without a wait, so nobody sees half
// of one.

#include <Modbus/Modbus.h>

#include "CommPort.h"
#include "Gateway.h"
#include <1131/ConfigurationService.h>
#include <Platform/Hardware.h>
#include <Redund/ModbusControls.h>
#include <blocks/FBAccess.h>

#include <cstdio>

using namespace blocks;

namespace {

constexpr std::uint16_t PASSES_TO_POWER_UP_APPLY = 300;

/// Its threads outlive the program's static objects.
std::shared_ptr<CCommPort>& port = *new std::shared_ptr<CCommPort>;
std::uint16_t uiReadyToOnApply = 0;

void InitCommPort(const MbcfStatic& record) {
    if (port)
        port->TerminateModbusThreads();
    port = std::make_shared<CCommPort>(record);
}

void BlkOnApply(std::uint8_t slot, const MbcfStatic& record) {
    const PreemptionLock lock;
    modbusControls().RedResetModbusControlsAfterOnApply();
    ucMBCFBlkPos = slot;
    uiReadyToOnApply = 0; // a second apply would only throw the masters out
    modbus::BuildList();
    InitCommPort(record);
    port->CreateModbusThreads();
    uiTimeout = record.timeout;
}

void becomeIdle() {
    const PreemptionLock lock;
    if (!CBlockManager::threadsCreated())
        return;
    modbus::monitoredTags.clear();
    InitCommPort({});
}

/// In every pass of "Fcpi".
void applyAfterPowerUp() {
    if (uiReadyToOnApply == 0)
        return;
    switch (modbusControls().RedIsPowerUpOnApplyNecessary()) {
    case redund::PowerUpApply::NotYet:
        break;
    case redund::PowerUpApply::Necessary:
        if (--uiReadyToOnApply == 0)
            CBlockManager::SetOnApply();
        break;
    case redund::PowerUpApply::ComesFromPartner:
        uiReadyToOnApply = 0;
        break;
    }
}

} // namespace

void CreateModbusServices(StartKind start) {
    const bool firstStart = start == StartKind::Cold;
    if (firstStart)
        ucLocMapSS.fill(NO_LOCAL_MAP);
    InitCommPort({});
    uiReadyToOnApply = firstStart ? 0 : PASSES_TO_POWER_UP_APPLY;
    modbusSide = {BlkOnApply, becomeIdle, modbus::MbssGetValue};
    afterFcpiPass = applyAfterPowerUp;
}

void announceModbus() {
    const std::string path = modbus::linePath();
    if (path.empty())
        std::printf("%-20s no line: name one with --modbus-line=\n", "Modbus RTU");
    else
        std::printf("%-20s %s; waits for an MBCF block\n", "Modbus RTU", path.c_str());
}

void CBlockManager::SetOnApply() {
    const PreemptionLock lock; // the block may execute at once, and then counts its apply
    const auto found = std::ranges::find(sBlockInfoStatic, MBCF_TYPE, &BlockInfoStatic::type);
    // The module's own write: a lock against the hosts' writes must not keep the slave down.
    if (found != std::end(sBlockInfoStatic))
        writeInternally(static_cast<std::uint8_t>(found - sBlockInfoStatic), ON_APPLY_INDEX,
                        std::uint8_t{1});
    modbusControls().RedUpdateLocalOnApply_Rev();
}

bool CBlockManager::exists() {
    return port != nullptr;
}

bool CBlockManager::threadsCreated() {
    return port && port->hasThreads();
}
