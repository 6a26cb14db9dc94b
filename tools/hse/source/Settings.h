// A block's lines in a file, on their way into the block.
//
// A line is written when it is new or has changed since the last download. What has been changed in
// the module meanwhile stays, and is named, as is what the file does not name. What has been
// written has to read so afterwards.
#pragma once

#include "LastFile.h"

namespace hsehost {

/// What the work on a block needs of the download that it belongs to.
struct Site {
    Session& session;
    const Application& application;
    Wiring& notes;
    LastFile& lastFile;
    Journal& journal;
    /// Lets the module prepare another configuration of the rack.
    std::function<void()> announce;
    /// Comes before a block goes out of service for a change, so that no other one sees it there.
    std::function<void()> stopBlocks;
    /// Has the blocks give up a channel that do not keep it. Answers whether there was one.
    std::function<bool(const Block& block, std::uint16_t channel)> makeWay;
};

inline constexpr std::uint8_t OUT_OF_SERVICE = InvBitString(blocks::OOS); ///< as a target mode

/// Whether a block that belongs in Cas waits in Auto for its source, by its note and target mode.
bool isWaiting(const Note& note, std::uint8_t target);
/// Takes a block out of service until its settings are complete.
void rest(const Site& site, const Block& block);

class Settings {
public:
    /// Compares the lines with the block, before the download changes anything. Of a new block, all
    /// lines are sent.
    Settings(const Site& site, const Strategy::Block& wanted, const Block& block, bool isNew);

    /// Writes all but the modes. A block that takes a value only out of service is put there, and
    /// goes back with its mode.
    void write();
    /// Behind `write`, in a new block that takes the place of one of another type: what a person
    /// has set there stays here too.
    void succeed(const Block& before);
    void writeModes();
    /// Writes what cannot be taken back, when nothing else can be refused any more.
    void writeLast();
    /// Names what has another value than the download has written.
    void tellDifferences() const;
    /// Lets the next download know what this one has done.
    void note();
    bool isOfNewBlock() const { return _isNew; }

private:
    using Setting = Strategy::Setting;

    /// What the download has to do for a line.
    enum class Duty : std::uint8_t {
        Write, ///< the block gets the value
        Keep,  ///< it has the value, and gets it again when another change takes it away
        Leave, ///< the value is the block's or an operator's
        Last,  ///< it gets the value when nothing else can be refused any more
    };
    struct Line {
        const Setting& setting;
        Duty duty;
    };

    Duty compare(const Setting& setting) const;
    bool isInForce(const Setting& setting, const Buffer& present) const;
    bool isOneWay(const Setting& setting, const Buffer& present) const;
    bool write(Line& line, bool isAgain);
    bool send(const Setting& setting);
    void check(const Setting& setting) const;
    bool isLeftToBlock(const Setting& setting, const Refusal& refusal) const;
    bool canGiveWay(const Setting& setting, const Refusal& refusal);
    void keepPosition();
    void writeOrders();
    void writeMode(const Setting& setting, bool isLast);
    void endRest();
    void tellDifference(const Setting& setting, const Buffer& present) const;
    void tellChange(const Item& item, const Buffer& present, const Buffer& next) const;
    std::string fullNameOf(const Item& item) const;
    std::uint8_t readTarget() const;

    const Site& _site;
    const Strategy::Block& _wanted;
    const Block _block;
    const bool _isNew;
    const std::uint8_t _targetBefore;            ///< in the last file
    const std::vector<bool> _known;              ///< which lines the last file had
    std::vector<Line> _lines;                    ///< all but the modes
    std::shared_ptr<Surroundings> _surroundings; ///< of the values that have been written
    bool _hasStopped = false;                    ///< the block's formula
    bool _hasChanged = false;                    ///< settings of its type's own
    std::optional<std::uint8_t> _inherited;      ///< target mode
};

} // namespace hsehost
