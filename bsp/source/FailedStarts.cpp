#include "FailedStarts.h"

#include <bsp/FailedStarts.h>
#include <bsp/Guard.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

namespace {

/// How far the suspicion has got that the kept memory is why the module fails. Below the first name
/// it counts faults.
enum Suspicion : std::uint8_t {
    Suspected = 5,
    Without = 6, ///< a start without it is under way
    Cleared = 7, ///< that has failed as well
    Innocent = 8,
};
constexpr std::uint8_t LONGEST_PAUSE = 7; ///< 64 s

std::uint8_t pauses; ///< 0: none, n: 2^(n - 1) s
std::uint8_t suspicion;
bool isReset;

/// Of the environment. It has no digits until there is a reset.
char variable[] = "FAILED_STARTS=\0\0";
constexpr std::size_t DIGITS = sizeof variable - 3;

void writeDigits() {
    variable[DIGITS] = static_cast<char>('0' + pauses);
    variable[DIGITS + 1] = static_cast<char>('0' + suspicion);
}

[[gnu::constructor]] void takeOver() {
    const char* const digits = std::getenv("FAILED_STARTS");
    isReset = digits && std::strlen(digits) == 2;
    if (isReset) {
        pauses = static_cast<std::uint8_t>(std::clamp(digits[0] - '0', 0, int{LONGEST_PAUSE}));
        suspicion = static_cast<std::uint8_t>(std::clamp(digits[1] - '0', 0, int{Innocent}));
        writeDigits();
    }
    putenv(variable);
}

} // namespace

bool bsp::startedByReset() {
    return isReset;
}

void bsp::pauseBeforeStart() {
    if (pauses == 0)
        return;
    const unsigned seconds = 1u << (pauses - 1);
    std::printf("%-20s in %u s, as the last one failed\n", "Start", seconds);
    sleep(seconds);
}

bool bsp::isWithoutKeptMemory() {
    return suspicion == Without;
}

void kernel::handOnFailedStarts(bsp::ResetCause cause) {
    if (cause == bsp::ResetCause::Request || bsp::hasRunForLong()) {
        pauses = suspicion = 0;
    } else if (cause == bsp::ResetCause::Outside) {
        pauses = std::min<std::uint8_t>(pauses + 1, LONGEST_PAUSE);
    } else {
        suspicion = std::min<std::uint8_t>(suspicion + 1, Innocent);
        pauses = suspicion - 1; // the plant does not wait after the first fault
    }
    writeDigits();
}

kernel::MemoryToUse kernel::memoryToUse() {
    return suspicion == Suspected ? MemoryToUse::New
           : suspicion == Cleared ? MemoryToUse::PutAside
                                  : MemoryToUse::Kept;
}

void kernel::memoryIsInUse() {
    if (memoryToUse() != MemoryToUse::Kept)
        ++suspicion;
}

void kernel::memoryStaysInUse() {
    suspicion = Suspected - 1;
}
