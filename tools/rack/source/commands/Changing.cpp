// What is changed in the rack: its modules and supplies, the signals on them, HART devices and
// faults.
#include "Commands.h"
#include "Notation.h"

#include <bsp/Text.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <memory>

using namespace backplane;

namespace racktool {

std::string rebuild(Rack& rack, Arguments arguments) {
    static const std::map<std::string_view, Kind> kinds = {
        {"standard", Kind::Standard}, {"shared", Kind::Shared}, {"remote", Kind::Remote}};
    const auto kind = kinds.find(arguments[0]);
    if (kind == kinds.end())
        return "a rack is \"standard\", \"shared\" or \"remote\"";
    // A missing revision means 2, while one that is not a number is handed on as 0.
    const auto revision = arguments.size() > 1 ? bsp::parseNumber<unsigned>(arguments[1]) : 2;
    return rack.rebuild(kind->second, revision.value_or(0));
}

std::string plug(Rack& rack, Arguments arguments) {
    const auto slot = parseSlot(arguments[0]);
    // Only the form is checked here. A slot like 99.99 gets through to rack.plug(), whose answer
    // becomes the command's.
    if (!slot)
        return SLOT_FORM;
    const auto type = typeNamed(arguments[1]);
    if (!type) {
        std::string names;
        for (const ModuleType known : moduleTypes())
            names += std::string(" ") + nameOf(known);
        return std::string("there is no module type \"") + arguments[1] + "\"; there are" + names;
    }
    return rack.plug(slot->rack, slot->slot, *type);
}

/// For a first start: a module of each common kind, unless somebody has plugged modules before.
std::string furnish(Rack& rack, Arguments) {
    // One module anywhere is enough to leave the whole rack alone, and that counts as success.
    for (unsigned number = 0; number < RACKS; ++number)
        for (unsigned slot = 0; slot < SLOTS; ++slot)
            if (rack.plugged(number, slot) != ModuleType::None)
                return {};
    unsigned slot = 0;
    for (const ModuleType type :
         {ModuleType::AI8, ModuleType::AO4, ModuleType::DI16, ModuleType::DO16})
        rack.plug(0, slot++, type);
    return {};
}

std::string removeModule(Rack& rack, Arguments arguments) {
    std::string error;
    // parseModule() fills the error whenever it gives no slot, so an empty error here means that
    // the removal was asked for.
    if (const auto slot = parseModule(rack, arguments[0], error))
        rack.remove(slot->rack, slot->slot);
    return error;
}

std::string silence(Rack& rack, Arguments arguments) {
    const std::string_view state = arguments[1];
    if (state != "on" && state != "off")
        return "a module's silence is \"on\" or \"off\"";
    std::string error;
    if (const auto slot = parseModule(rack, arguments[0], error))
        rack.silence(slot->rack, slot->slot, state == "on");
    return error;
}

std::string setSupply(Rack& rack, Arguments arguments) {
    static const std::map<std::string_view, Supply> supplies = {
        {"good", Supply::Good}, {"failed", Supply::Failed}, {"absent", Supply::Absent}};
    const auto number = bsp::parseNumber<unsigned>(arguments[0]);
    const auto supply = supplies.find(arguments[1]);
    if (!number)
        return "name the rack by its number, 0 to 15";
    if (supply == supplies.end())
        return "a supply is \"good\", \"failed\" or \"absent\"";
    return rack.setSupply(*number, supply->second);
}

std::string setReport(Rack& rack, Arguments arguments) {
    const auto slot = parseSlot(arguments[0]);
    // A malformed slot and a slot that yields no report both leave this empty and share one
    // answer.
    auto report = slot ? rack.report(slot->rack, slot->slot) : std::nullopt;
    if (!report)
        return std::string("there is no Supply module in slot ") + arguments[0];
    // The changes gather in the local copy, which goes to the rack after the last one. A mistake
    // in the third change therefore leaves the module as it was, without the first two.
    for (const std::string_view change : arguments.subspan(1)) {
        const std::string_view name = change.substr(0, change.find('='));
        // Without a "=" the name is the whole text, and the limit keeps the start within it, as
        // substr() throws beyond the end. For "vin=warning-low" the text starts at 4.
        const std::string_view text = change.substr(std::min(name.size() + 1, change.size()));
        const auto found = std::ranges::find(MEASUREMENTS, name);
        const auto value = name == "kind" ? bsp::parseNumber<std::uint8_t>(text) : parseState(text);
        if (!value || (name != "kind" && found == MEASUREMENTS.end()))
            return "\"" + std::string(change) + "\" is nothing like kind=3 or vin=warning-low";
        (name == "kind" ? report->kind : report->states[found - MEASUREMENTS.begin()]) = *value;
    }
    return rack.setReport(slot->rack, slot->slot, *report);
}

std::string set(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    if (!channel)
        return std::string("\"") + arguments[0] + "\" is not a channel number";
    const auto signal = parseSignal(arguments[1]);
    if (!signal)
        return std::string("\"") + arguments[1] +
               "\" is not a signal; write for example on, off, 12mA, 2.5V, 50%, 10p, 50Hz or 21.5C";
    return rack.set(*channel, signal->value, signal->unit);
}

std::string changeCard(Rack& rack, Arguments arguments) {
    const std::string_view card = arguments[1], state = arguments[2];
    if ((card != "A" && card != "B") || (state != "in" && state != "out"))
        return "card \"A\" or \"B\" goes \"in\" or \"out\"";
    std::string error;
    const auto slot = parseModule(rack, arguments[0], error);
    // The rack takes the card as a flag, false for A and true for B.
    return slot ? rack.setCard(slot->rack, slot->slot, card == "B", state == "in") : error;
}

std::string causeFault(Rack& rack, Arguments arguments) {
    const std::vector<FaultInfo> known = faults();
    const auto info = std::ranges::find(known, std::string_view(arguments[0]), &FaultInfo::name);
    if (info == known.end())
        return std::string("there is no fault \"") + arguments[0] + "\"; the help lists them";
    // A fault without a place takes two arguments, its name and the state; the others have the
    // place between them. That is why the state is read from the end.
    const bool everywhere = info->place == FaultPlace::Nowhere;
    const auto channel = everywhere ? 0 : parsePlace(info->place, arguments[1]);
    const std::string_view state = arguments.back();
    // The test is for a missing channel, not for number 0: a fault without a place carries 0, and
    // channel 0 is a valid result of parsePlace().
    if (!channel || arguments.size() != (everywhere ? 2 : 3) || (state != "on" && state != "off"))
        return std::string("usage: fault ") + info->name + formOf(info->place) + " on|off";
    return rack.setFault(info->fault, *channel, state == "on");
}

std::string attach(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    if (!channel)
        return "name the loop by its channel number";
    const auto loop = rack.loop(*channel);
    // Starts from the device already on the loop, so that a new tag keeps its variables. The
    // message is different: left out, it becomes empty.
    HartDevice device = loop && loop->device ? *loop->device : HartDevice{};
    device.tag = HartDevice::text(arguments[1]);
    device.message = HartDevice::text(arguments.size() > 2 ? arguments[2] : "");
    return rack.setDevice(*channel, device);
}

std::string detach(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    return channel ? rack.setDevice(*channel, std::nullopt) : "name the loop by its channel number";
}

std::string setVariable(Rack& rack, Arguments arguments) {
    const auto channel = bsp::parseNumber<unsigned>(arguments[0]);
    auto loop = channel ? rack.loop(*channel) : std::nullopt;
    if (!loop || !loop->device)
        return std::string("there is no HART device on channel ") + arguments[0];
    // Defaults are texts too, so that given and omitted arguments go through the same parsing and
    // the same check below.
    const auto given = [&](std::size_t i, const char* otherwise) {
        return i < arguments.size() ? arguments[i] : otherwise;
    };
    const auto code = bsp::parseNumber<std::uint8_t>(arguments[1]);
    const auto value = bsp::parseNumber<double>(arguments[2]);
    const auto unit = bsp::parseNumber<std::uint16_t>(given(3, "0"));
    const auto status = bsp::parseNumber<std::uint8_t>(given(4, "128"));
    if (!code || !value || !unit || !status)
        return "code and status are 0 to 255, the unit is 0 to 65535, and the value a number";
    // Changes the copy that loop() returned; the rack learns of it through setDevice() below.
    if (!loop->device->set({*code, *value, *unit, *status}))
        return "the device has room for 16 variables";
    return rack.setDevice(*channel, loop->device);
}

static std::string notASetting(std::string_view text) {
    std::string forms;
    // Built from the table, so a new setting appears in the message by itself.
    for (const ProcessSetting& setting : PROCESS_SETTINGS)
        forms += (forms.empty() ? "" : ", ") + setting.form();
    return "\"" + std::string(text) + "\" is none of " + forms;
}

// Reads all settings first, tries one step of no length, and then keeps stepping the process until
// tools::pause() returns false. Mistakes in the arguments and a failing first step end the
// command; later failures are only printed.
std::string simulate(Rack& rack, Arguments arguments) {
    const auto output = bsp::parseNumber<unsigned>(arguments[0]);
    const auto input = bsp::parseNumber<unsigned>(arguments[1]);
    if (!output || !input)
        return "name the output and the input by their channel numbers";
    FirstOrderLag process(*output, *input);
    std::unique_ptr<Rack> other;
    std::string error;
    for (const std::string_view text : arguments.subspan(2)) {
        // The names include their "=", so "lag=5" matches "lag=" and the value starts right behind
        // it.
        const auto setting = std::ranges::find_if(
            PROCESS_SETTINGS, [&](const auto& known) { return text.starts_with(known.name); });
        if (setting == std::end(PROCESS_SETTINGS))
            return notASetting(text);
        // Passing this on as a C string works because the view covers a whole argument up to its
        // terminating zero. A view of part of a text would not do.
        const char* const value = text.data() + setting->name.size();
        if (!setting->parameter) {
            // Given twice, the later file replaces the earlier one.
            if (!(other = Rack::open(value, error)))
                return error;
            continue;
        }
        char* end;
        process.*setting->parameter = std::strtod(value, &end);
        // Refuses both "lag=", where no number was read, and "lag=5s", where something follows it.
        if (end == value || *end != 0)
            return notASetting(text);
    }

    // Without a rack of its own the output is read from the rack that also receives the input. The
    // pointer must outlive the loop, which uses this reference.
    const Rack& outputs = other ? *other : rack;
    // With 0 seconds this shows whether the two channels can be used at all, before the loop
    // starts, where an error no longer stops anything.
    error = process.step(outputs, rack, 0);
    if (!error.empty())
        return error;
    auto last = std::chrono::steady_clock::now();
    // Equal to the start, so the first line is printed in the first pass.
    auto nextReport = last;
    do { // the process goes on while a module is pulled
        const auto now = std::chrono::steady_clock::now();
        // Uses the time that really passed, not the nominal 20 ms, so a late pass does not slow
        // the process down.
        error = process.step(outputs, rack, std::chrono::duration<double>(now - last).count());
        last = now;
        if (now >= nextReport) {
            // An output that cannot be read shows as "nan", and the error of this pass stands at
            // the end of the line.
            std::printf("output %6.1f %%   input %6.1f %%   %s\n",
                        outputs.get(*output, Unit::Percent).value_or(NAN), process.value(),
                        error.c_str());
            // Counted from the planned time, not from now, so that small delays do not add up.
            nextReport += std::chrono::seconds(1);
        }
    } while (tools::pause(std::chrono::milliseconds(20)));
    return {};
}

} // namespace racktool
