// Supervision of the racks' power supplies.
//
// While the resource block's fault-state feature is selected, a failed supply in any rack stops the
// module scan and lowers the fail line, so that the output modules go to their safe state; 3 s
// after the last rack is good again the line rises and the scan resumes. Without the feature the
// failure is only recorded in the traceback log.
#pragma once

#include <cstdint>

/// Diagnostic of a rack's supply.
enum RackDiag : std::uint8_t {
    RACK_NOT_READ = 0,
    RACK_GOOD = 1,
    RACK_FAILED = 2,
    RACK_NO_SUPPLY = 3, ///< the answer names no supply
    RACK_NO_ANSWER = 4,
    RACK_UNSTABLE = 5, ///< two reads differed
};

/// One step, called by every scan-in.
void getRackStatusAndTakeAction();
/// Whoever scans first after a start has written its outputs: the fail line rises, but not while
/// the supervision keeps it low.
void releaseOutputs();

/// Whether the module scan may run and the blocks may use the racks. They may before the fail line
/// rises: the outputs are then those of now.
bool IsRackStatusPS_EnableInOut();
bool IsRackProblemPSDetected(); ///< whether a failure stands
bool IsRSFaultStateFeatureSelected();
/// Follows what the partner sees: RACK_FAILED or RACK_GOOD.
void setRackStatusStateMachine(RackDiag seen);

/// As it was last read.
RackDiag getIOServerRackDiag(std::uint8_t rack);
