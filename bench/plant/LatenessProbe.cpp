// Linked to the program qkrm, this prints the lateness of its blocks once the file exists that
// LATENESS_CYCLES in the environment names. The file holds the number of macrocycles to watch.

#include <Lateness.h>

#include <cstdlib>
#include <fstream>
#include <thread>

namespace {

void probe(const char* file) {
    std::size_t cycles = 0;
    while (!(std::ifstream(file) >> cycles))
        std::this_thread::sleep_for(std::chrono::seconds(1));
    measureLateness("in the plant", cycles);
}

/// Before main, or the thread would inherit the cores that the start leaves the others.
[[gnu::constructor]] void startProbe() {
    if (const char* file = std::getenv("LATENESS_CYCLES"))
        std::thread(probe, file).detach();
}

} // namespace
