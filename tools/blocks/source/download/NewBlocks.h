// Where new blocks begin, so that the plant goes on as it is: an output with what the block behind
// it goes by, or else with what it is to follow. A controller without a setpoint begins at its
// measured value. Filters, and delays that come into a link, take their first inputs at once.
#pragma once

#include "download/Diagram.h"

namespace hsehost {

class NewBlocks {
public:
    NewBlocks(const Site& site, Diagram& diagram) : _site(site), _diagram(diagram) {}

    /// Gives them their first values. Comes before any change to the running blocks, and before the
    /// file's starting values.
    void begin();
    /// When they have their settings, and before they are in service: lets them take their first
    /// values unfiltered, and delays in a link at once. A new controller may run at once, where a
    /// download that was broken off has scheduled its place, so its setpoint is remembered.
    void prepareStart();
    /// Waits until they have computed from their first values, as far as they ever will.
    void awaitFirstValues();

private:
    void noteTrueOutputs();
    void followPlant();
    void findControllers();
    void followSources();
    void feedLag(Wire& wire);

    void startWith(std::uint32_t source, std::uint32_t index);
    std::optional<std::uint32_t> heldAt(const Strategy::End& input) const;
    std::set<std::uint32_t> followedInputs() const;
    bool isOfOtherLoop(const Strategy::End& input) const;
    bool isOff(std::uint32_t index) const;
    bool drivesNothing(const Strategy::End& input) const;
    bool wasSetpoint(std::uint32_t output) const;
    bool awaitsLadder(const LinkObject& link) const;
    bool getsSetpoint(const Place& place) const;

    bool isNewDelay(const Block& block) const;
    bool isDelayInLink(const Block& delay) const;
    void startFilters();
    bool feedAgain(std::uint32_t input);

    const Site& _site;
    Diagram& _diagram;
    std::vector<Place>& _places = _diagram.places;
    const std::vector<Strategy::Link>& _links = _diagram.strategy.links;
    std::vector<Wire>& _wires = _diagram.wires;
    std::map<std::uint32_t, Buffer> _firstValues;  ///< with statuses, by OD indexes
    std::vector<std::pair<Object, Buffer>> _times; ///< that count behind the first values
};

} // namespace hsehost
