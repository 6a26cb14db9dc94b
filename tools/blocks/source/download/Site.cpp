#include "download/Site.h"

#include <blocks/names/Common.h>
#include <blocks/names/Control.h>

#include <cmath>
#include <thread>

namespace hsehost {

void await(std::chrono::milliseconds patience, const std::function<bool()>& isSo) {
    for (const auto end = Clock::now() + patience; Clock::now() < end && !isSo();)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

std::uint8_t lastingTargetOf(const Site& site, const Block& block) {
    const std::uint8_t target = readModes(site.session, block).target;
    const bool rests = target == blocks::OOS && site.notes.stateOf(block) == State::Resting;
    return rests || site.notes.waitsFor(block) ? site.notes.returnOf(block) : target;
}

bool isStarting(const Site& site, const Block& block) {
    if (!block.isScheduled())
        return false;
    const blocks::ModeBlock mode = readModes(site.session, block);
    return mode.target != blocks::OOS &&
           (mode.actual == blocks::OOS ||
            (mode.actual == blocks::MAN && !(mode.target & blocks::MAN)));
}

float positionOf(const Site& site, const Block& block) {
    if (block.type->indexOf(blocks::names::XD_SCALE) == 0 ||
        block.type->indexOf(blocks::names::SP) == 0)
        return NAN;
    return site.session.read<blocks::Scale>(block.objectOf("PV_SCALE"))
        .fraction(site.session.read<befloat>(block.objectOf("SP.VALUE")));
}

/// One that rests already may lose its channel too: the next download has to know.
void rest(const Site& site, const Block& block) {
    if (readModes(site.session, block).target == blocks::OOS) {
        if (site.notes.stateOf(block) == State::Settled)
            site.notes.set(block, State::Resting, blocks::OOS, NAN);
        return;
    }
    site.announce();
    const bool waitsForAuto = site.notes.waitsFor(block) == blocks::AUTO;
    const befloat setpoint = site.notes.setpointOf(block);
    site.stopBlocks();
    site.notes.set(block, State::Resting, lastingTargetOf(site, block), positionOf(site, block));
    site.journal.writeTarget(block, blocks::OOS);
    if (waitsForAuto && !std::isnan(setpoint.get())) // out of service it keeps that
        site.session.write(block.objectOf("SP.VALUE"), setpoint);
}

} // namespace hsehost
