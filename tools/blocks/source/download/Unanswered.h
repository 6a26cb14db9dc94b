// Blocks that follow another one without answering it.
#pragma once

#include "download/Diagram.h"

namespace hsehost {

/// Names the blocks that stay in Man, or never return from there to Cas, as what drives them waits
/// for an answer that no link brings; and what helps.
void tellOfUnanswered(const Site& site, const Diagram& diagram);

} // namespace hsehost
