#include "link/Medium.h"

#include "mirror/BlockTransfer.h"
#include "roles/Supervision.h"
#include "state/State.h"
#include "state/Timers.h"
#include "state/Trace.h"
#include <Platform/Log.h>
#include <Platform/Rtos.h>

#include <bit>

namespace redund {
namespace {

// Times in ms.
constexpr std::uint32_t DISTRUST = 30000; ///< of a medium that has failed
constexpr std::uint32_t SERIAL_IDLE = 3000;
constexpr std::uint32_t SERIAL_UNTIL_SAFE_LIMIT = 15000;
constexpr std::uint32_t LONGEST_ON_LINE = 200;     ///< of a frame
constexpr int uEth_MediaSwitchOver_Timeout = 1000; ///< of silence, after which a medium is left

struct Timeouts {
    int idle;         ///< period of idle frames
    int badCondition; ///< of silence
};
constexpr Timeouts IN_USE{250, 2500};
constexpr Timeouts IN_RESERVE{750, 5000};

struct Ethernet {
    bool validated = false; ///< the partner's address is known
    bool status = true;     ///< its datagrams arrive
    bool sends = true;      ///< the last frame went out
    Timeouts timeouts = IN_USE;
    IpAddress partner{};
    RedTimer lastReceived{RedTimer::LONGEST_PASS};
    RedTimer lastSent;
    RedTimer lastFailed;

    bool silent() const { return lastReceived.timeout(uEth_MediaSwitchOver_Timeout); }
};
std::array<Ethernet, 2> ethernet;

SyncPath* openMedia;
SyncMedium uiMediaRet = SYNC_PATH_SERIAL;
RedTimer SerialTestTimer; ///< since the last frame was sent on the serial line
RedTimer sinceSegmentOnLine;
RedTimer AssumeSafeSyncTimeout; ///< since that line has been the medium

void use(SyncMedium medium) {
    if (medium == uiMediaRet)
        return;
    uiMediaRet = medium;
    mediumHasChanged();
    ++statistics.media.ulChangeTo[medium];
    ++statistics.media.ulAllMediaChange;
    if (medium == SYNC_PATH_SERIAL)
        return AssumeSafeSyncTimeout.start();
    ethernet[medium].timeouts = IN_USE;
    ethernet[1 - medium].timeouts = IN_RESERVE;
}

/// A link may carry one direction only: then the partner tells.
bool works(SyncMedium medium) {
    if (medium == SYNC_PATH_SERIAL)
        return !serialCableHasFailed();
    const bool partnerHearsNothing = partner.status.silentMedia >> medium & 1;
    const Ethernet& link = ethernet[medium];
    return link.validated && link.sends && !link.silent() && !partnerHearsNothing;
}

bool isTrusted(SyncMedium medium) {
    return medium == SYNC_PATH_SERIAL || ethernet[medium].lastFailed.timeout(DISTRUST);
}

/// One that has failed and works again is better than none.
SyncMedium bestMedium() {
    for (const bool trustsAll : {false, true})
        for (const SyncMedium medium : {SYNC_PATH_ETH1, SYNC_PATH_ETH2, SYNC_PATH_SERIAL})
            if (works(medium) && (trustsAll || isTrusted(medium)))
                return medium;
    return SYNC_PATH_SERIAL;
}

void sendIdleFrame(SyncMedium medium) {
    RedundSendPacket({FrameClass::Idle, medium == SYNC_PATH_ETH2}, medium);
}

std::uint32_t number(const IpAddress& address) {
    return std::bit_cast<be32>(address);
}

void takePartnersAddress(SyncMedium medium) {
    Ethernet& link = ethernet[medium];
    const IpAddress address = partner.identity.aucIpAddr[medium];
    const int port = medium + 1;
    link.validated = false;
    if (address == own.identity.aucIpAddr[medium])
        return UdpLogMsg("Warning!!!! Remote IP is equal Local IP%d = %08X", port, number(address));
    if (address != link.partner)
        UdpLogMsg("UpdateSyncPathRemoteIPs: oldIP%d=%08X, newIP%d=%08X", port, number(link.partner),
                  port, number(address));
    link.partner = address;
    openMedia->setPartner(medium, address);
    link.validated = address != IpAddress{};
    if (!link.validated)
        UdpLogMsg("Warning!!!! Remote IP%d null", port);
}

/// A port that stays down fails every idle frame: once in the log is enough.
void noteSending(SyncMedium medium, bool sent) {
    Ethernet& link = ethernet[medium];
    const bool wasTrusted = isTrusted(medium);
    link.sends = sent;
    (sent ? link.lastSent : link.lastFailed).start();
    if (!sent && wasTrusted && bestMedium() == SYNC_PATH_SERIAL)
        recordEvent("R: sendtoerror ForceSerial");
}

} // namespace

bool SYP_Init(SyncPath& path) {
    openMedia = &path;
    SerialTestTimer.start();
    return path.open();
}

SyncPath& media() {
    return *openMedia;
}

void SYP_UpdateSyncPathRemoteIPs() {
    takePartnersAddress(SYNC_PATH_ETH1);
    takePartnersAddress(SYNC_PATH_ETH2);
}

SyncMedium RedGetMedia() {
    return uiMediaRet;
}

bool RedCheckEthStatus(SyncMedium medium) {
    return ethernet[medium].status;
}

std::uint8_t silentEthernetMedia() {
    std::uint8_t silent = 0;
    for (const SyncMedium medium : {SYNC_PATH_ETH1, SYNC_PATH_ETH2})
        if (ethernet[medium].validated && ethernet[medium].silent())
            silent |= 1 << medium;
    return silent;
}

void RedForceSerial() {
    use(SYNC_PATH_SERIAL);
    for (Ethernet& medium : ethernet)
        medium.lastFailed.start();
}

void ReinitRedDll() {
    RedForceSerial();
    AssumeSafeSyncTimeout.start(); // so that the start's own silence limit holds
    for (Ethernet& medium : ethernet)
        medium.validated = false;
}

void chooseMedium() {
    // A segment that overtook the one before it would cost the transfer its time-out of two
    // minutes.
    if (!ucEthSync() && bestMedium() != SYNC_PATH_SERIAL &&
        !sinceSegmentOnLine.timeout(LONGEST_ON_LINE))
        RTOS_Sleep(LONGEST_ON_LINE);
    use(bestMedium());
    if (!ucEthSync() && AssumeSafeSyncTimeout.timeout(SERIAL_UNTIL_SAFE_LIMIT) &&
        uiSyncTimeout != SAFE_SYNC_TIMEOUT) {
        uiSyncTimeout = SAFE_SYNC_TIMEOUT;
        trace(DBG_RDSM_EVS, " SYNC_PATH_SERIAL: uiSyncTimeout = SAFE_SYNC_TIMEOUT  ");
    }
    for (Ethernet& medium : ethernet)
        if (medium.lastReceived.timeout(medium.timeouts.badCondition))
            medium.status = false;
}

/// When Ethernet has failed, the short silence limit holds for a while yet. The line must keep it
/// then, or each module would take the other for dead.
void keepSerialAlive() {
    const bool standsIn = !ucEthSync() && uiSyncTimeout == FAST_SYNC_TIMEOUT;
    if (isOn(DBG_SER) && SerialTestTimer.timeout(standsIn ? IN_USE.idle : SERIAL_IDLE))
        sendIdleFrame(SYNC_PATH_SERIAL);
}

void keepEthernetAlive() {
    for (const SyncMedium medium : {SYNC_PATH_ETH2, SYNC_PATH_ETH1})
        if (ethernet[medium].lastSent.timeout(ethernet[medium].timeouts.idle))
            sendIdleFrame(medium);
}

bool RedundSendPacket(const RedSyncFrame& frame, SyncMedium medium) {
    const bool serial = medium == SYNC_PATH_SERIAL;
    if (!serial && !ethernet[medium].validated)
        return false;
    const bool sent = openMedia->transmit(frame.bytes(), medium);
    if (!serial) {
        noteSending(medium, sent);
    } else if (sent) {
        SerialTestTimer.start();
        if (frame.ucClass == FrameClass::Database)
            sinceSegmentOnLine.start();
    }
    return sent;
}

std::optional<std::size_t> receivePacket(RedSyncFrame& frame, SyncMedium medium) {
    const auto length = openMedia->receive(memoryOf(frame), medium);
    if (length.value_or(0) > 0 && medium != SYNC_PATH_SERIAL) {
        ethernet[medium].lastReceived.start();
        ethernet[medium].status = true;
    }
    return length;
}

void PrintRedDllTimeouts() {
    const auto& [a, b] = ethernet;
    UdpLogMsg(" uEthA_Idle_Timeout    = %7d   uEthB_Idle_Timeout    = %7d ", a.timeouts.idle,
              b.timeouts.idle);
    UdpLogMsg(" uEthA_BadCond_Timeout = %7d   uEthB_BadCond_Timeout = %7d ",
              a.timeouts.badCondition, b.timeouts.badCondition);
    UdpLogMsg(" ucEth1Status          = %7d   ucEth2Status          = %7d ", a.status, b.status);
    UdpLogMsg(" uEth_MediaSwitchOver_Timeout       = %7d ", uEth_MediaSwitchOver_Timeout);
}

} // namespace redund
