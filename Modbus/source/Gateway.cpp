#include "Gateway.h"

#include <blocks/FBAccess.h>

namespace modbus {

std::vector<listFFTag> monitoredTags;

namespace {

using namespace blocks;

constexpr std::uint16_t MODE_BLK_INDEX = 5;

/// How the values of one type are numbered.
struct Numbering {
    ElementType type;
    std::size_t first; ///< reference in local map 0
    std::size_t step;

    static constexpr std::size_t OF_A_MAP = 40;
    std::uint16_t reference(std::size_t instance, std::size_t position) const {
        return static_cast<std::uint16_t>(first + OF_A_MAP * instance + step * position);
    }
};
constexpr Numbering FLOATS{ElementType::Float, 42601, 2};
constexpr Numbering INTEGERS{ElementType::Integer, 42617, 2};
constexpr Numbering BOOLEANS{ElementType::Boolean, 2601, 1};

void insert(std::uint8_t instance, const Numbering& numbering, std::size_t position,
            ParameterId id) {
    if (id.subindex == 0 && id.relativeIndex != MODE_BLK_INDEX)
        id.subindex = SUB_WHOLE;
    monitoredTags.push_back({numbering.reference(instance, position), id, ucLocMapSS[instance],
                             instance, numbering.type});
}

void insertAll(std::uint8_t instance, const Numbering& numbering,
               std::span<const ParameterId> ids) {
    for (std::size_t position = 0; position < ids.size(); ++position)
        if (ids[position].relativeIndex != 0)
            insert(instance, numbering, position, ids[position]);
}

void buildlist_MBSS(std::uint8_t instance, const MbssStatic& block) {
    insertAll(instance, FLOATS, block.floatIds);
    insertAll(instance, INTEGERS, block.integerIds);
    insertAll(instance, BOOLEANS, block.booleanIds);
    insert(instance, INTEGERS, block.integerIds.size(), {block.header.tag, COMM_STATUS_INDEX, 0});
}

} // namespace

void BuildList() {
    monitoredTags.clear();
    for (std::uint8_t instance = 0; instance < LOCAL_MAPS; ++instance) {
        const std::uint8_t slot = ucLocMapSS[instance];
        if (!isOccupied(slot) || sBlockInfoStatic[slot].type != MBSS_TYPE)
            continue;
        buildlist_MBSS(instance, static_cast<const MbssStatic&>(blockAt(slot).staticArea));
        writeInternally(slot, RECONFIGURED_INDEX, std::uint8_t{0});
    }
}

void MbssGetValue(MbssDynamic& values, const MbssStatic& block) {
    std::uint16_t statusBit = 1;
    const auto fill = [&](const Numbering& numbering, auto& places, auto convert) {
        for (std::size_t position = 0; position < places.size(); ++position, statusBit <<= 1) {
            const auto tag =
                std::ranges::find(monitoredTags, numbering.reference(block.localModMap, position),
                                  &listFFTag::reference);
            if (tag != monitoredTags.end() && tag->instance == block.localModMap && tag->value) {
                places[position] = convert(*tag->value);
                values.commStatus.set(statusBit, false);
            }
        }
    };
    fill(FLOATS, values.floats, [](std::uint32_t bits) { return std::bit_cast<float>(bits); });
    fill(INTEGERS, values.integers, [](std::uint32_t bits) { return bits; });
    fill(BOOLEANS, values.booleans, [](std::uint32_t bits) { return std::uint8_t(bits); });
}

} // namespace modbus
