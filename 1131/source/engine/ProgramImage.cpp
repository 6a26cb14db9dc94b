#include <1131/ProgramImage.h>

#include <rackio/HartImage.h>

#include <algorithm>
#include <span>

namespace ladder {
namespace {

/// The records of modules that the project does not have are not worth the time.
void takeModules(const auto& from, auto& to) {
    for (std::size_t i = 0; i < from.size(); ++i)
        if (from[i].present || to[i].present)
            to[i] = from[i];
}

void putValues(const auto& from, auto& to) {
    for (std::size_t i = 0; i < from.size(); ++i)
        if (from[i].present)
            std::ranges::copy(from[i].value, to[i].value);
}

} // namespace

ProgramImage programImage;

void ProgramImage::forgetNames() {
    _isNamed.reset();
    _numNames = 0;
}

void ProgramImage::name(std::uint16_t group) {
    if (!_isNamed[group])
        _names[_numNames++] = group;
    _isNamed.set(group);
}

void ProgramImage::take() {
    for (const std::uint16_t group : std::span(_names).first(_numNames))
        _before[group] = points[group] = nvol1131.sPoint[group].bits;
    takeModules(nvol1131.sAnalogOut, sAnalogOut);
    takeModules(nvol1131.sAnalogOutX, sAnalogOutX);
    takeModules(nvol1131.sAnalogOutHart, sAnalogOutHart);
    _isLastScan = isBeingStopped();
    isSaved = _isLastScan || nvol1131.sVar1131up.ulSaveMode;
}

void ProgramImage::putBack() const {
    for (const std::uint16_t group : std::span(_names).first(_numNames)) {
        const auto changed = static_cast<std::uint8_t>(points[group] ^ _before[group]);
        std::uint8_t& bits = nvol1131.sPoint[group].bits;
        bits = (bits & ~changed) | (points[group] & changed);
    }
    putValues(sAnalogOut, nvol1131.sAnalogOut);
    if (!_isLastScan)
        putValues(sAnalogOutX, nvol1131.sAnalogOutX);
    for (std::size_t i = 0; i < sAnalogOutHart.size(); ++i)
        for (std::size_t loop = 0; sAnalogOutHart[i].present && loop < HART_LOOPS; ++loop)
            nvol1131.sAnalogOutHart[i].channel[loop].value[HART_CURRENT] =
                sAnalogOutHart[i].channel[loop].value[HART_CURRENT];
}

} // namespace ladder
