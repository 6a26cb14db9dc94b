#include "roles/Bus.h"

#include "state/State.h"
#include "state/Timers.h"
#include <rackio/ModuleBus.h>
#include <rackio/PowerSupply.h>

namespace redund {
namespace {

/// The last words of an ACTIVE are treated after its end. Giving the bus up for them would drop the
/// fail line, so the ACTIVE must be heard that long after the bus was found here.
constexpr std::uint32_t PROOF_OF_LIFE = 500;
RedTimer sinceBusWasFound;

/// Asking for the bus holds the fail line up, which a failed supply must let fall.
bool standbyMayAsk() {
    return IMBRackType() == RACK_SHARED && !IsRackProblemPSDetected();
}

} // namespace

bool acquireBus() {
    return ucAbleToAccessIMB = IMBTryAcquireBus();
}

void queueForBus() {
    IMBReleaseBus();
    sinceBusWasFound.start();
    acquireBus();
}

void releaseBus() {
    IMBReleaseBus();
    ucAbleToAccessIMB = false;
}

bool inheritBus() {
    return standbyMayAsk() && acquireBus();
}

void leaveBusToActive() {
    if (!standbyMayAsk())
        return;
    const bool foundBefore = ucAbleToAccessIMB;
    if (!acquireBus() || !foundBefore)
        sinceBusWasFound.start();
    else if (sinceBusWasFound.timeout(PROOF_OF_LIFE))
        queueForBus();
}

} // namespace redund
