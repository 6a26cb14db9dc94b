// What the stack is told while no shell is connected.

#include <HseOd/ShellSide.h>

namespace hse {

constinit ShellSide shellSide{
    .OdLocalReq = [](const OdRequest&) { return false; },
    .HseFbapInformationReportInd = [](const SInfoReport&) { return false; },
    .HseH1GetSubscriptionTimeout = [](std::uint32_t) { return 0u; },
    .findTag = [](const Tag&, std::uint32_t) { return std::optional<std::uint16_t>(); },
    .FbsTimeSync = [](std::uint64_t) {},
    .initializeSchedules = [](Restore) {},
    .initializeBridge = [](Restore) {},
};

} // namespace hse
