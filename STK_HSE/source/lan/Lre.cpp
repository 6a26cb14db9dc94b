// Everything that follows from the attributes, the port, the groups and the interval, is set up by
// `follow` alone.

#include "lan/Lre.h"

#include "smk/Smk.h"
#include "transport/EPAgent.h"
#include <CommLib/Trace.h>
#include <HseOd/Smib.h>
#include <Platform/Hardware.h>
#include <Platform/Service.h>
#include <Redund/Redundancy.h>
#include <bsp/IpAddress.h>

namespace hse {
namespace {

HSE_COUNTER(numOfLostLanRedundancyMessages);

constexpr std::uint8_t DEFAULT_DIFFERENCE = 5;
constexpr std::uint32_t DEFAULT_INTERVAL = 1000;
constexpr std::uint32_t DEFAULT_AGING_TIME = 60000;
constexpr std::uint32_t SHORTEST_INTERVAL = 50; ///< whatever was put

constexpr std::size_t LISTS = 4;
constexpr std::size_t LONGEST_PARAMETERS = sizeof(SDiagnosticMsgPar) + LISTS * MAX_DEVICE_INDEX / 8;

bool isUsable(const SLanInformation& information) {
    return information.maxSeqNumDiff != 0 && information.diagMsgInterval != 0 &&
           information.agingTime != 0;
}

std::uint32_t intervalOf(const SLanInformation& information) {
    return std::max<std::uint32_t>(information.diagMsgInterval, SHORTEST_INTERVAL);
}

std::uint32_t addressOrGroup(const IpField& address) {
    return address.ipv4 != 0 ? address.ipv4.get() : _theEPAgent->getMulticastIp();
}

redund::LanInformation forPartner(const SLanInformation& information) {
    return {information.maxSeqNumDiff, information.flags, information.diagMsgInterval,
            information.agingTime,
            std::bit_cast<decltype(redund::LanInformation::addresses)>(information.addresses)};
}

SLanInformation fromPartner(const redund::LanInformation& values) {
    return {.maxSeqNumDiff = values.maxSeqNumDiff,
            .flags = values.flags,
            .diagMsgInterval = values.diagMsgInterval,
            .agingTime = values.agingTime,
            .addresses = std::bit_cast<decltype(SLanInformation::addresses)>(values.addresses)};
}

} // namespace

SLanInformation CLre::information() {
    if (isUsable(sNonVolRedSmParams.information))
        return sNonVolRedSmParams.information;
    const IpField group = Convert_IP4_To_IP6(_theEPAgent->getMulticastIp());
    return {.maxSeqNumDiff = DEFAULT_DIFFERENCE,
            .diagMsgInterval = DEFAULT_INTERVAL,
            .agingTime = DEFAULT_AGING_TIME,
            .addresses = {{{group, group}, {group, group}}}};
}

std::size_t CLre::statusWords() {
    return effectiveMaximum(sNonVolRedSmParams.max_dev_index) / 32;
}

// --- the assignment ------------------------------------------------------------------------------

bool CLre::Ct_LO_Powerup() {
    _endpoint = _theEPAgent->Bind2AutoEp(AutoEp::LanRedundancy, *this);
    return _endpoint && _queue.AllocateResources("MQueue");
}

std::uint16_t CLre::effectiveMaximum(std::uint16_t maxDeviceIndex) {
    return maxDeviceIndex != 0 && isValidMaximum(maxDeviceIndex) ? maxDeviceIndex
                                                                 : MAX_DEVICE_INDEX;
}

bool CLre::canListenAt(std::uint16_t port) {
    return _theEPAgent->Bind2AutoEp(AutoEp::LanRedundancy, *this, port) != nullptr;
}

bool CLre::Ct_LO_SetAssignmentInfo(std::uint16_t port, std::uint16_t deviceIndex,
                                   std::uint16_t maxDeviceIndex) {
    const std::uint16_t maximum = effectiveMaximum(maxDeviceIndex);
    if (deviceIndex == 0 || deviceIndex >= maximum)
        return false;
    _smk.Ct_LO_SetRedParams(port, deviceIndex, maximum);
    follow();
    return true;
}

void CLre::follow() {
    Settings wanted{sNonVolRedSmParams.lan_redundancy_port, sDeviceIdentification.deviceIndex,
                    sNonVolRedSmParams.max_dev_index, information()};
    wanted.information.version = 0;
    if (_followed == wanted)
        return;
    const auto& [port, deviceIndex, maximum, settings] = wanted;
    _followed.reset();
    _diagnosticTimer.stop();
    _nextAttempt.stop();
    _groups = {};
    _status.clear();
    _endpoint = _theEPAgent->Bind2AutoEp(AutoEp::LanRedundancy, *this, port);
    if (!_endpoint)
        _nextAttempt.set(Service::RETRY_MS);
    if (!_endpoint || port == 0 || deviceIndex == 0)
        return;

    _followed = wanted;
    for (const Interface interface : INTERFACES) {
        const Peer group{addressOrGroup(settings.addresses[interface].receive), port};
        const bool heardOnA = interface == ITF_B && _theEPAgent->interfacesShareALink() &&
                              group.ip == addressOrGroup(settings.addresses[ITF_A].receive);
        if (!isGroup(group.ip) || heardOnA)
            continue;
        _groups[interface] = _theEPAgent->JoinAutoEp(group, interface, *this);
        if (!_groups[interface]) {
            HSE_FAILURE(MODULE_TRANSPORT, "CLre: cannot join the group 0x%08X.", group.ip);
            _followed.reset();
        }
    }
    _diagnosticTimer.set(intervalOf(settings));
}

// --- diagnostics ---------------------------------------------------------------------------------

bool CLre::isHealthy(Interface interface) const {
    return HrdwGetEthernetPortLinkStatus(interface) && !_status.isCutOff(interface);
}

bool CLre::isDetour(Interface interface) const {
    return sNonVolSmkAttribs.dup_detection_state == 0 && _status.isDetour(interface);
}

void CLre::sendDiagnostics() {
    const SLanInformation settings = information();
    _status.judge(settings.maxSeqNumDiff, settings.agingTime);
    ++_messageNumber;
    for (const Interface interface : INTERFACES) {
        std::array<std::uint8_t, LONGEST_PARAMETERS> params;
        ByteWriter out(params);
        out.put(SDiagnosticMsgPar{.deviceIndex = sDeviceIdentification.deviceIndex,
                                  .interfaces = INTERFACES.size(),
                                  .sendingInterface = interface,
                                  .interval = intervalOf(settings),
                                  .pdTag = sDeviceIdentification.pdTag,
                                  .duplicateState = sNonVolSmkAttribs.dup_detection_state,
                                  .statusWords = static_cast<std::uint16_t>(statusWords())});
        _status.putFaults(out, statusWords());
        Message message =
            BuildMessage(LAN_DIAGNOSTIC_MESSAGE, out.written(), 0, WITH_MESSAGE_NUMBER);
        if (!message || !HrdwGetEthernetPortLinkStatus(interface))
            continue;
        message->trailer.messageNumber = _messageNumber;
        message->interface = interface;
        message->peer = {addressOrGroup(settings.addresses[interface].send),
                         sNonVolRedSmParams.lan_redundancy_port};
        send(std::move(message));
    }
}

void CLre::receiveDiagnostics(const CMessage& message) {
    ByteReader in(message.params());
    const auto other = in.take<SDiagnosticMsgPar>();
    in.records<be32>(LISTS * other.statusWords);
    if (!in.done() || !_diagnosticTimer.running() || other.sendingInterface > ITF_B ||
        (message.header.options & WITH_MESSAGE_NUMBER) == 0)
        return;
    // The modules of a pair take an assignment one after the other.
    if (!redundancy().isPartnersAddress(bsp::addressFrom(message.peer.ip)))
        checkForDuplicate(other);
    if (other.deviceIndex == 0 || other.deviceIndex >= statusWords() * 32)
        return;
    // On one link nothing tells where a message came in, so it counts where it says it left.
    const Interface receivedOn = _theEPAgent->interfacesShareALink()
                                     ? static_cast<Interface>(other.sendingInterface)
                                     : message.interface;
    _status.heard(other, message.trailer.messageNumber, receivedOn, information().maxSeqNumDiff);
}

void CLre::checkForDuplicate(const SDiagnosticMsgPar& other) {
    const int distance = std::abs(other.deviceIndex - sDeviceIdentification.deviceIndex);
    const bool partner = !redundancy().RedundDeviceIsStandAlone() && distance == 1;
    if (distance == 0 && _smk.isRunning())
        _smk.duplicateDetected(DUPLICATE_DEVICE_INDEX);
    if (other.pdTag == sDeviceIdentification.pdTag && !partner)
        _smk.duplicateDetected(DUPLICATE_PD_TAG);
}

// --- the services for hosts ----------------------------------------------------------------------

void CLre::ConveyDownward(Message message) {
    if (message->header.protocol() == Protocol::LanRedundancy && !_queue.Insert(std::move(message)))
        ++numOfLostLanRedundancyMessages;
}

void CLre::ProcessDownward(Message message) {
    const std::uint16_t service = message->header.service;
    if (const auto sound = message->CheckMsg(); !sound)
        refuse(std::move(message), *sound.fault);
    else if (service == LAN_DIAGNOSTIC_MESSAGE)
        receiveDiagnostics(*message);
    else if (service == LAN_PUT_INFORMATION)
        put(std::move(message));
    else if (service != LAN_GET_INFORMATION && service != LAN_GET_STATISTICS)
        refuse(std::move(message), errors::UNSUPPORTED_SERVICE);
    else if (!message->params().empty())
        refuse(std::move(message), errors::INVALID_PDU);
    else if (service == LAN_GET_STATISTICS)
        answerStatistics(std::move(message));
    else
        send(BuildRsp(std::move(message), bytesOf(information())));
}

void CLre::put(Message request) {
    const auto wanted = request->getParams<SLanInformation>();
    if (!wanted || !isUsable(*wanted))
        return refuse(std::move(request), errors::INVALID_PDU);
    if (CoDeviceRedundancyState() != Role::Primary)
        return refuse(std::move(request), errors::UPDATE_REFUSED);
    if (_put)
        return refuse(std::move(request), errors::QUEUE_FULL);
    _smk.Ct_LO_SetPutInfoParams(*wanted);
    follow();
    _put = std::move(request);
    RedundRemoteLanPutInfReq(forPartner(*wanted));
}

void CLre::partnerHasAnswered() {
    if (_put)
        send(BuildRsp(std::move(_put), bytesOf(information())));
}

void CLre::Pr_LO_PutRedundancyInfoReq(const redund::LanInformation& values) {
    const SLanInformation wanted = fromPartner(values);
    if (!isUsable(wanted))
        return RedundLocalLanPutInfResp(errors::INVALID_PDU.errorClass,
                                        errors::INVALID_PDU.additionalCode);
    _smk.Ct_LO_SetPutInfoParams(wanted);
    follow();
    RedundLocalLanPutInfResp(0, 0);
}

void CLre::answerStatistics(Message request) {
    std::array<std::uint8_t, LONGEST_PARAMETERS> params;
    ByteWriter out(params);
    _status.putStatistics(out, statusWords());
    send(BuildRsp(std::move(request), out.written()));
}

void CLre::refuse(Message request, const SCommonError& error) {
    if (request->header.isConfirmedRequest())
        send(BuildError(std::move(request), error));
}

void CLre::send(Message message) {
    if (_endpoint)
        _endpoint->Send(std::move(message));
}

} // namespace hse
