// What becomes of a frame that has arrived: it is checked, and given to the receiver of its class.

#include "ladder/HostWrites.h"
#include "link/Diag.h"
#include "link/Medium.h"
#include "mirror/Mirror.h"
#include "roles/HandOver.h"
#include "roles/Supervision.h"
#include "state/Pause.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Rtos.h>

#include <algorithm>

namespace redund {

std::array<RedFrameSlot, 2> sDIAGQueueRx;
RedFrameSlot sHSECMDQueueRx;
std::array<RedFrameSlot, 4> sModCMDQueueRx;
RefusedFrames refusedFrames;
SerialTraffic serialTraffic;

namespace {

/// Answers whether it has taken the frame. Only then the partner counts as heard.
using Receiver = bool (*)(const RedSyncFrame& frame);

// The first slot that is not full takes the frame; with none free, the last one is offered it and
// refuses. A slot's place does not tell the age of its frame: when both diagnostic slots are full
// and the first is emptied, the next frame goes into the first although the one in the second is
// older.
bool putIntoFreeSlot(std::span<RedFrameSlot> slots, const RedSyncFrame& frame) {
    const auto free = std::ranges::find(slots, false, &RedFrameSlot::full);
    return (free == slots.end() ? slots.back() : *free).put(frame); // which counts a refusal
}

bool takeDiag(const RedSyncFrame& frame) {
    return putIntoFreeSlot(sDIAGQueueRx, frame);
}

bool takeHseCommand(const RedSyncFrame& frame) {
    return sHSECMDQueueRx.put(frame);
}

bool takeModbusWrite(const RedSyncFrame& frame) {
    const bool taken = putIntoFreeSlot(sModCMDQueueRx, frame);
    // Reached whether or not a slot was free for the write.
    passPause.interrupt();
    return taken;
}

/// The treatment may wait, so its frames stand in line, whatever medium they came on.
template <void (*Treatment)(const RedSyncFrame&), const char* Name>
bool treatAtOnce(const RedSyncFrame& frame) {
    // Each pair of Treatment and Name has its own section, created when its first frame arrives:
    // database frames wait for one another, but not for ladder commands.
    static RtosCriticalSection* const section = RTOS_CreateCriticalSection(Name);
    // Started before the wait for the lock, as that and the treatment take time; the caller starts
    // it again afterwards.
    LastSyncTimer.start();
    const RtosLock lock(section);
    Treatment(frame);
    return true;
}
// These are named arrays because a string literal cannot be a template argument.
constexpr char DB_QUEUE_RX[] = "DBQueueRx";
constexpr char RX_SYNC_PATH[] = "RxSyncPath";

bool setClock(const RedSyncFrame& frame) {
    ByteReader in(frame.payload());
    const auto time = in.take<RtcTime>();
    // A frame that fails here leaves the clock as it is and does not restart LastSyncTimer.
    if (frame.ucService != SET_CLOCK || !in.done())
        return false;
    trace(DBG_RDSM_EVS, " Set RTC by redundancy ");
    SetRtcTmTimeGmt(time);
    return true;
}

template <bool Taken>
bool discard(const RedSyncFrame&) {
    return Taken;
}

struct ClassRow {
    FrameClass frameClass;
    Receiver receiver;
};
// Having rows, classes 5 and 6 are not counted as unknown, but they do not restart LastSyncTimer;
// IdsCommand and Idle frames, dropped as well, do.
constexpr ClassRow CLASSES[] = {
    {FrameClass::Diag, takeDiag},
    {FrameClass::HseCommand, takeHseCommand},
    {FrameClass::Database, treatAtOnce<DbServicesTreatment, DB_QUEUE_RX>},
    {FrameClass::IdsCommand, discard<true>},
    {FrameClass{5}, discard<false>},
    {FrameClass{6}, discard<false>},
    {FrameClass::LadderCommand, treatAtOnce<Red1131CmdsServicesTreatment, RX_SYNC_PATH>},
    {FrameClass::ModbusWrite, takeModbusWrite},
    {FrameClass::Clock, setClock},
    {FrameClass::Idle, discard<true>},
};

/// Null, and the reason is counted, for a frame that is refused.
Receiver receiverOf(const RedSyncFrame& frame, std::size_t length) {
    if (length < sizeof(FrameHead) || length != frame.uiPackSize) {
        ++refusedFrames.uiLengthMismatch;
        return nullptr;
    }
    const ClassRow* row = std::ranges::find(CLASSES, frame.ucClass, &ClassRow::frameClass);
    // A refused frame raises just one counter, that of the first test it fails. Idle frames pass
    // whatever their CRC.
    if (row == std::end(CLASSES))
        ++refusedFrames.uiUnknownMsgRec;
    else if (frame.ucClass != FrameClass::Idle && frame.ulPackCrc != frame.crc())
        ++refusedFrames.uiCrcMismatch;
    else
        return row->receiver;
    return nullptr;
}

} // namespace

void RedundPullingSyncChannel(SyncMedium medium) {
    RedSyncFrame frame;
    const std::optional<std::size_t> length = receivePacket(frame, medium);
    if (!length)
        return;
    // Counted before the checks, so the numbers include frames that are refused below.
    if (medium == SYNC_PATH_SERIAL && *length > 0)
        serialTraffic = {serialTraffic.frames + 1,
                         serialTraffic.bytes + static_cast<std::uint32_t>(*length)};
    const Receiver receiver = receiverOf(frame, *length);
    if (!receiver)
        return;
    if (medium == SYNC_PATH_SERIAL)
        serialCableWorks();
    if (receiver(frame))
        LastSyncTimer.start();
    // A status ends the pause even when no slot was free for it; during a hand-over, every frame
    // that passed the checks does.
    const bool isStatus = frame.ucClass == FrameClass::Diag && frame.ucService == DIAG_STATUS;
    if (isStatus || isHandingOver())
        passPause.interrupt();
}

} // namespace redund
