// How tests see that a soft assertion or another event was reported.
#pragma once

#include <Platform/Traceback.h>

inline int tracebackCount(std::int32_t code) {
    int count = 0;
    for (std::optional i = GetFirstTraceBackIdx(); i; i = GetNextTraceBackIdx(*i))
        count += GetTraceBack(*i).code == code && GetTraceBack(*i).date != 0;
    return count;
}
