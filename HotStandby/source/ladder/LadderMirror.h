// The ladder's part of the mirror: its configuration, its dynamic data and single writes.
#pragma once

#include "link/Frame.h"

namespace redund {

/// One step of the transfer of a part of its configuration, when one is due. In every pass.
void RedTransfer1131Config();
/// A supervision write or its confirmation has arrived. In the receive threads, one at a time.
void Red1131CmdsServicesTreatment(const RedSyncFrame& frame);

} // namespace redund
