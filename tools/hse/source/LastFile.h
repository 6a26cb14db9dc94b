// What the last download's file had, so that the next one knows which of its lines are new.
//
// The module keeps it, in the notes of Wiring.h: whoever comes next may have another computer.
#pragma once

#include "Strategy.h"
#include "Wiring.h"

namespace hsehost {

class LastFile {
public:
    LastFile(Session& session, Wiring& notes, const Block& resource);

    /// Answers for each of the lines whether the last file gave it to the block, with the same
    /// value. None did for a module that has returned to its defaults since.
    std::vector<bool> had(const Block& block, const Strategy::Block& lines) const;
    /// The target mode that it gave the block, or 0.
    std::uint8_t targetOf(const Block& block) const;
    /// From now on, the last file is the one with these lines.
    void note(const Block& block, const Strategy::Block& lines, std::uint8_t target);
    /// Comes before others of a block's lines, or its target, are changed. When the download breaks
    /// off, the next one must not take its values for an operator's.
    void forgetOthers(const Block& block, Strategy::Block lines, const std::vector<bool>& known);
    void forgetTarget(const Block& block);
    /// Comes last, as nothing may be taken for known that a download has not brought back.
    void mark();

private:
    void noteLines(const Block& block, const Strategy::Block& lines, std::uint32_t start);

    Session& _session;
    Wiring& _notes;
    const Object _markPlace;
    bool _isMarked;     ///< the module's values are those that a download has left, or later ones
    bool _isForgetting; ///< it has had such values, and has lost them
};

/// Marks a block that a download has just made, until it has values that others can follow.
void noteHalfMade(Wiring& notes, const Block& block);
bool isHalfMade(const Wiring& notes, const Block& block);
/// Whether the last download gave the block these lines, as far as its notes tell.
bool hadLines(const Wiring& notes, const Strategy::Block& wanted, const Block& block);
/// When that had the block start in the macrocycle, in ms. None also where no note tells.
std::optional<std::uint32_t> offsetBefore(const Wiring& notes, const Block& block);

} // namespace hsehost
