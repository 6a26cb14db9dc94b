// The pulses that the module scan has counted for the program.
//
// They stay until an instruction takes them with getPulseVal. A channel that a whole pass has left
// alone has no reader now: one that comes later begins at 0. While the inputs are frozen there are
// none to take.
#pragma once

namespace ladder {

/// At the start of a pass, and at its end.
void offerPulses();
void dropOfferedPulses();

} // namespace ladder
