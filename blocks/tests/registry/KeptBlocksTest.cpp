/*
 * Passes KEPT_BLOCKS to the fixture's killAgainAndAgain, which does all the checking.
 */
#include <KilledModule.h>

using KeptBlocks = KilledModuleTest;

TEST_F(KeptBlocks, AreWholeOrGoneAfterAKillAtAnyMoment) {
    killAgainAndAgain(KEPT_BLOCKS, "blocks");
}
