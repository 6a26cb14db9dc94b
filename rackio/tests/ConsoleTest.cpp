// The I/O server's console commands, on a console that keeps the replies.

#include "RackTest.h"

#include <TestConsole.h>

static DebugCallBack registered;
// Keeps the handler that the server registers, so that the tests can call it directly.
void RegisterDebugCallBack(DebugCallBack command, DebugHelpCallBack) {
    registered = command;
}

namespace {

using Lines = std::vector<std::string>;

struct IoConsoleTest : RackTest {
    static Lines command(Lines words) {
        // Padded to eight words, so that an argument left out reaches the handler as an empty
        // string. The pointers are taken afterwards, as resizing could move the words.
        words.resize(8);
        std::vector<char*> arguments;
        for (std::string& word : words)
            arguments.push_back(word.data());
        consoleReplies.clear();
        EXPECT_TRUE(registered(0, arguments.data()));
        return consoleReplies;
    }
};

TEST_F(IoConsoleTest, ShowsTheConfigurationAndItsErrors) {
    start();
    IOSSetModule(1, 2, IO_16DO, IO_LADDER, nvol1131.sPoint.data());
    IOSAddMIOPoint(1, 2, 1, IO_WHOLE_GROUP, IO_LADDER);
    declareForBlocks(1, 2, IO_16DO);
    // Contested on purpose: the ladder has the whole of group 1 already. The area shows the
    // blocks' point 3 as the one 2 among the 1s, and the error list names it as 1 * 8 + 3 = 11.
    IOSAddMIOPoint(1, 2, 1, 3, IO_BLOCKS);
    declareForBlocks(2, 0, IO_8TEMP);

    const Lines area = command({"miocfg"});
    EXPECT_EQ(area.at(5), "[1,2]   5   1   2   3   0   0   | 00000000 11121111 |  5    0    8  |");
    EXPECT_EQ(area.at(6), "[2,0]   9   0   1   2   0   0   |                   |  0            |");
    EXPECT_EQ(command({"miocfg", "2"}).size(), area.size() - 2);
    EXPECT_EQ(command({"miocfg", "3"}).at(0), " Comando Invalido!!!! ");
    EXPECT_EQ(command({"miogeterr"}).at(2), " Rack: 1 Slot:2 Points: 11  ");
    EXPECT_EQ(command({"mioflags"}).at(3), "MacroCycle_Blocks     = 40 ");

    EXPECT_EQ(command({"chktemp", "2009", "2"}).at(3),
              "[0] |  4       |   3        |  1       |  2      ");
    // 1200 points at rack 1, slot 2, the digital outputs declared above, while 2009 was on the
    // temperature module in rack 2.
    EXPECT_EQ(command({"chktemp", "1200", "1"}).size(), 3u) << "no temperature module";
}

TEST_F(IoConsoleTest, SettingsAndNonsense) {
    EXPECT_EQ(command({"setpage", "4"}), Lines{"Changed MaxPagePerCycle: 4 "});
    EXPECT_EQ(command({"eniormao"}), Lines{"Changed DBG_IOR_MAO : 1 "});
    EXPECT_EQ(command({"IOSloglvl", "2"}).at(1), "IOServer Warning log level enabled!");
    EXPECT_EQ(command({"IOSloglvl", "7"}).at(2), "Current log level : 2 ");
    // Each lacks an argument or has one that is refused: iormaster 8, for example, is one past the
    // last page, 7.
    for (const Lines& words : {Lines{"setpage"},
                               {"setcurrent", "256"},
                               {"chktemp"},
                               {"chktemp", "16000"},
                               {"chktemp", "800"},
                               {"iorgetstatus"},
                               {"iormaster", "8"},
                               {"iorslave", "4"},
                               {"iorcmd", "0", "0"},
                               {"iorcmd", "4", "0", "2"}})
        EXPECT_TRUE(command(words).at(0).starts_with("Usage: ")) << words[0];
    // The setpage without a number has left the earlier 4 alone.
    EXPECT_EQ(ucMaxPagePerCard, 4);
}

TEST_F(IoConsoleTest, ReachesTheScannersAndTheCards) {
    start(backplane::Kind::Remote);
    nvol1131.ulTypeOfRack = REMOTE_RACK;
    rack->plug(0, 1, backplane::ModuleType::DI16_REMOTE);
    // Slot 3 is the second card of pair 1, the pair plugged above. Slot 0, tried next, has no card
    // and fails.
    EXPECT_EQ(command({"iorcmd", "0", "3", "2"}), (Lines{"Answer 0xAA: done", " 0: AA"}));
    EXPECT_EQ(rack->card(0, 1, 1), backplane::CardState::Active);
    EXPECT_EQ(command({"iorcmd", "0", "0", "2"}), Lines{"Answer 0xEE: failed"});
    // 0x29 is 41, shown for slots 2 and 3, the two cards of the pair.
    EXPECT_TRUE(command({"iormaster", "0"}).at(2).starts_with("32: 00 00 29 29 00"));
    EXPECT_TRUE(command({"iorslave", "0", "2"}).at(0).starts_with(" 0: 00 00 FF"));
    IOSMIOScanIn();
    IOSMIOScanIn();
    // The numbers begin at 4 with the master's byte, so 3 lies just below the range.
    EXPECT_EQ(command({"iorgetstatus", "3", "2"}),
              (Lines{" IOR Status [3] Not Found!!! ", "IOR Status [4] = a0 "}));
}

} // namespace
