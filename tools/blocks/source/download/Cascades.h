// Who waits while a cascade gets other links or settings, how long, and who returns first. What a
// block returns to stands in its note, for whichever download comes to it.
//
//     a valve, slave   in Cas waits in Auto where it is, and has the blocks upstream follow it. It
//                      returns some macrocycles after it got its new source: then the handshake of
//                      the cascade begins where it is
//     its driver       hears where the block is, leaves Cas by that, and waits too: a cascade
//                      returns from the valves up
//     a filter         between two of them is brought to where the lower one is
//     a controller     above them goes to IMan. Where its options let the setpoint follow the
//                      measured value meanwhile, it waits in Man, and begins again when it has been
//                      given its setpoint, and not before. So does a new one that has none
#pragma once

#include "download/Diagram.h"

namespace hsehost {

class Cascades {
public:
    Cascades(const Site& site, const Diagram& diagram) : _site(site), _diagram(diagram) {}

    /// Finds the blocks in Cas that have to wait, and refuses limits that would move one in Auto.
    void findWaiting();
    /// Has those blocks wait, and the controllers upstream: the new ones before they run, and the
    /// others when these have their first values, or before all run again.
    void hold(bool areOthersDue);
    /// When the download has failed, before blocks go on that have rested: has the controllers wait
    /// that would lose their setpoints. Those that wait since another download go on waiting.
    void holdAfterFailure();
    /// Lets all return that no person has given another mode meanwhile.
    void release();
    /// Lets the controllers return that have a measured value. With a new rack, some have none
    /// before the announced download ends: the last call waits for them longer.
    void releaseControllers(bool isLast = true);

private:
    struct Waiting {
        const Place* place;
        Way way;
        bool isLast; ///< to return
        bool isHeld = false;
    };

    bool isLeftBySplitter(const Place& place) const;
    bool drives(const Place* driver, const Place* driven, const Way& way) const;
    void holdControllers(bool areOthersDue);
    std::vector<Block> withUpstream(std::vector<Block> blocks, bool isRefused) const;
    std::optional<befloat> firstSetpointOf(const Block& block) const;
    bool isWithoutSetpoint(const Block& block) const;
    bool losesSetpoint(const Block& block) const;
    bool hold(const Block& block, std::uint8_t returnMode);

    std::vector<Waiting*> nextToReturn();
    bool bringAlong(Waiting& one);
    void release(const Block& block);
    void releaseToAuto(const Block& block);

    const Site& _site;
    const Diagram& _diagram;
    const std::vector<Place>& _places = _diagram.places;
    std::vector<Waiting> _waiting;
    std::vector<Block> _controllers; ///< that wait, and return with this download
};

} // namespace hsehost
