// LEDs, battery and Ethernet links: what the board shows and senses.

#include <Platform/Hardware.h>

#include <Platform/HostInterface.h>
#include <Platform/Log.h>
#include <Platform/Socket.h>
#include <bsp/Clock.h>
#include <bsp/KeptMemory.h>
#include <bsp/Kernel.h>

#include <algorithm>
#include <array>

namespace {

// Holds the LED states and the link states that the rest of the program asks for. A kernel
// deadline steps the STANDBY LED through its blink pattern, re-arming itself until it is stopped.
// Link states are as fresh as the last poll: the getters do not look at the interfaces themselves.
std::array<bool, 3> leds{};
std::array<bool, 2> linkLost{};
bool isCutOff = false; ///< both are lost, as the pair knows it

/// The STANDBY LED's pattern: its steps are on and off in turn, and the pause last.
class StandbyPattern : kernel::Deadline {
public:
    StandbyPattern() : Deadline(step) {}

    void start(std::uint32_t onMs, std::uint32_t offMs, std::uint32_t count,
               std::uint32_t pauseMs) {
        // A duration of 0 would make the next step due at once, and with all three at 0 the
        // deadline would fire without end.
        _onMs = std::max(onMs, 1u);
        _offMs = std::max(offMs, 1u);
        _pauseMs = std::max(pauseMs, 1u);
        _count = count;
        _step = 0;
        _time = bsp::now().count();
        next();
    }
    void stop() { disarm(); }

private:
    static void step(Deadline& deadline) { static_cast<StandbyPattern&>(deadline).next(); }

    // With a count of 2, steps 0 to 3 are on, off, on, off, and step 4 is the pause, which leads
    // back to step 0. A count of 0 gives pauses alone, so the LED stays dark.
    void next() {
        const bool pause = _step / 2 >= _count;
        const bool on = !pause && _step % 2 == 0;
        HrdwSetLed(Led::Standby, on);
        _step = pause ? 0 : _step + 1;
        // Adds to the time the last step was due, not to the present, so late callbacks do not add
        // up to a drift.
        _time += (pause ? _pauseMs : on ? _onMs : _offMs) * kernel::MILLISECOND;
        arm(_time);
    }

    std::uint32_t _onMs = 1, _offMs = 1, _pauseMs = 1, _count = 0;
    std::uint32_t _step = 0;
    kernel::Time _time = 0;
};

StandbyPattern standbyPattern;

} // namespace

void HrdwSetLed(Led led, bool on) {
    leds[static_cast<std::size_t>(led)] = on;
}
bool HrdwGetLed(Led led) {
    return leds[static_cast<std::size_t>(led)];
}

void ProgBlinkStandbyLed(std::uint32_t onMs, std::uint32_t offMs, std::uint32_t count,
                         std::uint32_t pauseMs) {
    standbyPattern.start(onMs, offMs, count, pauseMs);
}

void SetStandbyStatus(bool on) {
    // The pattern has to stop first, or its next step would overwrite the steady state.
    standbyPattern.stop();
    HrdwSetLed(Led::Standby, on);
}

BatteryState HrdwGetBatteryState() {
    return bsp::stateDirectory() ? BATTERY_FULL : RETENTION_BAD;
}

void HrdwPollEthernetPorts() {
    for (std::uint32_t port = 0; port < linkLost.size(); ++port)
        linkLost[port] = !hostInterface(port).up;
}

// `isCutOff` is renewed here and not in HrdwPollEthernetPorts, so after a poll of the ports alone
// the status of the pair may lag behind theirs.
void HrdwPollEthernetLinks() {
    HrdwPollEthernetPorts();
    isCutOff = linkLost[0] && linkLost[1];
    joinAwaitedGroups();
}

bool HrdwGetEthernetLinkStatus() {
    return !isCutOff;
}

// A port out of range is reported and counts as linked; `linkLost` is not read for it.
bool HrdwGetEthernetPortLinkStatus(std::uint32_t port) {
    return !SoftAssertion(port < linkLost.size()) || !linkLost[port];
}
