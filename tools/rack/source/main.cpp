// qkrm-rack: the rack of I/O modules in a person's hands. This file has the table of its commands.

#include "commands/Commands.h"
#include "commands/Notation.h"

#include <tools/UsualModule.h>

#include <cstdio>
#include <filesystem>
#include <string>

using namespace backplane;
using namespace racktool;

namespace {

// Each row has the name, the form of the arguments, their least and greatest number, the function
// and its help. The functions index their arguments relying on the least number. The greatest has
// to grow with what a command accepts: report takes 7, which is the slot, the kind and five
// measurements, and simulate adds one for each process setting to its two channels. A function
// returns an empty string for success, or else the text of the error.
constexpr tools::Command<std::string(Rack& rack, Arguments arguments)> COMMANDS[] = {
    {"show", "", 0, 0, show, "Shows the rack, its modules and all their signals."},
    {"watch", "", 0, 0, watch, "Shows them twice a second, until Ctrl-C."},
    {"plug", "RACK.SLOT TYPE", 2, 2, plug,
     "Plugs a module: 8DI, 16DI, 8DO, 16DO, 8DI4DO, 8AI, 4AO, 16Pul, 8Temp, 8HartIn or 8HartOut; "
     "into remote I/O both cards of a 16DI_IOR, 16DO_IOR, 8AI_IOR or 8AO_IOR. "
     "Supply is a power supply that measures; with remote I/O it goes into 15.0 or 15.1. "
     "A rack that had no power supply gets one."},
    {"furnish", "", 0, 0, furnish,
     "Plugs an 8AI, a 4AO, a 16DI and a 16DO module into rack 0 if there is no module yet."},
    {"remove", "RACK.SLOT", 1, 1, removeModule, "Pulls the module out."},
    {"set", "CHANNEL SIGNAL", 2, 2, set,
     "Puts a signal on an input: on, off, 12mA, 2.5V, 50% (of 4 to 20 mA); 10p for 10 pulses, "
     "50Hz "
     "for steady ones; on a temperature module 21.5C, 100ohm or 15mV."},
    {"get", "CHANNEL", 1, 1, get, "Prints the signal on an input or an output."},
    {"supply", "RACK good|failed|absent", 2, 2, setSupply,
     "Changes a rack's power supply. A failed one reports a fault: with fault-state in the RES "
     "block's FEATURE_SEL, all inputs are Bad and all outputs off until 3 s after its end; else "
     "nothing stops but what a ladder program stops by _STATUS. An absent one does not answer, as "
     "where there is no rack: that is no fault, and nothing stops."},
    {"report", "RACK.SLOT NAME=VALUE...", 2, 7, setReport,
     "Sets what a Supply module reports: its kind (a number), and vin, vout, iout, ripple and "
     "temp: "
     "ok, warning-low, warning-high, fail-low, fail-high, or several with commas between them."},
    {"silence", "RACK.SLOT on|off", 2, 2, silence,
     "Makes a plugged module stop answering the controller (on), or answer again (off)."},
    {"card", "RACK.SLOT A|B in|out", 3, 3, changeCard,
     "Pulls one card of a remote module, or plugs a new one."},
    {"attach", "CHANNEL TAG [MESSAGE]", 2, 3, attach,
     "Puts a HART device on a loop, or changes its texts. A loop is point 8 of its group."},
    {"detach", "CHANNEL", 1, 1, detach, "Takes the device away."},
    {"variable", "CHANNEL CODE VALUE [UNIT [STATUS]]", 3, 5, setVariable,
     "Sets the device's variable of that code, with a fieldbus unit code and status (128 good)."},
    {"fault", "NAME [PLACE] on|off", 2, 3, causeFault, "Causes a fault (see below), or ends it."},
    {"trace", "", 0, 0, trace,
     "Prints every byte that controllers write to modules, until Ctrl-C."},
    {"simulate", "OUTPUT INPUT [NAME=VALUE...]", 2, 2 + std::size(PROCESS_SETTINGS), simulate,
     "Runs a process between two analog channels, until Ctrl-C: the input follows gain x output + "
     "bias with a first-order lag (see below)."},
    {"new", "standard|shared|remote [REVISION]", 1, 2, rebuild,
     "Empties the rack and makes it one for one controller module, one that two redundant "
     "modules share (interface revision 1 or 2), or remote I/O: racks 0 to 3 with slots 0 to 3. "
     "No module may be running on it."},
};

// Commands, faults and settings are listed from the same tables that the program works with, so a
// new entry in one of them appears here without a change. The text on channels and files is
// written by hand and has to be kept in step.
void printHelp() {
    std::printf("Usage: qkrm-rack [--rack=FILE] COMMAND ...\n\n"
                "Handles the rack of I/O modules that a QKRM module is plugged into.\n\n");
    tools::printCommands(COMMANDS);
    std::printf("\nFaults:\n");
    // The form of the place is joined to the name first, so that both together are padded to 20
    // columns and the explanations line up.
    for (const FaultInfo& info : faults())
        std::printf("  %-20s%s\n", (info.name + std::string(formOf(info.place))).c_str(),
                    info.what);
    std::printf("\nSettings of a simulated process:\n");
    for (const ProcessSetting& setting : PROCESS_SETTINGS)
        std::printf("  %-20s%s\n", setting.form().c_str(), setting.help);
    // This text is itself a printf format, so a percent sign has to be doubled. The example holds
    // together: 1001 is rack 1, slot 0, group 0, point 1, and 50% of 4 to 20 mA is 4 + 0.5 x 16 =
    // 12 mA, written with the three decimals that get prints.
    std::printf(
        "\nCHANNEL is the number that blocks use: rack x 1000 + slot x 100 + group x 10 +\n"
        "point. RACK is 0 to 15, SLOT 0 to 6; blocks and ladder programs use the slots\n"
        "0 to 3.\n\n"
        "Without --rack the settings \"rack\" and \"state\" decide, as for the module: the\n"
        "file is QKRM_RACK, or else that line of qkrm.conf, or else \"rack\" in the state\n"
        "directory QKRM_STATE. A file that is missing is made.\n\n"
        "Example:\n\n"
        "  $ qkrm-rack plug 1.0 8AI\n"
        "  $ qkrm-rack set 1001 50%%\n"
        "  $ qkrm-rack get 1001\n"
        "  12.000 mA\n");
}

// Runs one command on one rack. The option is taken out before the command is looked up, so that
// what is left begins with the command's name. Every failure leaves as a tools::Failure, whether
// the rack can't be opened or the command returns a text.
void execute(Arguments arguments) {
    tools::Option file{"--rack", "FILE"};
    tools::takeOptions({&file, 1}, arguments);
    const auto& command = tools::takeCommand(COMMANDS, arguments);
    const std::string path = file.given.empty() ? tools::usualRack() : file.given;
    // The state directory may not be there before the module's first start.
    std::error_code ignored;
    // The result is ignored because a bare file name has an empty parent path, which is no reason
    // to stop. If a directory is really lacking, opening the rack fails next and gives the
    // message.
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    std::string error;
    const auto rack = Rack::open(path, error);
    if (!rack)
        throw tools::Failure(error);
    // The rack stays open while the command runs, which for watch, trace and simulate is until the
    // person ends it. It is closed on return and also when the Failure below is thrown.
    error = command.run(*rack, arguments);
    if (!error.empty())
        throw tools::Failure(error);
}

} // namespace

// Hands both functions to tools::run, whose result becomes the exit status.
int main(int count, char** values) {
    return tools::run(execute, printHelp, count, values);
}
