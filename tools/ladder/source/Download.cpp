// A module clears what a download does not name. So the download names everything that the program
// uses. A change of some values is no such download: it names them alone.

#include "Download.h"

#include "Checks.h"

#include <algorithm>
#include <random>
#include <ranges>

namespace host {
namespace {

using Values = std::map<Variable, std::uint32_t>;

// With two bytes for the count and for each index, a full block of four-byte values has 2 + 160 *
// 6 = 962 bytes, and one of bools 2 + 160 * 3 = 482.
constexpr std::size_t MOST_VALUES = 160;

// Takes sets, vectors and spans of numbers. Each one passes through a plain uint16_t, which turns
// the big-endian words of a program into the little-endian ones of the link.
template <typename Numbers>
Bytes listOf(const Numbers& numbers) {
    Bytes result;
    for (const std::uint16_t number : numbers)
        result.put(le16(number));
    return result;
}

enum class Direction { Input, Output };

Bytes listOfGroups(const Project& project, Direction direction) {
    std::vector<std::uint16_t> numbers;
    for (const auto& [number, group] : project.groups)
        if (group.output == (direction == Direction::Output))
            numbers.push_back(number);
    // The count is of groups and not of bytes: three groups give a 3 and six bytes.
    return counted(listOf(numbers), numbers.size());
}

void sendProgram(Link& link, std::span<const be16> program) {
    // In contrast to the lists of groups, the count of each part is in bytes, as the program is
    // cut after it has become bytes.
    sendBlocks(listOf(program), [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        link.ask(SERVICE_DOWNLOAD_PROGRAM,
                 Bytes().put(block).add(counted(Bytes().add(part), part.size())).put(le16(0)));
    });
}

/// Sends the values of one area in ascending order.
void sendValues(Link& link, const Area& area, const std::map<Variable, std::uint32_t>& all) {
    // Areas are told apart by their address, here and below, so a Variable has to point to the one
    // LS, FS or B and not to a copy.
    std::vector<std::pair<std::uint16_t, std::uint32_t>> values;
    for (const auto& [variable, value] : all)
        if (variable.area == &area)
            values.emplace_back(variable.index, value);
    std::size_t block = 0;
    // Each block has the count, then all its indices, then all its values in the same order. An
    // area without values sends nothing.
    for (std::span rest = values; !rest.empty();) {
        const auto part = rest.first(std::min(rest.size(), MOST_VALUES));
        rest = rest.subspan(part.size());
        Bytes data = Bytes().put(le16(static_cast<std::uint16_t>(part.size())));
        for (const auto& [index, value] : part)
            data.put(le16(index));
        for (const auto& [index, value] : part)
            area.bytes == 1 ? data.put(static_cast<std::uint8_t>(value)) : data.put(le32(value));
        // The last block is marked like one that stands alone. 400 values go as 160 and 160 with
        // the numbers of blocks 0 and 1, and then 80 with ONLY_BLOCK.
        const std::uint8_t number = rest.empty() ? Link::ONLY_BLOCK : numberOf(block++);
        // LS have a service of their own, with the number of the block in the data. For the others
        // it goes beside the data, and what is not FS is sent as bools.
        if (&area == &LS)
            link.ask(SERVICE_DOWNLOAD_PARAMETERS, Bytes().put(number).add(data).put(le16(0)));
        else
            link.command(&area == &FS ? COMMAND_FLOAT_VALUES : COMMAND_INTERNAL_BOOLS, data,
                         number);
    }
}

void sendValues(Link& link, const std::map<Variable, std::uint32_t>& values) {
    // Values of another area than these three would be left out without a word.
    for (const Area* area : {&LS, &FS, &B})
        sendValues(link, *area, values);
}

/// Notes the FD in which queues hold their values, as their settings say.
void noteQueues(Link& link, const Project& project, const Values& values,
                std::set<std::uint16_t>& used) {
    std::vector<std::uint32_t> settings;
    for (const Operand& storage : operandsOf(project)) {
        const auto roles = ladder::rolesOf(storage.instruction);
        if (roles[storage.ordinal].role != ladder::QUEUE_STORAGE)
            continue;
        // The settings are read from the module when the first queue turns up, so a project
        // without queues costs no reading.
        if (settings.empty())
            settings = readAll(link, LS);
        // Finds another operand of the same instruction by its role. The queue's entry in the
        // table must have each role asked for here, because the place found is not tested.
        const auto setting = [&](std::string_view role) {
            const auto found = std::ranges::find(roles, role, &ladder::OperandRole::role);
            const std::size_t ordinal = found - roles.begin();
            // position - ordinal is the first operand of the queue; adding the ordinal of the
            // other role leads to the word with the number of its LS.
            const std::uint16_t index =
                project.program[storage.position + ordinal - storage.ordinal];
            // A value about to be sent goes before the one in the module. Lines that have not
            // changed are missing from values, and then the module's own value counts, which a
            // host may have altered. A setting beyond those the module has counts as 0.
            const auto line = values.find({&LS, index});
            return line != values.end()      ? line->second
                   : index < settings.size() ? settings[index]
                                             : 0;
        };
        const std::size_t width = ladder::widthOfQueue(setting(ladder::QUEUE_KIND));
        // The product is made in 64 bits, since a capacity may be any 32-bit value. A capacity of
        // 10 with width 2 from FD100 on notes FD100 to FD119, and a range too long stops at the
        // end of the FD.
        std::uint64_t left = std::uint64_t{setting(ladder::QUEUE_CAPACITY)} * width;
        for (std::size_t index = static_cast<std::uint16_t>(setting(ladder::QUEUE_STORAGE));
             left > 0 && index < ladder::NUM_VALUES; ++index, --left)
            used.insert(static_cast<std::uint16_t>(index));
    }
}

/// Who can switch a bool or an output point.
enum class Driver { Others, Instruction, Coil };

/// Of an operand by its role, if it is not only read. The role of one that its instruction writes
/// begins with another word than these.
std::optional<Driver> driverOf(std::string_view role) {
    // The first word of a role decides, or the whole role if it has no space. A new role in the
    // table that is only read needs its first word here, or its bool would count as driven and
    // keep its value.
    constexpr std::string_view READERS[] = {
        "enable", "input", "count", "set",   "reset",  "load",   "raise",   "lower",
        "hold",   "start", "take",  "track", "manual", "remove", "command", "acknowledge"};
    if (std::ranges::count(READERS, role.substr(0, role.find(' '))) > 0)
        return std::nullopt;
    return role == "output" ? Driver::Coil : Driver::Instruction;
}

/// What something can switch. All else is off, also where the project reads it.
std::map<ladder::Datum, Driver> driversIn(const Project& project) {
    std::map<ladder::Datum, Driver> drivers;
    // A new entry begins as Others, the lowest Driver, and max raises it. So the strongest driver
    // remains in whatever order they are noted, which ties this to the order of the enumerators.
    // Points in groups that are no outputs are not entered.
    const auto note = [&](const ladder::Datum& datum, Driver driver) {
        if (datum.kind == DATA_BOOL ||
            (datum.kind == DATA_POINT && project.drives(datum.index / 10)))
            drivers[datum] = std::max(drivers[datum], driver);
    };
    const auto noteWritten = [&](const ladder::Datum& datum) { note(datum, Driver::Others); };
    std::ranges::for_each(project.tags | std::views::values, noteWritten);
    std::ranges::for_each(project.modbus[COIL_MAP] | std::views::values, noteWritten);
    std::ranges::for_each(inputDataOf(project.block), noteWritten);
    // The end is not included. Bools of B that the project does not use are left out, though a
    // host could write them too.
    for (std::uint16_t index = B.first; index < B.end; ++index) // any host writes these
        if (project.uses({&B, index}))
            noteWritten({DATA_BOOL, index});
    for (const Operand& operand : operandsOf(project)) {
        const bool isBool = operand.kind == ladder::Kind::Bool;
        if (!isBool && operand.kind != ladder::Kind::Channel)
            continue;
        // A contact has no driver and adds nothing, so a bool that is merely read stays out of the
        // map unless something above has entered it.
        if (const auto driver =
                driverOf(ladder::rolesOf(operand.instruction)[operand.ordinal].role))
            note({isBool ? DATA_BOOL : DATA_POINT, operand.index}, *driver);
    }
    return drivers;
}

/// Names what keeps its value.
void sendKeepLists(Link& link, const Project& project, const Values& values) {
    // A copy, because the queues add to it and the undriven data leave it, while the project stays
    // as it is.
    auto used = project.used;
    noteQueues(link, project, values, used[ladder::Kind::FloatD]);
    const auto drivers = driversIn(project);
    // What nothing can switch is not named and so begins off. Otherwise a bool that was on when
    // its coil was deleted would stay on for good. LD and FD stay in their lists whether or not
    // something writes them.
    for (const auto& [kind, data] :
         {std::pair(ladder::Kind::Bool, DATA_BOOL), std::pair(ladder::Kind::Channel, DATA_POINT)})
        std::erase_if(used[kind],
                      [&](std::uint16_t index) { return !drivers.contains({data, index}); });
    const std::pair<ladder::Kind, ladder::LadderCommandCode> lists[] = {
        {ladder::Kind::Bool, COMMAND_KEEP_B},
        {ladder::Kind::LongD, COMMAND_KEEP_LD},
        {ladder::Kind::FloatD, COMMAND_KEEP_FD},
        {ladder::Kind::Channel, COMMAND_KEEP_POINTS},
    };
    for (const auto& [kind, command] : lists)
        sendBlocks(listOf(used[kind]), [&](std::uint8_t block, std::span<const std::uint8_t> part) {
            link.command(command, Bytes().add(part), block);
        });
}

void sendText(Link& link, const std::string& text) {
    // The bytes that are sent point into this string, so it has to live until sendBlocks is done.
    const std::string marked = std::string(PROJECT_MARK) + text;
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(marked.data());
    sendBlocks({bytes, marked.size()}, [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        // The data repeat the number of the block in 16 bits, and there the last one is 0xFFFF
        // instead of ONLY_BLOCK.
        const bool last = block == Link::ONLY_BLOCK;
        link.command(COMMAND_PROJECT_IMAGE, Bytes().put(le16(last ? 0xFFFF : block)).add(part),
                     block);
    });
}

/// A module has its settings up to the last one that it is given a value for. Others that the
/// project names are in use too, and keep what hosts and masters have written.
void sendUsedValues(Link& link, const Project& project) {
    Bytes counts;
    // The message has just the two counts, so the order, LS before FS, tells which is which.
    for (const ladder::Kind kind : {ladder::Kind::LongS, ladder::Kind::FloatS}) {
        const auto used = project.used.find(kind);
        // The sets are sorted, so the last element is the highest index; an entry in used must not
        // be empty. With LS3 and LS17 the count is 18, and a kind that is not used gives -1 + 1 =
        // 0.
        const int last = used == project.used.end() ? -1 : *used->second.rbegin();
        counts.put(le16(static_cast<std::uint16_t>(last + 1)));
    }
    link.command(COMMAND_USED_VALUES, counts);
}

// --- what changes --------------------------------------------------------------------------------

Values startValues(const Project& project, const Project* before) {
    Values values = project.values;
    // A line that says the same as before is no change, and the module keeps its value. With LS5
    // at 100 in both projects and set to 120 by a host, 120 stays. Without a project before, every
    // line is sent.
    if (before)
        std::erase_if(values, [&](const auto& value) {
            const auto line = before->values.find(value.first);
            return line != before->values.end() && line->second == value.second;
        });
    return values;
}

using Changes = std::vector<std::string>;

/// What the module has in place of these values.
std::vector<std::pair<Variable, std::uint32_t>> readOthers(Link& link, const Values& values) {
    std::vector<std::pair<Variable, std::uint32_t>> others;
    for (const Area* area : {&LS, &FS, &B}) {
        // Each area is read once, and not at all if none of the values lies in it.
        std::optional<std::vector<std::uint32_t>> present;
        for (const auto& [variable, value] : values) {
            if (variable.area != area)
                continue;
            if (!present)
                present = readAll(link, *area);
            // What the module sends begins with the area's first index, so the position is counted
            // from there. A value beyond its end has nothing to compare with and is left out. The
            // pairs carry the module's value, not the wanted one.
            const std::size_t position = variable.index - area->first;
            if (position < present->size() && present->at(position) != value)
                others.emplace_back(variable, present->at(position));
        }
    }
    return others;
}

/// New values of data that the project before has used too.
void addValues(Changes& changes, Link& link, const Project& before, Values values) {
    // Data that are new in this project had no use before, so nobody misses their old values.
    std::erase_if(values, [&](const auto& value) { return !before.uses(value.first); });
    for (const auto& [variable, present] : readOthers(link, values))
        changes.push_back(textOf(variable) + ": " + textOf(*variable.area, present) + " becomes " +
                          textOf(*variable.area, values.at(variable)));
}

/// Times and counts that the project does not name any more, settings that have not their line's
/// value, and bools that are on or have begun so. A setting that began without a line stays in the
/// module.
void addLosses(Changes& changes, Link& link, const Project& before, const Project& project) {
    std::string lost;
    // LD and FD are named without a value, as there is no line to compare them with.
    for (const auto& [kind, name] :
         {std::pair(ladder::Kind::LongD, "LD"), std::pair(ladder::Kind::FloatD, "FD")})
        if (const auto used = before.used.find(kind); used != before.used.end())
            for (const std::uint16_t index : used->second)
                if (!project.uses(kind, index))
                    lost += std::string(" ") + name + std::to_string(index);
    const auto lose = [&lost](const Variable& variable, std::uint32_t present) {
        lost += " " + textOf(variable) + "=" + textOf(*variable.area, present);
    };
    Values values = before.values;
    // Bools go out here because they are judged differently below: for them it counts whether they
    // are on, not whether they differ from their line.
    std::erase_if(values, [&](const auto& value) {
        return value.first.area == &B || project.uses(value.first);
    });
    for (const auto& [variable, present] : readOthers(link, values))
        lose(variable, present);
    // Reads all of B, so that bools without a line are found too. One whose line says on and that
    // is off now is named with its present value, because the line that switched it on at the
    // start is gone.
    const std::vector<std::uint32_t> bools = readAll(link, B);
    for (std::size_t i = 0; i < bools.size(); ++i) {
        const Variable variable{&B, static_cast<std::uint16_t>(B.first + i)};
        const auto line = before.values.find(variable);
        const bool beganOn = line != before.values.end() && line->second;
        if ((bools[i] || beganOn) && !project.uses(variable))
            lose(variable, bools[i]);
    }
    if (!lost.empty())
        changes.push_back("The project no longer uses these, and their values are lost:" + lost);
}

/// Outputs and relays that lose their coil and are left to others, and those that others lose.
void addDrivers(Changes& changes, const Project& before, const Project& project) {
    // Compares who could switch each datum before with who can now. A coil replaced by another
    // instruction is not told of, as the output still has something in the program that drives it.
    const auto drivers = driversIn(project);
    std::string left, lost;
    for (const auto& [datum, driver] : driversIn(before)) {
        const auto present = drivers.find(datum);
        // The second case asks whether the new project still uses the bool or has the output. If
        // it does not, the datum is no matter for this list.
        if (present != drivers.end())
            left += driver == Driver::Coil && present->second == Driver::Others
                        ? " " + textOf(datum)
                        : "";
        else if (driver == Driver::Others &&
                 (datum.kind == DATA_BOOL ? project.uses(ladder::Kind::Bool, datum.index)
                                          : project.drives(datum.index / 10)))
            lost += " " + textOf(datum);
    }
    if (!left.empty())
        changes.push_back("No coil drives these any more, so they stay as they are until a host, a "
                          "Modbus master or a block switches them:" +
                          left);
    if (!lost.empty())
        changes.push_back("Nothing switches these any more, so they are off:" + lost);
}

Changes changesOf(Link& link, const Project& project, const Present& present,
                  const Values& values) {
    Changes changes;
    if (present.isOtherProject(project))
        changes.push_back("Project " + project.name + " begins without the values of " +
                          present.name);
    // Without a project whose values go on there is nothing to compare, and the list has at most
    // the lines about the project's name and the block's tag.
    if (const Project* const before = present.before(project)) {
        addValues(changes, link, *before, values);
        addLosses(changes, link, *before, project);
        addDrivers(changes, *before, project);
    }
    // The module is asked for its tag if the project gives one, and a block without a tag so far
    // is not called renamed.
    if (const std::string tag = project.block.tag.empty() ? "" : readBlockTag(link);
        !tag.empty() && tag != project.block.tag)
        changes.push_back("The 1131 block " + tag + " is now called " + project.block.tag);
    return changes;
}

} // namespace

Present readPresent(Link& link) {
    // The stamp is read before the name and the project. If another download comes in between, the
    // stamp is the older one, and download() notices the difference.
    Bytes stamp = link.command(COMMAND_READ_STAMP);
    return {.stamp = std::move(stamp), .name = readProjectName(link), .project = findProject(link)};
}

bool download(Link& link, const Project& project, const Present& present) {
    const Values values = startValues(project, present.before(project));
    // Has to run before anything is sent, since it compares the project with what the module holds
    // now.
    const Changes changes = changesOf(link, project, present, values);
    const Bytes name = Bytes(project.name.begin(), project.name.end());
    link.inTurn([&] {
        link.ask(SERVICE_DOWNLOAD_CONFIGURATION,
                 counted(name, name.size())
                     .add(listOfGroups(project, Direction::Input))
                     .add(listOfGroups(project, Direction::Output)));
    });
    // Values and changes were worked out from what present tells. If the stamp has changed since,
    // another download came first and they no longer hold, so nothing more is sent or committed,
    // and the caller has to read the module again.
    if (link.command(COMMAND_READ_STAMP) != present.stamp)
        return false;
    sendModules(link, project.modules);
    sendProgram(link, project.program);
    sendText(link, project.text);
    sendTags(link, project.tags);
    sendModbusMaps(link, project.modbus);
    sendValues(link, values);
    sendUsedValues(link, project);
    sendKeepLists(link, project, values);
    sendBlockIo(link, project.block);
    tools::holdSignals(); // from here on the person learns how it ends
    for (const std::string& change : changes)
        std::printf("%s\n", change.c_str());
    // Puts the changes out ahead of the warnings and the commit.
    tools::flush();
    // Goes by the project found in the module and not by before(), as the outputs and addresses of
    // a project with another name can be dropped just as well.
    if (present.project) {
        warnOfDroppedOutputs(*present.project, project);
        warnOfMissedAddresses(present.project->modbus, project.modbus);
        if (hasBlock(link))
            tellOfParameters(present.project->block, project.block);
    }
    link.commit(Bytes().put(le32(std::random_device{}()))); // tells one download from another
    return true;
}

void write(Link& link, const Values& values) {
    // Values alone are of no use to a module without a program, so this stops before any of them
    // is sent.
    if (!hasProgram(link))
        throw Failure("the module has no project: download one first");
    link.inTurn([&] { sendValues(link, values); });
    // Commits with the stamp that is there already. Writing values is thus not taken for a new
    // download, and a Present that was read earlier still matches.
    link.commit(link.command(COMMAND_READ_STAMP));
}

} // namespace host
