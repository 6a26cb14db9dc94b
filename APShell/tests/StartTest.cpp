/*
 * Tests the log level command of the console and what outlives a power loss. For the second, a
 * child process sets up blocks, a link, a clock and a schedule on kept memory and kills itself;
 * the parent then starts warm on the same directory and expects the schedule, the link and the
 * time to go on. Both processes must attach the kept memory before they start the shell.
 */
#include "TestBlocks.h"
#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <APShell/Shell.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Rtos.h>
#include <StateDirectory.h>
#include <TestConsole.h>
#include <blocks/ResourceBlock.h>
#include <bsp/KeptMemory.h>

#include <csignal>
#include <filesystem>

// --- the console ---------------------------------------------------------------------------------

namespace {
DebugCallBack command = nullptr;
} // namespace

// Stands in for the console's registration and keeps the callback, so the test can call the
// command directly.
void RegisterDebugCallBack(DebugCallBack callback, DebugHelpCallBack) {
    command = callback;
}

TEST_F(ShellTest, LogLevelIsSetFromTheConsole) {
    extern std::int32_t iApShellLogLevel;
    struct {
        const char* argument;
        int level;
        const char* reply;
    } const cases[] = {
        {"2", 1, "ApShell warning log level enabled!"},
        {"3", 2, "ApShell exception log level enabled!"},
        {"4", 2, "Invalid ApShell log level!"},
        {"", 2, "Invalid ApShell log level!"},
        {"0", 3, "ApShell log disabled!"},
        {"1", 0, "ApShell debug log level enabled!"},
    };
    char name[] = "apsloglvl";
    // The cases build on each other: argument n gives level n - 1, 0 gives 3, and an invalid one
    // leaves the level of the case before.
    for (const auto& [argument, level, reply] : cases) {
        consoleReplies.clear();
        char* const arguments[] = {name, const_cast<char*>(argument)};
        // The count leaves out the command's name, so 1 means one argument after it.
        EXPECT_TRUE(command(1, arguments));
        EXPECT_EQ(consoleReplies,
                  (std::vector<std::string>{"CMD=apsloglvl, P1=" + std::string(argument), reply}));
        EXPECT_EQ(iApShellLogLevel, level) << argument;
    }
    char other[] = "ladloglvl";
    char* const arguments[] = {other, name};
    // A name that is not its own is refused by the answer false.
    EXPECT_FALSE(command(1, arguments));
}

// --- restarts ------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t SECOND = 32000;
constexpr std::uint32_t MACROCYCLE = 7 * SECOND;

/// A module whose clock is set and whose schedule runs when it loses its power.
void liveAndDie(const std::string& directory) {
    bsp::attachKeptMemory(directory.c_str());
    startShell(StartKind::Cold);
    const std::uint8_t source = ShellTest::makeBlock();
    const std::uint8_t target = ShellTest::makeBlock();
    asLinkObject[0] = {.localIndex = ShellTest::index(source, OUT),
                       .remoteIndex = ShellTest::index(target, IN),
                       .service = LinkService::Local};
    writeParameter(source, OUT, SUB_WHOLE, FloatStatus{GOOD, 8.5f});
    RTOS_Sleep(3600'000);
    // NTP time has the seconds in the upper 32 bits and the fraction in the lower.
    HseSet_NTPsystime(4'000'000'000ull << 32);
    ShellTest::startSchedule(MACROCYCLE, {{1001, ShellTest::index(target)}});
    // Longer than the macrocycle of 7 s, so the schedule has certainly begun.
    RTOS_Sleep(10'000);
    // SIGKILL cannot be caught and runs no exit handlers, so nothing is saved in an orderly way.
    std::raise(SIGKILL);
}

} // namespace

TEST(Restart, ScheduleLinksAndTimeGoOnAfterAPowerLoss) {
    const std::string directory = sharedStateDirectory();
    EXPECT_EXIT(liveAndDie(directory), testing::KilledBySignal(SIGKILL), "");

    bsp::attachKeptMemory(directory.c_str());
    startShell(StartKind::Warm);
    EXPECT_EQ(ReadAppTime(), HseGet_SmCurrentTime());
    // The next multiple of the macrocycle, reckoned as startSchedule does it, though no schedule
    // is ordered here.
    const std::uint64_t start = (ReadAppTime() / MACROCYCLE + 1) * MACROCYCLE;
    EXPECT_EQ(ShellTest::runUntil(start + 2 * SECOND),
              (std::vector<Execution>{{0, start}, {2, start + 1001}}));
    // The first pass finds the value written before the power loss; the second finds the 9.5 that
    // the first one wrote to OUT and the link carried over.
    for (const float value : {8.5f, 9.5f}) {
        FloatStatus input{};
        readParameter(2, IN, SUB_WHOLE, input);
        EXPECT_EQ(input.value, value);
        // The fast schedule has its own copy of the links.
        ucFastSchedule = 1;
        writeParameter(1, OUT, SUB_WHOLE, FloatStatus{GOOD, 9.5f});
        ShellTest::run(MACROCYCLE);
    }
    removeStateDirectory(directory);
}
