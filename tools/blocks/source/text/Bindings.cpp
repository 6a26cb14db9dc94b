#include "text/Bindings.h"

#include <blocks/names/Io.h>
#include <rackio/ModuleAreas.h>

namespace hsehost {

using namespace blocks::names;

namespace {

std::string slotOf(const IOChannel& channel) {
    return "slot " + std::to_string(channel.rack) + "." + std::to_string(channel.slot);
}

} // namespace

bool isBinding(const Item& item) {
    return item.parameter->name == CHANNEL || item.parameter->name == RRSGP;
}

/// Only these have inputs beside their channel.
bool drivesOutputs(const blocks::BlockType& type) {
    return type.indexOf(CHANNEL) != 0 && hasInputs(type);
}

bool measuresTemperatures(const blocks::BlockType& type) {
    return type.indexOf(VALUE_RANGE_0) != 0;
}

bool hasLoop(const blocks::BlockType& type) {
    return type.indexOf(RRSGP) != 0;
}

bool isTransducer(const blocks::BlockType& type) {
    return hasLoop(type) || measuresTemperatures(type);
}

std::string moduleIn(const IOChannel& channel, std::uint8_t type) {
    return "the " + std::string(IO_TYPE_NAMES[type]) + " module in " + slotOf(channel);
}

std::string misfitOf(const blocks::BlockType& block, const IOChannel& channel,
                     std::uint8_t moduleType) {
    if (moduleType == IO_NONE)
        return "no HC block declares a module in " + slotOf(channel) + "; that comes first";
    const bool drives = drivesOutputs(block);
    if (hasLoop(block) || getInOutType(moduleType) != (drives ? IO_INPUT : IO_OUTPUT))
        return {};
    return moduleIn(channel, moduleType) + " has only " + (drives ? "inputs" : "outputs");
}

std::optional<std::uint8_t> typeIn(const Strategy::Block& declaring, const IOChannel& channel) {
    const std::string rack = "IO_TYPE_R" + std::to_string(channel.rack);
    for (const auto& [line, item, value, named] : declaring.settings)
        if (const std::size_t first = item.element == 0 ? 0 : item.element - 1;
            item.parameter->name.text == rack && channel.slot >= first &&
            channel.slot < first + value.size())
            return value[channel.slot - first];
    return std::nullopt;
}

std::string misfitIn(const Strategy::Block& declaring, const blocks::BlockType& block,
                     std::uint16_t channel) {
    const std::optional<std::uint8_t> type = typeIn(declaring, IOChannel(channel));
    const bool isTold = type && !isHartType(*type);
    return channel != 0 && isTold ? misfitOf(block, IOChannel(channel), *type) : "";
}

} // namespace hsehost
