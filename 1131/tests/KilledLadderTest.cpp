#include <KilledModule.h>

using KilledLadder = KilledModuleTest;

TEST_F(KilledLadder, HoldsOneDownloadWhollyAfterAKillAtAnyMoment) {
    killAgainAndAgain(KILLED_LADDER, "downloads");
}
