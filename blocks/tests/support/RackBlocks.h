// Function blocks on a rack of their own: the real channel services, I/O server, shell and bus.
#pragma once

#include <APShell/Shell.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/Types.h>
#include <rackio/ModuleAreas.h>
#include <rackio/ModuleBus.h>

#include <OwnRack.h>
#include <gtest/gtest.h>

using namespace blocks;

/// A rack with a module of each kind in rack 2, and the HC block, out of service.
class RackBlocks : public testing::Test {
protected:
    static constexpr std::uint8_t RACK = 2;

    RackBlocks() {
        using enum backplane::ModuleType;
        unsigned slot = 0;
        for (const auto type : {AI8, AO4, DI16, DO16})
            plant->plug(RACK, slot++, type);
        IMBInit();
        RedundancyFirstStartUp();
        connectToBlocks();
        IOSInitPointerMioAreas(0);
        IOSInitMIOArea(1);
        IOSInitMIOArea(2);
        EXPECT_EQ(FBFirstTime(), 1);
        hc = FBInstantiate(kHcBlock.ddItem);
    }

    template <typename T>
    static int write(std::uint8_t slot, ParameterName name, const T& value,
                     std::uint8_t subindex = SUB_WHOLE) {
        return writeParameter(slot, indexOf(slot, name), subindex, value);
    }
    template <typename T>
    static T read(std::uint8_t slot, ParameterName name) {
        T value{};
        EXPECT_TRUE(readParameter(slot, indexOf(slot, name), SUB_WHOLE, value));
        return value;
    }
    static int setMode(std::uint8_t slot, std::uint8_t target) {
        return write(slot, names::MODE_BLK, bits8{target}, 1);
    }
    static void execute(std::initializer_list<std::uint8_t> slots, int times = 1) {
        for (; times > 0; --times)
            for (const std::uint8_t slot : slots)
                FbkApExecuteFunctionBlock(slot);
    }
    int declare(const std::array<std::uint8_t, 4>& types, std::uint8_t rack = RACK) {
        return writeParameter(hc, static_cast<std::uint16_t>(8 + rack), SUB_WHOLE, types);
    }
    /// The modules in use by the blocks, and the HC block in Auto.
    void startScan() {
        EXPECT_EQ(declare({IO_8AI, IO_4AO, IO_16DI, IO_16DO}), WRITE_DONE);
        setMode(hc, AUTO);
        execute({hc}, 4);
    }

    const OwnRack plant;
    std::uint8_t hc;

private:
    static std::uint16_t indexOf(std::uint8_t slot, ParameterName name) {
        return blockAt(slot).type.indexOf(name);
    }
};
