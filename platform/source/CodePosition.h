// Where in the program something happened.
#pragma once

#include <cstdint>

/// A code address relative to the program's load address, as `addr2line` takes it.
std::uint32_t codePosition(const void* address);
#define CALLER_POSITION() codePosition(__builtin_return_address(0))

/// The file's name without its folders.
const char* baseName(const char* path);
