// A request waits here, under an invoke id of the server's own, until the shell answers; it then
// becomes its own response. So an answer needs no memory, and dropping a request frees all it
// holds.

#include <HseOd/ObjectServer.h>

#include "objects/Descriptions.h"
#include <CommLib/Trace.h>
#include <HseNma/NmaAgent.h>
#include <HseOd/FmsPdus.h>
#include <HseSmk/State.h>

namespace hse {
namespace {

HSE_COUNTER(numOfConfirmedMsgsSentToApShell);
HSE_COUNTER(numOfConfirmedMsgsReceivedFromApShell);
HSE_COUNTER(numOfUnconfirmedMsgsSentToApShell);
HSE_COUNTER(numOfInfoRepReceivedAtOdWrapper);
HSE_COUNTER(numOfInfoRepSentToApShell);

/// What the parameters of an answer may take beside the header and the longest trailer.
constexpr std::size_t ANSWER_ROOM = CMessage::MAX_PARAMS - sizeof(SMsgTrailer);
/// Of a report or a notification.
constexpr std::size_t LONGEST_PARAMETERS = 510;

// --- requests ------------------------------------------------------------------------------------

void takeIndex(ByteReader& in, OdRequest& request) {
    request.index = in.take<be32>();
}

void takeSubindex(ByteReader& in, OdRequest& request) {
    takeIndex(in, request);
    request.subindex = in.take<be32>();
}

void takeGetOd(ByteReader& in, OdRequest& request) {
    trace(Log::Progress, "COd::GetOdReq: call OdLocalGetOdReq.");
    const auto parameters = in.take<GetOdParameters>();
    request.index = parameters.index;
    request.longForm = parameters.longForm != 0;
    request.andFollowing = parameters.andFollowing != 0;
}

void takeEvent(ByteReader& in, OdRequest& request) {
    const auto parameters = in.take<EventParameters>();
    request.index = parameters.index;
    request.eventNumber = parameters.eventNumber;
}

void takeSegment(ByteReader& in, OdRequest& request) {
    const auto parameters = in.take<SegmentParameters>();
    request.index = parameters.index;
    request.moreFollows = parameters.moreFollows != 0;
}

struct Served {
    std::uint16_t word;
    OdService service;
    void (*take)(ByteReader& in, OdRequest& request); ///< the parameters before the data
};
constexpr Served SERVICES[] = {
    {FMS_READ, OdService::Read, takeIndex},
    {FMS_READ_WITH_SUBINDEX, OdService::Read, takeSubindex},
    {FMS_WRITE, OdService::Write, takeIndex},
    {FMS_WRITE_WITH_SUBINDEX, OdService::Write, takeSubindex},
    {FMS_GET_OD, OdService::GetOd, takeGetOd},
    {FMS_ACKNOWLEDGE_EVENT_NOTIFICATION, OdService::Acknowledge, takeEvent},
    {FMS_GENERIC_INITIATE_DOWNLOAD, OdService::InitiateDownload, takeIndex},
    {FMS_GENERIC_DOWNLOAD_SEGMENT, OdService::DownloadSegment, takeSegment},
    {FMS_GENERIC_TERMINATE_DOWNLOAD, OdService::TerminateDownload, takeIndex},
};

const Served* findService(std::uint16_t word) {
    const auto found = std::ranges::find(SERVICES, word, &Served::word);
    return found == std::end(SERVICES) ? nullptr : found;
}

/// Fills the request from the message; answers what is wrong with it, or null.
const SCommonError* parse(const CMessage& message, std::uint32_t vfd, OdRequest& request) {
    const Served* served = findService(message.header.service);
    if (!served)
        return &errors::UNSUPPORTED_SERVICE;
    if (vfd >= VFDS)
        return &errors::UNKNOWN_VFD;
    ByteReader in(message.params());
    request = {.service = served->service, .vfd = Vfd{vfd}};
    served->take(in, request);
    request.data = in.rest();
    if (!in.good())
        return &errors::INVALID_PDU;
    return served->take == takeSubindex && request.subindex == 0 ? &errors::SUBINDEX_ZERO : nullptr;
}

/// The requests that the shell has not answered yet. Each has a transaction, so there is room.
struct Waiting {
    std::uint32_t invokeId = 0;
    bool longForm = false;
    Message request;
};
auto& waiting =
    *new std::array<Waiting, CTransactionManager::SESSIONS * CTransactionManager::PER_SESSION>;

/// Never 0.
std::uint32_t getInvokeId() {
    static std::uint32_t last = 0;
    return last = last % UINT32_MAX + 1;
}

// --- answers -------------------------------------------------------------------------------------

/// Sends what `build` makes of the request that waits under the invoke id.
template <typename Build>
void answer(std::uint32_t invokeId, Build build) {
    const StackLock lock;
    ++numOfConfirmedMsgsReceivedFromApShell;
    const auto found = std::ranges::find(waiting, invokeId, &Waiting::invokeId);
    if (found == waiting.end() || !found->request)
        return;
    if (!SendRspOnServerCommunicationPath(build(std::move(found->request), found->longForm)))
        trace(Log::Errors, "Error in the COd::BuildRsp - Level #4.");
}

Message buildPositive(Message request, Bytes value) {
    if (value.size() >= ANSWER_ROOM) {
        HSE_FAILURE(MODULE_OBJECT_SERVER, "COd::BuildRsp: Response too long %zu.", value.size());
        return BuildError(std::move(request), errors::RESPONSE_TOO_LONG);
    }
    constexpr TerminateDownloadAnswer COMPLETE;
    const bool terminates = request->header.service == FMS_GENERIC_TERMINATE_DOWNLOAD;
    return BuildRsp(std::move(request), terminates ? bytesOf(COMPLETE) : value);
}

Message FormatGetOdRsp(Message request, std::span<const SFmsDataPtr> descriptions, bool longForm,
                       bool moreFollows) {
    std::array<std::uint8_t, ANSWER_ROOM> room;
    ByteWriter out(room);
    out.put(GetOdAnswer{.moreFollows = moreFollows ? std::uint8_t{0xFF} : std::uint8_t{0},
                        .descriptions = static_cast<std::uint8_t>(descriptions.size())});
    for (const SFmsDataPtr description : descriptions)
        if (!FormatObjDesc(out, description, longForm)) {
            HSE_FAILURE(MODULE_OBJECT_SERVER,
                        "CObjDesc::FormatObjDesc: Not enough space or contract violation.");
            return BuildError(std::move(request), errors::DESCRIPTION_TOO_LONG);
        }
    return BuildRsp(std::move(request), out.written());
}

// --- publications and alerts ---------------------------------------------------------------------

/// Sends an unconfirmed request whose parameters are a head and data.
void sendUnconfirmed(std::uint16_t service, std::uint32_t vcr, Bytes head, Bytes data) {
    std::array<std::uint8_t, LONGEST_PARAMETERS> room;
    ByteWriter parameters(room);
    parameters.bytes(head).bytes(data);
    if (!SoftAssertion(!data.empty() && parameters.good()))
        return;
    const StackLock lock;
    if (vcr == 0 || !smkIsOperational())
        return;
    if (Message message = BuildMessage(service, parameters.written()))
        SendMsgToNmibObject(std::move(message), vcr);
}

} // namespace

bool COd::serves(std::uint16_t service) {
    return findService(service) != nullptr;
}

void COd::Request(Message request, std::uint32_t vfdReference) {
    const auto place = std::ranges::find_if(waiting, [](const Waiting& w) { return !w.request; });
    if (!SoftAssertion(request->transaction && place != waiting.end()))
        return;
    OdRequest asked{};
    const SCommonError* error = parse(*request, vfdReference, asked);
    asked.invokeId = getInvokeId();
    // The answer cannot come before the request has its place: it needs the stack's lock.
    if (!error && shellSide.OdLocalReq(asked)) {
        ++numOfConfirmedMsgsSentToApShell;
        *place = {asked.invokeId, asked.longForm, std::move(request)};
        return;
    }
    SendRspOnServerCommunicationPath(
        BuildError(std::move(request), error ? *error : refusal(4, 1)));
}

void COd::AbortReq(std::uint32_t vcrOdIndex) {
    ++numOfUnconfirmedMsgsSentToApShell;
    for (Waiting& each : waiting)
        if (each.request && each.request->transaction->vcrOdIndex == vcrOdIndex)
            each = {};
}

void COd::RestoreDefaults() {
    for (Waiting& each : waiting)
        each = {};
}

bool COd::InformationReportInd(Message report, std::uint32_t vcrOdIndex,
                               std::uint32_t vfdReference) {
    const bool tracked = report->header.fdaAddress == ulTrackedFdaAddress;
    if (tracked)
        ++numOfInfoRepReceivedAtOdWrapper;
    ByteReader in(report->params());
    const SInfoReport received{vcrOdIndex, in.take<be32>(), in.rest()};
    if (!in.good() || !CNmaAgent::FindAvfd(vfdReference) || !smkIsOperational())
        return false;
    if (tracked)
        ++numOfInfoRepSentToApShell;
    return shellSide.HseFbapInformationReportInd(received);
}

void OdLocalRspPos(std::uint32_t invokeId, Bytes value) {
    answer(invokeId,
           [&](Message request, bool) { return buildPositive(std::move(request), value); });
}

void OdLocalRspNeg(std::uint32_t invokeId, const SCommonError& error) {
    answer(invokeId, [&](Message request, bool) { return BuildError(std::move(request), error); });
}

void OdLocalGetOdRspPos(std::uint32_t invokeId, std::span<const SFmsDataPtr> descriptions,
                        bool moreFollows) {
    answer(invokeId, [&](Message request, bool longForm) {
        return FormatGetOdRsp(std::move(request), descriptions, longForm, moreFollows);
    });
}

void FbapHseInformationReportReq(const SInfoReport& report) {
    sendUnconfirmed(FMS_INFORMATION_REPORT, report.vcr, bytesOf(be32{report.index}), report.data);
}

void FbapHseEventNotificationReq(const SEventNotificationReq& notification) {
    trace(Log::Progress, "OdWrapper: FbapHseEventNotificationReq called.");
    const EventParameters head{notification.index, notification.eventNumber};
    sendUnconfirmed(FMS_EVENT_NOTIFICATION, notification.vcr, bytesOf(head), notification.data);
}

} // namespace hse
