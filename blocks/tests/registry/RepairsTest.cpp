// A plant under repair: its blocks go out of service, are deleted and made anew, and the module
// restarts, all at random. A block goes on as if nothing had happened while those are there that it
// needs, and no valve moves.
//
// REPAIRS and SEED in the environment say how many repairs, and which (docs/endurance.md).

#include "RackBlocks.h"
#include "Setting.h"
#include <APShell/Links.h>
#include <Environment.h>
#include <blocks/Shell.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Control.h>
#include <blocks/names/Io.h>
#include <blocks/names/Logic.h>
#include <blocks/names/Transfer.h>

#include <random>
#include <set>

namespace {

using namespace names;

/// In the order of their execution.
enum Member : std::uint8_t {
    // The enumerators index PLANT, slots and before, so a new member needs its row at the same
    // place in PLANT. CONTROLLER runs before VALVE and sees its answer one macrocycle later.
    LEVEL,
    LEVEL_2,
    LEVEL_3,
    PRESSURE,
    PRESSURE_SETPOINT,
    SWITCH_1,
    SWITCH_2,
    SWITCH_3,
    BUTTONS, ///< all at rest but the one that has started the program
    MEAN,
    ALARM,
    TRIP,
    PROGRAM,
    CONTROLLER,
    VALVE,
    // The count, and for run() the member that is nobody: with it no block is excused from the
    // comparison.
    MEMBERS
};

// How a member is made and what is expected of it. A member with an empty steady list is not
// compared. The needs name only those whose absence may disturb it: MEAN needs LEVEL, but has to
// stand the loss of LEVEL_2 or LEVEL_3.
struct Plan {
    const BlockType& type;
    std::uint8_t target;
    std::vector<Setting> settings;
    /// What stays while the block and those that it needs are there.
    std::vector<ParameterName> steady{};
    std::set<Member> needs{};
};

// The value goes to OUT_1 as well, so that a block made anew has its number before it first
// computes.
Plan transmitter(float value) {
    return {kAdtBlock, AUTO, {{MO_CT_OPTS, 1}, {CT_VAL_1, value}, {OUT_1, value}}};
}
/// The first is on, the second off.
Plan signals() {
    return {kDdtBlock, AUTO, {{MO_CT_OPTS, 3}, {CT_VAL_D1, 1}, {OUT_D1, 1}}};
}

// The numbers are chosen so that the plant is at rest: the mean of three levels of 40 meets the
// setpoint of 40, so the controller has no deviation and stays at 55. The pressure of 99 is above
// the limit of 90, so the alarm is active throughout.
const Plan PLANT[MEMBERS] = {
    transmitter(40),
    transmitter(40),
    transmitter(40),
    transmitter(99),
    transmitter(50),
    signals(),
    signals(),
    signals(),
    signals(),
    {kSarthBlock,
     AUTO,
     {{ARITH_TYPE, 6}, {GAIN, 1}, {GAIN_IN_1, 1}, {GAIN_IN_2, 1}, {OUT, 40}},
     {OUT, MODE_BLK},
     {LEVEL}},
    {kSaalmBlock, AUTO, {{OUT_ALM_SUM, 8}, {HI_HI_LIM, 90}}, {OUT_ALM, HI_HI_ALM}, {PRESSURE}},
    {kStimeBlock, AUTO, {{COMB_TYPE, 2}, {TIMER_TYPE, 2}, {TIMER_SP, 1}}, {OUT_D, N_START}},
    {kSspgBlock,
     AUTO,
     {{START_VAL, 40, 1}, {START_VAL, 40, 2}, {DURATION, 1e9}, {BKCAL_IN, 40}},
     {OUT, SPG_STATE, MODE_BLK}},
    {kPidBlock, AUTO, {{GAIN, 2}, {RESET, 10}, {SP, 40}, {OUT, 55}}, {OUT}, {VALVE}},
    {kAoBlock, AUTO | CAS, {{CHANNEL, 2100}, {SP, 55}}, {OUT, MODE_BLK}, {CONTROLLER}},
};

// The second signal of BUTTONS is off and holds three inputs at rest. The last two rows close the
// loop between controller and valve.
const struct {
    Member from;
    ParameterName output;
    Member to;
    ParameterName input;
} LINKS[] = {
    {LEVEL, OUT_1, MEAN, IN},
    {LEVEL_2, OUT_1, MEAN, IN_1},
    {LEVEL_3, OUT_1, MEAN, IN_2},
    {PRESSURE, OUT_1, ALARM, IN},
    {PRESSURE_SETPOINT, OUT_1, ALARM, PSP},
    {SWITCH_1, OUT_D1, TRIP, IN_D1},
    {SWITCH_2, OUT_D1, TRIP, IN_D2},
    {SWITCH_3, OUT_D1, TRIP, IN_D3},
    {BUTTONS, OUT_D2, TRIP, RESET_IN},
    {BUTTONS, OUT_D1, PROGRAM, START},
    {BUTTONS, OUT_D2, PROGRAM, PAUSE},
    {BUTTONS, OUT_D2, PROGRAM, RESET_IN},
    {MEAN, OUT, CONTROLLER, IN},
    {CONTROLLER, OUT, VALVE, CAS_IN},
    {VALVE, BKCAL_OUT, CONTROLLER, BKCAL_IN},
};

// Builds the plant once, lets it settle and keeps the bytes of its steady parameters in before.
// From then on run() executes the blocks and compares them with that record, leaving out the
// member under repair and those that need it.
class Repairs : public RackBlocks {
protected:
    static constexpr int TO_SETTLE = 12; ///< macrocycles

    Repairs() {
        // However long it takes: an alarm that is raised again has the stamp that it had.
        shellSide.ReadAppTime = [] { return std::uint64_t{0}; };
        startScan();
        for (std::uint8_t member = 0; member < MEMBERS; ++member)
            make(static_cast<Member>(member));
        // Links name their ends by index, which depends on the slot. So the blocks are made first,
        // and one made anew must get its old slot.
        std::uint16_t object = FIRST_LINK_INDEX;
        for (const auto& [from, output, to, input] : LINKS) {
            const LinkObject link{.localIndex = indexOf(from, output),
                                  .remoteIndex = indexOf(to, input),
                                  .service = LinkService::Local};
            EXPECT_TRUE(FBWriteLinkObject(object++, SUB_WHOLE, memoryOf(link)));
        }
        for (std::uint8_t member = 0; member < MEMBERS; ++member)
            setMode(slots[member], PLANT[member].target);
        execute({hc});
        // Sixty macrocycles, each with a start command, so that the program starts as soon as it
        // can.
        for (int i = 0; i < 5 * TO_SETTLE; ++i) {
            runBlocks();
            startProgram();
        }
        for (std::uint8_t member = 0; member < MEMBERS; ++member)
            before[member] = steadyValues(static_cast<Member>(member));
        constexpr std::uint8_t RUNNING = 2;
        // The plant has to be at work before the repairs begin: a dead one would be steady too.
        EXPECT_EQ(read<FloatStatus>(slots[MEAN], OUT).value, 40);
        EXPECT_EQ(read<DiscreteStatus>(slots[ALARM], OUT_ALM).value, 1);
        EXPECT_EQ(read<DiscreteStatus>(slots[TRIP], OUT_D).value, 1);
        EXPECT_EQ(read<std::uint8_t>(slots[PROGRAM], SPG_STATE), RUNNING);
        EXPECT_EQ(read<ModeBlock>(slots[CONTROLLER], MODE_BLK).actual, AUTO);
        EXPECT_EQ(read<ModeBlock>(slots[VALVE], MODE_BLK).actual, CAS);
    }

    /// Out of service, with the outputs that it had.
    void make(Member member) {
        const Plan& plan = PLANT[member];
        slots[member] = FBInstantiate(plan.type.ddItem).value();
        const Block block = blockAt(slots[member]);
        // Out of service before the settings, so that the block does not compute while it is half
        // configured.
        setMode(block.slot, OOS);
        // 20 belongs to 100 percent and 4 to 0. The output of 55 percent becomes 4 + 0.55 * 16 =
        // 12.8, which run() expects.
        if (member == VALVE)
            write(block.slot, XD_SCALE, Scale{20.0f, 4.0f, 1211, 2});
        // Element 4 of an alarm summary holds the disabled alarms, so zero lets them all through.
        // Types without a summary have 0 as its index.
        if (plan.type.alarmSum != 0)
            writeParameter(block.slot, plan.type.alarmSum, 4, bits16{0});
        for (const Setting& setting : plan.settings)
            put(block, setting);
        // The numbers from the settings stay, but their status tells the linked blocks that they
        // are not in use.
        markOutputs(block, BAD_OUT_OF_SERVICE);
    }

    std::uint16_t indexOf(Member member, ParameterName name) const {
        return FbsGetIdxFromPosAndRelIdx(slots[member], PLANT[member].type.indexOf(name));
    }
    // Joins the raw bytes of whole parameters, so a changed status, mode or time stamp counts as
    // much as a changed value. Each name in the steady list must exist in the type.
    std::vector<std::uint8_t> steadyValues(Member member) const {
        const Block block = blockAt(slots[member]);
        std::vector<std::uint8_t> bytes;
        for (const ParameterName name : PLANT[member].steady) {
            const std::uint16_t index = block.type.indexOf(name);
            const Parameter& parameter = *block.type.find(index);
            const std::uint8_t* at = parameter.place(block, index);
            bytes.insert(bytes.end(), at, at + parameter.type->size);
        }
        return bytes;
    }
    /// One that runs does not listen.
    void startProgram() {
        constexpr std::uint8_t START_PROGRAM = 2;
        write(slots[PROGRAM], OP_CMD_SPG, START_PROGRAM);
    }
    // One macrocycle, in the order of the enum.
    void runBlocks() {
        for (const std::uint8_t slot : slots)
            FbkApExecuteFunctionBlock(slot);
    }
    /// `repaired` is not there, or has just come back.
    void run(int macrocycles, Member repaired) {
        while (macrocycles-- > 0) {
            runBlocks();
            // Holds whoever is under repair, even the valve itself or its controller.
            ASSERT_NEAR(read<FloatStatus>(slots[VALVE], OUT).value, 12.8f, 0.01f);
            for (std::uint8_t i = 0; i < MEMBERS; ++i) {
                const auto member = static_cast<Member>(i);
                if (member != repaired && !PLANT[member].needs.contains(repaired)) {
                    // An assertion that fails here leaves only run(), so the test has to ask for
                    // it itself.
                    ASSERT_EQ(steadyValues(member), before[member])
                        << PLANT[member].type.mnemonic << " without " << int{repaired};
                }
            }
        }
    }

    std::array<std::uint8_t, MEMBERS> slots{};
    std::array<std::vector<std::uint8_t>, MEMBERS> before;
};

TEST_F(Repairs, TakeNothingElseWithThem) {
    std::mt19937 random(static_cast<unsigned>(fromEnvironment("SEED", 1)));
    // The same SEED repeats the same repairs. Each draw below shifts those after it, so an added
    // one changes what a known seed does.
    for (unsigned long repairs = fromEnvironment("REPAIRS", 1000); repairs > 0; --repairs) {
        const auto member = static_cast<Member>(random() % MEMBERS);
        const std::uint8_t slot = slots[member];
        setMode(slot, OOS);
        run(1 + random() % 5, member);
        // The valve only goes out of service, as run() reads its output in every macrocycle.
        if (random() % 2 && member != VALVE) {
            ASSERT_EQ(FBDelete(slot), Deletion::Done);
            ucUpdateFbInfo = 1;
            // One macrocycle with the slot empty, without a comparison.
            runBlocks();
            make(member);
            // The links and the local slot still refer to the old place.
            ASSERT_EQ(slots[member], slot);
            ucUpdateFbInfo = 1;
        }
        run(random() % 5, member);
        // A quarter of the rounds restart here, while the member is still out of service, and a
        // quarter below, when it is back.
        if (random() % 4 == 0)
            random() % 2 ? void(FBPowerUp()) : FBResume();
        setMode(slot, PLANT[member].target);
        // Twelve macrocycles to find its way back, in which the member and those that need it are
        // not compared.
        run(TO_SETTLE, member);
        // A program block that was made anew or restarted may need its start command. One that
        // runs ignores it.
        startProgram();
        run(1, member);
        if (random() % 4 == 0)
            random() % 2 ? void(FBPowerUp()) : FBResume();
        // Now nobody is excused: the whole plant has to be as it was before the first repair.
        run(2, MEMBERS);
        if (HasFatalFailure())
            return;
    }
}

} // namespace
