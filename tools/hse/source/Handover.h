// How running blocks get from one source to another without a jump.
//
// A block in Cas waits in Auto, where it keeps its setpoint and has the blocks upstream follow it.
// It returns when its source has values. Then the handshake of the cascade begins where it is.
#pragma once

#include "Settings.h"

namespace hsehost {

class Handover {
public:
    explicit Handover(const Site& site) : _site(site) {}

    /// Has a block that is in Cas wait in Auto. One that waits since a download that was broken off
    /// counts too.
    void hold(const Block& block);
    /// Whether the last download that held the block has not let it go.
    bool isHeld(const Block& block) const;
    /// Lets all return that no person has given another mode meanwhile. A block that hands one
    /// setpoint to several begins at the first that asks: those at an end of their scale, which
    /// tell it little, come last.
    void release(std::chrono::milliseconds macrocycle);

    bool isEmpty() const { return _held.empty(); }

private:
    struct Held {
        Block block;
        bool isAtEnd;
    };

    bool isAtEnd(const Block& block) const;
    void release(const Block& block);

    const Site& _site;
    std::vector<Held> _held;
};

} // namespace hsehost
