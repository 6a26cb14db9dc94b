// The rack as the program has it while it runs.
//
// A long program pauses, and the module scan, hosts and the mirror go on meanwhile. They know the
// points and outputs of whole scans alone: the program works on copies from the beginning of its
// scan, and puts back what it has changed when it has ended. Analog inputs have no copy.
#pragma once

#include <1131/NvData.h>

#include <array>
#include <bitset>
#include <cstdint>

namespace ladder {

class ProgramImage {
public:
    std::array<std::uint8_t, NUM_POINTS> points; ///< the bits of each group that has a name
    decltype(Nvol1131::sAnalogOut) sAnalogOut;
    decltype(Nvol1131::sAnalogOutX) sAnalogOutX;
    decltype(Nvol1131::sAnalogOutHart) sAnalogOutHart;
    bool isSaved; ///< in save mode, or being stopped: hosts change that for the next scan

    /// Another program names the groups of its points while it is loaded.
    void forgetNames();
    void name(std::uint16_t group);

    void take();
    /// What somebody else has changed meanwhile stays. So do the remote analog outputs of a program
    /// that is being stopped.
    void putBack() const;

private:
    std::bitset<NUM_POINTS> _isNamed;
    std::array<std::uint16_t, NUM_POINTS> _names;
    std::size_t _numNames;
    std::array<std::uint8_t, NUM_POINTS> _before;
    bool _isLastScan;
};

extern ProgramImage programImage;

} // namespace ladder
