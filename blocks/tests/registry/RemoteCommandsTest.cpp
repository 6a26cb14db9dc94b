// A command of a remote host holds for its shed time, whatever the block does meanwhile.

#include "LivelyBlock.h"
#include "RackBlocks.h"
#include <blocks/ModeCalc.h>
#include <blocks/Resource.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>

namespace {

using namespace names;

struct Remote {
    const char* name;
    const BlockType& type;
    ParameterName input;
    Mode mode;

    friend void PrintTo(const Remote& remote, std::ostream* out) { *out << remote.name; }
};

class RemoteCommand : public RackBlocks, public testing::WithParamInterface<Remote> {
protected:
    static constexpr int SHED_TIME = 5; // executions

    RemoteCommand() {
        startScan();
        execute({0});
        shedAfter(SHED_TIME);
        for (const std::uint8_t number : builtTypes())
            if (FunctionInfoAccess(number) == &remote.type)
                slot = LivelyBlock(number).slot;
    }
    static void shedAfter(int seconds) {
        for (const ParameterName name : {SHED_RCAS, SHED_ROUT})
            EXPECT_EQ(write(0, name, be32{static_cast<std::uint32_t>(seconds * 32000)}),
                      WRITE_DONE);
    }
    void command(std::uint8_t status = GOOD) {
        const auto result = isDiscrete() ? write(slot, remote.input, DiscreteStatus{status, 1})
                                         : write(slot, remote.input, FloatStatus{status, 90.0f});
        EXPECT_EQ(result, WRITE_DONE);
    }
    bool isDiscrete() const { return remote.input == RCAS_IN_D; }
    /// What becomes of it when the block is in the given mode for so long, and then in the remote
    /// one.
    bool isObeyed(std::uint8_t meanwhile, int executions) {
        setMode(slot, meanwhile);
        execute({slot}, executions);
        return obeys();
    }
    bool obeys() {
        setMode(slot, AUTO | remote.mode);
        execute({slot}, 2);
        return isRemote();
    }
    bool isRemote() const { return blockAt(slot).staticArea.mode.actual == remote.mode; }
    void writeValue(int value) {
        const auto number = static_cast<float>(value);
        EXPECT_EQ(isDiscrete() ? write(slot, remote.input, static_cast<std::uint8_t>(value), 2)
                               : write(slot, remote.input, befloat{number}, 2),
                  WRITE_DONE);
    }
    /// What the block makes of the command.
    float present() const {
        if (isDiscrete())
            return read<DiscreteStatus>(slot, SP_D).value;
        return read<FloatStatus>(slot, remote.mode == ROUT ? OUT : SP).value;
    }

    const Remote remote = GetParam();
    std::uint8_t slot = 0;
};

INSTANTIATE_TEST_SUITE_P(Registry, RemoteCommand,
                         testing::Values(Remote{"PidSetpoint", kPidBlock, RCAS_IN, RCAS},
                                         Remote{"PidOutput", kPidBlock, ROUT_IN, ROUT},
                                         Remote{"ApidSetpoint", kApidBlock, RCAS_IN, RCAS},
                                         Remote{"ApidOutput", kApidBlock, ROUT_IN, ROUT},
                                         Remote{"Step", kStepBlock, RCAS_IN, RCAS},
                                         Remote{"Ao", kAoBlock, RCAS_IN, RCAS},
                                         Remote{"Do", kDoBlock, RCAS_IN_D, RCAS}),
                         [](const auto& one) { return one.param.name; });

TEST_P(RemoteCommand, GetsOldInEveryMode) {
    for (const std::uint8_t meanwhile : {AUTO, MAN, OOS}) {
        SCOPED_TRACE(int{meanwhile});
        command();
        EXPECT_TRUE(isObeyed(meanwhile, SHED_TIME - 2)) << "written once, and the mode in time";
        EXPECT_FALSE(isObeyed(meanwhile, SHED_TIME));
        command();
        execute({slot});
        EXPECT_TRUE(obeys()) << "the host is back";

        shedAfter(0);
        EXPECT_TRUE(isObeyed(meanwhile, 1000)) << "for ever";
        shedAfter(SHED_TIME);
        EXPECT_FALSE(isObeyed(meanwhile, 0));
    }
    if (blockAt(slot).type.indexOf(BKCAL_IN) == 0)
        return;
    command();
    write(slot, BKCAL_IN, FloatStatus{INITIALIZATION_REQUEST, 20.0f});
    EXPECT_FALSE(isObeyed(AUTO, 1)) << "the valve is not ready yet";
    write(slot, BKCAL_IN, FloatStatus{GOOD_CASCADE, 20.0f});
    EXPECT_TRUE(obeys());
}

TEST_P(RemoteCommand, IsNotObeyedAfterAPowerLossUntilItsHostIsBack) {
    for (const std::uint8_t meanwhile : {OOS, MAN}) {
        SCOPED_TRACE(int{meanwhile});
        command();
        setMode(slot, meanwhile);
        execute({slot});
        FBPowerUp();
        EXPECT_FALSE(obeys());
        command();
        execute({slot});
        EXPECT_TRUE(obeys());
    }
    setMode(slot, MAN);
    execute({slot});
    shedAfter(0);
    FBPowerUp();
    EXPECT_TRUE(obeys()) << "it holds for ever";
}

TEST_P(RemoteCommand, LeavesABlockThatFollowsItsHostWhereItIsAfterAPowerLoss) {
    EXPECT_EQ(write(slot, SHED_OPT, std::uint8_t{SHED_TO_AUTO}), WRITE_DONE);
    command();
    ASSERT_TRUE(obeys());
    const auto held = present();
    writeValue(isDiscrete() ? 0 : 70); // just before the power fails, so that no execution sees it
    FBPowerUp();
    execute({slot}, SHED_TIME);
    EXPECT_TRUE(isRemote());
    EXPECT_EQ(present(), held);
    // A host that only writes values, and answers no handshake, is heard again.
    writeValue(isDiscrete() ? 0 : 70);
    execute({slot}, SHED_TIME);
    EXPECT_TRUE(isRemote());
    EXPECT_NE(present(), held);
    execute({slot}, 2);
    EXPECT_FALSE(isRemote()) << "it is silent";
}

} // namespace
