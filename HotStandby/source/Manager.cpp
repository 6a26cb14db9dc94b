// The answers that the pair's machinery gives to the subsystems below it, and to those who show it.

#include <HotStandby/HotStandby.h>

#include "commands/Commands.h"
#include "ladder/HostWrites.h"
#include "ladder/Images.h"
#include "ladder/LadderMirror.h"
#include "mirror/Applications.h"
#include "mirror/Comparison.h"
#include "mirror/Mirror.h"
#include "roles/Roles.h"
#include "roles/StartUp.h"
#include "state/State.h"
#include "state/Trace.h"
#include <1131/Mirrored.h>
#include <Platform/Rtos.h>
#include <Redund/Redundancy.h>
#include <rackio/PowerSupply.h>

#include <algorithm>

namespace redund {
namespace {

/// A trouble of either module shows on both.
RedSyncStatus RedGetSyncStatus() {
    // The order of the enumerators matters here, as every value from RoleConflict to UpdateFailed
    // counts as a trouble. When both modules have one, the partner's is shown. When the partner
    // has none, this module's own status is shown, be it a trouble or not.
    const RedSyncStatus partners = partner.status.ucSyncStatus;
    const bool trouble =
        partners >= RedSyncStatus::RoleConflict && partners <= RedSyncStatus::UpdateFailed;
    return trouble ? partners : own.status.ucSyncStatus;
}

// Looks at this module first and then at the partner, and gives 0 when neither holds the role. The
// cast keeps the low 16 bits of the serial number, so 70000 would come out as 4464.
std::uint16_t serialNumberOf(RedundancyRole role) {
    return static_cast<std::uint16_t>(own.status.ucRole == role       ? own.identity.ulRedSN
                                      : partner.status.ucRole == role ? partner.identity.ulRedSN
                                                                      : 0);
}

IpAddress addressOf(RedundancyRole role, std::uint32_t interface) {
    const Identity& identity = (own.status.ucRole == role ? own : partner).identity;
    // An index past the end of the table gives a default address instead of a read beyond the
    // array, so callers need not check the interface themselves.
    return interface < identity.aucIpAddr.size() ? identity.aucIpAddr[interface] : IpAddress{};
}

class CHotStandbyRed final : public Redundancy {
public:
    CHotStandbyRed(SyncPath& media, void (*resumeThreads)())
        : _media(media), _resumeThreads(resumeThreads) {}

    void RedundancyFirstStartUp() override {
        RedundancyInit(StartKind::Cold, _media, _resumeThreads);
    }
    void RedundancyNotFirstStartUp() override {
        RedundancyInit(StartKind::Warm, _media, _resumeThreads);
    }
    void RedWaitSynchronismComplete() override {
        // Holds the calling thread and looks again every 50 ms. The test for STAND_ALONE ends the
        // wait when there is no partner to synchronise with; without it, a lone module that cannot
        // take over would stay here for good.
        while (!canTakeOver() && localState() != STAND_ALONE)
            RTOS_Sleep(50);
    }
    void RedSignalizeEndOfInitHseStack() override { redund::endOfInitHseStack(); }

    bool RedCanExecuteBlock(std::uint8_t blockType) const override {
        // In NO_STATE no block may run, whatever canExecute would say about its type.
        return localState() != NO_STATE && canExecute(blockType);
    }
    void macrocycleBegins() override { redund::macrocycleBegins(); }
    void ladderBlockHasExecuted() override { redund::ladderBlockHasExecuted(); }
    RedundancyRole role() const override { return own.status.ucRole; }
    bool RedundDeviceIsStandAlone() const override { return localState() == STAND_ALONE; }
    bool RedIsCommunicatingWithPartner() const override {
        // The first synchronisation counts as communication too, although the pair is not yet
        // synchronised then.
        return redund::isSynchronised() || localState() == SYNCHRONIZING;
    }
    std::uint32_t RedGetRemoteSerialNumber() const override { return partner.identity.ulRedSN; }
    bool isPartnersAddress(const IpAddress& address) const override {
        return std::ranges::count(partner.identity.aucIpAddr, address) > 0;
    }

    Readiness RedDeviceRoleIsPrimaryAndHasTheBus() const override {
        // Being ACTIVE is not enough for this answer: the module must also reach the bus, or a
        // power supply problem must have been detected in the rack.
        if (isActive() && (ucAbleToAccessIMB || IsRackProblemPSDetected()))
            return Readiness::ActiveWithBus;
        // A standby counts as ready only with all three: the state SYNC_STANDBY, a complete 1131
        // download of its own, and the ability to take over. If one is missing, the answer is
        // None.
        const bool follows = localState() == SYNC_STANDBY && own.analysis.uc1131DownloadComplete;
        return follows && canTakeOver() ? Readiness::SynchronisedStandby : Readiness::None;
    }
    bool hasMirroredSchedule() const override { return runsBlocks() && canTakeOver(); }

    PairStatus pairStatus() const override {
        PairStatus pair{
            RedGetSyncStatus(),
            {serialNumberOf(ACTIVE_RED), addressOf(ACTIVE_RED, 0), 0, ucRedPrimaryWDG},
            {serialNumberOf(STANDBY_RED), addressOf(STANDBY_RED, 0), 0, ucRedSecondaryWDG},
        };
        // The bad conditions are given out only once one of the modules is ACTIVE. Until then it
        // is open which module is the primary, and both fields keep the 0 set above.
        if (isActive() || partner.status.ucRole == ACTIVE_RED) {
            pair.primary.badConditions = (isActive() ? own : partner).status.ucBadCondit;
            pair.secondary.badConditions =
                (partner.status.ucRole == ACTIVE_RED ? own : partner).status.ucBadCondit;
        }
        return pair;
    }

    bool RedIs1131CyclicTransferAllowed() const override { return isMirroringDynamicData(); }
    bool RedMake1131CyclicTransfer() override { return mirrorDynamicData(); }
    void apply1131Data() override { applyDynamicData(); }
    std::uint32_t RedGetTimeInMsToSync1131() const override {
        // Adds the time for mirroring the dynamic data to the base class's figure. The qualified
        // call is needed, as a plain one would call this override again without end.
        return Redundancy::RedGetTimeInMsToSync1131() + timeToMirrorDynamicData();
    }
    std::int32_t Red1131DifRef() const override { return l1131DifRef; }
    void RedSetLS_TransferencePending() override { own.analysis.ucSetLS_FS_Transf = RED_TRUE; }
    void RedSetFS_TransferencePending() override { own.analysis.ucSetLS_FS_Transf = RED_TRUE; }
    void RedSetStartOf1131Download() override { setDownloadComplete(false); }
    void RedSetEndOf1131Download() override {
        // Completion is set last, after the room for the results has been made and the download
        // noted. RedDeviceRoleIsPrimaryAndHasTheBus relies on the complete download before it
        // calls a standby ready.
        ladder::makeRoomForResults(partner.status.mirrorsBlockInputs);
        noteLadderDownload();
        setDownloadComplete(true);
    }
    bool logs1131Commands() const override { return isOn(DBG_1131_CMDS); }
    void note1131Write(std::uint8_t kind, std::uint16_t index) override {
        noteHostsWrite({kind, index});
    }
    bool RedForward1131WriteToPrimary(const Write1131& write) override {
        return forwardWrite(write);
    }
    bool Red1131Write(const Write1131& write) override { return mirrorWrite(write); }

    void askPartner(PartnerCommand command, Bytes values) override { sendRequest(command, values); }
    void answerPartner(PartnerCommand command, std::uint32_t result,
                       std::uint32_t reason) override {
        sendAnswer(command, result, reason);
    }
    void RedundLocalSetAssignmentFinishInd() override { endAssignment(); }

private:
    SyncPath& _media;
    void (*const _resumeThreads)();
};

} // namespace

void connectHotStandby(SyncPath& media, void (*resumeThreads)()) {
    // The manager is built on the first call and lives until the program ends. It keeps a
    // reference to the media, which must live as long; the arguments of a later call would be
    // ignored.
    static CHotStandbyRed manager(media, resumeThreads);
    connect(manager);
    connectModbusControls();
}

const char* textOf(RedSyncStatus status) {
    // The texts stand in the order of the enumerators, since the status is used as the index: the
    // sixth text, "Role Conflict", belongs to the value 5. A new status needs its text at the same
    // place.
    constexpr std::array TEXTS{"Not defined",     "Stand Alone",   "Synchronizing",
                               "Upd. Secondary",  "Synchronized",  "Role Conflict",
                               "Sync Cable Fail", "Upd. Sec. Fail"};
    // A status beyond the table makes at() throw instead of reading past the last text.
    return TEXTS.at(static_cast<std::size_t>(status));
}

IpAddress RedGetPrimaryIpAddress(std::uint32_t interface) {
    return addressOf(ACTIVE_RED, interface);
}

IpAddress RedGetSecondaryIpAddress(std::uint32_t interface) {
    return addressOf(STANDBY_RED, interface);
}

std::uint16_t RedGetLocalBadConditions() {
    return own.status.ucBadCondit;
}

std::uint8_t RedGetNoSwitchOvers() {
    return statistics.states.ucCntSwitchOver;
}

std::uint8_t RedGetNoStandAlones() {
    return statistics.states.ucCntAlone;
}

} // namespace redund
