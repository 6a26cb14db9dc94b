// The link layer: carries every frame between the two modules.
//
// A producer puts a frame into its slot. Every 10 ms "Redund Tx Link" empties the slots over the
// medium that it has chosen, and keeps the others alive with idle frames. One thread for each
// medium checks what arrives and hands it to the receiver of its class (the table in
// Reception.cpp). Nothing is acknowledged or repeated here. Modbus writes and the ladder's dynamic
// data wait for no pass (state/Pause.h).
#pragma once

#include "link/Frame.h"
#include <Platform/RealTimeClock.h>
#include <Platform/SyncPath.h>

#include <array>
#include <cstdint>

namespace redund {

// To the partner, in the order in which they are sent.
extern RedFrameSlot sBCQueueTx;         ///< the status object
extern RedFrameSlot sGenPurpQueueTx;    ///< the clock
extern RedFrameSlot sDIAGQueueTx;       ///< identity and configuration analysis
extern RedFrameSlot sHSECMDQueueTx;     ///< commands of the HSE stack
extern RedFrameSlot s1131CMDQueueTx;    ///< supervision writes
extern RedFrameSlot sModCMDQueueTx;     ///< Modbus TCP writes
extern RedFrameSlot sModSCMDQueueTx;    ///< Modbus RTU writes
extern RedFrameSlot sModAnswerQueueTx;  ///< the answers to the partner's TCP writes
extern RedFrameSlot sModSAnswerQueueTx; ///< and to its RTU writes
extern RedFrameSlot sDBQueueTx;         ///< segments of the databases
extern RedFrameSlot sDBDin1131QueueTx;  ///< segments of the ladder's images

// From the partner, for "Redundancy", which frees them. What finds no place is dropped.
extern std::array<RedFrameSlot, 2> sDIAGQueueRx;
extern RedFrameSlot sHSECMDQueueRx;
extern std::array<RedFrameSlot, 4> sModCMDQueueRx; ///< a write and an answer of each kind

/// Opens the media. False when the module has no sync line.
bool SYP_Init(SyncPath& path);
/// The media that were opened.
SyncPath& media();

/// One pass over the slots.
void RedundSendSyncChannel();
/// Sends what does not wait for the next pass: a new status, the writes, and the ladder's dynamic
/// data; during a change of roles all databases.
void sendUrgentFrames();
/// Waits for one frame on the medium, checks it and hands it on.
void RedundPullingSyncChannel(SyncMedium medium);

/// The medium of the slots' frames.
SyncMedium RedGetMedia();
inline bool ucEthSync() {
    return RedGetMedia() != SYNC_PATH_SERIAL;
}
/// Whether datagrams of the partner arrive on that Ethernet medium.
bool RedCheckEthStatus(SyncMedium medium);
/// A bit for each Ethernet medium on which the partner should be heard and is not.
std::uint8_t silentEthernetMedia();
/// Keeps to the serial line for 30 s, while that works.
void RedForceSerial();
/// Does the same, and forgets the partner's addresses.
void ReinitRedDll();
/// Takes the partner's addresses from its identity; Ethernet can be used from then on.
void SYP_UpdateSyncPathRemoteIPs();

/// Sets the partner's clock.
void SetRtcRedundSync(const RtcTime& gmt);

struct RefusedFrames {
    std::uint16_t uiLengthMismatch;
    std::uint16_t uiUnknownMsgRec;
    std::uint16_t uiCrcMismatch;
};
extern RefusedFrames refusedFrames;

/// All that has arrived on the serial line, refused or not.
struct SerialTraffic {
    std::uint32_t frames, bytes;
};
extern SerialTraffic serialTraffic;

void PrintRedDllTimeouts();

} // namespace redund
