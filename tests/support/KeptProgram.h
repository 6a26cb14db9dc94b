// What the programs have in common that a KilledModuleTest starts and kills.
#pragma once

#include <bsp/KeptMemory.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>

/// Ends the program with a line when something is not as it must be.
inline void require(bool holds, const char* what) {
    if (holds)
        return;
    std::printf("%s\n", what);
    std::exit(EXIT_FAILURE);
}

inline void attachDirectory(const char* directory) {
    const bsp::KeptMemoryResult memory = bsp::attachKeptMemory(directory);
    require(memory.ok, memory.error);
}

/// Everything that the last life has left was found as it must be.
inline void sayReady(std::uint32_t lives, std::uint32_t restarts) {
    std::printf("ready %u %u\n", lives, restarts);
    std::fflush(stdout);
}
