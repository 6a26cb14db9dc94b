#include "show/Alerts.h"

#include "module/Neighbours.h"
#include <APShell/BlockVfd.h>
#include <HseOd/FmsPdus.h>
#include <blocks/AlarmReports.h>

#include <ctime>
#include <iomanip>
#include <sstream>

namespace hsehost {
namespace {

using namespace shell;
using blocks::Alert;

enum AlertObject { ANALOG_ALERT, DISCRETE_ALERT, UPDATE_ALERT };
const std::string ACTIVE = "active, ", CLEAR = "clear, ";

/// A time of the application, which counts from 1972.
std::string textOfTime(std::uint64_t ticks) {
    constexpr std::time_t SECONDS_BEFORE_1972 = 2 * 365 * 86400;
    const std::time_t seconds = SECONDS_BEFORE_1972 + ticks / TICKS_PER_MS / 1000;
    std::tm time{};
    localtime_r(&seconds, &time);
    return (std::ostringstream() << std::put_time(&time, "%F %T")).str();
}

std::string textOfValue(float value) {
    return (std::ostringstream() << "value " << value).str();
}
/// The alarm of a block names an error, and has no value.
std::string textOfDiscrete(Alert kind, unsigned value, unsigned subcode) {
    const std::string number = "subcode " + std::to_string(subcode);
    return kind == Alert::Block ? number + "(" + nameOfBlockError(subcode) + ")"
                                : "value " + std::to_string(value) + ", " + number;
}

/// From where a module's alerts come. It is asked in a session of its own: when that ends, other
/// hosts can have its VCR for the management VFD.
std::array<Address, 2> sendersOf(const Device& device) {
    Session session(device);
    return addressesOf(device, session);
}

/// The alarms of a module for as long as a session with it lasts.
class Alarms {
public:
    /// `shown` has the last line of each alarm, which the module may send again.
    Alarms(const Device& device, std::map<std::string, std::string>& shown)
        : _senders(sendersOf(device)), _session(device), _blocks(_session), _shown(shown) {}

    /// Prints what a host has confirmed already: active alarms, and the ends of those that are
    /// shown as active. The module still repeats the others.
    void showConfirmed() {
        for (const Block& block : std::vector(_blocks.blocks())) // they may change meanwhile
            for (std::uint16_t i = 0; const auto* parameter = block.type->find(i); ++i)
                if (parameter->alert >= Alert::Lo && parameter->alert <= Alert::Write &&
                    parameter->alert != Alert::Update)
                    showIfConfirmed(block, i, *parameter);
    }

    /// Prints and confirms an alert. Answers false for another module's.
    bool take(const Message& message) {
        if (message.header.service != hse::FMS_EVENT_NOTIFICATION)
            return true;
        if (std::ranges::count(_senders, message.sender) == 0)
            return false;
        const auto event = answered<hse::EventParameters>(message.parameters);
        showAlert(event.index - ALERT_OBJECTS.first,
                  Bytes(message.parameters).subspan(sizeof event));
        try {
            _session.ask(hse::FUNCTION_BLOCK_VFD, hse::FMS_ACKNOWLEDGE_EVENT_NOTIFICATION,
                         bytesOf(event));
        } catch (const Refusal&) { // another host was quicker
        }
        return true;
    }

    /// Keeps the session open. Answers false when the module was away: alerts may be lost, too.
    bool idle() {
        const auto patience = Clock::now() + REPETITION;
        _session.idle();
        return Clock::now() < patience;
    }

private:
    void showIfConfirmed(const Block& block, std::uint16_t index,
                         const blocks::Parameter& parameter) {
        Buffer value;
        try {
            value = _session.read(application(block.index + index));
        } catch (const Refusal&) { // a download has just deleted the block
            return;
        }
        const auto alarm = answered<blocks::AlarmHead>(value);
        const bool isActive = alarm.state == blocks::ACTIVE_REPORTED;
        const bool isOver = alarm.state <= blocks::CLEAR_REPORTED &&
                            _shown[_blocks.nameOf(block.index + index)].find(ACTIVE) != ACTIVE.npos;
        if (!isActive && !isOver)
            return;
        const std::uint16_t priority = block.type->indexOf(parameter.priority);
        const bool isAnalog = parameter.type == &blocks::TypeOf<blocks::FloatAlarm>::value;
        show(block.index + index, alarm.timeStamp,
             priority ? _session.read(application(block.index + priority)).at(0)
                      : blocks::LOWEST_REPORTED_PRIORITY,
             (isActive ? ACTIVE : CLEAR) +
                 (isAnalog
                      ? textOfValue(answered<blocks::FloatAlarm>(value).value)
                      : textOfDiscrete(parameter.alert,
                                       answered<blocks::DiscreteAlarm>(value).value, alarm.code)));
    }

    void showAlert(std::uint32_t kind, Bytes alert) {
        const auto show = [this](const auto& one, const std::string& text) {
            const AlertHead& head = one.head;
            this->show(head.block + one.relativeIndex, head.timeStamp, head.priority, text);
        };
        const auto showAlarm = [&](const auto& alarm, const std::string& text) {
            const bool isClear =
                blocks::AlertMessage{alarm.head.messageType} == blocks::AlertMessage::Cleared;
            show(alarm, (isClear ? CLEAR : ACTIVE) + text);
        };
        if (kind == ANALOG_ALERT) {
            const auto alarm = answered<AnalogAlert>(alert);
            showAlarm(alarm, textOfValue(alarm.value));
        } else if (kind == DISCRETE_ALERT) {
            const auto alarm = answered<DiscreteAlert>(alert);
            showAlarm(alarm,
                      textOfDiscrete(Alert{alarm.head.standardType}, alarm.value, alarm.subcode));
        } else if (kind == UPDATE_ALERT) {
            const auto event = answered<UpdateAlert>(alert);
            show(event, "changed, revision " + std::to_string(event.staticRevision));
        } else {
            const auto alarm = answered<DeviceStatusAlert>(alert);
            showAlarm(alarm, "subcode " + std::to_string(alarm.subcode));
        }
    }

    /// Blocks may have been made, renamed or deleted meanwhile.
    std::string nameOf(std::uint32_t index) {
        if (!_blocks.owner(index) || _blocks.hasChanged(_blocks.nameOf(index)))
            _blocks.refresh();
        return _blocks.nameOf(index);
    }

    void show(std::uint32_t index, std::uint64_t time, unsigned priority, const std::string& text) {
        const std::string name = nameOf(index);
        const std::string line =
            textOfTime(time) + "  " + name + "  priority " + std::to_string(priority) + "  " + text;
        if (std::exchange(_shown[name], line) == line)
            return;
        std::printf("%s\n", line.c_str());
        tools::flush();
    }

    const std::array<Address, 2> _senders;
    Session _session;
    Application _blocks;
    std::map<std::string, std::string>& _shown;
};

} // namespace

void showAlerts(const Address& module) {
    constexpr std::chrono::milliseconds QUIET_TIME(500);
    Endpoint group = Endpoint::inGroup(module, hse::FMS_PORT);
    Device known = identify(module);
    std::map<std::string, std::string> shown;
    std::vector<Message> others; // alerts of neighbours, or of the partner that acts now
    const auto hear = [&](Alarms& alarms, std::chrono::milliseconds pause) {
        const auto end = Clock::now() + QUIET_TIME;
        while (const auto message = group.receive(std::min(end, Clock::now() + pause)))
            if (!alarms.take(*message))
                others.push_back(*message);
    };
    const auto find = [&] { return findActing(module, known); };
    followModule(find, [&](const Device& device, bool& follows) {
        Alarms alarms(device, shown);
        for (const Message& message : std::exchange(others, {}))
            alarms.take(message);
        hear(alarms, std::chrono::milliseconds(1)); // what has waited may be old: the module knows
        alarms.showConfirmed();
        follows = true;
        while (!tools::isInterrupted()) {
            hear(alarms, QUIET_TIME);
            if (!alarms.idle() || (!others.empty() && !acts(identify(device.address))))
                return;
            others.clear();
        }
    });
}

} // namespace hsehost
