#include "Project.h"

#include <1131/Assembler.h>
#include <1131/Program.h>
#include <tools/TextFile.h>

#include <algorithm>
#include <sstream>

namespace host {
namespace {

constexpr std::size_t LONGEST_NAME = sizeof(SExtent::aucIdentity);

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
    project.hasNameLine = true;
}

void takeValue(const std::string& name, const std::string& value, int line, Project& project) {
    const Variable variable = parseVariable(bsp::trimmed(name));
    if (project.values.contains(variable))
        project.doubled.emplace(line, variable);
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
        parseBlockLine(words, number, project.block);
    else if (first == "modbus")
        parseModbusLine(words, project.modbus);
    else if (const auto equals = line.find('='); equals != line.npos)
        takeValue(line.substr(0, equals), line.substr(equals + 1), number, project);
    else
        return false;
    return true;
}

void noteValues(Project& project) {
    for (const auto& [variable, value] : project.values)
        project.used[variable.area->kind].insert(variable.index);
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

std::size_t readImageSize(Link& link) {
    return ByteReader(link.command(COMMAND_PROJECT_IMAGE_SIZE)).take<le32>();
}

} // namespace

bool haveSameModules(const Project& one, const Project& other) {
    const auto isSameGroup = [](const auto& a, const auto& b) {
        return a.first == b.first && a.second.output == b.second.output;
    };
    const auto isSameModule = [](const auto& a, const auto& b) {
        return a.first == b.first && a.second.type == b.second.type;
    };
    return std::ranges::equal(one.groups, other.groups, isSameGroup) &&
           std::ranges::equal(one.modules.byCode, other.modules.byCode, isSameModule);
}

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
        text.size() + PROJECT_MARK.size() > ladder::PROJECT_IMAGE_BYTES)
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
    project.lines = assembly.lines;
    for (const Operand& operand : operandsOf(project))
        project.used[operand.kind].insert(operand.index);
    noteValues(project);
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
    if (!text.starts_with(PROJECT_MARK))
        return std::nullopt;
    const std::string name = readProjectName(link);
    try {
        return parseProject(text.substr(PROJECT_MARK.size()), name);
    } catch (const Failure& failure) { // it must not stand in the way of a new one
        tools::warn(std::string("the module's project is not understood: ") + failure.what());
        return std::nullopt;
    }
}

Project readProject(Link& link) {
    if (const auto project = findProject(link))
        return *project;
    throw Failure("the module has no project that qkrm-ladder has downloaded");
}

bool hasProgram(Link& link) {
    return readImageSize(link) > 0 || !readProjectName(link).empty();
}

} // namespace host
