// What the kernel asks about the threads that await descriptors.
#pragma once

namespace kernel {

struct Thread;

/// Whether a thread that awaits a descriptor is about to come back: what it waits for is there.
bool descriptorReady();

/// Ends the thread's wait for descriptors; false when it is in none.
bool endDescriptorWait(const Thread& thread);

} // namespace kernel
