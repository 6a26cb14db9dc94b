#include "TestBlocks.h"
#include <APShell/Links.h>
#include <blocks/ResourceBlock.h>

namespace {

constexpr std::uint32_t MACROCYCLE = 100 * 32;

template <typename T>
bool writeLink(std::uint16_t number, const T& data, std::uint8_t subindex = SUB_WHOLE) {
    return FBWriteLinkObject(FIRST_LINK_INDEX + number, subindex, memoryOf(data));
}

LinkObject local(std::uint32_t output, std::uint32_t input) {
    return {.localIndex = output, .remoteIndex = input, .service = LinkService::Local};
}

} // namespace

class LinksTest : public ShellTest {
protected:
    LinksTest() {
        startSchedule(MACROCYCLE, {{0, index(source)}, {0, index(target)}});
        run(MACROCYCLE / 2);
    }
    static void setOut(std::uint8_t slot, FloatStatus value) {
        ASSERT_EQ(writeParameter(slot, OUT, SUB_WHOLE, value), 0);
    }
    /// The value of an input after another macrocycle.
    static FloatStatus nextIn(std::uint8_t slot, std::uint16_t relativeIndex = IN) {
        run(MACROCYCLE);
        FloatStatus value{};
        EXPECT_TRUE(readParameter(slot, relativeIndex, SUB_WHOLE, value));
        return value;
    }

    const std::uint8_t source = makeBlock();
    const std::uint8_t target = makeBlock(0, OUTPUT_BLOCK);
    const std::uint16_t out = index(source, OUT);
    const std::uint16_t in = index(target, IN);
};

TEST_F(LinksTest, ALocalLinkFeedsItsInputUntilItIsDeleted) {
    for (const std::uint8_t fast : {0, 1}) {
        ucFastSchedule = fast;
        announced.clear();
        EXPECT_TRUE(writeLink(767, local(out, in)));
        EXPECT_TRUE(CheckInputLinked(target, IN));
        EXPECT_FALSE(CheckInputLinked(source, IN));
        for (const float value : {1.5f, 2.5f}) {
            setOut(source, {GOOD, value});
            EXPECT_EQ(nextIn(target).value, value);
        }
        EXPECT_TRUE(writeLink(767, LinkObject{}));
        EXPECT_FALSE(CheckInputLinked(target, IN));
        setOut(source, {GOOD, 3.5f});
        const FloatStatus unlinked = nextIn(target);
        EXPECT_EQ(unlinked.status, BAD_NOT_CONNECTED);
        EXPECT_EQ(unlinked.value, 2.5f);
        EXPECT_EQ(announced, (std::vector<int>{1, 0}));
    }
}

TEST_F(LinksTest, ALinkWithoutAFittingOutputIsLikeNone) {
    const FloatStatus good{GOOD, 1.5f};
    for (const std::uint8_t fast : {0, 1}) {
        ucFastSchedule = fast;
        const std::uint8_t other = makeBlock();
        setOut(other, good);
        ASSERT_TRUE(writeLink(0, local(index(other, OUT), in)));
        ASSERT_EQ(nextIn(target).status, GOOD);
        ASSERT_EQ(FBDelete(other), Deletion::Done);
        ucUpdateFbInfo = 1;
        EXPECT_EQ(nextIn(target).status, BAD_NOT_CONNECTED);

        ASSERT_EQ(writeLinkedValue(target, IN, good), 0);
        ASSERT_TRUE(writeLink(0, local(index(source, 1), in))) << "ST_REV, which is shorter";
        EXPECT_EQ(nextIn(target).status, BAD_NOT_CONNECTED);
    }
}

TEST_F(LinksTest, WhatIsNoInputStaysAsItIsWhereALinkEnds) {
    const std::uint16_t alertKey = index(target, 4);
    ASSERT_EQ(writeParameter(target, 4, SUB_WHOLE, std::uint8_t{77}), 0);
    const LinkObject subscriber{.localIndex = alertKey,
                                .vcr = 1301,
                                .remoteIndex = 1205,
                                .service = LinkService::Subscriber,
                                .staleCountLimit = 1};
    for (const LinkObject& link : {local(index(source, 4), alertKey), subscriber, LinkObject{}}) {
        ASSERT_TRUE(writeLink(0, link));
        run(3 * MACROCYCLE);
        std::uint8_t value = 0;
        EXPECT_TRUE(readParameter(target, 4, SUB_WHOLE, value));
        EXPECT_EQ(value, 77);
    }
}

TEST_F(LinksTest, TheFastScheduleTakesValuesFromOutputsAlone) {
    ASSERT_TRUE(writeLink(0, local(index(source, PV), in)));
    EXPECT_EQ(nextIn(target).status, GOOD);
    ucFastSchedule = 1;
    EXPECT_EQ(nextIn(target).status, BAD_NOT_CONNECTED);
}

TEST_F(LinksTest, ABlockThatIsMadeLaterGetsItsLinks) {
    ucFastSchedule = 1;
    const std::uint8_t later = target + 1;
    ASSERT_TRUE(writeLink(0, local(out, index(later, IN))));
    run(MACROCYCLE);
    ASSERT_EQ(makeBlock(), later);
    OrderFBStart(std::array{FbStart{0, index(later)}});
    ucUpdateFbInfo = 1;
    setOut(source, {GOOD, 4.5f});
    EXPECT_EQ(nextIn(later).value, 4.5f);
}

TEST_F(LinksTest, TheLastInputOfAFlexibleBlockIsLinked) {
    const std::uint8_t flexible = makeBlock(0, FLEXIBLE);
    ASSERT_EQ(flexible, 99);
    OrderFBStart(std::array{FbStart{0, index(flexible)}});
    ASSERT_TRUE(writeLink(0, local(out, index(flexible, 268))));
    setOut(source, {GOOD, 5.5f});
    run(MACROCYCLE);
    EXPECT_EQ(nextIn(flexible, 268).value, 5.5f);
}

TEST_F(LinksTest, WhatIsNoSoundLinkIsRefused) {
    using enum LinkService;
    constexpr std::uint16_t vcr = 1301;
    ASSERT_TRUE(writeLink(1, LinkObject{.localIndex = out, .vcr = vcr, .service = Publisher}));
    const std::uint32_t beyond = 0x10000u + out; // names a block parameter only in 16 bits
    struct {
        const char* what;
        LinkObject link;
        bool isSound;
    } const cases[] = {
        {"an unknown service", {.localIndex = out, .service = LinkService{11}}, false},
        {"an output of no block",
         {.localIndex = 19200, .remoteIndex = in, .service = Local},
         false},
        {"an output beyond 16 bits",
         {.localIndex = beyond, .remoteIndex = in, .service = Local},
         false},
        {"an input of no block", {.localIndex = out, .remoteIndex = 5, .service = Local}, false},
        {"an input beyond 16 bits",
         {.localIndex = out, .remoteIndex = beyond, .service = Local},
         false},
        {"a second publisher", {.localIndex = out, .vcr = vcr + 1, .service = Publisher}, false},
        {"another port", {.localIndex = in, .linkId = 1, .vcr = vcr, .service = Subscriber}, false},
        {"a trend", {.localIndex = out, .service = Trend}, false},
        {"an alert that is none", {.localIndex = 19972, .service = Alert}, false},
        {"a container that is none", {.localIndex = 20717, .service = ContainerReport}, false},
        {"an alert link", {.localIndex = 19971, .vcr = vcr, .service = Alert}, true},
        {"the device's alert link", {.vcr = vcr, .service = Alert}, true},
        {"a container", {.localIndex = 20716, .vcr = vcr, .service = ContainerReport}, true},
        {"a local link beside the publisher", local(out, in), true},
    };
    for (const auto& [what, link, isSound] : cases) {
        EXPECT_EQ(writeLink(0, link), isSound) << what;
        EXPECT_EQ(std::memcmp(&asLinkObject[0], &link, sizeof link) == 0, isSound) << what;
    }
    EXPECT_FALSE(writeLink(LINK_OBJECTS, std::uint8_t{0}, 6));
    EXPECT_FALSE(writeLink(0, be32{0}, 6)) << "the length of another element";
    EXPECT_FALSE(writeLink(0, be16{0}, 8)) << "no such element";
}

TEST_F(LinksTest, ALinkIsWrittenElementByElementInAnyOrder) {
    std::array elements{1, 4, 5};
    float value = 1;
    do {
        for (const int element : elements)
            EXPECT_TRUE(element == 5 ? writeLink(5, LinkService::Local, 5)
                                     : writeLink(5, be32{element == 1 ? out : in},
                                                 static_cast<std::uint8_t>(element)));
        setOut(source, {GOOD, ++value});
        EXPECT_EQ(nextIn(target).value, value);
        EXPECT_FALSE(writeLink(5, be32{5}, 4)) << "which is no input";
        EXPECT_TRUE(writeLink(5, be32{0}, 4));
        EXPECT_EQ(nextIn(target).status, BAD_NOT_CONNECTED);
        ASSERT_TRUE(writeLink(5, LinkObject{}));
    } while (std::ranges::next_permutation(elements).found);
    EXPECT_FALSE(writeLink(5, local(out, 0))) << "a whole link has an input";
}

TEST_F(LinksTest, ASubscribedInputWithoutNewsBecomesStale) {
    const struct {
        std::uint8_t limit; ///< executions
        int before;
        int after;
    } cases[] = {{3, GOOD | HIGH_LIMITED, BAD_NO_COMMUNICATION_LAST_USABLE | HIGH_LIMITED},
                 {255, BAD_OUT_OF_SERVICE | CONSTANT, BAD_NO_COMMUNICATION | CONSTANT},
                 {0, GOOD, GOOD}};
    for (const auto& [limit, before, after] : cases) {
        const FloatStatus value{static_cast<std::uint8_t>(before), 7.5f};
        ASSERT_TRUE(writeLink(0, LinkObject{}));
        run(MACROCYCLE);
        const LinkObject link{.localIndex = in,
                              .vcr = 1301,
                              .remoteIndex = 1205,
                              .service = LinkService::Subscriber,
                              .staleCountLimit = limit};
        ASSERT_TRUE(writeLink(0, link));
        EXPECT_TRUE(CheckInputLinked(target, IN));
        ASSERT_EQ(writeLinkedValue(target, IN, value), 0);
        for (int i = 0; i < limit; ++i) {
            ASSERT_EQ(nextIn(target).status, before);
            ASSERT_TRUE(writeLink(0, link)) << "which is no news";
        }
        for (int i = 0; i < 300; ++i)
            ASSERT_EQ(nextIn(target).status, after);
        EXPECT_EQ(nextIn(target).value, 7.5f);
    }
}

TEST_F(LinksTest, InternalLinksFollowTheLinkObjects) {
    LinkObject& link = asLinkObject[LINK_OBJECTS - 1] = local(out, in);
    FbLinkTrendInit();
    EXPECT_EQ(sBlockInfoStatic[target].numberOfLinks, 1);
    link.service = LinkService::Subscriber;
    FbLinkTrendInit();
    EXPECT_EQ(sBlockInfoStatic[target].numberOfLinks, 0);
}
