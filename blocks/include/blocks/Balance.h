// The way of an output from a value that was forced on it, by an operator or a block downstream,
// back to the computed one: their difference goes away in a straight line.
#pragma once

#include <blocks/Fields.h>

#include <cmath>

namespace blocks {

/// Lies in a block's dynamic area. The output is the computed value plus `difference`. None
/// outlives a stay out of service.
struct Balance {
    befloat difference = 0.0f;
    befloat rate = 0.0f; ///< per second

    /// Without a time, or with something that is no number, there is nothing to balance.
    void start(float forced, float computed, float balanceTime) {
        const float whole = forced - computed;
        const bool balances = balanceTime > 0 && std::isfinite(whole);
        difference = balances ? whole : 0.0f;
        rate = balances ? whole / balanceTime : 0.0f;
    }
    void decay(float dt) {
        const float step = rate * dt;
        difference = std::abs(difference) > std::abs(step) ? difference - step : 0.0f;
    }
};

} // namespace blocks
