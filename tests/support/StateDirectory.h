// The state directory of a module that a test has started in its own process or killed.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

/// One that is the same in the process of a death test, which starts the program afresh.
inline std::string sharedStateDirectory() {
    if (!std::getenv("TEST_STATE")) {
        char path[] = "/tmp/qkrm-test-XXXXXX";
        setenv("TEST_STATE", mkdtemp(path), 1);
    }
    return std::getenv("TEST_STATE");
}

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
