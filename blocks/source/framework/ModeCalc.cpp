// For each target mode a list of tests is tried in order; the first one that decides gives the
// actual mode. A mode that is not permitted is then replaced by the next permitted one of lower
// rank.

#include <blocks/ModeCalc.h>

#include <blocks/Cascade.h>
#include <blocks/Resource.h>

#include <bit>

namespace blocks {

namespace {

/// Undecided by a test.
constexpr Mode NEXT{};

struct Calculation {
    const ModeCalcInput& input;
    ModeBlock& mode;
    const std::uint8_t target; ///< the single mode that the target names

    bool usable(std::uint8_t status) const { return isUsable(status, input.statusOpts); }
    /// Good without cascade, or uncertain where that counts as good.
    bool ready(std::uint8_t status) const {
        return (status & QUALITY) == GOOD || ((status & QUALITY) == UNCERTAIN && usable(status));
    }
    /// The next permitted mode of lower rank among Auto, Man and OOS.
    std::uint8_t shedNext(std::uint8_t from) const {
        const std::uint8_t choices = mode.permitted & (AUTO | MAN | OOS) & ~((from << 1) - 1);
        return choices ? static_cast<std::uint8_t>(1 << std::countr_zero(choices))
                       : std::uint8_t{OOS};
    }
};

constexpr std::uint8_t statusOnly(std::uint8_t status) {
    return status & WITHOUT_LIMITS;
}

std::uint8_t resourceStandsBy(Calculation& c) {
    return c.input.resourceState == RS_STANDBY ? OOS : NEXT;
}

std::uint8_t faultState(Calculation& c) {
    if (!c.input.honoursFaultState)
        return NEXT;
    const bool fault = c.input.faultState == FAULT_STATE_SET ||
                       (c.target == CAS && cascadeFails(c.input.casIn)) ||
                       (c.target == RCAS && asksForFaultState(c.input.rcasIn));
    return fault ? LO : NEXT;
}

std::uint8_t tracking(Calculation& c) {
    const auto& in = c.input;
    const bool tracks = (in.controlOpts & TRACK_ENABLE) && c.usable(in.trkInD.status) &&
                        in.trkInD.value != 0 && c.usable(in.trkVal);
    if (!tracks)
        return NEXT;
    return c.target == MAN && !(in.controlOpts & TRACK_IN_MANUAL) ? MAN : LO;
}

std::uint8_t initialisation(Calculation& c) {
    return downstream(c.input.bkcalIn, USE_UNCERTAIN_AS_GOOD) == Downstream::Ready ? NEXT : IMAN;
}

std::uint8_t leavingOutOfService(Calculation& c) {
    return c.input.previousTarget == OOS ? MAN : NEXT;
}

std::uint8_t badInput(Calculation& c) {
    if (c.usable(c.input.in) || c.input.bypass == 2)
        return NEXT;
    if (c.input.statusOpts & TARGET_TO_MAN_IF_BAD_IN)
        c.mode.target = MAN;
    return MAN;
}

/// Whether a cascade or remote input takes over from the present mode, which otherwise stays, or
/// falls back when it was only forced on the block.
std::uint8_t handshake(Calculation& c, std::uint8_t status, std::uint8_t wanted, Mode fallback) {
    if (c.ready(status))
        return wanted;
    const std::uint8_t actual = c.mode.actual;
    if (statusOnly(status) == INITIALIZATION_ACKNOWLEDGE || actual == wanted)
        return NEXT;
    if (actual != LO && actual != IMAN && actual != OOS)
        return actual;
    return c.mode.permitted & fallback ? fallback : MAN;
}
std::uint8_t casInput(Calculation& c) {
    return handshake(c, c.input.casIn, CAS, AUTO);
}
std::uint8_t rcasInput(Calculation& c) {
    return handshake(c, c.input.rcasIn, RCAS, AUTO);
}
std::uint8_t routInput(Calculation& c) {
    return handshake(c, c.input.routIn, ROUT, MAN);
}

std::uint8_t casShed(Calculation& c) {
    if (c.usable(c.input.casIn))
        return NEXT;
    const std::uint8_t next = c.shedNext(CAS);
    if (c.input.statusOpts & TARGET_TO_NEXT_IF_BAD_CAS_IN)
        c.mode.target = next;
    return next;
}

/// What SHED_OPT makes of a remote input that failed. Odd options return to the remote mode by
/// themselves, even ones change the target too.
std::uint8_t remoteShed(Calculation& c, std::uint8_t status, std::uint8_t remote) {
    if (c.usable(status))
        return NEXT;
    const bool cascadeWorks = c.ready(c.input.casIn) ||
                              statusOnly(c.input.casIn) == INITIALIZATION_ACKNOWLEDGE ||
                              c.mode.actual == CAS;
    std::uint8_t next = OOS;
    switch (c.input.shedOpt) {
    case SHED_NORMALLY_AND_RETURN:
    case SHED_NORMALLY:
        next = (c.mode.permitted & CAS) && cascadeWorks ? std::uint8_t{CAS} : c.shedNext(remote);
        break;
    case SHED_TO_AUTO_AND_RETURN:
    case SHED_TO_AUTO:
        next = AUTO;
        break;
    case SHED_TO_MAN_AND_RETURN:
    case SHED_TO_MAN:
        next = MAN;
        break;
    case SHED_TO_RETAINED_TARGET_AND_RETURN:
    case SHED_TO_RETAINED_TARGET:
        next = (c.mode.target & ~remote) == (AUTO | CAS) && cascadeWorks ? CAS : AUTO;
        break;
    default:
        return OOS;
    }
    if (c.input.shedOpt % 2 == 0)
        c.mode.target = next == CAS ? AUTO | CAS : next == AUTO ? AUTO : MAN;
    return next;
}
std::uint8_t rcasShed(Calculation& c) {
    return remoteShed(c, c.input.rcasIn, RCAS);
}
std::uint8_t routShed(Calculation& c) {
    return remoteShed(c, c.input.routIn, ROUT);
}

using Test = std::uint8_t (*)(Calculation&);
/// What the first test that decides says.
template <Test... TESTS>
std::uint8_t firstOf(Calculation& c) {
    std::uint8_t found = NEXT;
    (void)(((found = TESTS(c)) != NEXT) || ...);
    return found;
}

std::uint8_t decide(Calculation& c) {
    switch (c.target) {
    case MAN:
        return firstOf<resourceStandsBy, initialisation, faultState, tracking>(c);
    case AUTO:
        return firstOf<resourceStandsBy, initialisation, faultState, tracking, leavingOutOfService,
                       badInput>(c);
    case CAS:
        return firstOf<resourceStandsBy, initialisation, faultState, tracking, leavingOutOfService,
                       badInput, casShed, casInput>(c);
    case RCAS:
        return firstOf<resourceStandsBy, initialisation, faultState, tracking, leavingOutOfService,
                       badInput, rcasShed, rcasInput>(c);
    default:
        return firstOf<resourceStandsBy, initialisation, faultState, tracking, leavingOutOfService,
                       routShed, routInput>(c);
    }
}

std::uint8_t permittedMode(std::uint8_t wanted, std::uint8_t permitted) {
    if ((wanted & permitted) || wanted == OOS || wanted == IMAN || wanted == LO)
        return wanted;
    if (permitted == 0)
        return OOS;
    for (const std::uint8_t lower : {AUTO, MAN, OOS})
        if (wanted < lower && (permitted & lower))
            return lower;
    return wanted;
}

} // namespace

std::uint8_t singleMode(std::uint8_t target) {
    if (target & OOS)
        return OOS;
    if (target & MAN)
        return MAN;
    if (target == AUTO)
        return AUTO;
    if (target == (AUTO | CAS))
        return CAS;
    if ((target & (AUTO | RCAS)) == (AUTO | RCAS))
        return RCAS;
    if ((target & (AUTO | ROUT)) == (AUTO | ROUT))
        return ROUT;
    return 0;
}

void ModeCalc(const ModeCalcInput& input, ModeBlock& mode) {
    if (singleMode(mode.target) == 0)
        mode.target = OOS;
    const std::uint8_t target = singleMode(mode.target);
    if (target == OOS) {
        mode.actual = OOS;
        return;
    }
    Calculation calculation{input, mode, target};
    const std::uint8_t found = decide(calculation);
    mode.actual = permittedMode(found == NEXT ? target : found, mode.permitted);
}

} // namespace blocks
