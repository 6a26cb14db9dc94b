// Whose value a block gets: the table in README.md. No module is asked here.
#pragma once

#include "text/Bindings.h"
#include "text/Sample.h"
#include <blocks/names/Common.h>
#include <blocks/names/Control.h>
#include <blocks/names/Transfer.h>

namespace hsehost {

using Setting = Strategy::Setting;

/// One value of a block, as a download finds it.
struct Found {
    std::optional<Buffer> line = {};   ///< in the file
    std::optional<Buffer> before = {}; ///< in the last file, unless a download has broken off there
    Buffer present = {};               ///< in the block
    Buffer first = {};                 ///< in a new block
    bool isMeaning = false;            ///< it says what others mean
    bool hasOtherDevice = false;       ///< its terminal gets another tag
};

/// What the block gets. Where nothing says that, the file is refused.
enum class Verdict : std::uint8_t { Line, Present, First, Unknown };

inline Verdict judge(const Found& found) {
    const auto& [line, before, present, first, isMeaning, hasOtherDevice] = found;
    if (line && line != before) // it is new or has changed
        return Verdict::Line;
    if (isMeaning && hasOtherDevice)
        return line                                    ? Verdict::Line
               : present == first || present == before ? Verdict::First
                                                       : Verdict::Unknown;
    if (line || present != before) // an operator or another block may have changed it
        return Verdict::Present;
    return isMeaning ? Verdict::First : Verdict::Present; // its line has gone
}

/// What the tool says of it, behind the value's name; empty for nothing. The plant changes inputs
/// and outputs all the time.
inline std::string wordsFor(const Item& item, const Found& found) {
    const auto& [line, before, present, first, isMeaning, hasOtherDevice] = found;
    const bool stays = judge(found) == Verdict::Present;
    const std::string text = textOf(item, present);
    if (judge(found) == Verdict::Unknown)
        return " = " + text + " (a new block has " + textOf(item, first) + ")";
    if (stays && line && line != present && item.parameter->role == blocks::Role::None)
        return " stays " + text + ", the file has " + textOf(item, *line);
    if (!stays || line || present != before || present == first)
        return "";
    const std::string none = textOf(item, Buffer(item.size()));
    return " stays " + text + ", though its line has gone" +
           (declaresModules(*item.parameter) ? ": " + none + " clears it" : "");
}

// --- kinds of values -----------------------------------------------------------------------------

inline bool isOne(const Item& item, auto... names) {
    return ((item.parameter->name == names) || ...);
}
/// The target mode, alone or with the others.
inline bool isMode(const Item& item) {
    return isOne(item, blocks::names::MODE_BLK) && item.element <= 1;
}
inline bool isSetpoint(const Item& item) {
    return isOne(item, blocks::names::SP, blocks::names::SP_D);
}
/// Whether limits of the block lie on that scale.
inline bool hasLimits(const Item& item) {
    return isOne(item, blocks::names::PV_SCALE, blocks::names::OUT_SCALE);
}
/// By it an MBCF block gives its settings to the Modbus slave, which closes all connections.
inline bool appliesModbus(const Item& item) {
    return isOne(item, blocks::names::ON_APPLY);
}
/// Whether the parameter changes only when a host writes it.
inline bool isSetByHosts(const Item& item) {
    return item.parameter->isStatic && !appliesModbus(item);
}
/// Whether a block takes it only out of service, as it says what its other values mean.
inline bool isMeaning(Sample& sample, const Item& item) {
    return isSetByHosts(item) && !isBinding(item) && !declaresModules(*item.parameter) &&
           !sample.isWrittenIn(item.relativeIndex, blocks::AUTO);
}
inline bool isController(const blocks::BlockType& type) {
    return type.indexOf(blocks::names::CONTROL_OPTS) != 0;
}

/// The same parameter of another type, if that has it in the same form.
inline std::optional<Item> itemIn(const blocks::BlockType& type, Item item) {
    item.relativeIndex = type.indexOf(item.parameter->name);
    const blocks::Parameter* const parameter = type.find(item.relativeIndex);
    if (item.relativeIndex == 0 || !parameter || parameter->type != item.parameter->type)
        return std::nullopt;
    item.parameter = parameter;
    return item;
}

} // namespace hsehost
