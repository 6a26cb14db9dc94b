// Single values and containers between devices.

#include "Peer.h"

#include <HseOd/ShellSide.h>
#include <Redund/Redundancy.h>
#include <blocks/FBAccess.h>
#include <blocks/names/Calculation.h>
#include <blocks/names/Device.h>

using namespace blocks::names;
using namespace shell;

namespace {

constexpr std::uint32_t REMOTE = 1234;

class Publications : public PeerTest {
protected:
    std::string input(blocks::ParameterName name = IN) { return application.read(at(PID, name)); }
    /// The input after the next execution that follows a report.
    std::string inputAfter(const std::string& parameters) {
        publish(parameters);
        RTOS_Sleep(1000);
        return input();
    }
    /// Writes container 1, with the revision 0x0102.
    void contain(LinkService kind, std::uint32_t period, const std::vector<std::uint32_t>& list) {
        std::vector<std::uint32_t> elements{
            std::uint32_t(kind), 0x0102, period, 0, std::uint32_t(list.size() + 1), 1};
        elements.insert(elements.end(), list.begin(), list.end());
        for (std::uint32_t i = 0; i < elements.size(); ++i)
            ASSERT_EQ(application.write(CONTAINER, words({elements[i]}), i + 1), "ok") << i;
    }

    static constexpr std::uint16_t RESOURCE = 1200;
    static constexpr std::uint16_t CONTAINER = CONTAINER_OBJECTS.first + 1;
    static constexpr std::uint16_t NAME = CONTAINER_NAMES.first + 1;
};

TEST_F(Publications, AnOutputLeavesAfterEachExecutionWhileItIsLinked) {
    connect(SessionKind::Publisher, VcrKind::LocalPublisher);
    run({PID});
    ASSERT_EQ(application.write(19200, "000006D5000005150000000002000000"), "ok");
    EXPECT_EQ(link(1, LinkService::Publisher, 0x6D5), "6/3/0");
    for (int second = 0; second < 3; ++second) {
        EXPECT_EQ(heard(), "000006D5" + application.read(0x6D5));
        EXPECT_EQ(heard(990), "");
    }
    ASSERT_EQ(application.write(19200, words({0, 0, 0, 0})), "ok");
    EXPECT_EQ(heard(3000), "");
}

TEST_F(Publications, TheResourceIsLinkingWhileALinkLacksItsVcr) {
    const auto state = [this] {
        RTOS_Sleep(2000);
        return application.read(at(1200, RS_STATE));
    };
    run({PID});
    ASSERT_EQ(link(0, LinkService::Publisher, at(PID, OUT)), "ok");
    EXPECT_EQ(state(), "03");
    connect(SessionKind::Publisher, VcrKind::LocalPublisher);
    EXPECT_EQ(state(), "04");
}

TEST_F(Publications, AnInputTakesWhatFitsAndTurnsBadWhenThePublisherIsSilent) {
    connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
    ASSERT_EQ(link(499, LinkService::Subscriber, at(PID, IN), REMOTE, 3), "ok");
    EXPECT_EQ(link(500, LinkService::Subscriber, 1, REMOTE), "6/3/0") << "and leaves the VCR alone";
    run({PID});
    EXPECT_EQ(shellSide.HseH1GetSubscriptionTimeout(VCR), 1500u);
    EXPECT_EQ(shellSide.HseH1GetSubscriptionTimeout(VCR + 1), 0u);

    EXPECT_EQ(inputAfter(words({REMOTE}) + "8242480000"), "8242480000");
    EXPECT_EQ(inputAfter(words({REMOTE}) + "80FF"), "8242480000");
    EXPECT_EQ(inputAfter(words({REMOTE + 1}) + "8000000000"), "8242480000");
    EXPECT_EQ(inputAfter("0004D2"), "1642480000");
    EXPECT_EQ(inputAfter(words({REMOTE}) + "8000000000"), "8000000000");
    ASSERT_EQ(application.write(19699, words({0, 0, 0, 0})), "ok");
    EXPECT_EQ(inputAfter(words({REMOTE}) + "8242480000"), "0800000000");
}

TEST_F(Publications, AControllerTakesTheFirstValueSinceTheStartForNoStep) {
    const auto write = [this](blocks::ParameterName name, const auto& value, int subindex = 0) {
        ASSERT_EQ(application.write(at(PID, name), digitsOf(value), subindex), "ok");
    };
    const auto outputAfter = [this](float level) {
        publish(words({REMOTE}) + digitsOf(blocks::FloatStatus{blocks::GOOD, level}));
        RTOS_Sleep(1000);
        const Datagram out = hex(application.read(at(PID, OUT), 2));
        return ByteReader(out).take<befloat>().get();
    };
    write(GAIN, befloat{1});
    write(RATE, befloat{10});
    write(SP, befloat{50}, 2);
    write(BKCAL_IN, blocks::FloatStatus{blocks::GOOD_CASCADE, 0});
    write(IN, blocks::FloatStatus{blocks::GOOD, 50}); // from before the start
    write(MODE_BLK, blocks::bits8{blocks::AUTO}, 1);
    connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
    ASSERT_EQ(link(0, LinkService::Subscriber, at(PID, IN), REMOTE), "ok");
    run({PID});
    RTOS_Sleep(2000);
    EXPECT_NEAR(outputAfter(45), 5, 0.001);
    EXPECT_GT(outputAfter(40), 20) << "now it changes";
}

TEST_F(Publications, TheQueueOfReceivedValuesRefusesWhatItCannotHold) {
    const Datagram data(501);
    const auto queue = [&](std::uint32_t vcr, std::size_t length) {
        return shellSide.HseFbapInformationReportInd({vcr, REMOTE, Bytes(data).first(length)});
    };
    EXPECT_FALSE(queue(VCR - 1, 5) || queue(VCR + 193, 5) || queue(VCR, 501));
    int queued = 0;
    while (queued < 1000 && queue(VCR, 500))
        ++queued;
    EXPECT_EQ(queued, 385);
    RTOS_Sleep(1100);
    EXPECT_TRUE(queue(VCR, 5)) << "it is emptied also without a schedule";
}

TEST_F(Publications, AContainerLeavesOnceInItsPeriod) {
    connect(SessionKind::Publisher, VcrKind::LocalPublisher);
    run({PID});
    contain(LinkService::ContainerPublisher, 3, {at(PID, OUT), at(PID, ST_REV)});
    ASSERT_EQ(link(0, LinkService::ContainerPublisher, NAME), "ok");
    for (int report = 0; report < 3; ++report) {
        EXPECT_EQ(heard(), words({NAME}) + "0102" + input(OUT) + input(ST_REV));
        EXPECT_EQ(heard(2990), "");
    }
    EXPECT_EQ(application.read(CONTAINER).substr(0, 72),
              words({8, 0x0102, 3, NAME, 3, 1, at(PID, OUT), at(PID, ST_REV), 0}));
    EXPECT_EQ(application.read(CONTAINER_REVISIONS.first + 1), "0102");

    contain(LinkService::ContainerPublisher, 1, std::vector<std::uint32_t>(8, PID));
    EXPECT_EQ(heard(3000), "") << "more than 500 bytes";
    contain(LinkService::ContainerPublisher, 1, {});
    EXPECT_EQ(heard(), words({NAME}) + "0102");
}

TEST_F(Publications, AStandbySendsNeitherOutputsNorContainers) {
    static struct : redund::Redundancy {
        redund::RedundancyRole role() const override {
            return active ? redund::ACTIVE_RED : redund::NO_ROLE;
        }
        bool active = false;
    } role;
    connect(SessionKind::Publisher, VcrKind::LocalPublisher);
    run({PID});
    contain(LinkService::ContainerPublisher, 1, {at(PID, ST_REV)});
    ASSERT_EQ(link(0, LinkService::ContainerPublisher, NAME), "ok");
    ASSERT_EQ(link(1, LinkService::Publisher, at(PID, OUT)), "ok");
    redund::connect(role);
    EXPECT_EQ(heard(3000), "");
    role.active = true;
    EXPECT_NE(heard(), "");
    EXPECT_EQ(heard(), words({NAME}) + "01020000");
}

TEST_F(Publications, TheRedundancyIsToldOfEachMacrocycleOnce) {
    static struct : redund::Redundancy {
        redund::RedundancyRole role() const override { return redund::ACTIVE_RED; }
        void macrocycleBegins() override { ++macrocycles; }
        int macrocycles = 0;
    } role;
    connect(SessionKind::Publisher, VcrKind::LocalPublisher);
    contain(LinkService::ContainerPublisher, 1, {at(PID, ST_REV)});
    ASSERT_EQ(link(0, LinkService::ContainerPublisher, NAME), "ok");
    run({PID});
    ASSERT_NE(heard(), "");
    redund::connect(role);
    for (int macrocycle = 0; macrocycle < 5; ++macrocycle)
        ASSERT_NE(heard(1500), "");
    EXPECT_NEAR(role.macrocycles, 5, 1);
}

TEST_F(Publications, AContainerIsReportedOnAReportVcr) {
    connect(SessionKind::ReportSource, VcrKind::LocalReportSource);
    contain(LinkService::ContainerReport, 1, {at(PID, ST_REV)});
    ASSERT_EQ(link(0, LinkService::ContainerReport, NAME), "ok");
    run({});
    EXPECT_EQ(heard(1), words({NAME}) + "01020000");
}

TEST_F(Publications, AContainerFeedsItsInputsOnlyFromAWholeReportOfItsRevision) {
    connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
    contain(LinkService::ContainerSubscriber, 0, {at(PID, IN), 3, at(PID, TRK_IN_D)});
    ASSERT_EQ(link(0, LinkService::ContainerSubscriber, NAME, REMOTE), "ok");
    run({PID});
    FbLinkTrendInit(); // as at a start
    const std::string untouched = input();
    EXPECT_EQ(inputAfter(words({REMOTE}) + "0103 8042480000 FFFFFF 8001"), untouched);
    EXPECT_EQ(inputAfter(words({REMOTE}) + "0102 8042480000 FFFFFF 80"), untouched);
    EXPECT_EQ(inputAfter(words({REMOTE}) + "0102 8042480000 FFFFFF 8001"), "8042480000");
    EXPECT_EQ(input(TRK_IN_D), "8001");

    const std::uint8_t slot = blocks::FbsGetBlockPos(PID);
    const std::uint16_t in = blocks::kPidBlock.indexOf(IN);
    EXPECT_TRUE(isInputFed(slot, in));
    EXPECT_FALSE(isInputFed(slot, in + 1));
    EXPECT_FALSE(FbsCheckInputLinked(slot, in)) << "a host may write it";
    ASSERT_EQ(link(0, LinkService::None, 0), "ok");
    EXPECT_FALSE(isInputFed(slot, in));
}

TEST_F(Publications, ASumIsNotGoodWithoutATermFromAContainer) {
    constexpr std::uint8_t SUM = 7;
    const std::uint16_t sum = make(blocks::kSarthBlock);
    connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
    contain(LinkService::ContainerSubscriber, 0, {at(sum, IN), at(sum, IN_1)});
    ASSERT_EQ(link(0, LinkService::ContainerSubscriber, NAME, REMOTE), "ok");
    ASSERT_EQ(application.write(at(sum, ARITH_TYPE), digitsOf(SUM)), "ok");
    ASSERT_EQ(application.write(at(sum, MODE_BLK), digitsOf(blocks::bits8{blocks::AUTO}), 1), "ok");
    run({sum});
    const auto isGoodAfter = [&](const char* term) {
        inputAfter(words({REMOTE}) + "0102 8041200000" + term);
        RTOS_Sleep(1000);
        return application.read(at(sum, OUT)).starts_with("8");
    };
    EXPECT_TRUE(isGoodAfter("8040400000"));
    EXPECT_FALSE(isGoodAfter("1C40400000")) << "its source is out of service";
    EXPECT_TRUE(isGoodAfter("8040400000"));
}

TEST_F(Publications, WhatAContainerFedLastsForAsManyPeriodsAsItsLinkAllows) {
    connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
    contain(LinkService::ContainerSubscriber, 2, {at(PID, IN), at(PID, TRK_IN_D)});
    ASSERT_EQ(link(0, LinkService::ContainerSubscriber, NAME, REMOTE, 2), "ok");
    run({PID, RESOURCE, RESOURCE}); // which also begins every macrocycle
    const std::string report = words({REMOTE}) + "0102 8042480000 8001";
    ASSERT_EQ(inputAfter(report), "8042480000");
    RTOS_Sleep(3000);
    EXPECT_EQ(input(), "8042480000");
    RTOS_Sleep(2000);
    EXPECT_EQ(input(), "1442480000");
    EXPECT_EQ(input(TRK_IN_D), "1401");
    ASSERT_EQ(inputAfter(report), "8042480000");
    ASSERT_EQ(application.write(19200, words({0, 0, 0, 0})), "ok");
    EXPECT_EQ(input(), "0842480000");
}

TEST_F(Publications, AContainerWhosePeriodOnlyTheSenderKnowsIsNeverMissed) {
    connect(SessionKind::Subscriber, VcrKind::LocalSubscriber);
    contain(LinkService::ContainerSubscriber, 0, {at(PID, IN)});
    ASSERT_EQ(link(0, LinkService::ContainerSubscriber, NAME, REMOTE, 3), "ok");
    run({PID});
    ASSERT_EQ(inputAfter(words({REMOTE}) + "0102 8042480000"), "8042480000");
    RTOS_Sleep(10000);
    EXPECT_EQ(input(), "8042480000");
    ASSERT_EQ(application.write(CONTAINER, words({2}), CONTAINER_PERIOD), "ok");
    RTOS_Sleep(7000);
    EXPECT_EQ(input(), "1442480000");
}

TEST_F(Publications, AContainerIsNotSentWhereSubscribersWouldCutItInOtherPlaces) {
    connect(SessionKind::Publisher, VcrKind::LocalPublisher);
    const std::uint16_t listed = at(make(blocks::kPidBlock), OUT);
    contain(LinkService::ContainerPublisher, 1, {listed, at(PID, ST_REV)});
    ASSERT_EQ(link(0, LinkService::ContainerPublisher, NAME), "ok");
    run({PID});
    EXPECT_EQ(heard(), words({NAME}) + "0102" + application.read(listed) + "0000");
    // Another type takes the slot, with two bytes at this index.
    ASSERT_EQ(application.write(ACTION_INDEX, "02" + words({blocks::kPidBlock.ddItem}) + "0002"),
              "ok");
    make(blocks::kFfetBlock);
    heard(1);
    EXPECT_EQ(heard(3000), "");
    ASSERT_EQ(application.write(CONTAINER, words({listed}), CONTAINER_LIST + 1), "ok");
    EXPECT_EQ(heard(), words({NAME}) + "0102" + application.read(listed) + "0000");
}

TEST_F(Publications, AContainerTakesOnlyWhatItCanHold) {
    const auto write = [this](std::uint32_t subindex, std::uint32_t value) {
        return application.write(CONTAINER, words({value}), subindex);
    };
    EXPECT_EQ(write(CONTAINER_KIND, 7), "6/3/0");
    EXPECT_EQ(write(CONTAINER_ENTRIES, 251), "6/3/0");
    EXPECT_EQ(write(CONTAINER_PERIOD, 0x10001), "6/3/0");
    EXPECT_EQ(write(CONTAINER_LIST + 1, PID + 180), "6/3/0") << "no such block";
    EXPECT_EQ(write(CONTAINER_REVISION, 5), "ok");
    EXPECT_EQ(write(CONTAINER_NAME, 5), "ok");
    EXPECT_EQ(application.read(CONTAINER).substr(0, 40), words({0, 0, 0, NAME, 0}));
    for (const std::uint32_t subindex : {250, 254, 255}) {
        EXPECT_EQ(write(subindex, PID), "ok");
        EXPECT_EQ(application.read(CONTAINER, subindex), words({PID}));
    }
}

} // namespace
