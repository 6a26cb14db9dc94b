// The SMK's states.
//
// NoAddress lasts until the first address is reported. NoTag and Operational are the steady states,
// without and with an assignment. The two UnSynch states are the time in which the pair does not
// agree: while it synchronises, and while the primary waits for its partner to take an assignment
// or give it up. A module without a partner passes through them too; its answer comes at once. A
// switch-over changes nothing here, so the primary stays Operational while it waits for that.

#include "smk/Smk.h"

#include "lan/Lre.h"
#include "time/SntpClient.h"
#include "transport/EPAgent.h"
#include <CommLib/Persistence.h>
#include <CommLib/Trace.h>
#include <HseNma/NmaAgent.h>
#include <HseOd/Smib.h>
#include <Redund/PartnerCommands.h>
#include <Redund/Redundancy.h>

#include <utility>

namespace hse {

struct Smk::Transition {
    SmkEventCode event;
    unsigned states;
    void (Smk::*action)(SmkEvent& event);
};

namespace {

constexpr unsigned in(SmkState state) {
    return 1u << static_cast<unsigned>(state);
}
constexpr unsigned NO_ADDRESS_YET = in(SmkState::NoAddress);
constexpr unsigned OPERATIONAL = in(SmkState::Operational);
constexpr unsigned STEADY = in(SmkState::NoTag) | OPERATIONAL;
constexpr unsigned UNSYNCH = in(SmkState::NoTagUnSynch) | in(SmkState::OperationalUnSynch);
constexpr unsigned TAGGED = OPERATIONAL | in(SmkState::OperationalUnSynch);
constexpr unsigned ANY = ~0u;

bool CoAssignmentInfo_Set() {
    return sDeviceIdentification.pdTag != BLANK_TAG;
}

bool isPrimary() {
    return CoDeviceRedundancyState() == Role::Primary;
}

/// For the log.
const char* stateName() {
    switch (smkState()) {
    case SmkState::NoTag:
        return "SmkNoTag";
    case SmkState::Operational:
        return "SmkOperational";
    case SmkState::NoTagUnSynch:
        return "SmkNoTagUnSynch";
    case SmkState::OperationalUnSynch:
        return "SmkOperationalUnSynch";
    default:
        return "SmkNoAddress";
    }
}

/// What the primary asks of the redundancy for a request.
redund::PartnerCommand commandFor(const CMessage& request) {
    const auto wanted = request.getParams<SSetAssignReqMsgPar>();
    return !wanted                                   ? redund::PartnerCommand::ClearAssignment
           : wanted->redundancyState == D3_SECONDARY ? redund::PartnerCommand::SwitchOver
                                                     : redund::PartnerCommand::SetAssignment;
}

/// The answer for which that request waits.
SmkEventCode answerTo(const CMessage& request) {
    const redund::PartnerCommand command = commandFor(request);
    return command == redund::PartnerCommand::ClearAssignment ? SmkEventCode::RemoteClearAssignRsp
           : command == redund::PartnerCommand::SwitchOver    ? SmkEventCode::SwitchOverRsp
                                                              : SmkEventCode::RemoteSetAssignRsp;
}

} // namespace

using enum SmkEventCode;

/// The first row that fits counts. Without one the event is dropped, and its request unanswered;
/// but while another request waits for the partner, it waits too, and so does one that is for the
/// steady states only.
// clang-format off
const Smk::Transition Smk::TRANSITIONS[] = {
    {NewIpReceived,        NO_ADDRESS_YET, &Smk::EvFirstIpReceived},
    {NewIpReceived,        ANY,            &Smk::EvNewIpReceived},
    {Identify,             ANY,            &Smk::EvIdentify},
    {FindTagQuery,         OPERATIONAL,    &Smk::EvFindTagQuery},
    {FindTagReply,         OPERATIONAL,    &Smk::EvFindTagReply},
    {ClearAddress,         STEADY,         &Smk::EvClearAddress},
    {SetAssignmentInfo,    STEADY,         &Smk::EvSetAssignmentInfo},
    {ClearAssignmentInfo,  STEADY,         &Smk::EvClearAssignmentInfo},
    {SntpConf,             TAGGED,         &Smk::EvSntpConf},
    {RemoteSetAssignRsp,   UNSYNCH,        &Smk::EvPartnerRsp},
    {RemoteClearAssignRsp, UNSYNCH,        &Smk::EvPartnerRsp},
    {SwitchOverRsp,        ANY,            &Smk::EvPartnerRsp},
    {DeviceSynchStarting,  STEADY,         &Smk::EvDeviceSynchStarting},
    {DeviceSynchFinished,  UNSYNCH,        &Smk::EvDeviceSynchFinished},
};
// clang-format on

void Smk::handle(SmkEvent event) {
    for (const Transition& row : TRANSITIONS)
        if (row.event == event.code && (row.states & in(smkState())) &&
            !(_stored && event.request && row.states == STEADY))
            return (this->*row.action)(event);
    if (_stored && event.request)
        _next.push_back(std::move(event.request));
}

void Smk::ChangeState(SmkState state) {
    if (smkState() == SmkState::NoTag && (in(state)&TAGGED))
        ++sNonVolSmkAttribs.stateCounter;
    if (in(state)&UNSYNCH)
        _repeatTimer.stop();
    smkStateCode = static_cast<std::uint8_t>(state) | (smkStateCode & TIME_SYNCHRONISED);
    trace(Log::Progress, "Smk::ChangeState: state %d.", static_cast<int>(state));
}

/// Enters the steady state that goes with the tag.
void Smk::settle() {
    ChangeState(CoAssignmentInfo_Set() ? SmkState::Operational : SmkState::NoTag);
    SetContextChanging();
    for (Message& request : std::exchange(_next, {}))
        ConveyDownward(std::move(request));
}

// --- addresses -----------------------------------------------------------------------------------

void Smk::EvFirstIpReceived(SmkEvent& event) {
    if (CoAssignmentInfo_Set()) {
        clearDuplicates(DUPLICATE_PD_TAG);
    } else {
        trace(Log::Progress, "Smkp(S2): AcRestoreDefaults");
        AcRestoreDefaults();
    }
    EvNewIpReceived(event);
    AcChangeAddress(Convert_IP4_To_IP6(event.first));
    settle();
    trace(Log::Progress, !smkIsOperational() ? "Smkp(S2): Announces and restart repeat timer."
                         : isPrimary()       ? "Smkp(S3): Announces and restart repeat timer ."
                                             : "Smkp(S4): Announces and restart repeat timer.");
    announce();
    if (!smkIsOperational())
        return;
    AcSetSntpClient();
    if (isPrimary())
        Pr_SM_FindTagQueryReq();
    _lre.follow();
}

void Smk::EvNewIpReceived(SmkEvent& event) {
    trace(Log::Progress, "Smk notified that a new Ip address was received.");
    aaulLocalIpAddressArray[event.second] = Convert_IP4_To_IP6(event.first);
}

void Smk::EvClearAddress(SmkEvent& event) {
    if (refuseOtherTag(event))
        return;
    const auto interface = Interface{event.request->getParams<SClearAddressReqMsgPar>()->interface};
    const bool without = interface != ITF_NONE && _theEPAgent->getIpAddr(interface) == 0;
    Pr_SM_CommonErrorRsp(std::move(event.request), SM_CONSTRAINT,
                         without ? NO_ADDRESS : FIXED_ADDRESS);
}

// --- questions -----------------------------------------------------------------------------------

void Smk::EvIdentify(SmkEvent& event) {
    if (STEADY & in(smkState()))
        trace(Log::SmServices, "%s::EvIdentify: Process the HSE Identify.", stateName());
    else
        trace(Log::SmServices, "SMKState::EvIdentify: Process the HSE identification request");
    trace(Log::SmServices, "SMK (Identify Rsp) --> SM port.");
    Op_LO_DispatchService_Out(BuildRsp(std::move(event.request), bytesOf(CopyAnnunPar())));
}

void Smk::EvFindTagQuery(SmkEvent& event) {
    const std::uint8_t type = event.request->getParams<SFindTagQueryMsgPar>()->queryType;
    if (CoDeviceRedundancyState() == Role::Secondary) {
        if (type != DEVICE_INDEX_QUERY && type != SECONDARY_PD_TAG_QUERY)
            return trace(Log::SmServices,
                         "SMKP: (FindTag) - query type not supported for Secondary device.");
        trace(Log::SmServices, "SMKP: FINDTAG for Secondary device received.");
    }
    AcInitiateQuery(std::move(event.request));
}

// --- the assignment ------------------------------------------------------------------------------

/// A device that has a tag takes only the requests that name it. Answers whether it has refused.
bool Smk::refuseOtherTag(SmkEvent& event) {
    const auto named = ByteReader(event.request->params()).take<SClearAssignReqMsgPar>();
    if (!smkIsOperational() || named.pdTag == sDeviceIdentification.pdTag)
        return false;
    Pr_SM_CommonErrorRsp(std::move(event.request), SM_MISMATCH, BAD_PD_TAG);
    return true;
}

void Smk::EvSetAssignmentInfo(SmkEvent& event) {
    if (refuseOtherTag(event))
        return;
    const auto wanted = *event.request->getParams<SSetAssignReqMsgPar>();
    if (wanted.redundancyState == D3_SECONDARY && !smkIsOperational())
        return Pr_SM_CommonErrorRsp(std::move(event.request), SM_INVALID, BAD_REDUNDANCY_STATE);
    if (!_lre.canListenAt(wanted.lanRedundancyPort))
        return Pr_SM_CommonErrorRsp(std::move(event.request), SM_INVALID, BAD_LAN_PORT);
    forward(std::move(event.request), SmkState::OperationalUnSynch);
}

void Smk::EvClearAssignmentInfo(SmkEvent& event) {
    if (!refuseOtherTag(event))
        forward(std::move(event.request), SmkState::NoTagUnSynch);
}

/// The primary keeps the request and waits for the partner; any other module carries it out.
void Smk::forward(Message request, SmkState waitingState) {
    if (!isPrimary())
        return complete(std::move(request));
    const redund::PartnerCommand command = commandFor(*request);
    const auto wanted = request->getParams<SSetAssignReqMsgPar>();
    _stored = std::move(request);
    if (command != redund::PartnerCommand::SwitchOver)
        ChangeState(waitingState);
    trace(Log::Progress, "PRIMARY_LRE, SMK @ %s (SM %s): AcDispatch_To_RedundWrapper invoked.",
          stateName(), wanted ? "SetAssign" : "ClearAssign");
    if (command == redund::PartnerCommand::ClearAssignment)
        RedundRemoteClearAssignmentInfReq();
    else if (command == redund::PartnerCommand::SwitchOver)
        RedundSwitchOverReq();
    else
        RedundRemoteSetAssignInfoReq({wanted->lanRedundancyPort, wanted->repeatTime,
                                      wanted->deviceIndex, sNonVolRedSmParams.deviceIndex,
                                      wanted->maxDeviceIndex, wanted->duplicateState,
                                      wanted->pdTag});
}

/// An answer that comes after its time-out may find another request waiting.
void Smk::EvPartnerRsp(SmkEvent& event) {
    if (_stored && answerTo(*_stored) != event.code)
        return;
    const bool failed = event.first == redund::COMMAND_FAILED;
    if (failed) {
        const std::uint32_t reason = event.second;
        trace(Log::Progress, "%s::%s: %s", stateName(),
              event.code == SwitchOverRsp        ? "EvSwitchOverRsp"
              : event.code == RemoteSetAssignRsp ? "EvRemoteSetAssignRsp"
                                                 : "EvRemoteClearAssignRsp",
              reason == redund::NO_PARTNER  ? "standalone primary"
              : reason == redund::TIMED_OUT ? "REDUND timeout FAIL"
                                            : "remote station is synchronizing FAIL");
        if (event.code != SwitchOverRsp) // whose failure is the host's to know
            SoftAssertion(reason != redund::TIMED_OUT);
    }
    if (SoftAssertion(_stored != nullptr))
        complete(std::move(_stored), !failed);
}

/// Carries out a Set or Clear Assignment Info and answers it. Only a switch-over needs the partner.
void Smk::complete(Message request, bool partnerAgrees) {
    const redund::PartnerCommand command = commandFor(*request);
    if (command == redund::PartnerCommand::ClearAssignment) {
        AcRestoreDefaults();
        settle();
        trace(Log::SmServices, "Smkp: Clear Assignment Info Rsp --> SM port.");
        Op_LO_DispatchService_Out(BuildRsp(std::move(request)));
        return announce();
    }
    const bool wasForwarded =
        (UNSYNCH & in(smkState())) || command == redund::PartnerCommand::SwitchOver;
    if (command == redund::PartnerCommand::SetAssignment)
        AcSet_Assigment_Data(*request->getParams<SSetAssignReqMsgPar>());
    settle();
    if (wasForwarded) {
        trace(Log::Progress, "SmkOperationalUnSynch::EvRemoteSetAssignRsp: Unlock Synchronism via "
                             "RedundLocalSetAssignmentFinishInd.");
        redundancy().RedundLocalSetAssignmentFinishInd();
    } else {
        trace(Log::Progress, "SECONDARY_LRE (SM SetAssign): AcRestart_HseRepeatTimer invoked.");
    }
    if (command == redund::PartnerCommand::SwitchOver && !partnerAgrees)
        Pr_SM_CommonErrorRsp(std::move(request), SM_INVALID, BAD_REDUNDANCY_STATE);
    else
        Pr_SM_SetAssignmentInfoRsp(std::move(request));
    announce();
}

// --- time, and the pair's synchronisation --------------------------------------------------------

void Smk::EvSntpConf(SmkEvent&) {
    if (!SoftAssertion(_sntpClient.IsRunning()))
        return trace(Log::Errors, "Sntp client is not running.");
    trace(Log::TimeSync, "Smk notified of new Sntp parameters in SMIB.");
    AcSetSntpClient();
}

void Smk::EvDeviceSynchStarting(SmkEvent&) {
    if (smkIsOperational() && CoDeviceRedundancyState() == Role::Secondary)
        _theNma->CloseDynamicSessionsDueToSynchronization();
    ChangeState(smkIsOperational() ? SmkState::OperationalUnSynch : SmkState::NoTagUnSynch);
}

/// The attributes may be the primary's now. A request that still waits is carried out.
void Smk::EvDeviceSynchFinished(SmkEvent&) {
    Se_Set_SmkFromNonVolArea();
    _lre.follow();
    if (CoAssignmentInfo_Set()) // without a tag, the news of its time servers went unheard
        AcSetSntpClient();
    if (_stored)
        return complete(std::move(_stored));
    settle();
    announce();
}

} // namespace hse
