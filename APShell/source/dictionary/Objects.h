// An object dictionary as tables: one row for each data structure, and one for each run of objects
// that are alike.
//
// A value lies in memory as it travels on the wire. So a row's shape says all about its elements,
// and descriptions, reading and the checks of a write follow from it (Engine.cpp).
#pragma once

#include <APShell/BlockVfd.h>
#include <HseOd/ShellSide.h>

#include <initializer_list>
#include <optional>
#include <utility>

namespace shell {

using hse::Bytes;
using hse::FmsObject;

// --- refusals ------------------------------------------------------------------------------------

/// Why a request is refused; none when it is served.
using Refusal = std::optional<hse::SCommonError>;
inline constexpr Refusal DONE;

inline constexpr auto DATA_TOO_LONG = hse::refusal(0, 0);
inline constexpr auto STATE_CONFLICT = hse::refusal(5, 1);
inline constexpr auto BAD_PARAMETER = hse::refusal(5, 4);
inline constexpr auto ACCESS_DENIED = hse::refusal(6, 3);
inline constexpr auto INCONSISTENT = hse::refusal(6, 5);
inline constexpr auto NO_ROOM = hse::refusal(6, 6);
inline constexpr auto NO_SUCH_OBJECT = hse::refusal(6, 7);
inline constexpr auto TYPE_CONFLICT = hse::refusal(6, 8);
inline constexpr auto ELEMENT_DENIED = hse::refusal(6, 10);
inline constexpr auto READ_ONLY = hse::refusal(7, 3);
/// The application's own refusals: results of writes to blocks and of actions.
constexpr hse::SCommonError applicationError(std::uint8_t code, std::uint8_t additionalCode = 0) {
    return hse::refusal(8, code, additionalCode);
}

// --- shapes --------------------------------------------------------------------------------------

/// `times` elements of a standard data type.
struct Element {
    std::uint8_t type;
    std::uint16_t length;
    std::uint8_t times = 1;

    constexpr Element operator*(std::uint8_t count) const { return {type, length, count}; }
};

inline constexpr Element BOOLEAN{1, 1}, I8{2, 1}, I16{3, 2}, I32{4, 4};
inline constexpr Element U8{5, 1}, U16{6, 2}, U32{7, 4}, FLOAT{8, 4};
inline constexpr Element DATE{11, 7}, TIME_OF_DAY{12, 6}, TIME_DIFFERENCE{13, 6}, TIME{21, 8};
constexpr Element text(std::uint16_t length) {
    return {9, length};
}
constexpr Element octets(std::uint16_t length) {
    return {10, length};
}
constexpr Element bits(std::uint16_t length) {
    return {14, length};
}

struct Structure {
    std::uint16_t index;
    std::initializer_list<Element> elements;
};

struct Shape {
    FmsObject code;
    Element element{};                    ///< of a simple variable or an array; a domain's octets
    const Structure* structure = nullptr; ///< of a record

    /// Calls `visit` with every single element.
    template <typename Visit>
    constexpr void forEach(Visit visit) const {
        for (const Element& run :
             structure ? std::span(structure->elements) : std::span(&element, 1))
            for (std::uint8_t i = 0; i < run.times; ++i)
                visit(run);
    }
    constexpr std::size_t size() const {
        std::size_t sum = 0;
        forEach([&sum](const Element& each) { sum += each.length; });
        return sum;
    }
};

constexpr Shape simple(Element element) {
    return {FmsObject::SimpleVariable, element};
}
constexpr Shape array(Element elements) {
    return {FmsObject::Array, elements};
}
constexpr Shape domain(std::uint16_t length) {
    return {FmsObject::Domain, octets(length)};
}
consteval Shape recordIn(std::span<const Structure> structures, std::uint16_t index) {
    for (const Structure& structure : structures)
        if (structure.index == index)
            return {FmsObject::Record, {}, &structure};
    throw "the dictionary has no such structure";
}

// --- objects -------------------------------------------------------------------------------------

/// What a read or a write is about, after the checks against the object's shape.
struct Access {
    std::uint16_t index;
    std::uint16_t place;   ///< among the objects of the row
    std::uint8_t subindex; ///< 0: the whole object
    std::size_t offset;    ///< of that element
    std::size_t size;      ///< of the whole object
    Bytes data;            ///< to write, as long as what they replace

    /// The value as the write would leave it.
    template <typename Record>
    Record appliedTo(Record value) const {
        std::ranges::copy(data, memoryOf(value).data() + offset);
        return value;
    }
};

/// Appends the whole value.
using ReadMethod = Refusal (*)(const Access& access, ByteWriter& value);
using WriteMethod = Refusal (*)(const Access& access);

struct Object {
    IndexRange indexes;
    Shape shape;
    ReadMethod read = nullptr;   ///< none for a domain
    WriteMethod write = nullptr; ///< none: read only
    /// For a row whose last objects come and go: how many there are now.
    std::size_t (*present)() = nullptr;
};

// The methods of objects that are plain variables; those of one row lie one behind the other.
template <auto& Values>
Refusal load(const Access& access, ByteWriter& value) {
    value.bytes(hse::bytesOf(Values).subspan(access.place * access.size, access.size));
    return DONE;
}
template <auto& Values>
Refusal store(const Access& access) {
    auto* values = reinterpret_cast<std::uint8_t*>(&Values);
    std::ranges::copy(access.data, values + access.place * access.size + access.offset);
    return DONE;
}

/// The row of as many objects as the variable holds.
template <auto& Values>
consteval Object variable(std::uint16_t first, Shape shape, WriteMethod write = nullptr) {
    if (sizeof Values % shape.size() != 0)
        throw "the variable has another shape";
    const auto count = static_cast<std::uint16_t>(sizeof Values / shape.size());
    return {{first, count}, shape, load<Values>, write};
}

/// Indexes that are neither standard data types, structures, objects nor blocks are null objects.
struct Dictionary {
    std::uint16_t lowestWritable;
    std::uint16_t highest;
    // What its header tells hosts.
    std::uint16_t types;
    IndexRange staticObjects;
    IndexRange variableLists;

    std::span<const Structure> structures;
    std::span<const Object> objects;
};
extern const Dictionary kManagementVfd;
extern const Dictionary kFunctionBlockVfd;

/// Whether no index is declared twice; for a static_assert behind the tables.
consteval bool ascend(std::span<const Structure> structures, std::span<const Object> objects) {
    unsigned next = 0;
    const auto follows = [&next](IndexRange range) {
        return std::exchange(next, range.first + range.count) <= range.first;
    };
    return std::ranges::all_of(structures, [&](auto& row) { return follows({row.index}); }) &&
           std::ranges::all_of(objects, follows, &Object::indexes);
}

} // namespace shell
