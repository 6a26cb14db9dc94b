// The HSE stack makes the module a fieldbus device: hosts find it, give it its tag, open sessions
// to its dictionaries, and other devices exchange values with it.
//
// From below: messages, queues and timers (CommLib), endpoints and LAN redundancy (Ethernet),
// system management (HseSmk), sessions and VCRs (HseNma), the object server (HseOd). The function
// block shell stands above it, and the redundancy beside it. A message, though, goes upward on its
// way to the network, and downward on its way from there (Client.h).
//
// Threads: "EpRcv" receives from all sockets; an "MQueue" for each layer and a "PMQueue" for each
// session work off their queues; "ShotQu" and "ExpTsk" serve the timers; "NmaCmd" runs deferred
// commands; "Context" and "MngrWrt" save the configuration. One lock keeps them apart (Lock.h).
//
// These are its steps in the module's start, in their order.
#pragma once

/// Local time is again what hosts have made it. The kept memory must be sound.
void useKeptLocalTime();
/// Starts the threads that save the configuration.
bool InitializePersistencyResources();
/// Makes the stack object and reads the stored configuration; false when defaults were taken.
bool RecoveryHsePersistency();
/// Opens the ports and announces the device. The role and the device identifier must be known.
void InitHseStack();
