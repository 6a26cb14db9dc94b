// What is shown of the rack: all of it, one signal, or each byte as it is written.
#include "Commands.h"
#include "Notation.h"

#include <bsp/Text.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <map>

using namespace backplane;

namespace racktool {
namespace {

/// What follows a number of that unit.
const char* wordFor(Unit unit) {
    // Built once, on the first call. A unit without an entry, such as Bit or Hertz, gives an empty
    // string, so callers may print the result without asking first.
    static const std::map<Unit, const char*> words = {{Unit::Milliampere, "mA"},
                                                      {Unit::Pulses, "pulses"},
                                                      {Unit::Celsius, "C"},
                                                      {Unit::Ohm, "ohm"},
                                                      {Unit::Millivolt, "mV"}};
    return words.contains(unit) ? words.at(unit) : "";
}
// Values of these units are whole numbers: both callers print them without decimals and other
// units with three.
bool isCounted(Unit unit) {
    return unit == Unit::Bit || unit == Unit::Pulses;
}

// Reads the channel in the unit the caller names. Bit becomes a word, other units a number with
// the unit's word behind it: 12 in Milliampere gives "12.000 mA", 3 in Pulses gives "3 pulses".
std::string textOf(const Rack& rack, unsigned channel, Unit unit) {
    // For a number, a missing value comes out as "nan" and not as a believable 0.
    const double value = rack.get(channel, unit).value_or(NAN);
    if (unit == Unit::Bit)
        return value != 0 ? "on" : "off";
    // Room for the longest double: up to 309 digits before the point, then three decimals, sign,
    // blank and unit.
    char text[400];
    std::snprintf(text, sizeof text, "%.*f %s", isCounted(unit) ? 0 : 3, value, wordFor(unit));
    return text;
}

// The text is an array of fixed size that may be full to its last byte with no zero behind it,
// hence strnlen with the size as its limit.
std::string textOf(const HartDevice::Text& text) {
    const std::string letters(text.data(), strnlen(text.data(), text.size()));
    // Cuts the blanks at the end: in "TANK  " the last other letter is at 3, so 4 letters stay.
    // With blanks alone, or nothing, the search gives npos, and npos + 1 wraps to 0, which leaves
    // an empty string.
    return letters.substr(0, letters.find_last_not_of(' ') + 1);
}

// Prints one line for the channels from `first` on. There is no count: the loop ends at the first
// number for which unitOf has no unit. The caller has made sure that `first` has one.
void showGroup(const Rack& rack, unsigned first, Unit unit) {
    std::printf("       %04u  %s ", first, rack.isOutput(first) ? "out" : "in ");
    for (unsigned channel = first; const auto own = rack.unitOf(channel); ++channel) {
        std::printf(isCounted(unit) ? " %.0f" : " %7.3f", rack.get(channel, *own).value_or(NAN));
        // A channel may have another unit than the first of its group. Its own word then stands
        // right behind its number, as in "100.000ohm" within a group of Celsius, because the word
        // at the end of the line is the group's.
        if (*own != unit)
            std::printf("%s", wordFor(*own));
        // A rate is asked for besides the value. Without one, or with 0, the brackets are left
        // out; 50 gives "(50Hz)".
        if (const double hertz = rack.get(channel, Unit::Hertz).value_or(0); hertz > 0)
            std::printf("(%gHz)", hertz);
    }
    std::printf("%s%s\n", unit == Unit::Bit ? "" : "  ", wordFor(unit));
}

// Prints one line for a loop: the current, for outputs the safe behaviour, and then what the
// device says of itself. With no device on the loop the line ends before that.
void showLoop(const Rack& rack, unsigned channel, const HartLoopState& loop) {
    std::printf("       %04u  %s  %s", channel, rack.isOutput(channel) ? "out" : "in ",
                textOf(rack, channel, Unit::Milliampere).c_str());
    if (rack.isOutput(channel))
        std::printf("  safe behaviour %u", loop.safeBehaviour);
    if (const auto& device = loop.device) {
        std::printf("  %s \"%s\"", textOf(device->tag).c_str(), textOf(device->message).c_str());
        // The counter is wider than a byte on purpose: a std::uint8_t can't exceed UINT8_MAX, so
        // the loop would not end.
        for (unsigned code = 0; code <= UINT8_MAX; ++code)
            if (const HartVariable* variable = device->variable(static_cast<std::uint8_t>(code)))
                std::printf(" %u=%g", code, variable->value);
        std::printf(", %u commands", loop.commandFrames);
    }
    std::printf("\n");
}

// Goes on with the line that showModule has begun, hence the leading comma and no line end.
void showReport(const SupplyReport& report) {
    std::printf(", kind=%u", report.kind);
    for (std::size_t i = 0; i < MEASUREMENTS.size(); ++i) {
        std::string state;
        // Bit n of a state stands for STATE_BITS[n], so the order of that array matters: 0x05 has
        // the bits 0 and 2 and gives "warning-low,fail-low".
        for (std::size_t bit = 0; bit < STATE_BITS.size(); ++bit)
            if (report.states[i] >> bit & 1)
                state.append(state.empty() ? "" : ",").append(STATE_BITS[bit]);
        // data() suits %s here because the entries of MEASUREMENTS are whole literals, which end
        // in a zero. A view of part of a string would not do.
        std::printf(" %s=%s", MEASUREMENTS[i].data(), state.empty() ? "ok" : state.c_str());
    }
}

void showModule(const Rack& rack, unsigned number, unsigned slot) {
    // The value that rack.card() returns is the index, so the words have to stay in the order of
    // its enumerators.
    static const char* const cards[] = {"pulled", "failed", "not started", "passive", "active"};
    const ModuleType type = rack.plugged(number, slot);
    std::printf("  %u.%u  %s%s", number, slot, nameOf(type),
                rack.isSilent(number, slot) ? ", does not answer" : "");
    for (unsigned card = 0; isRemote(type) && card < 2; ++card)
        std::printf(", card %c %s", 'A' + card,
                    cards[static_cast<int>(rack.card(number, slot, card))]);
    if (const auto report = rack.report(number, slot))
        showReport(*report);
    std::printf("\n");
    for (unsigned group = 0; group < 8; ++group) {
        // The first channel of a group: rack 1, slot 2, group 3 give 1230.
        const unsigned first = number * 1000 + slot * 100 + group * 10;
        // A group has either plain channels, which start at point 0, or a loop at LOOP_POINT. The
        // loop is looked for when point 0 has no unit, and a group with neither prints nothing.
        if (const auto unit = rack.unitOf(first))
            showGroup(rack, first, *unit);
        else if (const auto loop = rack.loop(first + LOOP_POINT))
            showLoop(rack, first + LOOP_POINT, *loop);
    }
}

// Asks for each fault at every place it can have, and prints those that are there.
void showFaults(const Rack& rack) {
    for (const FaultInfo& info : faults()) {
        constexpr unsigned END = RACKS * 1000;
        // The distance from one place to the next, as channel numbers: 100 goes from slot to slot,
        // 1000 from rack to rack. END takes the loop past its limit after channel 0, so a fault
        // without a place is asked for once.
        constexpr unsigned STEPS[] = {1, 100, 1000, END}; // by FaultPlace
        for (unsigned channel = 0; channel < END; channel += STEPS[static_cast<int>(info.place)])
            if (rack.hasFault(info.fault, channel))
                std::printf("Fault %s%s: %s\n", info.name, placeOf(info, channel).c_str(),
                            info.what);
    }
}

} // namespace

// Prints from the whole to the parts: controllers, racks with their modules, then faults. The
// empty string it returns means success to execute().
std::string show(Rack& rack, Arguments) {
    // True for remote I/O as well, so there too the second controller is listed even when it isn't
    // running. On a standard rack it appears only while it runs.
    const bool shared = rack.kind() != Kind::Standard;
    if (rack.kind() == Kind::Remote)
        std::printf("Remote I/O\n");
    else
        std::printf("%s rack, fail line %s\n", shared ? "Shared" : "Standard",
                    rack.failLineUp() ? "up" : "low: outputs are off");
    for (unsigned number = 1; number <= 2; ++number) {
        const ControllerState controller = rack.controller(number);
        if (controller.running || number == 1 || shared)
            std::printf("Controller %u: %s%s%s\n", number,
                        controller.running ? "running" : "not running",
                        controller.hasBus ? ", has the bus" : "",
                        controller.forceLed ? ", FORCE LED on" : "");
    }
    if (const unsigned falls = rack.failLineFalls(); falls > 0 && rack.kind() == Kind::Shared)
        std::printf("Falls of the fail line: %u\n", falls);
    static const char* const supplies[] = {"no supply", "supply good", "supply failed"};
    for (unsigned number = 0; number < RACKS; ++number) {
        // A rack without a supply is left out together with its slots.
        if (rack.supply(number) == Supply::Absent)
            continue;
        std::printf("Rack %u: %s\n", number, supplies[static_cast<int>(rack.supply(number))]);
        for (unsigned slot = 0; slot < SLOTS; ++slot)
            if (rack.plugged(number, slot) != ModuleType::None)
                showModule(rack, number, slot);
    }
    showFaults(rack);
    return {};
}

std::string watch(Rack& rack, Arguments arguments) {
    do {
        // Moves the cursor to the top left corner and clears the screen from there, so each
        // picture replaces the last.
        std::printf("\033[H\033[J");
        show(rack, arguments);
    } while (tools::pause(std::chrono::milliseconds(500)));
    return {};
}

std::string get(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    // Text that is no number and a number without a channel both end up without a unit, and so
    // share one message.
    const auto unit = channel ? rack.unitOf(*channel) : std::nullopt;
    if (!unit)
        return std::string("no module has the channel ") + arguments[0];
    std::printf("%s\n", textOf(rack, *channel, *unit).c_str());
    return {};
}

std::string trace(Rack& rack, Arguments) {
    // Starts at the present count, so writes made before the command are not listed.
    std::uint64_t next = rack.writes();
    do {
        for (const TracedWrite& write : rack.writesSince(next)) {
            // The time is in nanoseconds. 1500000000 gives 1 second here and 500000 microseconds
            // below.
            const auto seconds = static_cast<std::time_t>(write.time / 1000000000);
            std::tm time;
            localtime_r(&seconds, &time);
            std::printf("%02d:%02d:%02d.%06u  controller %u  module %u.%u  byte %2u <- 0x%02X\n",
                        time.tm_hour, time.tm_min, time.tm_sec,
                        static_cast<unsigned>(write.time % 1000000000 / 1000), write.controller,
                        write.rack, write.slot, write.offset, write.value);
            // Taken from the write itself and not counted up, so the next round starts behind the
            // last one printed even if numbers were left out.
            next = write.number + 1;
        }
    } while (tools::pause(std::chrono::milliseconds(20)));
    return {};
}

} // namespace racktool
