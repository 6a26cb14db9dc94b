// Values at random: blocks, their modes, links, containers and publishers come and go at any
// moment. MOMENTS and SEED in the environment say how many, and which (docs/endurance.md).

#include "LiveInputs.h"
#include "Peer.h"

#include <HseOd/ShellSide.h>
#include <blocks/names/Device.h>

using namespace blocks::names;
using namespace shell;

namespace {

constexpr std::uint32_t MACROCYCLE_MS = 1000;
constexpr std::uint32_t REMOTE = 1234;

class ValuesAtRandom : public PeerTest {
protected:
    static constexpr std::uint16_t CONTAINER = 1;
    static constexpr std::uint16_t BLOCKS = 4;

    ValuesAtRandom() {
        std::vector<std::uint16_t> scheduled{PID};
        while (scheduled.size() < BLOCKS)
            scheduled.push_back(make(blocks::kPidBlock));
        for (const std::uint16_t block : scheduled)
            produce(block);
        run(scheduled);
        writeContainer(CONTAINER_KIND, static_cast<int>(LinkService::ContainerSubscriber));
        writeContainer(CONTAINER_REVISION, REVISION);
        writeContainer(CONTAINER_PERIOD, 1);
        writeContainer(CONTAINER_ENTRIES, 4);
        writeContainer(CONTAINER_LIST, 1);
    }

    std::uint32_t below(std::uint32_t limit) {
        return static_cast<std::uint32_t>(random() % limit);
    }
    std::uint16_t anyBlock() {
        return static_cast<std::uint16_t>(PID + below(BLOCKS) * blocks::PARAMETER_ROOM);
    }
    std::uint16_t anyInput() {
        constexpr blocks::ParameterName INPUTS[] = {IN, CAS_IN, FF_VAL, TRK_VAL};
        return anyBlock() + blocks::kPidBlock.indexOf(INPUTS[below(std::size(INPUTS))]);
    }
    static std::uint8_t slotOf(std::uint16_t block) { return blocks::FbsGetBlockPos(block); }

    /// In Man the output is good. Written out of service it would be too: that is the host's word.
    void produce(std::uint16_t block) {
        if (blocks::isOccupied(slotOf(block)) &&
            blocks::blockAt(slotOf(block)).staticArea.mode.actual == blocks::MAN)
            blocks::writeParameter(slotOf(block), blocks::kPidBlock.indexOf(OUT), blocks::SUB_WHOLE,
                                   blocks::FloatStatus{blocks::GOOD, 50.0f});
        setMode(block, blocks::MAN);
    }
    void setMode(std::uint16_t block, std::uint8_t target) {
        blocks::writeParameter(slotOf(block), blocks::kPidBlock.indexOf(MODE_BLK), 1,
                               blocks::bits8{target});
    }
    /// The ordinal counts the instances of a type in the order of their slots.
    void remove(std::uint16_t block) {
        std::uint16_t ordinal = 0;
        for (std::uint16_t one = PID; one <= block; one += blocks::PARAMETER_ROOM)
            ordinal += blocks::isOccupied(slotOf(one));
        if (blocks::isOccupied(slotOf(block)))
            application.write(ACTION_INDEX,
                              "02" + words({blocks::kPidBlock.ddItem}) + digitsOf(be16{ordinal}));
    }
    void writeContainer(std::uint32_t subindex, std::uint32_t value) {
        application.write(CONTAINER_OBJECTS.first + CONTAINER, words({value}), subindex);
    }
    /// Each link has a publisher of its own.
    void writeLink(LinkObject link) {
        const std::uint32_t number = below(LINKS);
        if (link.remoteIndex == REMOTE)
            link.vcr = static_cast<std::uint16_t>(VCR + number);
        application.write(FIRST_LINK_INDEX + number, digitsOf(link));
    }

    void act() {
        const std::uint16_t block = anyBlock();
        switch (below(16)) {
        case 0:
            setMode(block, blocks::OOS);
            RTOS_Sleep(below(3) * MACROCYCLE_MS / 2);
            return remove(block);
        case 1:
        case 2:
            if (!blocks::isOccupied(slotOf(block)))
                application.write(ACTION_INDEX, "01" + words({blocks::kPidBlock.ddItem}) + "0000");
            return;
        case 3:
            return setMode(block, blocks::OOS);
        case 4:
        case 5:
        case 6:
            return produce(block);
        case 7:
            return writeLink({});
        case 8:
        case 9:
            return writeLink(
                {.localIndex = static_cast<std::uint32_t>(block + blocks::kPidBlock.indexOf(OUT)),
                 .remoteIndex = anyInput(),
                 .service = LinkService::Local});
        case 10:
            return writeLink({.localIndex = anyInput(),
                              .remoteIndex = REMOTE,
                              .service = LinkService::Subscriber,
                              .staleCountLimit = static_cast<std::uint8_t>(below(4))});
        case 11:
            return writeLink({.localIndex = CONTAINER_NAMES.first + CONTAINER,
                              .remoteIndex = REMOTE,
                              .service = LinkService::ContainerSubscriber,
                              .staleCountLimit = static_cast<std::uint8_t>(1 + below(3))});
        case 12:
            return writeContainer(CONTAINER_LIST + 1 + below(3), anyInput());
        case 13:
            containerPeriod = 1 + below(4);
            return writeContainer(CONTAINER_PERIOD, below(2) * containerPeriod);
        case 14: // the fast schedule, or not
            blocks::writeParameter(0, blocks::kResourceBlock.indexOf(RES_OPTS), blocks::SUB_WHOLE,
                                   blocks::bits16{static_cast<std::uint16_t>(below(2))});
            return;
        default:
            silent ^= 1 << below(LINKS);
        }
    }

    void publish() {
        const std::string value = "80" + words({0x42480000});
        const bool containersToo = ++published % containerPeriod == 0;
        for (std::uint16_t i = 0; i < LINKS; ++i) {
            const bool contained = asLinkObject[i].service == LinkService::ContainerSubscriber;
            if (silent >> i & 1 ||
                (contained ? !containersToo : asLinkObject[i].service != LinkService::Subscriber))
                continue;
            const Datagram report =
                hex(contained ? digitsOf(be16{REVISION}) + value + value + value : value);
            const std::uint16_t vcr = VCR + i;
            EXPECT_TRUE(shellSide.HseFbapInformationReportInd({vcr, REMOTE, report}));
            inputs.noteReport(vcr);
        }
    }

    static constexpr std::uint16_t LINKS = 12, REVISION = 7;

    std::mt19937 random{static_cast<std::uint32_t>(fromEnvironment("SEED", 1))};
    int silent = 0; ///< the publishers, as bits
    std::uint32_t published = 0, containerPeriod = 1;
    LiveInputs inputs{MACROCYCLE_MS};
};

TEST_F(ValuesAtRandom, NoInputIsGoodWhoseSourceIsDeadNorBadWhoseSourcesAreWell) {
    const unsigned long moments = fromEnvironment("MOMENTS", 1000);
    for (unsigned long moment = 0; moment < moments; ++moment) {
        act();
        ASSERT_EQ(inputs.wrong(), "") << "after moment " << moment;
        for (std::uint32_t rest = below(6); rest > 0; --rest) {
            publish();
            RTOS_Sleep(1 + below(MACROCYCLE_MS));
            ASSERT_EQ(inputs.wrong(), "") << "after moment " << moment;
        }
    }
    EXPECT_GT(inputs.seenAlive, moments);
    EXPECT_GT(inputs.seenSure, moments);
}

} // namespace
