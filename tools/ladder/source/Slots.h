// What the module knows of the slots of its rack. The rack file of this machine may be another
// module's.
#pragma once

#include "Link.h"

#include <backplane/Rack.h>

#include <memory>
#include <set>

namespace host {

backplane::Kind readRackKind(Link& link);

struct Slots {
    /// Null while the scanner of remote racks has not told.
    std::unique_ptr<backplane::Rack> plugged;
    /// The same, but where the function blocks have declared a module it is that one.
    std::unique_ptr<backplane::Rack> declared;
};
/// None from a module that does not tell: a STANDBY, or an earlier one.
std::optional<Slots> readSlots(Link& link);

/// The slots, by rack x 10 + slot, that the module refuses to the ladder: the function blocks have
/// another type of module there.
using SlotsOfBlocks = std::set<unsigned>;
SlotsOfBlocks readSlotsOfBlocks(Link& link);

} // namespace host
