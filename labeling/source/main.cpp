// Power on. The program is the module; a reset runs it again over the kept memory.

#include "ApplicationThreads.h"
#include "StartUp.h"
#include <Platform/Hardware.h>
#include <Platform/Provisioning.h>
#include <Platform/Service.h>
#include <blocks/FBAccess.h>
#include <bsp/Clock.h>
#include <bsp/Disk.h>
#include <bsp/FailedStarts.h>
#include <bsp/Guard.h>
#include <bsp/KeptLayout.h>
#include <bsp/KeptMemory.h>
#include <bsp/Output.h>
#include <bsp/Processor.h>
#include <bsp/Reset.h>
#include <bsp/Settings.h>
#include <bsp/StandardFiles.h>
#include <bsp/Text.h>
#include <labeling/Identity.h>
#include <rackio/ModuleBus.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <span>
#include <string>
#include <string_view>
#include <unistd.h>

namespace {

// printHelp() passes data() to printf, which works because the view covers a whole literal with
// its terminator.
constexpr std::string_view PUSH_BUTTON = "--factory-start";

settings::Text timeSetting(
    "time", "real",
    "\"real\", or the factor by which the module's time runs faster than the machine's");

void printHelp() {
    std::printf("Usage: qkrm [--setting=value...] [%s]\n\n"
                "Starts a controller module. A setting is taken from the command line, or else\n"
                "from the environment (QKRM_TELNET_PORT=2323), or else from the file qkrm.conf in\n"
                "the state directory (telnet-port = 2323).\n\n"
                "%s\n    holds the push-button while the module starts: configuration and\n"
                "    retentive data are erased, network set-up and login are kept\n%s",
                PUSH_BUTTON.data(), PUSH_BUTTON.data(), settings::help().c_str());
}

/// Takes the option out of the arguments, so that a reset finds the button released.
bool takePushButton(int& count, char** arguments) {
    // Moves the other arguments forward in their order and drops each occurrence. From "qkrm
    // --factory-start --telnet-port=2323" with a count of 3, `end` is at index 2 and the count
    // becomes 2. The null written there keeps the list terminated.
    char** end = std::remove(arguments, arguments + count, PUSH_BUTTON);
    const bool held = end != arguments + count;
    count = static_cast<int>(end - arguments);
    *end = nullptr;
    return held;
}

/// What is wrong with the setting "time", which is applied otherwise.
std::string setTime() {
    constexpr double SLOWEST = 0.01, FASTEST = 1000;
    const std::string time = timeSetting.value();
    // Text that is no number becomes 0, which the range check below refuses.
    const double speed = time == "real" ? 1 : bsp::parseNumber<double>(time).value_or(0);
    // Written as a negated range so that a NaN, which fails every comparison, is refused too.
    if (!(speed >= SLOWEST && speed <= FASTEST))
        return "time must be \"real\" or a factor from 0.01 to 1000";
    bsp::setTimeMode(bsp::TimeMode::Real, speed);
    return {};
}

/// Everything that can keep a module from starting is found here, before its memory is touched.
std::string prepare(std::span<char* const> arguments) {
    // Has to come first, as the steps below read the settings.
    if (auto error = settings::loadAll(arguments); !error.empty())
        return error;
    if (auto error = setTime(); !error.empty())
        return error;
    bsp::countToLayout(blocks::fingerprintOfParameters());
    // Opened before the kept memory is attached, which is given this directory.
    if (auto directory = bsp::openStateDirectory(settings::state.value().c_str()); !directory.ok)
        return directory.error;
    if (auto error = servicesObjection(); !error.empty())
        return error;
    if (auto error = provisioningObjection(); !error.empty())
        return error;
    // platformStart() calls this again, so it has to bear a second call.
    IMBInit(); // ends the start when the place in the rack cannot be had
    const bsp::KeptMemoryResult memory = bsp::attachKeptMemory(bsp::stateDirectory());
    return memory.ok ? "" : memory.error;
}

} // namespace

int main(int count, char** arguments) {
    // Comes before anything else is opened: a file opened while descriptor 0, 1 or 2 is closed
    // would take that number and could receive what printf writes.
    bsp::openMissingStandardFiles();
    const auto has = [&](std::string_view option) {
        return std::count(arguments, arguments + count, option) > 0;
    };
    // Help and version end here, before signals, settings or the kept memory are touched.
    if (has("--help") || has("-h")) {
        printHelp();
        return EXIT_SUCCESS;
    }
    if (has("--version")) {
        std::printf("qkrm %s\n", firmwareBuild().c_str());
        return EXIT_SUCCESS;
    }
    bsp::decoupleOutput();
    // FatherTask() clears this when the module runs, and awaitMirror() suspends it during a long
    // synchronisation.
    bsp::setStarting(true);
    // The real handler is installed only after prepare() has succeeded.
    bsp::handleHostSignals(nullptr);
    bsp::pauseBeforeStart();
    // Comes before prepare(), so that the settings are loaded from arguments without this option,
    // and with the shortened count.
    const bool pushButtonHeld = takePushButton(count, arguments);
    if (auto error = prepare({arguments + 1, arguments + count}); !error.empty())
        bsp::endForMistake("%s", error.c_str());
    bsp::handleHostSignals(HrdwProcessorException);
    {
        // The block ends the visitor's life before the endless wait below.
        processor::Visitor root("Root Thread", 16);
        platformStart(pushButtonHeld);
        bsp::startWritingToDisk();
        applicationStart();
    }
    // Returning from main would end the process with all its threads. pause() returns after each
    // handled signal, hence the loop.
    for (;;)
        pause();
}
