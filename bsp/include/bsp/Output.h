// What the module prints, on the standard output and error. It never waits for whoever reads that.
#pragma once

namespace bsp {

/// From now on a thread of the machine hands on what is printed, whatever it goes to: a terminal, a
/// pipe, a socket, a file. What nobody takes is lost once 64 KB of it wait.
void decoupleOutput();

/// Gives the thread a moment to hand on what waits, before the program ends. Callable from a signal
/// handler.
void finishOutput();

/// For the program that follows in this process: it gets the files that this one has got.
void giveOutputBack();

/// The file that the standard output goes to.
int outputFile();

} // namespace bsp
