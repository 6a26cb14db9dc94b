#include "CodePosition.h"

#include <Platform/Traceback.h>

const char* baseName(const char* path) {
    const char* slash = std::strrchr(path, '/');
    return slash ? slash + 1 : path;
}

[[gnu::noinline]] std::uint32_t GetCurPC() {
    return CALLER_POSITION();
}
