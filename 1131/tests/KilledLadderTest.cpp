/*
 * Has the shared fixture kill two modules repeatedly, each while it commits downloads.
 */
#include <KilledModule.h>

using KilledLadder = KilledModuleTest;

TEST_F(KilledLadder, HoldsOneDownloadWhollyAfterAKillAtAnyMoment) {
    killAgainAndAgain(KILLED_LADDER, "downloads");
}

TEST_F(KilledLadder, LeavesEveryLinkOfTheBlockAtItsDatum) {
    killAgainAndAgain(KILLED_BINDING, "downloads");
}
