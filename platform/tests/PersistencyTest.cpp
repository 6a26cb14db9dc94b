/*
 * Checks that the persistency file changes only when a write is properly finished, and that a
 * burst of changes leads to a single save.
 */
#include <Platform/Persistency.h>
#include <SoftAssertions.h>
#include <bsp/Kernel.h>

#include <gtest/gtest.h>
#include <string>

namespace {

void writeFile(const std::string& text) {
    ASSERT_TRUE(InitiateWrite());
    ASSERT_EQ(WriteSegment(text.data(), static_cast<std::uint32_t>(text.size())), text.size());
    ASSERT_TRUE(TerminateWrite());
}

std::string readFile(std::uint32_t length) {
    std::string text(length, ' ');
    EXPECT_TRUE(InitiateRead());
    text.resize(ReadSegment(text.data(), length));
    TerminateRead();
    return text;
}

int saves = 0;

} // namespace

TEST(Persistency, AnUnfinishedOrTooLongWriteLeavesTheFile) {
    ExpectedSoftAssertions expected(2);
    EXPECT_FALSE(InitiateRead()) << "a new module has no file";
    writeFile("first");
    EXPECT_EQ(readFile(5), "first");

    ASSERT_TRUE(InitiateWrite());
    WriteSegment("second", 6);
    // Reading in the middle of a write still gives the old file.
    EXPECT_EQ(readFile(5), "first");
    std::string tooLong(20480, 'x');
    // The limit holds for the whole file: after the 6 bytes of "second" only 20474 more fit.
    // TerminateWrite() then refuses the file, and the old one stays.
    EXPECT_EQ(WriteSegment(tooLong.data(), 20480), 20480u - 6);
    EXPECT_FALSE(TerminateWrite());
    EXPECT_EQ(readFile(5), "first");

    writeFile("third");
    EXPECT_EQ(readFile(5), "third");
    EXPECT_EQ(readFile(30000).size(), 20480u);
    EXPECT_FALSE(TerminateWrite()) << "nothing is open";
}

TEST(Persistency, FurtherChangesDoNotPutTheSaveOff) {
    setPersistencySave({.soon = [] { ++saves; }});
    for (int change = 0; change < 4; ++change) {
        EXPECT_EQ(saves, 0);
        HsePersistencyContextChanging();
        kernel::sleep(150);
    }
    // The changes come at 0, 150, 300 and 450 ms, and the save by 600 ms. If each change started
    // the delay anew, the save would still be ahead at 450 ms plus the full delay.
    EXPECT_EQ(saves, 1);
    kernel::sleep(100000);
    EXPECT_EQ(saves, 1);
}
