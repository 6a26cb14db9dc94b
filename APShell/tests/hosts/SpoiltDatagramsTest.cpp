// Datagrams that are spoilt anywhere, header and trailer too, on their whole way: through sessions
// and VCRs to the dictionaries, the lists and the running blocks.

#include "Peer.h"

#include <HseNma/NmaAgent.h>

using namespace blocks::names;
using namespace shell;

namespace {

class SpoiltDatagrams : public PeerTest {
protected:
    static constexpr std::uint32_t REMOTE = 1234;

    SpoiltDatagrams() {
        connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
        connect(SessionKind::Publisher, VcrKind::LocalPublisher, 1);
        EXPECT_EQ(link(0, LinkService::Subscriber, at(PID, IN), REMOTE, 3), "ok");
        run({PID});
    }

    static Datagram to(const VfdOfHost& vfd, std::uint16_t service, const std::string& parameters) {
        return request(service, hex(parameters), vfd.vcr);
    }

    /// Every service of a session, and each kind of object read, described and written back.
    std::vector<Datagram> requests() {
        const std::string domain = words({od::FIRST_SCHEDULE_DOMAIN + 1});
        const OpenSessionParameters session{
            .maxBufferSize = 1460, .inactivityCloseTime = 5, .pdTag = TAG};
        std::vector examples{
            request(FDA_OPEN_SESSION, bytesOf(session)),
            request(FMS_INITIATE,
                    bytesOf(InitiateParameters{ConnectOption::VfdOrdinal, {}, 0, TAG}), 2),
            to(application, FDA_IDLE, ""),
            to(application, FMS_IDENTIFY, ""),
            to(application, FMS_ABORT, digitsOf(SAbortReq{})),
            to(application, FMS_ACKNOWLEDGE_EVENT_NOTIFICATION, words({ALERT_OBJECTS.first, 1})),
            to(application, FMS_WRITE,
               words({ACTION_INDEX}) + "01" + words({blocks::kAiBlock.ddItem}) + "0000"),
            to(application, FMS_WRITE,
               words({ACTION_INDEX}) + "02" + words({blocks::kAiBlock.ddItem}) + "0001"),
            to(application, FMS_WRITE_WITH_SUBINDEX,
               words({CONTAINER_OBJECTS.first, CONTAINER_LIST + 1, at(PID, OUT)})),
            to(management, FMS_GENERIC_INITIATE_DOWNLOAD, domain),
            to(management, FMS_GENERIC_DOWNLOAD_SEGMENT,
               domain + "00000000" + schedule(2, 500, {PID})),
            to(management, FMS_GENERIC_TERMINATE_DOWNLOAD, domain)};
        const auto add = [&](VfdOfHost& vfd, std::initializer_list<std::uint32_t> indexes) {
            for (const std::uint32_t index : indexes) {
                const Received value = vfd.exchange(FMS_READ, words({index}));
                examples.push_back(to(vfd, FMS_READ_WITH_SUBINDEX, words({index, 1})));
                examples.push_back(to(vfd, FMS_GET_OD, "01010000" + words({index})));
                examples.push_back(to(vfd, FMS_WRITE, words({index}) + digits(value.pdu().params)));
            }
        };
        add(management, {302, 500, 502, 600, 700, 701, 702, 901, 1300, 1301, 1302, 1500, 2007});
        add(application, {FIRST_DIRECTORY_INDEX, PID, at(PID, MODE_BLK), at(PID, SP), at(PID, GAIN),
                          FIRST_LINK_INDEX, ALERT_OBJECTS.first, 20'065, 65'266});
        return examples;
    }

    /// Takes all answers, and gets the host its session and its two VCRs back where it lost one.
    void recover() {
        host.latest();
        const auto isOpen = [this](const VfdOfHost& vfd) {
            return host.ask(to(vfd, FDA_IDLE, ""), FMS_PORT).outcome() == "ok";
        };
        if (isOpen(management) && isOpen(application))
            return;
        _theNma->CloseDynamicSessionsDueToSynchronization();
        host.latest();
        openSession();
    }

    void TearDown() override {
        recover();
        EXPECT_EQ(management.read(od::SM_SUPPORT), "10200000");
        EXPECT_EQ(application.read(FIRST_DIRECTORY_INDEX, 1), "00000000");
    }
};

TEST_F(SpoiltDatagrams, NoRequestHarmsTheModule) {
    Host stranger;
    for (Fuzzer fuzzer(requests()); fuzzer.more();) {
        (fuzzer.below(10) > 0 ? host : stranger).send(fuzzed(fuzzer), {ownAddress(0), FMS_PORT});
        stranger.latest();
        recover();
    }
}

TEST_F(SpoiltDatagrams, NoReportHarmsTheModule) {
    const auto report = [](std::uint16_t service, const std::string& parameters) {
        return encoded(
            {{.options = WITH_MESSAGE_NUMBER, .service = service, .fdaAddress = FDA_ADDRESS},
             hex(words({REMOTE}) + parameters)});
    };
    for (Fuzzer fuzzer({report(FMS_INFORMATION_REPORT, "8042480000"),
                        report(FMS_INFORMATION_REPORT_WITH_SUBINDEX, "0000000180")});
         fuzzer.more();) {
        peer.send(fuzzed(fuzzer), {ownAddress(0), SUBSCRIBED_PORT});
        RTOS_Sleep(5);
    }
    recover(); // in a long run the host's session has timed out
    RTOS_Sleep(1000);
    publish(words({REMOTE}) + "8041200000");
    RTOS_Sleep(1000);
    EXPECT_EQ(application.read(at(PID, IN)), "8041200000");
}

} // namespace
