// The three domains into which hosts download block schedules, and the objects that describe and
// activate them. Once the stack runs, whoever changes them holds its lock.
#pragma once

#include "dictionary/Objects.h"
#include <APShell/Mirrored.h>

namespace shell {

inline constexpr IndexRange SCHEDULE_DOMAIN_INDEXES{hse::od::FIRST_SCHEDULE_DOMAIN,
                                                    hse::SCHEDULE_DOMAINS};

enum class DomainState : std::uint8_t {
    Existent = 1,
    Loading = 2,
    Complete = 4, ///< the last segment has come
    Ready = 5,
    InUse = 6,
};
/// Of any domain, by its OD index.
DomainState domainState(std::uint16_t index);

extern hse::ScheduleDescriptor sHseFbScheduleDescriptor[hse::SCHEDULE_DOMAINS];
extern be32 uiHseFbScheduleActivationVariable;

/// One step of a download into a schedule domain.
Refusal DomainAccess(const hse::OdRequest& request);
Refusal FBScheduleActivationAccess(const Access& access);
Refusal HseFBScheduleDescriptorAccess(const Access& access);

/// For hse::ShellSide.
void initializeSchedules(hse::Restore kind);
/// Hands the active schedule, if there is one, to the block schedule again.
void InitFBSchedStart();

} // namespace shell
