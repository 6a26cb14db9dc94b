// What every block core does before and after its algorithm.

#include <blocks/Alarms.h>
#include <blocks/FBAccess.h>
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>
#include <blocks/Shell.h>

#include <cmath>
#include <utility>

namespace blocks {

namespace {

/// Whether hosts have still to be told of what outlives the step out of service: of an event, or of
/// an error of the block.
bool awaitsReport(const Block& block, Alert kind, const AlarmHead& record) {
    switch (kind) {
    case Alert::Block:
        // A raise that no host has been told of yet must survive the step, or its report would be
        // lost.
        return block.type.keepsBlockAlarmState || record.state == ACTIVE_NOT_REPORTED;
    case Alert::Update:
    case Alert::DeviceStatus:
        return record.state == UPDATE_NOT_REPORTED && reportsAlerts();
    default:
        return false;
    }
}

/// Out of service, no limit alarm is active and nobody has to acknowledge anything.
void enterOutOfService(const Block& block) {
    for (std::uint16_t i = 0; i < block.type.numberOfParameters; ++i) {
        const Parameter* parameter = block.type.find(i);
        // The numbers may have gaps, so a missing parameter does not end the loop.
        if (!parameter || parameter->alert == Alert::None)
            continue;
        auto& record = *reinterpret_cast<AlarmHead*>(parameter->place(block, i));
        // What is kept loses only its demand for an acknowledgement; its state and time stay for
        // the report.
        if (awaitsReport(block, parameter->alert, record))
            record.unacknowledged = ACKNOWLEDGED;
        else
            endAlarm(record);
    }
    // The loop above passes over an update event that is not declared as an alert, so its record
    // is ended here.
    const std::uint16_t update = block.type.updateEvt;
    if (update != 0 && block.type.find(update)->alert == Alert::None) // which no host is told of
        endAlarm(reinterpret_cast<AlarmHead&>(block.dynamicArea.updateEvt));
    if (AlarmSummary* summary = alarmSummaryOf(block)) {
        // The block alarm may outlast the step, so its bit stays in the summary unless the type
        // clears everything.
        const std::uint16_t shown = block.type.clearsSummary ? 0 : BLOCK_ALARM;
        summary->current &= shown;
        summary->unreported &= shown;
        summary->unacknowledged = 0;
    }
}

} // namespace

AlarmSummary* alarmSummaryOf(const Block& block) {
    // Index 0 stands for a type without an alarm summary; callers must expect a null pointer.
    const std::uint16_t index = block.type.alarmSum;
    return index ? reinterpret_cast<AlarmSummary*>(block.type.find(index)->place(block, index))
                 : nullptr;
}

void reportUpdate(const Block& block, std::uint16_t relativeIndex) {
    if (block.type.updateEvt == 0)
        return;
    // Overwrites the event before, reported or not. The revision is read here, so a caller has to
    // count it up first.
    block.dynamicArea.updateEvt = {UNACKNOWLEDGED, UPDATE_NOT_REPORTED, shellSide.ReadAppTime(),
                                   block.staticArea.stRev, relativeIndex};
}

void markOutputs(const Block& block, std::uint8_t status) {
    for (std::uint16_t i = 0; const Parameter* parameter = block.type.find(i); ++i)
        if (parameter->role == Role::Output)
            *parameter->place(block, i) = status;
}

float filtered(float previous, float input, float timeConstant, float dt) {
    // With a time constant of 3 and a dt of 1 the weight is 3: from 10, an input of 20 gives (10 *
    // 3 + 20) / 4 = 12.5.
    const float weight = timeConstant / dt;
    // A previous value of -0 or one that is not finite means that there is nothing to filter from
    // yet, so the input is taken as it is.
    const bool hasBegun = std::isfinite(previous) && !(previous == 0 && std::signbit(previous));
    // Written as a negation so that a NaN weight, as from 0 / 0, also passes the input through.
    if (!(weight > 0) || !hasBegun)
        return input;
    // A dt of 0 with a positive time constant ends here: no time has passed, so the value holds.
    if (std::isinf(weight))
        return previous;
    const auto next = static_cast<float>((previous * weight + input) / (weight + 1.0));
    return next + 0.0f; // takes the sign from a 0: that one is measured
}

namespace execution {

bool staysOutOfService(const Block& block) {
    return block.dynamicArea.modeInput.previousTarget == OOS && block.staticArea.mode.target == OOS;
}

void calculateMode(const Block& block) {
    ModeCalcInput& input = block.dynamicArea.modeInput;
    // Taken afresh at each call, so a resource state that is set only for a moment, as in
    // restFunctionBlock, reaches the calculation.
    input.faultState = sRsPrmUsed.faultState;
    input.resourceState = sRsPrmUsed.rsState;
    ModeCalc(input, block.staticArea.mode);
}

void reportErrors(const Block& block, std::uint16_t errors) {
    BlockDynamic& d = block.dynamicArea;
    // Comes before the step out of service, so that enterOutOfService sees a raise made just now
    // and keeps it for its report.
    if (block.type.blockAlm)
        BlkAlmProcessing(errors, d.namedErrors, d.blockAlm,
                         block.type.blockAlarmInSummary ? alarmSummaryOf(block) : nullptr);
    if (!block.type.alertsFollowService)
        return;
    // blockErr must still hold the errors from before this call; the difference to the new ones
    // shows the step into or out of service.
    const bool rested = d.blockErr & ERR_OUT_OF_SERVICE;
    if ((errors & ERR_OUT_OF_SERVICE) && !rested)
        enterOutOfService(block);
    if (block.staticArea.mode.actual == OOS)
        return;
    // A block may also have been out of service between two executions.
    const bool returns = std::exchange(d.changedOutOfService, 0) || rested;
    // Many changes made out of service give one event: if the last event had revision 7 and three
    // writes have led to 10, hosts get a single event with 10 and index 0. An unchanged revision
    // gives none.
    if (returns && block.staticArea.stRev != d.updateEvt.staticRevision)
        reportUpdate(block, 0);
}

void registerDefaults(const Block& block, const BlockHeader* kept) {
    const BlockType& type = block.type;
    block.staticArea.mode.permitted = type.modes;
    // A header that is handed in is taken whole, with its tag and next block. Otherwise the type's
    // defaults apply, with views 6 indexes apart from slot to slot: slot 2 starts at 20047 + 12 =
    // 20059.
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
    // A type without a summary has nothing to disable.
    if (AlarmSummary* summary = alarmSummaryOf(block))
        summary->disabled = block.type.alarmsDisabled;
}

} // namespace execution

} // namespace blocks
