// The outputs in save mode, after the program was stopped and (the points) at a warm start.
#pragma once

namespace ladder {

/// Every configured output group takes its save pattern, for the points that the project names.
void savePoints();
/// Every analog output module takes the safe values that its _MAO instruction names.
void saveAnalogOutputs();

} // namespace ladder
