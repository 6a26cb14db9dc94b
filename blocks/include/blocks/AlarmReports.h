// What hosts are told of the alarms and events of a block.
//
// The parameter's record is the owner of an alarm's state. What the hosts have still to be told
// follows from it, and from the VCR through which they were last told that the alarm is active. The
// block keeps both, so they outlive a restart and reach the partner. A block that changes a record
// asks for nothing: the shell finds out, sends the report and brings the answer.
#pragma once

#include <blocks/Instances.h>

namespace blocks {

enum class AlertMessage : std::uint8_t { None = 0, UpdateEvent = 1, Cleared = 2, Raised = 3 };

/// An alarm or event parameter of an instance.
struct Alarm {
    std::uint8_t slot = NO_SLOT;
    std::uint8_t place = 0;      ///< among the alarms and events of its block
    std::uint16_t parameter = 0; ///< relative index
    std::uint16_t priority = 0;  ///< relative index; 0: it has the lowest one that is reported
    Alert kind = Alert::None;    ///< None: there is no such alarm
};

/// The alarms and events of the block that a slot holds now, in the order of their parameters.
std::array<Alarm, MOST_ALARMS> declaredAlarms(std::uint8_t slot);

inline constexpr std::uint8_t LOWEST_REPORTED_PRIORITY = 2;
std::uint8_t priorityOf(const Alarm& alarm);

struct AlarmReport {
    AlertMessage message = AlertMessage::None;
    std::uint64_t timeStamp = 0;
    std::uint16_t code = 0; ///< subcode, or static revision

    explicit operator bool() const { return message != AlertMessage::None; }
    bool operator==(const AlarmReport&) const = default;
};

/// What the hosts behind a VCR have still to be told; 0 stands for no host.
AlarmReport untold(const Alarm& alarm, std::uint16_t vcr);
/// Whether hosts have to hear of the alarm's end: one may take it for active, or there are some
/// behind the VCR, and an operator has to acknowledge it.
bool endMatters(const Alarm& alarm, std::uint16_t vcr);

/// The report goes out through the VCR.
void noteSent(const Alarm& alarm, const AlarmReport& report, std::uint16_t vcr);
/// A host confirmed the report. That changes the record only if it still says the same.
void noteConfirmed(const Alarm& alarm, const AlarmReport& report);
/// There is no host that could confirm the report, or acknowledge the alarm: it counts as done.
void noteUnheard(const Alarm& alarm, const AlarmReport& report);

} // namespace blocks
