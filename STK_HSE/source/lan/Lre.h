// The LAN redundancy entity. Once the device has an index and a port, it sends diagnostic messages
// on both interfaces and follows those of the other devices: it tells the endpoints which interface
// is healthy, and the SMK when another device has the same index or tag.
//
// Its assignment and its information are the SMK's attributes. All calls need the stack's lock.
#pragma once

#include "lan/NetworkStatus.h"
#include <CommLib/Queue.h>
#include <CommLib/Timer.h>
#include <Ethernet/Endpoints.h>
#include <Redund/PartnerCommands.h>

namespace hse {

class Smk;

class CLre final : public Client {
public:
    explicit CLre(Smk& smk) : _smk(smk) {}

    /// Until a port is assigned it answers at the usual one.
    bool Ct_LO_Powerup();

    /// The maximum device index that counts for an assigned one.
    static std::uint16_t effectiveMaximum(std::uint16_t maxDeviceIndex);
    /// Whether it could listen at the port.
    bool canListenAt(std::uint16_t port);
    /// Refuses a device index of 0 or from the maximum on. With port 0 it sends no diagnostics.
    bool Ct_LO_SetAssignmentInfo(std::uint16_t port, std::uint16_t deviceIndex,
                                 std::uint16_t maxDeviceIndex);
    /// Follows the SMK's attributes, which may have changed. What changed nothing leaves all that
    /// is known of the networks.
    void follow();

    /// Takes the partner's information, and answers the partner.
    void Pr_LO_PutRedundancyInfoReq(const redund::LanInformation& values);
    /// The partner has the information of the last Put, or cannot get it.
    void partnerHasAnswered();

    bool isHealthy(Interface interface) const;
    /// Whether publications have to leave there, too. While another device has the index or the
    /// tag, its subscribers would take them for its own.
    bool isDetour(Interface interface) const;

    void ConveyDownward(Message message) override;
    void ProcessDownward(Message message) override;

private:
    static constexpr std::size_t QUEUE_DEPTH = 60;

    struct Settings {
        std::uint16_t port;
        std::uint16_t deviceIndex;
        std::uint16_t maxDeviceIndex;
        SLanInformation information;
        bool operator==(const Settings&) const = default;
    };

    /// What was put, or the defaults.
    static SLanInformation information();
    static std::size_t statusWords();

    void sendDiagnostics();
    void receiveDiagnostics(const CMessage& message);
    void checkForDuplicate(const SDiagnosticMsgPar& other);
    void put(Message request);
    void answerStatistics(Message request);
    void refuse(Message request, const SCommonError& error);
    void send(Message message);

    Smk& _smk;
    CMessageQueue _queue{QUEUE_DEPTH, *this};
    std::optional<Settings> _followed; ///< once everything is open that they ask for
    std::unique_ptr<EPEndpoint> _endpoint;
    std::array<std::unique_ptr<RcvEp>, 2> _groups;
    CCyclicTimer _diagnosticTimer{[this] { sendDiagnostics(); }};
    COneShotTimer _nextAttempt{[this] { follow(); }}; ///< at a port that another program holds
    std::uint32_t _messageNumber = 0;
    NetworkStatus _status;
    Message _put; ///< waits for the partner
};

} // namespace hse
