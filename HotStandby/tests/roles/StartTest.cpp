// The start-up and the initial check.

#include "PairTest.h"

#include <rackio/ModuleBus.h>

namespace redund {
namespace {

using StartTest = PairTest;

TEST_F(StartTest, WithoutASyncLineTheModuleIsAloneAtOnce) {
    partner.hasLine = false;
    powerOn();
    EXPECT_TRUE(started);
    EXPECT_EQ(RedDeviceRoleIsPrimaryAndHasTheBus(), 2);
    RTOS_Sleep(20000);
    EXPECT_EQ(localState(), STAND_ALONE);
    EXPECT_TRUE(partner.heard.empty());
}

TEST_F(StartTest, BothRolesAreReached) {
    synchroniseAs(STANDBY_RED);
    EXPECT_EQ(localState(), SYNC_STANDBY);
    EXPECT_EQ(RedGetMedia(), SYNC_PATH_ETH1);
}

} // namespace
} // namespace redund
