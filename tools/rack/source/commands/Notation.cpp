/*
 * Translates between what a person writes and the numbers that the rack works with: slots,
 * signals, places of faults and states. The parsers return nothing for text they cannot read.
 * Slots are checked against the size of the rack in parsePlace() but not in parseSlot(), so its
 * other callers must expect numbers beyond it.
 */
#include "Notation.h"

#include <bsp/Text.h>

#include <algorithm>
#include <cstdlib>
#include <map>

using namespace backplane;

namespace racktool {

std::optional<Slot> parseSlot(std::string_view text) {
    const std::size_t dot = text.find('.');
    if (dot == std::string_view::npos)
        return std::nullopt;
    const auto rack = bsp::parseNumber<unsigned>(text.substr(0, dot));
    const auto slot = bsp::parseNumber<unsigned>(text.substr(dot + 1));
    if (!rack || !slot)
        return std::nullopt;
    return Slot{*rack, *slot};
}

std::optional<Slot> parseModule(const Rack& rack, std::string_view text, std::string& error) {
    const auto slot = parseSlot(text);
    if (!slot)
        error = SLOT_FORM;
    else if (rack.plugged(slot->rack, slot->slot) == ModuleType::None)
        error = "there is no module in slot " + std::string(text);
    // The error alone decides, so the caller must hand in an empty one; an old message would turn
    // a good slot away.
    return error.empty() ? slot : std::nullopt;
}

std::optional<Signal> parseSignal(const std::string& text) {
    if (text == "on" || text == "off")
        return Signal{text == "on" ? 1.0 : 0.0, Unit::Bit};
    char* end;
    const double value = std::strtod(text.c_str(), &end);
    if (end == text.c_str())
        return std::nullopt;
    static const std::map<std::string_view, Unit> units = {
        {"", Unit::Bit},      {"mA", Unit::Milliampere}, {"V", Unit::Volt},
        {"%", Unit::Percent}, {"p", Unit::Pulses},       {"Hz", Unit::Hertz},
        {"C", Unit::Celsius}, {"ohm", Unit::Ohm},        {"mV", Unit::Millivolt},
    };
    // Whatever follows the number must be a unit as a whole: "12mA" is taken, "12 mA" is not. A
    // bare "1" has the empty unit and means the same as "on".
    const auto unit = units.find(end);
    if (unit == units.end())
        return std::nullopt;
    return Signal{value, unit->second};
}

std::string placeOf(const FaultInfo& info, unsigned channel) {
    const std::string rack = " " + std::to_string(channel / 1000);
    // Stands in the order of FaultPlace, whose value is the index. Channel 3512 gives " 3512", "
    // 3.5", " 3" or nothing.
    const std::string forms[] = {" " + std::to_string(channel),
                                 rack + "." + std::to_string(channel / 100 % 10), rack, ""};
    return forms[static_cast<int>(info.place)];
}

const char* formOf(FaultPlace place) {
    constexpr const char* FORMS[] = {" CHANNEL", " RACK.SLOT", " RACK", ""};
    return FORMS[static_cast<int>(place)];
}

std::optional<unsigned> parsePlace(FaultPlace place, std::string_view text) {
    if (place == FaultPlace::Channel)
        return bsp::parseNumber<unsigned>(text);
    // A rack alone is completed to a slot, "3" to "3.0", so one parser and one range check serve
    // both.
    const auto slot = parseSlot(std::string(text) + (place == FaultPlace::Rack ? ".0" : ""));
    if (!slot || slot->rack >= RACKS || slot->slot >= SLOTS)
        return std::nullopt;
    // The first channel number of the slot, 3500 for "3.5", from which placeOf() gets the same
    // place back.
    return slot->rack * 1000 + slot->slot * 100;
}

std::optional<std::uint8_t> parseState(std::string_view text) {
    unsigned state = 0;
    // "ok" skips the loop and gives 0. The <= lets an empty text or a trailing comma produce an
    // empty word, which is looked up like the others.
    for (std::size_t next = 0; text != "ok" && next <= text.size();) {
        // For the last word find() gives npos, and substr() cuts the huge length down to the end
        // of the text.
        const std::string_view word = text.substr(next, text.find(',', next) - next);
        const auto bit = std::ranges::find(STATE_BITS, word);
        if (bit == STATE_BITS.end())
            return std::nullopt;
        state |= 1u << (bit - STATE_BITS.begin());
        next += word.size() + 1;
    }
    return static_cast<std::uint8_t>(state);
}

} // namespace racktool
