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

// Takes a block into a remote mode and checks whether it follows what its host has written. Each
// Remote pairs a block type with the input that the host writes and the mode that uses it, and
// every test runs once for each pair. A test usually goes from setApart(), which gives the block a
// value unlike the command, through command() and some executions, in which the command ages, to
// obeys(), which sets the remote target and compares. The shed times lie in the block of slot 0
// and stay as written until the next shedAfter().
struct Remote {
    const char* name;
    const BlockType& type;
    ParameterName input;
    Mode mode;

    friend void PrintTo(const Remote& remote, std::ostream* out) { *out << remote.name; }
};

class RemoteCommand : public RackBlocks, public testing::WithParamInterface<Remote> {
protected:
    // Also passed to shedAfter() as seconds, so the tests count one execution as one second.
    static constexpr int SHED_TIME = 5; // executions

    RemoteCommand() {
        startScan();
        execute({0});
        shedAfter(SHED_TIME);
        // The type is found by its address. Without a match slot would stay 0, the block that
        // holds the shed times.
        for (const std::uint8_t number : builtTypes())
            if (FunctionInfoAccess(number) == &remote.type)
                slot = LivelyBlock(number).slot;
        for (const ParameterName rate : {SP_RATE_UP, SP_RATE_DN})
            write(slot, rate, befloat{0.0f}); // at once, where there is one
    }
    // The parameter counts in 1/32000 of a second, so 5 seconds are written as 160000. With 0 a
    // command does not get old.
    static void shedAfter(int seconds) {
        for (const ParameterName name : {SHED_RCAS, SHED_ROUT})
            EXPECT_EQ(write(0, name, be32{static_cast<std::uint32_t>(seconds * 32000)}),
                      WRITE_DONE);
    }
    // Writes status and value together. The value has to agree with commanded().
    void command(std::uint8_t status = GOOD) {
        const auto result = isDiscrete() ? write(slot, remote.input, DiscreteStatus{status, 1})
                                         : write(slot, remote.input, FloatStatus{status, 90.0f});
        EXPECT_EQ(result, WRITE_DONE);
    }
    // The input alone decides between the discrete and the float form in all the helpers.
    bool isDiscrete() const { return remote.input == RCAS_IN_D; }
    /// The host takes the block over; answers whether it follows the command.
    bool obeys() {
        const float before = present();
        setMode(slot, AUTO | remote.mode);
        execute({slot}, 2);
        // On its way the block may show its old value or the commanded one, but none between: from
        // 20 to 90, a 55 would fail.
        EXPECT_TRUE(!isRemote() || present() == before || present() == commanded());
        return isRemote() && present() == commanded();
    }
    bool isRemote() const { return blockAt(slot).staticArea.mode.actual == remote.mode; }
    // Element 2 is the value alone, without a new status.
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
        // In ROUT the host sets the output, in RCAS the setpoint.
        return read<FloatStatus>(slot, remote.mode == ROUT ? OUT : SP).value;
    }
    float commanded() const { return isDiscrete() ? 1 : 90; }
    /// The block in the given mode, where it does not have what was commanded.
    void setApart(std::uint8_t mode) {
        // MAN first, so that the setpoint or output can be written and the block does not compute
        // over it.
        setMode(slot, MAN);
        execute({slot});
        const ParameterName held = isDiscrete() ? SP_D : remote.mode == ROUT ? OUT : SP;
        // 20 against 90, or 0 against 1: if they were equal, obeys() could not tell a command that
        // is followed from a value that was there anyway.
        EXPECT_EQ(isDiscrete() ? write(slot, held, std::uint8_t{0}, 2)
                               : write(slot, held, befloat{20.0f}, 2),
                  WRITE_DONE);
        setMode(slot, mode);
        execute({slot});
    }

    const Remote remote = GetParam();
    std::uint8_t slot = 0;
};

// The two PID types have a row for the setpoint and one for the output. The names become part of
// the test names, so they must be unique and free of blanks.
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
        const auto isObeyedAfter = [&](int executions) {
            setApart(meanwhile);
            command();
            execute({slot}, executions);
            return obeys();
        };
        // Three executions before the target and two in obeys() make five, just the shed time.
        EXPECT_TRUE(isObeyedAfter(SHED_TIME - 2)) << "written once, and the mode in time";
        EXPECT_FALSE(isObeyedAfter(SHED_TIME + 1));
        // The remote target is still set, so a fresh command is enough, without another setMode().
        command();
        execute({slot});
        EXPECT_EQ(present(), commanded()) << "the host is back";

        EXPECT_TRUE(isObeyedAfter(0));
        // Nothing is written from here on. Two executions in obeys() and two in setApart() make
        // four since the command, still below five. The next round makes it eight, which is too
        // late.
        setApart(meanwhile);
        EXPECT_TRUE(obeys()) << "an operator was there, between two writes of the host";
        setApart(meanwhile);
        EXPECT_FALSE(obeys()) << "only the first take-over gives it time";

        shedAfter(0);
        EXPECT_TRUE(isObeyedAfter(1000)) << "for ever";
        // Back to five for the next mode of the loop.
        shedAfter(SHED_TIME);
    }
}

TEST_P(RemoteCommand, MayComeAfterTheTarget) {
    // With this option a block that sheds loses its remote target too, which isTarget watches.
    EXPECT_EQ(write(slot, SHED_OPT, std::uint8_t{SHED_TO_AUTO}), WRITE_DONE);
    const auto remoteTarget = static_cast<std::uint8_t>(AUTO | remote.mode);
    const auto isTarget = [&] { return blockAt(slot).staticArea.mode.target == remoteTarget; };
    // Ages on both sides of the limit: 0 and 4 are obeyed, 6 and 1000 are not.
    for (const int age : {0, SHED_TIME - 1, SHED_TIME + 1, 1000}) {
        SCOPED_TRACE(age);
        setApart(AUTO);
        command();
        execute({slot}, age);
        EXPECT_EQ(obeys(), age < SHED_TIME);
        // With an old command too the block goes to the remote mode and waits there. It is still
        // there six executions after the target was set, two of them in obeys().
        execute({slot}, SHED_TIME - 1);
        EXPECT_TRUE(isRemote()) << "the host has its shed time";
        command();
        execute({slot}, SHED_TIME);
        EXPECT_TRUE(isRemote());
        EXPECT_EQ(present(), commanded());
        // Seven executions since the last write, two more than the shed time.
        execute({slot}, 2);
        EXPECT_FALSE(isTarget()) << "it is silent";

        // Now the host has to write first.
        setApart(AUTO);
        // Fifteen tries over three shed times: neither waiting nor setting the target again helps
        // a block that has shed. The target is set anew each time because it does not stay.
        for (int i = 0; i < 3 * SHED_TIME; ++i) {
            setMode(slot, remoteTarget);
            execute({slot});
            EXPECT_FALSE(isRemote() || isTarget());
        }
        command();
        EXPECT_TRUE(obeys());
    }
}

TEST_P(RemoteCommand, SendsNoBlockToItsFaultStateWhenItIsOld) {
    setApart(AUTO);
    command(INITIATE_FAULT_STATE);
    // The status gets old with the value: after six executions the request for the fault state no
    // longer counts.
    execute({slot}, SHED_TIME + 1);
    EXPECT_FALSE(obeys());
    EXPECT_EQ(blockAt(slot).staticArea.mode.actual, AUTO);
    command();
    execute({slot});
    EXPECT_EQ(present(), commanded());
}

/// Until the command comes the block may do other things, and goes on from there.
TEST_P(RemoteCommand, IsAwaitedWhereTheBlockIs) {
    // Index 0 means that the type has no such parameter. Its row then passes without a check.
    if (blockAt(slot).type.indexOf(BKCAL_IN) == 0)
        return;
    setApart(AUTO);
    command();
    execute({slot}, SHED_TIME + 1);
    write(slot, BKCAL_IN, FloatStatus{INITIALIZATION_REQUEST, 20.0f});
    EXPECT_FALSE(obeys()) << "the valve is not ready yet";
    // 35 differs from the held 20 and from the commanded 90, so the result shows which of them the
    // block has taken.
    write(slot, BKCAL_IN, FloatStatus{INITIALIZATION_REQUEST, 35.0f});
    execute({slot});
    write(slot, BKCAL_IN, FloatStatus{GOOD_CASCADE, 35.0f});
    execute({slot});
    EXPECT_TRUE(isRemote());
    // ROUT goes on from the output that the valve has asked for, RCAS from the setpoint that
    // setApart() has left. Neither jumps to the old 90.
    EXPECT_EQ(present(), remote.mode == ROUT ? 35 : 20);
}

TEST_P(RemoteCommand, IsNotObeyedAfterAPowerLossUntilItsHostIsBack) {
    for (const std::uint8_t meanwhile : {OOS, MAN}) {
        SCOPED_TRACE(int{meanwhile});
        setApart(meanwhile);
        command();
        execute({slot});
        // Only one execution of five has passed, so it is the restart and not the age that ends
        // the command.
        FBPowerUp();
        EXPECT_FALSE(obeys());
        command();
        execute({slot});
        EXPECT_EQ(present(), commanded());
    }
    setApart(MAN);
    command();
    shedAfter(0);
    FBPowerUp();
    EXPECT_TRUE(obeys()) << "it holds for ever";
}

TEST_P(RemoteCommand, LeavesABlockThatFollowsItsHostWhereItIsAfterAPowerLoss) {
    EXPECT_EQ(write(slot, SHED_OPT, std::uint8_t{SHED_TO_AUTO}), WRITE_DONE);
    command();
    // The rest makes sense only for a block that already follows its host, so a failure ends the
    // test here.
    ASSERT_TRUE(obeys());
    const auto held = present();
    writeValue(isDiscrete() ? 0 : 70); // just before the power fails, so that no execution sees it
    FBPowerUp();
    execute({slot}, SHED_TIME);
    EXPECT_TRUE(isRemote());
    // Still 90 or 1: what was written just before the restart is not taken up afterwards.
    EXPECT_EQ(present(), held);
    // A host that only writes values, and answers no handshake, is heard again.
    writeValue(isDiscrete() ? 0 : 70);
    execute({slot}, SHED_TIME);
    EXPECT_TRUE(isRemote());
    // The number is the same as before the power loss, so it is the write that counts and not a
    // change of the value.
    EXPECT_NE(present(), held);
    execute({slot}, 2);
    EXPECT_FALSE(isRemote()) << "it is silent";
}

} // namespace
