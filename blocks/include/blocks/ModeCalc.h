// Mode calculation and alarms, as every block core uses them.
#pragma once

#include <blocks/Block.h>

/// The one mode that a target names, 0 when it names none: ROut is 1 and OOS the highest.
std::uint8_t singleMode(std::uint8_t target);

/// Calculates the actual mode from the target, the permitted modes and the block's inputs, with
/// shedding. Answers whether the target changed.
bool ModeCalc(const ModeCalcInput& input, ModeBlock& mode);

/// Bits of STATUS_OPTS that every block with the option understands.
enum StatusOption : std::uint16_t {
    USE_UNCERTAIN_AS_GOOD = 1 << 2,
    TARGET_TO_MAN_IF_BAD_IN = 1 << 5,
    TARGET_TO_NEXT_IF_BAD_CAS_IN = 1 << 9,
};
/// Bits of CONTROL_OPTS, of a block that tracks.
enum ControlOption : std::uint16_t {
    TRACK_ENABLE = 1 << 7,
    TRACK_IN_MANUAL = 1 << 8,
};
/// A usable status is good, or uncertain where the block uses uncertain as good.
constexpr bool isUsable(std::uint8_t status, std::uint16_t statusOpts = 0) {
    return status >= ((statusOpts & USE_UNCERTAIN_AS_GOOD) ? UNCERTAIN : GOOD);
}

/// A limit alarm of a block, for one evaluation.
struct LimitAlarm {
    AlarmBit bit;
    FloatAlarm& alarm;
    std::uint8_t priority;
    float limit;
};

/// What to tell the alert service: nothing, or the message type.
enum class AlarmChange : std::uint8_t { None = 0, Cleared = 2, Raised = 3 };

/// Raises or clears a limit alarm by the value; the hysteresis is in the value's units.
AlarmChange AlarmProcessing(const LimitAlarm& limit, float value, float hysteresis,
                            AlarmSummary& summary, std::uint16_t ackOption);

/// Leaves nothing of an alarm that is disabled.
template <class Alarm>
void switchOff(AlarmBit bit, Alarm& alarm, AlarmSummary& summary) {
    alarm.unacknowledged = ACKNOWLEDGED;
    alarm.state = CLEAR_REPORTED;
    summary.current.set(bit, false);
    summary.unacknowledged.set(bit, false);
    summary.unreported.set(bit, false);
}

/// Reports one change of BLOCK_ERR through BLOCK_ALM; the others wait in `pending` for the next
/// executions. `summary` is null in a block without one.
AlarmChange BlkAlmProcessing(std::uint16_t oldErrors, std::uint16_t newErrors, bits16& pending,
                             DiscreteAlarm& alarm, AlarmSummary* summary);
