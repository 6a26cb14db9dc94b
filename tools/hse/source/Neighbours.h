// The modules with which a module shares values.
#pragma once

#include "Strategy.h"
#include "Wiring.h"

namespace hsehost {

/// A value that another module publishes.
struct Source {
    std::array<Address, 2> addresses; ///< the publisher's, the operational one first
    std::uint32_t fdaAddress;
    std::uint16_t index;
};

/// Where the strategy's subscriptions find their values. Asks the publishers, each of them once.
std::vector<Source> findSources(const Address& module, const Strategy& strategy);

/// Lets a module hear the publishers by both of their addresses. It may have to hear others too.
void admit(Session& session, Journal& journal, const std::vector<Source>& sources);

/// Names the inputs in other modules that await a value which the device does not publish, or no
/// longer in the same place.
void tellWhoMisses(const Device& device, std::uint16_t deviceIndex, const std::vector<Wire>& wires);

} // namespace hsehost
