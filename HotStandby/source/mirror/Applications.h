// The parts of the configuration that the two modules compare, and how far the STANDBY's copy of
// each is.
//
// The STANDBY keeps these states of its own copy, the ACTIVE of its partner's. All that the
// machines want to know of the mirror as a whole is computed from them.
#pragma once

#include "state/Records.h"

#include <cstdint>
#include <optional>

namespace redund {

enum class Copy : std::uint8_t {
    Unknown,  ///< as it was when the two met
    Equal,    ///< when it was compared last
    Outdated, ///< it was equal; the ACTIVE has changed it since, or is doing so
    Arriving, ///< from the beginning of a transfer until it has been compared again
    Torn,     ///< half a transfer, or older than another part of the same download
};
Copy copyOf(std::uint8_t application);

bool allEqual();
/// Whether the copy is of one time, if not of now.
bool canTakeOver();
/// The same without a partner: nothing is half there, however old it is.
bool isWhole();
/// Links and containers are sent when all the rest is there.
bool onlyLinksMayDiffer();
/// Only then the ladder's dynamic data can be mirrored: it is their layout.
bool ladderLayoutIsEqual();
/// A ladder that has been downloaded is compared from its beginning.
bool awaitsComparisonOfLadder(std::uint8_t application);
/// Between a download of the ladder and its transfer no datum passes between the two: it would meet
/// another program.
bool standbyLacksProgram();

// --- what is compared ----------------------------------------------------------------------------

/// None while the application is being changed.
using Information = std::optional<std::uint32_t>;
Information informationOf(std::uint8_t application);
/// Puts the present application's into this module's record. False when there is none to be had.
bool RedGetAppInfo();
/// Whether a download has changed here what the partner had found equal. Links do not count: they
/// are sent when all the rest is equal.
bool hasChangedSinceCompared();
/// A sum over all that a download changes, for modules that compare it at once. 0 while one is
/// under way.
std::uint32_t sumOfConfiguration();

// --- what happens to a copy ----------------------------------------------------------------------

/// The two meet, or lose each other: what was equal may be old when they compare again.
void forgetComparison();
/// The present application has been compared, with the information in this module's record.
void noteEqual();
/// The present application could not be compared. For a copy that is complete that changes nothing.
void noteNotCompared();
/// A copy becomes complete only by a whole round.
void noteNewRound();
/// The STANDBY has found everything equal.
void noteAllEqual();
/// A download of the ladder is in force on the ACTIVE.
void noteNewLadder();
/// The present application is transferred from now on.
void noteTransfer();
void noteBrokenTransfer();

/// Logs a transfer of the present application, and counts it.
void logTransfer(const char* state);

} // namespace redund
