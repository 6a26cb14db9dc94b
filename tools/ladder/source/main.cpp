// qkrm-ladder: a module's ladder program in a person's hands.

#include "Checks.h"
#include "Download.h"

#include <1131/Instructions.h>
#include <Redund/PairStatus.h>
#include <bsp/Text.h>
#include <tools/TextFile.h>
#include <tools/UsualModule.h>
#include <tools/Words.h>

#include <cstdio>
#include <ctime>

using namespace host;
using tools::ANY;
using tools::Arguments;

namespace {

/// The module, this host, and the project that a download may replace, as the options name them.
struct Place {
    HostAddress module;
    HostAddress own;
    std::string replaced;
    // Makes a new Link at each call, so a function that sends several commands keeps one in a
    // local variable.
    Link link() const { return Link(module, own); }
};

bool parseSwitch(std::string_view text) {
    if (text != "on" && text != "off")
        throw Failure("say \"on\" or \"off\"");
    return text == "on";
}

// --- finding and showing -------------------------------------------------------------------------

void print(const Module& module) {
    const HostIdentityRecord& identity = module.identity;
    // Seconds since 1970, shown as a UTC day. A date with a four-digit year takes 10 characters
    // and its end, which fit into the 16.
    const std::time_t built = identity.firmwareDate.get();
    char date[16];
    std::strftime(date, sizeof date, "%Y-%m-%d", std::gmtime(&built));
    std::printf("%-15s  serial number %u, firmware %s of %s", bsp::dotted(module.address).c_str(),
                identity.serialNumber.get(), tools::unpadded(identity.firmwareVersion).c_str(),
                date);
    if (identity.partnerSerialNumber != 0)
        std::printf(", partner %u", identity.partnerSerialNumber.get());
    std::printf("\n");
}

void find(const Place&, Arguments) {
    const std::vector<Module> modules = findModules();
    for (const Module& module : modules)
        print(module);
    if (modules.empty())
        throw Failure("no module answers on this machine and in its networks");
}

/// The modes that a host switches, in the order in which the module tells them.
struct Mode {
    std::string_view name;
    ladder::LadderCommandCode command;
};
constexpr Mode MODES[] = {
    {"freeze-inputs", COMMAND_FREEZE_INPUTS},
    {"freeze-outputs", COMMAND_FREEZE_OUTPUTS},
    {"save", COMMAND_SAVE_MODE},
    {"force", COMMAND_FORCE_MODE},
};

std::uint32_t readScanTime(Link& link) {
    constexpr std::uint32_t SYNCHRONISATION = 1'000'000; // the module tells both in turn
    std::uint32_t time = SYNCHRONISATION;
    // A reply of 1000000 or more is the synchronisation time and is asked past once: 1000012 and
    // then 8 gives 8, while 8 at first ends the loop after one command. If the second reply is as
    // large, it is returned as it is. The start value is there to let the loop begin.
    for (int i = 0; i < 2 && time >= SYNCHRONISATION; ++i)
        time = ByteReader(link.command(COMMAND_SCAN_TIME)).take<le32>();
    return time;
}

// The order is the module's: askState casts byte 1 of its answer, so 0 is Stopped, 1 Runs and 2
// Waits. readState treats a larger number like Waits.
enum class State : std::uint8_t { Stopped, Runs, Waits };

/// An incomplete STANDBY that has lost the ACTIVE never acts.
const char* whatIsAwaited(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_PAIR);
    const redund::RedSyncStatus status{ByteReader(reply).take<ladder::PairState>().syncStatus};
    return status == redund::RedSyncStatus::UpdateFailed
               ? "waits: this module is not the ACTIVE, start the other one"
               : "waits: the partner is active";
}

State askState(Link& link) {
    return State{link.ask(SERVICE_CHECK_FUNCTIONALITY).at(1)};
}

const char* readState(Link& link) {
    const State state = askState(link);
    return state == State::Stopped ? "stopped"
           : state == State::Runs  ? "runs"
                                   : whatIsAwaited(link);
}

void checkRack(Link& link, const Project& project) {
    const SlotsOfBlocks ofBlocks = readSlotsOfBlocks(link);
    // Without an answer about the slots, or without the plugged ones in it, there is nothing to
    // compare and no warning comes.
    if (const auto slots = readSlots(link); slots && slots->plugged)
        warnOfRack(project, *slots->plugged, ofBlocks);
}

// The index is the role number in PairState. isStandby compares with the word "STANDBY", so a
// change of that text must be made there too.
constexpr std::string_view ROLES[] = {"no role yet", "STANDBY", "ACTIVE"};

void showPair(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_PAIR);
    ByteReader in(reply);
    const auto pair = in.take<ladder::PairState>();
    if (in.good() && pair.role < std::size(ROLES)) // earlier modules do not tell
        std::printf(
            "Pair             %s, %s\n", ROLES[pair.role].data(),
            tools::wordFor(blocks::wordsOf<redund::RedSyncStatus>, pair.syncStatus).c_str());
}

// A role number past the table counts as not STANDBY, so that tryToLoad goes on as with a single
// module.
bool isStandby(Link& link) {
    const Bytes reply = link.command(COMMAND_READ_PAIR);
    const std::size_t role = ByteReader(reply).take<ladder::PairState>().role;
    return role < std::size(ROLES) && ROLES[role] == "STANDBY";
}

void show(const Place& place, Arguments) {
    print(askModule(place.module));
    Link link = place.link();
    showPair(link);
    std::printf("Program          %s\n", readState(link));
    std::printf("Project          %s\n", readProjectName(link).c_str());
    std::printf("Scan time        %u ms\n", readScanTime(link));
    std::printf("Modes           ");
    const Bytes switches = link.command(COMMAND_READ_MODES);
    // The answer is read by position, one entry for each mode in the order of MODES; a new line in
    // that table needs its state at the same position in the answer.
    for (std::size_t i = 0; i < std::size(MODES); ++i)
        std::printf(" %s %s%s", MODES[i].name.data(), switches.at(i) ? "on" : "off",
                    i + 1 < std::size(MODES) ? "," : "\n");
    if (const auto project = findProject(link))
        checkRack(link, *project);
}

void showProject(const Place& place, Arguments) {
    Link link = place.link();
    std::printf("%s", readProject(link).text.c_str());
}

const char* nameOf(ladder::Kind kind) {
    switch (kind) {
    case ladder::Kind::Bool:
        return "bool";
    case ladder::Kind::Channel:
        return "channel";
    case ladder::Kind::LongS:
        return "LS";
    case ladder::Kind::LongD:
        return "LD";
    case ladder::Kind::FloatS:
        return "FS";
    case ladder::Kind::FloatD:
        return "FD";
    case ladder::Kind::Unread:
        return "any";
    case ladder::Kind::EdgeMemory:
        break;
    }
    return nullptr;
}

void listInstructions(const Place&, Arguments) {
    for (const OpCodeInfo& instruction : kasOpCodeInfo) {
        if (instruction.eStatus != OpCodeStatus_Used || !instruction.step)
            continue;
        std::printf("%-11s %s\n", instruction.name, instruction.meaning);
        int number = 0;
        for (const auto& [kind, role] : ladder::rolesOf(instruction)) {
            constexpr int INDENT = 14;
            const std::string lines = bsp::paragraph(role, INDENT);
            // The first line of the paragraph is indented by 14 columns too. They are skipped
            // because the number and the kind fill them: 2 + 2 + 1 + 8 + 1 = 14. A change of the
            // format needs a change of INDENT.
            std::printf("  %2d %-8s %s", ++number, nameOf(kind), lines.c_str() + INDENT);
        }
    }
}

// --- changing ------------------------------------------------------------------------------------

/// Without a name of its own, a text may be meant as the next version of what the module has, or as
/// something quite different, for which the values there could start a motor.
void refuseAmbiguousName(const Project& project, const Present& present) {
    // A name line settles the question, even when it names another project; refuseOtherProject
    // judges that case next.
    if (!project.hasNameLine && present.isOtherProject(project))
        throw Failure("the module has the project " + present.name + ". Say \"project " +
                      present.name +
                      "\" in the file to go on with its values, or another name to begin without");
}

std::string sayReplace(const Present& present) {
    return "say \"--replace=" + present.name + "\" before \"download\"";
}

/// The file may be another plant's, or have a slip in its name.
void refuseOtherProject(Link& link, const Place& place, const Project& project,
                        const Present& present) {
    const std::string &there = present.name, module = "module " + bsp::dotted(place.module);
    if (!present.isOtherProject(project) || place.replaced == there)
        return;
    // A --replace that names something else than what is there stops the download even when the
    // program is stopped, so a wrong module address shows here.
    if (!place.replaced.empty())
        throw Failure(module + " has the project " + there + ", not " + place.replaced);
    // Without --replace, a stopped program may be replaced by another project. One that waits is
    // protected like one that runs, since its state is not Stopped.
    if (askState(link) != State::Stopped)
        throw Failure("this is the project " + project.name + ", but " + module + " runs " + there +
                      ", whose outputs would go off, and whose setpoints and totals would be lost. "
                      "A new version of it says \"project " +
                      there + "\"; to replace it by another project, " + sayReplace(present));
}

/// Without the 1131 block nobody knows its names.
void refuseOtherNames(Link& link, const Place& place, const Project& project,
                      const Present& present) {
    // The earlier project to compare with, or null when there is none; then no name can be lost.
    const Project* const before = present.before(project);
    const std::string lost = before ? lostName(before->block, project.block) : "";
    // The module is asked for its block last, so that question goes out only when a name is lost
    // and --replace does not already allow it.
    if (!lost.empty() && place.replaced != present.name && hasBlock(link))
        throw Failure(
            lost +
            ", also for other blocks and modules. If that is right, as in a corrected "
            "slip, a renumbered relay or yesterday's file, " +
            sayReplace(present) +
            ". Else put new \"block\" lines behind those of their kind, and keep the line "
            "of a datum that goes; an analog output's gets a failure bool that is on, as "
            "in \"block AO FS5 B6\"");
}

/// Answers false when another host's download has come between.
bool tryToLoad(const Place& place, const std::string& file, Project project) {
    Link link = place.link();
    // Thrown without a text: execute catches it, finds the STANDBY again and adds the explanation.
    if (isStandby(link))
        throw Refused();
    const Present present = readPresent(link);
    const backplane::Kind rack = readRackKind(link);
    // These checks come before the download, so a project that they refuse leaves the module's
    // program as it is.
    tools::forFile(file, [&] {
        refuseAmbiguousName(project, present);
        refuseOtherProject(link, place, project, present);
        refuseOtherNames(link, place, project, present);
        checkChannels(project, rack);
    });
    // Settled before the download, while present still tells of the old modules, and before
    // completeModules works on the project. A module without an earlier project counts as having
    // new ones.
    const bool hasNewModules = !present.project || !haveSameModules(*present.project, project);
    // The project is this function's own copy: what is completed from this module's slots does not
    // reach the next attempt, which starts from the file's content again.
    if (const auto slots = readSlots(link))
        completeModules(project, *slots->declared);
    if (!download(link, project, present))
        return false;
    // The download is done and is not taken back from here on. A failure in these steps is told
    // with these words, so that nobody takes the old project to be still there.
    tools::about("the module has the new project, but then", [&] {
        sendBlockTag(link, project.block);
        if (hasNewModules && !link.awaitModules())
            tools::warn("its modules work when the function blocks have been executed twice more");
        warnOfNamedPoints(project, rack);
        warnOfUndeclaredModules(project);
        warnOfSharedMemory(project);
        checkRack(link, project);
        std::printf("Module %s, project %s: %s\n", bsp::dotted(place.module).c_str(),
                    project.name.c_str(), readState(link));
        tools::flush();
    });
    return true;
}

void loadProject(const Place& place, Arguments arguments) {
    const std::string file = arguments[0];
    // Read once, outside the loop: the standard input could not be read again for a second
    // attempt.
    const std::string text = tools::readFile(file);
    const Project project = tools::forFile(file, [&] {
        // The name given along is the file's own, cut to 32 characters: "plant/tank.ladder" gives
        // "tank.ladder". Without a slash, npos + 1 is 0 and the whole name is taken.
        Project parsed = parseProject(text, file.substr(file.find_last_of('/') + 1).substr(0, 32));
        checkProject(parsed);
        return parsed;
    });
    // Each round connects anew and repeats the reading and the refusals, so a project that another
    // host has put there in between is judged like the first one.
    while (!tryToLoad(place, file, project)) {
    }
}

void runProgram(const Place& place, Arguments) {
    Link link = place.link();
    if (!hasProgram(link))
        throw Failure("the module has no program: download one first");
    link.ask(SERVICE_CHOOSE_MODE, {1});
    // Comes after the start: missing modules bring a warning and do not hold the program back.
    if (const auto project = findProject(link))
        checkRack(link, *project);
}

void stopProgram(const Place& place, Arguments) {
    place.link().ask(SERVICE_CHOOSE_MODE, {0});
}

void switchMode(const Place& place, Arguments arguments) {
    for (const Mode& mode : MODES)
        if (mode.name == arguments[0]) {
            // A word other than "on" or "off" throws before the command is sent.
            place.link().command(mode.command, {parseSwitch(arguments[1])});
            return;
        }
    throw Failure(std::string("there is no mode \"") + arguments[0] + "\"");
}

// --- values: by their place, or by their tag -----------------------------------------------------

void printValue(const std::string& name, const std::string& value) {
    std::printf("%s = %s\n", name.c_str(), value.c_str());
}

/// By its place. Other data have none that a host can name, but each can have a tag.
Variable variableFor(const std::string& name) {
    try {
        return parseVariable(name);
    } catch (Failure& failure) {
        // Both callers have made sure that findDatum takes the name, so the optional holds a
        // value. LD0, for example, is a datum but in no Area: it fails above and gets the advice
        // about tags.
        if (const auto datum = findDatum(name); datum->isBit() || datum->isWord())
            failure.text +=
                ", and tags: the line \"tag NAME " + name + "\" in the project gives one";
        throw;
    }
}

/// `areas` are those that have been read.
std::string readVariable(Link& link, const Variable& variable,
                         std::map<const Area*, std::vector<std::uint32_t>>& areas) {
    const Area& area = *variable.area;
    // An area is read whole at its first variable and then served from the map, so several values
    // of one area come from the same reading.
    if (!areas.contains(&area))
        areas[&area] = readAll(link, area);
    // Areas need not start at 0: with B beginning at 10240, B10245 is at position 5. parseVariable
    // has checked the lower bound, so the difference is not negative.
    const std::size_t position = variable.index - area.first;
    // The module answers with as many values as its program has, which can be fewer than the range
    // that parseVariable allows.
    if (position >= areas[&area].size())
        throw Failure("the module's project does not use " + textOf(variable));
    return textOf(area, areas[&area][position]);
}

void read(const Place& place, Arguments arguments) {
    Link link = place.link();
    std::vector<std::string> names(arguments.begin(), arguments.end());
    // What reads as a datum is not looked up as a tag, so a tag named like B5 or 200 could not be
    // read here. writeValues divides its names by the same rule.
    std::erase_if(names, [](const std::string& name) { return findDatum(name).has_value(); });
    // The tags are read together first; the loop below then prints in the order of the arguments,
    // whichever way a value was found.
    const auto tagged = Supervised(link, names).read();
    std::map<const Area*, std::vector<std::uint32_t>> areas;
    for (const std::string name : arguments)
        printValue(name, findDatum(name) ? readVariable(link, variableFor(name), areas)
                                         : tagged.at(name));
}

void watch(const Place& place, Arguments arguments) {
    Link link = place.link();
    Supervised(link, {arguments.begin(), arguments.end()}).watch(printValue);
}

void writeValues(const Place& place, Arguments arguments) {
    std::map<Variable, std::uint32_t> values;
    std::map<std::string, std::string> tagged;
    std::vector<std::string> names;
    for (const std::string argument : arguments) {
        // Without "=" the name is the whole argument and the text is empty, which parseValue
        // refuses. "LS0=500" has it at 3: name "LS0", text "500". The second min keeps substr
        // within the string.
        const auto equals = std::min(argument.find('='), argument.size());
        const std::string name = argument.substr(0, equals);
        const std::string text = argument.substr(std::min(equals + 1, argument.size()));
        if (findDatum(name)) {
            const Variable variable = variableFor(name);
            // Parsed before the link is made, so a bad number for a place stops the command before
            // anything is written. A place named twice keeps its last value.
            values[variable] = parseValue(*variable.area, text);
        } else {
            tagged[name] = text;
            names.push_back(name);
        }
    }
    Link link = place.link();
    // Tags go first: if one of their texts is no value, this throws and the places stay as they
    // are too. The two writes are separate, so a failure in the second leaves the tags written.
    Supervised(link, names).write(tagged);
    if (!values.empty())
        write(link, values);
}

// --- commands ------------------------------------------------------------------------------------

constexpr tools::Command<void(const Place& place, Arguments arguments)> COMMANDS[] = {
    {"find", "", 0, 0, find, "Lists the modules on this machine and in its networks."},
    {"show", "", 0, 0, show,
     "Shows what the module tells of itself, its pair and its program, and warns of I/O modules "
     "that "
     "are missing."},
    {"download", "FILE", 1, 1, loadProject,
     "Puts a project into the module; \"-\" reads it from the standard input. While a program "
     "runs, the new one runs at once; one of another project is refused then, unless --replace "
     "names the project that it replaces. So is one that changes names in the 1131 block."},
    {"run", "", 0, 0, runProgram, "Runs the program."},
    {"stop", "", 0, 0, stopProgram,
     "Stops it: outputs take their save values, but those of remote analog modules stay, and so do "
     "HART outputs that _MAOx drives, and motors and valves behind the 1131 block."},
    {"read", "VALUE...", 1, ANY, read, "Prints values of the program."},
    {"watch", "TAG...", 1, ANY, watch, "Prints values and then their changes, until Ctrl-C."},
    {"write", "VALUE=NUMBER...", 1, ANY, writeValues,
     "Changes values; the program goes on, and nothing else changes."},
    {"mode", "freeze-inputs|freeze-outputs|save|force on|off", 2, 2, switchMode,
     "Holds inputs or outputs as they are, puts the save values out, or marks forced values. Stop "
     "the program before you end a mode: else motors may start, or reverse at once."},
    {"project", "", 0, 0, showProject, "Prints the project that this tool has downloaded."},
    {"instructions", "", 0, 0, listInstructions,
     "Lists the instructions of a program, each with what its operands are."},
    {"modules", "", 0, 0,
     [](const Place&, Arguments) { std::printf("%s", explainModules().c_str()); },
     "Lists the modules that a project declares with \"module\" lines, each with its settings."},
};

// Printed as it stands through %s, so a percent sign would need no doubling. The ranges in the
// table repeat the limits of the areas in Values.h and of the ladder's other data, and have to
// follow them when they change.
constexpr char NOTES[] = R"(
A project is a text. Example, for the rack that ./run furnishes:

  project TANK 1     # programs of one project take over each other's values
  inputs 20          # groups of 8 points: rack x 100 + slot x 10 + group
  outputs 30
  LS0 = 1000         # a value to begin with
  LDC 203            # all other lines are the program: here, when input 203 is
  STM 0              # on, bool 0 is,
  _TONr 0,1,0,0      # and LS0 ms later, which LD0 counts, bool 1
  LDM 1
  STC 305            # and output 305
  _END

When it has been downloaded and runs:

  $ qkrm-rack set 203 on
  $ qkrm-rack get 305
  on
  $ qkrm-ladder write LS0=500
  $ qkrm-ladder read LS0
  LS0 = 500

The next download leaves LS0 at 500, unless its line in the file has changed.

The operands of an instruction are bare numbers, since it knows the kind of
each: STM 10240. A VALUE has its kind before the number: read B10240. Numbers
are decimal, also with a leading 0.

  data                  is for                    a stop  a restart  read, write
  bools 0 to 8191       relays, seal-ins          clears  clears     no
  bools 8192 to 10239   the 1131 block's own      keeps   keeps      no
  bools 10240 to 20479  what a host sets or sees  keeps   keeps      B10240 ...
  LS0 to LS12287        whole settings: presets   keeps   keeps      LS0 ...
  FS0 to FS12287        floating-point settings   keeps   keeps      FS0 ...
  LD0 to LD12287        times, counts, results    clears  keeps      no
  FD0 to FD12287        floating-point results    clears  keeps      no

A seal-in on a bool that is kept starts its motor by itself when the program
runs again; docs/ladder.md begins with what else surprises then.

Analog, HART, temperature and pulse modules have lines of their own
(examples/level.ladder):

  module 0.0 8AI scale=0..200    # rack.slot, type, settings of all its channels
  channel 3 signal=0-10V         # of one of them

With a 1131 block among the module's function blocks, a VALUE may also be a tag,
which can name any datum or point; and values pass between the ladder and other
blocks (docs/ladder.md):

  tag ELAPSED LD0    # read, write and watch ELAPSED
  block tag LOGIC    # the block's own tag
  block AI FS3 B7    # its next analog input goes to FS3; B7 is on while that is
                     # not good
  block DO B1        # its next discrete output; also DI, AO, MDI, MDO, MAI, MAO

With an MBCF block, Modbus masters reach what is mapped to addresses from 0 on
(docs/modbus.md):

  modbus holding 0 LS0       # two registers; "input" the same for an LD or FD
  modbus coil 1024 B10240    # below 1024 a point; "discrete" the same

)";

void printHelp() {
    std::printf("Usage: qkrm-ladder [--module=ADDRESS] [--from=ADDRESS] [--replace=PROJECT]\n"
                "                   COMMAND ...\n\n"
                "Handles the ladder program of a QKRM module.\n\n");
    tools::printCommands(COMMANDS);
    std::printf("%s%sIt connects to this host's port %u. The address --from is chosen by itself;\n"
                "name it when the module reaches this machine at another one.\n",
                NOTES, tools::WHICH_MODULE, ladder::HOST_LINK_PORT);
}

void execute(Arguments arguments) {
    tools::Option options[] = {
        {"--module", "ADDRESS"}, {"--from", "ADDRESS"}, {"--replace", "PROJECT"}};
    // Comes before takeCommand, since the options stand in front of the command's name.
    tools::takeOptions(options, arguments);
    const auto& command = tools::takeCommand(COMMANDS, arguments);
    // Bound by position: the order here must be that of the array above.
    const auto& [module, own, replaced] = options;
    const Place place{tools::moduleAt(module),
                      own.given.empty() ? HostAddress{} : tools::parseAddress(own.given),
                      replaced.given};
    try {
        command.run(place, arguments);
    } catch (Refused& refusal) {
        // The refused command's own link is out of reach here, so a new one asks for the role.
        // Refusals by a module that is no STANDBY pass on with their text unchanged.
        Link link = place.link();
        if (isStandby(link))
            refusal.text += tools::STANDBY_REFUSES;
        throw;
    }
}

} // namespace

int main(int count, char** values) {
    return tools::run(execute, printHelp, count, values);
}
