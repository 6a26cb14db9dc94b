// What a download has to do in a block: the file's lines beside what the block has.
#pragma once

#include "download/Site.h"
#include "download/Values.h"

namespace hsehost {

/// What the download has to do for a line.
enum class Duty : std::uint8_t {
    Write, ///< the block gets the value
    Keep,  ///< it has the value, and gets it again when another change takes it away
    Leave, ///< the value is the block's or an operator's
    Last,  ///< it gets the value when nothing else can be refused any more
    Input, ///< it gets the value when it has lost its source
    Mode,  ///< it is the target mode: `writeModes`
};
struct Line : Setting {
    bool isKnown = false; ///< the block may have another value by now
    Duty duty = Duty::Write;
};

/// A parameter's value when these lines are in force, or those of them that count.
Buffer overlaidBy(const auto& lines, const Item& item, Buffer value, auto... counts) {
    for (const auto& line : lines)
        if (line.item.relativeIndex == item.relativeIndex && (counts(line) && ...))
            replace(value, line.item, line.value);
    return value;
}

/// The work on one block, with what all such work shares.
struct Plan : Site {
    const Strategy::Block& wanted;
    const Block block;
    const bool isNew;
    const Block* const former;       ///< with the file's tag, whose place a new one takes; or null
    const std::uint8_t targetBefore; ///< in the last file
    std::vector<Line> lines = {};    ///< also what follows from those that have gone
    std::vector<Setting> leftBehind = {}; ///< by lines that have gone
    std::string unnamed = {};             ///< what the file would have to say of another device
    /// Whether a line needs the block out of service. All blocks wait for that.
    bool needsRest = false;
    /// Whether its values may mean something else behind that. Of all options, only those that
    /// invert turn any.
    bool changesMeaning = false;
    /// Whether that is more than another terminal for the same device.
    bool changesOutput = false;
    /// Whether what is on for it, or by it, is off behind that.
    bool inverts = false;
    /// A formula that computes has to wait with its lines until their sources have come, or all
    /// blocks stand still.
    enum class Formula : std::uint8_t { Done, Due, Waiting } formula = Formula::Done;
    bool willRunFormula = false; ///< when the download is done
    bool isKept = false;         ///< by the journal, and its changes are not told yet
    bool hasChanged = false;     ///< settings of its type's own

    bool hasWaitingFormula() const { return formula == Formula::Waiting; }
    /// Whose values the block goes on with.
    const Block& before() const { return former ? *former : block; }
    /// The line with the target mode, or null.
    const Line* mode() const {
        const auto line = std::ranges::find(lines, Duty::Mode, &Line::duty);
        return line == lines.end() ? nullptr : &*line;
    }
    /// The target mode that the file gives the block, and Auto without a line.
    std::uint8_t target() const {
        return mode() ? answered<blocks::bits8>(mode()->value) : blocks::bits8{blocks::AUTO};
    }
    /// Whether the last file gave it another one.
    bool hasNewTarget() const { return mode() && target() != targetBefore; }
    /// Whether the file has a line with the setpoint, and whether the block gets that.
    bool hasSetpoint() const { return std::ranges::any_of(lines, isSetpoint, &Line::item); }
    bool givesSetpoint() const {
        return std::ranges::any_of(
            lines, [](auto& line) { return line.duty != Duty::Leave && isSetpoint(line.item); });
    }
    /// Whether an output is on for a value that is off, under the file's options.
    bool invertsOutput() const;
    /// The setpoint with which a discrete output in Cas stays as it is under the file's options, if
    /// it has another one.
    std::optional<std::uint8_t> turnedSetpoint() const;

    State state() const { return notes.stateOf(block); }
    blocks::ModeBlock modes() const { return readModes(session, block); }
    Buffer read(const Item& item) const { return session.read(block.objectOf(item)); }
    /// What a parameter has when the block has its lines.
    Buffer next(const Item& item) const { return next(item, read(item)); }
    Buffer next(const Item& item, const Buffer& present) const {
        return overlaidBy(lines, item, present,
                          [](auto& line) { return line.duty != Duty::Leave; });
    }
    /// Whether the line says what the block has. An order that has been obeyed reads otherwise.
    bool isInForce(const Setting& line, const Buffer& present) const;
    /// Whether the item is an input that has a source.
    bool isFed(const Item& item) const {
        return item.parameter->role == blocks::Role::Input &&
               wiring.sourceOf(block.objectOf(item).index);
    }
    std::string nameOf(const Item& item) const { return wanted.tag + "." + hsehost::nameOf(item); }
    /// A new block has had no value that anybody knows.
    void tellChange(const Item& item, const Buffer& present, const Buffer& next) const {
        if (!isNew)
            tell(nameOf(item) + ": " + textOf(item, present) + " becomes " +
                 textOf(item, overlaid(present, next)));
    }
    /// Names what has been changed since the last file had the line.
    void tellDifference(const Setting& line) const;
    void tellLeft(const Item& item) const {
        tell(nameOf(item) + " stays: the block gets it elsewhere now");
    }
};

/// Comes before the block gets its lines, and refuses values that cannot hold.
Plan compare(const Site& site, const Strategy::Block& wanted, const Block& block, bool isNew,
             const Block* former);

/// What a block has, or will have again: a controller that waits shows another setpoint.
Buffer lastingValueOf(const Site& site, const Block& block, const Item& item);

} // namespace hsehost
