// The whole firmware in the test's process, in jumping time, with a person's tools beside it.
#pragma once

#include "ApplicationThreads.h"
#include "StartUp.h"
#include <OwnAddress.h>
#include <Platform/Rtos.h>
#include <StateDirectory.h>
#include <bsp/Guard.h>
#include <bsp/KeptMemory.h>
#include <bsp/Processor.h>
#include <bsp/Settings.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <gtest/gtest.h>
#include <poll.h>
#include <string>
#include <unistd.h>

class WholeModule : public testing::Test {
protected:
    static constexpr char PASSWORD[] = "s3cret-1";

    WholeModule() {
        const std::string address = bsp::dotted(testAddress(0));
        setenv("QKRM_STATE", mkdtemp(_directory.data()), 1);
        setenv("QKRM_INTERFACE_A", address.c_str(), 1);
        setenv("QKRM_INTERFACE_B", bsp::dotted(testAddress(1)).c_str(), 1);
        setenv("QKRM_SNMP_TRAP_ADDRESS", address.c_str(), 1);
        setenv("QKRM_HSE_GROUP", bsp::dotted(testGroup()).c_str(), 1);
        setenv("QKRM_LOGIN_PASSWORD", PASSWORD, 1);
        EXPECT_EQ(settings::load(), "");
        shell("qkrm-rack furnish");
    }
    ~WholeModule() override { removeStateDirectory(_directory); }

    /// Starts the module, with the level loop, a published value and the Modbus slave.
    void startPlant(std::chrono::milliseconds macrocycle = std::chrono::milliseconds(200)) {
        ASSERT_TRUE(bsp::attachKeptMemory(_directory.c_str()).ok);
        bsp::setStarting(true);
        platformStart(false);
        applicationStart();
        while (bsp::isStarting())
            RTOS_Sleep(10);
        shell("{ sed '/^macrocycle/s/200/" + std::to_string(macrocycle.count()) +
              "/' examples/level.blocks;"
              " echo publish LT.OUT; echo block MODBUS MBCF at 60; } |"
              "qkrm-blocks download - && qkrm-rack set 1 60%");
    }

    /// Answers what a command prints, which must succeed. The module's time meanwhile goes about
    /// as fast as the machine's.
    static std::string shell(const std::string& line) {
        constexpr int STEP_MS = 50;
        const std::string tools = std::filesystem::path(QKRM_LADDER).parent_path();
        const std::string command = "cd '" PROJECT "'; PATH='" + tools + "':$PATH; " + line;
        FILE* const pipe = popen(command.c_str(), "r");
        std::string printed;
        for (pollfd output{fileno(pipe), POLLIN, 0};; RTOS_Sleep(STEP_MS)) {
            const processor::Away away(processor::Away::On::Io);
            if (poll(&output, 1, STEP_MS) <= 0)
                continue;
            char text[1000];
            const ssize_t length = read(output.fd, text, sizeof text);
            if (length <= 0)
                break;
            printed.append(text, static_cast<std::size_t>(length));
        }
        EXPECT_EQ(pclose(pipe), 0) << line;
        return printed;
    }

private:
    std::string _directory = "/tmp/qkrm-test-XXXXXX";
};
