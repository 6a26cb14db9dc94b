// The way of a file's values into a block. A value that has been written has to read back the same.
#pragma once

#include "download/Plan.h"

namespace hsehost {

/// A block behind `write`.
struct Written {
    Plan& plan;
    std::optional<std::uint8_t> inherited = {}; ///< target mode
};

/// Has the journal bring back what the block has. That comes before any change to the block, and
/// would take long while the blocks wait.
void keep(Plan& plan);
/// Writes the lines that are due. A block that takes a value only out of service is put there, and
/// goes back with its mode.
Written write(Plan& plan);
void writeModes(const Written& block);
/// Writes what the plant follows at once and what cannot be taken back, when nothing else can be
/// refused any more.
void writeLast(const Written& block);
/// Writes the lines of a formula that has waited with them.
void writeFormula(const Written& block);
/// Writes the inputs that have lost their sources.
void writeInputs(const Written& block);
/// Names what has other values now than the download has written.
void tellOthers(const Written& block);
/// Lets the next download know what this one has done.
void note(const Written& block);

} // namespace hsehost
