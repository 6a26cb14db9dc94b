// The signal characterizer, and its enhanced registration ECHAR: two inputs through one curve of up
// to 21 points, the second also backwards.
//
// A host writes the curve point by point, so no write is refused; the curve is judged when it is
// used. One with more X than Y is used as far as it is complete; inputs behind that have no value.
// Beyond its ends a curve holds their values. CAS_CONTROL lets a chain of blocks share a longer
// curve: each passes on what is not its part, and the limit bits tell the next one so.

#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Calculation.h>

#include <cmath>
#include <functional>

namespace blocks {

namespace {

using namespace names;

constexpr std::size_t POINTS = 21;

enum Swap : std::uint8_t { NO_SWAP = 1, SWAP = 2 };
/// CAS_CONTROL: the block's place in a chain.
enum Place : std::uint8_t { ALONE = 0, FIRST, BETWEEN, LAST };

struct CharStatic : BlockStatic {
    Scale xRange = PERCENT_SCALE;
    Scale yRange = PERCENT_SCALE;
    std::uint8_t swap2 = 0;
    Points<POINTS> curveX{}; ///< infinite behind the last point
    Points<POINTS> curveY{};
    std::uint8_t casControl = ALONE;
};

struct CharDynamic : BlockDynamic {
    FloatStatus out1 = NO_VALUE;
    FloatStatus out2 = NO_VALUE;
    FloatStatus in1 = NO_VALUE;
    FloatStatus in2 = NO_VALUE;
};

// --- the curve -----------------------------------------------------------------------------------

using Axis = std::span<const befloat>;

/// The numbers that a list begins with; none unless only infinities follow them.
Axis leadingPoints(Axis list) {
    const auto end = std::ranges::find_if_not(list, isNumber);
    const bool unused = std::all_of(end, list.end(), [](float point) { return std::isinf(point); });
    return unused ? Axis(list.begin(), end) : Axis();
}

bool rises(Axis axis) {
    return std::ranges::adjacent_find(axis, std::greater_equal<float>()) == axis.end();
}

/// The first two points only give the direction; equal ones count as falling.
bool isMonotonic(Axis axis) {
    if (axis.size() < 2 || axis[0] < axis[1])
        return rises(axis);
    return std::adjacent_find(axis.begin() + 1, axis.end(), std::less_equal<float>()) == axis.end();
}

bool hasUsableCurve(const CharStatic& s) {
    const Axis x = leadingPoints(s.curveX), y = leadingPoints(s.curveY);
    return !x.empty() && !y.empty() && rises(x) && (s.swap2 != SWAP || isMonotonic(y));
}

struct CurveValue {
    float value;
    std::uint8_t limits;
};

/// A usable curve, in the direction in which it is read. Its first `complete` points have X and Y.
class Curve {
public:
    Curve(Axis from, Axis to, std::size_t complete, bool swapped)
        : before(!swapped && complete > 1 && to[1] < to[0] ? HIGH_LIMITED : LOW_LIMITED),
          beyond(before ^ LIMITS), _from(from), _to(to), _complete(from.first(complete)),
          _descends(_complete.back() < _complete.front()) {}

    /// The output's limit bits for an input before the first point, and beyond the last.
    const std::uint8_t before, beyond;

    CurveValue doLinearInterpolation(float input) const {
        const auto precedes = [this](float a, float b) { return _descends ? a > b : a < b; };
        if (precedes(input, _from.front()))
            return {_to.front(), before};
        const bool isBehind = precedes(_complete.back(), input);
        if (isBehind && _complete.size() < _from.size()) {
            const bool isBeyond = isNumber(_from.back()) && precedes(_from.back(), input);
            return {NAN, isBeyond ? beyond : std::uint8_t{0}};
        }
        if (_complete.size() == 1)
            return {_to.front(), CONSTANT};
        if (isBehind)
            return {_to.back(), beyond};
        const auto end = static_cast<std::size_t>(
            std::upper_bound(_complete.begin() + 1, _complete.end() - 1, input, precedes) -
            _complete.begin());
        if (_from[end] == _from[end - 1])
            return {_to[end - 1], CONSTANT};
        return {onSegment(end, input), 0};
    }

    /// On the line through the first two points.
    float doLinearExtrapolation(float input) const {
        return _from.size() == 1 || _from[0] == _from[1] ? _to[0].get() : onSegment(1, input);
    }

private:
    float onSegment(std::size_t end, float input) const {
        const float slope = (_to[end] - _to[end - 1]) / (_from[end] - _from[end - 1]);
        return (input - _from[end]) * slope + _to[end];
    }

    Axis _from, _to, _complete;
    bool _descends;
};

// --- the block -----------------------------------------------------------------------------------

struct Char {
    using Static = CharStatic;
    using Dynamic = CharDynamic;
    using Run = blocks::Run<Char>;
    static constexpr bool quietOutOfService = true;

    static constexpr Rows parameters{
        outputRow<&CharDynamic::out1>(OUT_1, rules::floatValue<MAN>),
        outputRow<&CharDynamic::out2>(OUT_2, rules::floatValue<MAN>),
        parameter<&CharStatic::xRange>(X_RANGE, rules::scale<AUTO>, VIEW_2),
        parameter<&CharStatic::yRange>(Y_RANGE, rules::scale<AUTO>, VIEW_2),
        kGrantDeny,
        inputRow<&CharDynamic::in1>(IN_1),
        inputRow<&CharDynamic::in2>(IN_2),
        parameter<&CharStatic::swap2>(SWAP_2, rules::range<NO_SWAP, SWAP>, VIEW_4).means<Swap>(),
        parameter<&CharStatic::curveX>(CURVE_X, rules::any),
        parameter<&CharStatic::curveY>(CURVE_Y, rules::any),
        kUpdateEvent,
        kBlockAlarm,
        // of ECHAR only
        parameter<&CharStatic::casControl>(CAS_CONTROL,
                                           rules::whileTargetOos<rules::range<ALONE, LAST>>, VIEW_4)
            .means<Place>(),
    };

    static void makerDefaults(Run& run) {
        run.s.swap2 = NO_SWAP;
        run.s.curveX.fill(INFINITE);
        run.s.curveY.fill(INFINITE);
    }
    static bool mayRun(Run& run) {
        return run.s.swap2 != 0 && (run.s.mode.actual != AUTO || hasUsableCurve(run.s));
    }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
    static void run(Run& run);
};

/// In a chain, CONSTANT marks a value that is done, and the limit of the far end one that is not.
CurveValue atPlace(std::uint8_t place, const Curve& curve, const CurveValue& in) {
    const CurveValue found = curve.doLinearInterpolation(in.value);
    const bool isBefore = found.limits == curve.before, isBeyond = found.limits == curve.beyond;
    if (place == ALONE)
        return found;
    if (place == FIRST)
        return isBeyond ? CurveValue{in.value, curve.beyond}
                        : CurveValue{found.value, isBefore ? curve.before : std::uint8_t{CONSTANT}};

    const std::uint8_t done = place == LAST ? 0 : CONSTANT;
    if (in.limits == CONSTANT)
        return {in.value, done};
    if (in.limits == curve.before)
        return in;
    if (isBefore) // between the last point of the block before and this one's first
        return {curve.doLinearExtrapolation(in.value), done};
    if (place == LAST)
        return found;
    return isBeyond ? in : CurveValue{found.value, CONSTANT};
}

void characterize(std::uint8_t place, const Curve& curve, const FloatStatus& in, FloatStatus& out) {
    const auto [value, limits] =
        atPlace(place, curve, {in.value, static_cast<std::uint8_t>(in.status & LIMITS)});
    if (std::isnan(in.value) || !isNumber(value)) {
        out.status = BAD;
        return;
    }
    out = {in.status, value};
    setLimits(out.status, limits);
}

void Char::run(Run& run) {
    const CharStatic& s = run.s;
    CharDynamic& d = run.d;
    if (s.mode.actual != AUTO) {
        d.out1.status = d.out2.status = manualStatus();
        return;
    }
    const Axis x = leadingPoints(s.curveX), y(s.curveY.begin(), x.size());
    const std::size_t complete = std::min(x.size(), leadingPoints(s.curveY).size());
    const Curve forward(x, y, complete, false);
    characterize(s.casControl, forward, d.in1, d.out1);
    characterize(s.casControl, s.swap2 == SWAP ? Curve(y, x, complete, true) : forward, d.in2,
                 d.out2);
}

constexpr Registration kSchar{
    .mnemonic = "SCHAR",
    .purpose = "characterizer: two inputs through one curve, the second also backwards",
    .ddItem = 0x80020750,
    .profile = 0x011D,
    .executionTime = 32,
    .modes = OOS | MAN | AUTO,
    .numberOfParameters = 19,
};

} // namespace

constinit const BlockType kScharBlock = blockType<Char>(kSchar);
constinit const BlockType kEcharBlock = blockType<Char>(
    enhanced(kSchar, "ECHAR", "characterizer whose curve can go on in further blocks", 0x00020685));

} // namespace blocks
