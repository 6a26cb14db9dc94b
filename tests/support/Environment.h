// Numbers that say how long a random test runs, and where it begins.
#pragma once

#include <cstdlib>

inline unsigned long fromEnvironment(const char* name, unsigned long standard) {
    const char* value = std::getenv(name);
    return value ? std::strtoul(value, nullptr, 10) : standard;
}
