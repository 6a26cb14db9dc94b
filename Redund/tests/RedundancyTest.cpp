#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>
#include <backplane/Board.h>
#include <rackio/ModuleBus.h>

#include <OwnRack.h>
#include <gtest/gtest.h>

// A module that stands alone acts on the modules only while it has the bus, and takes it over from
// a module that leaves the rack.
TEST(RedundancyTest, TheBusOfAnotherModuleIsTakenOverWhenItLeaves) {
    const OwnRack rack;
    std::string error;
    ASSERT_EQ(rack->rebuild(backplane::Kind::Shared), "");
    auto other = backplane::Board::plug(backplane::Rack::open(rack.path, error), 2, error);
    other->write(backplane::FAIL_LINE, 1);

    IMBInit();
    RedundancyFirstStartUp();
    EXPECT_EQ(RedDeviceRoleIsPrimaryAndHasTheBus(), 0);
    RTOS_Sleep(10000);
    EXPECT_EQ(RedDeviceRoleIsPrimaryAndHasTheBus(), 0);
    other.reset();
    RTOS_Sleep(1000);
    EXPECT_EQ(RedDeviceRoleIsPrimaryAndHasTheBus(), 2);
}
