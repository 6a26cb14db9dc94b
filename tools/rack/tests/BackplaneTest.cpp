// What only several processes on one rack can show; how the rack answers a controller is tested
// with the controller's own bus layer.

#include <backplane/Board.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace backplane;

namespace {

// Gives each test a rack file of its own, which goes away with the test. `error` holds the text of
// the last failure and is shared by open() and plug().
struct Backplane : testing::Test {
    Backplane() {
        char name[] = "/tmp/rack-XXXXXX";
        // mkstemp creates the file, which reserves the name. The descriptor isn't needed, since
        // racks are opened by path.
        close(mkstemp(name));
        path = name;
    }
    ~Backplane() override { std::remove(path.c_str()); }

    // Each call opens the file anew, so two results act as two users of one rack, even within a
    // process.
    std::unique_ptr<Rack> open() {
        auto rack = Rack::open(path, error);
        EXPECT_TRUE(rack) << error;
        return rack;
    }
    // The board takes over a Rack of its own. The result is null when the position is taken.
    std::unique_ptr<Board> plug(unsigned controller) {
        return Board::plug(open(), controller, error);
    }

    std::string path;
    std::string error;
};

/// Another process; it is killed with the object at the latest.
class Process {
public:
    // The child must not return into the test: _exit ends it without running destructors, among
    // them the fixture's, which would remove the file under the parent. What the work captures by
    // reference is the child's copy.
    explicit Process(const std::function<void()>& work) : _id(fork()) {
        if (_id == 0) {
            work();
            _exit(0);
        }
    }
    ~Process() { kill(); }
    void kill() {
        // After a failed fork the id is -1, and kill(-1) would signal every process the user may
        // reach. The 0 set below makes a second call, such as the destructor's, do nothing.
        if (_id > 0) {
            ::kill(_id, SIGKILL);
            // Waits until the child has really ended, so that the kernel has closed its files
            // before the test looks at the rack again.
            waitpid(_id, nullptr, 0);
            _id = 0;
        }
    }

private:
    pid_t _id;
};

constexpr std::uint32_t STATUS = WINDOW + 5;
// Bits of STATUS as the next test expects them: GRANTED for the module that has the bus, PARTNER
// while the other one is there.
constexpr std::uint8_t GRANTED = 0x01;
constexpr std::uint8_t PARTNER = 0x40;

// The first module lives in a process of its own, so that SIGKILL ends it with no destructor run.
// What it held must then pass to the second.
TEST_F(Backplane, AKilledModuleLosesTheBusItsPositionAndTheFailLine) {
    const auto rack = open();
    ASSERT_EQ(rack->rebuild(Kind::Shared), "");
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    Process first([&] {
        const auto board = plug(1);
        board->write(FAIL_LINE, 1);
        board->write(WINDOW + 5, 0xAA);
        for (const int byte : {0xAA, 0x7F, 0x3F, 0x00, 0x55})
            board->write(WINDOW + 7, static_cast<std::uint8_t>(byte));
        // Sends the zero of the empty string as a sign that the writes above are done, then keeps
        // the board until the kill. The parent's read waits for it.
        if (write(ready[1], "", 1) == 1)
            pause();
    });
    char byte;
    ASSERT_EQ(read(ready[0], &byte, 1), 1);

    EXPECT_FALSE(plug(1)) << "the position is taken";
    auto second = plug(2);
    ASSERT_TRUE(second) << error;
    EXPECT_TRUE(rack->failLineUp());
    EXPECT_EQ(second->read(STATUS) & (GRANTED | PARTNER), PARTNER);
    second->write(FAIL_LINE, 1);
    EXPECT_EQ(second->read(STATUS) & GRANTED, 0) << "the first to ask has it";

    first.kill();
    EXPECT_EQ(second->read(STATUS) & (GRANTED | PARTNER), GRANTED);
    EXPECT_TRUE(rack->failLineUp()) << "the partner still asks for it";
    // This board is a temporary and is gone at the end of the statement, so after the reset below
    // nobody asks for the fail line and it falls.
    EXPECT_TRUE(plug(1)) << error;

    second.reset();
    EXPECT_FALSE(rack->failLineUp());
}

/// There no second descriptor is to be had, and the first one carries the locks.
TEST_F(Backplane, AModuleHasItsPositionAlsoWhereNoProcIs) {
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    Process module([&] {
        // The new user namespace gives the right to chroot, so it has to come first. Its result
        // needs no check: if it fails, chroot usually does too, and the child answers "?".
        unshare(CLONE_NEWUSER); // in which every user may do the next
        const bool inside = chroot("/tmp") == 0;
        // Behind the chroot, "/tmp/rack-..." is called "/rack-...", so the first four letters are
        // cut off.
        auto own = Rack::open(path.substr(std::strlen("/tmp")), error);
        const auto board = own ? Board::plug(std::move(own), 1, error) : nullptr;
        if (write(ready[1], !inside ? "?" : board ? "+" : "-", 1) == 1)
            pause();
    });
    char answer;
    ASSERT_EQ(read(ready[0], &answer, 1), 1);
    if (answer == '?')
        GTEST_SKIP() << "this machine refuses another root";
    EXPECT_EQ(answer, '+');
    EXPECT_FALSE(plug(1)) << "the position is taken";
}

// Users come and go at any instruction, also inside the lock.
TEST_F(Backplane, APositionThatIsAboutToBeFreeIsWaitedFor) {
    // The main thread asks while the position is still taken, for about 100 ms, so plug has to
    // wait and not refuse at once. Only the thread touches `first` from here on.
    auto first = plug(1);
    std::thread end([&] {
        usleep(100'000);
        first.reset();
    });
    EXPECT_TRUE(plug(1)) << error;
    end.join();
}

TEST_F(Backplane, SurvivesUsersThatAreKilledAnywhere) {
    const auto rack = open();
    ASSERT_EQ(rack->plug(0, 0, ModuleType::DI16), "");
    ASSERT_EQ(rack->plug(0, 1, ModuleType::PUL16), "");
    // Runs until it is killed. It switches the channels 0 to 7 on and off in turns of eight, and
    // plugs modules into the slots 0 to 3 of rack 1 in four steps, then pulls them in the next
    // four.
    const auto disturb = [&] {
        const auto own = open();
        for (unsigned i = 0;; ++i) {
            own->set(i % 8, i / 8 % 2, Unit::Bit);
            own->plug(1, i % 4, i % 8 < 4 ? ModuleType::DO16 : ModuleType::None);
        }
    };
    unsigned pulses = 0;
    for (int round = 0; round < 40; ++round) {
        // Both are killed at the end of each round, wherever they happen to be.
        Process first(disturb), second(disturb);
        for (int i = 0; i < 200; ++i, ++pulses)
            ASSERT_EQ(rack->set(100, 1, Unit::Pulses), "");
        usleep(500);
    }
    for (const double impossible : {-5.0, 0.5})
        EXPECT_NE(rack->set(100, impossible, Unit::Pulses), "");
    // The 40 rounds of 200 pulses make 8000. An exact match shows that no pulse was lost or
    // counted twice, and that the two refused values changed nothing.
    EXPECT_EQ(rack->get(100, Unit::Pulses), pulses);
    EXPECT_EQ(rack->plugged(0, 0), ModuleType::DI16);
}

TEST_F(Backplane, ALockWhoseHolderIsGoneComesBack) {
    // Makes the rack before the child and the copies need it. The result is dropped at once.
    open();
    Process user([&] {
        for (const auto own = open();;)
            own->set(100, 1, Unit::Pulses);
    });
    const std::string copy = path + "-copy"; // with the lock held, mostly
    for (int i = 0; i < 20; ++i) {
        // The copy takes along the state of the lock, but no process holds it there. Opening it
        // must succeed all the same, in each of the 20 tries.
        std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
        const auto rack = Rack::open(copy, error);
        ASSERT_TRUE(rack) << error;
        EXPECT_EQ(rack->kind(), Kind::Standard);
    }
    std::remove(copy.c_str());
}

TEST_F(Backplane, RefusesFilesThatAreNoRack) {
    // The stream is a temporary, so the text is written and the file closed before the next line
    // opens it.
    std::ofstream(path) << "something of the user's";
    EXPECT_FALSE(Rack::open(path, error));
    EXPECT_NE(error.find(path), std::string::npos) << error;
    EXPECT_FALSE(Rack::open("/tmp", error));
    std::string contents;
    // Refusing is not enough: the file must still have its old contents.
    std::getline(std::ifstream(path), contents);
    EXPECT_EQ(contents, "something of the user's");
}

} // namespace
