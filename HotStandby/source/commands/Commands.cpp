/*
 * Defines three of the per-pass entry points with empty bodies.
 */
#include "commands/Commands.h"

namespace redund {

void RedundSyncCommandControl() {}
void RedTreatMB_FW_Cmds() {}
void RedCheckSlaveModbus() {}

} // namespace redund
