// On which of the host's cores the firmware runs.
//
// Passing the processor between host threads on one core costs a third of passing it between cores,
// so the firmware's threads stay together. Which core is the host's choice: about once a second one
// of them sleeps free to wake up on any core, and the others follow it. A core that other programs
// load is thus left within two seconds.
#pragma once

#include <sched.h>

namespace kernel {

struct Thread;

/// The cores that the program was started with.
const cpu_set_t& allCores();

/// The first step of a host thread of the kernel: the host is to wake it on time.
void settleOnHost(Thread& thread);

/// Takes the calling thread, which has just got the processor, to the others.
void joinHostCore(Thread& thread);
/// The same ahead of time, since a thread that moves with the processor keeps everyone waiting:
/// for the calling thread while it is outside, and for one that sleeps until it gets the processor.
void bringToHostCore(Thread& thread);
void sendToHostCore(Thread& sleeper);
/// Lets the calling thread go where it likes.
void leaveHostCore(Thread& thread);

/// Takes the calling thread to the other cores, for long work beside the firmware.
void avoidHostCore(Thread& thread);

/// Around the sleep of a thread that waits for the whole module: the host may choose a core.
void letHostChoose(Thread& thread);
void keepHostsChoice();

} // namespace kernel
