// Values that other devices have published, on their way from the stack to "FB-TSK".
#pragma once

#include <HseOd/ShellSide.h>

namespace shell {

/// For hse::ShellSide.
bool HseFbapInformationReportInd(const hse::SInfoReport& report);
/// Before a block: hands all that have come to their subscribers.
void deliverReports();

} // namespace shell
