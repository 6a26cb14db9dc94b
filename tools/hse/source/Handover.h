// How a running plant gets new blocks and links without a jump.
//
// New blocks begin where the plant is. A block in Cas whose source changes waits in Auto, where it
// keeps its setpoint and has the blocks upstream follow it. It returns when the new source has
// values: then the handshake of the cascade begins where it is.
#pragma once

#include "Settings.h"

namespace hsehost {

/// A block of the file in the module.
struct Place {
    std::optional<Block> block;
    bool isNew = false;
};

class Handover {
public:
    Handover(const Site& site, const Strategy& strategy, const std::vector<Place>& places)
        : _site(site), _strategy(strategy), _places(places) {}

    /// Before any change to the running blocks. Gives new ones that go on from a value of theirs,
    /// as controllers and lags do, what the plant has there. The file's starting values come after.
    void begin(std::vector<Wire>& wires);
    /// Lets new blocks take their first values unfiltered.
    void withholdFilters();

    /// Has all blocks in Cas wait in Auto that get another source there, and those that wait since
    /// a download that was broken off.
    void hold(const std::vector<Wire>& wires);
    bool hasFilters() const { return !_filters.empty(); }
    /// Waits until the new blocks have values, as far as they ever will.
    void awaitFirstValues();
    /// Lets all return to Cas that no person has given another mode meanwhile.
    void release();

private:
    /// A value of a new block that it has been given.
    struct Start {
        const Block* block;
        Object place;
        Buffer value;
    };
    struct Held {
        Block block;
        bool isLast; ///< to return
    };

    void pause(int macrocycles) const;
    std::uint32_t indexOf(const Strategy::End& end) const;
    std::uint32_t heldAt(const Strategy::End& input) const;
    bool isNew(const Strategy::End& end) const { return _places[end.block].isNew; }
    const Start* startOf(std::uint32_t index) const;
    void feedFirst(Wire& wire);
    void start(const Block& block, std::uint32_t place, Buffer value);
    void give(std::uint32_t source, const Block& block, std::uint32_t place);
    bool isStarting(const Place& place) const;
    void startFilters();
    bool isWaiting(const Block& block) const;
    bool isAtEnd(const Block& block) const;
    bool drivesAfterRest(const Strategy::Link& answer) const;
    bool isFedAnew(const std::vector<Wire>& wires, std::uint32_t input) const;
    void hold(const Block& block);
    void release(const Block& block);
    void rememberSetpoints();
    bool restoreSetpoints();
    std::chrono::milliseconds period() const {
        return std::chrono::milliseconds(_strategy.macrocycle);
    }

    const Site& _site;
    const Strategy& _strategy;
    const std::vector<Place>& _places;
    std::vector<Start> _starts;
    std::vector<std::pair<Object, Buffer>> _filters;
    using Modes = std::map<std::uint16_t, std::array<std::uint8_t, 2>>;
    Modes _modes; ///< target and actual, that the old blocks had before
    std::map<std::uint16_t, std::pair<Object, Buffer>> _setpoints; ///< by their blocks
    std::vector<Held> _held;
};

} // namespace hsehost
