#include <KilledModule.h>

using KilledDevice = KilledModuleTest;

TEST_F(KilledDevice, HasOneAssignmentWhollyAfterAKillAtAnyMoment) {
    killAgainAndAgain(KILLED_DEVICE, "assignments");
}
