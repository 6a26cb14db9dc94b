// The download as the work on one of its blocks sees it: what they share, and how a block goes out
// of service for a change.
#pragma once

#include "module/Notes.h"

namespace hsehost {

/// The element of an input or output behind its status.
constexpr std::uint32_t VALUE = 2;
/// Whether it is an input's or output's value that its status calls unusable.
inline bool isBad(Bytes value) {
    return (value[0] & blocks::QUALITY) == 0;
}

/// Waits for something, but no longer than that.
void await(std::chrono::milliseconds patience, const std::function<bool()>& isSo);

struct Site {
    Session& session;
    const Application& application;
    const Wiring& wiring;
    Notes& notes;
    Journal& journal;
    /// Lets the module prepare another configuration of the rack.
    std::function<void()> announce;
    /// Comes before a block goes out of service for a change, so that no other one sees it there.
    std::function<void()> stopBlocks;
    /// Whether a block is to keep the channel that it has.
    std::function<bool(const Block& block, std::uint16_t channel)> keepsChannel;
};

/// The block's target mode, or that to which it returns from a download.
std::uint8_t lastingTargetOf(const Site& site, const Block& block);
/// Whether it has yet to leave Man on its way to Auto, as it does in its second execution. Some
/// blocks never do.
bool isStarting(const Site& site, const Block& block);
/// Where a valve's setpoint lies between the ends of its scale. No number for other blocks.
float positionOf(const Site& site, const Block& block);

/// Takes a block out of service until its settings are complete.
void rest(const Site& site, const Block& block);

} // namespace hsehost
