// Where a download puts the inputs and outputs of the 1131 flexible block: each follows its datum.
#pragma once

#include <1131/NvData.h>

#include <optional>

namespace ladder {

/// Whether a project says what the block's inputs and outputs are.
bool declaresBlock(const SNumIO& io);

/// What a project binds the block's inputs and outputs to.
struct BlockBinding {
    const SNumIO& io;
    std::span<const SIOLocator> locators; ///< laid out for these counts (LocatorLayout)
};

/// One that is bound to the same data as before goes where these are now. One whose data no other
/// of its kind has takes in its place what is new there, if anything is; else it is gone.
blocks::LadderPlaces placesAfter(const BlockBinding& before, const BlockBinding& now);
/// What the block has once a project with these counts is in force: what that declares, or its own
/// where the project only has as many inputs and outputs for it. Under any other one it rests.
std::optional<SNumIO> blockUnder(const SNumIO& io, bool isDeclared);
/// The block leaves its places for those that the binding gives it, which is put in force next.
void leavePlacesFor(const BlockBinding& now);

} // namespace ladder
