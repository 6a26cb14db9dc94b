// What a value was in the scan before.
//
// An instruction's numbers are cleared when the ladder stops, while its bools may be kept. So it is
// the number itself that tells whether there was a scan before this one: it is unknown when its
// memory is cleared, and a value of zero is kept as -0.
#pragma once

#include <1131/Operands.h>

#include <bit>
#include <cmath>

namespace ladder {

struct Previous {
    FloatD stored{OWN_MEMORY};

    /// In the first scan, after a stop of the ladder, and once forgotten.
    bool isUnknown() const { return std::bit_cast<std::uint32_t>(stored.get()) == 0; }
    void forget() const { stored = 0; }
    /// What is no finite number leaves it as it is.
    void remember(float value) const {
        if (std::isfinite(value))
            stored = value == 0 ? -0.0f : value;
    }
    /// Remembers the value, and answers the one before. One that was unknown has not changed.
    float exchange(float value) const {
        const float before = isUnknown() ? value : stored.get();
        remember(value);
        return before;
    }
    float changeTo(float value) const { return value - exchange(value); }
};

} // namespace ladder
