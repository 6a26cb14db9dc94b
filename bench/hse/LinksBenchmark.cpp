// Values between two modules: 190 of them every 100 ms for a minute, and the way of one from its
// block to the network. This program is the subscriber, and then the publisher of that one value.

#include <APShell/Schedule.h>
#include <Measure.h>
#include <RunningModule.h>
#include <blocks/FBAccess.h>
#include <blocks/Shell.h>
#include <blocks/Types.h>
#include <bsp/Processor.h>
#include <tools/blocks/source/download/Download.h>

#include <atomic>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

using namespace hsehost;
using namespace std::chrono_literals;

namespace {

// Measures how values travel between two modules. The strategy builders write one block per
// sixteen values, and download hands the result to the module in this process and to a second one
// in a process of its own. In the module, watchBlock takes the place of the post-processing hook;
// it marks each linked input once per execution, so that the next execution can tell whether a
// value has arrived, and notes the time. The benchmark functions reset or read the shared atomics
// from the main thread. The load comes first, then the delay of a single value against a bare
// datagram.
constexpr int VALUES = 190, PER_BLOCK = 16;
constexpr auto DURATION = 60s;

/// A file with transfer blocks, and a line for each value, which is made from block and number.
template <typename Line>
Strategy strategyOf(const std::string& device, int offset, int values, Line line) {
    std::string text = "device " + device + "\nmacrocycle 100\n";
    for (int i = 0; i < values; ++i) {
        // Value 0 becomes B0 with number 1, value 15 B0 with 16, and value 16 B1 with 1. The 190
        // values need twelve blocks, and B11 holds the last 14.
        const std::string block = "B" + std::to_string(i / PER_BLOCK);
        if (i % PER_BLOCK == 0)
            text += "block " + block + " ADT at " + std::to_string(offset) +
                    "\nMODE_BLK.TARGET = Auto\n";
        text += line(block, std::to_string(i % PER_BLOCK + 1)) + "\n";
    }
    return parseStrategy(text);
}

std::string publish(const std::string& block, const std::string& number) {
    return "publish " + block + ".OUT_" + number;
}
// Each input takes the output of the same block and number in the device SOURCE, so both
// strategies must be built with the same PER_BLOCK.
std::string subscribe(const std::string& block, const std::string& number) {
    return "subscribe " + block + ".IN_" + number + " SOURCE/" + block + ".OUT_" + number +
           " stale 2";
}

// --- in the module -------------------------------------------------------------------------------

std::atomic<long> inputsSeen, inputsLost, inputsStale;
// With a single block downloaded, as in measureDelay, this is the start of the way its value
// takes.
std::atomic<double> executed; ///< when the last block was

/// Leaves a status in the input that the next value to arrive replaces.
void watchInput(std::uint8_t slot, std::uint16_t index) {
    constexpr std::uint8_t SEEN = blocks::BAD_SENSOR_FAILURE;
    std::uint8_t status = 0;
    // The status is read before the mark replaces it. Finding the mark again means that nothing
    // has arrived since the last execution, which counts as lost. The limit bits are masked off
    // for the stale test only, as they may be set beside that status.
    blocks::readParameter(slot, index, 1, status);
    blocks::writeInternally(slot, index, SEEN);
    ++inputsSeen;
    inputsLost += status == SEEN;
    inputsStale += (status & blocks::WITHOUT_LIMITS) == blocks::BAD_NO_COMMUNICATION_LAST_USABLE;
}

void watchBlock(std::uint8_t slot) {
    const blocks::BlockType& type = blocks::blockAt(slot).type;
    if (&type == &blocks::kAdtBlock) {
        // Relies on the sixteen inputs having consecutive indexes. Inputs without a link are
        // skipped, such as the last two of B11, because a mark there would never be replaced and
        // would count as lost.
        const std::uint16_t first = type.indexOf(blocks::names::IN_1);
        for (std::uint16_t index = first; index < first + PER_BLOCK; ++index)
            if (blocks::CheckInputLinked(slot, index))
                watchInput(slot, index);
        executed = seconds(CLOCK_MONOTONIC);
    }
    // The hook still has to do the ordinary work for every block, whatever its type. It comes
    // after the time stamp, so its own duration belongs to the measured delay.
    FbsPostProcessingTask(slot);
}

// --- beside it -----------------------------------------------------------------------------------

/// A second module, as a program of its own.
class Publisher {
public:
    explicit Publisher(const RunningModule& module)
        : address(tools::parseAddress("127.122" + module.address.substr(7))) {
        std::string options[] = {QKRM, "--state=" + module.directory + "/publisher",
                                 "--interface-a=" + bsp::dotted(address),
                                 "--interface-b=127.123" + module.address.substr(7)};
        char* arguments[] = {options[0].data(), options[1].data(), options[2].data(),
                             options[3].data(), nullptr};
        posix_spawn_file_actions_t quiet;
        posix_spawn_file_actions_init(&quiet);
        posix_spawn_file_actions_addopen(&quiet, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
        posix_spawn(&_process, QKRM, &quiet, nullptr, arguments, environ);
        // This clock counts the processor time of the child alone and is read from here without
        // its help.
        clock_getcpuclockid(_process, &processorTime);
        // Gives the new process time to start before anyone downloads to it.
        std::this_thread::sleep_for(4s);
    }
    ~Publisher() {
        // The child has no end of its own to wait for. waitpid then collects it, so that no zombie
        // stays behind.
        kill(_process, SIGKILL);
        waitpid(_process, nullptr, 0);
    }

    const Address address;
    clockid_t processorTime;

private:
    pid_t _process;
};

void measureLoad(const RunningModule& module, const Address& own) {
    const Publisher publisher(module);
    download(publisher.address, strategyOf("SOURCE 1", 0, VALUES, publish));
    // The sinks run at 50 in a macrocycle of 100 and the sources at 0, which leaves a value half a
    // macrocycle for its way.
    download(own, strategyOf("SINK 2", 50, VALUES, subscribe));

    // Cleared after both downloads, so that what the inputs held while the links came up does not
    // count. A full minute then gives about 190 x 10 x 60 = 114,000 inputs.
    inputsSeen = inputsLost = inputsStale = 0;
    const double before = seconds(publisher.processorTime);
    const double share = coreShare([] { std::this_thread::sleep_for(DURATION); });
    // 1.2 s of processor time in the 60 s would give 2 %.
    const double published = 100 * (seconds(publisher.processorTime) - before) / (DURATION / 1s);
    report("190 values every 100 ms: lost, late or stale",
           static_cast<double>(inputsLost + inputsStale), "", atMost(0),
           worded("of %ld; %ld stale", inputsSeen.load(), inputsStale.load()));
    report("  their publisher, of a core", published, "%", under(5));
    report("  their subscriber, of a core", share, "%", under(5));
}

/// Both ways begin in a thread that has slept, and end when a listener has the datagram.
void measureDelay(const Address& own) {
    constexpr int DATAGRAMS = 100;
    download(own, strategyOf("SINK 2", 50, 1, publish));
    Endpoint listener = Endpoint::inGroup(own, hse::FMS_PORT);
    const auto delayOf = [&](hse::ServiceWord service, const std::atomic<double>& start) {
        std::vector<double> delays;
        // Datagrams of other services are passed over without counting. The start is read on
        // arrival, so a delay is right only while it stays below the 100 ms after which the next
        // start overwrites it.
        while (delays.size() < DATAGRAMS)
            if (listener.receive(Clock::now() + 1s).value().header.service == service)
                delays.push_back(1e6 * (seconds(CLOCK_MONOTONIC) - start));
        return median(delays);
    };
    const double published = delayOf(hse::FMS_INFORMATION_REPORT, executed);

    std::atomic<double> sent;
    // Declared after the time it writes to, so that the thread is stopped and joined before that
    // goes away.
    const std::jthread sender([&](std::stop_token stop) {
        for (Endpoint all = Endpoint::toGroup(own, hse::FMS_PORT); !stop.stop_requested();) {
            std::this_thread::sleep_for(100ms);
            // Set before the send, because the listener may have the datagram before send returns.
            sent = seconds(CLOCK_MONOTONIC);
            all.send(hse::FMS_ABORT, 0, {});
        }
    });
    const double bare = delayOf(hse::FMS_ABORT, sent);
    report("from an execution to a listener, against a bare send", published / bare, "times",
           atMost(3), worded("%.0f us against %.0f", published, bare));
}

} // namespace

int main() {
    const RunningModule module;
    const Address own = tools::parseAddress(module.address);
    {
        // The visitor ends with these braces, before the main thread starts to measure and sleep.
        const processor::Visitor visitor("Benchmark", 16);
        blocks::shellSide.FbsPostProcessingTask = watchBlock;
    }
    measureLoad(module, own);
    measureDelay(own);
    module.finish();
}
