// After a take-over: the blocks' outputs wait for values that this module has computed.

#include "Handlers.h"
#include <rackio/ScanOwner.h>

namespace {

int heldExecutions = 0; ///< of the HC block, until the blocks' outputs are written again

} // namespace

void IOSHoldOutputsOfBlocks() {
    // The first execution begins the macrocycle, the second one writes what it has computed.
    heldExecutions = 2;
    IOSHcBlockIsDue();
}

bool countHeldExecution() {
    return heldExecutions > 0 && --heldExecutions == 0;
}

bool blocksOutputsAreHeld() {
    return heldExecutions > 0;
}
