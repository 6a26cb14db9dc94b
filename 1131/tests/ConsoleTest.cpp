// The engine's console commands, on a console that keeps the replies.

#include <1131/LadderHW.h>
#include <TestConsole.h>

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

// Both strings are taken by value because the callback wants writable char pointers. The replies
// of the previous command are dropped first, so each comparison covers one command alone.
bool command(std::string name, std::string argument = "") {
    char* const arguments[] = {name.data(), argument.data()};
    consoleReplies.clear();
    return LadCallback(0, arguments);
}

TEST(LadderConsole, Commands) {
    using Lines = std::vector<std::string>;
    EXPECT_TRUE(command("ladloglvl", "2"));
    EXPECT_EQ(consoleReplies, (Lines{"CMD=ladloglvl, P1=2", "Ladder Warning log level enabled!",
                                     "This module has no such log"}));
    // A bad level is still a handled command: the call gives true and the level stays 2, which the
    // call without an argument does not change either.
    EXPECT_TRUE(command("ladloglvl", "7"));
    EXPECT_EQ(consoleReplies, (Lines{"CMD=ladloglvl, P1=7", "Invalid Ladder log level!",
                                     "Current log level : 2 ", "This module has no such log"}));
    EXPECT_TRUE(command("ladloglvl"));
    EXPECT_EQ(ucLadLogLevel, 2);

    nvol1131.ucModuleIdHW[1] = 13;
    nvol1131.ucModuleIdHW[2] = 19;
    EXPECT_TRUE(command("modid", "0"));
    EXPECT_EQ(consoleReplies,
              (Lines{"[R,S] IDHW - Module ", "[0,0]    0 - Empty ", "[0,1]   13 - 16DI ",
                     "[0,2]   19 - TEMP ", "[0,3]    0 - Empty "}));
    command("modid", "300"); // taken as 44, and there are 16 racks
    // One heading and four slots for each of 16 racks make 65 lines.
    EXPECT_EQ(consoleReplies.size(), 1 + 16 * 4);

    EXPECT_TRUE(command("enladmiocfg"));
    EXPECT_EQ(consoleReplies, (Lines{"Changed DBG_LAD_MIOCFG : 1 "}));
    // False is for a name the callback does not take.
    EXPECT_FALSE(command("reboot"));
}

} // namespace
