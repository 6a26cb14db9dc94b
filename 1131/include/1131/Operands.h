// What the operand words of an instruction name, as its body sees it.
//
// An instruction declares its operands as a struct of the types below, in the order of the words,
// each with its role as a person is told it:
//
//     struct OnDelay { Bool in{"input"}, q{"output"}; LongS pt{"preset in ms"}; };
//     void TONr(CLadder& ladder, const OnDelay& o) { o.q = o.in; }
//
// Members may be arrays and structs of such types. Number, kinds and roles of the operands follow
// from the struct. In a running program an operand holds the place of its element instead of its
// role: every index was checked against its area before the body runs, and reading and assigning a
// member reads and writes the element itself.
#pragma once

#include <1131/ProgramImage.h>

#include <array>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace ladder {

enum class Kind : std::uint8_t {
    Bool,       ///< index into B
    Channel,    ///< channel number; in a prepared program an index into sChannel
    LongS,      ///< index into LS
    LongD,      ///< index into LD
    FloatS,     ///< index into FS
    FloatD,     ///< index into FD
    Unread,     ///< any word
    EdgeMemory, ///< no word: a temporary bool of its own that preparation gives the instruction
};

/// One element of a data area. `Stored` is the element in memory, `T` its value.
template <Kind K, typename Stored, typename T>
class Element {
public:
    static constexpr Kind kind = K;

    template <std::size_t Length>
    constexpr Element(const char (&role)[Length]) : _role(role) {}

    T get() const { return *static_cast<const Stored*>(_place); }
    operator T() const { return get(); }
    T operator=(T value) const {
        *static_cast<Stored*>(_place) = value;
        return value;
    }

private:
    union {
        const char* _role;
        void* _place;
    };
};

using Bool = Element<Kind::Bool, std::uint8_t, std::uint8_t>;
using LongS = Element<Kind::LongS, be32, std::uint32_t>;
using LongD = Element<Kind::LongD, be32, std::uint32_t>;
using SignedS = Element<Kind::LongS, be32s, std::int32_t>;
using FloatS = Element<Kind::FloatS, befloat, float>;
using FloatD = Element<Kind::FloatD, befloat, float>;
using EdgeMemory = Element<Kind::EdgeMemory, std::uint8_t, std::uint8_t>;

/// One digital point as the program has it, read as a bool.
class Channel {
public:
    static constexpr Kind kind = Kind::Channel;

    template <std::size_t Length>
    constexpr Channel(const char (&role)[Length]) : _role(role) {}
    Channel(std::uint16_t point, std::uint8_t bit)
        : _place{point, static_cast<std::uint8_t>(1u << bit)} {}

    std::uint8_t get() const { return bits() & _place.mask ? BOOL_ON : BOOL_OFF; }
    operator std::uint8_t() const { return get(); }
    std::uint8_t operator=(std::uint8_t value) const {
        bits() = static_cast<std::uint8_t>(value ? bits() | _place.mask : bits() & ~_place.mask);
        return value;
    }
    /// As a coil does: a value that is neither true nor false switches the point on only when it
    /// has the point's own bit.
    void store(std::uint8_t value) const {
        if (value == BOOL_OFF || (value & _place.mask))
            *this = value;
    }

private:
    std::uint8_t& bits() const { return programImage.points[_place.point]; }

    struct Place {
        std::uint32_t point;
        std::uint8_t mask;
    };
    union {
        const char* _role;
        Place _place;
    };
};

/// A word that the instruction does not read.
struct Unread : Element<Kind::Unread, std::uint8_t, std::uint8_t> {
    constexpr Unread() : Element("not read") {}
};

/// An input that other operands can switch off. Tools fill in what they like there, so an index may
/// lie outside its area; such an input is 0.
template <typename Operand>
struct IfUsed : Operand {
    using Operand::Operand;
    static constexpr bool canBeOff = true;
};

/// The role of an operand in which an instruction remembers something from scan to scan.
inline constexpr char OWN_MEMORY[] = "own memory";
/// That of a timer's time, which is as much its own, though anyone may read it.
inline constexpr char ELAPSED_TIME[] = "elapsed ms";
/// Those of a queue, whose values lie in FD that no operand names.
inline constexpr char QUEUE_KIND[] =
    "0 values and the last time, 1 values, 2 values with their times";
inline constexpr char QUEUE_CAPACITY[] = "capacity", QUEUE_STORAGE[] = "first FD of the storage";
/// Elements of FD that an entry takes.
constexpr std::size_t widthOfQueue(std::uint32_t kind) {
    return static_cast<std::uint16_t>(kind) == 2 ? 7 : 1;
}

/// Operands of one role that follow one another: `Several<FloatS, 4> in = each("input");`. They are
/// numbered from 1, and from 0 with `each("channel 0")`.
template <typename Operand, std::size_t Count>
using Several = std::array<Operand, Count>;

template <std::size_t Length>
struct Each {
    const char (&role)[Length];

    template <typename Operand, std::size_t Count>
    constexpr operator Several<Operand, Count>() const {
        return [this]<std::size_t... I>(std::index_sequence<I...>) {
            return Several<Operand, Count>{(static_cast<void>(I), Operand(role))...};
        }(std::make_index_sequence<Count>{});
    }
};
template <std::size_t Length>
constexpr Each<Length> each(const char (&role)[Length]) {
    return {role};
}

/// In a program that is ready to run every operand takes one cell, whatever its kind.
inline constexpr std::size_t CELL = 8;
static_assert(sizeof(Bool) == CELL && sizeof(Channel) == CELL && sizeof(Unread) == CELL);

struct OperandKind {
    Kind kind;
    bool canBeOff;
    bool isCoil;
    constexpr operator Kind() const { return kind; }
};

template <typename Operand>
concept Switchable = requires { Operand::canBeOff; };
template <typename Operand>
concept CoilOperand = requires { Operand::isCoil; };

/// Becomes a member of any operand type and notes its kind.
struct KindProbe {
    OperandKind* found;
    template <typename Operand>
        requires requires { Operand::kind; }
    constexpr operator Operand() const {
        *found = {Operand::kind, Switchable<Operand>, CoilOperand<Operand>};
        if constexpr (std::is_default_constructible_v<Operand>)
            return Operand();
        else
            return Operand("");
    }
};

template <typename Operands>
constexpr auto findKinds() {
    constexpr std::size_t COUNT = sizeof(Operands) / CELL;
    std::array<OperandKind, COUNT> kinds{};
    const auto probe = [&]<std::size_t... I>(std::index_sequence<I...>) {
        static_cast<void>(Operands{KindProbe{&kinds[I]}...});
    };
    if constexpr (requires { Operands::kind; })
        kinds[0] = {Operands::kind, false, CoilOperand<Operands>};
    else
        probe(std::make_index_sequence<COUNT>{});
    return kinds;
}

/// The kinds of all members of an operand struct, in order.
template <typename Operands>
inline constexpr auto operandKinds = findKinds<Operands>();

} // namespace ladder
