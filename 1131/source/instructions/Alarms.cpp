// Alarms on the limits of values, and on valves whose switches disagree with their command.

#include "instructions/LimitAlarm.h"
#include "instructions/Rows.h"

#include <algorithm>

namespace ladder {
namespace {

// --- limits --------------------------------------------------------------------------------------

struct TwoAlarms {
    struct Alarm {
        Bool out{"alarm"};
        FloatS in{"input"}, limit{"limit"};
        LongS type{ALARM_TYPE};
        FloatS hysteresis{"hysteresis"}, offset{"offset of limit"};
    };
    Alarm alarms[2];

    void disable() const { alarms[0].out = alarms[1].out = BOOL_OFF; }
    void run(const CLadder&) const {
        for (const Alarm& a : alarms)
            watchLimit(a.out, a.type, a.in, a.limit + a.offset, a.hysteresis);
    }
};

/// Two upper and two lower levels of one value. Reversed, setting and clearing change places.
struct FourLevels {
    struct Band {
        FloatS hysteresis{"hysteresis"}, offset{"offset of limit"};
    };
    Bool upper1{"alarm 1, upper"};
    Several<FloatS, 4> limit = each("limit");
    LongS reversed{"0 normal, 1 reversed"};
    Band band[4];
    Bool upper2{"alarm 2, upper"};
    FloatS in{"input"};
    Bool lower3{"alarm 3, lower"}, lower4{"alarm 4, lower"};

    void disable() const { upper1 = upper2 = lower3 = lower4 = BOOL_OFF; }
    void run(const CLadder&) const {
        watch(lower4, 3);
        watch(lower3, 2);
        watch(upper2, 1);
        watch(upper1, 0);
    }
    void watch(const Bool& alarm, std::size_t level) const {
        const bool upper = level < 2;
        const float threshold = limit[level] + band[level].offset;
        const float hysteresis = band[level].hysteresis;
        const bool beyond = upper ? in > threshold : in < threshold;
        const bool back = upper ? in < threshold - hysteresis : in > threshold + hysteresis;
        switchAlarm(alarm, reversed ? back : beyond, reversed ? beyond : back);
    }
};

// --- valves --------------------------------------------------------------------------------------

/// Which switch is on while the command is: the other one is while it is off.
enum OnSwitch { SWITCH_1, SWITCH_2 };

constexpr std::size_t DISCREPANCIES = 4;
using Discrepancies = std::array<bool, DISCREPANCIES>;
using Installed = Several<LongS, 2>;
using InstalledShown = Several<Bool, 2>;

std::uint32_t millisecondsOf(std::uint64_t seconds) {
    return static_cast<std::uint32_t>(
        std::min<std::uint64_t>(seconds * 1000, std::numeric_limits<std::uint32_t>::max()));
}

struct ValveSignals {
    struct Switch {
        Bool in{"switch"}, echo{"copy of switch"};
    };
    Bool command{"command"}, echo{"copy of the command"};
    Switch switches[2];

    /// Passes the signals on. Only switches that are installed take part.
    Discrepancies check(OnSwitch whenOn, const Installed& installed,
                        const InstalledShown& shown) const {
        echo = command;
        bool on[2], off[2];
        for (std::size_t i = 0; i < 2; ++i) {
            switches[i].echo = switches[i].in;
            installed[i] = installed[i] != 0;
            shown[i] = truth(installed[i]);
            on[i] = installed[i] && switches[i].in;
            off[i] = installed[i] && !switches[i].in;
        }
        return {command && off[whenOn], !command && off[1 - whenOn], on[0] && on[1],
                off[0] && off[1]};
    }
};

/// The alarm lasts as long as the discrepancy.
template <OnSwitch WhenOn>
struct Valve {
    ValveSignals signals;
    Bool alarm{"alarm"};
    Installed installed = each("1: the valve has switch");
    LongS delay{"delay in s"};
    Unread spare;
    LongD elapsed{OWN_MEMORY};
    InstalledShown shown = each("on: the valve has switch");

    void run(const CLadder& ladder) const {
        if (signals.check(WhenOn, installed, shown) == Discrepancies{}) {
            alarm = BOOL_OFF;
            elapsed = 0;
        } else if (elapsed == 0 || elapsed < millisecondsOf(delay)) {
            advance(elapsed, ladder);
        } else {
            alarm = BOOL_ON;
            elapsed = millisecondsOf(delay);
        }
    }
};

/// Each discrepancy has a delay of its own and then gives one pulse, during which the alarm cannot
/// be reset. A timer of 0 has not begun, so one that has run out stays at 1 ms or more.
template <OnSwitch WhenOn>
struct LatchedValve {
    ValveSignals signals;
    Bool reset{"reset the alarm"}, alarm{"alarm"};
    Installed installed = each("1: the valve has switch");
    LongS delay{"delay in s"}, pulse{"shortest alarm in s"};
    Unread spare;
    Several<LongD, DISCREPANCIES> delayed = each(OWN_MEMORY), pulsed = each(OWN_MEMORY);
    InstalledShown shown = each("on: the valve has switch");

    void run(const CLadder& ladder) const {
        const Discrepancies found = signals.check(WhenOn, installed, shown);
        bool pulses = false;
        for (std::size_t i = 0; i < DISCREPANCIES; ++i)
            pulses |= isPulsing(pulsed[i], hasLasted(delayed[i], found[i], ladder), ladder);
        if (pulses || reset == BOOL_ON)
            alarm = truth(pulses);
    }
    bool hasLasted(const LongD& elapsed, bool present, const CLadder& ladder) const {
        const std::uint32_t end = std::max(millisecondsOf(delay), 1u);
        const bool lasted = present && elapsed >= end;
        if (present && !lasted)
            advance(elapsed, ladder);
        else
            elapsed = lasted ? end : 0;
        return lasted;
    }
    /// A pulse shows from the scan after its start. One no longer than a scan shows at its start
    /// alone.
    bool isPulsing(const LongD& elapsed, bool lasted, const CLadder& ladder) const {
        const std::uint32_t end = std::max(millisecondsOf(pulse), 1u);
        if (elapsed != 0 && elapsed < end) {
            advance(elapsed, ladder);
            return true;
        }
        if (!lasted || elapsed != 0) {
            elapsed = lasted ? end : 0;
            return false;
        }
        advance(elapsed, ladder);
        return elapsed >= end;
    }
};

constexpr Row ROWS[] = {
    row<enabled<TwoAlarms>>(182, "_ALM", 14, 55e-6, "two limit alarms"),
    row<enabled<FourLevels>>(235, "_ALM4", 20, 55e-6, "four limit alarms on one value"),
    row<plain<Valve<SWITCH_2>>>(236, "_VALC", 14, 255e-6, "valve alarm; on expects switch 2"),
    row<plain<Valve<SWITCH_1>>>(238, "_VALO", 14, 255e-6, "valve alarm; on expects switch 1"),
    row<plain<LatchedValve<SWITCH_1>>>(239, "_VALO1", 23, 255e-6, "as _VALO, until it is reset"),
    row<plain<LatchedValve<SWITCH_2>>>(240, "_VALC1", 23, 255e-6, "as _VALC, until it is reset"),
};

} // namespace

Family alarms() {
    return ROWS;
}

} // namespace ladder
