/*
 * Finds mistakes in a ladder project at three stages: from its text alone, against the project
 * that ran before, and against the rack that the module reports. What the text proves wrong throws
 * a Failure with its line; what depends on the rack or on a value that may change is only a
 * warning. Groups, slots and channels share one numbering, so most checks divide or multiply by
 * POINTS and POINTS_OF_SLOT to get from one to another. readRack and readSlotsOfBlocks ask the
 * module over the link, and completeModules and warnOfRack use their answers.
 */
#include "Checks.h"

#include <1131/Program.h>
#include <rackio/IoTypes.h>
#include <tools/TextFile.h>

namespace host {
namespace {

// Group 31 begins at channel 310, and channel 317 belongs to group 31.
constexpr unsigned POINTS = 10; ///< a group's channels begin at its number times this
constexpr unsigned POINTS_OF_SLOT = 100;

std::string textOfGroup(unsigned group) {
    return "group " + std::to_string(group);
}

/// The module learns of a slot by its first group.
void checkGroups(const Project& project) {
    // The groups of a slot end in 0 and 1: 31 alone is refused until 30 is named as well.
    for (const auto& [number, group] : project.groups)
        if (number % 10 == 1 && !project.groups.contains(number - 1))
            throw Failure(tools::atLine(group.line, textOfGroup(number) +
                                                        " is a module's second: name its first, " +
                                                        textOfGroup(number - 1) + ", too"));
}

// Takes a channel number, not a group or a slot: any channel from 300 to 399 gives the same slot.
std::string textOfSlot(unsigned channel) {
    const IOChannel place(static_cast<std::uint16_t>(channel));
    return "slot " + std::to_string(place.rack) + "." + std::to_string(place.slot);
}

// A module's code is the first channel of its slot, so code 300 is compared with group 30 alone.
// That is enough because checkGroups has run before: a project with group 31 has group 30 too.
void checkSlots(const Project& project) {
    for (const auto& [code, module] : project.modules.byCode)
        if (project.groups.contains(code / POINTS))
            throw Failure(tools::atLine(module.line, textOfSlot(code) + " has " +
                                                         textOfGroup(code / POINTS) + " already"));
}

/// A point whose group the project does not declare never reaches the rack, and an input is
/// overwritten by the next scan.
void checkChannel(const Project& project, const OpCodeInfo& instruction, std::uint16_t channel) {
    // Other channels have no group that the project could declare, so they pass unchecked.
    if (!ladder::localPoint(channel))
        return;
    const auto group = project.groups.find(channel / POINTS);
    if (group == project.groups.end())
        throw Failure("the program uses channel " + std::to_string(channel) + ": name its " +
                      textOfGroup(channel / POINTS) + " among the inputs or outputs");
    // Instructions that set a point are known by their names, which begin with ST. Reading an
    // output back is allowed; only setting an input is refused.
    const bool coil = std::string_view(instruction.name).starts_with("ST");
    if (coil && !group->second.output)
        throw Failure(instruction.name + std::string(" sets an output, but channel ") +
                      std::to_string(channel) + " is an input");
}

/// What is wrong with a group in the rack, or nothing.
std::string objection(const backplane::Rack& rack, const SlotsOfBlocks& ofBlocks, unsigned number,
                      bool output) {
    // The order of the tests matters. Blocks come first, since with them the rack's answer does
    // not count; then the empty slot, since only a plugged module has a unit and a direction to
    // compare. For group 31, first is 310 and 310 / 100 = 3 is the slot to look for.
    const unsigned first = number * POINTS;
    if (ofBlocks.contains(first / POINTS_OF_SLOT))
        return "has no effect: the function blocks use " + textOfSlot(first) +
               " as another type of module";
    const IOChannel place(static_cast<std::uint16_t>(first));
    const backplane::ModuleType type = rack.plugged(place.rack, place.slot);
    const std::string slot = textOfSlot(first);
    if (type == backplane::ModuleType::None)
        return "lies in " + slot + ", which is empty";
    const std::string module = std::string("the ") + nameOf(type) + " module in " + slot;
    if (rack.unitOf(first) != backplane::Unit::Bit)
        return "is no group of digital points on " + module;
    if (rack.isOutput(first) != output)
        return (output ? "is a group of inputs on " : "is a group of outputs on ") + module;
    return {};
}

} // namespace

// `lines` needs an entry for each word of the program, since operands and opcodes are looked up in
// it by their position.
void checkProject(const Project& project, std::span<const int> lines) {
    checkGroups(project);
    checkSlots(project);
    // checkChannel knows no line, so forLine runs it with the line of the operand's own word.
    for (const Operand& operand : operandsOf(project))
        if (operand.kind == ladder::Kind::Channel)
            tools::forLine(lines[operand.position],
                           [&] { checkChannel(project, operand.instruction, operand.index); });
    // Steps over whole instructions, an opcode and its operand words. Looking at each word by
    // itself would take an operand with the same number for an _END.
    for (std::size_t position = 0; position < project.program.size();) {
        const std::uint16_t opcode = project.program[position];
        position += 1 + kasOpCodeInfo[opcode].words;
        // position already stands behind the _END here, so the line told is that of the first
        // instruction that never runs. An _END as the last word passes.
        if (opcode == ladder::OPCODE_END && position < project.program.size())
            throw Failure(tools::atLine(lines[position], "this never runs: it stands behind _END"));
    }
}

// Compares by number only: a group that the new project still drives is not mentioned, whatever
// else about it has changed.
void warnOfDroppedOutputs(const Project& before, const Project& project) {
    for (const auto& [number, group] : before.groups)
        if (group.output && !project.drives(number))
            tools::warn("the project drops output " + textOfGroup(number) + ": its outputs from " +
                        std::to_string(number * POINTS) +
                        " on stay as they are, also after a stop, until the module restarts");
    for (const auto& [code, module] : before.modules.byCode)
        if (hasOutputs(module) && !project.modules.byCode.contains(code))
            tools::warn("the project drops the module in " + textOfSlot(code) +
                        ": its outputs stay as they are");
}

// Several instructions often use one slot; `told` keeps it to one warning for each.
void warnOfUndeclaredModules(const Project& project) {
    std::set<unsigned> told;
    for (const Operand& operand : operandsOf(project)) {
        // The role's prefix tells whether the operand's variable holds the place of a module; the
        // other operands of the instruction are passed over.
        const std::string role = ladder::rolesOf(operand.instruction)[operand.ordinal].role;
        if (!role.starts_with("module: ") && !role.starts_with("channel: "))
            continue;
        const std::string setting = "LS" + std::to_string(operand.index);
        const auto value = project.values.find(parseVariable(setting));
        // Without a value in the project the slot is unknown before the program runs, so nothing
        // can be said.
        if (value == project.values.end())
            continue;
        // Rounds down to the slot's first channel, which is the key in byCode: 312 gives 300.
        const unsigned code = value->second - value->second % POINTS_OF_SLOT;
        // The slot goes into `told` only if it is undeclared, for the insertion stands behind the
        // other test.
        if (!project.modules.byCode.contains(static_cast<std::uint16_t>(code)) &&
            told.insert(code).second)
            tools::warn(operand.instruction.name + (" has no module: " + setting) + " names " +
                        textOfSlot(code) + ", which no \"module\" line declares");
    }
}

void completeModules(Project& project, const backplane::Rack& rack) {
    // A copy, because the loop adds to project.groups while it walks.
    const auto named = project.groups;
    for (const auto& [number, group] : named) {
        const unsigned second = (number + 1) * POINTS;
        // Group 30 brings in 31 if channel 310 is a digital point on the rack. emplace leaves a
        // group 31 that the project has named itself, and an added one takes the first group's
        // line so that a warning has a place to point at.
        if (number % 10 == 0 && rack.unitOf(second) == backplane::Unit::Bit)
            project.groups.emplace(number + 1, Group{rack.isOutput(second), group.line});
    }
}

// Only warns, since a module may still be plugged in later. Nothing here changes the project.
void warnOfRack(const Project& project, const backplane::Rack& rack,
                const SlotsOfBlocks& ofBlocks) {
    for (const auto& [number, group] : project.groups)
        if (const std::string wrong = objection(rack, ofBlocks, number, group.output);
            !wrong.empty())
            tools::warn(tools::atLine(group.line, textOfGroup(number) + " " + wrong));
    // An empty slot and a module of another type give the same warning, as both differ from the
    // declared type.
    for (const auto& [code, module] : project.modules.byCode)
        if (const IOChannel place(code); rack.plugged(place.rack, place.slot) != module.type)
            tools::warn(tools::atLine(module.line, textOfSlot(code) + " holds no " +
                                                       nameOf(module.type) + " module"));
}

// The reply is a count and then five bytes for each entry: rack, slot, error and two that are not
// needed. Rack 1, slot 2 becomes 12, the same number that objection gets from channel 1200 / 100.
SlotsOfBlocks readSlotsOfBlocks(Link& link) {
    std::this_thread::sleep_for(TIME_OF_SCANS);
    const Bytes reply = link.command(COMMAND_MODULE_ERRORS);
    ByteReader in(reply);
    SlotsOfBlocks slots;
    for (int left = in.byte(); left > 0; --left) {
        const unsigned rack = in.byte(), slot = in.byte();
        if (in.byte() == SlotUsedBlock)
            slots.insert(rack * 10 + slot);
        // Skipped for entries with other errors too, or the next one would be read from the wrong
        // byte.
        in.skip(2);
    }
    return slots;
}

// The reply has one byte for each slot, rack after rack, and a byte's position is its only
// address.
std::unique_ptr<backplane::Rack> readRack(Link& link) {
    std::string error;
    auto rack = backplane::Rack::open("", error);
    if (!rack)
        throw Failure(error);
    std::this_thread::sleep_for(TIME_OF_SCANS);
    unsigned place = 0;
    for (const std::uint8_t identification : link.command(COMMAND_READ_MODULE_IDS)) {
        if (const auto type = backplane::typeIdentifiedBy(identification))
            rack->plug(place / IO_LOCAL_SLOTS, place % IO_LOCAL_SLOTS, *type);
        // Counts unidentified slots as well; otherwise each module behind an empty slot would move
        // forward by one.
        ++place;
    }
    return rack;
}

} // namespace host
