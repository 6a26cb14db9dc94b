// Stands in for the ladder engine's battery-backed section: the records of its modules.
#pragma once

#include <rackio/LadderRecords.h>

#include <array>

struct LadderSection {
    std::array<SPoint, NUM_POINTS> sPoint;
    std::array<std::uint8_t, 64> ucModuleIdHW, ucModuleIdDWL;
    std::array<std::uint8_t, 32> ucIORModuleIdHW;
    be32 ulTypeOfRack;
    std::array<std::uint8_t, NUM_LOCAL_GROUPS> ucSaveMode, ucSaveIORSafeBehavior;
    std::array<SAnalogIn, 16> sAnalogIn;
    std::array<SAnalogOut, 16> sAnalogOut;
    std::array<SAnalogOutX, 16> sAnalogOutX;
    std::array<SAnalogHart, 16> sAnalogHart;
    std::array<STemperatureIn, 16> sTemperatureIn;
    std::array<SDataPulse, 2> sDataPulse;
};
extern LadderSection nvol1131;
