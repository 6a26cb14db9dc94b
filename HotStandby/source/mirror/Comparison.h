// The comparison of the two configurations.
//
// The STANDBY walks through the applications, one every 2 s, round and round (Walk.cpp). For each
// it sends an indication, and the ACTIVE confirms it with its CRC (Answers.cpp). One that differs
// is transferred, and compared again. Applications.h tells what follows for the copy.
#pragma once

#include "state/Records.h"

namespace redund {

/// The STANDBY's indication has arrived in partner.analysis, or the ACTIVE's confirmation.
void treatIndication();
void treatConfirmation();
/// In every pass: ends a walk that does not move.
void superviseWalk();

/// Forgets what the partner was told last.
void resetAnswers();
/// The ladder has put a download in force. The pair is not synchronised any more, and the STANDBY's
/// walk starts over.
void noteLadderDownload();

// --- for both sides ------------------------------------------------------------------------------

/// The partner has entered that state, and this module has not followed it yet.
bool partnerHasEntered(RedState state);
void noteFollowed();
/// Neither module is in a transfer.
bool isComparing();
/// At the end of a round: a pair that has been settled for 90 s gets the short silence limit on
/// Ethernet.
void trustSettledLink();

/// The present application is transferred: UPDATING_SECONDARY or MAINTENANCE.
void beginTransfer(RedState state);
void endTransfer(const char* state);
/// In every pass: gives up a transfer that takes too long.
void superviseTransfer();

} // namespace redund
