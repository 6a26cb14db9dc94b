// The input selector: the first, lowest, highest, middle or average of up to four inputs that are
// usable and not disabled. An operator may name any input instead.

#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

// Begins at 1, so that 0 means that nothing has been chosen and mayRun() can refuse it. The rule
// for SELECT_TYPE rests on the first and last names.
enum SelectType : std::uint8_t { FIRST_GOOD = 1, MINIMUM, MAXIMUM, MIDDLE, AVERAGE };

// Also the highest number OP_SELECT takes. The rows for IN and DISABLE name their four parameters
// one by one and have to change with it.
constexpr std::uint8_t INPUTS = 4;

struct IselStatic : BlockStatic {
    Scale outRange = PERCENT_SCALE;
    bits16 statusOpts = 0;
    std::uint8_t selectType = 0;
    // Stays 0 until someone writes it, which works like 1, since chosen() never goes on without a
    // candidate.
    std::uint8_t minGood = 0;
};

struct IselDynamic : BlockDynamic {
    FloatStatus out = NO_VALUE;
    std::array<FloatStatus, INPUTS> in = allOf<INPUTS>(NO_VALUE);
    std::array<DiscreteStatus, INPUTS> disable = allOf<INPUTS>(NO_DISCRETE_VALUE);
    DiscreteStatus selected = NO_DISCRETE_VALUE;
    DiscreteStatus opSelect = NO_DISCRETE_VALUE;
};

// One rule for both kinds of discrete input: up to 1 for the DISABLE switches, up to 4 for
// OP_SELECT.
template <std::uint8_t Highest>
constexpr WriteRule command = rules::noSuchElement<WRITE_DONE, rules::discreteInput<Highest>>;

struct Isel {
    using Static = IselStatic;
    using Dynamic = IselDynamic;
    using Run = blocks::Run<Isel>;
    static constexpr bool quietOutOfService = true;

    static constexpr Rows parameters{
        outputRow<&IselDynamic::out>(OUT, rules::floatValue<MAN>),
        parameter<&IselStatic::outRange>(OUT_RANGE, rules::scale<AUTO>, VIEW_2),
        kGrantDeny,
        parameter<&IselStatic::statusOpts>(
            STATUS_OPTS, rules::options<USE_UNCERTAIN_AS_GOOD | UNCERTAIN_IF_MAN>, VIEW_4),
        elements<&IselDynamic::in>({IN_1, IN_2, IN_3, IN_4}, rules::input, VIEW_1 | VIEW_3,
                                   Role::Input),
        elements<&IselDynamic::disable>({DISABLE_1, DISABLE_2, DISABLE_3, DISABLE_4}, command<1>,
                                        VIEW_1 | VIEW_3, Role::Input),
        parameter<&IselStatic::selectType>(SELECT_TYPE, rules::range<FIRST_GOOD, AVERAGE>, VIEW_4)
            .means<SelectType>(),
        parameter<&IselStatic::minGood>(MIN_GOOD, rules::range<1, INPUTS>, VIEW_4),
        outputRow<&IselDynamic::selected>(SELECTED),
        inputRow<&IselDynamic::opSelect>(OP_SELECT, command<INPUTS>),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void makerDefaults(Run& run) { run.s.selectType = FIRST_GOOD; }
    static bool mayRun(Run& run) { return run.s.selectType != 0; }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
    static void run(Run& run);
};

// One input with its number from 1, or a result made of several.
struct Choice {
    float value;
    std::uint8_t status;
    std::uint8_t number; ///< for SELECTED
};
using Candidates = std::span<Choice>;

/// Of equal values the one with the better status, and then the first.
Choice extreme(Candidates candidates, float sign) {
    return std::ranges::max(candidates, {}, [sign](const Choice& candidate) {
        return std::pair(sign * candidate.value, candidate.status);
    });
}

float mean(Candidates candidates) {
    float sum = 0;
    for (const Choice& candidate : candidates)
        sum += candidate.value;
    return sum / static_cast<float>(candidates.size());
}

/// The mean without the highest and the lowest, where that leaves any.
Choice middle(Candidates candidates) {
    if (candidates.size() >= 3) {
        // Found by number, so that only one of several equal values goes: 1, 1, 5 and 9 lose one 1
        // and the 9, and give 3. Where all are equal, both searches find the same candidate and
        // only that one goes.
        const std::uint8_t highest = std::ranges::max(candidates, {}, &Choice::value).number;
        const std::uint8_t lowest = std::ranges::min(candidates, {}, &Choice::value).number;
        const auto outer = std::ranges::remove_if(candidates, [=](const Choice& candidate) {
            return candidate.number == highest || candidate.number == lowest;
        });
        // remove_if() has moved the kept ones to the front and returns the tail, which is cut off
        // here. This reorders only the array in chosen(), not the inputs.
        candidates = candidates.first(candidates.size() - outer.size());
    }
    return candidates.size() == 1 ? candidates[0] : Choice{mean(candidates), GOOD, 0};
}

Choice byType(std::uint8_t type, Candidates candidates) {
    switch (type) {
    case MINIMUM:
        return extreme(candidates, -1);
    case MAXIMUM:
        return extreme(candidates, +1);
    case MIDDLE:
        return middle(candidates);
    case AVERAGE:
        // SELECTED shows here how many inputs went into the mean, not which one was taken.
        return {mean(candidates), GOOD, static_cast<std::uint8_t>(candidates.size())};
    default:
        // FIRST_GOOD: the candidates stand in the order of their numbers.
        return candidates[0];
    }
}

Choice chosen(const IselStatic& s, const IselDynamic& d) {
    const auto input = [&d](std::uint8_t number) {
        const FloatStatus& in = d.in[number - 1];
        // A value of NaN gets its status from trueStatus() instead of the one that came with it.
        return Choice{in.value, std::isnan(in.value) ? trueStatus(in) : in.status, number};
    };
    std::array<Choice, INPUTS> candidates;
    std::size_t count = 0;
    for (std::uint8_t number = 1; number <= INPUTS; ++number)
        if (isUsable(input(number).status, s.statusOpts) && !holds(d.disable[number - 1]))
            candidates[count++] = input(number);
    // OUT keeps its last value and turns BAD. This comes before the operator's choice, so
    // OP_SELECT does not help when too few inputs are usable.
    if (count == 0 || count < s.minGood)
        return {d.out.value, BAD, 0};
    // Taken from all the inputs, not from the candidates: the operator may name one that is
    // disabled or unusable, and OUT then gets its status.
    if (holds(d.opSelect) && d.opSelect.value <= INPUTS)
        return input(d.opSelect.value);
    return byType(s.selectType, {candidates.data(), count});
}

void Isel::run(Run& run) {
    IselDynamic& d = run.d;
    if (run.s.mode.actual != AUTO) {
        // Only the statuses change here; the values of OUT and SELECTED stay as they are.
        d.out.status = manualStatus(run.s.statusOpts);
        d.selected.status = manualStatus();
        return;
    }
    const Choice choice = chosen(run.s, d);
    d.out = {uncertainAsGood(choice.status, run.s.statusOpts), choice.value};
    // GOOD even when OUT is BAD; the number is then 0.
    d.selected = {GOOD, choice.number};
}

} // namespace

constinit const BlockType kSiselBlock = blockType<Isel>({
    .mnemonic = "SISEL",
    .purpose = "input selector: first, lowest, highest, middle or average of four",
    .ddItem = 0x80028070,
    .profile = 0x0126,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO,
});

} // namespace blocks
