// A request meets the checks in this order: FDA address, service, length, parameters, device
// identifier. Only then does the state see it. Errors answer confirmed requests and nothing else.

#include "smk/Smk.h"

#include "lan/Lre.h"
#include "transport/EPAgent.h"
#include <CommLib/Trace.h>
#include <HseOd/IdShellWrapper.h>
#include <HseOd/Smib.h>
#include <Redund/PartnerCommands.h>
#include <Redund/Redundancy.h>

namespace hse {
namespace {

struct SmService {
    std::uint16_t word;
    std::optional<std::size_t> length; ///< of the parameters
    bool namesDevice;                  ///< they begin with the device identifier
    const char* received;

    SmkEventCode event() const { return static_cast<SmkEventCode>(word & 0x7F); }
};

// clang-format off
constexpr SmService SERVICES[] = {
    {SM_FIND_TAG_QUERY,        sizeof(SFindTagQueryMsgPar),    false, "SM port: Find Tag Query Ind --> SMK."},
    {SM_FIND_TAG_REPLY,        std::nullopt,                   false, "SM port: Find Tag Reply Ind --> SMK."},
    {SM_IDENTIFY,              0,                              false, "SM port (Identify Ind) --> SMK."},
    {SM_CLEAR_ADDRESS,         sizeof(SClearAddressReqMsgPar), true,  "SM port: Clear Address Ind --> SMK."},
    {SM_SET_ASSIGNMENT_INFO,   sizeof(SSetAssignReqMsgPar),    true,  "SM port: Set Assignment Info Ind --> SMK."},
    {SM_CLEAR_ASSIGNMENT_INFO, sizeof(SClearAssignReqMsgPar),  true,  "SM port: Clear Assignment Info Ind --> SMK."},
};

/// A code that has no row has the first one's description.
constexpr std::pair<SmAdditionalCode, std::string_view> DESCRIPTIONS[] = {
    {BAD_DATA,             "Invalid data"},
    {BAD_DUPLICATE_STATE,  "ClrDupDetState"},
    {BAD_DEVICE_ID,        "Device Id"},
    {BAD_DEVICE_INDEX,     "Device Index"},
    {BAD_REDUNDANCY_STATE, "Dev Red State"},
    {BAD_INTERFACE,        "Itf to Clear"},
    {BAD_PD_TAG,           "PD Tag"},
    {BAD_REPEAT_TIME,      "HSE Repeat Time"},
    {BAD_LAN_PORT,         "LAN Red Port"},
    {BAD_MAX_INDEX,        "Max Dev Index"},
    {BAD_OPERATIONAL_IP,   "Operational IP"},
    {NO_ADDRESS,           "No IP assigned"},
    {FIXED_ADDRESS,        "Fixed Ip addr"},
};
// clang-format on

constexpr std::uint32_t OWN_QUERY_ID = 1;

/// 15 characters and a NUL.
std::array<char, 16> descriptionOf(SmAdditionalCode code) {
    const auto row = std::ranges::find_if(DESCRIPTIONS, [=](auto r) { return r.first == code; });
    auto text = padded<16>((row != std::end(DESCRIPTIONS) ? *row : DESCRIPTIONS[0]).second);
    text.back() = 0;
    return text;
}

bool isLocalAddress(const IpField& address) {
    return address.ipv4 != 0 && std::ranges::count(aaulLocalIpAddressArray, address) > 0;
}

} // namespace

void Smk::CbRcvMsg(Message message) {
    const SMsgHeader header = message->header;
    const bool smRequest = header.protocol() == Protocol::Sm && header.isConfirmedRequest();
    if (header.fdaAddress != SMK_FDA_ADDRESS) {
        const bool toGroup = header.fdaAddress == SM_GROUP_FDA_ADDRESS;
        if (smRequest) {
            trace(Log::SmServices, "Smk::AcDispatchService:%s",
                  toGroup ? "_SM_REQ_CONFIRMED_GROUP_SMK (*R3)"
                          : "_SM_REQ_CONFIRMED_UNRECOGNYZED_FD (*R2)");
            return Pr_SM_CommonErrorRsp(std::move(message), SM_ADDRESS,
                                        toGroup ? CONFIRMED_TO_GROUP : UNRECOGNISED_ADDRESS);
        }
        if (!toGroup || header.service != SM_FIND_TAG_QUERY)
            return trace(Log::SmServices, "Smk::AcDispatchService:Wrong FdaAddress in unconfirmed "
                                          "msg (*R1). Message discarded");
        message->header.fdaAddress = SMK_FDA_ADDRESS; // from which the reply comes
    }

    const auto service =
        std::ranges::find(SERVICES, SmkEventCode{header.serviceId()}, &SmService::event);
    if (service == std::end(SERVICES)) {
        trace(Log::SmServices, "SMKP: Inconsistency detected: invalid SM internal service code.");
        return Pr_SM_CommonErrorRsp(std::move(message), SM_INVALID, BAD_SERVICE);
    }
    if (service->word != header.service)
        return trace(Log::SmServices,
                     "Smk::AcDispatchService:Unknown SM service. Message discarded");
    if (service->length && *service->length != message->params().size()) {
        if (service->word == SM_IDENTIFY)
            trace(Log::SmServices,
                  "Smk::AcDispatchService(_SM_IDENTIFY):Msg with wrong SDU lengh. Discarded.");
        return;
    }
    if (const Validity valid = CoIsValid(*message); !valid) {
        trace(Log::SmServices, "Smk::AcDispatchService:CoIsValid returned FALSE (*R%d)",
              smRequest ? 4 : 6);
        return Pr_SM_CommonErrorRsp(std::move(message), SM_INVALID, *valid.fault);
    }
    trace(Log::SmServices, "%s", service->received);
    if (service->namesDevice &&
        ByteReader(message->params()).take<Tag>() != sDeviceIdentification.deviceId)
        return Pr_SM_CommonErrorRsp(std::move(message), SM_MISMATCH, BAD_DEVICE_ID);
    handle({.code = service->event(), .request = std::move(message)});
}

// --- parameters ----------------------------------------------------------------------------------

Smk::Validity Smk::CoIsValid(const CMessage& request) {
    const bool fromHost = request.peer.ip != 0;
    const auto unless = [](bool sound, SmAdditionalCode code) {
        return sound ? Validity{} : Validity{code};
    };
    switch (request.header.service) {
    case SM_FIND_TAG_QUERY:
        return unless(request.getParams<SFindTagQueryMsgPar>()->queryType <= SECONDARY_PD_TAG_QUERY,
                      BAD_SERVICE);
    case SM_CLEAR_ADDRESS: {
        const std::uint8_t interface = request.getParams<SClearAddressReqMsgPar>()->interface;
        return unless(interface <= ITF_B || interface == ITF_NONE, BAD_INTERFACE);
    }
    case SM_SET_ASSIGNMENT_INFO:
        return Se_Check_SetAssignInfoIsValid(*request.getParams<SSetAssignReqMsgPar>(), fromHost);
    case SM_CLEAR_ASSIGNMENT_INFO:
        return unless(!fromHost || RedundGetDeviceRedundancyState() != D3_SECONDARY,
                      BAD_REDUNDANCY_STATE);
    default:
        return {};
    }
}

Smk::Validity Smk::Se_Check_SetAssignInfoIsValid(const SSetAssignReqMsgPar& wanted, bool fromHost) {
    const std::uint8_t role = RedundGetDeviceRedundancyState();
    const bool forPrimary =
        wanted.redundancyState == D3_P_NO_CHANGE || wanted.redundancyState == D3_SECONDARY;
    // clang-format off
    const std::pair<bool, SmAdditionalCode> checks[] = {
        {wanted.pdTag != BLANK_TAG,                                          BAD_PD_TAG},
        {wanted.repeatTime != 0,                                             BAD_REPEAT_TIME},
        {role != D3_PRIMARY || forPrimary,                                   BAD_REDUNDANCY_STATE},
        {role != D3_SECONDARY || !fromHost,                                  BAD_REDUNDANCY_STATE},
        {isValidLanPort(wanted.lanRedundancyPort),                           BAD_LAN_PORT},
        {wanted.deviceIndex != 0,                                            BAD_DEVICE_INDEX},
        {isValidMaximum(wanted.maxDeviceIndex),                              BAD_MAX_INDEX},
        {isLocalAddress(wanted.operationalAddress),                          BAD_OPERATIONAL_IP},
        {wanted.reserved == decltype(wanted.reserved){},                     BAD_DATA},
        {isValidDuplicateState(wanted.duplicateState),                       BAD_DUPLICATE_STATE},
        {wanted.deviceIndex < CLre::effectiveMaximum(wanted.maxDeviceIndex), BAD_DEVICE_INDEX},
    };
    // clang-format on
    for (const auto& [sound, code] : checks)
        if (!sound)
            return {code};
    return {};
}

// --- finding tags --------------------------------------------------------------------------------

void Smk::AcInitiateQuery(Message query) {
    trace(Log::SmServices, "Hse Smkp: Find Tag Query received to be processed.");
    const auto wanted = *query->getParams<SFindTagQueryMsgPar>();
    SFindTagReplyMsgPar head{.queryType = wanted.queryType,
                             .deviceId = sDeviceIdentification.deviceId,
                             .duplicateState = sNonVolSmkAttribs.dup_detection_state};
    switch (wanted.queryType) {
    case SECONDARY_PD_TAG_QUERY:
        if (CoDeviceRedundancyState() != Role::Secondary)
            return;
        [[fallthrough]];
    case PD_TAG_QUERY:
        if (wanted.tag == sDeviceIdentification.pdTag)
            Pr_SM_FindTagReplyRsp(std::move(query), head);
        return;
    case DEVICE_INDEX_QUERY:
        head.odIndex = od::DEVICE_IDENTIFICATION;
        head.odVersion = 1;
        if (static_cast<std::uint16_t>(wanted.element) == sDeviceIdentification.deviceIndex)
            Pr_SM_FindTagReplyRsp(std::move(query), head);
        return;
    default:
        trace(Log::SmServices, "FindTag: %s received.",
              wanted.queryType == VFD_TAG_QUERY             ? "VFD_TAG_QUERY"
              : wanted.queryType == PD_TAG_OR_VFD_REF_QUERY ? "PD_TAG_OR_VFD_REF_QUERY "
                                                            : "FB_TAG_QUERY or ELEMENT_ID_QUERY");
        if (Message reply = CIDShellWrapper::localFDASMKServiceReq(std::move(query))) {
            ByteReader in(reply->params());
            head = in.take<SFindTagReplyMsgPar>();
            Pr_SM_FindTagReplyRsp(std::move(reply), head, in.rest());
        }
    }
}

void Smk::Pr_SM_FindTagReplyRsp(Message query, SFindTagReplyMsgPar head, Bytes selectors) {
    head.address = aulOperationIpAddress;
    head.pdTag = sDeviceIdentification.pdTag;
    std::array<std::uint8_t, CMessage::MAX_PARAMS> params;
    query->setParams(ByteWriter(params).put(head).bytes(selectors).written());
    query->header.service = SM_FIND_TAG_REPLY;
    trace(Log::SmServices, "Smkp: Send FindTagReply to remote entity.");
    Op_LO_DispatchService_Out(std::move(query));
}

/// Asks who else has the device's tag.
void Smk::Pr_SM_FindTagQueryReq() {
    const SFindTagQueryMsgPar params{.queryType = PD_TAG_QUERY, .tag = sDeviceIdentification.pdTag};
    Message query =
        BuildMessage(SM_FIND_TAG_QUERY, bytesOf(params), SMK_FDA_ADDRESS, WITH_INVOKE_ID);
    if (!query)
        return;
    query->trailer.invokeId = OWN_QUERY_ID;
    query->peer = {_theEPAgent->getMulticastIp(), SM_PORT};
    _ownQueryOpen = true;
    trace(Log::SmServices, "Smkp: Find Tag Query --> SM port.");
    Op_LO_DispatchService_Out(std::move(query));
}

void Smk::EvFindTagReply(SmkEvent& event) {
    ByteReader in(event.request->params());
    const auto reply = in.take<SFindTagReplyMsgPar>();
    if (!_ownQueryOpen || event.request->trailer.invokeId != OWN_QUERY_ID || !in.good())
        return trace(Log::SmServices,
                     "Smkp: invoke id mismatch. Received FindTagReply msg discarded");
    _ownQueryOpen = false;
    if (reply.deviceId != sDeviceIdentification.deviceId)
        duplicateDetected(DUPLICATE_PD_TAG);
}

// --- answers -------------------------------------------------------------------------------------

void Smk::Pr_SM_SetAssignmentInfoRsp(Message request) {
    const auto wanted = *request->getParams<SSetAssignReqMsgPar>();
    const SSetAssignRspMsgPar granted{.maxDeviceIndex = wanted.maxDeviceIndex,
                                      .repeatTime = inRepeatRange(wanted.repeatTime)};
    trace(Log::SmServices, "Smkp: Set Assignment Info Rsp --> SM port.");
    Op_LO_DispatchService_Out(BuildRsp(std::move(request), bytesOf(granted)));
}

void Smk::Pr_SM_CommonErrorRsp(Message request, SmError error, SmAdditionalCode additional) {
    if (!request->header.isConfirmedRequest())
        return;
    trace(Log::SmServices, "Smkp: Common Error Rsp --> SM port.");
    Op_LO_DispatchService_Out(
        BuildError(std::move(request),
                   {error.errorClass, error.errorCode, additional, descriptionOf(additional)}));
}

void Smk::Op_LO_DispatchService_Out(Message message) {
    if (message->peer.ip != 0)
        return _theSmEp->Send(std::move(message));
    const auto error = message->header.type() == MessageType::Error
                           ? *message->getParams<SCommonError>()
                           : SCommonError{};
    const bool set =
        withType(message->header.service, MessageType::Request) == SM_SET_ASSIGNMENT_INFO;
    (set ? RedundLocalSetAssignmentInfResp
         : RedundLocalClearAssignmentInfResp)(error.errorClass, error.additionalCode);
}

} // namespace hse
