// A new block of a type in this program's memory, to ask the type's own code what it begins with
// and which values it takes.
#pragma once

#include "talk/Requests.h"
#include <blocks/BlockType.h>
#include <bsp/Processor.h>

#include <optional>
#include <string>

namespace hsehost {

class Sample {
public:
    explicit Sample(const blocks::BlockType& type);

    /// The bytes with which the parameter begins.
    Bytes value(std::uint16_t relativeIndex) const;
    /// Gives the parameter a value, whatever a host may write.
    void set(std::uint16_t relativeIndex, Bytes value);
    /// Gives it the value as a host does.
    blocks::FBWriteResult give(std::uint16_t relativeIndex, Bytes value);
    /// What a host may write to a parameter that is one number, such as "0 to 100" or "within
    /// OUT_SCALE". Empty where it takes every number, or where that depends on more than the block.
    std::string range(std::uint16_t relativeIndex);
    /// Whether what a host may write there moves with that scale of the block.
    bool isOnScale(std::uint16_t relativeIndex, std::uint16_t scale);
    /// The modes in which a host may write it, such as "written in OOS"; empty for all of them.
    std::string modes(std::uint16_t relativeIndex);
    bool isWrittenIn(std::uint16_t relativeIndex, std::uint8_t mode);
    /// Whether no host may ever write that value.
    bool isOutOfRange(std::uint16_t relativeIndex, Bytes value) {
        return write(relativeIndex, value) == blocks::WRITE_OUT_OF_RANGE;
    }
    /// The bits that the block keeps: it drops the options that it has no use for.
    std::uint16_t keptBits(std::uint16_t relativeIndex);

private:
    struct Limits {
        double low, high;
        bool operator==(const Limits&) const = default;
    };
    std::optional<Limits> findLimits(std::uint16_t relativeIndex);
    std::optional<Limits> findLimitsOn(std::uint16_t scale, std::uint16_t relativeIndex);
    std::string rangeOnScale(std::uint16_t relativeIndex, const Limits& limits);
    std::string rangesOfByte(std::uint16_t relativeIndex);
    blocks::FBWriteResult write(std::uint16_t relativeIndex, Bytes value);
    bool takes(std::uint16_t relativeIndex, Bytes value) {
        return write(relativeIndex, value) == blocks::WRITE_DONE;
    }

    const processor::Visitor _processor{"sample", 1}; ///< for rules that look at other blocks
    Buffer _static, _dynamic;
    blocks::Block _block;
};

} // namespace hsehost
