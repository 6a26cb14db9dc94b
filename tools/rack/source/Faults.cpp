// What can be made to go wrong in the rack, beyond a module that is silent.

#include <backplane/Rack.h>

#include "SharedRack.h"

#include <algorithm>

namespace backplane {
namespace {

/// Where a fault is: the parts of a channel number.
struct Site {
    SharedRack& shared;
    unsigned rack;
    Module& module;
    Terminal terminal;
};

using Types = std::array<ModuleType, 4>;
constexpr Types TEMPERATURE = {ModuleType::TEMP8};
constexpr Types HART = {ModuleType::HART_IN8, ModuleType::HART_OUT8};
constexpr Types REMOTE = {ModuleType::DI16_REMOTE, ModuleType::DO16_REMOTE, ModuleType::AI8_REMOTE,
                          ModuleType::AO8_REMOTE};

struct Row : FaultInfo {
    Types types; ///< that can have it; none: it is one of the remote I/O as a whole
    bool& (*flag)(Site& at);
};

using enum FaultPlace;
constexpr Row ROWS[] = {
    {{Fault::BrokenSensor, "sensor", Channel, "the sensor of a temperature channel is broken"},
     TEMPERATURE,
     [](Site& at) -> bool& { return at.module.temperature.sensors[at.terminal.point].broken; }},
    {{Fault::WrongCheckByte, "check", Slot, "a temperature module sends a wrong check byte"},
     TEMPERATURE,
     [](Site& at) -> bool& { return at.module.temperature.wrongCheckByte; }},
    {{Fault::AlteredReadBack, "readback", Slot,
      "a temperature module reads another configuration back"},
     TEMPERATURE,
     [](Site& at) -> bool& { return at.module.temperature.alteredReadBack; }},
    {{Fault::MuteDevice, "device", Channel, "a HART device answers no command and sends no news"},
     HART,
     [](Site& at) -> bool& { return at.module.hart.loops[at.terminal.group].mute; }},
    {{Fault::BadPoint, "point", Channel, "a point of a remote module is bad"},
     REMOTE,
     [](Site& at) -> bool& {
         return at.module.pair.bad[at.terminal.group * 8 + at.terminal.point];
     }},
    {{Fault::BothCardsActive, "both", Slot, "both cards of a remote module are active"},
     REMOTE,
     [](Site& at) -> bool& { return at.module.pair.bothActive; }},
    {{Fault::LostLink, "link", Rack, "the link to a remote rack is lost"},
     {},
     [](Site& at) -> bool& { return at.shared.remote.linkLost[at.rack]; }},
    {{Fault::SilentScanner, "scanner", Nowhere, "the master scanners do not answer"},
     {},
     [](Site& at) -> bool& { return at.shared.remote.silentScanner; }},
    {{Fault::SlowMailbox, "slow", Nowhere, "the scanners' mailboxes answer late"},
     {},
     [](Site& at) -> bool& { return at.shared.remote.slowMailbox; }},
    {{Fault::MuteMailbox, "mute", Nowhere, "the scanners' mailboxes never answer"},
     {},
     [](Site& at) -> bool& { return at.shared.remote.muteMailbox; }},
    {{Fault::NoGrant, "grant", Nowhere, "the scanners grant no block transfer"},
     {},
     [](Site& at) -> bool& { return at.shared.remote.noGrant; }},
};

/// The fault's flag at the place; null when it cannot be there.
bool* flagAt(SharedRack& shared, Fault fault, unsigned channel) {
    const Row& row = *std::ranges::find(ROWS, fault, &Row::fault);
    const unsigned rack = channel / 1000, slot = channel / 100 % 10;
    if (rack >= RACKS || slot >= SLOTS)
        return nullptr;
    Site at{shared, rack, shared.modules[rack][slot], terminalOf(channel)};
    if (row.types == Types{})
        return shared.kind == Kind::Remote && rack < REMOTE_RACKS ? &row.flag(at) : nullptr;
    const bool suits = at.module.type != ModuleType::None &&
                       std::ranges::find(row.types, at.module.type) != row.types.end();
    const bool there = row.place != Channel ||
                       terminalGroup(at.module.type, at.terminal.group).has(at.terminal.point);
    return suits && there ? &row.flag(at) : nullptr;
}

} // namespace

std::vector<FaultInfo> faults() {
    return {std::begin(ROWS), std::end(ROWS)};
}

std::string Rack::setFault(Fault fault, unsigned channel, bool on) {
    Access access(*_mapping);
    bool* flag = flagAt(*access, fault, channel);
    if (!flag)
        return std::string("that is no place where ") +
               std::ranges::find(ROWS, fault, &Row::fault)->what;
    *flag = on;
    return {};
}

bool Rack::hasFault(Fault fault, unsigned channel) const {
    Access access(*_mapping);
    const bool* flag = flagAt(*access, fault, channel);
    return flag && *flag;
}

} // namespace backplane
