// A control loop goes on after power losses, without being set up again.

#include <KilledModule.h>

namespace {

struct ControlLoop : KilledModuleTest {
    /// What the module says of its loop next.
    static std::string report(Module& module) {
        std::string line = module.line();
        while (!line.empty() && !line.starts_with("Loop: "))
            line = module.line();
        return line;
    }
};

TEST_F(ControlLoop, SettlesAgainAfterPowerLosses) {
    {
        Module module(CONTROL_LOOP, directory, "simulated");
        ASSERT_EQ(report(module), "Loop: set up");
        ASSERT_EQ(report(module), "Loop: settled");
    }
    std::minstd_rand random(1);
    for (int life = 0; life < 10; ++life) {
        Module module(CONTROL_LOOP, directory, "simulated");
        usleep(random() % 100'000);
    }
    // The process has begun at 0 % each time.
    Module module(CONTROL_LOOP, directory, "simulated");
    EXPECT_EQ(report(module), "Loop: settled");
}

} // namespace
