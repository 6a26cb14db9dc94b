#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>
#include <backplane/Board.h>
#include <bsp/Settings.h>
#include <rackio/ModuleBus.h>

#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

// A module that stands alone acts on the modules only while it has the bus, and takes it over from
// a module that leaves the rack.
TEST(RedundancyTest, TheBusOfAnotherModuleIsTakenOverWhenItLeaves) {
    char path[] = "/tmp/rack-XXXXXX";
    close(mkstemp(path));
    std::string error;
    auto rack = backplane::Rack::open(path, error);
    ASSERT_EQ(rack->rebuild(backplane::Kind::Shared), "");
    auto other = backplane::Board::plug(std::move(rack), 2, error);
    other->write(backplane::FAIL_LINE, 1);

    settings::set("rack", path);
    IMBInit();
    RedundancyFirstStartUp();
    EXPECT_EQ(RedDeviceRoleIsPrimaryAndHasTheBus(), 0);
    RTOS_Sleep(10000);
    EXPECT_EQ(RedDeviceRoleIsPrimaryAndHasTheBus(), 0);
    other.reset();
    RTOS_Sleep(1000);
    EXPECT_EQ(RedDeviceRoleIsPrimaryAndHasTheBus(), 2);
    std::remove(path);
}
