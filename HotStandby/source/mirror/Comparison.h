// The comparison of the two configurations.
//
// The STANDBY walks through the applications, one every 2 s, round and round. For each it sends an
// indication, and the ACTIVE confirms it with its CRC. One that differs is transferred, and
// compared again. The STANDBY is complete when a whole cycle has found everything equal, and no
// download has come in between.
#pragma once

namespace redund {

/// In every pass: ends a transfer that takes too long, and a walk that does not move.
void superviseComparison();
/// Forgets what was compared, and the counts of transfers.
void resetComparison();

/// The ladder has put a download in force. The pair is not synchronised any more, and the STANDBY's
/// walk starts over.
void noteLadderDownload();
/// From then on until the ladder's variables are transferred. Meanwhile no datum passes between the
/// two: it would meet another program. A STANDBY that takes over goes on with what it had.
bool standbyLacksDownload();

} // namespace redund
