// What a download leaves in the module for the next one, whoever's computer that has: the lines of
// its file, so that it is known which are new, and what it was doing with each block.
//
// The next tool may have any version, so what it reads does not change: `Note` with its table
// (Wiring.h), `State`, `sumOf` and the marks made with it, `noteWith`, `waitingModeOf`, and the
// place of the module's mark, TEST_RW.5.
#pragma once

#include "module/Wiring.h"
#include "text/Strategy.h"

#include <cmath>

namespace hsehost {

/// What a download does with a block.
enum class State : std::uint8_t {
    Unknown = 0,  ///< no download has had the block yet
    Settled = 1,  ///< nothing: it works as its file and its operators say
    HalfMade = 2, ///< it is new, and has no values yet that a running block could follow
    Resting = 3,  ///< it is out of service for its settings
    Waiting = 4,  ///< it is one mode lower than it has been, until its cascade is whole again
};

/// The check sum by which a note knows a line. It is never 0, which stands for no line. With
/// another one, each line would be new to the next tool, and would undo what operators have set.
std::uint32_t sumOf(const Strategy::Setting& setting);

/// Three lines share a note.
using Sums = std::array<std::uint32_t, 3>;
Note noteWith(const Sums& sums);

/// A block in Cas waits in Auto, and one in Auto in Man. Cas beside that has no effect, but tells
/// it from the Man of a person who wants the controller there.
constexpr std::uint8_t waitingModeOf(std::uint8_t mode) {
    return mode == blocks::AUTO ? blocks::MAN | blocks::CAS : blocks::AUTO;
}

class Notes {
public:
    Notes(Session& session, Wiring& wiring, const Block& resource);

    State stateOf(const Block& block) const { return static_cast<State>(noteOf(block).sum.get()); }
    /// The target mode to which a block returns that rests or waits.
    std::uint8_t returnOf(const Block& block) const { return noteOf(block).mode; }
    /// The setpoint with which a waiting controller returns. Of a valve that rests it is a part of
    /// the scale, or no number when the file gives the valve another setpoint.
    befloat setpointOf(const Block& block) const {
        return std::bit_cast<befloat>(noteOf(block).number);
    }
    void set(const Block& block, State state, std::uint8_t mode = 0, float setpoint = 0);
    /// Notes another setpoint for a controller that waits, as the block does not keep it by itself.
    void changeSetpoint(const Block& block, Bytes value);
    /// The mode for which a block waits. 0 when it waits for none, or a person has given it another
    /// one meanwhile.
    std::uint8_t waitsFor(const Block& block) const;
    /// Whether it is a controller that waits for its first measured value, as it has no setpoint.
    bool awaitsMeasurement(const Block& block) const {
        return waitsFor(block) == blocks::AUTO && std::isnan(setpointOf(block).get());
    }
    /// Whether the block has the mode in which it would wait, also after a rest.
    bool isInWaitingMode(const Block& block) const;

    /// Whether the last file gave the block the line, with the same value. After a return to
    /// defaults, none counts. What no note tells any more counts as known: the value is the
    /// module's then.
    bool had(const Block& block, const Strategy::Setting& line) const;
    /// What the block still has by lines of the last file that are not among these, and what a
    /// download has changed that was broken off.
    std::vector<Strategy::Setting> leftBy(const Block& block, const Strategy::Block& lines) const;
    /// Whether a download that was broken off may have changed the parameter.
    bool isHalfWay(const Block& block, const Item& item) const;
    /// When the last file had the block start in the macrocycle, in ms. None also where no note
    /// tells.
    std::optional<std::uint32_t> offsetOf(const Block& block) const;
    /// The target mode that the last file gave the block, or 0.
    std::uint8_t targetOf(const Block& block) const;

    /// From now on, the last file is the one with these lines, and the block is settled unless it
    /// waits.
    void take(const Block& block, Strategy::Block lines, std::uint8_t target);
    /// Comes before these lines, or the target, are written. When the download breaks off, the
    /// next one must not take what it finds there for an operator's.
    void forget(const Block& block, const std::vector<Item>& lines);
    void forgetTarget(const Block& block);
    /// Comes last, as nothing may be taken for known that a download has not brought back.
    void mark();

private:
    Note noteOf(const Block& block) const;
    void note(const Block& block, const Note& note);
    /// The check sums of the lines that are noted.
    std::vector<std::uint32_t> linesOf(const Block& block) const;
    /// Whether these are as many as the last file had: links may have taken the place of some.
    bool areAll(const Block& block, const std::vector<std::uint32_t>& noted) const;
    void noteLines(const Block& block, const Strategy::Block& lines, std::uint32_t start);

    Session& _session;
    Wiring& _wiring;
    const Object _markPlace;
    bool _isMarked;     ///< the module's values are those that a download has left, or later ones
    bool _isForgetting; ///< it has had such values, and has lost them
    std::map<std::uint16_t, Note>
        _ofBlocks; ///< of this download, also where the module has no room
};

} // namespace hsehost
