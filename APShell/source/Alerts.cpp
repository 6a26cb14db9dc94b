// No alert leaves the device: blocks keep theirs as not reported.

#include <APShell/Alerts.h>

void FbsAlertNotifyReq(blocks::AlertMessage, std::uint16_t, std::uint8_t) {}
void FbsAlertAck(std::uint16_t, std::uint8_t) {}
void FbsClrAllBlkAlerts(std::uint8_t) {}
