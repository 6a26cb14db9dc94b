// Spoilt requests and reports for the objects of both VFDs, while blocks run.

#include "Peer.h"

using namespace blocks::names;
using namespace shell;

namespace {

class Nonsense : public PeerTest {};

TEST_F(Nonsense, EveryRequestIsAnsweredAndTheBlocksGoOn) {
    connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
    connect(SessionKind::ReportSource, VcrKind::LocalReportSource, 1);
    run({PID});
    const auto linkTo = [](LinkService service, std::uint32_t local, std::uint16_t vcr) {
        return digitsOf(LinkObject{local, 0, vcr, PID, service, 2});
    };
    const std::uint32_t container = CONTAINER_OBJECTS.first;
    const struct {
        VfdOfHost& vfd;
        std::uint16_t service;
        std::vector<std::string> examples;
    } services[] = {
        {management, FMS_READ_WITH_SUBINDEX, {words({350, 3}), words({701, 255})}},
        {management, FMS_GET_OD, {words({0x01010000, 500}), words({0x00010000, 0})}},
        {management,
         FMS_WRITE,
         {words({500, 2}), words({503, 0, 0, 0}), words({2007, 0, 0, 0, 0, 0})}},
        {management, FMS_GENERIC_INITIATE_DOWNLOAD, {words({506})}},
        {management,
         FMS_GENERIC_DOWNLOAD_SEGMENT,
         {words({506, 0}) + schedule(2, 100, {PID, 1380})}},
        {management, FMS_GENERIC_TERMINATE_DOWNLOAD, {words({506})}},
        {application, FMS_READ, {words({PID}), words({20065}), words({1025}), words({container})}},
        {application, FMS_GET_OD, {words({0x01010000, PID}), words({0x01010000, 20065})}},
        {application, FMS_ACKNOWLEDGE_EVENT_NOTIFICATION, {words({19969, 1})}},
        {application,
         FMS_WRITE,
         {words({ACTION_INDEX}) + "01800202B00000", words({ACTION_INDEX}) + "02800202B00002",
          words({19200}) + linkTo(LinkService::ContainerSubscriber, CONTAINER_NAMES.first, VCR),
          words({19201}) + linkTo(LinkService::ContainerReport, CONTAINER_NAMES.first + 1, VCR + 1),
          words({19202}) + linkTo(LinkService::Local, at(PID, OUT), 0),
          words({19203}) + linkTo(LinkService::Alert, 0, VCR + 1)}},
        {application,
         FMS_WRITE_WITH_SUBINDEX,
         {words({container, CONTAINER_ENTRIES, 2}),
          words({container, CONTAINER_LIST + 1, at(PID, IN)}),
          words({container + 1, CONTAINER_PERIOD, 1}), words({container + 1, CONTAINER_ENTRIES, 1}),
          words({container + 1, CONTAINER_LIST, 1}), words({19200, 1, at(PID, IN)}),
          words({PID, 10, PID}), words({at(PID, SP), 2, 0})}},
    };
    std::vector<Fuzzer> fuzzers;
    for (const auto& service : services) {
        std::vector<Datagram> examples;
        std::ranges::transform(service.examples, std::back_inserter(examples), hex);
        fuzzers.emplace_back(examples, 500);
    }
    const auto fitting = [](Datagram input) {
        input.resize(std::min<std::size_t>(input.size(), 1400));
        return digits(input);
    };
    for (Fuzzer reports({hex(words({PID}) + "0000 8042480000")}, 500); reports.more();) {
        for (std::size_t i = 0; i < fuzzers.size(); ++i)
            ASSERT_NE(services[i].vfd.ask(services[i].service, fitting(fuzzers[i].next())),
                      "silence");
        publish(fitting(reports.next()));
        RTOS_Sleep(20);
    }

    // A spoilt request may be a sound one that replaces the schedule, or begins a download.
    constexpr std::uint16_t VERSION = 0x1234;
    ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({0})), "ok");
    ASSERT_TRUE(std::ranges::any_of(std::array{505, 506, 507}, [&](std::uint16_t domain) {
        return download(domain, schedule(VERSION, 1000, {PID})) == DOWNLOADED;
    }));
    ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({VERSION})), "ok");
    for (const std::string target : {"08", "01"}) { // Man, OOS
        ASSERT_EQ(application.write(at(PID, MODE_BLK), target, 1), "ok");
        RTOS_Sleep(3000);
        EXPECT_EQ(application.read(at(PID, MODE_BLK), 2) == "01", target == "01");
    }
}

} // namespace
