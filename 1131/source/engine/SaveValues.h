// The outputs in save mode, after the program was stopped and (the points) at a warm start.
#pragma once

#include <1131/NvData.h>

namespace ladder {

/// Every configured output group takes its save pattern, for the points that the project names.
void savePoints();
/// Every analog output module takes the safe values that its _MAO instruction names.
void saveAnalogOutputs();

/// Those that the program in force drives, for the next one.
class DrivenAnalogOutputs {
public:
    DrivenAnalogOutputs();
    /// The next program is in force: what it does not drive any more takes its safe values.
    void saveThoseLeft() const;

private:
    decltype(Nvol1131::sAnalogOut) _saved;
};

} // namespace ladder
