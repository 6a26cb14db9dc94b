// Who follows another block without answering it.
#pragma once

#include "download/Site.h"

namespace hsehost {

/// Names the blocks that never get from Man to Cas, as the block that drives them waits for an
/// answer that no link brings; and what helps.
void tellOfUnanswered(const Site& site);

} // namespace hsehost
