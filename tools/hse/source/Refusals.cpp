/*
 * Adds to a refused write the reason that the module itself does not tell. The explanation starts
 * from the block that owns the written object and picks a check by the parameter's name, kind or
 * role. Most checks read the module's present state through the session, so they cost further
 * requests and can fail themselves. An empty text means that no reason was found.
 */
#include "Refusals.h"

#include "Channels.h"
#include <blocks/names/Common.h>
#include <rackio/ModuleAreas.h>

namespace hsehost {
namespace {

using namespace blocks::names;

std::string slotOf(const IOChannel& channel) {
    return "slot " + std::to_string(channel.rack) + "." + std::to_string(channel.slot);
}
std::string moduleIn(const IOChannel& channel, std::uint8_t type) {
    return "the " + std::string(IO_TYPE_NAMES[type]) + " module in " + slotOf(channel);
}

/// A value that a block has refused.
struct Refused {
    // These are references only: explain builds the struct as a temporary and is done with it in
    // the same expression.
    Session& session;
    const Application& application;
    const Block& block;
    const Variable& variable;
    const Buffer& value;

    /// Empty where the module shows none.
    std::string reason() const {
        const Item& item = *variable.item;
        const blocks::Parameter& parameter = *item.parameter;
        if (parameter.name == MODE_BLK && item.element <= 1)
            return reasonOfMode();
        // A value of another size is not decoded as a channel, but goes on to the later checks.
        if (parameter.name == CHANNEL && value.size() == sizeof(be16))
            return reasonOfChannel(answered<be16>(value));
        if (declaresModules(parameter))
            return reasonOfTypes();
        if (parameter.name == XD_SCALE && item.element == 0)
            if (const std::uint16_t units = answered<blocks::Scale>(value).units;
                units != MILLIAMPERE && units != VOLT)
                return "its units are those of the signal: 1211 for mA, 1240 for V";
        return parameter.role == blocks::Role::Input && isLinked() ? "a link feeds the input" : "";
    }

    /// The modes above Auto stand beside it in a target.
    std::string reasonOfMode() const {
        const Item permittedModes = parseItem(*block.type, "MODE_BLK.PERMITTED");
        const Buffer permitted = session.read(block.objectOf(permittedModes));
        const blocks::bits8 target = answered<blocks::bits8>(value);
        const blocks::bits8 withAuto = static_cast<std::uint8_t>(target | blocks::AUTO);
        // Any bit outside the permitted ones is reason enough, so the answer lists what is
        // permitted.
        if (target & ~answered<blocks::bits8>(permitted))
            return "the block's modes are " + textOf(permittedModes, permitted);
        // Below AUTO in number means that Auto's own bit and all higher ones are missing. The hint
        // shows the same bits with Auto added; a target of 0 becomes Auto alone.
        return target < blocks::AUTO ? "write it as " + textOf(permittedModes, bytesOf(withAuto))
                                     : "these modes do not go together";
    }

    /// The racks are written one after the other.
    std::string reasonOfTypes() const {
        // Counts what the module holds now, over all parameters of the block that declare modules.
        // The refused value is not in that sum.
        std::ptrdiff_t modules = 0;
        for (const blocks::Parameter& parameter : block.type->parameters)
            if (declaresModules(parameter))
                modules += std::ranges::count_if(session.read(block.objectOf(parameter.name.text)),
                                                 isHartType);
        // The limit explains the refusal only if the refused value itself names a HART module.
        const bool full = modules >= IO_HART_MODULES && std::ranges::any_of(value, isHartType);
        return full ? "the blocks use " + std::to_string(IO_HART_MODULES) +
                          " HART modules already; take one out of its slot first"
                    : "";
    }

    /// The module that the HC block declares in the channel's slot.
    std::uint8_t declaredType(const IOChannel& channel) const {
        for (const Block& other : application.blocks())
            if (other.type == blocks::FunctionInfoAccess(blocks::HC_TYPE))
                return session.read(other.slot(channel.rack, channel.slot).object).at(0);
        // Without an HC block the slot counts as undeclared, which misfitOf turns into its first
        // answer.
        return IO_NONE;
    }
    const Block* otherWith(std::uint16_t channel) const {
        for (const Block& other : application.blocks())
            if (const std::uint16_t index = other.type->indexOf(CHANNEL))
                if (other.index != block.index &&
                    session.read<be16>(hsehost::application(other.index + index)) == channel)
                    return &other;
        return nullptr;
    }
    std::string reasonOfChannel(std::uint16_t number) const {
        const IOChannel channel(number);
        // The order matters: the slot must exist before its type is looked up, and misfitOf has
        // dealt with IO_NONE before moduleIn names the type. The last text is what remains when no
        // check has found anything.
        if (!channel.inRack() || channel.slot >= IO_LOCAL_SLOTS)
            return "the rack has no such slot";
        const std::uint8_t type = declaredType(channel);
        if (const std::string misfit = misfitOf(*block.type, channel, type); !misfit.empty())
            return misfit;
        if (const Block* other = otherWith(number))
            return "the channel belongs to " + other->tag;
        return moduleIn(channel, type) + " has no such point for " + block.type->mnemonic +
               " blocks, or another block or the ladder has it";
    }

    bool isLinked() const {
        return std::ranges::any_of(application.readLinks(), [this](const auto& entry) {
            return inputOf(entry.second) == variable.object.index;
        });
    }
};

} // namespace

std::string misfitOf(const blocks::BlockType& block, const IOChannel& channel,
                     std::uint8_t moduleType) {
    if (moduleType == IO_NONE)
        return "no HC block declares a module in " + slotOf(channel) + "; that comes first";
    const bool drives = drivesOutputs(block);
    // Only a module of purely the opposite direction is a misfit. One that getInOutType calls
    // neither IO_INPUT nor IO_OUTPUT passes for both sorts of block.
    if (getInOutType(moduleType) != (drives ? IO_INPUT : IO_OUTPUT))
        return {};
    return moduleIn(channel, moduleType) + " has only " + (drives ? "inputs" : "outputs");
}

void explain(Refusal& refusal, Session& session, const Variable& variable, const Buffer& value) {
    // Other refusals, and variables that are no item of a block, keep the text they have.
    if (!variable.item || !refusal.is(blocks::WRITE_BAD_INDEX))
        return;
    try {
        const Application application(session);
        if (const Block* block = application.owner(variable.object.index))
            refusal.explain(Refused{session, application, *block, variable, value}.reason());
    } catch (const Failure&) { // the refusal is what counts
    }
}

} // namespace hsehost
