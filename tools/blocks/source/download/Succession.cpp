#include "download/Succession.h"

#include "download/Scales.h"
#include <blocks/names/Io.h>

namespace hsehost {
namespace {

using namespace blocks::names;

/// What the block of another type has had there.
struct Legacy {
    Item item;
    Buffer value;
    Line* line; ///< or null
};

/// Whether it tells that the block has just those alarms off that its type begins without. Nobody
/// has set that, and another type begins without others.
bool hasFirstAlarms(const Site& site, const Block& block, const Item& item) {
    const auto offIn = [](Bytes value) { return answered<blocks::AlarmSummary>(value).disabled; };
    return isOne(item, ALARM_SUM) && offIn(site.session.read(block.objectOf(item))) ==
                                         offIn(Sample(*block.type).value(item.relativeIndex));
}

/// First what the old block had otherwise than its lines, and then what has no line: also inputs
/// that have no source, which operators write, and the output of a transmitter. Out of service or
/// in Man the new one would have 0 there.
std::vector<Legacy> legaciesOf(const Block& before, Plan& plan) {
    std::vector<Legacy> legacies;
    for (Line& line : plan.lines)
        if (const auto former = itemIn(*before.type, line.item);
            line.isKnown && former && !isBinding(line.item) && !isMode(line.item))
            if (const Buffer present = lastingValueOf(plan, before, *former);
                overlaid(present, line.value) != present)
                legacies.push_back({line.item, present, &line});
    constexpr std::uint8_t VALUE = 2;
    const auto both = [&](auto is) { return is(*before.type) && is(*plan.block.type); };
    const bool areControllers = both(isController);
    const bool areTransmitters = both([](const blocks::BlockType& type) {
        return type.indexOf(CHANNEL) != 0 && type.indexOf(CAS_IN) == 0;
    });
    for (std::uint16_t i = 1; const auto* const parameter = plan.block.type->find(i); ++i) {
        const bool isValue = (areControllers && parameter->name == SP) ||
                             (areTransmitters && parameter->name == OUT);
        const Item item{parameter, i, isValue ? VALUE : std::uint8_t{0}};
        const std::optional<Item> former = itemIn(*before.type, item);
        const auto isNamed = [i](const Line& line) { return line.item.relativeIndex == i; };
        if (!former || isMode(item) || isBinding(item) || hasFirstAlarms(plan, before, *former) ||
            std::ranges::any_of(plan.lines, isNamed))
            continue;
        const bool isWrittenInput = parameter->role == blocks::Role::Input &&
                                    !plan.wiring.sourceOf(before.objectOf(*former).index);
        if (isValue || isSetByHosts(item) || isWrittenInput)
            legacies.push_back({item, lastingValueOf(plan, before, *former), nullptr});
    }
    return legacies;
}

} // namespace

std::optional<std::uint8_t> succeed(Plan& plan) {
    const Block& before = *plan.former;
    const std::vector<Legacy> legacies = legaciesOf(before, plan);
    // One may bound another, as SP_HI_LIM does SP. They are written again.
    bool hasWritten = true;
    for (int pass = 0; pass < PASSES && std::exchange(hasWritten, false); ++pass)
        for (const auto& [item, value, line] : legacies) {
            const Object object = plan.block.objectOf(item);
            if (plan.session.read(object) == value)
                continue;
            try {
                plan.session.write(object, value);
            } catch (const Refusal&) { // the types differ there: the file's value stays
                continue;
            }
            hasWritten = true;
            if (line)
                line->duty = Duty::Leave;
        }
    for (const Legacy& one : legacies)
        if (one.line && one.line->duty == Duty::Leave)
            plan.tellDifference(*one.line);
    requireSetpoint(plan, before);
    const std::uint8_t target = lastingTargetOf(plan, before);
    const bool stays = plan.mode() && !plan.hasNewTarget() && !(target & ~plan.block.type->modes);
    return stays ? std::optional(target) : std::nullopt;
}

} // namespace hsehost
