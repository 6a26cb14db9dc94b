// The checks of an Initiate, and which VFD it names.

#include "vcrs/ServerVcr.h"

#include "nma/Lists.h"
#include <HseOd/Smib.h>

#include <variant>

namespace hse {
namespace {

HSE_KEPT_COUNTER(numOfFmsInitiateMsgsReceivedOnGenericVcr);
HSE_KEPT_COUNTER(numOfFmsInitiateMsgsSentToHseNetwork);

// The parts of an FDA address.
constexpr std::uint32_t LINK = 0xFFFF0000;
constexpr std::uint32_t NODE = 0x0000FF00;
constexpr std::uint32_t SELECTOR = 0x000000FF;

/// The reference of the VFD that a host wants, or why it cannot have it.
using Target = std::variant<std::uint32_t, SCommonError>;

Target refused(const char* why, const SCommonError& error) {
    trace(Log::Errors, "GENERIC HSE VCR: %s", why);
    return error;
}

Target byReference(std::uint32_t fdaAddress) {
    if (fdaAddress & LINK)
        return refused("Invalid FDA Address.", errors::INVALID_FDA_ADDRESS);
    if (!CNmaAgent::FindAvfd(fdaAddress))
        return refused("Invalid VCR Selector.", errors::UNKNOWN_VFD);
    return fdaAddress;
}

/// The management VFD of another node is accepted here; the object server knows no such VFD.
Target ofManagement(std::uint32_t fdaAddress) {
    if (fdaAddress & SELECTOR)
        return refused("NMA Access with invalid FDA address.", errors::INVALID_FDA_ADDRESS);
    return fdaAddress;
}

Target byOrdinal(std::uint32_t fdaAddress) {
    if (fdaAddress & LINK)
        return refused("Invalid FDA Address.", errors::INVALID_FDA_ADDRESS);
    if (fdaAddress & NODE)
        return refused("Invalid FDA Address. Node must be zero.", errors::NODE_NOT_ZERO);
    if (const auto reference = CNmaAgent::GetAppVfdRef(fdaAddress))
        return *reference;
    return refused("Inexistent AVFD. Check its ordinal number.", errors::UNKNOWN_VFD);
}

Target targetOf(ConnectOption option, std::uint32_t fdaAddress) {
    switch (option) {
    case ConnectOption::VfdReference:
        return byReference(fdaAddress);
    case ConnectOption::NmaVfd:
        return ofManagement(fdaAddress);
    case ConnectOption::VfdOrdinal:
        return byOrdinal(fdaAddress);
    }
    return refused("Invalid Connect Option.", errors::INVALID_CONNECT_OPTION);
}

} // namespace

void CHseServerVcr::ConveyDownward(Message request, CFdaSession& session) {
    ++numOfFmsInitiateMsgsSentToHseNetwork;
    const auto refuse = [&](const SCommonError& error) {
        session.ConveyUpward(BuildError(std::move(request), error));
    };
    const auto params = request->getParams<InitiateParameters>();
    if (!params) {
        trace(Log::Errors,
              "CHseServerVcr::ValidateInitiateReq: failure on getting the parameters.");
        return refuse(errors::WRONG_PARAMETER_LENGTH);
    }
    const Target target = targetOf(params->connectOption, request->header.fdaAddress);
    if (const auto* error = std::get_if<SCommonError>(&target))
        return refuse(*error);
    if (params->zero != InitiateParameters{}.zero)
        return refuse(errors::INVALID_PDU);
    ++numOfFmsInitiateMsgsReceivedOnGenericVcr;

    CHseLocalServerVcr* const vcr = nmibLists().automaticVcrs.getUnconfiguredHseVcr();
    if (!vcr) {
        trace(Log::Errors, "CHseServerVcr::CreateAnAutomaticVcrForHseVfd: VCR not created or there "
                           "is no unconfigured VCR in the list.");
        return refuse(errors::NO_FREE_VCR);
    }
    if (params->pdTag != sDeviceIdentification.pdTag) {
        trace(Log::Errors,
              "CHseLocalServerVcr::ValidateInitiateReq: FMS Initiate with wrong PD Tag.");
        return refuse(errors::VCR_TAG_MISMATCH);
    }
    vcr->Initialize(std::move(request), session, std::get<std::uint32_t>(target));
}

} // namespace hse
