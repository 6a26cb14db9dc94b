// What every block core does before and after its algorithm.

#include <blocks/Alarms.h>
#include <blocks/FBAccess.h>
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>
#include <blocks/Shell.h>

#include <cmath>

namespace blocks {

namespace {

/// Out of service, no alarm is active and nobody has to acknowledge anything. ALARM_SUM goes on
/// showing the block alarm.
void enterOutOfService(const Block& block) {
    for (std::uint16_t i = 0; i < block.type.numberOfParameters; ++i) {
        const Parameter* parameter = block.type.find(i);
        if (!parameter || parameter->alert == Alert::None)
            continue;
        std::uint8_t* record = parameter->place(block, i);
        record[0] = ACKNOWLEDGED;
        if (parameter->alert != Alert::Block || !block.type.keepsBlockAlarmState)
            record[1] = CLEAR_REPORTED;
    }
    block.dynamicArea.updateEvt.unacknowledged = ACKNOWLEDGED; // also where it is no alert
    block.dynamicArea.updateEvt.state = UPDATE_REPORTED;
    if (AlarmSummary* summary = alarmSummaryOf(block)) {
        summary->current &= BLOCK_ALARM;
        summary->unreported &= BLOCK_ALARM;
        summary->unacknowledged = 0;
    }
    shellSide.FbsClrAllBlkAlerts(block.slot);
}

} // namespace

AlarmSummary* alarmSummaryOf(const Block& block) {
    const std::uint16_t index = block.type.alarmSum;
    return index ? reinterpret_cast<AlarmSummary*>(block.type.find(index)->place(block, index))
                 : nullptr;
}

void markStaticChange(const Block& block) {
    sBlockInfoNonStatic[block.slot].staticChanged = 1;
}

void reportUpdate(const Block& block, std::uint16_t relativeIndex) {
    const std::uint16_t index = block.type.updateEvt;
    if (index == 0)
        return;
    block.dynamicArea.updateEvt = {UNACKNOWLEDGED, UPDATE_NOT_REPORTED, shellSide.ReadAppTime(),
                                   block.staticArea.stRev, relativeIndex};
    if (reportsAlerts())
        shellSide.FbsAlertNotifyReq(AlertMessage::UpdateEvent, index, block.slot);
}

void markOutputs(const Block& block, std::uint8_t status) {
    for (std::uint16_t i = 0; const Parameter* parameter = block.type.find(i); ++i)
        if (parameter->role == Role::Output)
            *parameter->place(block, i) = status;
}

float filtered(float previous, float input, float timeConstant, float dt) {
    const float weight = timeConstant / dt;
    if (!(weight > 0) || !std::isfinite(previous))
        return input;
    if (std::isinf(weight))
        return previous;
    return static_cast<float>((previous * weight + input) / (weight + 1.0));
}

namespace execution {

bool staysOutOfService(const Block& block) {
    return block.dynamicArea.modeInput.previousTarget == OOS && block.staticArea.mode.target == OOS;
}

void calculateMode(const Block& block) {
    ModeCalcInput& input = block.dynamicArea.modeInput;
    input.faultState = sRsPrmUsed.faultState;
    input.resourceState = sRsPrmUsed.rsState;
    if (ModeCalc(input, block.staticArea.mode))
        markStaticChange(block);
}

void reportErrors(const Block& block, std::uint16_t errors) {
    BlockDynamic& d = block.dynamicArea;
    const std::uint16_t before = d.blockErr;
    if (block.type.blockAlm)
        tellHosts(
            block, names::BLOCK_ALM,
            BlkAlmProcessing(before, errors, d.pendingErrors, d.blockAlm,
                             block.type.blockAlarmInSummary ? alarmSummaryOf(block) : nullptr));
    if (!((before ^ errors) & ERR_OUT_OF_SERVICE) || !block.type.alertsFollowService)
        return;
    if (errors & ERR_OUT_OF_SERVICE)
        enterOutOfService(block);
    else if (block.staticArea.stRev != d.updateEvt.staticRevision)
        reportUpdate(block, 0);
}

void registerDefaults(const Block& block, const BlockHeader* kept) {
    const BlockType& type = block.type;
    block.staticArea.mode.permitted = type.modes;
    block.staticArea.header = kept ? *kept
                                   : BlockHeader{.tag = Text<32>::of(""),
                                                 .ddMember = 0,
                                                 .ddItem = type.ddItem,
                                                 .ddRevision = type.ddRevision,
                                                 .profile = type.profile,
                                                 .profileRevision = type.profileRevision,
                                                 .executionTime = type.executionTime,
                                                 .periodOfExecution = type.periodOfExecution,
                                                 .numberOfParameters = type.numberOfParameters,
                                                 .nextBlock = 0,
                                                 .startOfViews = 20047u + 6u * block.slot,
                                                 .numberOfView3 = 1,
                                                 .numberOfView4 = 1};
}

void disableAlarms(const Block& block) {
    if (AlarmSummary* summary = alarmSummaryOf(block))
        summary->disabled = block.type.alarmsDisabled;
}

} // namespace execution

} // namespace blocks
