/*
 * Tests a parsed project for mistakes, first from its text, then against the kind of rack, and
 * last against the modules that a rack holds. The checks throw a Failure at the first mistake,
 * while the warnings go through everything and let the work continue. Most of them walk the
 * operands of the program, whose position leads to the word in the program and to its line in the
 * text. Channel numbers carry the place: without the last digit they give the group, without the
 * last two the slot. The text of an objection is the result of the helpers, and an empty one means
 * that nothing is wrong.
 */
#include "Checks.h"

#include <1131/Program.h>
#include <rackio/IoTypes.h>
#include <tools/TextFile.h>

namespace host {
namespace {

constexpr unsigned POINTS = 10; ///< a group's channels begin at its number times this
// Channel 213 is in group 213 / 10 = 21 and in the slot that begins at 200. The code of a module
// is such a first channel, so code / POINTS is the first group of its slot.
constexpr unsigned POINTS_OF_SLOT = 100;

std::string textOfGroup(unsigned group) {
    return "group " + std::to_string(group);
}

/// The module learns of a slot by its first group.
void checkGroups(const Project& project) {
    // The last digit of a group is its place in the slot. Group 21 begins at channel 210, in the
    // slot of group 20, and is refused unless group 20 is named too.
    for (const auto& [number, group] : project.groups)
        if (number % 10 == 1 && !project.groups.contains(number - 1))
            throw Failure(tools::atLine(group.line, textOfGroup(number) +
                                                        " is a module's second: name its first, " +
                                                        textOfGroup(number - 1) + ", too"));
}

std::string textOfSlot(unsigned channel) {
    const IOChannel place(static_cast<std::uint16_t>(channel));
    return "slot " + std::to_string(place.rack) + "." + std::to_string(place.slot);
}

void checkSlots(const Project& project) {
    // Looking for the first group is enough, because checkGroups has run before and refuses a
    // second group without it. A module with code 300 collides with group 30; group 31 cannot
    // stand there alone.
    for (const auto& [code, module] : project.modules.byCode)
        if (project.groups.contains(code / POINTS))
            throw Failure(tools::atLine(module.line, textOfSlot(code) + " has " +
                                                         textOfGroup(code / POINTS) + " already"));
}

void checkValues(const Project& project) {
    // Leaves with the first entry, so one doubled value is reported at a time.
    for (const auto& [line, variable] : project.doubled)
        throw Failure(tools::atLine(line, textOf(variable) + " has a value from a line before"));
}

/// The groups 2 and 3 of a slot tell the states of the points in its groups 0 and 1, in remote
/// racks.
bool isPointState(std::uint16_t channel) {
    return !ladder::localPoint(channel) && channel < ladder::FIRST_EXTENDED_CHANNEL;
}

/// Why a channel stays as it is, or nothing: its group never reaches the rack, or is not there.
std::string objection(const Project& project, backplane::Kind rack, std::uint16_t channel) {
    // For a state the group to look for is the one with the points themselves, two lower: channel
    // 235 is in group 23, and the project has to name group 21.
    const bool isState = isPointState(channel);
    const std::string name = "channel " + std::to_string(channel);
    if (isState && rack != backplane::Kind::Remote) {
        // For channel 225 this is 200, and the text offers 200 to 207 and 210 to 217.
        const unsigned first = channel - channel % POINTS_OF_SLOT;
        return "no point has the " + name + "; those of " + textOfSlot(channel) + " are " +
               std::to_string(first) + " to " + std::to_string(first + 7) + " and " +
               std::to_string(first + 10) + " to " + std::to_string(first + 17);
    }
    // Extended channels pass without a group, as they belong to none that a project could name.
    // The test is on what the project declares, not on what is plugged.
    const unsigned group = channel / POINTS - (isState ? 2 : 0);
    if (channel < ladder::FIRST_EXTENDED_CHANNEL &&
        !project.groups.contains(static_cast<std::uint16_t>(group)))
        return "the project uses " + name + ": name its " + textOfGroup(group) +
               " among the inputs or outputs";
    return {};
}

/// An input is overwritten by the next scan.
void checkCoil(const Project& project, const Operand& operand) {
    // The direction comes from the declared group: a coil on channel 205 needs group 20 among the
    // outputs. Contacts pass here, since reading an output is allowed.
    if (operand.kind.isCoil && operand.index < ladder::FIRST_EXTENDED_CHANNEL &&
        !project.drives(operand.index / POINTS))
        throw Failure(operand.instruction.name + std::string(" sets an output, but channel ") +
                      std::to_string(operand.index) + " is an input");
}

/// What is wrong with a group in the rack, or nothing.
std::string objection(const backplane::Rack& rack, const SlotsOfBlocks& ofBlocks, unsigned number,
                      bool output) {
    // The tests go from the slot to the group, and the first that fails gives the text. Each one
    // relies on those before: the name of the module is put together after the empty slot is ruled
    // out, and the direction is asked when the group is known to be digital.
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
    // A channel that the module does not have has no unit. It differs from Bit as well, so a
    // second group on a module with one group is objected to here.
    if (rack.unitOf(first) != backplane::Unit::Bit)
        return "is no group of digital points on " + module;
    if (rack.isOutput(first) != output)
        return (output ? "is a group of inputs on " : "is a group of outputs on ") + module;
    return {};
}

/// The module of an operand that names one, or a channel of it, by its value.
std::optional<std::uint16_t> moduleNamedBy(const Project& project, const Operand& operand) {
    // Whether a setting holds the number of a module shows in the text of its role alone. Whoever
    // rewords these roles in the table has to keep both patterns, or the warnings about modules
    // fall silent.
    const std::string role = ladder::rolesOf(operand.instruction)[operand.ordinal].role;
    if (!role.starts_with("channel: ") && role.find("rack x 1000") == role.npos)
        return std::nullopt;
    // The value is that of the project's line. A setting without a line gives nothing, even if the
    // module holds a number in it.
    const auto value = project.values.find(parseVariable("LS" + std::to_string(operand.index)));
    if (value == project.values.end())
        return std::nullopt;
    // Cuts the channel off and keeps the slot: 1203 becomes 1200, which can be compared with the
    // codes of the declared modules.
    return static_cast<std::uint16_t>(value->second - value->second % POINTS_OF_SLOT);
}

/// The module that the groups of a slot need: the one that is there, if it has them. Else it is one
/// with 16 points, as the first group alone does not tell.
backplane::ModuleType digitalModule(const std::map<std::uint16_t, Group>& groups,
                                    std::uint16_t first, const backplane::Rack& declared) {
    using enum backplane::ModuleType;
    // Takes the number of a group, which has to be in the map, and not a channel. The slots of the
    // function blocks are left empty in both objections, so that a module which they declared can
    // fit here.
    const auto second = groups.find(first + 1);
    const bool fits = objection(declared, {}, first, groups.at(first).output).empty() &&
                      (second == groups.end() ||
                       objection(declared, {}, second->first, second->second.output).empty());
    const IOChannel place(static_cast<std::uint16_t>(first * POINTS));
    if (fits)
        return declared.plugged(place.rack, place.slot);
    // Nothing declared fits, so the directions decide. Inputs in group 20 with outputs in group 21
    // give DI8DO4; inputs with no second group, or with inputs there too, give DI16.
    if (groups.at(first).output)
        return DO16;
    return second != groups.end() && second->second.output ? DI8DO4 : DI16;
}

// An operand that names no module yields an empty optional, which equals no code, so it needs no
// test of its own.
bool usesModule(const Project& project, std::uint16_t code) {
    return std::ranges::any_of(operandsOf(project), [&](const Operand& operand) {
        return moduleNamedBy(project, operand) == code;
    });
}

/// Of two coils on an output the last one decides, so a line was copied. Only set and reset coils,
/// and a rung that reads the output, go on from what it is.
void checkCoils(const Project& project) {
    // Both containers hold outputs alone, as channels of other groups are passed over below. Coils
    // are kept for the whole program, reads for one rung.
    std::map<std::uint16_t, int> coils; // by channel, each with the line of the first one
    std::set<std::uint16_t> read;       // by the rung
    for (const Operand& operand : operandsOf(project)) {
        const std::string_view name = operand.instruction.name;
        if (operand.instruction.beginsRung())
            read.clear();
        if (operand.kind != ladder::Kind::Channel || !project.drives(operand.index / POINTS))
            continue;
        if (!operand.kind.isCoil) {
            // Operands come in the order of the program, so a contact counts for the coils behind
            // it in the same rung. This lets a rung that holds itself on have a second coil.
            read.insert(operand.index);
            continue;
        }
        const int line = project.lines[operand.position];
        // An existing entry stays as it is, so the message names the line of the first coil. Set
        // and reset coils are entered too: a plain coil behind one of them is refused unless its
        // rung reads the output, while a set coil behind a plain one passes.
        const auto [first, isFirst] = coils.emplace(operand.index, line);
        const bool goesOn =
            name.starts_with("STS") || name.starts_with("STR") || read.contains(operand.index);
        if (!isFirst && !goesOn)
            throw Failure(tools::atLine(line, "output " + std::to_string(operand.index) +
                                                  " has a coil already in line " +
                                                  std::to_string(first->second) +
                                                  ", which would no longer switch it: "
                                                  "correct the channel, or join both rungs if "
                                                  "either is to switch it on"));
    }
}

/// Of two instructions for one module, or one channel, the last one decides, also while it is
/// disabled. Settings without a line may differ.
void checkAnalogOutputs(const Project& project) {
    // A setting with a line is entered by its value, one without by its own name. So LS5 and LS6
    // collide if both lines say 1203, and LS5 used twice collides even without a line.
    std::map<std::string, int> lines; // by what the setting names
    for (const Operand& operand : operandsOf(project)) {
        const std::string name = operand.instruction.name;
        if (operand.kind != ladder::Kind::LongS || (name != "_MAO" && name != "_AOh"))
            continue;
        const Variable setting{&LS, operand.index};
        const auto value = project.values.find(setting);
        const int line = project.lines[operand.position];
        const auto [first, isFirst] = lines.emplace(
            value == project.values.end() ? textOf(setting) : textOf(LS, value->second), line);
        if (!isFirst)
            throw Failure(tools::atLine(line, textOf(setting) + " names what the " + name +
                                                  " in line " + std::to_string(first->second) +
                                                  " drives already, which would do so no longer: "
                                                  "correct the number, or join both"));
    }
}

/// Of an input that shares one with another input nothing is known.
void checkInputs(const BlockLines& block) {
    // One set serves all four kinds of inputs, so that a bool of a DI is also found as the failure
    // flag of an AI.
    std::set<ladder::Datum> written;
    for (const std::size_t group : {DI, AI, MDI, MAI})
        for (const BlockLines::Parameter& input : block.groups[group]) {
            // A block with this one input lets dataOf work out which data belong to it. The input
            // has to keep its kind, as its place among the groups is how dataOf learns of it.
            BlockLines alone;
            alone.groups[group] = {input};
            for (const ladder::Datum& datum : dataOf(alone))
                if ((datum.isBit() || datum.isWord()) && !written.insert(datum).second)
                    throw Failure(tools::atLine(
                        input.line, "the 1131 block writes " + textOf(datum) +
                                        " already: an input's value and its failure bool are for "
                                        "this input alone"));
        }
}

// The table marks these two roles as data that an instruction keeps from scan to scan; whatever
// else writes there disturbs it.
bool isMemory(const Operand& operand) {
    const std::string role = ladder::rolesOf(operand.instruction)[operand.ordinal].role;
    return role == ladder::OWN_MEMORY || role == ladder::ELAPSED_TIME;
}

/// Of a bool, a result, or a point.
std::string nameOf(const Operand& operand) {
    using ladder::Kind;
    // The result serves as a key as well as a text. The prefix keeps LD7 and FD7 apart, and a
    // point is its bare number, such as 205.
    const char* area = operand.kind == Kind::Bool     ? "bool "
                       : operand.kind == Kind::LongD  ? "LD"
                       : operand.kind == Kind::FloatD ? "FD"
                                                      : "";
    return area + std::to_string(operand.index);
}

/// Of the bools of a function the table does not tell it.
bool isWritten(const Operand& operand) {
    using ladder::Kind;
    // Any LD or FD counts without a look at its role, except in instructions with the trait Moves.
    // Bools and points count as coils alone.
    return operand.kind.isCoil || (operand.instruction.trait != ladder::Trait::Moves &&
                                   (operand.kind == Kind::LongD || operand.kind == Kind::FloatD));
}

/// Also where one stands there twice on purpose: only what enables it differs.
bool isSameInstruction(const Project& project, const Operand& one, const Operand& other) {
    // Instructions are compared by address, as operands refer to the entries of one table.
    if (&one.instruction != &other.instruction)
        return false;
    // position - ordinal is the place of the first operand. An operand at position 12 with ordinal
    // 2 begins its list at 10, and both lists are compared word by word from there, without the
    // enabling operands.
    const auto roles = ladder::rolesOf(one.instruction);
    for (std::size_t i = 0; i < roles.size(); ++i)
        if (!roles[i].role.starts_with("enable") &&
            project.program[one.position - one.ordinal + i] !=
                project.program[other.position - other.ordinal + i])
            return false;
    return true;
}

} // namespace

void checkChannels(const Project& project, backplane::Kind rack) {
    // Here the program alone is read. Channels that other lines name go to warnOfNamedPoints,
    // which does not refuse them.
    for (const Operand& operand : operandsOf(project))
        if (operand.kind == ladder::Kind::Channel)
            tools::forLine(project.lines[operand.position], [&] {
                // The objection comes before checkCoil, so a group that is not named is reported
                // as such and not as an input.
                if (const std::string wrong = objection(project, rack, operand.index);
                    !wrong.empty())
                    throw Failure(wrong);
                checkCoil(project, operand);
            });
}

void warnOfNamedPoints(const Project& project, backplane::Kind rack) {
    // The sets hold each channel once, whatever number of lines use it, and keep no line to point
    // to.
    if (const auto used = project.used.find(ladder::Kind::Channel); used != project.used.end())
        for (const std::uint16_t channel : used->second)
            if (const std::string wrong = objection(project, rack, channel); !wrong.empty())
                tools::warn(wrong);
}

void checkProject(const Project& project) {
    // Groups come first, because checkSlots relies on their being complete.
    checkGroups(project);
    checkSlots(project);
    checkValues(project);
    checkUnits(project.modules);
    checkCoils(project);
    checkAnalogOutputs(project);
    checkInputs(project.block);
    // Steps from opcode to opcode: one at position 10 with 3 words behind it leads to 14. If
    // anything follows an _END, position is already at that instruction, and its line is the one
    // reported.
    for (std::size_t position = 0; position < project.program.size();) {
        const std::uint16_t opcode = project.program[position];
        position += 1 + kasOpCodeInfo[opcode].words;
        if (opcode == ladder::OPCODE_END && position < project.program.size())
            throw Failure(
                tools::atLine(project.lines[position], "this never runs: it stands behind _END"));
    }
}

void warnOfDroppedOutputs(const Project& before, const Project& project) {
    // Groups and modules differ in what happens to their outputs, hence the two loops. A group
    // counts as dropped also when it is still named, but as inputs.
    for (const auto& [number, group] : before.groups)
        if (group.output && !project.drives(number))
            tools::warn("the project drops output " + textOfGroup(number) + ": its outputs from " +
                        std::to_string(number * POINTS) + " on go off");
    // A module that is still declared is told of if the project before had an instruction for it
    // and this one has none. One that no instruction drove before is passed over.
    for (const auto& [code, module] : before.modules.byCode)
        if (hasOutputs(module) && !project.modules.byCode.contains(code))
            tools::warn("the project drops the module in " + textOfSlot(code) +
                        ": its outputs stay as they are");
        else if (hasOutputs(module) && usesModule(before, code) && !usesModule(project, code))
            tools::warn("no instruction drives the module in " + textOfSlot(code) +
                        " any more: its outputs stay as they are");
}

void warnOfUndeclaredModules(const Project& project) {
    // Gives one warning for each module, however many operands name it. The insertion stands last
    // in the condition, so that codes of declared modules do not get in.
    std::set<unsigned> told;
    for (const Operand& operand : operandsOf(project))
        if (const auto code = moduleNamedBy(project, operand);
            code && !project.modules.byCode.contains(*code) && told.insert(*code).second)
            tools::warn(operand.instruction.name +
                        (" has no module: LS" + std::to_string(operand.index)) + " names " +
                        textOfSlot(*code) + ", which no \"module\" line declares");
}

void warnOfSharedMemory(const Project& project) {
    // The owners point into this vector, so it has to outlive them and must not grow.
    const std::vector<Operand> operands = operandsOf(project);
    std::map<std::string, const Operand*> owners;
    for (const Operand& operand : operands)
        if (isMemory(operand))
            owners.try_emplace(nameOf(operand), &operand);
    // The owners are complete before this second pass, so a write that stands above the owner in
    // the program is found too. The owner passes as the same instruction as itself.
    std::map<std::string, std::set<int>> shared; // each with its lines
    for (const Operand& operand : operands) {
        if (!isMemory(operand) && !isWritten(operand))
            continue;
        const auto owner = owners.find(nameOf(operand));
        if (owner == owners.end() || isSameInstruction(project, operand, *owner->second))
            continue;
        for (const Operand* one : {&operand, owner->second})
            shared[owner->first].insert(project.lines[one->position]);
    }
    std::string list;
    for (const auto& [name, lines] : shared) {
        list += (list.empty() ? "" : "; ") + name + " in lines";
        for (const int line : lines)
            list += ' ' + std::to_string(line);
    }
    if (!list.empty())
        tools::warn("the own memory of one instruction is changed by another one: " + list);
}

void completeModules(Project& project, const backplane::Rack& declared) {
    const bool allHaveTwo = declared.kind() == backplane::Kind::Remote;
    // A copy, so that digitalModule sees the groups that the lines name, and none that this loop
    // adds.
    const auto named = project.groups;
    for (const auto& [number, group] : named) {
        if (number % 10 != 0)
            continue;
        // The key is the first channel of the slot, 200 for group 20, and not the number of the
        // group.
        project.modules.digital[number * POINTS] = digitalModule(named, number, declared);
        const unsigned second = (number + 1) * POINTS;
        // In a remote rack the second group takes the direction of the first; elsewhere the
        // declared module decides whether there is one, and its direction. A second group that the
        // project names itself is kept, as emplace does not replace it. The added one borrows the
        // line of the first for messages.
        if (allHaveTwo || declared.unitOf(second) == backplane::Unit::Bit)
            project.groups.emplace(
                number + 1,
                Group{allHaveTwo ? group.output : declared.isOutput(second), group.line});
    }
}

/// Points that the module of a declared group does not have.
void warnOfPoints(const Project& project, const backplane::Rack& rack) {
    // Asks for the unit at the beginning of the group first: if that is no digital point, the
    // whole group has its warning already. With 8 points in group 20, channel 200 is a Bit and 209
    // has no unit, so 209 is told of.
    for (const Operand& operand : operandsOf(project))
        if (operand.kind == ladder::Kind::Channel &&
            project.groups.contains(operand.index / POINTS) &&
            rack.unitOf(operand.index / POINTS * POINTS) == backplane::Unit::Bit &&
            !rack.unitOf(operand.index))
            tools::warn(tools::atLine(project.lines[operand.position],
                                      "the module in " + textOfSlot(operand.index) +
                                          " has no channel " + std::to_string(operand.index)));
}

void warnOfRack(const Project& project, const backplane::Rack& rack,
                const SlotsOfBlocks& ofBlocks) {
    for (const auto& [number, group] : project.groups)
        if (const std::string wrong = objection(rack, ofBlocks, number, group.output);
            !wrong.empty())
            tools::warn(tools::atLine(group.line, textOfGroup(number) + " " + wrong));
    // An empty slot has the type None, which differs from every declared type, so it is warned of
    // here as well.
    for (const auto& [code, module] : project.modules.byCode)
        if (const IOChannel place(code); rack.plugged(place.rack, place.slot) != module.type)
            tools::warn(tools::atLine(module.line, textOfSlot(code) + " holds no " +
                                                       nameOf(module.type) + " module"));
    warnOfPoints(project, rack);
}

} // namespace host
