// What hosts ask of one module and the partner must do as well. Each function is a step of every
// pass of "Redundancy".
#pragma once

namespace redund {

/// Treats the HSE stack's command in sHSECMDQueueRx, and the time-out of the own one.
void RedundSyncCommandControl();
/// Treats the Modbus write or answer in sModCMDQueueRx.
void RedTreatMB_FW_Cmds();
/// Keeps the bad condition "Modbus".
void RedCheckSlaveModbus();

} // namespace redund
