/*
 * Prints a device's alerts as they arrive at the group address. A first session reads the links to
 * learn from which FDA addresses alerts are sent; a second stays open for parameter names and
 * acknowledgements. A notification from such an address is decoded by its object index, printed,
 * and then confirmed with the event parameters it came with. This goes on until a signal is held.
 */
#include "Alerts.h"

#include "Application.h"
#include <APShell/BlockVfd.h>
#include <HseOd/FmsPdus.h>
#include <blocks/AlarmReports.h>

#include <ctime>
#include <iomanip>
#include <set>
#include <sstream>

namespace hsehost {
namespace {

using namespace shell;

// Offsets from the first alert object, so the order matters.
enum AlertObject { ANALOG_ALERT, DISCRETE_ALERT, UPDATE_ALERT };

/// A time of the application, which counts from 1972.
std::string textOfTime(std::uint64_t ticks) {
    // Neither 1970 nor 1971 is a leap year: 730 days of 86400 s make 63072000 s after the Unix
    // epoch.
    constexpr std::time_t SECONDS_BEFORE_1972 = 2 * 365 * 86400;
    const std::time_t seconds = SECONDS_BEFORE_1972 + ticks / TICKS_PER_MS / 1000;
    std::tm time{};
    localtime_r(&seconds, &time);
    return (std::ostringstream() << std::put_time(&time, "%F %T")).str();
}

/// The parameter that an alert is about, and what it says.
struct Report {
    std::uint32_t relativeIndex;
    std::string text;
};

template <typename Alarm>
Report reportOfAlarm(const Alarm& alarm, std::string value) {
    return {alarm.relativeIndex,
            (blocks::AlertMessage{alarm.head.messageType} == blocks::AlertMessage::Cleared
                 ? "clear, "
                 : "active, ") +
                value};
}

// The object index alone decides how the bytes are read. Whatever is not one of the three offsets
// is taken for a device status alert.
Report reportOf(std::uint32_t object, Bytes alert) {
    switch (object - ALERT_OBJECTS.first) {
    case ANALOG_ALERT: {
        const auto alarm = answered<AnalogAlert>(alert);
        return reportOfAlarm(alarm, (std::ostringstream() << "value " << alarm.value.get()).str());
    }
    case DISCRETE_ALERT: {
        const auto alarm = answered<DiscreteAlert>(alert);
        return reportOfAlarm(alarm, "value " + std::to_string(alarm.value) + ", subcode " +
                                        std::to_string(alarm.subcode));
    }
    case UPDATE_ALERT: {
        const auto event = answered<UpdateAlert>(alert);
        return {event.relativeIndex, "changed, revision " + std::to_string(event.staticRevision)};
    }
    default: {
        const auto alarm = answered<DeviceStatusAlert>(alert);
        return reportOfAlarm(alarm, "subcode " + std::to_string(alarm.subcode));
    }
    }
}

// Head and report are read from the same first byte on. The block's index plus the report's
// relative index is the parameter whose name is printed.
void print(const Application& blocks, std::uint32_t object, Bytes alert) {
    const auto head = answered<AlertHead>(alert);
    const Report report = reportOf(object, alert);
    std::printf("%s  %s  priority %u  %s\n", textOfTime(head.timeStamp).c_str(),
                blocks.nameOf(head.block + report.relativeIndex).c_str(), head.priority,
                report.text.c_str());
    tools::flush();
}

/// In a session of its own, which gives the management VFD's VCR back to the other hosts.
std::set<std::uint32_t> addressesOfAlerts(const Device& device) {
    Session session(device);
    const Application blocks(session);
    std::set<std::uint32_t> addresses;
    for (const auto& [index, link] : blocks.readLinks())
        if (link.service == LinkService::Alert)
            addresses.insert(blocks.fdaAddressOf(link));
    return addresses;
}

} // namespace

void showAlerts(const Device& device) {
    constexpr std::chrono::milliseconds QUIET_TIME(500);
    Endpoint group = Endpoint::inGroup(device.address, hse::FMS_PORT);
    // Read once: links that change while this runs are not noticed.
    const std::set<std::uint32_t> addresses = addressesOfAlerts(device);
    Session session(device);
    const Application blocks(session);
    while (!tools::holdSignals()) {
        // The end is set before the first message and not moved by later ones, so a busy group
        // does not put off the signal check.
        for (const auto end = Clock::now() + QUIET_TIME; const auto message = group.receive(end);) {
            if (message->header.service != hse::FMS_EVENT_NOTIFICATION ||
                !addresses.contains(message->header.fdaAddress))
                continue;
            const auto event = answered<hse::EventParameters>(message->parameters);
            print(blocks, event.index, Bytes(message->parameters).subspan(sizeof event));
            try {
                session.ask(hse::FUNCTION_BLOCK_VFD, hse::FMS_ACKNOWLEDGE_EVENT_NOTIFICATION,
                            bytesOf(event));
            } catch (const Refusal&) { // another host was quicker
            }
        }
        // Gives the session a request in each round, even when no alert comes.
        session.ask(hse::FUNCTION_BLOCK_VFD, hse::FDA_IDLE, {});
    }
}

} // namespace hsehost
