// A parameter's value in a table of scenes or plants.
#pragma once

#include <blocks/FBAccess.h>
#include <blocks/Types.h>

#include <gtest/gtest.h>

using namespace blocks;

struct Setting {
    ParameterName name;
    double value;
    std::uint8_t element = 1; ///< of an array or scale
};

/// Past the checks that depend on the mode; a host writes what has consequences.
inline void put(const Block& block, const Setting& setting) {
    const std::uint16_t index = block.type.indexOf(setting.name);
    const Parameter& parameter = *block.type.find(index);
    const DataType& data = *parameter.type;
    const auto number = static_cast<float>(setting.value);
    const auto byte = static_cast<std::uint8_t>(number);
    std::uint8_t* at = parameter.place(block, index);
    const auto write = [&](const auto& value) {
        EXPECT_EQ(writeParameter(block.slot, index, SUB_WHOLE, value), WRITE_DONE)
            << setting.name.text;
    };
    if (setting.name == names::CHANNEL)
        write(be16{static_cast<std::uint16_t>(number)});
    else if (setting.name == names::OUT_D) // where that starts a jog
        write(DiscreteStatus{GOOD, byte});
    else if (data.index == TypeOf<FloatStatus>::value.index)
        *reinterpret_cast<FloatStatus*>(at) = {GOOD, number};
    else if (data.index == TYPE_BIT_STRING)
        *reinterpret_cast<bits16*>(at) = static_cast<std::uint16_t>(number);
    else if (data.size == sizeof(DiscreteStatus))
        *reinterpret_cast<DiscreteStatus*>(at) = {GOOD, byte};
    else if (data.size >= sizeof(befloat))
        *reinterpret_cast<befloat*>(at + data.range(setting.element).offset) = number;
    else
        *at = byte;
}
