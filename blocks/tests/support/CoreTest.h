// The fixture for tests of one block's algorithm: a new instance with a period of one second, whose
// inputs the test feeds and whose outputs it watches.
#pragma once

#include "TestBlocks.h"
#include <blocks/Types.h>

#include <cmath>
#include <gtest/gtest.h>

template <const BlockType& Type>
class CoreTest : public testing::Test {
protected:
    using Values = std::vector<float>;

    void feed(ParameterName input, float value, std::uint8_t status = GOOD) {
        block.at<FloatStatus>(input) = {status, value};
    }
    void signal(ParameterName input, std::uint8_t value, std::uint8_t status = GOOD) {
        block.at<DiscreteStatus>(input) = {status, value};
    }

    // These write as a host does, and expect the write to be accepted.
    void set(ParameterName name, float value) { accept(name, SUB_WHOLE, befloat{value}); }
    void choose(ParameterName name, std::uint8_t value) { accept(name, SUB_WHOLE, value); }
    void options(ParameterName name, std::uint16_t bits) { accept(name, SUB_WHOLE, bits16{bits}); }
    void setValue(ParameterName name, float value) { accept(name, 2, befloat{value}); }
    void setPoints(ParameterName name, const Values& points) {
        for (std::uint8_t subindex = 1; const float point : points)
            accept(name, subindex++, befloat{point});
    }
    template <typename T>
    void accept(ParameterName name, std::uint8_t subindex, const T& value) {
        EXPECT_EQ(block.write(name, subindex, value), WRITE_DONE) << name.text;
    }

    float number(ParameterName name) { return block.at<befloat>(name); }
    float value(ParameterName name) { return block.at<FloatStatus>(name).value; }
    int discrete(ParameterName name) { return block.at<DiscreteStatus>(name).value; }
    /// Of a float or a discrete value.
    int status(ParameterName name) {
        const std::uint16_t index = Type.indexOf(name);
        return *Type.find(index)->place(block.block(), index);
    }
    int actual() { return block.mode().actual; }
    void setPeriod(float seconds) {
        block.block().staticArea.header.periodOfExecution = std::lround(seconds * 32000);
    }

    /// Executes once for each expected value of the output.
    void expectCourse(ParameterName output, const Values& expected, float tolerance = 1e-4f) {
        for (std::size_t i = 0; i < expected.size(); ++i) {
            block.execute();
            EXPECT_NEAR(value(output), expected[i], tolerance) << output.text << ", step " << i;
        }
    }
    /// The relative indexes of VIEW_1 to VIEW_4, a bar between two views.
    static std::string views(const BlockType& type = Type) {
        std::string list;
        for (unsigned view = 0; view < 4; ++view) {
            type.forEachInView(view, [&](unsigned index) { list += std::to_string(index) + ' '; });
            list += "| ";
        }
        return list.substr(0, list.size() - 3);
    }

    LoneBlock block{Type};
};
