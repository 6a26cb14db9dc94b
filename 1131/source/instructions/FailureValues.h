// What stands for the value of a failed analog channel: one outside its range, whatever the signs
// of the range's ends.
#pragma once

namespace ladder {

constexpr float farBelow(float lowEnd) {
    return lowEnd == 0 ? -4.5f : lowEnd * (lowEnd < 0 ? 2.25f : 0.25f);
}

constexpr float farAbove(float highEnd) {
    return -farBelow(-highEnd);
}

} // namespace ladder
