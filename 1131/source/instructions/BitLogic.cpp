// Contacts, coils, edges and gates.
//
// Contacts and coils work on the accumulator, which a scan begins as true; a coil leaves it as it
// is, so that one result can drive several. An edge compares its input with what it was at the last
// scan, in a temporary bool of its own. All logic is bitwise on the byte.

#include "instructions/Rows.h"

#include <algorithm>
#include <array>

namespace ladder {
namespace {

using Byte = std::uint8_t;

constexpr Byte inverted(Byte value) {
    return static_cast<Byte>(~value);
}

// --- contacts on a bool or a channel -------------------------------------------------------------

Byte LDFF(Byte, const Unread&) {
    return BOOL_ON;
}

template <typename In>
Byte LD(Byte, const In& in) {
    return in;
}
template <typename In>
Byte LDN(Byte, const In& in) {
    return inverted(in);
}
template <typename In>
Byte AND(Byte accumulator, const In& in) {
    return accumulator & in;
}
template <typename In>
Byte ANDN(Byte accumulator, const In& in) {
    return accumulator & inverted(in);
}
template <typename In>
Byte OR(Byte accumulator, const In& in) {
    return accumulator | in;
}
template <typename In>
Byte ORN(Byte accumulator, const In& in) {
    return accumulator | inverted(in);
}

// --- coils ---------------------------------------------------------------------------------------

Byte STM(Byte accumulator, const Bool& out) {
    return out = accumulator;
}
Byte STC(Byte accumulator, const Channel& out) {
    out.store(accumulator);
    return accumulator;
}
Byte STNM(Byte accumulator, const Bool& out) {
    out = inverted(accumulator);
    return accumulator;
}
Byte STNC(Byte accumulator, const Channel& out) {
    out = truth(accumulator == BOOL_OFF);
    return accumulator;
}
template <typename Out>
Byte STR(Byte accumulator, const Out& out) {
    if (accumulator)
        out = BOOL_OFF;
    return accumulator;
}
template <typename Out>
Byte STS(Byte accumulator, const Out& out) {
    if (accumulator)
        out = accumulator;
    return accumulator;
}

/// Inverts the accumulator and stores it.
Byte ANDNOT(Byte accumulator, const Bool& out) {
    return out = truth(accumulator != BOOL_ON);
}
/// Stores the accumulator; what is not fully true becomes false.
Byte copyTruth(Byte accumulator, const Bool& out) {
    return out = truth(accumulator == BOOL_ON);
}

// --- edges ---------------------------------------------------------------------------------------

enum class On { Rising, Falling };

template <typename Operand>
struct Edge {
    Operand operand;
    EdgeMemory last;
};

/// The bits that went on, or off, since the last scan.
template <On Direction>
Byte changed(Byte now, const EdgeMemory& last) {
    const Byte before = last;
    last = now;
    return Direction == On::Rising ? now & inverted(before) : before & inverted(now);
}

template <On Direction, typename In>
Byte LDE(Byte, const Edge<In>& edge) {
    return changed<Direction>(edge.operand, edge.last);
}
template <On Direction, typename In>
Byte ANDE(Byte accumulator, const Edge<In>& edge) {
    return accumulator & changed<Direction>(edge.operand, edge.last);
}
template <On Direction, typename In>
Byte ORE(Byte accumulator, const Edge<In>& edge) {
    return accumulator | changed<Direction>(edge.operand, edge.last);
}
template <On Direction, typename Out>
Byte STE(Byte accumulator, const Edge<Out>& edge) {
    edge.operand = truth(changed<Direction>(accumulator, edge.last) != 0);
    return accumulator;
}

// --- gates: neither read nor change the accumulator ----------------------------------------------

template <std::size_t Inputs>
struct Gate {
    Bool first, out;
    Bool further[Inputs - 1];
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
    Bool in, out;
};
void NOT(CLadder&, const Inverter& gate) {
    gate.out = truth(gate.in != BOOL_ON);
}

constexpr Row ROWS[] = {
    row<AND<Channel>>(6, "ANDC", 8e-6),
    row<AND<Bool>>(7, "ANDM", 6.05e-6),
    row<OR<Channel>>(11, "ORC", 8.6e-6),
    row<OR<Bool>>(12, "ORM", 6.05e-6),
    row<ANDNOT>(13, "ANDNOT", 6.05e-6),
    row<copyTruth>(14, "ORNOT", 6.05e-6),
    row<copyTruth>(15, "LDNOT", 6.05e-6),
    row<copyTruth>(16, "STNOT", 6.05e-6),
    row<ANDN<Bool>>(19, "ANDNM", 6.3e-6),
    row<ANDN<Channel>>(20, "ANDNC", 8e-6),
    row<ORN<Channel>>(27, "ORNC", 8e-6),
    row<ORN<Bool>>(28, "ORNM", 6.1e-6),
    row<STM>(29, "STM", 5.9e-6),
    row<STC>(30, "STC", 8.6e-6),
    row<STNM>(31, "STNM", 5.5e-6),
    row<STNC>(32, "STNC", 8.4e-6),
    row<LD<Bool>>(35, "LDM", 5.8e-6),
    row<LD<Channel>>(36, "LDC", 8.6e-6),
    row<LDN<Bool>>(37, "LDNM", 5.8e-6),
    row<LDN<Channel>>(38, "LDNC", 7.9e-6),
    row<ANDE<On::Rising, Channel>>(49, "ANDPEC", 10.2e-6),
    row<ANDE<On::Falling, Channel>>(52, "ANDNEC", 10.3e-6),
    row<ORE<On::Rising, Channel>>(55, "ORPEC", 10.6e-6),
    row<ORE<On::Falling, Channel>>(58, "ORNEC", 10.6e-6),
    row<LDE<On::Rising, Channel>>(59, "LDPEC", 10.4e-6),
    row<LDE<On::Falling, Channel>>(60, "LDNEC", 9.9e-6),
    row<STE<On::Rising, Channel>>(69, "STPEC", 11.2e-6),
    row<STE<On::Falling, Channel>>(70, "STNEC", 8.4e-6),
    row<STR<Channel>>(71, "STRC", 6.3e-6),
    row<STS<Channel>>(72, "STSC", 6.4e-6),
    row<STR<Bool>>(73, "STRM", 5.1e-6),
    row<STS<Bool>>(74, "STSM", 5e-6),
    row<ANDE<On::Rising, Bool>>(78, "ANDPEM", 8.4e-6),
    row<ANDE<On::Falling, Bool>>(81, "ANDNEM", 8.5e-6),
    row<ORE<On::Rising, Bool>>(84, "ORPEM", 8.3e-6),
    row<ORE<On::Falling, Bool>>(87, "ORNEM", 8.5e-6),
    row<LDE<On::Rising, Bool>>(88, "LDPEM", 8.5e-6),
    row<LDE<On::Falling, Bool>>(89, "LDNEM", 8e-6),
    row<STE<On::Rising, Bool>>(98, "STPEM", 8.8e-6),
    row<STE<On::Falling, Bool>>(99, "STNEM", 8.8e-6),
    row<LDFF>(115, "LDFF", 4.5e-6),
    row<allOn<2>>(220, "_AND2", 1.42e-6),
    row<allOn<3>>(221, "_AND3", 1.42e-6),
    row<allOn<4>>(222, "_AND4", 1.42e-6),
    row<allOn<5>>(223, "_AND5", 1.42e-6),
    row<allOn<6>>(224, "_AND6", 1.42e-6),
    row<allOn<7>>(225, "_AND7", 1.42e-6),
    row<allOn<8>>(226, "_AND8", 1.42e-6),
    row<anyOn<2>>(227, "_OR2", 1.42e-6),
    row<anyOn<3>>(228, "_OR3", 1.42e-6),
    row<anyOn<4>>(229, "_OR4", 1.42e-6),
    row<anyOn<5>>(230, "_OR5", 1.42e-6),
    row<anyOn<6>>(231, "_OR6", 1.42e-6),
    row<anyOn<7>>(232, "_OR7", 1.42e-6),
    row<anyOn<8>>(233, "_OR8", 1.42e-6),
    row<NOT>(234, "_NOT", 1.42e-6),
};

// --- the commonest instructions also run two in a row as one step --------------------------------

template <auto... Bodies>
struct Joinable {
    static constexpr std::size_t COUNT = sizeof...(Bodies);

    template <auto First>
    static constexpr std::array<Step, COUNT> with{doubleStep<First, Bodies>...};

    static constexpr std::array<Step, COUNT> steps{step<Bodies>...};
    static constexpr std::array<std::array<Step, COUNT>, COUNT> both{with<Bodies>...};

    static std::size_t find(Step wanted) {
        return std::ranges::find(steps, wanted) - steps.begin();
    }
};
using Commonest = Joinable<LD<Bool>, LDN<Bool>, AND<Bool>, ANDN<Bool>, OR<Bool>, ORN<Bool>, STM,
                           STNM, STR<Bool>, STS<Bool>>;

} // namespace

std::span<const Row> bitLogic() {
    return ROWS;
}

Step joined(Step first, Step second) {
    const std::size_t i = Commonest::find(first);
    const std::size_t j = Commonest::find(second);
    return i < Commonest::COUNT && j < Commonest::COUNT ? Commonest::both[i][j] : nullptr;
}

} // namespace ladder
