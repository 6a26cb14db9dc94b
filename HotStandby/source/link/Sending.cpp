// The send pass: every slot has its turn once, but for the two of the databases, which share one
// while the ladder's data are mirrored over Ethernet. An image of these data that lacks a write
// goes ahead of that write.

#include "ladder/LadderMirror.h"
#include "link/Medium.h"
#include "roles/HandOver.h"
#include "state/Pause.h"
#include "state/State.h"
#include <Platform/Rtos.h>

namespace redund {

RedFrameSlot sBCQueueTx;
RedFrameSlot sGenPurpQueueTx;
RedFrameSlot sDIAGQueueTx;
RedFrameSlot sHSECMDQueueTx;
RedFrameSlot s1131CMDQueueTx;
RedFrameSlot sModCMDQueueTx;
RedFrameSlot sModSCMDQueueTx;
RedFrameSlot sModAnswerQueueTx;
RedFrameSlot sModSAnswerQueueTx;
RedFrameSlot sDBQueueTx;
RedFrameSlot sDBDin1131QueueTx;

namespace {

constexpr std::uint32_t PAUSE_AFTER_FAILURE = 5; ///< ms
constexpr std::uint8_t LADDER_TURNS = 10;        ///< for each one of the other databases

std::uint8_t ucMirrorCnt;

/// A frame that does not go out stays for the next pass.
void send(RedFrameSlot& slot) {
    if (!slot.full())
        return;
    // Others run while the frame is on its way, and may give the slot a newer one.
    const RedSyncFrame frame = slot.frame();
    const std::uint32_t filling = slot.fillings();
    if (!RedundSendPacket(frame, RedGetMedia()))
        RTOS_Sleep(PAUSE_AFTER_FAILURE);
    else if (slot.fillings() == filling)
        slot.free();
}

void sendWrites() {
    for (RedFrameSlot* writes : {&s1131CMDQueueTx, &sModCMDQueueTx, &sModSCMDQueueTx,
                                 &sModAnswerQueueTx, &sModSAnswerQueueTx}) {
        if (writes->full() && ladderImageMustGoFirst())
            send(sDBDin1131QueueTx);
        send(*writes);
    }
}

void sendDatabases() {
    if (localState() != SYNC_ACTIVE || !ucEthSync() || isHandingOver()) {
        send(sDBQueueTx);
        send(sDBDin1131QueueTx);
    } else if (ucMirrorCnt < LADDER_TURNS && isMirroringDynamicData()) {
        ++ucMirrorCnt;
        send(sDBDin1131QueueTx);
    } else {
        ucMirrorCnt = 0;
        send(sDBQueueTx);
    }
}

} // namespace

void RedundSendSyncChannel() {
    chooseMedium();
    keepSerialAlive();
    for (RedFrameSlot* slot : {&sBCQueueTx, &sGenPurpQueueTx, &sDIAGQueueTx, &sHSECMDQueueTx})
        send(*slot);
    sendWrites();
    sendDatabases();
    keepEthernetAlive();
}

void sendUrgentFrames() {
    const bool othersFollow = isHandingOver() && (sDBQueueTx.full() || slotHoldsDynamicData());
    send(sBCQueueTx);
    sendWrites();
    if (slotHoldsDynamicData())
        send(sDBDin1131QueueTx);
    if (!othersFollow)
        return;
    send(sDBQueueTx);
    passPause.interrupt();
}

void SetRtcRedundSync(const RtcTime& gmt) {
    if (localState() != STAND_ALONE)
        sGenPurpQueueTx.replace({FrameClass::Clock, SET_CLOCK, gmt});
}

} // namespace redund
