// The fixture of tests of function blocks on a rack.
#pragma once

#include "BlocksOnRack.h"

#include <gtest/gtest.h>

class RackBlocks : public testing::Test, protected BlocksOnRack {
protected:
    template <typename T>
    static int write(std::uint8_t slot, ParameterName name, const T& value,
                     std::uint8_t subindex = SUB_WHOLE) {
        // The index is looked up in the type of the block in that slot, so one name serves blocks
        // of different types. The result is returned unchecked, for tests that expect a refusal.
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
        // Each pass runs the slots in the order listed, so a later block can work with what an
        // earlier one has just written.
        for (; times > 0; --times)
            for (const std::uint8_t slot : slots)
                FbkApExecuteFunctionBlock(slot);
    }

private:
    static std::uint16_t indexOf(std::uint8_t slot, ParameterName name) {
        return blockAt(slot).type.indexOf(name);
    }
};
