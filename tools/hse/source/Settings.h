// A block's lines in a file, on their way into the block.
//
// The modes, setpoints and other values that a person or the block itself changes in service are
// starting values: they are sent to a new block, and when their lines have changed. All others have
// to be as the file says. What the file does not name stays.
#pragma once

#include "Strategy.h"
#include "Wiring.h"

namespace hsehost {

class Settings {
public:
    /// Of a new block, all lines are sent. `stopBlocks` is called before one goes out of service
    /// for a change, so that no other block sees it there.
    Settings(Session& session, Wiring& notes, std::function<void()> stopBlocks,
             const Strategy::Block& wanted, const Block& block, bool isNew);

    /// Whether the last download gave the block the same lines.
    bool areAsBefore();
    /// Writes all but the modes. A block that takes a value only out of service is put there, and
    /// goes back with its mode.
    void write();
    void writeModes();
    /// Ends the change that a failure has broken off.
    void putBack();
    /// Lets the next download know what this one has done.
    void note();

private:
    using Setting = Strategy::Setting;

    std::uint32_t checkSumOfSettled();
    std::optional<Object> withholdOrder();
    void write(const Setting& setting);
    bool isLeftToBlock(const Setting& setting, const Refusal& refusal) const;
    void writeMode(const Setting& setting, bool isLast);
    void takeOutOfService();
    void writeTarget(std::uint8_t mode);
    std::uint8_t readTarget();

    Session& _session;
    Wiring& _notes;
    const std::function<void()> _stopBlocks;
    const Strategy::Block& _wanted;
    const Block _block;
    const bool _isNew;
    const Note _before;
    bool _isSettled = false;   ///< every value is what the last download left
    std::uint8_t _resting = 0; ///< the target mode of a block that is out of service for a change
};

} // namespace hsehost
