// What a module does that fails again and again, with nobody there to mend it.
//
// A reset hands on to the next start how the ones before it went, until one has led to a minute of
// running. A new process knows nothing of them: a machine that ends the module, however often, is
// no fault of the module's.
//
//     a start fails                      the next one waits, from 1 s up to a minute; after a fault
//                                        only from the second on
//     five faults in a row               the kept memory is suspected: the next start goes without
//     that start has a fault, too        the memory was not why, and is taken back
#pragma once

namespace bsp {

/// The first step of a start: waits as long as the ones before it make sensible, and says so.
void pauseBeforeStart();

/// This start goes without what was kept, as the module did not run with it.
bool isWithoutKeptMemory();

} // namespace bsp
