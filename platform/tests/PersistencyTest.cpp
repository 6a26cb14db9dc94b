#include <Platform/Persistency.h>
#include <SoftAssertions.h>
#include <bsp/Kernel.h>

#include <gtest/gtest.h>
#include <string>

namespace {

void writeFile(const std::string& text) {
    ASSERT_EQ(InitiateWrite(), 1);
    ASSERT_EQ(WriteSegment(text.data(), static_cast<std::uint32_t>(text.size())), text.size());
    ASSERT_EQ(TerminateWrite(), 1);
}

std::string readFile(std::uint32_t length) {
    std::string text(length, ' ');
    EXPECT_EQ(InitiateRead(), 1);
    text.resize(ReadSegment(text.data(), length));
    TerminateRead();
    return text;
}

int saves = 0;

} // namespace

TEST(Persistency, AnUnfinishedOrTooLongWriteLeavesTheFile) {
    ExpectedSoftAssertions expected(2);
    EXPECT_EQ(InitiateRead(), 0) << "a new module has no file";
    writeFile("first");
    EXPECT_EQ(readFile(5), "first");

    ASSERT_EQ(InitiateWrite(), 1);
    WriteSegment("second", 6);
    EXPECT_EQ(readFile(5), "first");
    std::string tooLong(20480, 'x');
    EXPECT_EQ(WriteSegment(tooLong.data(), 20480), 20480u - 6);
    EXPECT_EQ(TerminateWrite(), 0);
    EXPECT_EQ(readFile(5), "first");

    writeFile("third");
    EXPECT_EQ(readFile(5), "third");
    EXPECT_EQ(readFile(30000).size(), 20480u);
    EXPECT_EQ(TerminateWrite(), 0) << "nothing is open";
}

TEST(Persistency, FurtherChangesDoNotPutTheSaveOff) {
    setPersistencySave({.soon = [] { ++saves; }});
    for (int change = 0; change < 4; ++change) {
        EXPECT_EQ(saves, 0);
        HsePersistencyContextChanging();
        kernel::sleep(150);
    }
    EXPECT_EQ(saves, 1);
    kernel::sleep(100000);
    EXPECT_EQ(saves, 1);
}
