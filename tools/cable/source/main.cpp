// qkrm-cable: the cables of a hot-standby pair on one machine, and the hand that pulls them.

#include "SerialCable.h"
#include <Platform/HostInterface.h>
#include <bsp/Text.h>
#include <tools/CommandLine.h>

#include <fcntl.h>
#include <unistd.h>

namespace {

using std::filesystem::path;
using tools::Arguments;
using tools::Failure;

void lay(Arguments arguments) {
    const std::string time = arguments.size() > 1 ? arguments[1] : "real";
    // Text that is no number becomes 0, so the test below refuses it together with a real 0.
    const double factor = time == "real" ? 1 : bsp::parseNumber<double>(time).value_or(0);
    // Written as a negation so that NaN, which compares false with everything, is refused too.
    if (!(factor > 0))
        throw Failure("\"" + time + "\" is no factor of time");
    // The signal has to end the loop below and not the process, because only the destructor of
    // SerialCable takes the two links away.
    tools::holdSignals();
    const path directory = arguments[0];
    SerialCable cable(directory, factor);
    std::printf("Its ends are %s and %s. Ctrl-C takes it away.\n",
                (directory / SerialCable::ENDS[0]).c_str(),
                (directory / SerialCable::ENDS[1]).c_str());
    // Output to a pipe or a file is buffered, and a script that waits for this line would wait
    // until the end.
    tools::flush();
    while (!tools::isInterrupted())
        cable.carry();
}

// One function serves both commands. The file CUT is the whole message: SerialCable looks for it
// each time it passes bytes on, so a cut works at once and without a connection to the process
// that carries.
template <bool Cut>
void setCut(Arguments arguments) {
    const path directory = arguments[0], mark = directory / SerialCable::CUT;
    // access follows the link, which leads through the carrying process. A link left by a process
    // that has died therefore counts as no cable.
    if (access((directory / SerialCable::ENDS[0]).c_str(), F_OK) != 0)
        throw Failure("no cable lies in " + directory.string());
    // Both ways may be repeated: O_CREAT accepts a mark that is there already, and ENOENT means
    // that the cable was whole.
    if (Cut ? close(open(mark.c_str(), O_WRONLY | O_CREAT, 0666)) != 0
            : unlink(mark.c_str()) != 0 && errno != ENOENT)
        tools::failBy(mark);
}

// The file has one byte for each port, at the port's place in PORTS: 1 for pulled, 0 for plugged
// in. "unplug STATE B" writes a 1 at offset 1 and leaves A as it is.
template <bool Pulled>
void setPlugs(Arguments arguments) {
    constexpr std::string_view PORTS = "AB";
    const std::string_view ports = arguments.size() > 1 ? arguments[1] : PORTS;
    // Empty text has no wrong letter but would do nothing in the loop, so it is refused by itself.
    if (ports.empty() || ports.find_first_not_of(PORTS) != ports.npos)
        throw Failure("the ports are A and B");
    const path file = path(arguments[0]) / PLUGS_FILE;
    // Without O_CREAT, since it is the module that makes this file; a missing one means a wrong
    // directory.
    const int plugs = open(file.c_str(), O_WRONLY);
    if (plugs < 0 && errno == ENOENT)
        throw Failure(std::string("no module has run in ") + arguments[0]);
    const std::uint8_t pulled = Pulled;
    for (const char port : ports)
        if (pwrite(plugs, &pulled, 1, static_cast<off_t>(PORTS.find(port))) != 1)
            tools::failBy(file);
    close(plugs);
}

// The functions read arguments[0] without a test, so the least number of arguments has to stay 1.
constexpr tools::Command<void(Arguments)> COMMANDS[] = {
    {"lay", "DIRECTORY [FACTOR]", 1, 2, lay,
     "Is the serial cable, until Ctrl-C. Its ends are DIRECTORY/1 and DIRECTORY/2, one for each "
     "module's setting sync-line. FACTOR is the modules' setting time."},
    {"cut", "DIRECTORY", 1, 1, setCut<true>, "Cuts that cable."},
    {"mend", "DIRECTORY", 1, 1, setCut<false>, "Makes it carry again."},
    {"unplug", "STATE [A|B]", 1, 2, setPlugs<true>,
     "Pulls one or both Ethernet plugs of the module with that state directory. The port has no "
     "link then, and its datagrams vanish both ways; TCP goes on."},
    {"plug", "STATE [A|B]", 1, 2, setPlugs<false>, "Puts them back."},
};

void printHelp() {
    std::printf("Usage: qkrm-cable COMMAND ...\n\n"
                "The cables of two QKRM modules that are a hot-standby pair on this machine.\n"
                "./run --pair lays the serial one by itself.\n\n");
    tools::printCommands(COMMANDS);
}

// takeCommand has to come before run, for the functions expect the directory as their first
// argument and not the command's name.
void execute(Arguments arguments) {
    tools::takeOptions({}, arguments);
    const auto& command = tools::takeCommand(COMMANDS, arguments);
    command.run(arguments);
}

} // namespace

int main(int count, char** values) {
    return tools::run(execute, printHelp, count, values);
}
