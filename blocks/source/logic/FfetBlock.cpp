// The flip-flop and edge trigger. SET_IN and RESET_IN go before the clock in every function.

#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Logic.h>

namespace blocks {

namespace {

using namespace names;

/// DISC_OP
enum Function : std::uint8_t {
    SET_DOMINANT,
    RESET_DOMINANT,
    D_FLIP_FLOP,
    RISING_EDGE,
    FALLING_EDGE,
    EITHER_EDGE
};

struct FfetStatic : BlockStatic {
    std::uint8_t discOp = SET_DOMINANT;
    bits16 statusOpts = 0;
};

struct FfetDynamic : BlockDynamic {
    DiscreteStatus clock = NO_DISCRETE_VALUE;
    DiscreteStatus data = NO_DISCRETE_VALUE;
    DiscreteStatus set = NO_DISCRETE_VALUE;
    DiscreteStatus reset = NO_DISCRETE_VALUE;
    DiscreteStatus out = NO_DISCRETE_VALUE;
    std::uint8_t previousClock = 0; ///< when an edge was last looked for
};

std::uint8_t nextValue(std::uint8_t function, FfetDynamic& d) {
    if (d.reset.value != 0)
        return d.set.value != 0 && function != RESET_DOMINANT;
    if (d.set.value != 0)
        return 1;
    if (function < D_FLIP_FLOP)
        return d.out.value;
    const bool rises = d.clock.value != 0 && d.previousClock == 0;
    const bool falls = d.clock.value == 0 && d.previousClock != 0;
    d.previousClock = d.clock.value;
    if (function == D_FLIP_FLOP)
        return rises ? d.data.value : d.out.value;
    return (rises && function != FALLING_EDGE) || (falls && function != RISING_EDGE);
}

struct Ffet {
    using Static = FfetStatic;
    using Dynamic = FfetDynamic;
    using Run = blocks::Run<Ffet>;

    static constexpr Parameter parameters[] = {
        parameter<&Static::discOp>(
            DISC_OP, rules::whileManOrOos<rules::range<SET_DOMINANT, EITHER_EDGE>>, VIEW_4)
            .means<Function>(),
        parameter<&Static::statusOpts>(
            STATUS_OPTS, rules::whileTargetOos<rules::masked<USE_UNCERTAIN_AS_GOOD>>, VIEW_4),
        parameter<&Dynamic::clock>(IN_D1, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&Dynamic::data>(IN_D2, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&Dynamic::set>(SET_IN, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&Dynamic::reset>(RESET_IN, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&Dynamic::out>(OUT_D, rules::discreteValue<MAN>, VIEW_1 | VIEW_3)
            .as(Role::Output),
        kUpdateEvent,
        kBlockAlarm,
    };

    static bool hasItsInputs(const Run& run) {
        const FfetStatic& s = run.s;
        const FfetDynamic& d = run.d;
        const auto usable = [&s](const DiscreteStatus& input) {
            return isUsable(input.status, s.statusOpts);
        };
        return usable(d.set) && usable(d.reset) && (s.discOp < D_FLIP_FLOP || usable(d.clock)) &&
               (s.discOp != D_FLIP_FLOP || usable(d.data));
    }

    static void run(Run& run) {
        if (run.s.mode.actual != AUTO)
            run.d.out.status = manualStatus();
        else if (const auto status = hasItsInputs(run) ? GOOD : statusInCircle(run))
            run.d.out = {*status, nextValue(run.s.discOp, run.d)};
        else
            run.d.out.status = 0; // bad, for no particular reason
    }
    static void outOfService(Run& run) { run.d.out.status = BAD_OUT_OF_SERVICE; }
};

} // namespace

constinit const BlockType kFfetBlock = blockType<Ffet>({
    .mnemonic = "FFET",
    .purpose = "flip-flop and edge trigger",
    .ddItem = 0x0002023A,
    .profile = 0x8023,
    .modes = OOS | MAN | AUTO,
    .keepsBlockAlarmState = true,
});

} // namespace blocks
