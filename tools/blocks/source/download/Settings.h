// A block's lines in a file, on their way into the block.
//
// A line is written when it is new or has changed since the last download. What has been changed in
// the module meanwhile stays, and is named. A value that has been written has to read back the
// same.
//
// What a block takes only out of service, such as a scale or an inversion, says what its other
// values mean, and is the file's alone. Where the line of before has gone, the block gets what a
// new one has, as if a line said so. All else stays then, and is named.
#pragma once

#include "download/Site.h"
#include "text/Sample.h"

namespace hsehost {

class Settings {
public:
    /// Compares the lines with the block, before the download changes anything. Of a new block, all
    /// lines are sent; `former` is the one with its tag whose place it takes, or null.
    Settings(const Site& site, const Strategy::Block& wanted, const Block& block, bool isNew,
             const Block* former);

    /// Whether a line needs the block out of service. All blocks wait for that.
    bool needsRest() const { return _needsRest; }
    /// Whether its values may mean something else behind that. Of all options, only those that
    /// invert turn any.
    bool changesMeaning() const { return _changesMeaning; }
    /// Whether that is more than another terminal for the same device.
    bool changesOutput() const { return _changesOutput; }
    /// Whether what is on for it, or by it, is off behind that.
    bool inverts() const { return _inverts; }
    /// The target mode that the file gives the block, and Auto without a line.
    std::uint8_t target() const;
    bool hasTarget() const { return _mode != nullptr; }
    /// Whether the file has a line with the setpoint.
    bool hasSetpoint() const;
    /// Refuses the download when Auto's limits would move a valve that is to go on in Auto, if only
    /// until its cascade is whole again.
    void requireRoom() const;
    /// Whether an output is on for a value that is off, under the file's options.
    bool invertsOutput() const;
    /// The setpoint with which a discrete output in Cas stays as it is under the file's options, if
    /// it has another one.
    std::optional<std::uint8_t> turnedSetpoint() const;
    /// The file's lines, and what follows from those that have gone.
    const Strategy::Block& wanted() const { return _wanted; }
    /// What an operator has changed at a terminal that gets another device, by its tag, where it
    /// says what others mean and no line names it; empty in most cases.
    const std::string& unnamed() const { return _unnamed; }
    /// Comes before `write`, and reads what would take long while the blocks wait.
    void prepare();
    /// Writes all but the modes, once. A block that takes a value only out of service is put there,
    /// and goes back with its mode.
    void write();
    void writeModes();
    /// Writes what the plant follows at once and what cannot be taken back, when nothing else can
    /// be refused any more.
    void writeLast();
    /// Whether a formula that computes has to wait with its lines until their sources have come, or
    /// all blocks stand still.
    bool hasWaitingFormula() const { return _formula == Formula::Waiting; }
    /// Gives a formula its lines, and starts it if it is to run, whoever has stopped it.
    void writeFormula();
    /// Writes the inputs that have lost their sources.
    void writeInputs();
    /// Names what has other values now than the download has written.
    void tellOthers();
    /// Lets the next download know what this one has done.
    void note();

private:
    using Setting = Strategy::Setting;

    /// What the download has to do for a line.
    enum class Duty : std::uint8_t {
        Write, ///< the block gets the value
        Keep,  ///< it has the value, and gets it again when another change takes it away
        Leave, ///< the value is the block's or an operator's
        Last,  ///< it gets the value when nothing else can be refused any more
        Input, ///< it gets the value when it has lost its source
    };
    enum class Formula : std::uint8_t { Settled, Due, Waiting };
    struct Line {
        const Setting& setting;
        Duty duty;
    };
    /// What the block of another type has had there.
    struct Legacy {
        Item item;
        Buffer value;
        Line* line; ///< or null
    };

    Strategy::Block completed(Strategy::Block wanted, const Block& before);
    void moveLimits(const Block& before);
    void moveLimits(const Block& before, std::uint16_t place, const blocks::Scale& scale,
                    const blocks::Scale& next);
    void findUnnamed();
    bool isFed(const Item& item) const;
    void requireRange(const Setting& setting) const;
    bool hadLine(const Setting& setting) const {
        return _known[static_cast<std::size_t>(&setting - _wanted.settings.data())];
    }
    Duty dutyFor(const Setting& setting, bool isKnown) const;
    bool isInForce(const Setting& setting, const Buffer& present) const;
    bool isOneWay(const Setting& setting, const Buffer& present) const;
    void giveScales(Sample& sample, const std::vector<Setting>& lines) const;
    void requireLimits() const;
    bool write(const Setting& setting, bool isAgain);
    bool send(const Setting& setting);
    void check(const Setting& setting) const;
    bool isLeftToBlock(const Setting& setting, const Refusal& refusal) const;
    bool canGiveWay(const Setting& setting, const Refusal& refusal);
    bool writeScales();
    Buffer withLines(const Item& item, Buffer value) const;
    bool givesSetpoint() const;
    void requireSetpoint(const Block& before) const;
    void keepPosition();
    void endRest();
    void setAgain();
    void planFormula();
    bool awaitsSetpoint();
    void beginInAuto(Setting mode);
    void writeMode();
    void succeed(const Block& before);
    std::vector<Legacy> legaciesOfLines(const Block& before);
    std::vector<Legacy> legaciesBesideLines(const Block& before) const;
    void tellEffects();
    void tellDifference(const Setting& setting) const;
    void tellLeftBehind() const;
    void tellChange(const Item& item, const Buffer& present, const Buffer& next) const;
    void tellLeft(const Item& item) const {
        tell(fullNameOf(item) + " stays: the block gets it elsewhere now");
    }
    std::string fullNameOf(const Item& item) const { return _wanted.tag + "." + nameOf(item); }

    const Site& _site;
    std::vector<Setting> _leftBehind; ///< by lines that have gone
    Strategy::Block _wanted;
    const Block _block;
    const bool _isNew;
    const Block* const _former;
    const std::uint8_t _targetBefore; ///< in the last file
    std::vector<bool> _known;         ///< which lines the last file had
    std::string _unnamed;
    std::vector<Line> _lines;       ///< all but that of the mode
    const Setting* _mode = nullptr; ///< the line with the target mode, if any
    bool _needsRest = false;
    bool _changesMeaning = false;
    bool _changesOutput = false;
    bool _inverts = false;
    bool _isWritten = false;
    bool _isKept = false; ///< by the journal, and its changes are not told yet
    Formula _formula = Formula::Settled;
    bool _runsFormula = false;              ///< when the download is done
    bool _hasChanged = false;               ///< settings of its type's own
    std::optional<std::uint8_t> _inherited; ///< target mode
};

} // namespace hsehost
