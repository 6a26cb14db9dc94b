// What a project says of the 1131 block, which joins the ladder to the function blocks:
//
//     block tag LOGIC
//     block AI FS3 B7       # an analog input goes to FS3; B7 is on while its status is not good
//     block DO B1
#pragma once

#include "Values.h"

#include <array>
#include <istream>

namespace host {

/// The kinds of inputs and outputs, in the order of SNumIO's counts.
enum { DI, DO, AI, AO, MDI, MDO, MAI, MAO };

struct BlockLines {
    /// One input or output: the first of its values, and of its failure flags if it has any.
    struct Parameter {
        ladder::Datum value, failure;
        int line; ///< that names it
    };

    std::string tag;
    std::array<std::vector<Parameter>, 8> groups; ///< by their kinds
};

/// Takes the words behind "block".
void parseBlockLine(std::istream& words, int line, BlockLines& block);
/// Every datum that the lines name.
std::vector<ladder::Datum> dataOf(const BlockLines& block);
/// Those that the block's inputs write.
std::vector<ladder::Datum> inputDataOf(const BlockLines& block);
/// What becomes of the first name that has not its datum of before, or nothing. Who knows the datum
/// by that name would find another one there, now or behind a later version.
std::string lostName(const BlockLines& before, const BlockLines& block);
/// Counts and locators, in a download.
void sendBlockIo(Link& link, const BlockLines& block);
bool hasBlock(Link& link);
/// Empty without a block.
std::string readBlockTag(Link& link);
/// Warns when the module has no block to give it to.
void sendBlockTag(Link& link, const BlockLines& block);
/// Names the parameters of the 1131 block that the new lines drop, those that carry other data or
/// have other names now, and the outputs that subscribers have to look for again. Without any line
/// the block rests, with its last outputs.
void tellOfParameters(const BlockLines& before, const BlockLines& block);

} // namespace host
