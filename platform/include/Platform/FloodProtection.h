// The protection of the Ethernet ports against floods.
//
// Anyone can send without end, and a thread that always finds more to receive never waits: the
// threads below it would not run any more. So after 10 ms of unbroken reception all reception
// pauses for a tick. What comes meanwhile waits in the sockets, or is lost when they are full.
#pragma once

#include <cstdint>

/// Not 0: the protection is on. The resource block sets it from FEATURE_SEL; battery-backed.
extern std::uint8_t ucDoSProtectionActive;

/// For the sockets: the calling thread is about to receive, and may wait. Pauses it in a flood.
void throttleReception();
/// It has found nothing to receive.
void receptionRests();
