// The changes of state and role that the other machines ask for. Those into the two states of a
// transfer are the mirror's own.
#pragma once

#include "state/Records.h"

#include <array>
#include <cstdint>

namespace redund {

/// Sets the role, and tells the hosts.
void SetRedundRole(RedundancyRole role);

/// The comparison goes on with the present application.
void RedGoToStateSynchronizing();
// Each ends the comparison, or, out of the other one's state, changes the role.
void RedGoToStateSyncActive();
void RedGoToStateSyncStandby();

void RedGoToStateStandAlone();
/// The partner is gone: this module goes on alone, if it is able to. The event is recorded with
/// the words of the way in which that was found.
void RedGoToStateStandAloneOrUpdSecFail(const char* before = "", const char* after = "");
/// The partner is there, and the pair is broken: the roles stay.
void RedGoToStateSyncCableFail();

/// Whether a block of that type may execute now.
bool canExecute(std::uint8_t blockType);
// After a take-over the other blocks wait until the 1131 block has executed, or has let a whole
// macrocycle pass.
void ladderBlockHasExecuted();
void macrocycleBegins();

/// Lets the comparison rest for 8 s and start again, while a configuration is being changed.
void RedundDisableCheckOfConfiguration();

/// Whether the rack shows another controller module. On a shared rack the question is one beat of
/// the heartbeat.
bool RedCheckPartnerPresence();

/// The remote-I/O scanners as they were last seen: 1 working, 0 failed.
extern std::array<std::uint8_t, 5> aucScStatus;

enum StatusEvent : std::uint32_t { SEND_STATUS = 1, STATUS_ARRIVED = 2 };
/// Wakes "RedSOTask", which has done its work when the call returns.
void raiseStatusEvents(std::uint32_t events);

std::uint32_t GenerateRandomNumber(std::uint32_t minimum, std::uint32_t maximum);

} // namespace redund
