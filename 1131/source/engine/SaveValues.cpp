#include "engine/SaveValues.h"

#include "instructions/Floats.h"
#include "instructions/Signals.h"
#include <1131/NvData.h>
#include <rackio/ModuleAreas.h>

namespace ladder {
namespace {

const SSafeModeOut* safeValuesOf(std::uint16_t module) {
    for (const SSafeModeOut& entry : nvol1131.sSafeModeOut)
        if (entry.module != NO_INDEX && nvol1131.LS[entry.module] == module)
            return &entry;
    return nullptr;
}

} // namespace

void savePoints() {
    for (std::size_t group = 0; group < NUM_LOCAL_GROUPS; ++group) {
        SPoint& point = nvol1131.sPoint[group];
        if (point.configured && !point.input)
            point.bits = nvol1131.ucSaveMode[group] & IOSPointsOfLadder(group);
    }
}

void saveAnalogOutputs() {
    for (SAnalogOut& module : nvol1131.sAnalogOut) {
        if (!module.present)
            return;
        const SSafeModeOut* safe = safeValuesOf(module.code);
        for (std::size_t channel = 0; safe && channel < std::size(module.value); ++channel) {
            const SChannelScale& scale = module.scale[channel];
            const float value = nvol1131.FS[safe->value[channel]];
            const float counts = isInCounts(scale) ? raisedThenLowered(value, 0, FULL_SCALE)
                                                   : countsOf(value, scale);
            if (const auto word = localOutput(counts, scale))
                module.value[channel] = *word;
        }
    }
}

} // namespace ladder
