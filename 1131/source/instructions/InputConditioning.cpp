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
    bool hasLiveZero; ///< a current of 4 to 20 mA

    bool fallsThroughZero() const { return low >= 0 && high <= 0; }
    /// Also while the wire is broken: below 3.6 mA or above 21 mA.
    bool isUnknown() const {
        const float part = (value - low) / (high - low);
        const bool isBroken = hasLiveZero && (part < -0.025f || part > 1.0625f);
        return (failed || isBroken) && !fallsThroughZero();
    }
};

constexpr float WIDEST_MARGIN = 2;
constexpr std::uint8_t LOCAL_4_TO_20_MA = 0, REMOTE_4_TO_20_MA = 1; ///< range codes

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
    const bool failed = module->bIsThere == MODULE_FAILED;
    return Reading{value, scale.E0, high, margin, failed, scale.range == LOCAL_4_TO_20_MA};
}

std::optional<Reading> readRemote(std::uint32_t address) {
    const auto [module, i] = findChannel(nvol1131.sAnalogInX, address);
    const auto value = module ? remoteInput(module->value[i], module->scale[i]) : std::nullopt;
    if (!value)
        return std::nullopt;
    const SChannelScale& scale = module->scale[i];
    const bool failed = module->bIsThere == MODULE_FAILED || (module->failures >> i & 1);
    const bool hasLiveZero = scale.range == REMOTE_4_TO_20_MA;
    return Reading{*value, scale.E0, scale.E100, WIDEST_MARGIN, failed, hasLiveZero};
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
            const float value = checked(*reading);
            storeFinite(out, finished(filtered(value, ladder.scanSeconds(), reading->isUnknown())));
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
            return substitute == LOW_VALUE ? farBelow(r.low) : farAbove(r.high);
        if (outside && substitute == LOW_VALUE)
            return static_cast<float>(justBelow(r.low, WIDEST_MARGIN));
        if (outside && substitute == HIGH_VALUE)
            return static_cast<float>(justAbove(r.high, WIDEST_MARGIN));
        return r.value;
    }
    /// While the value is unknown the memory is kept SHRUNK, and so smaller than any known value
    /// is. The filter begins anew at the first one that is within the range again.
    float filtered(float value, float dt, bool unknown) const {
        constexpr float SHRUNK = 0x1p-100f, SMALLEST = 0x1p-50f;
        if (dt == 0)
            return value;
        const bool isShrunk = std::isnormal(state.get()) && std::fabs(state) < SMALLEST;
        unknown = unknown || (isShrunk && alarm == BOOL_ON);
        float before = state;
        if (isShrunk && unknown)
            before = state / SHRUNK;
        else if (isShrunk || waited())
            before = value;
        value = (before * time + value * dt) / (dt + time);
        if (std::fabs(value) < SMALLEST)
            value = 0;
        storeFinite(state, unknown ? value * SHRUNK : value);
        return value;
    }
    /// An older build leaves the memory at the last known value, and the output goes on without it.
    bool waited() const {
        return nvol1131.sVar1131.ulFirstScan && state != 0 && out != finished(state);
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
