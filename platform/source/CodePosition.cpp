#include "CodePosition.h"

#include <Platform/Traceback.h>

#include <cstring>

extern "C" const char __executable_start[]; // the linker's

std::uint32_t codePosition(const void* address) {
    return static_cast<std::uint32_t>(static_cast<const char*>(address) - __executable_start);
}

const char* baseName(const char* path) {
    const char* slash = std::strrchr(path, '/');
    return slash ? slash + 1 : path;
}

[[gnu::noinline]] std::uint32_t GetCurPC() {
    return CALLER_POSITION();
}
