// A block's lines in a file, on their way into the block.
//
// The modes, setpoints and other values that a person or the block itself changes in service are
// starting values: they are sent to a new block, and when their lines have changed. All others have
// to be as the file says. What the file does not name stays.
#pragma once

#include "Strategy.h"
#include "Wiring.h"

namespace hsehost {

/// What the work on a block needs of the download that it belongs to.
struct Site {
    Session& session;
    Wiring& notes;
    Journal& journal;
    /// Lets the module prepare another configuration of the rack.
    std::function<void()> announce;
    /// Comes before a block goes out of service for a change, so that no other one sees it there.
    std::function<void()> stopBlocks;
    /// Has the blocks give up a channel that do not keep it. Answers whether there was one.
    std::function<bool(const Block& block, std::uint16_t channel)> makeWay;
};

/// Whether a block that belongs in Cas waits in Auto for its source, by its note and target mode.
bool isWaiting(const Note& note, std::uint8_t target);
/// Takes a block out of service until its settings are complete.
void rest(const Site& site, const Block& block);

class Settings {
public:
    /// Of a new block, all lines are sent.
    Settings(const Site& site, const Strategy::Block& wanted, const Block& block, bool isNew);

    /// Writes all but the modes. A block that takes a value only out of service is put there, and
    /// goes back with its mode.
    void write();
    /// Behind `write`, in a new block that takes the place of one of another type: what a person
    /// has set there stays here too.
    void succeed(const Block& before);
    void writeModes();
    /// Lets the next download know what this one has done.
    void note();

private:
    using Setting = Strategy::Setting;

    std::uint32_t checkSumOfSettled();
    bool isStarted(const Setting& setting) const;
    std::optional<Object> withholdOrder();
    void write(const Setting& setting);
    void send(const Variable& variable, const Buffer& value);
    bool isLeftToBlock(const Setting& setting, const Refusal& refusal) const;
    bool canGiveWay(const Setting& setting, const Refusal& refusal);
    void writeMode(const Setting& setting, bool isLast);
    std::uint8_t readTarget();

    const Site& _site;
    const Strategy::Block& _wanted;
    const Block _block;
    const bool _isNew;
    const Note _before;
    std::optional<std::uint8_t> _inherited; ///< target mode
    bool _isSettled = false;                ///< every value is what the last download left
};

/// Whether the last download gave the block these lines, as far as its notes tell.
bool hadLines(const Wiring& notes, const Strategy::Block& wanted, const Block& block);
/// When that had the block start in the macrocycle, in ms. None also where no note tells.
std::optional<std::uint32_t> offsetBefore(const Wiring& notes, const Block& block);

} // namespace hsehost
