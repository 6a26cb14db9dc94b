// Programs that run as modules over a state directory and are killed, for tests of what survives.
#pragma once

#include <StateDirectory.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <stdexcept>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

/// A running program, started as `program DIRECTORY TASK`.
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

/// A test with a state directory of its own.
class KilledModuleTest : public testing::Test {
protected:
    KilledModuleTest() {
        char path[] = "/tmp/qkrm-test-XXXXXX";
        directory = mkdtemp(path);
    }
    ~KilledModuleTest() override { removeStateDirectory(directory); }

    /// Lets a module live some short lives; each checks what the one before has left and then says
    /// "ready" with the number of its lives and of its restarts.
    void killAgainAndAgain(const char* program, const char* task) {
        std::minstd_rand random(1);
        for (int life = 1; life <= 60; ++life) {
            Module module(program, directory, task);
            const std::string lives = std::to_string(life);
            ASSERT_EQ(module.line(), "ready " + lives + " " + lives);
            usleep(random() % 3000);
            module.killNow();
            ASSERT_EQ(module.line(), "") << "in life " << life;
        }
    }

    std::string directory;
};
