// A module clears what a download does not name. So the download names everything that the program
// uses, and a change of some values brings the others as they are.

#include "Project.h"

#include <1131/Assembler.h>
#include <1131/Program.h>
#include <bsp/Text.h>

#include <algorithm>
#include <chrono>
#include <sstream>
#include <thread>

namespace host {
namespace {

constexpr std::string_view MARK = "#qkrm-host\n"; ///< before the text in the module
constexpr std::size_t LONGEST_NAME = sizeof(SExtent::aucIdentity);
constexpr std::size_t MOST_BYTES = 960; ///< of a list in one request; a multiple of every element
constexpr std::size_t MOST_VALUES = 160;
constexpr std::chrono::milliseconds TIME_OF_SCANS(200);

std::vector<std::uint16_t> groupsOf(std::istream& words) {
    std::vector<std::uint16_t> result;
    for (std::string word; words >> word;) {
        const auto group = bsp::parseNumber<std::uint16_t>(word);
        if (!group || !ladder::localGroup(*group))
            throw Failure("\"" + word +
                          "\" is no group of points; a group is numbered rack x 100 + "
                          "slot x 10 + group");
        result.push_back(*group);
    }
    return result;
}

/// Takes a line that is not part of the program; false when it is.
bool parseLine(const std::string& line, Project& project) {
    if (const auto equals = line.find('='); equals != line.npos) {
        const Variable variable = parseVariable(bsp::trimmed(line.substr(0, equals)));
        project.values[variable] =
            parseValue(*variable.area, std::string(bsp::trimmed(line.substr(equals + 1))));
        return true;
    }
    std::istringstream words(line);
    std::string first;
    words >> first;
    if (first == "project") {
        std::getline(words >> std::ws, project.name);
        if (project.name.size() > LONGEST_NAME)
            throw Failure("a project's name has at most " + std::to_string(LONGEST_NAME) +
                          " characters");
    } else if (first == "inputs")
        project.inputs = groupsOf(words);
    else if (first == "outputs")
        project.outputs = groupsOf(words);
    else
        return false;
    return true;
}

/// Notes what the program's operands name.
void noteOperands(Project& project) {
    for (std::size_t position = 0; position < project.program.size();) {
        const OpCodeInfo& info = kasOpCodeInfo[project.program[position++]];
        const be16* word = project.program.data() + position;
        for (const ladder::Kind kind : info.operands)
            if (kind != ladder::Kind::EdgeMemory)
                project.used[kind].insert(*word++);
        position += info.words;
    }
}

/// A point whose group the project does not declare never reaches the rack.
void checkChannels(Project& project) {
    std::set<std::uint16_t> groups(project.inputs.begin(), project.inputs.end());
    groups.insert(project.outputs.begin(), project.outputs.end());
    for (const std::uint16_t channel : project.used[ladder::Kind::Channel])
        if (channel < ladder::FIRST_EXTENDED_CHANNEL && !groups.contains(channel / 10))
            throw Failure("the program uses channel " + std::to_string(channel) +
                          ": name its group " + std::to_string(channel / 10) +
                          " among the inputs or outputs");
}

void noteBools(Project& project) {
    for (const auto& [variable, value] : project.values)
        if (variable.area == &B)
            project.used[ladder::Kind::Bool].insert(variable.index);
}

/// The blocks of a list are numbered from 0 on, and again from 0 when the numbers are used up. The
/// last one has a number of its own.
std::uint8_t numberOf(std::size_t block, bool last) {
    constexpr std::size_t NUMBERS = 254;
    return last ? Link::ONLY_BLOCK : static_cast<std::uint8_t>(block % NUMBERS);
}

template <typename Send>
void sendBlocks(std::span<const std::uint8_t> list, Send sendBlock) {
    std::size_t block = 0;
    for (; list.size() > MOST_BYTES; list = list.subspan(MOST_BYTES))
        sendBlock(numberOf(block++, false), list.first(MOST_BYTES));
    sendBlock(numberOf(block, true), list);
}

template <typename Numbers>
Bytes listOf(const Numbers& numbers) {
    Bytes result;
    for (const std::uint16_t number : numbers)
        result.put(le16(number));
    return result;
}

Bytes counted(const Bytes& list, std::size_t count) {
    return Bytes().put(le16(static_cast<std::uint16_t>(count))).add(list);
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
        const std::uint8_t number = numberOf(block++, rest.empty());
        if (&area == &LS)
            link.ask(SERVICE_DOWNLOAD_PARAMETERS, Bytes().put(number).add(data).put(le16(0)));
        else
            link.command(&area == &FS ? COMMAND_FLOAT_VALUES : COMMAND_INTERNAL_BOOLS, data,
                         number);
    }
}

/// Names what keeps its value.
void sendKeepLists(Link& link, const Project& project) {
    auto used = project.used;
    std::erase_if(used[ladder::Kind::Channel], [&](std::uint16_t channel) {
        return std::ranges::find(project.outputs, channel / 10) == project.outputs.end();
    });
    const std::pair<ladder::Kind, LadderCommandCode> lists[] = {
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

enum class Program { New, Same };

void send(Link& link, const Project& project, Program program) {
    const Bytes name = Bytes(project.name.begin(), project.name.end());
    link.ask(SERVICE_DOWNLOAD_CONFIGURATION,
             counted(name, name.size())
                 .add(counted(listOf(project.inputs), project.inputs.size()))
                 .add(counted(listOf(project.outputs), project.outputs.size())));
    if (program == Program::New) {
        sendProgram(link, project.program);
        sendText(link, project.text);
    }
    for (const Area* area : {&LS, &FS, &B})
        sendValues(link, *area, project.values);
    sendKeepLists(link, project);
    constexpr std::size_t NO_BLOCK_IO = 40; // counts of the 1131 flexible block
    link.command(COMMAND_IO_COUNTS, Bytes(NO_BLOCK_IO));
    link.command(COMMAND_COMMIT, Bytes().put(le32(0)));
    std::this_thread::sleep_for(TIME_OF_SCANS); // the next one takes the download over
}

} // namespace

Project parseProject(const std::string& text, const std::string& name) {
    Project project{.text = text, .name = name};
    std::string program;
    std::istringstream lines(text);
    int number = 1;
    for (std::string line; std::getline(lines, line); ++number, program += '\n') {
        line = bsp::trimmed(line.substr(0, line.find('#')));
        try {
            if (!parseLine(line, project))
                program += line;
        } catch (const Failure& failure) {
            throw Failure("line " + std::to_string(number) + ": " + failure.what());
        }
    }
    const ladder::Assembly assembly = ladder::assemble(program);
    if (!assembly.error.empty())
        throw Failure(assembly.error);
    if (assembly.words.size() > PROGRAM_WORDS || text.size() + MARK.size() > PROJECT_IMAGE_BYTES)
        throw Failure("the project is too large: the module holds " +
                      std::to_string(PROGRAM_WORDS) +
                      " words of program (instructions and operands) "
                      "and " +
                      std::to_string(PROJECT_IMAGE_BYTES / 1000) + " KB of text");
    project.program.assign(assembly.words.begin(), assembly.words.end());
    if (const auto fault =
            ladder::findFault(project.program, ladder::Form::Downloaded, FIRST_TEMPORARY_BOOL))
        throw Failure(fault->position < assembly.lines.size()
                          ? "line " + std::to_string(assembly.lines[fault->position]) + ": " +
                                fault->reason
                          : fault->reason);
    noteOperands(project);
    checkChannels(project);
    noteBools(project);
    return project;
}

std::string readProjectName(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_IDENTITY);
    const auto name = ByteReader(reply).bytes(sizeof(SExtent::aucIdentity));
    return std::string(bsp::trimmed(std::string(name.begin(), name.end())));
}

Project readProject(Link& link) {
    const Bytes size = link.command(COMMAND_PROJECT_IMAGE_SIZE);
    const Bytes image =
        link.readBack(COMMAND_PROJECT_IMAGE_READ, ByteReader(size).take<le32>(), "its project");
    const std::string text(image.begin(), image.end());
    if (!text.starts_with(MARK))
        throw Failure("the module has no project that qkrm-host has downloaded");
    return parseProject(text.substr(MARK.size()), readProjectName(link));
}

void download(Link& link, const Project& project) {
    send(link, project, Program::New);
}

void write(Link& link, const std::map<Variable, std::uint32_t>& values) {
    Project project = readProject(link);
    project.values = values;
    noteBools(project);
    for (const Area* area : {&LS, &FS}) {
        std::uint16_t index = area->first;
        for (std::uint32_t value : readAll(link, *area))
            project.values.emplace(Variable{area, index++}, value);
    }
    send(link, project, Program::Same);
}

} // namespace host
