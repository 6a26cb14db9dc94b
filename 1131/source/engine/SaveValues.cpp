#include "engine/SaveValues.h"

#include "instructions/Floats.h"
#include <1131/NvData.h>

namespace ladder {
namespace {

constexpr float FULL_SCALE = 10000.0f;

/// The safe value of a channel in steps of 1/10000 of its range.
float scaled(float value, const SChannelScale& scale) {
    float low = scale.E0, high = scale.E100;
    if (low == 0 && high == 1)
        return limited(value, 0, FULL_SCALE); // the program has scaled it
    if (high - low == 0)
        return 0;
    return (limited(value, low, high) - low) / (high - low) * FULL_SCALE;
}

/// What a type of signal adds to the steps to form the module's output word.
struct Signal {
    float span, offset;
};
constexpr Signal SIGNALS[] = {{1638, 2457}, {2047, 2048}, {4095, 0}};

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
            point.bits = nvol1131.ucSaveMode[group];
    }
}

void saveAnalogOutputs() {
    for (SAnalogOut& module : nvol1131.sAnalogOut) {
        if (!module.present)
            return;
        const SSafeModeOut* safe = safeValuesOf(module.code);
        for (std::size_t channel = 0; safe && channel < std::size(module.value); ++channel) {
            const SChannelScale& scale = module.scale[channel];
            if (scale.range >= std::size(SIGNALS))
                continue;
            const Signal& signal = SIGNALS[scale.range];
            const float steps = scaled(nvol1131.FS[safe->value[channel]], scale);
            module.value[channel] = static_cast<std::uint16_t>(
                truncated<std::uint32_t>(signal.span * steps / FULL_SCALE + signal.offset));
        }
    }
}

} // namespace ladder
