// How hosts see parameters and views: object code, data type, and the identifiers under which the
// device description explains them. Everything follows from the declarations of the block types.

#include <blocks/FBAccess.h>

#include <limits>

namespace blocks {

namespace {

struct Identifiers {
    be32 member;
    be32 item;
};

/// Bases of the identifiers: a parameter's number in the device description is added.
constexpr Identifiers PARAMETER{0xC0010000, 0x80020000};
/// Of the parameters that are decided at run time; their place behind the fixed ones is added.
constexpr Identifiers RUN_TIME_PARAMETER{0x40020541, 0x0002090A};
constexpr std::uint32_t VIEW_MEMBER = 0xC00101A0;

/// The block header's item lies behind a standard block's own; the maker's blocks share theirs.
std::uint32_t headerItem(const BlockType& type) {
    return type.ddItem & 0x80000000 ? type.ddItem + 7 : type.ddItem;
}

bool isAtRunTime(const BlockType& type, std::uint16_t relativeIndex) {
    return relativeIndex >= COMMON_PARAMETERS + type.parameters.size();
}

Identifiers identifiers(const BlockType& type, std::uint16_t relativeIndex) {
    const auto numbered = [](const Identifiers& base, std::size_t n) {
        const auto number = static_cast<std::uint32_t>(n);
        return Identifiers{base.member + number, base.item + number};
    };
    if (relativeIndex == 0)
        return {0, headerItem(type)};
    if (isAtRunTime(type, relativeIndex))
        return numbered(RUN_TIME_PARAMETER,
                        relativeIndex - COMMON_PARAMETERS - type.parameters.size());
    return numbered(PARAMETER, type.find(relativeIndex)->name.number);
}

/// What every long form says of access: any password, all groups, all rights.
struct Protection {
    std::uint8_t password = 0xFF;
    std::uint8_t accessGroups = 0xFF;
    be16 accessRights = 0xFFFF;
};
constexpr be32 NO_ADDRESS = 0xFFFFFFFF;

/// What the maker adds to every long form.
struct Extension {
    std::uint8_t length = 9;
    char use = 'C'; ///< of a run-time parameter 'I' for an input, 'O' for an output
    Identifiers identifiers;
};
static_assert(sizeof(Extension) == 10);

void describe(ByteWriter& out, const BlockType& type, std::uint16_t relativeIndex, bool longForm) {
    const Parameter& parameter = *type.find(relativeIndex);
    const DataType& data = *parameter.type;
    out.put(static_cast<std::uint8_t>(data.code)).put(be16{data.index});
    if (data.code == ObjectCode::Simple)
        out.put(be16{data.size});
    if (data.code == ObjectCode::Array)
        out.put(static_cast<std::uint8_t>(data.elements[0]))
            .put(static_cast<std::uint8_t>(data.elements.size()));
    if (!longForm)
        return;

    Extension extension{.identifiers = identifiers(type, relativeIndex)};
    std::size_t addresses = data.elements.size();
    if (isAtRunTime(type, relativeIndex)) {
        extension.use = parameter.role == Role::Input ? 'I' : 'O';
        addresses = 2;
    }
    out.put(Protection{});
    if (data.code != ObjectCode::Record)
        out.put(NO_ADDRESS);
    out.put(extension);
    if (data.code == ObjectCode::Record)
        for (std::size_t i = 0; i < addresses; ++i)
            out.put(NO_ADDRESS);
}

void describeView(ByteWriter& out, const BlockType& type, std::uint16_t base, unsigned view,
                  bool longForm) {
    constexpr std::uint8_t VARIABLE_LIST = 10;
    std::uint8_t count = 0;
    type.forEachInView(view, [&count](std::uint16_t) { ++count; });
    if (count == 0)
        return;
    out.put(VARIABLE_LIST).put(count);
    if (longForm)
        out.put(Protection{});
    out.put(std::uint8_t{0}); // not deletable
    type.forEachInView(
        view, [&](std::uint16_t i) { out.put(be16{static_cast<std::uint16_t>(base + i)}); });
    if (longForm)
        out.put(
            Extension{.identifiers = {VIEW_MEMBER + view,
                                      (type.viewItem ? type.viewItem : type.ddItem + 1) + view}});
}

} // namespace

std::optional<std::uint16_t> findMember(std::uint8_t slot, std::uint32_t ddMember) {
    if (!isOccupied(slot))
        return std::nullopt;
    const BlockType& type = blockAt(slot).type;
    for (std::uint16_t i = 0; type.find(i); ++i)
        if (identifiers(type, i).member == ddMember)
            return i;
    return std::nullopt;
}

std::span<std::uint8_t> FBGetOd(std::uint8_t slot, std::uint16_t relativeIndex, bool longForm,
                                std::span<std::uint8_t> room) {
    if (!isOccupied(slot))
        return {};
    const BlockType& type = blockAt(slot).type;
    ByteWriter out(room);
    const unsigned view = relativeIndex - type.parameterRoom();
    if (type.find(relativeIndex) && relativeIndex < GetBlockNrParam(sBlockInfoStatic[slot].type))
        describe(out, type, relativeIndex, longForm);
    else if (view < type.ownViews.size())
        describeView(out, type, FbsGetIdxFromPosAndRelIdx(slot, 0), view, longForm);
    const bool fits = out.good() && out.size() <= std::numeric_limits<std::uint8_t>::max();
    return room.first(fits ? out.size() : 0);
}

} // namespace blocks
