// Application time is node time plus an offset, so it runs evenly between two settings.

#include <APShell/ApplicationTime.h>

#include "NodeTime.h"
#include <Platform/Hardware.h>
#include <Platform/RealTimeClock.h>
#include <bsp/KeptMemory.h>

/// Application time minus node time; 0 while the application time was never set.
NV_COLDZ std::uint64_t tvSmkCurrentTimeOffset;

std::uint64_t DltfpDlTime31msc() {
    return HRTimers_Get_1_8192ms_Timer() >> 8;
}

std::uint64_t applicationTimeAt(std::uint64_t nodeTime) {
    return nodeTime + tvSmkCurrentTimeOffset;
}

std::uint64_t ReadAppTime() {
    return applicationTimeAt(DltfpDlTime31msc());
}

void FbsTimeSync(std::uint64_t applicationTime) {
    tvSmkCurrentTimeOffset = applicationTime - DltfpDlTime31msc();
}

void resumeApplicationTime() {
    if (tvSmkCurrentTimeOffset == 0)
        return;
    FbsTimeSync(HseGet_SmCurrentTime());
}

std::uint64_t Read25nsTimerClock() {
    return HRTimers_Get_25ns_Timer();
}

float GetElapsed25nsTimerClock(std::uint64_t stamp) {
    return static_cast<float>(Read25nsTimerClock() - stamp) * 2.5e-5f;
}
