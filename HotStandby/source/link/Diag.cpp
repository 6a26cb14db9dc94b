/*
 * Packs a module's records into diagnostic messages, and brings what the partner sends into the
 * partner's records before acting on it. One field list for each message serves both directions,
 * so packing and unpacking cannot differ in order or size. Outgoing messages share the single slot
 * sDIAGQueueTx; arriving ones are taken from two slots, the older first. Each is unpacked before
 * its treatment, which reads the partner's records and not the frame.
 */
#include "link/Diag.h"

#include "console/Options.h"
#include "link/Link.h"
#include "mirror/Mirror.h"
#include "roles/Bus.h"
#include "roles/HandOver.h"
#include "roles/RoleSolving.h"
#include "roles/Roles.h"
#include "state/State.h"
#include "state/Trace.h"

#include <utility>

namespace redund {
namespace {

// --- the messages: each one's fields in their order, for packing and for unpacking ---------------

/// Bytes that are sent as zeros and not read.
template <std::size_t Size>
using Reserved = const std::array<std::uint8_t, Size>;

void identityFields(const Side& of, auto each) {
    const auto& [identity, analysis, status] = of;
    each(Reserved<1>{}, status.ucRole, status.ucSyncStatus, Reserved<4>{}, status.ucRedState,
         analysis.ucCAPhase, identity.ulDevType, identity.ucRdsmVersion, identity.ulRedSN,
         identity.ucLastRole, identity.ulLastRemoteSN, identity.aucIpAddr, identity.ulIcRes1,
         identity.ulIcRes2, identity.ucPast, status.mirrorsBlockInputs, Reserved<15>{});
}

void analysisFields(const Side& of, auto each) {
    const auto& [identity, analysis, status] = of;
    each(analysis.ucCAKind, analysis.ulCAId, status.ucRedState, analysis.ucCAPhase,
         status.ucSyncStatus, analysis.ucApp, status.silentMedia, Reserved<1>{}, analysis.ulAppCrc,
         analysis.ulLvnCrc, analysis.ulMvcCrc, analysis.ucOnApplyRev, analysis.ucConfConclusion,
         analysis.ucServConf, Reserved<1>{}, status.ucNoDevLiveListH1,
         analysis.uc1131DownloadComplete, analysis.ucSetLS_FS_Transf, analysis.ucRackType,
         analysis.ucDebugRequest, Reserved<17>{});
}

// An unknown service leaves each uncalled, which is how unpackDiag() comes to return false.
void withFields(std::uint8_t service, const Side& of, auto each) {
    if (service == DIAG_IDENTITY)
        identityFields(of, each);
    else if (service == DIAG_ANALYSIS)
        analysisFields(of, each);
    else if (service == DIAG_STATUS)
        each(of.status, Reserved<4>{});
}

// Only std::uint32_t is converted, and it keeps its four bytes, so the sizes of the fields add up
// to the size of the message.
template <typename T>
using OnWire = std::conditional_t<std::is_same_v<T, std::uint32_t>, be32, T>;

template <typename T>
void take(ByteReader& in, T& field) {
    // The Reserved pieces are const and so only move the reader on. Side must lead to writable
    // records even when it is const itself, or real fields would be skipped as well.
    if constexpr (std::is_const_v<T>)
        in.skip(sizeof(T));
    else
        field = in.take<OnWire<T>>();
}

// --- treatment -----------------------------------------------------------------------------------

/// A module without a role gives no answer: the partner would take that for the end of the initial
/// check, and send no more identities.
void treatAnalysis() {
    if (own.analysis.ucCAPhase == PHASE_INITIAL)
        return;
    ucInitialStateGone = true;
    // Its last identity may be of the time before it had solved its role.
    if (partner.status.ucRole == NO_ROLE)
        partner.status.ucRole =
            partner.analysis.ucCAKind == CA_CONFIRMATION ? ACTIVE_RED : STANDBY_RED;
    if (isStandby() && partner.analysis.ucCAKind == CA_CONFIRMATION)
        leaveBusToActive();
    treatConfigurationAnalysis();
    ucRed_LastStateRCA = partnerState();
    // The request is cleared as it is read, so one message runs the option once.
    runPartnersOption(std::exchange(partner.analysis.ucDebugRequest, 0));
}

/// A count that rises from 0 shows only when it has come twice in a row.
void debounceLiveLists() {
    // Counts of 0, 5, 5 show as 0, 0, 5; a fall to 0 shows at once.
    static std::array<std::uint8_t, 4> remembered;
    for (std::size_t port = 0; port < remembered.size(); ++port)
        if (std::uint8_t& count = partner.status.ucNoDevLiveListH1[port];
            std::exchange(remembered[port], count) == 0)
            count = 0;
}

void treatStatus() {
    reportDelivery();
    raiseStatusEvents(STATUS_ARRIVED);
}

void treat(const RedSyncFrame& frame) {
    if (!unpackDiag(frame, partner))
        return;
    if (frame.ucService == DIAG_IDENTITY)
        RedInitialCheckStateMachine();
    else if (frame.ucService == DIAG_ANALYSIS)
        treatAnalysis();
    else
        treatStatus();
    debounceLiveLists();
}

} // namespace

RedSyncFrame packDiag(DiagService service, const Side& from) {
    RedSyncFrame frame;
    withFields(service, from, [&]<typename... T>(const T&... fields) {
        frame = {FrameClass::Diag, service, OnWire<T>(fields)...};
    });
    return frame;
}

bool unpackDiag(const RedSyncFrame& frame, const Side& into) {
    bool complete = false;
    withFields(frame.ucService, into, [&](auto&&... fields) {
        ByteReader in(frame.payload());
        // Checked before the first field is taken, so a short message leaves the records
        // untouched; a longer one passes and its rest is ignored.
        complete = in.left() >= (sizeof fields + ...);
        if (complete)
            (take(in, fields), ...);
    });
    return complete;
}

void PackRedDIMsgs(DiagService service) {
    // Must come before the counting below, or a message that is not sent would use up a number.
    if (sDIAGQueueTx.full())
        return;
    const bool indication = own.analysis.ucCAKind == CA_INDICATION;
    if (service == DIAG_ANALYSIS && indication)
        ++own.analysis.ulCAId;
    sDIAGQueueTx.put(packDiag(service, own));
    if (service != DIAG_ANALYSIS)
        return;
    // Cleared only after packing, so that the request travels once.
    own.analysis.ucDebugRequest = 0;
    ucCA_Pending = false;
    trace(DBG_CA, " Pack CA %s Id:%u   App:%d ", indication ? "Ind" : "Cnf", own.analysis.ulCAId,
          own.analysis.ucApp);
    if (indication)
        trace(DBG_CA, " Pack CA Ind Id:%u   RedCL.ucServConf:%d ", own.analysis.ulCAId,
              own.analysis.ucServConf);
}

void DiagServicesTreatment() {
    auto& [older, newer] = sDIAGQueueRx;
    if (!older.full())
        return;
    // A copy, because the slots move up before the treatment: a message that arrives meanwhile
    // finds a place. Moving up an empty newer slot also empties older.
    const RedSyncFrame frame = older.frame();
    older = newer;
    newer.free();
    treat(frame);
}

} // namespace redund
