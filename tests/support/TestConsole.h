// Stands in for the maintenance console and keeps what commands reply. For one source of a test
// program.
#pragma once

#include <Platform/Console.h>

#include <cstdarg>
#include <cstdio>
#include <string>
#include <vector>

inline std::vector<std::string> consoleReplies;

void DbgAddReply(int, const char* format, ...) {
    char line[200];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    consoleReplies.push_back(line);
}
