#include "RunningModule.h"

#include "ApplicationThreads.h"
#include "Lateness.h"
#include "StartUp.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Schedule.h>
#include <OwnAddress.h>
#include <Platform/Rtos.h>
#include <StateDirectory.h>
#include <bsp/Disk.h>
#include <bsp/Guard.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <bsp/Settings.h>

#include <arpa/inet.h>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t MACROCYCLE_TICKS = 10 * TICKS_PER_MS;
constexpr std::size_t CYCLES = 1000;
constexpr std::uint16_t CONSOLE_PORT = 2323;

/// Keeps what the module says at its start out of the report.
class Silence {
public:
    Silence() {
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, STDOUT_FILENO);
        close(nowhere);
    }
    ~Silence() {
        std::fflush(stdout);
        dup2(_output, STDOUT_FILENO);
        close(_output);
    }

private:
    const int _output = dup(STDOUT_FILENO);
};

} // namespace

RunningModule::RunningModule() : address(bsp::dotted(testAddress(0))) {
    settings::set("rack", mkdtemp(directory.data()) + std::string("/rack"));
    useTestAddresses();
    settings::set("login-password", "measured");
    if (const bsp::KeptMemoryResult memory = bsp::attachKeptMemory(directory.c_str()); !memory.ok)
        bsp::endForMistake("%s", memory.error);
    const Silence silence;
    bsp::setStarting(true);
    std::thread(
        [] { // not the caller, whose threads would inherit the cores that the start leaves it
            const processor::Visitor root("Root Thread", 16);
            platformStart(false);
            bsp::startWritingToDisk();
            applicationStart();
            while (bsp::isStarting())
                RTOS_Sleep(10);
            SmSetTargetFbMacrocycle(MACROCYCLE_TICKS);
        })
        .join();
}

void RunningModule::finish() const {
    removeStateDirectory(directory);
    std::fflush(stdout);
    std::_Exit(EXIT_SUCCESS);
}

Target RunningModule::reportLateness(const char* what, std::initializer_list<Load> loads) const {
    std::vector<std::jthread> hosts;
    for (const Load& load : loads)
        hosts.emplace_back([&load](std::stop_token stop) {
            while (!stop.stop_requested())
                load();
        });
    return measureLateness(what, CYCLES);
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
