// Who may have the working memory of a file.

#include "WorkingMemory.h"

#include <StateDirectory.h>

#include <array>
#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr std::uint64_t CONTENT = 7;
constexpr std::size_t SIZE = 100;

/// Whether a program makes memory for the file that the next one finds.
bool outlivesTheProgram(int file) {
    const std::array<std::byte, SIZE> bytes{};
    return !bsp::makeWorkingMemory(file, CONTENT, bytes).bytes.empty() &&
           !bsp::findWorkingMemory(file, CONTENT, SIZE).bytes.empty();
}

} // namespace

TEST(WorkingMemory, AFileThatWasRootsIsItsNewOwners) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root gives files away";
    constexpr uid_t OWNER = 12345;
    char directory[] = "/tmp/qkrm-test-XXXXXX";
    ASSERT_TRUE(mkdtemp(directory));
    const int file = open((std::string(directory) + "/nvram").c_str(), O_RDWR | O_CREAT, 0600);
    EXPECT_TRUE(outlivesTheProgram(file));
    const pid_t child = fork();
    if (child == 0) {
        const bool isHis = fchown(file, OWNER, 0) == 0 && setgroups(0, nullptr) == 0 &&
                           setgid(OWNER) == 0 && setuid(OWNER) == 0 && outlivesTheProgram(file);
        _exit(isHis ? EXIT_SUCCESS : EXIT_FAILURE);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_FALSE(bsp::findWorkingMemory(file, CONTENT, SIZE).bytes.empty()) << "root may go on";
    bsp::removeWorkingMemory(file);
    EXPECT_EQ(fchown(file, 0, 0), 0); // whose own is still there
    close(file);
    removeStateDirectory(directory);
}
