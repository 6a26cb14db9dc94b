// The splitter: one setpoint drives two outputs, each along a line over its own part of the range.
//
// The block stays in control while one of the two blocks downstream takes its output; the other is
// initialised meanwhile and balanced in within BAL_TIME. With neither it is in IMan, and finds the
// setpoint for one that asks.

#include "control/TwoPaths.h"

namespace blocks {

namespace {

using namespace names;

/// LOCKVAL: whether OUT_1 keeps its end value when SP has passed its range, and whether the block
/// upstream is told SP as it is.
enum Lock : std::uint8_t { NO_LOCK = 1, LOCK, NO_LOCK_PLAIN_SP, LOCK_PLAIN_SP };

struct Line {
    float x1, x2, y1, y2;

    float at(float x) const { return (y2 - y1) * (x - x1) / (x2 - x1) + y1; }
    float within(float x) const { return std::clamp(x, x1, x2); }
    /// No number on a flat line.
    float inverse(float y) const {
        return y1 < y2 ? x1 + (y - y1) * (x2 - x1) / (y2 - y1)
                       : x2 + (y - y2) * (x1 - x2) / (y1 - y2);
    }
    /// Whether an output is at that end, within 1 %.
    bool isNear(float end, float y) const { return std::abs(y - end) <= 0.01f * std::abs(y2 - y1); }
};

struct SpltStatic : BlockStatic {
    Scale out1Range = PERCENT_SCALE;
    Scale out2Range = PERCENT_SCALE;
    bits16 statusOpts = 0;
    Points<4> inArray{};
    Points<4> outArray{};
    std::uint8_t lockval = 0;
    befloat balTime = 0.0f;
    befloat hystVal = 0.0f;

    Line line(std::size_t path) const {
        return {inArray[2 * path], inArray[2 * path + 1], outArray[2 * path],
                outArray[2 * path + 1]};
    }
    bool locks() const { return lockval == LOCK || lockval == LOCK_PLAIN_SP; }
    /// OUT_1 while SP is above its range.
    float firstAtRest() const {
        const Line first = line(0);
        return locks() ? first.y2 : std::min(first.y1, first.y2);
    }
    bool tellsPlainSp() const { return lockval >= NO_LOCK_PLAIN_SP; }
};

struct SpltDynamic : TwoPathsDynamic {
    std::uint8_t passedFirstRange = 0; ///< until SP is HYST_VAL inside it again
};

struct Splt {
    using Static = SpltStatic;
    using Dynamic = SpltDynamic;
    using Run = blocks::Run<Splt>;

    static constexpr Rows parameters{
        parameter<&SpltDynamic::sp>(SP, rules::floatValue<AUTO>, VIEW_1 | VIEW_3),
        elements<&SpltDynamic::out>({OUT_1, OUT_2}, rules::readOnly, VIEW_1 | VIEW_3, Role::Output),
        parameter<&SpltStatic::out1Range>(OUT_1_RANGE, rules::scale<CAS>, VIEW_2),
        parameter<&SpltStatic::out2Range>(OUT_2_RANGE, rules::scale<CAS>, VIEW_2),
        kGrantDeny,
        parameter<&SpltStatic::statusOpts>(
            STATUS_OPTS,
            rules::options<IFS_IF_BAD_CAS_IN | USE_UNCERTAIN_AS_GOOD | PROPAGATE_FAULT_BACKWARD>,
            VIEW_4),
        inputRow<&SpltDynamic::casIn>(CAS_IN),
        outputRow<&SpltDynamic::bkcalOut>(BKCAL_OUT).in(VIEW_3),
        parameter<&SpltStatic::inArray>(IN_ARRAY, rules::any, VIEW_4),
        parameter<&SpltStatic::outArray>(OUT_ARRAY, rules::any, VIEW_4),
        parameter<&SpltStatic::lockval>(LOCKVAL, rules::range<0, LOCK_PLAIN_SP>, VIEW_4)
            .means<Lock>(),
        elements<&SpltDynamic::bkcalIn>({BKCAL_IN_1, BKCAL_IN_2}, rules::input, VIEW_3,
                                        Role::Input),
        parameter<&SpltStatic::balTime>(BAL_TIME, rules::notNegative, VIEW_4),
        parameter<&SpltStatic::hystVal>(HYST_VAL, rules::notNegative, VIEW_4),
        kUpdateEvent,
        kBlockAlarm,
    };

    static void makerDefaults(Run& run) {
        run.s.inArray = {0.0f, 50.0f, 50.0f, 100.0f};
        run.s.outArray = {100.0f, 0.0f, 0.0f, 100.0f};
        run.s.lockval = NO_LOCK;
    }
    static void modeInput(Run& run) {
        run.d.modeInput.statusOpts = run.s.statusOpts;
        run.d.modeInput.casIn = run.d.casInStatus();
        run.d.modeInput.bkcalIn = run.d.betterAnswer();
    }
    /// The ranges may overlap.
    static bool mayRun(Run& run) {
        const Line first = run.s.line(0), second = run.s.line(1);
        return run.s.lockval != 0 && first.x1 < first.x2 && second.x1 < second.x2 &&
               first.x1 <= second.x1;
    }
    static void outOfService(Run& run) {
        markOutputs(run, BAD_OUT_OF_SERVICE);
        run.d.balance = {};
    }
    static void run(Run& run);
};

float firstOutput(const SpltStatic& s, SpltDynamic& d) {
    const Line line = s.line(0);
    const float x = d.sp.value;
    if (x <= line.x1)
        return line.y1;
    if (x >= line.x2)
        d.passedFirstRange = true;
    else if (x <= line.x2 - s.hystVal)
        d.passedFirstRange = false;
    if (!d.passedFirstRange)
        return line.at(x);
    return s.firstAtRest();
}

float secondOutput(const SpltStatic& s, const SpltDynamic& d) {
    const Line line = s.line(1);
    const float x = d.sp.value;
    return x <= line.x1 ? line.y1 : x < line.x2 ? line.at(x) : line.y2;
}

/// The path that says what SP is. When both ask it is the first, unless that one rests and the
/// second is on its way above the first one's range.
std::size_t leadingPath(const SpltStatic& s, const SpltDynamic& d) {
    if (d.state(0) != Downstream::Requests)
        return 1;
    const Line first = s.line(0), second = s.line(1);
    const float y = d.bkcalIn[1].value;
    return d.state(1) == Downstream::Requests &&
           first.isNear(s.firstAtRest(), d.bkcalIn[0].value) && !second.isNear(second.y1, y) &&
           second.inverse(y) >= first.x2;
}

/// The path that asks goes on from its value. What either was on the way to another setpoint is
/// forgotten.
void initialise(const SpltStatic& s, SpltDynamic& d) {
    d.followDownstream();
    d.bkcalOut.status = NOT_INVITED;
    const std::size_t path = leadingPath(s, d);
    if (d.state(path) == Downstream::Requests) {
        d.out[path].status = INITIALIZATION_ACKNOWLEDGE;
        d.balance = {};
        d.passedFirstRange = d.passedFirstRange && path != 0;
        const Line line = s.line(path);
        if (const float x = line.inverse(d.bkcalIn[path].value); !s.tellsPlainSp() && isNumber(x))
            d.sp.value = line.within(x);
        const float wanted = path == 0 ? firstOutput(s, d) : secondOutput(s, d);
        d.balance[path].start(d.bkcalIn[path].value, wanted, s.balTime);
    } else if ((s.statusOpts & PROPAGATE_FAULT_BACKWARD) && d.bkcalIn[0].status < GOOD &&
               d.bkcalIn[1].status < GOOD) {
        d.bkcalOut.status = BAD_DEVICE_FAILURE;
    }
    d.bkcalOut.value = d.sp.value;
}

/// The limit that both blocks downstream set for SP, or the end of the ranges that SP has. On a
/// falling line a block that can go no higher keeps SP from going lower.
std::uint8_t limitsUpstream(const SpltStatic& s, const SpltDynamic& d) {
    const auto limitsOf = [&](std::size_t path) {
        const std::uint8_t limits = d.bkcalIn[path].status & LIMITS;
        return s.line(path).y2 < s.line(path).y1 ? opposed(limits) : limits;
    };
    const std::uint8_t limits = limitsOf(0);
    if (limits == limitsOf(1) && (limits == LOW_LIMITED || limits == HIGH_LIMITED))
        return limits;
    if (d.sp.value >= std::max(s.line(0).x2, s.line(1).x2))
        return HIGH_LIMITED;
    return d.sp.value <= s.line(0).x1 ? LOW_LIMITED : 0;
}

void split(const SpltStatic& s, SpltDynamic& d, float dt) {
    const float wanted[] = {firstOutput(s, d), secondOutput(s, d)};
    d.bkcalOut.value = d.sp.value;
    for (const std::size_t path : {0, 1}) {
        // The second path is heard only while the first is ready.
        const bool heard = path == 0 || d.state(0) == Downstream::Ready;
        Balance& balance = d.balance[path];
        switch (heard ? d.state(path) : Downstream::Ready) {
        case Downstream::Ready:
            balance.decay(dt);
            break;
        case Downstream::Requests:
            d.out[path].status = INITIALIZATION_ACKNOWLEDGE;
            balance.start(d.bkcalIn[path].value, wanted[path], s.balTime);
            break;
        case Downstream::Unavailable:
            d.putOut(path, d.bkcalIn[path].value);
            if (!s.tellsPlainSp())
                d.bkcalOut.value = s.line(1 - path).within(d.sp.value);
            continue;
        }
        d.putOut(path, wanted[path] + balance.difference);
    }
    setLimits(d.bkcalOut.status, limitsUpstream(s, d));
}

void Splt::run(Run& run) {
    SpltDynamic& d = run.d;
    d.markPaths(GOOD_CASCADE);
    if (run.s.mode.actual == IMAN) {
        initialise(run.s, d);
    } else {
        d.takeSetpoint(run.s.mode);
        split(run.s, d, run.dt());
    }
    if (d.passesFaultState(run.s.mode))
        d.markPaths(INITIATE_FAULT_STATE);
}

} // namespace

constinit const BlockType kSspltBlock = blockType<Splt>({
    .mnemonic = "SSPLT",
    .purpose = "splitter: one setpoint for two outputs, each over its part of the range",
    .ddItem = 0x80020730,
    .profile = 0x011C,
    .executionTime = 32,
    .modes = OOS | AUTO | CAS,
});

} // namespace blocks
