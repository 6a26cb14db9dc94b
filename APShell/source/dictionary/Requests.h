// The ring through which the stack hands the requests of hosts to "OdTask".
#pragma once

#include <HseOd/ShellSide.h>

namespace shell {

/// For hse::ShellSide.
bool OdLocalReq(const hse::OdRequest& request);

} // namespace shell
