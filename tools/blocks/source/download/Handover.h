// How a running plant gets new blocks and links without a jump. What happens to whom:
//
//     a new block      begins where the plant is: its output with what the block behind it goes by,
//                      and what it computes from with what it is to follow (`begin`)
//     a new controller that has no setpoint waits in Man for its first measured value, and begins
//                      there, if need be in another download (`releaseToAuto`)
//     a valve, slave   in Cas waits in Auto where it is when its source changes, and has the blocks
//                      upstream follow it. It returns when the new source has values: then the
//                      handshake of the cascade begins where it is (`hold`, `release`)
//     its driver       leaves Cas by that, and waits too: a cascade returns from the valves up
//     a filter         between two of them is brought to where the lower one is (`bringAlong`)
//     a controller     above them goes to IMan. Where its options let the setpoint follow the
//                      measured value meanwhile, it waits in Man, and begins again when it has been
//                      given its setpoint, and not before (`releaseToAuto`)
//
// What a block returns to stands in its note, for whichever download comes to it.
#pragma once

#include "download/Writing.h"

namespace hsehost {

/// A block of the file, and the module's block for it.
struct Place {
    const Strategy::Block* wanted;
    std::optional<Block> block = {};
    bool isNew = false;
    const Block* former = nullptr; ///< with its tag, whose place a new one takes; or null
    blocks::ModeBlock before{};    ///< of one that is not new
    std::optional<Plan> plan = {}; ///< what the download has to do in the block
    std::optional<Written> written = {};
};

/// Whether blocks of the type pass their input on, at once or later.
bool handsOn(const blocks::BlockType& type);
/// Whether the input tells a block where the one behind it is.
bool isBackCalculation(const blocks::ParameterName& input);

class Handover {
public:
    /// The places and the wires are those of the strategy, when they are known.
    Handover(const Site& site, const Strategy& strategy, const std::vector<Place>& places,
             std::vector<Wire>& wires)
        : _site(site), _strategy(strategy), _places(places), _wires(wires) {}

    /// Whether the link to an input is a late one.
    bool isFedLate(std::uint32_t input) const;

    /// Has new blocks begin where the plant is. Comes before any change to the running blocks, and
    /// before the file's starting values.
    void begin();
    /// When new blocks have their settings, and before they are in service: lets them take their
    /// first values unfiltered, and delays in a link at once. A new controller may run at
    /// once, where a download that was broken off has scheduled its place, so its setpoint is
    /// remembered.
    void prepareStart();

    /// Finds the blocks in Cas that have to wait, before the first of all blocks stands still.
    void findWaiting();
    /// Has those blocks wait, and the controllers upstream.
    void hold();
    /// When the download has failed, before blocks go on that have rested: has the controllers wait
    /// that would lose their setpoints. Those that wait since another download go on waiting.
    void holdFormerControllers();
    /// Waits until the new blocks have values, as far as they ever will.
    void awaitFirstValues();
    /// Waits until the block's new sources have given it values, as far as they ever will, and
    /// until those that have just changed have computed.
    void awaitSources(const Block& block, bool haveChanged) const;
    /// Lets all return that no person has given another mode meanwhile.
    void release();
    /// Lets the controllers return that have a measured value. With a new rack, some have none
    /// before the announced download ends: the last call waits for them longer.
    void releaseControllers(bool isLast = true);

private:
    /// The way on which a cascade comes to a block.
    struct Way {
        std::vector<std::uint32_t> inputs;
        std::set<const Place*> drivers;    ///< begin where the block is
        std::vector<const Block*> filters; ///< that are not where the block is
    };
    struct Waiting {
        const Place* place;
        Way way;
        bool isLast; ///< to return
        bool isHeld = false;
    };

    std::uint32_t indexOf(const Strategy::End& end) const {
        return _places[end.block].block->objectOf(end.item).index;
    }
    /// The place in the file of the block that has the OD index, or null.
    const Place* placeOf(std::uint32_t index) const;
    bool isNew(std::uint32_t index) const {
        const Place* const place = placeOf(index);
        return place && place->isNew;
    }
    std::optional<std::uint32_t> heldAt(const Strategy::End& input) const;
    bool isNew(const Strategy::End& end) const { return _places[end.block].isNew; }
    const Wire* wireTo(std::uint32_t input) const;
    void startWith(std::uint32_t source, std::uint32_t index);
    std::set<std::uint32_t> followedInputs() const;
    bool isOff(std::uint32_t index) const;
    bool drivesNothing(const Strategy::End& input) const;
    void feedFirst(Wire& wire);
    bool isNewDelay(const Block& block) const;
    bool isDelayInLink(const Block& delay) const;
    void startFilters();
    bool feedAgain(std::uint32_t input);
    void restart(const Block& filter, Bytes value);
    bool wasSetpoint(std::uint32_t output) const;
    bool hasSetpoint(const Place& place) const;
    bool isWithoutSetpoint(const Block& block) const;
    bool awaitsMeasurement(const Block& block) const;
    bool isOfOtherLoop(const Strategy::End& input) const;
    bool bringAlong(Waiting& one);
    bool isLeftBySplitter(const Place& place) const;
    bool rests(const Place& place) const;
    Way wayTo(std::uint32_t input) const;
    void holdControllers();
    std::vector<Block> withUpstream(std::vector<Block> blocks, bool isRefused) const;
    bool losesSetpoint(const Block& block) const;
    bool hold(const Block& block, std::uint8_t mode);
    std::vector<Waiting*> nextToReturn();
    void release(const Block& block);
    void releaseToAuto(const Block& block);
    std::chrono::milliseconds period() const {
        return std::chrono::milliseconds(_strategy.macrocycle);
    }

    const Site& _site;
    const Strategy& _strategy;
    const std::vector<Place>& _places;
    std::vector<Wire>& _wires;
    std::map<std::uint32_t, Buffer> _firstValues;  ///< with statuses, of new blocks, by OD indexes
    std::vector<std::pair<Object, Buffer>> _times; ///< that count behind the first values
    /// Of new controllers that have one. No number where they begin at their measured values.
    std::map<std::uint32_t, befloat> _setpoints;
    std::vector<Waiting> _waiting;
    std::vector<Block> _controllers; ///< that wait, and return with this download
};

} // namespace hsehost
