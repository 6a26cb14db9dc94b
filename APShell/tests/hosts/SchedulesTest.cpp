// Schedules as hosts download, activate and delete them.

#include "Module.h"

#include <APShell/ApplicationTime.h>
#include <APShell/Links.h>
#include <APShell/Mirrored.h>
#include <APShell/Schedule.h>
#include <APShell/Shell.h>
#include <HseOd/ShellSide.h>
#include <blocks/FBAccess.h>
#include <blocks/Shell.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>

#include <numeric>
#include <random>

namespace {

using Starts = std::vector<std::uint64_t>;
Starts executions; ///< of the block in slot 3, in ms of application time

class Schedules : public ModuleTest {
protected:
    Schedules() {
        make(blocks::kPidBlock);
        blocks::shellSide.FbsPostProcessingTask = [](std::uint8_t slot) {
            if (slot == 3)
                executions.push_back(ReadAppTime() / TICKS_PER_MS);
        };
    }

    /// When the block runs in the second after the next one, in ms from its start.
    static Starts starts() {
        RTOS_Sleep(1999 - ReadAppTime() / TICKS_PER_MS % 1000);
        executions.clear();
        RTOS_Sleep(1000);
        for (std::uint64_t& time : executions)
            time %= 1000;
        return executions;
    }
    std::string activate(std::uint32_t version) { return management.write(500, words({version})); }
    std::string initiate(std::uint32_t domain) {
        return management.ask(FMS_GENERIC_INITIATE_DOWNLOAD, words({domain}));
    }
    std::string terminate(std::uint32_t domain) {
        return management.ask(FMS_GENERIC_TERMINATE_DOWNLOAD, words({domain}));
    }
    int state(std::uint32_t domain) { return hex(management.describe(domain)).at(16); }
};

TEST_F(Schedules, ABlockRunsAtItsOffsetUntilAnotherScheduleOrNoneIsActivated) {
    EXPECT_EQ(
        download(505, "FE0001000000000000000000000000007D00000100000C80000006CC0000000100000000"),
        DOWNLOADED);
    EXPECT_EQ(starts(), Starts{});
    EXPECT_EQ(activate(1), "ok");
    EXPECT_EQ(management.read(501), "00010001000001F9");
    EXPECT_EQ(management.read(500), words({1}));
    EXPECT_EQ(starts(), Starts{100});
    EXPECT_EQ(initiate(505), "5/1/0");
    EXPECT_EQ(management.write(502, "0000", 1), "6/3/0");

    EXPECT_EQ(download(507, schedule(2, 500, {NO_BLOCK_INDEX, FIRST_BLOCK})), DOWNLOADED);
    EXPECT_EQ(activate(3), "6/7/0");
    EXPECT_EQ(management.read(500), words({0}));
    EXPECT_EQ(starts(), Starts{100});
    EXPECT_EQ(activate(2), "ok");
    EXPECT_EQ(starts(), (Starts{200, 700}));
    EXPECT_EQ(management.read(501), "00020002000001FB");
    EXPECT_EQ(state(507), 6);
    EXPECT_EQ(download(505, schedule(3, 1000, {})), DOWNLOADED) << "the old domain is free";

    EXPECT_EQ(activate(0), "ok");
    EXPECT_EQ(starts(), Starts{});
    EXPECT_EQ(management.read(501), "0002000000000000");
    EXPECT_EQ(state(507), 5);
}

TEST_F(Schedules, ADownloadThatBreaksOffLeavesNoScheduleAndCanBeRepeated) {
    const std::string second = schedule(2, 1000, {FIRST_BLOCK});
    ASSERT_EQ(download(506, schedule(1, 1000, {})), DOWNLOADED);
    ASSERT_EQ(initiate(506), "ok");
    RTOS_Sleep(20000);
    ASSERT_EQ(segment(506, second.substr(0, 20), true), "ok");
    EXPECT_EQ(activate(1), "6/7/0");
    EXPECT_EQ(activate(2), "6/7/0");
    EXPECT_EQ(terminate(506), "5/1/0");
    RTOS_Sleep(29900);
    EXPECT_EQ(initiate(506), "5/1/0");
    RTOS_Sleep(200);
    EXPECT_EQ(state(506), 1);
    EXPECT_EQ(download(506, second), DOWNLOADED);
    RTOS_Sleep(31000);
    EXPECT_EQ(state(506), 5);
}

TEST_F(Schedules, ADownloadWhoseRequestsTheNetworkBringsAgainIsTheSame) {
    const std::string data = schedule(1, 1000, std::vector<std::uint16_t>(7, FIRST_BLOCK));
    const auto send = [&](std::size_t number) {
        return segment(505, data.substr(80 * number, 80), number < 3);
    };
    ASSERT_EQ(initiate(505), "ok");
    EXPECT_EQ(initiate(505), "5/1/0");
    for (const std::size_t number : {0, 0, 1, 0, 1, 2, 0, 3})
        EXPECT_EQ(send(number), "ok") << number;
    EXPECT_EQ(send(3), "5/1/0");
    EXPECT_EQ(terminate(505), DOWNLOADED);
    EXPECT_EQ(terminate(505), "5/1/0");
    EXPECT_EQ(digits(shell::aaucFbDomain[0]).substr(0, data.size() + 8), data + "00000000");
    EXPECT_EQ(activate(1), "ok");
}

TEST_F(Schedules, TheFirstRequestCountsOnceThoughItsVariablePartGoesOn) {
    const std::string first = digitsOf(ScheduleHead{SCHEDULE_MARK, 1}) + std::string(60, '1');
    ASSERT_EQ(initiate(505), "ok");
    for (const std::string& part : {first, first, std::string(80, '1'), std::string(80, '1')})
        ASSERT_EQ(segment(505, part, true), "ok");
    ASSERT_EQ(segment(505, "0000"), "ok");
    ASSERT_EQ(terminate(505), DOWNLOADED);
    EXPECT_EQ(digits(shell::aaucFbDomain[0]).substr(0, 244),
              first + std::string(160, '1') + "0000");
}

TEST_F(Schedules, EqualPartsOfStartsAndZerosCount) {
    const std::string zeros(80, '0');
    ASSERT_EQ(initiate(505), "ok");
    for (const std::string part : {"FE0001", "AB", "AB", zeros.c_str(), zeros.c_str()})
        ASSERT_EQ(segment(505, part, true), "ok");
    ASSERT_EQ(segment(505, "AB"), "ok");
    ASSERT_EQ(terminate(505), DOWNLOADED);
    EXPECT_EQ(digits(shell::aaucFbDomain[0]).substr(0, 172), "FE0001ABAB" + zeros + zeros + "AB");
}

TEST_F(Schedules, TheSameVersionIsRefusedAndVersionZeroDeletes) {
    const std::string data = schedule(1, 1000, {FIRST_BLOCK});
    ASSERT_EQ(download(505, data), DOWNLOADED);
    EXPECT_EQ(management.read(502), words({0x10000, 0, 505}));
    EXPECT_EQ(download(505, data), "8/0/7");
    EXPECT_EQ(state(505), 1);
    EXPECT_EQ(download(505, "FE0000"), DOWNLOADED);
    EXPECT_EQ(management.read(502), words({0, 0, 505}));

    ASSERT_EQ(download(505, data), DOWNLOADED);
    EXPECT_EQ(management.write(502, words({9}), 4), "ok");
    EXPECT_EQ(management.write(502, "0002", 1), "6/3/0");
    EXPECT_EQ(management.read(502), words({0x10000, 0, 505}));
    EXPECT_EQ(management.write(502, "0000", 1), "ok");
    EXPECT_EQ(activate(1), "6/7/0");
    EXPECT_EQ(management.read(501), words({0, 0}));
}

TEST_F(Schedules, WhatDoesNotFitIsRefused) {
    EXPECT_EQ(initiate(255), "6/3/0");
    EXPECT_EQ(initiate(305), "7/3/0");
    EXPECT_EQ(initiate(500), "6/8/0");
    EXPECT_EQ(segment(505, "FE"), "5/1/0");
    const std::string longest = schedule(1, 20000, std::vector<std::uint16_t>(150, FIRST_BLOCK));
    EXPECT_EQ(download(505, longest + "00000000000000"), "8/0/0");
    EXPECT_EQ(download(505, longest + "000000000000"), DOWNLOADED);
    EXPECT_EQ(activate(1), "ok");

    const std::string head = digitsOf(ScheduleHead{SCHEDULE_MARK, 2});
    for (const std::string& rest :
         {"0000" + digitsOf(ScheduleCycle{0, 32000, 151}),
          std::string(200, '1') + "0000" + digitsOf(ScheduleCycle{0, 32000, 150}),
          std::string(2 * 841, '1')}) {
        ASSERT_EQ(management.write(503, "0000", 1), "ok");
        ASSERT_EQ(download(506, head + rest), DOWNLOADED);
        EXPECT_EQ(activate(2), "6/5/0");
    }
    EXPECT_EQ(state(505), 6);
    ASSERT_EQ(initiate(507), "ok");
    EXPECT_EQ(segment(507, std::string(2 * 256, '1')), "5/4/0");
}

TEST_F(Schedules, TheMirroredBytesAreAllThatAPartnerNeeds) {
    run({FIRST_BLOCK});
    ASSERT_EQ(initiate(506), "ok");
    ASSERT_EQ(segment(506, schedule(2, 1000, {}), true), "ok");
    const auto characteristics = shell::sHseFbScheduleListCharacteristics;
    const auto domains = std::to_array(shell::aaucFbDomain);
    shellSide.initializeSchedules(Restore::Defaults);

    shell::sHseFbScheduleListCharacteristics = characteristics;
    std::ranges::copy(domains, shell::aaucFbDomain);
    shell::takeOverSchedules();
    EXPECT_EQ(starts(), Starts{100});
    EXPECT_EQ(management.read(501), digitsOf(characteristics));
    EXPECT_EQ(activate(2), "6/7/0") << "its download had not ended";

    shell::sHseFbScheduleListCharacteristics = {};
    shell::takeOverSchedules();
    EXPECT_EQ(starts(), Starts{});
}

TEST_F(Schedules, AStartKeepsThemAndTheDefaultsEndThem) {
    run({FIRST_BLOCK});
    stopSchedule(); // as if the power had failed in the middle of the activation
    shellSide.initializeSchedules(Restore::Stored);
    APShellInit(StartKind::Warm);
    EXPECT_EQ(starts(), Starts{100});
    EXPECT_EQ(state(505), 6);

    shellSide.initializeSchedules(Restore::Defaults);
    EXPECT_EQ(starts(), Starts{});
    EXPECT_EQ(management.read(501), words({0, 0}));
    EXPECT_EQ(state(505), 1);
}

class RunningList : public ModuleTest {
protected:
    static constexpr std::uint8_t FIRST_SLOT = 3, STARTS = 15;
    static constexpr std::uint32_t MACROCYCLE_MS = 20, MACROCYCLE = MACROCYCLE_MS * TICKS_PER_MS;

    /// Offsets and OD indexes of the starts that are in force once the last change is.
    using List = std::vector<std::pair<std::uint32_t, int>>;
    static List list() {
        RTOS_Sleep(20 * MACROCYCLE_MS);
        List starts;
        for (const FbStart& start : startList())
            starts.push_back({start.offset, start.index});
        return starts;
    }

    std::uint32_t below(std::uint32_t limit) {
        return static_cast<std::uint32_t>(random() % limit);
    }
    static void deleteBlocks(std::uint32_t first, std::uint32_t count) {
        for (std::uint32_t slot = first; slot < first + count; ++slot)
            blocks::FBDelete(static_cast<std::uint8_t>(slot));
    }
    /// Of types that take 0, 1, 2 and 3 ms.
    void makeBlocks(std::uint32_t first, std::uint32_t count) {
        constexpr const blocks::BlockType* TYPES[] = {&blocks::kTempBlock, &blocks::kSspltBlock,
                                                      &blocks::kPidBlock, &blocks::kLcfBlock};
        for (std::uint32_t slot = first; slot < first + count; ++slot)
            EXPECT_EQ(blocks::FBInstantiate(TYPES[below(4)]->ddItem), slot);
    }
    /// Starts the n-th block at the n-th offset.
    void activate(std::uint16_t version, const std::vector<std::uint32_t>& offsets) {
        std::string data =
            digitsOf(ScheduleHead{SCHEDULE_MARK, version}) + "0000" +
            digitsOf(ScheduleCycle{0, MACROCYCLE, static_cast<std::uint16_t>(offsets.size())});
        std::uint32_t block = FIRST_BLOCK;
        for (const std::uint32_t offset : offsets) {
            data += digitsOf(ScheduleEntry{offset, block, 1, static_cast<std::uint32_t>(random())});
            block += blocks::PARAMETER_ROOM;
        }
        ASSERT_EQ(download(od::FIRST_SCHEDULE_DOMAIN + version % 2, data), DOWNLOADED);
        ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({version})), "ok");
    }

    static void restart() {
        shellSide.initializeSchedules(Restore::Stored);
        blocks::FBPowerUp();
        APShellInit(StartKind::Warm);
    }
    /// A partner that has only the mirrored bytes.
    static void takeOver() {
        shell::sHseFbScheduleListCharacteristicsBk = shell::sHseFbScheduleListCharacteristics;
        std::ranges::copy(shell::aaucFbDomain, shell::aaucFbDomainBk);
        shellSide.initializeSchedules(Restore::Defaults);
        shell::RedSignalizeRestoreFBSchedule();
        shell::followNewBlocks();
    }

    std::mt19937 random{static_cast<std::uint32_t>(fromEnvironment("SEED", 1))};
};

TEST_F(RunningList, HasEachBlockBehindTheExecutionTimeOfTheOneBefore) {
    const std::uint16_t pid = make(blocks::kPidBlock), slow = make(blocks::kLcfBlock),
                        other = make(blocks::kPidBlock), last = make(blocks::kPidBlock);
    activate(1, {100, 0, 100, MACROCYCLE - 1});
    EXPECT_EQ(list(), (List{{0, slow}, {100, pid}, {164, other}, {MACROCYCLE - 1, last}}));
    activate(2, {10, 10, MACROCYCLE - 65, MACROCYCLE - 1});
    EXPECT_EQ(list(),
              (List{{10, pid}, {74, slow}, {MACROCYCLE - 65, other}, {MACROCYCLE - 1, last}}));
    activate(3, {MACROCYCLE - 65, MACROCYCLE - 64, 0, MACROCYCLE - 1});
    EXPECT_EQ(list(), (List{{0, other}, {MACROCYCLE - 65, pid}, {MACROCYCLE - 1, slow}}))
        << "what does not fit is left out";
}

TEST_F(RunningList, StaysAsItWasActivatedWhateverStartsAgainOrIsReplaced) {
    const unsigned long schedules = fromEnvironment("SCHEDULES", 30);
    for (std::uint16_t version = 1; version <= schedules; ++version) {
        const std::uint32_t before = below(STARTS + 1);
        makeBlocks(FIRST_SLOT, before);
        std::vector<std::uint32_t> offsets(STARTS);
        std::ranges::generate(offsets, [this] { return below(MACROCYCLE); });
        activate(version, offsets);
        makeBlocks(FIRST_SLOT + before, STARTS - before);
        const List activated = list();
        ASSERT_GT(activated.size(), 5u);
        for (int change = 0; change < 4; ++change) {
            const std::uint32_t kind = below(3);
            if (kind == 0) {
                restart();
            } else if (kind == 1) {
                takeOver();
            } else {
                const std::uint32_t replaced = below(STARTS);
                deleteBlocks(FIRST_SLOT, replaced);
                makeBlocks(FIRST_SLOT, replaced);
            }
            ASSERT_EQ(list(), activated)
                << "schedule " << version << " with " << before << " blocks, change " << kind;
        }
        deleteBlocks(FIRST_SLOT, STARTS);
    }
}

using LeftOut = ModuleTest;

TEST_F(LeftOut, ABlockThatIsExecutedNoMoreIsOutOfServiceUntilItIsAgain) {
    using namespace blocks::names;
    const std::uint16_t source = make(blocks::kPidBlock), reader = make(blocks::kPidBlock);
    const auto input = [&] { return application.read(at(reader, IN)); };
    const LinkObject link{.localIndex = at(source, OUT),
                          .remoteIndex = at(reader, IN),
                          .service = LinkService::Local};
    ASSERT_EQ(application.write(FIRST_LINK_INDEX, digitsOf(link)), "ok");
    ASSERT_EQ(application.write(at(source, MODE_BLK), digitsOf(blocks::bits8{blocks::MAN}), 1),
              "ok");
    ASSERT_EQ(application.write(at(source, BKCAL_IN), "C000000000"), "ok");
    run({source, reader});
    ASSERT_EQ(application.write(at(source, OUT), "8042480000"), "ok");
    RTOS_Sleep(1000);

    std::uint16_t version = 1;
    const auto activate = [&](const std::vector<std::uint16_t>& blocks) {
        const std::uint32_t domain = od::FIRST_SCHEDULE_DOMAIN + version % 2;
        ASSERT_EQ(download(domain, schedule(++version, 1000, blocks)), DOWNLOADED);
        ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({version})), "ok");
        RTOS_Sleep(3000);
    };
    for (const bool restarts : {false, true}) {
        EXPECT_EQ(input(), "C042480000");
        activate({reader});
        if (restarts) {
            blocks::FBPowerUp();
            APShellInit(StartKind::Warm);
        }
        RTOS_Sleep(5500);
        EXPECT_EQ(input(), "C042480000") << "a host may take some time to change the links";
        RTOS_Sleep(12000);
        EXPECT_EQ(input(), "1C42480000");
        activate({source, reader});
    }
}

TEST_F(LeftOut, ABlockBehindOneThatRunsRarelyStaysInService) {
    using namespace blocks::names;
    const std::uint16_t pid = make(blocks::kPidBlock);
    be32& behindIdsh = blocks::blockAt(2).staticArea.header.nextBlock;
    ASSERT_EQ(application.write(at(pid, MODE_BLK), digitsOf(blocks::bits8{blocks::MAN}), 1), "ok");
    int rests = 0;
    const auto watch = [&](std::uint32_t ms) {
        for (const std::uint32_t end = RTOS_GetTicks() + ms; RTOS_GetTicks() < end; RTOS_Sleep(10))
            rests +=
                blocks::blockAt(blocks::FbsGetBlockPos(pid)).staticArea.mode.actual == blocks::OOS;
    };
    ASSERT_EQ(download(505, schedule(1, 150, {pid})), DOWNLOADED);
    ASSERT_EQ(download(506, schedule(2, 50, {})), DOWNLOADED);
    ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({1})), "ok");
    RTOS_Sleep(1000);
    behindIdsh = pid;
    ASSERT_EQ(management.write(od::SCHEDULE_ACTIVATION, words({2})), "ok");
    watch(10000);
    EXPECT_EQ(rests, 0);
    behindIdsh = 0;
    RTOS_Sleep(1000);
    watch(100);
    EXPECT_EQ(rests, 10) << "nobody executes it";
}

} // namespace
