// What hosts ask of one module and the partner must do as well: the commands of the HSE stack, and
// the writes of Modbus masters.
#pragma once

#include "link/Frame.h"
#include <Redund/PartnerCommands.h>

namespace redund {

// --- the HSE stack -------------------------------------------------------------------------------

/// Sends the stack's request to the partner. The stack gets its answer within 5 s.
void sendRequest(PartnerCommand command, Bytes values);
/// Sends the stack's answer to the partner's request.
void sendAnswer(PartnerCommand command, std::uint32_t result, std::uint32_t reason);
/// The stack has made the assignment that it had asked the partner for.
void endAssignment();
/// In every pass: treats the command in sHSECMDQueueRx, and the time-outs of the own ones.
void RedundSyncCommandControl();

// --- the Modbus slave ----------------------------------------------------------------------------

/// From now on the slave's calls are answered with regard to the partner.
void connectModbusControls();
/// In every pass, and between two: treats the write or answer in sModCMDQueueRx.
void RedTreatMB_FW_Cmds();
/// In every pass: a synchronised STANDBY applies the configuration that its partner has applied.
void followPartnersApply();
/// In every pass: keeps the bad condition "Modbus".
void RedCheckSlaveModbus();
/// Applies the slave's configuration again, once there is a slave.
void applyModbus();
/// Logs the slave's controls.
void logModbusControls();

} // namespace redund
