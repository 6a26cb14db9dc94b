// The agent's life, its doors to the sessions and VCRs, and its command thread.

#include <HseNma/NmaAgent.h>

#include "nma/Lists.h"
#include "sessions/ServerSession.h"
#include "vcrs/SubscriptionPaths.h"
#include <CommLib/Trace.h>
#include <HseNma/NmibImages.h>
#include <HseOd/ObjectServer.h>

namespace hse {
namespace {

constexpr std::size_t COMMAND_QUEUE_DEPTH = 204;
constexpr std::size_t SESSION_QUEUE_DEPTH = 55;
/// The ordinal numbers of VFDs count from the management VFD's 1.
constexpr std::uint32_t FUNCTION_BLOCK_VFD_ORDINAL = 2;

HSE_COUNTER(numOfLostFmsTransactions);

} // namespace

CNmaAgent* _theNma = nullptr;

CNmaAgent::CNmaAgent()
    : _lists(std::make_unique<NmibLists>()),
      _commands(COMMAND_QUEUE_DEPTH, [this](nma_command command) { ExecuteNmaCommand(command); }) {
    _theNma = this;
}

CNmaAgent::~CNmaAgent() {
    _theNma = nullptr;
}

bool CNmaAgent::InitializeResources() {
    const StackLock lock;
    trace(Log::Progress, "CNmaAgent::InitializeResources: Initializing the NMA Agent resources.");
    if (!_commands.AllocateResources("NmaCmd")) {
        trace(Log::Errors,
              "CNmaAgent::InitializeResources: failure on creating the NMA command thread.");
        return false;
    }
    InitSubscriptionTimeoutArray();
    _lists->configuredSessions.build();
    _lists->configuredVcrs.build();
    trace(Log::Progress, "EXPECTED NUMBER OF CONFIGURED SESSIONS: %u",
          CONFIGURED_SESSIONS.capacity);
    trace(Log::Progress, "EXPECTED NUMBER OF DYNAMIC SESSIONS: %u", AUTOMATIC_SESSIONS.capacity);
    trace(Log::Progress, "EXPECTED NUMBER OF CONFIGURED VCRS: %u", CONFIGURED_VCRS.capacity);
    trace(Log::Progress, "EXPECTED NUMBER OF DYNAMIC VCRS: %u", AUTOMATIC_VCRS.capacity);
    _state = State::Running;
    trace(Log::Errors, "END pNmaAgent->InitializeResources.");
    return true;
}

void CNmaAgent::RestoreDefaults() {
    const StackLock lock;
    _state = State::Reinitializing;
    for (CListHeader* list : _lists->all())
        list->RestoreDefaults(Clearing::ByAgent);
    COd::RestoreDefaults();

    const IpField operational = aulOperationIpAddress;
    const auto local = std::to_array(aaulLocalIpAddressArray);
    InitializeHseSmib(Restore::Defaults);
    storeInImage(sNmCharacteristics, {});
    InitializeHseNmib(Restore::Defaults);
    aulOperationIpAddress = operational;
    std::ranges::copy(local, aaulLocalIpAddressArray);
    _state = State::Running;
}

bool CNmaAgent::UpdateSecondaryDevice() {
    const StackLock lock;
    if (!IsRunning())
        return false;
    sNmCharacteristics = sNmCharacteristicsBk;
    return _lists->configuredSessions.UpdateNonVolData(sNonVolListHeaderBk.sessions,
                                                       sNonVolSessionsBk) &&
           _lists->configuredVcrs.UpdateNonVolData(sNonVolListHeaderBk.vcrs, sNonVolVcrsBk);
}

// --- sessions of hosts ---------------------------------------------------------------------------

void CNmaAgent::openSessionReq(Message request) {
    if (!IsRunning() || !request->header.isConfirmedRequest())
        return;
    auto& sessions = _lists->automaticSessions;
    // A request can have been on its way here while the host's earlier one was answered.
    if (CServerSession* open = sessions.FindFdaSession(request->peer, SessionTransport::Udp))
        return open->ConveyDownward(std::move(request));
    if (CServerSession* free = sessions.getUnconfiguredFdaSession(SessionTransport::Udp))
        return free->OpenSessionReq(std::move(request));
    EPEndpoint& endpoint = *request->endpoint;
    endpoint.Send(BuildError(std::move(request), errors::NO_FREE_SESSION));
}

bool CNmaAgent::AttachTcpEndpointToSession(std::unique_ptr<CliSerEp>& connection) {
    if (!IsRunning())
        return false;
    CServerSession* const session =
        _lists->automaticSessions.getUnconfiguredFdaSession(SessionTransport::Tcp);
    return session && session->AttachTcpEndpointToSession(connection);
}

void CNmaAgent::CloseDynamicSessionsDueToSynchronization() {
    const StackLock lock;
    trace(Log::SessionCleanUp,
          "CNmaAgent::CloseDynamicSessionsDueToSynchronization being executed.");
    _lists->automaticSessions.CloseFdaSessions(AbortReason::Synchronisation);
}

void CNmaAgent::SetConfigurationStatus(bool active) {
    _configuratorActive = active;
    if (!active)
        sPreviousNmaConfigurationAccess = std::exchange(sCurrentNmaConfigurationAccess, {});
}

void CNmaAgent::setConfiguratorInfo(std::uint32_t ip) {
    sCurrentNmaConfigurationAccess = {.shortAddress = 0, .address = Convert_IP4_To_IP6(ip)};
}

bool CNmaAgent::FindAvfd(std::uint32_t reference) {
    const VfdReference& vfd = aasSmVfdRefHse[FUNCTION_BLOCK_VFD];
    return reference != 0 && vfd.selector == reference &&
           vfd.reference == aulListOfVersionNumbers.applicationVfdReference;
}

std::optional<std::uint32_t> CNmaAgent::GetAppVfdRef(std::uint32_t ordinal) {
    if (ordinal != FUNCTION_BLOCK_VFD_ORDINAL)
        return std::nullopt;
    return aasSmVfdRefHse[FUNCTION_BLOCK_VFD].reference;
}

// --- protection ----------------------------------------------------------------------------------

Protected<CFdaSession> CNmaAgent::ProtectSession(std::uint32_t odIndex) {
    return Protected<CFdaSession>(
        [&] { return IsRunning() ? _lists->FindFdaSession(odIndex) : nullptr; });
}

Protected<CHseVcr> CNmaAgent::ProtectVcr(std::uint32_t odIndex) {
    return Protected<CHseVcr>([&] { return IsRunning() ? _lists->FindHseVcr(odIndex) : nullptr; });
}

CMessageQueue* CNmaAgent::AttachProtectedMessageQueue(std::uint32_t sessionOdIndex) {
    auto& queue = _sessionQueues[sessionOdIndex - AUTOMATIC_SESSIONS.first()];
    if (!queue) {
        queue = std::make_unique<CMessageQueue>(SESSION_QUEUE_DEPTH, [=, this](Message message) {
            if (const auto session = ProtectSession(sessionOdIndex))
                session->ProcessDownward(std::move(message));
        });
    }
    return queue->AllocateResources("PMQueue") ? queue.get() : nullptr;
}

bool SendRspOnServerCommunicationPath(Message response) {
    if (_theNma && response->transaction) {
        const xaction_to_wrapper& transaction = *response->transaction;
        const auto vcr = _theNma->ProtectVcr(transaction.vcrOdIndex);
        if (vcr && isInUse(vcr->get_state()) &&
            vcr->entry().RelatedSession == transaction.sessionOdIndex) {
            vcr->ConveyUpward(std::move(response));
            return true;
        }
    }
    ++numOfLostFmsTransactions;
    return false;
}

void SendMsgToNmibObject(Message message, std::uint32_t vcrOdIndex) {
    if (!_theNma || !CONFIGURED_VCRS.hasEntry(vcrOdIndex))
        return;
    if (const auto vcr = _theNma->ProtectVcr(vcrOdIndex))
        vcr->ConveyUpward(std::move(message));
}

void H1HseChangeMacrocycleInd(std::uint16_t linkId) {
    const StackLock lock;
    if (!_theNma)
        return;
    trace(Log::Macrocycle, "CNmaAgent::ProcessUpward: a macrocycle has changed.");
    for (CHseVcr& vcr : nmibLists().configuredVcrs.entries())
        vcr.UpdateSubscriptionTimeout(linkId);
}

// --- deferred commands ---------------------------------------------------------------------------

void CNmaAgent::EnqueueCommand(nma_command command) {
    if (_commands.Insert(nma_command(command)))
        trace(Log::NmaCommands, "CNmaAgent::EnqueueCommand: Command 0x%X enqueued for HSE VCR %u.",
              command.code, command.vcr);
    else
        HSE_FAILURE(MODULE_NMA, "CNmaAgent::EnqueueCommand: NMA command %u not enqueued.",
                    command.code);
}

void CNmaAgent::ExecuteNmaCommand(nma_command command) {
    trace(Log::NmaCommands, "CNmaAgent::ExecuteNmaCommand: Command 0x%X retrieved for HSE VCR %u.",
          command.code, command.vcr);
    switch (command.code) {
    case nma_command::ABORT_INACTIVE_VCR:
        // Unless the connection has ended meanwhile, and perhaps another one has its entry.
        if (const auto vcr = ProtectVcr(command.vcr); vcr &&
                                                      vcr->get_state() == EntryState::Reserved &&
                                                      vcr->GetIdentifier() == command.identifier)
            vcr->Abort(AbortReason::Inactivity);
        return;
    case nma_command::PATH_REMOVED:
        return removeSubscriptionPath(command.vcr);
    case nma_command::PATH_BAD:
        return SetBadSubscriptionPath(command.vcr);
    case nma_command::PATH_GOOD:
        return SetGoodSubscriptionPath(command.vcr);
    }
}

} // namespace hse
