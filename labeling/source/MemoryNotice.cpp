#include "MemoryNotice.h"

#include <bsp/KeptMemory.h>
#include <bsp/MemoryAside.h>

#include <cstdio>
#include <ctime>
#include <string>

namespace {

bool wasReplaced(const bsp::MemoryAside& memory) {
    return bsp::memoryPutAside() && memory.name == bsp::memoryPutAside();
}

void show(const bsp::MemoryAside& memory) {
    char used[32];
    std::tm local;
    std::strftime(used, sizeof used, "%F %R", localtime_r(&memory.used, &local));
    std::printf("%-20s %s, last used %s by %s\n",
                wasReplaced(memory) ? "What was kept" : "This program reads", memory.name.c_str(),
                used, memory.program.empty() ? "another build" : memory.program.c_str());
}

} // namespace

void showKeptMemory(const char* coldStart) {
    std::printf("%-20s %s (%s%s)\n", "Memory", bsp::stateDirectory(),
                coldStart ? "cold start: " : "warm start", coldStart ? coldStart : "");
    bool canGoBack = false;
    for (const bsp::MemoryAside& memory : bsp::memoriesAside())
        if (wasReplaced(memory) || (coldStart && memory.isReadable)) {
            show(memory);
            canGoBack = true;
        }
    if (canGoBack)
        std::printf("%-20s stop the module, rename nvram to %s and then the file that you want to "
                    "nvram, and start its program\n",
                    "To go back", bsp::nextNameAside().c_str());
}
