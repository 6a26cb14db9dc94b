// Contacts, coils, edges and gates.
//
// Contacts and coils work on the accumulator, which a scan begins as true; a coil leaves it as it
// is, so that one result can drive several, and only the "NOT" instructions change it. An edge
// compares its input with what it was at the last scan, in a temporary bool of its own. Contacts
// are bitwise on the byte.

#include "instructions/Rows.h"

#include <algorithm>
#include <array>

namespace ladder {
namespace {

using Byte = std::uint8_t;

constexpr Byte inverted(Byte value) {
    return static_cast<Byte>(~value);
}

template <typename Operand>
struct Contact : Operand {
    constexpr Contact() : Operand("input") {}
};
template <typename Operand>
struct Coil : Operand {
    static constexpr bool isCoil = true;
    constexpr Coil() : Operand("output") {}
    using Operand::operator=;
};

// --- contacts on a bool or a channel -------------------------------------------------------------

Byte LDFF(Byte, const Unread&) {
    return BOOL_ON;
}

template <typename In>
Byte LD(Byte, const Contact<In>& in) {
    return in;
}
template <typename In>
Byte LDN(Byte, const Contact<In>& in) {
    return inverted(in);
}
template <typename In>
Byte AND(Byte accumulator, const Contact<In>& in) {
    return accumulator & in;
}
template <typename In>
Byte ANDN(Byte accumulator, const Contact<In>& in) {
    return accumulator & inverted(in);
}
template <typename In>
Byte OR(Byte accumulator, const Contact<In>& in) {
    return accumulator | in;
}
template <typename In>
Byte ORN(Byte accumulator, const Contact<In>& in) {
    return accumulator | inverted(in);
}

// --- coils ---------------------------------------------------------------------------------------

Byte STM(Byte accumulator, const Coil<Bool>& out) {
    return out = accumulator;
}
Byte STC(Byte accumulator, const Coil<Channel>& out) {
    out.store(accumulator);
    return accumulator;
}
Byte STNM(Byte accumulator, const Coil<Bool>& out) {
    out = inverted(accumulator);
    return accumulator;
}
Byte STNC(Byte accumulator, const Coil<Channel>& out) {
    out = truth(accumulator == BOOL_OFF);
    return accumulator;
}
template <typename Out>
Byte STR(Byte accumulator, const Coil<Out>& out) {
    if (accumulator)
        out = BOOL_OFF;
    return accumulator;
}
template <typename Out>
Byte STS(Byte accumulator, const Coil<Out>& out) {
    if (accumulator)
        out = accumulator;
    return accumulator;
}

/// Inverts the accumulator and stores it.
Byte ANDNOT(Byte accumulator, const Coil<Bool>& out) {
    return out = truth(accumulator != BOOL_ON);
}
/// Stores the accumulator; what is not fully true becomes false.
Byte copyTruth(Byte accumulator, const Coil<Bool>& out) {
    return out = truth(accumulator == BOOL_ON);
}

// --- edges ---------------------------------------------------------------------------------------

enum On { RISING, FALLING };

template <typename Operand>
struct Edge {
    Operand operand;
    EdgeMemory last{OWN_MEMORY};
};

/// The bits that went on, or off, since the last scan.
template <On Direction>
Byte changed(Byte now, const EdgeMemory& last) {
    const Byte before = last;
    last = now;
    return Direction == RISING ? now & inverted(before) : before & inverted(now);
}

template <On Direction, typename In>
Byte LDE(Byte, const Edge<Contact<In>>& edge) {
    return changed<Direction>(edge.operand, edge.last);
}
template <On Direction, typename In>
Byte ANDE(Byte accumulator, const Edge<Contact<In>>& edge) {
    return accumulator & changed<Direction>(edge.operand, edge.last);
}
template <On Direction, typename In>
Byte ORE(Byte accumulator, const Edge<Contact<In>>& edge) {
    return accumulator | changed<Direction>(edge.operand, edge.last);
}
template <On Direction, typename Out>
Byte STE(Byte accumulator, const Edge<Coil<Out>>& edge) {
    edge.operand = truth(changed<Direction>(accumulator, edge.last) != 0);
    return accumulator;
}

// --- gates: neither read nor change the accumulator ----------------------------------------------

template <std::size_t Inputs>
struct Gate {
    Bool first{"input"}, out{"output"};
    Several<Bool, Inputs - 1> further = each("input");
};

template <std::size_t Inputs>
void allOn(CLadder&, const Gate<Inputs>& gate) {
    bool all = gate.first == BOOL_ON;
    for (const Bool& in : gate.further)
        all &= in == BOOL_ON;
    gate.out = truth(all);
}
template <std::size_t Inputs>
void anyOn(CLadder&, const Gate<Inputs>& gate) {
    bool any = gate.first != BOOL_OFF;
    for (const Bool& in : gate.further)
        any |= in != BOOL_OFF;
    gate.out = truth(any);
}

struct Inverter {
    Bool in{"input"}, out{"output"};
};
void NOT(CLadder&, const Inverter& gate) {
    gate.out = truth(gate.in != BOOL_ON);
}

constexpr Row ROWS[] = {
    row<AND<Channel>>(6, "ANDC", 1, 8e-6, "AND a point"),
    row<AND<Bool>>(7, "ANDM", 1, 6.05e-6, "AND a bool"),
    row<OR<Channel>>(11, "ORC", 1, 8.6e-6, "OR a point"),
    row<OR<Bool>>(12, "ORM", 1, 6.05e-6, "OR a bool"),
    row<ANDNOT>(13, "ANDNOT", 1, 6.05e-6, "inverts the rung and stores it"),
    row<copyTruth>(14, "ORNOT", 1, 6.05e-6, "stores the rung"),
    row<copyTruth>(15, "LDNOT", 1, 6.05e-6, "stores the rung"),
    row<copyTruth>(16, "STNOT", 1, 6.05e-6, "stores the rung"),
    row<ANDN<Bool>>(19, "ANDNM", 1, 6.3e-6, "AND NOT a bool"),
    row<ANDN<Channel>>(20, "ANDNC", 1, 8e-6, "AND NOT a point"),
    row<ORN<Channel>>(27, "ORNC", 1, 8e-6, "OR NOT a point"),
    row<ORN<Bool>>(28, "ORNM", 1, 6.1e-6, "OR NOT a bool"),
    row<STM>(29, "STM", 1, 5.9e-6, "coil: a bool follows the rung"),
    row<STC>(30, "STC", 1, 8.6e-6, "coil: a point follows the rung"),
    row<STNM>(31, "STNM", 1, 5.5e-6, "coil: a bool follows the inverted rung"),
    row<STNC>(32, "STNC", 1, 8.4e-6, "coil: a point follows the inverted rung"),
    row<LD<Bool>>(35, "LDM", 1, 5.8e-6, "starts a rung with a bool"),
    row<LD<Channel>>(36, "LDC", 1, 8.6e-6, "starts a rung with a point"),
    row<LDN<Bool>>(37, "LDNM", 1, 5.8e-6, "starts a rung with an inverted bool"),
    row<LDN<Channel>>(38, "LDNC", 1, 7.9e-6, "starts a rung with an inverted point"),
    row<ANDE<RISING, Channel>>(49, "ANDPEC", 1, 10.2e-6, "AND a point's rising edge"),
    row<ANDE<FALLING, Channel>>(52, "ANDNEC", 1, 10.3e-6, "AND a point's falling edge"),
    row<ORE<RISING, Channel>>(55, "ORPEC", 1, 10.6e-6, "OR a point's rising edge"),
    row<ORE<FALLING, Channel>>(58, "ORNEC", 1, 10.6e-6, "OR a point's falling edge"),
    row<LDE<RISING, Channel>>(59, "LDPEC", 1, 10.4e-6, "starts with a point's rising edge"),
    row<LDE<FALLING, Channel>>(60, "LDNEC", 1, 9.9e-6, "starts with a point's falling edge"),
    row<STE<RISING, Channel>>(69, "STPEC", 1, 11.2e-6, "coil: pulses when the rung rises"),
    row<STE<FALLING, Channel>>(70, "STNEC", 1, 8.4e-6, "coil: pulses when the rung falls"),
    row<STR<Channel>>(71, "STRC", 1, 6.3e-6, "coil: resets a point"),
    row<STS<Channel>>(72, "STSC", 1, 6.4e-6, "coil: sets a point"),
    row<STR<Bool>>(73, "STRM", 1, 5.1e-6, "coil: resets a bool"),
    row<STS<Bool>>(74, "STSM", 1, 5e-6, "coil: sets a bool"),
    row<ANDE<RISING, Bool>>(78, "ANDPEM", 1, 8.4e-6, "AND a bool's rising edge"),
    row<ANDE<FALLING, Bool>>(81, "ANDNEM", 1, 8.5e-6, "AND a bool's falling edge"),
    row<ORE<RISING, Bool>>(84, "ORPEM", 1, 8.3e-6, "OR a bool's rising edge"),
    row<ORE<FALLING, Bool>>(87, "ORNEM", 1, 8.5e-6, "OR a bool's falling edge"),
    row<LDE<RISING, Bool>>(88, "LDPEM", 1, 8.5e-6, "starts with a bool's rising edge"),
    row<LDE<FALLING, Bool>>(89, "LDNEM", 1, 8e-6, "starts with a bool's falling edge"),
    row<STE<RISING, Bool>>(98, "STPEM", 1, 8.8e-6, "coil: pulses when the rung rises"),
    row<STE<FALLING, Bool>>(99, "STNEM", 1, 8.8e-6, "coil: pulses when the rung falls"),
    row<LDFF>(115, "LDFF", 1, 4.5e-6, "starts a rung that is on"),
    row<allOn<2>>(220, "_AND2", 3, 1.42e-6, "all inputs are on"),
    row<allOn<3>>(221, "_AND3", 4, 1.42e-6, "all inputs are on"),
    row<allOn<4>>(222, "_AND4", 5, 1.42e-6, "all inputs are on"),
    row<allOn<5>>(223, "_AND5", 6, 1.42e-6, "all inputs are on"),
    row<allOn<6>>(224, "_AND6", 7, 1.42e-6, "all inputs are on"),
    row<allOn<7>>(225, "_AND7", 8, 1.42e-6, "all inputs are on"),
    row<allOn<8>>(226, "_AND8", 9, 1.42e-6, "all inputs are on"),
    row<anyOn<2>>(227, "_OR2", 3, 1.42e-6, "any input is on"),
    row<anyOn<3>>(228, "_OR3", 4, 1.42e-6, "any input is on"),
    row<anyOn<4>>(229, "_OR4", 5, 1.42e-6, "any input is on"),
    row<anyOn<5>>(230, "_OR5", 6, 1.42e-6, "any input is on"),
    row<anyOn<6>>(231, "_OR6", 7, 1.42e-6, "any input is on"),
    row<anyOn<7>>(232, "_OR7", 8, 1.42e-6, "any input is on"),
    row<anyOn<8>>(233, "_OR8", 9, 1.42e-6, "any input is on"),
    row<NOT>(234, "_NOT", 2, 1.42e-6, "the input is not on"),
};

// --- common instructions also run two or three in a row as one step ------------------------------

template <auto... Bodies>
struct Joinable {
    using Steps = std::array<Step, sizeof...(Bodies)>;
    /// Each of the bodies behind those that are named.
    template <auto... Before>
    static constexpr Steps behind{step<Before..., Bodies>...};

    /// The steps that go on where `first` ends, which is one of the bodies behind those named.
    template <auto... Before>
    static const Steps* after(Step first) {
        const Steps* found = nullptr;
        (void)((step<Before..., Bodies> == first && (found = &behind<Before..., Bodies>)) || ...);
        return found;
    }
    static const Steps* afterTwo(Step first) {
        const Steps* found = nullptr;
        (void)((found = after<Bodies>(first)) || ...);
        return found;
    }
    /// The one of them that ends with `last`, or null.
    static Step choose(const Steps* steps, Step last) {
        const auto place = std::ranges::find(behind<>, last) - behind<>.begin();
        return steps && place != sizeof...(Bodies) ? (*steps)[place] : nullptr;
    }
};
using Common = Joinable<LD<Bool>, LDN<Bool>, AND<Bool>, ANDN<Bool>, OR<Bool>, ORN<Bool>, STM, STNM,
                        STR<Bool>, STS<Bool>, LD<Channel>, AND<Channel>, STC>;
using Commonest = Joinable<LD<Bool>, AND<Bool>, ANDN<Bool>, OR<Bool>, ORN<Bool>, STM>;

} // namespace

Family bitLogic() {
    return ROWS;
}

Step joined(Step first, Step next) {
    if (const auto* two = Common::after(first))
        return Common::choose(two, next);
    return Commonest::choose(Commonest::afterTwo(first), next);
}

} // namespace ladder
