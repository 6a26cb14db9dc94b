// What the file draws, found again in the module: its blocks, its links, and the ways on which
// values come to an input.
#pragma once

#include "download/Writing.h"
#include <blocks/names/Control.h>

namespace hsehost {

/// A block of the file, and the module's block for it.
struct Place {
    const Strategy::Block* wanted;
    std::optional<Block> block = {};
    bool isNew = false;
    const Block* former = nullptr; ///< with its tag, whose place a new one takes; or null
    blocks::ModeBlock before{};    ///< of one that is not new
    std::optional<Plan> plan = {}; ///< what the download has to do in the block
    std::optional<Written> written = {};
    /// With which a new controller begins, if `NewBlocks` has found one. No number if it is to
    /// begin at its measured value.
    std::optional<befloat> setpoint = {};

    /// Whether the block is, or will be, out of service for a setting.
    bool rests() const { return !isNew && (plan->needsRest || plan->state() == State::Resting); }
};

/// The inputs that tell a block where the one behind it is.
inline constexpr std::array BACK_CALCULATIONS{blocks::names::BKCAL_IN, blocks::names::BKCAL_IN_1,
                                              blocks::names::BKCAL_IN_2};
inline bool isBackCalculation(const blocks::ParameterName& input) {
    return std::ranges::count(BACK_CALCULATIONS, input) > 0;
}

/// How values come to an input, also through blocks that only compute.
struct Way {
    std::vector<std::uint32_t> inputs; ///< itself, and those of the blocks between
    std::set<const Place*> drivers;    ///< the blocks at its beginning that can follow one behind
    std::vector<const Block*> filters; ///< between
};

struct Diagram {
    const Strategy& strategy;
    std::vector<Place> places = {}; ///< of the strategy's blocks
    std::vector<Wire> wires = {};   ///< the links that the file wants (`Rewiring::findWires`)

    /// OD index of a link's end; 0 while its block is not made yet.
    std::uint32_t indexOf(const Strategy::End& end) const;
    /// The place of the block that has the OD index, or null.
    const Place* placeOf(std::uint32_t index) const;
    /// Whether it is of a new block of the file.
    bool isNew(std::uint32_t index) const;
    bool isNew(const Strategy::End& end) const { return places[end.block].isNew; }
    /// Whether it is of a block of the file that the module has had.
    bool isOld(std::uint32_t index) const;
    /// The link to an input, or null.
    const Wire* wireTo(std::uint32_t input) const;
    /// Whether that is a late one.
    bool isFedLate(std::uint32_t input) const;
    /// The whole way, or what is left of it behind the ladder.
    Way wayTo(std::uint32_t input, bool beginsAtLadder = false) const;
    /// Whether a block at the beginning of a way is told where the one at its end is, perhaps
    /// through others.
    bool hears(const Place& driver, const Block& block) const;

    /// How often the blocks run.
    std::chrono::milliseconds period() const {
        return std::chrono::milliseconds(strategy.macrocycle);
    }
};

} // namespace hsehost
