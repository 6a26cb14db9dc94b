#include "RunningModule.h"

#include "ApplicationThreads.h"
#include "StartUp.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Schedule.h>
#include <Platform/Rtos.h>
#include <blocks/Shell.h>
#include <bsp/Clock.h>
#include <bsp/Guard.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <bsp/Settings.h>

#include <algorithm>
#include <arpa/inet.h>
#include <cstdio>
#include <filesystem>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Lateness = std::vector<std::chrono::nanoseconds>;

constexpr auto MACROCYCLE = 10ms;
constexpr std::uint32_t MACROCYCLE_TICKS = MACROCYCLE / 1ms * TICKS_PER_MS;
constexpr auto TICK = std::chrono::nanoseconds(1ms) / TICKS_PER_MS;
constexpr std::size_t CYCLES = 1000;
constexpr std::uint16_t CONSOLE_PORT = 2323;

Lateness ofBlocks; ///< belongs to the processor

/// The resource block is the first of every macrocycle.
void noteStart(std::uint8_t slot) {
    if (slot == 0 && ofBlocks.size() < ofBlocks.capacity())
        ofBlocks.push_back(ReadAppTime() % MACROCYCLE_TICKS * TICK + bsp::now() % TICK);
    FbsPreProcessingTask(slot);
}

/// Hands what was noted so far over, and begins anew.
Lateness takeLatenessOfBlocks() {
    Lateness taken;
    taken.reserve(2 * CYCLES);
    const processor::Visitor visitor("Benchmark", 16);
    taken.swap(ofBlocks);
    return taken;
}

Lateness measurePlainThread() {
    Lateness lateness;
    for (auto due = std::chrono::steady_clock::now(); lateness.size() < CYCLES;) {
        std::this_thread::sleep_until(due += MACROCYCLE);
        lateness.push_back(std::chrono::steady_clock::now() - due);
    }
    return lateness;
}

/// In microseconds.
long percentile(Lateness lateness, std::size_t percent) {
    std::ranges::sort(lateness);
    return lateness.at(lateness.size() * percent / 100) / 1us;
}

std::string ownAddress(int interface) {
    return "127." + std::to_string(120 + interface) + "." + std::to_string(getpid() >> 8 & 255) +
           "." + std::to_string(getpid() & 255);
}

} // namespace

RunningModule::RunningModule() : address(ownAddress(0)) {
    settings::set("rack", mkdtemp(directory.data()) + std::string("/rack"));
    settings::set("interface-a", address);
    settings::set("interface-b", ownAddress(1));
    settings::set("login-password", "measured");
    if (const bsp::KeptMemoryResult memory = bsp::attachKeptMemory(directory.c_str()); !memory.ok)
        bsp::endForMistake("%s", memory.error);
    bsp::setStarting(true);
    std::thread(
        [] { // not the caller, whose threads would inherit the cores that the start leaves it
            const processor::Visitor root("Root Thread", 16);
            platformStart(false);
            applicationStart();
            while (bsp::isStarting())
                RTOS_Sleep(10);
            blocks::shellSide.FbsPreProcessingTask = noteStart;
            SmSetTargetFbMacrocycle(MACROCYCLE_TICKS);
        })
        .join();
}

void RunningModule::finish() const {
    std::filesystem::remove_all(directory);
    std::fflush(stdout);
    std::_Exit(EXIT_SUCCESS);
}

void RunningModule::reportLateness(const char* what, std::initializer_list<Load> loads) const {
    std::vector<std::jthread> hosts;
    for (const Load& load : loads)
        hosts.emplace_back([&load](std::stop_token stop) {
            while (!stop.stop_requested())
                load();
        });
    takeLatenessOfBlocks();
    const Lateness plain = measurePlainThread();
    const Lateness blocks = takeLatenessOfBlocks();
    std::printf("%-28s %4zu macrocycles of %zu, late by %4ld us, 99 %%: %5ld us (at most %ld); a "
                "plain thread %ld us, 99 %%: %ld us\n",
                what, blocks.size(), CYCLES, percentile(blocks, 50), percentile(blocks, 99),
                2 * percentile(plain, 99) + 200, percentile(plain, 50), percentile(plain, 99));
}

RunningModule::Load RunningModule::logins() const {
    return [console = sockaddr_in{AF_INET, htons(CONSOLE_PORT), {inet_addr(address.c_str())}}] {
        constexpr std::string_view TYPED = "admin\r\nmeasured\r\n";
        const int connection = socket(AF_INET, SOCK_STREAM, 0);
        if (connect(connection, reinterpret_cast<const sockaddr*>(&console), sizeof console) != 0 ||
            write(connection, TYPED.data(), TYPED.size()) < 0)
            std::perror("No login");
        std::this_thread::sleep_for(500ms);
        close(connection);
    };
}
