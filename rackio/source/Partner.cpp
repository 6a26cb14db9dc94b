// What the two controller modules of a shared rack tell each other through the interface's message
// box: that they live, and how the racks' power supplies are.
//
// The primary alternates between two codes. Which two they are tells the state of the supplies; the
// other module acts on the code and echoes it.

#include <rackio/ModuleBus.h>

#include "BusRegisters.h"
#include <Redund/Redundancy.h>
#include <rackio/PowerSupply.h>

namespace {

std::uint8_t __ucSendMsg;         ///< last code the primary posted
std::uint8_t __uclastmsg;         ///< last box value seen
std::uint8_t __ucHotCoreMsgCount; ///< calls that found it unchanged, counted up to the limit + 1
std::uint8_t __ucHC_LAST_INBOX_MESSAGE = 0xFF;
constexpr std::uint8_t ucCOUNT_TO_TIMEOUT = 50;

/// Lost while the partner has not read the last one.
void HotCoreWriteMessageBox(std::uint8_t value) {
    if (isSharedRack() && (interfaceStatus() & BOX_FREE))
        writeRegister(WINDOW + MESSAGE_BOX, value);
}

void postHeartbeat() {
    const std::uint8_t first = IsRackProblemPSDetected() ? 1 : 3;
    __ucSendMsg = __ucSendMsg == first ? first + 1 : first;
    HotCoreWriteMessageBox(__ucSendMsg);
}

void followHeartbeat(std::uint8_t code) {
    if (tellsFailure(code) || tellsGoodSupplies(code)) {
        IMBPutFailRegister(tellsFailure(code) ? FAIL_LINE_LOW : FAIL_LINE_HIGH);
        setRackStatusStateMachine(tellsFailure(code) ? RACK_FAILED : RACK_GOOD);
    }
    HotCoreWriteMessageBox(code);
}

} // namespace

std::uint8_t HotCoreGetLastReadMessageBox() {
    if (isSharedRack() && !(interfaceStatus() & BOX_NOTHING_NEW))
        __ucHC_LAST_INBOX_MESSAGE = readRegister(WINDOW + MESSAGE_BOX);
    return __ucHC_LAST_INBOX_MESSAGE;
}

bool IMBIsAnotherCPUModulePresent() {
    if (!isSharedRack())
        return false;
    const bool partnerPresent = interfaceStatus() & PARTNER_PRESENT;
    if (!IsRSFaultStateFeatureSelected())
        return partnerPresent;

    const std::uint8_t message = HotCoreGetLastReadMessageBox();
    if (message != __uclastmsg)
        __ucHotCoreMsgCount = 0;
    else if (__ucHotCoreMsgCount <= ucCOUNT_TO_TIMEOUT)
        ++__ucHotCoreMsgCount;
    else if (!partnerPresent)
        return false;
    __uclastmsg = message;

    if (redundancy().RedDeviceRoleIsPrimary())
        postHeartbeat();
    else
        followHeartbeat(message);
    return true;
}
