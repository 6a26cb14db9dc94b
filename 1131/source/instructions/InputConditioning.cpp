// One analog input as a process value: scaled, checked against its range, filtered, and perhaps
// its square root.

#include "instructions/FailureValues.h"
#include "instructions/Floats.h"
#include "instructions/Rows.h"
#include "instructions/Signals.h"

namespace ladder {
namespace {

struct Reading {
    float value;
    float low, high; ///< of its range
    float margin;    ///< beyond an end that is zero
    bool failed;

    bool fallsThroughZero() const { return low >= 0 && high <= 0; }
};

constexpr float WIDEST_MARGIN = 2;

/// The module and the channel of an address: module + channel. Null without such a channel.
template <typename Table>
std::pair<const SAnalogIn*, std::size_t> findChannel(Table& table, std::uint32_t address) {
    const std::size_t channel = address % 100;
    const SAnalogIn* module = findModule(table, address - address % 100);
    return {module && channel < std::size(module->value) ? module : nullptr, channel};
}

std::optional<Reading> readLocal(std::uint32_t address) {
    const auto [module, i] = findChannel(nvol1131.sAnalogIn, address);
    if (!module || !localFraction(module->value[i], module->scale[i]))
        return std::nullopt;
    const SChannelScale& scale = module->scale[i];
    const bool counts = isInCounts(scale);
    const float value = counts ? std::trunc(*localFraction(module->value[i], scale) * FULL_SCALE)
                               : *localInput(module->value[i], scale);
    const float high = counts ? FULL_SCALE : scale.E100.get(), span = high - scale.E0;
    const float margin = span <= 10 ? 0.2f : span <= 100 ? 0.5f : span <= 1000 ? 1 : WIDEST_MARGIN;
    return Reading{value, scale.E0, high, margin, module->bIsThere == MODULE_FAILED};
}

std::optional<Reading> readRemote(std::uint32_t address) {
    const auto [module, i] = findChannel(nvol1131.sAnalogInX, address);
    const auto value = module ? remoteInput(module->value[i], module->scale[i]) : std::nullopt;
    if (!value)
        return std::nullopt;
    return Reading{*value, module->scale[i].E0, module->scale[i].E100, WIDEST_MARGIN,
                   module->bIsThere == MODULE_FAILED || (module->failures >> i & 1)};
}

/// Two percent above a range's high end.
double justAbove(float end, float margin) {
    return end == 0 ? margin : end * (end > 0 ? 1.02 : 0.98);
}
double justBelow(float end, float margin) {
    return -justAbove(-end, margin);
}

template <auto Read>
struct Conditioning {
    Bool alarm{"outside the range"};
    LongS address{"channel: rack x 1000 + slot x 100 + its number"};
    Bool root{"take the square root"};
    FloatS cutOff{"its cut-off"};
    Bool percent{"root of percent in percent"};
    FloatS time{"time constant in s"}, bias{"bias"};
    FloatD state{OWN_MEMORY};
    LongS substitute{"outside the range: 0 as it is, 1 a low value, 2 a high one"};
    FloatD out{"output"};

    enum : std::uint32_t { LOW_VALUE = 1, HIGH_VALUE };

    void disable() const { state = 0; }
    void run(const CLadder& ladder) const {
        if (const std::optional<Reading> reading = Read(address)) {
            const bool unknown = reading->failed && !reading->fallsThroughZero();
            const bool isBack = !unknown && alarm == BOOL_ON && out != finished(state);
            const float value = checked(*reading);
            if (isBack)
                catchUp(value, failureOf(*reading));
            storeFinite(out, finished(filtered(value, ladder.scanSeconds(), unknown)));
        } else {
            out = 0;
            alarm = BOOL_ON;
        }
    }
    /// A range that falls through zero is not checked.
    float checked(const Reading& r) const {
        if (r.fallsThroughZero())
            return r.value;
        const bool outside = r.failed || r.value < justBelow(r.low, r.margin) ||
                             r.value > justAbove(r.high, r.margin);
        alarm = truth(outside);
        if (r.failed)
            return failureOf(r);
        if (outside && substitute == LOW_VALUE)
            return static_cast<float>(justBelow(r.low, WIDEST_MARGIN));
        if (outside && substitute == HIGH_VALUE)
            return static_cast<float>(justAbove(r.high, WIDEST_MARGIN));
        return r.value;
    }
    float failureOf(const Reading& r) const {
        return substitute == LOW_VALUE ? farBelow(r.low) : farAbove(r.high);
    }
    /// How far the output has gone to what stands for a failure tells how long that was. The memory
    /// gets to where it would be if the input had been all the while what it is now.
    void catchUp(float value, float failure) const {
        const float left = (shown() - failure) / (state - failure);
        if (left >= 0 && left < 1)
            storeFinite(state, value + (state - value) * left);
    }
    /// While the input is unknown the output goes on from itself, and the memory waits.
    float filtered(float value, float dt, bool unknown) const {
        if (dt == 0)
            return value;
        value = ((unknown ? shown() : state.get()) * time + value * dt) / (dt + time);
        if (!unknown)
            storeFinite(state, value);
        return value;
    }
    /// The filtered value that became the output. One below the cut-off counts as that.
    float shown() const {
        if (root != BOOL_ON)
            return out - bias;
        const float value = (out - bias) / (percent == BOOL_ON ? 10 : 1);
        return out == 0 ? std::max(0.0f, cutOff.get()) : value * value;
    }
    float finished(float value) const {
        if (root != BOOL_ON)
            return value + bias;
        if (value < 0 || value < cutOff)
            return 0;
        return static_cast<float>((percent == BOOL_ON ? 10.0 : 1.0) * std::sqrt(value) + bias);
    }
};

constexpr Row ROWS[] = {
    row<enabled<Conditioning<readLocal>>>(179, "_AI", 12, 177e-6, "one analog input, filtered"),
    row<enabled<Conditioning<readRemote>>>(194, "_AIx", 12, 177e-6, "as _AI, of a remote module"),
};

} // namespace

Family inputConditioning() {
    return ROWS;
}

} // namespace ladder
