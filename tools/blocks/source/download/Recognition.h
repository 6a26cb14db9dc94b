// Which block of the module is which one of the file. An operator's values stay in a block that is
// recognised; in its place a new one would begin anew. The rules, in their order:
//
//     by its channel   what drives outputs of the rack, whatever its tag is
//     by its tag       any other block, and by its type one that a module has only once
//     by its channel   what reads the rack, under another tag
//     by its reach     what has no point of the rack, under another tag, and measures and moves the
//                      same, also through other blocks
//
// Under another tag, a channel may have the same device or another one. Nobody has to know: the
// file says what the values mean (Values.h), and all else stays.
//
// Something may have come or gone at one end of its reach: a second transmitter, a feed-forward. A
// filter that gets other neighbours on both sides is made anew, whatever its tag is.
#pragma once

#include "download/Diagram.h"
#include "module/Neighbours.h"

namespace hsehost {

/// Gives the places of the file's blocks those of the module. Answers the blocks that are left, and
/// have to go.
std::vector<Block> recognise(const Site& site, const Strategy& strategy,
                             const std::vector<Source>& sources, std::vector<Place>& places);

/// Whether a new block with its tag takes the block's place, and its values.
bool isSucceeded(const Block& block, const std::vector<Place>& places);

/// A place whose block a download that was broken off has made, and which has to be made again; or
/// null. The block that it replaces is still there, or a link from it is missing.
Place* findHalfMade(const Site& site, const Strategy& strategy, std::vector<Place>& places,
                    const std::vector<Block>& others);

} // namespace hsehost
