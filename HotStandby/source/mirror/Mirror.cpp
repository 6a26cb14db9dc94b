#include "mirror/Mirror.h"

#include "link/Diag.h"
#include "state/State.h"
#include "state/Timers.h"

namespace redund {
namespace {

RedTimer DI_CycleTimer;

} // namespace

void startMirror() {
    DI_CycleTimer.start();
}

std::uint32_t mirroredLayouts() {
    return 0;
}

void RedServicesMachine() {
    if (IsSomeInInitialState() && DI_CycleTimer.timeout(uiIC_Cycle)) {
        DI_CycleTimer.start();
        PackRedDIMsgs(DIAG_IDENTITY);
    }
}

void endOfInitHseStack() {}
void treatConfigurationAnalysis() {}
void DbServicesTreatment(const RedSyncFrame&) {}
void ReinitAll_TransactionControls() {}
void RedResetDataSegStats() {}
void mirrorFindsPartner() {}
void mirrorLosesPartner() {}
void mirrorTakesOver() {}

} // namespace redund
