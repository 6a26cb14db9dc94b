// Finds the other modules with which a module shares values, and names those that miss one.
#pragma once

#include "module/Wiring.h"
#include "text/Strategy.h"

namespace hsehost {

/// A value that another module publishes.
struct Source {
    std::array<Address, 2> addresses; ///< the publisher's
    std::uint32_t fdaAddress;
    std::uint32_t index;
};

/// Both addresses of a module, the one by which it was found first.
std::array<Address, 2> addressesOf(const Device& device, Session& session);

/// Stands for the name of a published value: in the link object of who subscribes to it, and in the
/// lower half of its FDA address, unless it was renamed or another one has that address.
std::uint16_t sumOfName(const std::string& device, const std::string& output);

/// Where the strategy's subscriptions find their values. Asks the publishers, each of them once. An
/// input whose publisher is silent keeps its source.
std::vector<Source> findSources(const Address& module, const Strategy& strategy);

/// Lets a module hear the publishers by both of their addresses. It may have to hear others too.
void admit(Session& session, Journal& journal, const std::vector<Source>& sources);

/// Names the inputs in other modules that await a value which the device has published, or another
/// one of its index or address, and which is not in that place now, or has the name of another one.
/// An old file may have come back, so also one that changes nothing can leave some without their
/// values.
void tellWhoMisses(const Device& device, const std::vector<Device>& all, std::uint16_t deviceIndex,
                   const Published& before, const Published& now);

} // namespace hsehost
