// A block instance on its own, for tests of a core without the instance tables.
#pragma once

#include <blocks/FBAccess.h>

#include <stdexcept>
#include <string>
#include <vector>

using namespace blocks;

/// Owns the areas of one instance of a core and reaches its parameters by name.
class LoneBlock {
public:
    explicit LoneBlock(const BlockType& type, std::uint8_t slot = 5)
        : _static(type.staticSize), _dynamic(type.dynamicSize),
          _block{type, slot, *reinterpret_cast<BlockStatic*>(_static.data()),
                 *reinterpret_cast<BlockDynamic*>(_dynamic.data())} {
        type.init(_block, FBInitKind::New);
    }

    const Block& block() const { return _block; }
    ModeBlock& mode() { return _block.staticArea.mode; }
    std::uint16_t errors() const { return _block.dynamicArea.blockErr; }
    void execute(int times = 1) {
        while (times-- > 0)
            _block.type.execute(_block);
    }
    /// Leaves OOS, which takes one execution in Man, and executes once in the target mode.
    void start(std::uint8_t target = AUTO) {
        mode().target = target;
        execute(2);
    }

    /// The parameter itself, past every check.
    template <typename T>
    T& at(ParameterName name) {
        const std::uint16_t index = _block.type.indexOf(name);
        const Parameter& parameter = *_block.type.find(index);
        if (parameter.name != name || parameter.type->size != sizeof(T))
            throw std::logic_error(std::string("no parameter of that type: ") + name.text);
        return *reinterpret_cast<T*>(parameter.place(_block, index));
    }
    /// Writes through the parameter's rule, with what the core makes of it.
    template <typename T>
    int write(ParameterName name, std::uint8_t subindex, const T& value) {
        const std::uint16_t index = _block.type.indexOf(name);
        const Parameter& parameter = *_block.type.find(index);
        BlockWrite request{_block, parameter, index, subindex, memoryOf(value)};
        const int result = parameter.write(request);
        if (result == WRITE_DONE && _block.type.written)
            _block.type.written(_block, index);
        return result;
    }
    template <typename T>
    int write(ParameterName name, const T& value) {
        return write(name, SUB_WHOLE, value);
    }

private:
    std::vector<std::uint8_t> _static;
    std::vector<std::uint8_t> _dynamic;
    Block _block;
};
