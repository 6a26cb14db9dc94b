/*
 * Judges from a block type's parameters whether its output follows its input, and makes such a
 * block go on from a given value. The lookups share one search for a sole analog parameter, where
 * 0 means there is none to use. A restart keeps its progress in the site's notes, so that an
 * interrupted one can be recognised.
 */
#include "download/Filters.h"

#include <blocks/names/Control.h>

namespace hsehost {

using blocks::Role;
using namespace blocks::names;

namespace {

/// The relative index of a type's only analog input or output; 0 for none or several.
std::uint16_t onlyAnalog(const blocks::BlockType& type, Role role) {
    std::uint16_t found = 0;
    for (std::uint16_t i = blocks::COMMON_PARAMETERS; const auto* parameter = type.find(i); ++i)
        if (parameter->role == role &&
            parameter->type == &blocks::TypeOf<blocks::FloatStatus>::value) {
            if (found != 0)
                return 0;
            found = i;
        }
    return found;
}

/// Its inputs are a measurement and what else tells of that.
bool isDeadTime(const blocks::BlockType& type) {
    return type.indexOf(PRED_SELECTOR) != 0;
}

} // namespace

bool isFilter(const blocks::BlockType& type) {
    return onlyAnalog(type, Role::Input) != 0 && onlyAnalog(type, Role::Output) != 0;
}

bool handsOn(const blocks::BlockType& type) {
    return isFilter(type) || isDeadTime(type);
}

// The type needs exactly one analog parameter in this role: otherwise the offset is 0 and the
// result is the block's own index.
std::uint32_t endOf(const Block& filter, Role role) {
    return filter.index + onlyAnalog(*filter.type, role);
}

std::uint32_t followerOf(const Block& block, std::uint32_t index) {
    const blocks::BlockType& type = *block.type;
    const auto input = static_cast<std::uint16_t>(index - block.index);
    std::uint16_t follower = 0;
    // An absent name has index 0, so `max` picks the variant that the type has. With CAS_IN at 18
    // and SP at 8, index 418 of a block at 400 gives 408.
    if (input == std::max(type.indexOf(CAS_IN), type.indexOf(CAS_IN_D)))
        follower = std::max(type.indexOf(SP), type.indexOf(SP_D));
    else if (isDeadTime(type) ? input != type.indexOf(DELAY_TIME)
                              : input == onlyAnalog(type, Role::Input))
        follower = onlyAnalog(type, Role::Output);
    return follower != 0 ? block.index + follower : 0;
}

void restart(const Site& site, const Block& filter, Bytes value) {
    const bool isNew = site.notes.stateOf(filter) == State::HalfMade;
    if (!site.notes.waitsFor(filter) && readModes(site.session, filter).target != blocks::AUTO)
        return;
    // The note comes before the mode change: if a later step throws, it still tells that AUTO has
    // to come back. A half-made block stays noted as such throughout.
    site.notes.set(filter, isNew ? State::HalfMade : State::Waiting, blocks::AUTO);
    try {
        writeTarget(site.session, filter, waitingModeOf(blocks::AUTO));
        site.session.write(application(endOf(filter, Role::Output), VALUE), value);
    } catch (const Refusal&) { // it may not be in Man
    }
    writeTarget(site.session, filter, blocks::AUTO);
    site.notes.set(filter, isNew ? State::HalfMade : State::Settled);
}

} // namespace hsehost
