// The initial check. After a start and after a loss of synchronisation the modules exchange their
// identities; each decides by itself, from the same facts, whether they can be a pair and which
// role is its own.
#pragma once

namespace redund {

/// The partner's identity has arrived.
void RedInitialCheckStateMachine();

} // namespace redund
