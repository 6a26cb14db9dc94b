// Where in the program something happened.
#pragma once

#include <bsp/ProgramFile.h>

#define CALLER_POSITION() bsp::programPosition(__builtin_return_address(0))

/// The file's name without its folders.
const char* baseName(const char* path);
