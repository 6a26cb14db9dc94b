// Whose battery-backed memory the state directory holds: the one in use, and those put aside
// because a program could not use them.
#pragma once

#include <ctime>
#include <string>
#include <vector>

namespace bsp {

/// Writes into the memory's head which program runs on it now.
void signKeptMemory(const std::string& program);

/// A file in the directory with memory that was put aside, by a start or by a person: "nvram." and
/// anything.
struct MemoryAside {
    std::string name;
    std::string program; ///< that ran on it last; empty when its head does not tell
    std::time_t used;    ///< when that was
    bool isReadable;     ///< this program can go on with it
};
/// All of them, the last used one first.
std::vector<MemoryAside> memoriesAside();
/// The name that the next one gets.
std::string nextNameAside();
/// The name of the one whose place the present memory has taken, until that is forgotten; or null.
const char* memoryPutAside();
/// The module has started on the present memory: the next start does not tell of the one before.
void forgetMemoryPutAside();

} // namespace bsp
