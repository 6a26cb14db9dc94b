#include <1131/ProgramImage.h>

#include <rackio/HartImage.h>

#include <algorithm>

namespace ladder {

ProgramImage programImage;

void ProgramImage::take() {
    std::ranges::transform(nvol1131.sPoint, points.begin(), &SPoint::bits);
    _before = points;
    sAnalogOut = nvol1131.sAnalogOut;
    sAnalogOutX = nvol1131.sAnalogOutX;
    sAnalogOutHart = nvol1131.sAnalogOutHart;
    _isLastScan = isBeingStopped();
    isSaved = _isLastScan || nvol1131.sVar1131up.ulSaveMode;
}

void ProgramImage::putBack() const {
    for (std::size_t group = 0; group < points.size(); ++group) {
        const auto changed = static_cast<std::uint8_t>(points[group] ^ _before[group]);
        std::uint8_t& bits = nvol1131.sPoint[group].bits;
        bits = (bits & ~changed) | (points[group] & changed);
    }
    const auto putValues = [](const auto& from, auto& to) {
        for (std::size_t i = 0; i < from.size(); ++i)
            std::ranges::copy(from[i].value, to[i].value);
    };
    putValues(sAnalogOut, nvol1131.sAnalogOut);
    if (!_isLastScan)
        putValues(sAnalogOutX, nvol1131.sAnalogOutX);
    for (std::size_t i = 0; i < sAnalogOutHart.size(); ++i)
        for (std::size_t loop = 0; loop < HART_LOOPS; ++loop)
            nvol1131.sAnalogOutHart[i].channel[loop].value[HART_CURRENT] =
                sAnalogOutHart[i].channel[loop].value[HART_CURRENT];
}

} // namespace ladder
