// What the scheduler asks before jumping time goes on.
#pragma once

namespace kernel {

/// Whether a thread that awaits a descriptor is about to come back: what it waits for is there.
bool descriptorReady();

} // namespace kernel
