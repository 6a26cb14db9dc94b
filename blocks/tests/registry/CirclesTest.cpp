// Blocks that ask each other, while the modules of their contacts fall silent and answer again.

#include "RackBlocks.h"
#include "framework/InternalLinks.h"
#include <APShell/Links.h>
#include <Platform/Rtos.h>
#include <blocks/ModeCalc.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Io.h>
#include <blocks/names/Logic.h>

#include <random>

namespace {

using namespace names;
using u8 = std::uint8_t;
using Course = std::vector<std::vector<u8>>;

// The order carries meaning. Odd contacts lie in the other rack, the first two belong to motors 0
// and 1, those before DOOR are push buttons, and DOOR and LEVEL are picked as a pair by play().
enum Contact : u8 { START_FORWARD, START_REVERSE, STOP, DOOR, LEVEL, CONTACTS };
constexpr unsigned MOTORS = 2;
/// DI1 starts the motor; the others stop it.
constexpr char MOTOR_LINE[] = "DO1 = and(or(DI1; DO1); DI2 = 0; and(DI3 = 0; DI4 = 0))";

/// Half of the contacts lie in another rack.
class Plant : public RackBlocks {
public:
    // Both racks are declared before the scan starts. The link table is shared by all plants, so
    // links of the one before are wiped. The contacts' blocks are made first and thus take the
    // first CONTACTS places in the running order.
    Plant() {
        plant->plug(OTHER_RACK, 0, backplane::ModuleType::DI16);
        declare({IO_16DI, 0, 0, 0}, OTHER_RACK);
        startScan();
        std::ranges::fill(asLinkObject, LinkObject{});
        for (u8 contact = 0; contact < CONTACTS; ++contact)
            contacts[contact] = add(kDiBlock, CHANNEL, be16{channelOf(contact)});
    }
    // Lets a test create plants as plain objects, several in one run, instead of having gtest make
    // one.
    void TestBody() override {}

    /// The blocks run in the order in which they are made.
    template <typename T>
    u8 add(const BlockType& type, ParameterName name, const T& value) {
        const u8 slot = FBInstantiate(type.ddItem).value();
        EXPECT_EQ(write(slot, name, value), WRITE_DONE);
        // The output blocks need Cas, too, to follow CAS_IN_D, the input that addMotor() links.
        setMode(slot, &type == &kDoBlock ? AUTO | CAS : AUTO);
        order.push_back(slot);
        return slot;
    }
    u8 addFormula(const char* line) {
        const u8 slot = add(kFmthBlock, EXPRESSION_1, Text<100>::of(line));
        write(slot, OP_CMD_FMTH, u8{1});
        return slot;
    }
    void addMotor(u8 source) {
        // Channels are given in the order of the calls, so the first motor added is motor 0 for
        // runs().
        const auto channel = static_cast<std::uint16_t>(2300 + _motors++);
        link(source, add(kDoBlock, CHANNEL, be16{channel}), CAS_IN_D);
    }
    void link(u8 from, u8 to, ParameterName input) {
        const LinkObject link{.localIndex = FbsGetIdxFromPosAndRelIdx(from, outputOf(from)),
                              .remoteIndex =
                                  FbsGetIdxFromPosAndRelIdx(to, blockAt(to).type.indexOf(input)),
                              .service = LinkService::Local};
        EXPECT_TRUE(FBWriteLinkObject(FIRST_LINK_INDEX + _links++, SUB_WHOLE, memoryOf(link)));
    }

    void turn(u8 contact, bool on) { plant->set(channelOf(contact), on, backplane::Unit::Bit); }
    void silence(bool other, bool silent) {
        // Only the modules with contacts fall silent. The motors' outputs are in slot 3 and go on
        // answering, so runs() stays meaningful during a failure.
        other ? plant->silence(OTHER_RACK, 0, silent) : plant->silence(RACK, 2, silent);
    }
    void run(int macrocycles = 1) {
        for (; macrocycles > 0; --macrocycles) {
            RTOS_Sleep(200);
            execute({0, hc});
            // A block sees what those before it in the order have just said, but hears those after
            // it only from the macrocycle before.
            for (const u8 slot : order)
                FbkApExecuteFunctionBlock(slot);
        }
    }
    bool runs(unsigned motor) { return *plant->get(2300 + motor, backplane::Unit::Bit) != 0; }
    /// Status and value of each block.
    std::vector<u8> outputs() {
        std::vector<u8> bytes;
        for (const u8 slot : order) {
            const u8* output = blockAt(slot).type.find(outputOf(slot))->place(blockAt(slot), 0);
            bytes.insert(bytes.end(), output, output + sizeof(DiscreteStatus));
        }
        return bytes;
    }

    std::vector<u8> order;
    std::array<u8, CONTACTS> contacts;

private:
    static constexpr u8 OTHER_RACK = 3;
    // Contact 2 is channel 2202, contact 3 is 3003.
    static std::uint16_t channelOf(u8 contact) { return (contact % 2 ? 3000 : 2200) + contact; }
    static std::uint16_t outputOf(u8 slot) {
        const BlockType& type = blockAt(slot).type;
        return type.indexOf(&type == &kFmthBlock ? OUT_D1 : OUT_D);
    }

    std::uint16_t _links = 0, _motors = 0;
};

/// Two motors that exclude each other, by formulas or latches, and up to three other blocks that
/// hear them and hold them up.
void build(Plant& plant, std::mt19937& random) {
    std::vector<u8> others, motors, gates;
    for (unsigned i = random() % 4; i > 0; --i)
        others.push_back(random() % 2   ? plant.addFormula(random() % 3 ? "DO1 = and(DI1 = 0; DI2)"
                                                                        : "DO1S = GOOD")
                         : random() % 2 ? plant.add(kFfetBlock, DISC_OP, u8{1})
                                        : plant.add(kStimeBlock, TIMER_TYPE, u8{3}));
    for (unsigned i = 0; i < MOTORS; ++i) {
        // A latch is a flip-flop with a separate gate at its reset input, made first and so run
        // first. A formula is its own gate, and the same slot goes into both lists.
        const bool isLatch = random() % 2;
        gates.push_back(isLatch ? plant.add(kStimeBlock, TIMER_TYPE, u8{3})
                                : plant.addFormula(MOTOR_LINE));
        motors.push_back(isLatch ? plant.add(kFfetBlock, DISC_OP, u8{1}) : gates[i]);
        plant.link(plant.contacts[i], motors[i], isLatch ? SET_IN : IN_D1);
        if (isLatch)
            plant.link(gates[i], motors[i], RESET_IN);
    }
    // A loop of its own, because each gate hears the other motor and both must exist by now. The
    // index 1 - i holds for two motors only.
    for (unsigned i = 0; i < MOTORS; ++i) {
        plant.link(plant.contacts[STOP], gates[i], IN_D2);
        plant.link(motors[1 - i], gates[i], IN_D3);
        if (!others.empty())
            plant.link(others[random() % others.size()], gates[i], IN_D4);
    }
    // A block may draw itself or another of these as its source, which is how further circles
    // arise.
    for (const u8 other : others) {
        const bool isLatch = &blockAt(other).type == &kFfetBlock;
        const u8 sources[] = {plant.contacts[DOOR], plant.contacts[LEVEL], motors[0], motors[1],
                              others[random() % others.size()]};
        plant.link(sources[random() % 5], other, isLatch ? SET_IN : IN_D1);
        plant.link(sources[random() % 5], other, isLatch ? RESET_IN : IN_D2);
    }
    // Equal lists mean that both motors are formulas. The shuffle then spares the contacts' blocks
    // or includes them, by chance. The output blocks are added afterwards and always run last.
    if (gates == motors) // a latch needs what its gate says now
        std::shuffle(plant.order.begin() + (random() % 2 ? CONTACTS : 0), plant.order.end(),
                     random);
    for (const u8 motor : motors)
        plant.addMotor(motor);
}

// The first 20 steps let the plant settle, and those after the last failure leave it time to
// recover.
constexpr int STEPS = 150, FIRST_FAILURE = 20, LAST_FAILURE = 130;

/// The outputs after each macrocycle. Both motors never run.
Course play(unsigned seed, bool trusts) {
    // Plant, failures and buttons all come from this one generator, and no draw depends on an
    // output. Two calls with the same seed thus play the same story and differ only in trust.
    std::mt19937 random(seed);
    Plant plant;
    build(plant, random);
    std::array<bool, 2> silent{};
    Course course;
    for (int step = 0; step < STEPS; ++step) {
        for (const bool other : {false, true}) {
            // An answering rack fails with a chance of 1 in 10, a silent one returns with 1 in 3.
            // After the last failure only silent racks are switched, that is, back on.
            const bool changes = random() % (silent[other] ? 3 : 10) == 0;
            if (step < FIRST_FAILURE ? false : step > LAST_FAILURE ? silent[other] : changes)
                plant.silence(other, silent[other] = !silent[other]);
        }
        // One button at a time: a latch hears of the other one a macrocycle later.
        if (step % 8 == 0)
            plant.turn(static_cast<u8>(random() % DOOR), true);
        // Pressed at step 0 of eight and released at step 3, a button is held for three
        // macrocycles.
        for (u8 button = 0; step % 8 == 3 && button < DOOR; ++button)
            plant.turn(button, false);
        plant.turn(DOOR + random() % 2, random() % 4 == 0);
        // Repeated before every macrocycle, so that trust gained in the last one does not carry
        // over.
        if (!trusts)
            distrustCircles();
        plant.run();
        EXPECT_FALSE(plant.runs(0) && plant.runs(1)) << "step " << step << " of run " << seed;
        course.push_back(plant.outputs());
    }
    return course;
}

bool allGood(const std::vector<u8>& outputs) {
    // The outputs are pairs of status and value, so this step visits the status bytes alone.
    for (std::size_t i = 0; i < outputs.size(); i += sizeof(DiscreteStatus))
        if (!isUsable(outputs[i]))
            return false;
    return true;
}

TEST(Circles, AreGoodAgainAfterAFailureAndElseAsIfNobodyTrustedThem) {
    // Static, so that repeating the test in the same process goes on to new plants instead of the
    // same forty.
    static unsigned seed = 0;
    for (int plants = 0; plants < 40; ++plants) {
        // The first call is complete before the second begins, so both use the increased seed.
        const Course plain = play(++seed, false), course = play(seed, true);
        EXPECT_TRUE(allGood(course.back())) << "run " << seed;
        // The courses must agree up to the first difference. From there on the distrusting plant
        // has to show a bad output in every step to the end: trust may change only what would
        // otherwise stay stuck. Equal courses leave the loop nothing to do.
        auto [trusted, stuck] = std::ranges::mismatch(course, plain);
        for (; stuck != plain.end(); ++stuck)
            ASSERT_FALSE(allGood(*stuck)) << "step " << stuck - plain.begin() << " of run " << seed;
    }
}

/// While the other rack is silent, a contact that locks the motor goes on, and START is pressed.
void expectNoStartAfterAFailure(Plant& plant, u8 lock) {
    plant.run(5);
    plant.silence(true, true);
    plant.run(5);
    plant.turn(START_FORWARD, true);
    plant.turn(lock, true);
    plant.run(5);
    plant.silence(true, false);
    // Looks after each macrocycle, since even a short start while the circle recovers would be
    // wrong.
    for (int i = 0; i < 12; ++i) {
        plant.run();
        EXPECT_FALSE(plant.runs(0)) << i;
    }
    EXPECT_TRUE(allGood(plant.outputs()));
}

TEST(Circles, BeginWithWhatTheirContactsSayNow) {
    Plant plant;
    const u8 motor = plant.addFormula(MOTOR_LINE);
    const u8 guard = plant.addFormula("DO1 = or(DI1; and(DI2; DO1))"); // until the motor stands
    plant.addMotor(motor);
    plant.link(plant.contacts[START_FORWARD], motor, IN_D1);
    plant.link(guard, motor, IN_D2);
    plant.link(plant.contacts[DOOR], guard, IN_D1);
    plant.link(motor, guard, IN_D2);
    expectNoStartAfterAFailure(plant, DOOR);
    // START is still pressed. With the door off and the motor standing, the guard falls to 0 and
    // the motor runs, which shows that the lock alone had held it.
    plant.turn(DOOR, false);
    plant.run(5);
    EXPECT_TRUE(plant.runs(0));
}

/// The valve's formula runs before its lock, which hears the formula, too.
TEST(Circles, BeginWithoutWhatALockHasSaidBefore) {
    Plant plant;
    const u8 valve = plant.addFormula(MOTOR_LINE);
    const u8 lock = plant.add(kStimeBlock, TIMER_TYPE, u8{3});
    // Is 0 whatever the valve says. It serves to close the circle from the valve through the lock
    // and back.
    const u8 other = plant.addFormula("DO1 = and(DI1; DI1 = 0)");
    plant.addMotor(valve);
    plant.link(plant.contacts[START_FORWARD], valve, IN_D1);
    plant.link(plant.contacts[DOOR], valve, IN_D2); // in the other rack
    plant.link(lock, valve, IN_D3);
    plant.link(plant.contacts[LEVEL], lock, IN_D1);
    plant.link(other, lock, IN_D2);
    plant.link(valve, other, IN_D1);
    expectNoStartAfterAFailure(plant, LEVEL);
}

} // namespace
