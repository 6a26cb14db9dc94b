// The declaration of a block type's parameters: one row each, in the order of their relative
// indexes.
//
//     parameter<&PidStatic::gain>(names::GAIN, any, VIEW_4)
//
// A row names the member that holds the parameter; its data type, area and default follow from the
// member. With the rule for writes, the views and the role it says everything about the parameter:
// reading, writing with its checks, static revision and update events, views, object descriptions,
// and the lists of inputs, outputs and alarms are derived from it.
#pragma once

#include <blocks/Block.h>
#include <blocks/Words.h>
#include <blocks/names/Common.h>

#include <concepts>
#include <span>
#include <utility>

namespace blocks {

// --- data types ----------------------------------------------------------------------------------

enum class ObjectCode : std::uint8_t { Simple = 7, Array = 8, Record = 9 };

/// The simple FF data types.
enum SimpleTypeIndex : std::uint8_t {
    TYPE_BOOLEAN = 1,
    TYPE_INTEGER8 = 2,
    TYPE_INTEGER16 = 3,
    TYPE_INTEGER32 = 4,
    TYPE_UNSIGNED8 = 5,
    TYPE_UNSIGNED16 = 6,
    TYPE_UNSIGNED32 = 7,
    TYPE_FLOAT = 8,
    TYPE_VISIBLE_STRING = 9,
    TYPE_OCTET_STRING = 10,
    TYPE_DATE = 11,
    TYPE_TIME_OF_DAY = 12,
    TYPE_TIME_DIFFERENCE = 13,
    TYPE_BIT_STRING = 14,
    TYPE_TIME_VALUE = 21,
};

/// A value of a simple type with which no block computes.
template <SimpleTypeIndex Index, std::size_t Size>
struct Opaque {
    std::array<std::uint8_t, Size> octets;
};

/// An array of floats of which every subindex but those of its points names all points.
template <std::size_t Count>
struct Points : std::array<befloat, Count> {};

/// A data type of the object dictionary.
struct DataType {
    ObjectCode code;
    std::uint16_t index; ///< FF data type or data structure
    std::uint16_t size;
    std::span<const std::uint16_t> elements; ///< sizes of elements 1..n; none for a simple variable
    std::span<const std::uint8_t> elementTypes; ///< their FF data types
    bool wholeByDefault = false; ///< a subindex that names no element names the whole

    struct Range {
        std::uint16_t offset;
        std::uint16_t size; ///< 0: no such element
    };
    /// Where the bytes of a subindex lie: 1..n one element, 255 the whole. A simple variable has no
    /// elements and answers every subindex from 0 to 255 with itself.
    constexpr Range range(std::uint8_t subindex) const {
        if (subindex == 0 || subindex > elements.size())
            return {0, subindex == 255 || elements.empty() || wholeByDefault ? size
                                                                             : std::uint16_t{0}};
        std::uint16_t offset = 0;
        for (std::uint8_t i = 0; i + 1 < subindex; ++i)
            offset = static_cast<std::uint16_t>(offset + elements[i]);
        return {offset, elements[subindex - 1]};
    }
};

/// The data type of a member; a new record type adds its specialisation.
template <typename T>
struct TypeOf;

template <SimpleTypeIndex Index, typename T>
struct SimpleType {
    static constexpr DataType value{ObjectCode::Simple, Index, sizeof(T), {}, {}};
};
template <>
struct TypeOf<std::int8_t> : SimpleType<TYPE_INTEGER8, std::int8_t> {};
template <>
struct TypeOf<be16s> : SimpleType<TYPE_INTEGER16, be16s> {};
template <>
struct TypeOf<be32s> : SimpleType<TYPE_INTEGER32, be32s> {};
template <>
struct TypeOf<std::uint8_t> : SimpleType<TYPE_UNSIGNED8, std::uint8_t> {};
template <>
struct TypeOf<be16> : SimpleType<TYPE_UNSIGNED16, be16> {};
template <>
struct TypeOf<be32> : SimpleType<TYPE_UNSIGNED32, be32> {};
template <>
struct TypeOf<befloat> : SimpleType<TYPE_FLOAT, befloat> {};
template <>
struct TypeOf<bits8> : SimpleType<TYPE_BIT_STRING, bits8> {};
template <>
struct TypeOf<bits16> : SimpleType<TYPE_BIT_STRING, bits16> {};
template <>
struct TypeOf<be64> : SimpleType<TYPE_TIME_VALUE, be64> {};
template <std::size_t N>
struct TypeOf<Text<N>> : SimpleType<TYPE_OCTET_STRING, Text<N>> {};
template <SimpleTypeIndex Index, std::size_t N>
struct TypeOf<Opaque<Index, N>> : SimpleType<Index, Opaque<Index, N>> {};

/// Of a record T, by the types of its members.
template <std::uint16_t Index, typename T, typename... Elements>
struct RecordType {
    static constexpr std::uint16_t sizes[] = {sizeof(Elements)...};
    static constexpr std::uint8_t types[] = {TypeOf<Elements>::value.index...};
    static constexpr DataType value{ObjectCode::Record, Index, sizeof(T), sizes, types};
    static_assert((sizeof(Elements) + ...) == sizeof(T));
};
template <>
struct TypeOf<BlockHeader>
    : RecordType<166, BlockHeader, Opaque<TYPE_VISIBLE_STRING, 32>, be32, be32, be16, be16, be16,
                 be32, be32, be16, be32, be32, std::uint8_t, std::uint8_t> {};
template <>
struct TypeOf<FloatStatus> : RecordType<65, FloatStatus, std::uint8_t, befloat> {};
template <>
struct TypeOf<DiscreteStatus> : RecordType<66, DiscreteStatus, std::uint8_t, std::uint8_t> {};
template <>
struct TypeOf<Scale> : RecordType<68, Scale, befloat, befloat, be16, std::int8_t> {};
template <>
struct TypeOf<ModeBlock> : RecordType<69, ModeBlock, bits8, bits8, bits8, bits8> {};
template <>
struct TypeOf<Permissions> : RecordType<70, Permissions, bits8, bits8> {};
template <>
struct TypeOf<FloatAlarm>
    : RecordType<71, FloatAlarm, std::uint8_t, std::uint8_t, be64, be16, befloat> {};
template <>
struct TypeOf<DiscreteAlarm>
    : RecordType<72, DiscreteAlarm, std::uint8_t, std::uint8_t, be64, be16, std::uint8_t> {};
template <>
struct TypeOf<UpdateEvent>
    : RecordType<73, UpdateEvent, std::uint8_t, std::uint8_t, be64, be16, be16> {};
template <>
struct TypeOf<AlarmSummary> : RecordType<74, AlarmSummary, bits16, bits16, bits16, bits16> {};
template <>
struct TypeOf<FloatSimulation>
    : RecordType<82, FloatSimulation, std::uint8_t, befloat, std::uint8_t, befloat, std::uint8_t> {
};
template <>
struct TypeOf<DiscreteSimulation> : RecordType<83, DiscreteSimulation, std::uint8_t, std::uint8_t,
                                               std::uint8_t, std::uint8_t, std::uint8_t> {};

template <typename T, std::size_t N, bool WholeByDefault>
struct ArrayType {
    static_assert(TypeOf<T>::value.code == ObjectCode::Simple);
    static constexpr auto sizes = allOf<N, std::uint16_t>(sizeof(T));
    static constexpr auto types = allOf<N, std::uint8_t>(TypeOf<T>::value.index);
    static constexpr DataType value{ObjectCode::Array, types[0], sizeof(T) * N, sizes, types,
                                    WholeByDefault};
};
template <typename T, std::size_t N>
struct TypeOf<std::array<T, N>> : ArrayType<T, N, false> {};
template <std::size_t N>
struct TypeOf<Points<N>> : ArrayType<befloat, N, true> {};

// --- rows ----------------------------------------------------------------------------------------

enum View : std::uint8_t { VIEW_1 = 1, VIEW_2 = 2, VIEW_3 = 4, VIEW_4 = 8 };

/// What links and alerts may do with a parameter.
enum class Role : std::uint8_t {
    None,
    Input,  ///< may be the target of a link or subscription
    Output, ///< may be the source of a link or published
};

/// The kind of alert that an alarm or event parameter reports.
enum class Alert : std::uint8_t {
    None = 0,
    Lo = 1,
    Hi = 2,
    LoLo = 3,
    HiHi = 4,
    DvLo = 5,
    DvHi = 6,
    Discrete = 7,
    Block = 8,
    Update = 9,
    Write = 10,
    DeviceStatus = 20,
};

struct BlockWrite;
enum FBWriteResult : std::uint8_t;
/// Checks a write and stores the value; answers an FBWriteResult.
using WriteRule = FBWriteResult (*)(BlockWrite& write);

/// Tells areas, members and their elements apart at compile time; 0 is none.
using Identity = std::uint64_t;

struct Parameter {
    ParameterName name;
    const DataType* type;
    bool isStatic; ///< a successful write raises ST_REV
    /// The parameter's bytes. For a value that is computed when it is asked for, the function
    /// brings it up to date first.
    std::uint8_t* (*place)(const Block& block, std::uint16_t relativeIndex);
    WriteRule write;
    std::uint8_t views = 0;
    Identity area = 0; ///< with `member`, for the checks of a declaration
    Identity member = 0;
    Role role = Role::None;
    Alert alert = Alert::None;
    ParameterName priority = names::BLOCK; ///< the alarm's priority parameter, BLOCK for none
    bool needsReports = true;    ///< hosts are told of it only with Reports in FEATURE_SEL
    const char* words = nullptr; ///< for its values, as Words.h has them

    constexpr Parameter as(Role newRole) const {
        Parameter result = *this;
        result.role = newRole;
        return result;
    }
    constexpr Parameter in(int newViews) const {
        Parameter result = *this;
        result.views = static_cast<std::uint8_t>(newViews);
        return result;
    }
    constexpr Parameter reports(Alert kind, ParameterName priorityName = names::BLOCK) const {
        Parameter result = *this;
        result.alert = kind;
        result.priority = priorityName;
        return result;
    }
    /// Hosts are told by the priority alone, whatever FEATURE_SEL has.
    constexpr Parameter withoutReports() const {
        Parameter result = *this;
        result.needsReports = false;
        return result;
    }
    /// Its values, or their bits, are those of an enumeration, whose words people are told. Names
    /// that have many rows are in SharedWords.cpp instead.
    template <typename Enum>
    constexpr Parameter means() const {
        Parameter result = *this;
        result.words = wordsOf<Enum>;
        return result;
    }
};

/// The words for its values, or null.
const char* wordsFor(const Parameter& parameter);

namespace parameters {

/// A hash of the type's name.
template <typename T>
consteval Identity identify() {
    Identity hash = 0;
    for (const char character : std::string_view(__PRETTY_FUNCTION__))
        hash = hash * 131 + static_cast<unsigned char>(character);
    return hash;
}
template <typename Area>
inline constexpr Identity areaIdentity = identify<Area>();
template <auto Member, std::size_t Index = 0>
inline constexpr Identity memberIdentity =
    identify<std::integral_constant<decltype(Member), Member>>() + Index;

template <typename Area, typename T>
T memberType(T Area::*);
template <typename Area, typename T>
Area areaType(T Area::*);

/// The area of a block that has the given member.
template <typename Area>
Area& areaOf(const Block& block) {
    if constexpr (std::derived_from<Area, BlockStatic>)
        return static_cast<Area&>(block.staticArea);
    else
        return static_cast<Area&>(block.dynamicArea);
}
/// The member itself, in the instance.
template <auto Member>
auto& memberOf(const Block& block) {
    return areaOf<decltype(areaType(Member))>(block).*Member;
}

} // namespace parameters

/// A parameter kept in a member of the block's static or dynamic area.
template <auto Member>
constexpr Parameter parameter(ParameterName name, WriteRule write, int views = 0) {
    using namespace parameters;
    return {name,
            &TypeOf<decltype(memberType(Member))>::value,
            std::derived_from<decltype(areaType(Member)), BlockStatic>,
            [](const Block& block, std::uint16_t) {
                return reinterpret_cast<std::uint8_t*>(&memberOf<Member>(block));
            },
            write,
            static_cast<std::uint8_t>(views),
            areaIdentity<decltype(areaType(Member))>,
            memberIdentity<Member>};
}

/// Element `Index` of a member that is an array, as a parameter of its own.
template <auto Member, std::size_t Index>
constexpr Parameter element(ParameterName name, WriteRule write, int views = 0) {
    using namespace parameters;
    using Element = typename decltype(memberType(Member))::value_type;
    static_assert(Index < std::tuple_size_v<decltype(memberType(Member))>);
    return {name,
            &TypeOf<Element>::value,
            std::derived_from<decltype(areaType(Member)), BlockStatic>,
            [](const Block& block, std::uint16_t) {
                return reinterpret_cast<std::uint8_t*>(&memberOf<Member>(block)[Index]);
            },
            write,
            static_cast<std::uint8_t>(views),
            areaIdentity<decltype(areaType(Member))>,
            memberIdentity<Member, Index>};
}

/// A parameter of type T that lies outside the block's areas or is computed when it is asked for.
template <typename T, T& (*Place)(const Block& block, std::uint16_t relativeIndex)>
constexpr Parameter elsewhere(ParameterName name, bool isStatic, WriteRule write, int views = 0) {
    return {name,
            &TypeOf<T>::value,
            isStatic,
            [](const Block& block, std::uint16_t relativeIndex) {
                return reinterpret_cast<std::uint8_t*>(&Place(block, relativeIndex));
            },
            write,
            static_cast<std::uint8_t>(views)};
}

/// The elements of a member that is an array, from `First` on, as one row for each name.
template <auto Member, std::size_t First = 0, std::size_t Count>
constexpr auto elements(const ParameterName (&names)[Count], WriteRule write, int views = 0,
                        Role role = Role::None) {
    return [&]<std::size_t... I>(std::index_sequence<I...>) {
        return std::array{element<Member, First + I>(names[I], write, views).as(role)...};
    }(std::make_index_sequence<Count>{});
}

/// Rows and groups of rows, joined. A comma behind the last one keeps the formatter from packing
/// them into lines.
template <std::size_t Count>
struct Rows : std::array<Parameter, Count> {
    template <typename... Parts>
    constexpr Rows(const Parts&... parts) : std::array<Parameter, Count>{} {
        auto next = this->begin();
        const auto add = [&next]<typename Part>(const Part& part) {
            if constexpr (std::same_as<Part, Parameter>)
                *next++ = part;
            else
                for (const Parameter& row : part)
                    *next++ = row;
        };
        (add(parts), ...);
    }
};
template <typename... Parts>
Rows(const Parts&...) -> Rows<(sizeof(Parts) + ...) / sizeof(Parameter)>;

} // namespace blocks
