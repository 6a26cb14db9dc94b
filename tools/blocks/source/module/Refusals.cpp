/*
 * Finds out why a module refused a value, and adds the reason to the refusal. The module answers
 * just with an error code, so explain reads the blocks again and reasonFor picks, by the parameter
 * that was written, the check that fits: mode, channel, rack modules, scale or link. Each check
 * compares the value with what the module holds now and answers a text, or an empty one if it
 * finds no reason. Nothing is written, and a failure while looking leaves the refusal as it was.
 */
#include "module/Refusals.h"

#include "module/Wiring.h"
#include "text/Bindings.h"
#include <blocks/names/Common.h>
#include <rackio/ModuleAreas.h>
#include <rackio/Temperature.h>

namespace hsehost {
namespace {

using namespace blocks::names;

/// Why the block refuses a target mode. In a target, the modes above Auto stand beside Auto.
std::string reasonOfMode(Session& session, const Block& block, const Buffer& value) {
    const Item permittedModes = parseItem(*block.type, "MODE_BLK.PERMITTED");
    const Buffer permitted = session.read(block.objectOf(permittedModes));
    const blocks::bits8 target = answered<blocks::bits8>(value);
    const blocks::bits8 withAuto = static_cast<std::uint8_t>(target | blocks::AUTO);
    // Comes first, so that the advice below is not given for a mode that the block does not permit
    // at all.
    if (target & ~answered<blocks::bits8>(permitted))
        return "the block's modes are " + textOf(permittedModes, permitted);
    // A number below AUTO lacks the bit of Auto. The advice is the same target with that bit
    // added, so Cas alone is answered with Cas and Auto.
    return target < blocks::AUTO ? "write it as " + textOf(permittedModes, bytesOf(withAuto))
                                 : "these modes do not go together";
}

/// Why an HC block refuses the modules of a rack. The racks are written one after the other.
std::string reasonOfTypes(Session& session, const Block& block, const Buffer& value) {
    // Counts the HART modules in all racks that the block declares, with the values it has now, as
    // the refused one was not taken.
    std::ptrdiff_t modules = 0;
    for (const blocks::Parameter& parameter : block.type->parameters)
        if (declaresModules(parameter))
            modules += std::ranges::count_if(session.read(block.objectOf(parameter.name.text)),
                                             isHartType);
    // The limit is a reason only if the refused value has a HART module itself; a rack without one
    // must have been refused for something else.
    const bool full = modules >= IO_HART_MODULES && std::ranges::any_of(value, isHartType);
    return full ? "the blocks use " + std::to_string(IO_HART_MODULES) +
                      " HART modules already; take one out of its slot first"
                : "";
}

std::string reasonOfChannel(Session& session, const Application& all, const Block& block,
                            std::uint16_t number) {
    const IOChannel channel(number);
    if (!channel.inRack() || channel.slot >= IO_LOCAL_SLOTS)
        return "the rack has no such slot";
    // One pass over the blocks finds both the type of the module in the slot, which an HC block
    // declares, and the owner of the channel. Without an HC block the type stays IO_NONE.
    std::uint8_t type = IO_NONE;
    std::string owner;
    for (const Block& other : all.blocks()) {
        if (other.type == blocks::FunctionInfoAccess(blocks::HC_TYPE))
            type = session.read(other.slot(channel.rack, channel.slot).object).at(0);
        // Only blocks of the same kind compete for a channel: a transducer block and a function
        // block may both name it.
        if (owner.empty() && other.index != block.index &&
            isTransducer(*other.type) == isTransducer(*block.type) &&
            channelOf(session, other) == number)
            owner = other.tag;
    }
    // A module that does not suit the block is told before an owner, as freeing the channel would
    // not help then.
    if (const std::string misfit = misfitOf(*block.type, channel, type); !misfit.empty())
        return misfit;
    if (!owner.empty())
        return "the channel belongs to " + owner;
    // Here the type fits and no block of the same kind has the channel, so the text names the
    // causes that are left.
    return moduleIn(channel, type) + " has no such point for " + block.type->mnemonic +
           " blocks, or another block or the ladder has it";
}

/// Why an input or output refuses the scale of its signal, or of its sensor.
std::string reasonOfScale(Session& session, const Application& all, const Variable& variable,
                          std::uint16_t units) {
    const std::uint16_t channel = channelOf(session, *all.owner(variable.object.index));
    // The sensor types are numbered by the channel's point, so point 3 is described by
    // SENSOR_TYPE_3 of the temperature block on the same module.
    const std::string name = "SENSOR_TYPE_" + std::to_string(IOChannel(channel).point);
    for (const Block& other : all.blocks())
        if (measuresTemperatures(*other.type) && shareModule(channelOf(session, other), channel))
            if (const TempSensor* const sensor =
                    findTempSensor(session.read<std::uint8_t>(other.objectOf(name))))
                return "the sensor's scale is " +
                       textOf(*variable.item,
                              bytesOf(blocks::Scale{sensor->limits.high, sensor->limits.low,
                                                    sensor->unit, 2}));
    // Without a known sensor only the units can be judged. If they are those of a signal, the
    // cause is not known, and no text is better than a wrong one.
    return units == MILLIAMPERE || units == VOLT
               ? ""
               : "its units are those of the signal: 1211 for mA, 1240 for V";
}

/// Why a block refuses a value; empty where the module shows no reason.
std::string reasonFor(Session& session, const Application& all, const Variable& variable,
                      const Buffer& value) {
    // The owner is used unchecked here; explain has made sure that there is one.
    const Block& block = *all.owner(variable.object.index);
    const blocks::Parameter& parameter = *variable.item->parameter;
    // Element 0 is the whole parameter and 1 its target. Both begin with the byte that
    // reasonOfMode reads.
    if (parameter.name == MODE_BLK && variable.item->element <= 1)
        return reasonOfMode(session, block, value);
    const bool namesChannel = isBinding(*variable.item) || parameter.name == STRATEGY;
    // A channel number has two bytes; a value of another size cannot be read as one.
    if (namesChannel && value.size() == sizeof(be16))
        return reasonOfChannel(session, all, block, answered<be16>(value));
    if (declaresModules(parameter))
        return reasonOfTypes(session, block, value);
    // Only the whole scale is decoded, as a single element does not have the units in that place.
    if (parameter.name == XD_SCALE && variable.item->element == 0)
        return reasonOfScale(session, all, variable, answered<blocks::Scale>(value).units);
    // Comes last, as it needs all links of the module to be read.
    const auto isItsLink = [&](const auto& link) {
        return inputOf(link.second) == variable.object.index;
    };
    return parameter.role == blocks::Role::Input && std::ranges::any_of(all.readLinks(), isItsLink)
               ? "a link feeds the input"
               : "";
}

} // namespace

void explain(Refusal& refusal, Session& session, const Variable& variable, const Buffer& value) {
    // Other codes, and variables without a known item, are left alone: the checks need the item
    // and explain only this kind of refusal.
    if (!variable.item || !refusal.is(blocks::WRITE_BAD_INDEX))
        return;
    try {
        const Application application(session);
        // An object outside all blocks has no owner and gets no reason. This check has to stay in
        // front of reasonFor.
        if (application.owner(variable.object.index))
            refusal.explain(reasonFor(session, application, variable, value));
    } catch (const Failure&) { // the refusal is what counts
    }
}

} // namespace hsehost
