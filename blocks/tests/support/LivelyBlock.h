// A block of any type at work, set up from its table alone: for what is tested and measured of
// every registered type.
#pragma once

#include <blocks/FBAccess.h>

#include <vector>

using namespace blocks;

/// The types of which instances can be made, by their numbers.
inline std::vector<std::uint8_t> builtTypes() {
    std::vector<std::uint8_t> numbers;
    for (std::uint8_t number = 1; const BlockType* type = FunctionInfoAccess(number); ++number)
        if (type->dynamicSize != 0)
            numbers.push_back(number);
    return numbers;
}

/// The slot of the type's instance; one is made when there is none.
inline std::uint8_t instanceOf(std::uint8_t number) {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot)
        if (sBlockInfoStatic[slot].type == number)
            return slot;
    return FBInstantiate(FunctionInfoAccess(number)->ddItem).value();
}

/// A block in Auto with good inputs. Its gains and times are neither 0 nor infinite and its curves
/// rise, so that its filters and integrals take part.
class LivelyBlock {
public:
    using Bytes = std::vector<std::uint8_t>;

    explicit LivelyBlock(std::uint8_t number)
        : type(*FunctionInfoAccess(number)), slot(instanceOf(number)) {
        setTarget(OOS);
        for (std::uint16_t i = COMMON_PARAMETERS; type.find(i); ++i)
            enliven(i);
        setTarget(AUTO);
        execute(3);
    }

    template <typename T>
    static Bytes bytes(const T& value) {
        const auto* first = reinterpret_cast<const std::uint8_t*>(&value);
        return {first, first + sizeof value};
    }
    Bytes read(std::uint16_t index, std::uint8_t subindex = SUB_WHOLE) const {
        Bytes value(1024);
        value.resize(readParameter(slot, index, subindex, value).size());
        return value;
    }
    int write(std::uint16_t index, std::uint8_t subindex, const Bytes& value) const {
        return writeParameter(slot, index, subindex, value);
    }
    void setTarget(std::uint8_t target) const {
        write(type.indexOf(names::MODE_BLK), 1, bytes(bits8{target}));
    }
    const ModeBlock& mode() const { return blockAt(slot).staticArea.mode; }
    void execute(int times = 1) const {
        while (times-- > 0)
            executeBlock(blockAt(slot));
    }

    const BlockType& type;
    const std::uint8_t slot;

private:
    void enliven(std::uint16_t index) const {
        const Parameter& parameter = *type.find(index);
        const DataType& data = *parameter.type;
        if (parameter.role == Role::Input) {
            write(index, SUB_WHOLE,
                  data.size == sizeof(FloatStatus) ? bytes(FloatStatus{GOOD, 10.0f})
                                                   : bytes(DiscreteStatus{GOOD, 0}));
        } else if (parameter.name == names::CHANNEL) {
            for (const std::uint16_t channel : {2000, 2100, 2200, 2300, 2009, 2109, 2209, 2309})
                if (write(index, SUB_WHOLE, bytes(be16{channel})) == WRITE_DONE)
                    break;
        } else if (parameter.isStatic && data.index == TYPE_FLOAT) {
            for (std::uint8_t i = 1; i <= data.size / sizeof(befloat); ++i) {
                const float present = ByteReader(read(index, i)).take<befloat>();
                if (present == 0 || present == INFINITE)
                    write(index, i, bytes(befloat{2.0f * i}));
            }
        }
    }
};
