// A module clears what a download does not name. So the download names everything that the program
// uses. A change of some values is no such download: it names them alone.

#include "Project.h"

#include "Checks.h"
#include <1131/Assembler.h>
#include <1131/Program.h>
#include <tools/TextFile.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <sstream>
#include <thread>

namespace host {
namespace {

constexpr std::string_view MARK = "#qkrm-host\n"; ///< before the text in the module
constexpr std::size_t LONGEST_NAME = sizeof(SExtent::aucIdentity);
constexpr std::size_t MOST_VALUES = 160;

void addGroups(std::istream& words, Group group, Project& project) {
    for (std::string word; words >> word;) {
        const auto number = bsp::parseNumber<std::uint16_t>(word);
        if (!number || !ladder::localGroup(*number))
            throw Failure("\"" + word +
                          "\" is no group of points; a group is numbered rack x 100 + "
                          "slot x 10 + group");
        if (project.groups.emplace(*number, group).first->second.output != group.output)
            throw Failure("group " + word + " cannot be both inputs and outputs");
    }
}

void takeName(std::istream& words, Project& project) {
    std::getline(words >> std::ws, project.name);
    if (project.name.empty() || project.name.size() > LONGEST_NAME)
        throw Failure("a project's name has 1 to " + std::to_string(LONGEST_NAME) + " characters");
}

void takeValue(const std::string& name, const std::string& value, Project& project) {
    const Variable variable = parseVariable(bsp::trimmed(name));
    project.values[variable] = parseValue(*variable.area, std::string(bsp::trimmed(value)));
}

/// Takes a line that is not part of the program; false when it is.
bool parseLine(const std::string& line, int number, Project& project) {
    std::istringstream words(line);
    std::string first;
    words >> first;
    if (first == "project")
        takeName(words, project);
    else if (first == "inputs" || first == "outputs")
        addGroups(words, {first == "outputs", number}, project);
    else if (first == "module")
        parseModule(words, number, project.modules);
    else if (first == "channel")
        parseChannel(words, project.modules);
    else if (first == "tag")
        parseTag(words, project.tags);
    else if (first == "block")
        parseBlockLine(words, project.block);
    else if (first == "modbus")
        parseModbusLine(words, project.modbus);
    else if (const auto equals = line.find('='); equals != line.npos)
        takeValue(line.substr(0, equals), line.substr(equals + 1), project);
    else
        return false;
    return true;
}

void noteBools(Project& project) {
    for (const auto& [variable, value] : project.values)
        if (variable.area == &B)
            project.used[ladder::Kind::Bool].insert(variable.index);
}

/// What only a host, a Modbus master or the 1131 block uses keeps its value too.
void noteNamedData(Project& project) {
    using ladder::Kind;
    const std::map<std::uint8_t, Kind> kinds = {
        {DATA_POINT, Kind::Channel}, {DATA_BOOL, Kind::Bool}, {DATA_LS, Kind::LongS},
        {DATA_LD, Kind::LongD},      {DATA_FS, Kind::FloatS}, {DATA_FD, Kind::FloatD}};
    std::vector<ladder::Datum> data = dataOf(project.block);
    std::ranges::copy(dataOf(project.modbus), std::back_inserter(data));
    for (const auto& [name, datum] : project.tags)
        data.push_back(datum);
    for (const ladder::Datum& datum : data)
        if (kinds.contains(datum.kind))
            project.used[kinds.at(datum.kind)].insert(datum.index);
}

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
    return counted(listOf(numbers), numbers.size());
}

void sendProgram(Link& link, std::span<const be16> program) {
    sendBlocks(listOf(program), [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        link.ask(SERVICE_DOWNLOAD_PROGRAM,
                 Bytes().put(block).add(counted(Bytes().add(part), part.size())).put(le16(0)));
    });
}

/// Sends the values of one area in ascending order.
void sendValues(Link& link, const Area& area, const std::map<Variable, std::uint32_t>& all) {
    std::vector<std::pair<std::uint16_t, std::uint32_t>> values;
    for (const auto& [variable, value] : all)
        if (variable.area == &area)
            values.emplace_back(variable.index, value);
    std::size_t block = 0;
    for (std::span rest = values; !rest.empty();) {
        const auto part = rest.first(std::min(rest.size(), MOST_VALUES));
        rest = rest.subspan(part.size());
        Bytes data = Bytes().put(le16(static_cast<std::uint16_t>(part.size())));
        for (const auto& [index, value] : part)
            data.put(le16(index));
        for (const auto& [index, value] : part)
            area.bytes == 1 ? data.put(static_cast<std::uint8_t>(value)) : data.put(le32(value));
        const std::uint8_t number = rest.empty() ? Link::ONLY_BLOCK : numberOf(block++);
        if (&area == &LS)
            link.ask(SERVICE_DOWNLOAD_PARAMETERS, Bytes().put(number).add(data).put(le16(0)));
        else
            link.command(&area == &FS ? COMMAND_FLOAT_VALUES : COMMAND_INTERNAL_BOOLS, data,
                         number);
    }
}

void sendValues(Link& link, const std::map<Variable, std::uint32_t>& values) {
    for (const Area* area : {&LS, &FS, &B})
        sendValues(link, *area, values);
}

/// Names what keeps its value.
void sendKeepLists(Link& link, const Project& project) {
    auto used = project.used;
    std::erase_if(used[ladder::Kind::Channel],
                  [&](std::uint16_t channel) { return !project.drives(channel / 10); });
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
    const std::string marked = std::string(MARK) + text;
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(marked.data());
    sendBlocks({bytes, marked.size()}, [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        const bool last = block == Link::ONLY_BLOCK;
        link.command(COMMAND_PROJECT_IMAGE, Bytes().put(le16(last ? 0xFFFF : block)).add(part),
                     block);
    });
}

/// A module has its settings up to the last one that it is given a value for. Others that the
/// project names are in use too, and keep what hosts and masters have written.
void sendUsedValues(Link& link, const Project& project) {
    Bytes counts;
    for (const ladder::Kind kind : {ladder::Kind::LongS, ladder::Kind::FloatS}) {
        const auto used = project.used.find(kind);
        const int last = used == project.used.end() ? -1 : *used->second.rbegin();
        counts.put(le16(static_cast<std::uint16_t>(last + 1)));
    }
    link.command(COMMAND_USED_VALUES, counts);
}

std::size_t readImageSize(Link& link) {
    return ByteReader(link.command(COMMAND_PROJECT_IMAGE_SIZE)).take<le32>();
}

} // namespace

std::vector<Operand> operandsOf(const Project& project) {
    std::vector<Operand> result;
    for (std::size_t position = 0; project.program[position] != ladder::OPCODE_END;) {
        const OpCodeInfo& info = kasOpCodeInfo[project.program[position++]];
        std::size_t word = position;
        for (const ladder::OperandKind operand : info.operands)
            if (operand != ladder::Kind::EdgeMemory) {
                if (!operand.canBeOff || project.program[word] < ladder::NUM_BOOLS)
                    result.push_back({info, operand, project.program[word], word, word - position});
                ++word;
            }
        position += info.words;
    }
    return result;
}

Project parseProject(const std::string& text, const std::string& name) {
    Project project{.text = text, .name = name};
    std::string program;
    tools::forEachLine(text, [&](const std::string& line, int number) {
        program += parseLine(line, number, project) ? "\n" : line + "\n";
    });
    const ladder::Assembly assembly = ladder::assemble(program);
    if (!assembly.error.empty())
        throw Failure(assembly.error);
    if (assembly.words.size() > ladder::PROGRAM_WORDS ||
        text.size() + MARK.size() > ladder::PROJECT_IMAGE_BYTES)
        throw Failure("the project is too large: the module holds " +
                      std::to_string(ladder::PROGRAM_WORDS) +
                      " words of program (instructions and operands) "
                      "and " +
                      std::to_string(ladder::PROJECT_IMAGE_BYTES / 1000) + " KB of text");
    project.program.assign(assembly.words.begin(), assembly.words.end());
    if (const auto fault = ladder::findFault(project.program, ladder::Form::Downloaded,
                                             ladder::FIRST_TEMPORARY_BOOL))
        throw Failure(fault->position < assembly.lines.size()
                          ? tools::atLine(assembly.lines[fault->position], fault->reason)
                          : fault->reason);
    checkProject(project, assembly.lines);
    for (const Operand& operand : operandsOf(project))
        project.used[operand.kind].insert(operand.index);
    noteBools(project);
    noteNamedData(project);
    return project;
}

std::string readProjectName(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_IDENTITY);
    const auto name = ByteReader(reply).bytes(sizeof(SExtent::aucIdentity));
    return std::string(bsp::trimmed(std::string(name.begin(), name.end())));
}

std::optional<Project> findProject(Link& link) {
    const Bytes image = link.undisturbed([&] {
        return link.readBack(COMMAND_PROJECT_IMAGE_READ, readImageSize(link), "its project");
    });
    const std::string text(image.begin(), image.end());
    if (!text.starts_with(MARK))
        return std::nullopt;
    const std::string name = readProjectName(link);
    try {
        return parseProject(text.substr(MARK.size()), name);
    } catch (const Failure& failure) { // it must not stand in the way of a new one
        tools::warn(std::string("the module's project is not understood: ") + failure.what());
        return std::nullopt;
    }
}

Project readProject(Link& link) {
    if (const auto project = findProject(link))
        return *project;
    throw Failure("the module has no project that qkrm-host has downloaded");
}

bool hasProgram(Link& link) {
    return readImageSize(link) > 0 || !readProjectName(link).empty();
}

void download(Link& link, const Project& project) {
    const Bytes name = Bytes(project.name.begin(), project.name.end());
    link.inTurn([&] {
        link.ask(SERVICE_DOWNLOAD_CONFIGURATION,
                 counted(name, name.size())
                     .add(listOfGroups(project, Direction::Input))
                     .add(listOfGroups(project, Direction::Output)));
    });
    sendModules(link, project.modules);
    sendProgram(link, project.program);
    sendText(link, project.text);
    sendTags(link, project.tags);
    sendModbusMaps(link, project.modbus);
    sendValues(link, project.values);
    sendUsedValues(link, project);
    sendKeepLists(link, project);
    sendBlockIo(link, project.block);
    link.commit(Bytes().put(le32(std::random_device{}()))); // tells one download from another
    sendBlockTag(link, project.block);
}

void write(Link& link, const std::map<Variable, std::uint32_t>& values) {
    if (!hasProgram(link))
        throw Failure("the module has no project: download one first");
    link.inTurn([&] { sendValues(link, values); });
    link.commit(link.command(COMMAND_READ_STAMP));
}

} // namespace host
