#include "ladder/LadderMirror.h"

#include "ladder/HostWrites.h"
#include "ladder/Images.h"
#include "link/Link.h"
#include "mirror/Applications.h"
#include "mirror/DataSeg.h"
#include "mirror/Delivery.h"
#include "mirror/Diagnostics.h"
#include "roles/HandOver.h"
#include "state/Pause.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <1131/LadderHW.h>
#include <1131/Mirrored.h>

#include <algorithm>
#include <bitset>
#include <optional>
#include <utility>

namespace redund {
namespace {

std::array<std::uint8_t, MAX_1131_DATA_IMAGE_SIZE> auc1131DataImage;
CDataSeg Red1131DS(auc1131DataImage);

std::uint8_t uc1131Service;   ///< of the update that is still to be sent; 0 none
std::uint8_t serviceUnderWay; ///< of the image that is being sent; 0 none
/// What is on or off in the image that goes over the serial line for a change of roles.
struct Switches {
    be32 runs = nvol1131.sVar1131.ulRun;
    SVar1131up modes = nvol1131.sVar1131up;
    std::bitset<ladder::NUM_CHANNELS + ladder::FIRST_TEMPORARY_BOOL> bits; ///< as a DatumSet's
};
std::optional<Switches> switchesSent;
RedTimer sinceSegment; ///< of the dynamic data, on the serial line

/// No scan waits for the serial line, where a segment takes 90 ms. The pauses leave room for
/// others, above all for the writes of Modbus masters.
bool lineIsFree() {
    constexpr std::uint32_t PAUSE = 120; // ms
    return !sDBDin1131QueueTx.full() && (isHandingOver() || sinceSegment.timeout(PAUSE));
}

/// Dynamic data that wait for the end of the ladder's pass, while the next ones may arrive.
std::array<std::uint8_t, MAX_1131_DATA_IMAGE_SIZE> arrivedData;
std::size_t arrivedLength;

/// The time from one image of the dynamic data to the next, smoothed over 16 of them.
class MirrorCycle {
public:
    std::uint32_t ulAvgLadderCycleSync = 0;

    void imageBegins(std::uint32_t tick) {
        constexpr std::uint32_t IMAGES = 16;
        if (_count == IMAGES) {
            ulAvgLadderCycleSync = (tick - _windowStart + ulAvgLadderCycleSync) / IMAGES;
            _count = 0;
        }
        if (_count++ == 0)
            _windowStart = tick;
    }

private:
    std::uint32_t _count = 0;
    std::uint32_t _windowStart = 0;
} mirrorCycle;

bool beginsDynamicData(const RedSyncFrame& segment) {
    const auto head = ByteReader(segment.payload()).take<SegmentHead>();
    return segment.ucService == RED_1131_DYNAMIC && (head.uiPacket & ~MORE_SEGMENTS) == 0;
}

/// Fills the free slot, with the first segment of a new image unless one of that service is under
/// way. False when no transaction may begin.
bool sendSegment(std::uint8_t service) {
    if (serviceUnderWay != service &&
        !Red1131DS.begin(RedGet1131Databases(auc1131DataImage, service))) {
        serviceUnderWay = 0;
        return false;
    }
    sDBDin1131QueueTx.put(Red1131DS.GenerateTransaction(service));
    serviceUnderWay = Red1131DS.inProgress() ? service : 0;
    if (service == RED_1131_DYNAMIC && serviceUnderWay == 0)
        delivered.ladder = Red1131DS.crc();
    return true;
}

void noteSwitches() {
    switchesSent.reset();
    if (ucEthSync() || !isHandingOver())
        return;
    switchesSent.emplace();
    for (std::size_t place = 0; place < switchesSent->bits.size(); ++place)
        switchesSent->bits[place] = DatumSet::datumAt(place).bit();
}

/// A mode goes with the next image only, and so does a start or stop of the program.
void oweSwitches() {
    for (std::size_t place = 0; place < switchesSent->bits.size(); ++place)
        if (const ladder::Datum datum = DatumSet::datumAt(place);
            datum.bit() != switchesSent->bits[place]) {
            switchesSent->bits.flip(place);
            owedWrites.add(datum);
        }
    if (nvol1131.sVar1131.ulRun != switchesSent->runs ||
        !std::ranges::equal(memoryOf(nvol1131.sVar1131up), memoryOf(switchesSent->modes)))
        switchesSent.reset();
}

void abandonImage() {
    Red1131DS.abandon();
    serviceUnderWay = 0;
    switchesSent.reset();
}

/// The dynamic data go on only while they may be mirrored.
void abandonStrandedData() {
    if ((serviceUnderWay != RED_1131_DYNAMIC && !slotHoldsDynamicData()) ||
        isMirroringDynamicData())
        return;
    if (slotHoldsDynamicData())
        sDBDin1131QueueTx.free();
    if (serviceUnderWay == RED_1131_DYNAMIC)
        abandonImage();
}

void sendDataOverSerial() {
    if (ucEthSync() || serviceUnderWay != RED_1131_DYNAMIC || !lineIsFree())
        return;
    sendSegment(RED_1131_DYNAMIC);
    sinceSegment.start();
}

bool Red1131ConfigMustBeTransferred() {
    return own.analysis.uc1131DownloadComplete && localState() == UPDATING_SECONDARY &&
           is1131Application(own.analysis.ucApp);
}

void sendConfiguration() {
    if (uc1131Service == 0 || sDBDin1131QueueTx.full() || !sendSegment(uc1131Service) ||
        serviceUnderWay != 0)
        return;
    own.analysis.ucServConf = own.analysis.ucApp;
    uc1131Service = 0;
    trace(DBG_1131, " uc1131Service = RED_NONE ");
}

/// The role may change while the ladder's pass is waited for.
bool applyConfiguration(std::uint8_t service) {
    const RtosLock betweenPasses(pLadder->cycleLock);
    if (!isStandby() || !RedUpdate1131Databases(Red1131DS.item(), service))
        return false;
    arrivedLength = 0;
    return true;
}

} // namespace

// --- on the ACTIVE -------------------------------------------------------------------------------

bool is1131TransferInProgress() {
    return serviceUnderWay != 0;
}

void RedRestart1131ConfigService(std::uint8_t application) {
    if (own.analysis.ucServConf != 0)
        return;
    uc1131Service = is1131Application(application) ? serviceOf1131(application) : 0;
    abandonImage();
}

void RedTransfer1131Config() {
    if (!isActive())
        return;
    // The tool has gone in the middle of a download, or the redundancy's memory is newer than it.
    if (!own.analysis.uc1131DownloadComplete && ladder::isDownloadSettled())
        setDownloadComplete(true);
    abandonStrandedData();
    sendDataOverSerial();
    if (Red1131ConfigMustBeTransferred())
        sendConfiguration();
    sendOwedWrite();
}

/// A partner that has found a difference waits for the line to be free.
bool isMirroringDynamicData() {
    return isActive() && (localState() == SYNCHRONIZING || localState() == SYNC_ACTIVE) &&
           ladderLayoutIsEqual() && own.analysis.uc1131DownloadComplete &&
           (partner.analysis.ucConfConclusion != CONF_DIFFERENT || is1131TransferInProgress());
}

bool mirrorDynamicData() {
    // The scan sleeps between two segments, so this may have ended meanwhile.
    if (!isMirroringDynamicData())
        return true;
    const bool begins = serviceUnderWay != RED_1131_DYNAMIC;
    if (!ucEthSync() && (!begins || (isHandingOver() && switchesSent) || !lineIsFree()))
        return true;
    if (sDBDin1131QueueTx.full())
        return false;
    if (begins) {
        mirrorCycle.imageBegins(RTOS_GetTicks());
        sinceSegment.start();
        noteSwitches();
    }
    sendSegment(RED_1131_DYNAMIC);
    sendPause.interrupt(); // a scan has ten tries: one lost to a full slot doubles the age of 10 KB
    if (!is1131TransferInProgress() || !ucEthSync())
        return true;
    trace(DBG_1131, " 1131 Cyclic Gen. Red1131DS.hTrStatus != RED_S_OK ");
    return false;
}

bool ladderMayRest() {
    if (ladder::isBeingStopped() ||
        (pLadder && pLadder->staged.state() == ladder::DownloadState::Committed))
        return false;
    return ucEthSync() || !isMirroringDynamicData() ||
           (switchesSent && serviceUnderWay == 0 && !slotHoldsDynamicData());
}

bool ladderIsDelivered() {
    if (owesWrites() || slotHoldsDynamicData())
        return false;
    return !ucEthSync() || !isMirroringDynamicData() ||
           (serviceUnderWay == 0 && delivered.ladder == crcOfDynamicData());
}

void sendLastData() {
    if (!ucEthSync() && switchesSent)
        oweSwitches();
    else if (ucEthSync() && isMirroringDynamicData() && !sDBDin1131QueueTx.full() &&
             !ladderIsDelivered() && sendSegment(RED_1131_DYNAMIC))
        sendPause.interrupt();
    sendOwedWrite();
}

std::uint32_t timeToMirrorDynamicData() {
    return isSynchronised() ? mirrorCycle.ulAvgLadderCycleSync : 0;
}

bool slotHoldsDynamicData() {
    return sDBDin1131QueueTx.full() && sDBDin1131QueueTx.frame().ucService == RED_1131_DYNAMIC;
}

bool ladderImageMustGoFirst() {
    return sDBDin1131QueueTx.full() && beginsDynamicData(sDBDin1131QueueTx.frame());
}

void setDownloadComplete(bool complete) {
    own.analysis.uc1131DownloadComplete = complete ? RED_TRUE : RED_FALSE;
    if (complete)
        trace(DBG_RDSM_EVS, " [RDSM_EVS] ** EndOf1131Download ** ");
}

void reinit1131Transactions() {
    Red1131DS.ReinitTransactionControls();
    sDBDin1131QueueTx.free();
    uc1131Service = 0;
    abandonImage();
}

// --- on the STANDBY ------------------------------------------------------------------------------

bool treat1131Segment(const RedSyncFrame& segment) {
    if (!isStandby() || !pLadder)
        return false;
    if (beginsDynamicData(segment))
        imageBegins();

    const bool dynamic = segment.ucService == RED_1131_DYNAMIC;
    TransferCounters& count = transferCounters;
    const CDataSeg::Status status = Red1131DS.GetTransaction(segment);
    if (status == CDataSeg::Status::Failed)
        ++(dynamic ? count.ulCnt1131Dyn_TidRecFAIL : count.ulCnt1131_TidRecFAIL);
    if (status != CDataSeg::Status::Complete)
        return false;
    ++(dynamic ? count.ulCnt1131Dyn_TidRecOK : count.ulCnt1131_TidRecOK);
    if (!dynamic)
        return applyConfiguration(segment.ucService);
    std::ranges::copy(Red1131DS.item(), arrivedData.begin());
    arrivedLength = Red1131DS.item().size();
    imageHasArrived();
    delivered.ladder = Red1131DS.crc();
    return false;
}

void applyDynamicData() {
    const Bytes image = std::span(arrivedData).first(std::exchange(arrivedLength, 0));
    if (image.empty() || !RedUpdate1131Databases(image, RED_1131_DYNAMIC))
        return;
    if (nvol1131.sVar1131.ulRun)
        pLadder->Execute_MOV_opcode();
    if (resultsHaveCome)
        pLadder->results().take(partner.status.mirrorsBlockInputs);
    redoRecentWrites();
}

} // namespace redund
