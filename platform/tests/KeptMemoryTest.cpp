// What survives when the module is killed, with real processes over a real state directory.
#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace {

/// A running kept_module.
class Module {
public:
    Module(const char* program, const std::string& directory, const char* task) {
        int output[2];
        if (pipe(output) != 0)
            throw std::runtime_error("no pipe");
        _process = fork();
        if (_process == 0) {
            dup2(output[1], STDOUT_FILENO);
            close(output[0]);
            close(output[1]);
            execl(program, program, directory.c_str(), task, nullptr);
            _exit(127);
        }
        close(output[1]);
        _output = fdopen(output[0], "r");
    }
    ~Module() {
        if (_process > 0)
            killNow();
        std::fclose(_output);
    }
    Module(const Module&) = delete;
    Module& operator=(const Module&) = delete;

    /// The next line it says; empty when it has ended.
    std::string line() {
        char text[1000] = "";
        if (!std::fgets(text, sizeof text, _output))
            return {};
        std::string result = text;
        result.pop_back();
        return result;
    }
    void killNow() {
        kill(_process, SIGKILL);
        waitpid(_process, nullptr, 0);
        _process = 0;
    }

private:
    pid_t _process;
    FILE* _output;
};

class KeptMemory : public testing::Test {
protected:
    KeptMemory() {
        char path[] = "/tmp/qkrm-test-XXXXXX";
        directory = mkdtemp(path);
    }
    ~KeptMemory() override { std::filesystem::remove_all(directory); }

    /// Lets a module live some short lives; each checks what the one before has left.
    void killAgainAndAgain(const char* task) {
        std::minstd_rand random(1);
        for (int life = 1; life <= 40; ++life) {
            Module module(KEPT_MODULE, directory, task);
            std::string lives = std::to_string(life);
            ASSERT_EQ(module.line(), "ready " + lives + " " + lives);
            usleep(random() % 3000);
            module.killNow();
            ASSERT_EQ(module.line(), "") << "in life " << life;
        }
    }

    std::string directory;
};

} // namespace

TEST_F(KeptMemory, HeapSurvivesAKillAtAnyMoment) {
    killAgainAndAgain("heap");
}

TEST_F(KeptMemory, PersistencyFileIsWrittenWhollyOrNotAtAll) {
    killAgainAndAgain("file");
}

TEST_F(KeptMemory, OneDirectoryIsOneModule) {
    Module first(KEPT_MODULE, directory, "heap");
    ASSERT_EQ(first.line(), "ready 1 1");
    Module second(KEPT_MODULE, directory, "heap");
    EXPECT_EQ(second.line(), "Another module runs on " + directory +
                                 ". Give this one a directory of its own with the setting "
                                 "\"state\".");
    first.killNow();
    EXPECT_EQ(Module(KEPT_MODULE, directory, "heap").line(), "ready 2 2");
}

TEST_F(KeptMemory, AnotherLayoutStartsCold) {
    EXPECT_EQ(Module(KEPT_MODULE, directory, "heap").line(), "ready 1 1");
    EXPECT_EQ(Module(KEPT_MODULE_OTHER, directory, "heap").line(), "ready 1 1");
    EXPECT_EQ(Module(KEPT_MODULE_OTHER, directory, "heap").line(), "ready 2 2");
    EXPECT_EQ(Module(KEPT_MODULE, directory, "heap").line(), "ready 1 1");
}
