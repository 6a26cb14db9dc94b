// The state directory of a module that a test has started in its own process or killed.
#pragma once

#include <cstdio>
#include <filesystem>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

/// With the memory that the machine keeps for its files.
inline void removeStateDirectory(const std::string& directory) {
    for (const auto& entry : std::filesystem::directory_iterator(directory)) {
        struct stat file;
        char memory[80];
        if (lstat(entry.path().c_str(), &file) != 0)
            continue;
        std::snprintf(memory, sizeof memory, "/dev/shm/qkrm-%ju-%jx-%jx",
                      static_cast<std::uintmax_t>(file.st_uid),
                      static_cast<std::uintmax_t>(file.st_dev),
                      static_cast<std::uintmax_t>(file.st_ino));
        unlink(memory);
    }
    std::filesystem::remove_all(directory);
}
