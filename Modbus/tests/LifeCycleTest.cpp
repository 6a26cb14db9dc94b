// The two blocks, and how the slave follows them.

#include "SlaveTest.h"

#include "Gateway.h"
#include <1131/ConfigurationService.h>
#include <blocks/Mirrored.h>
#include <blocks/names/Device.h>
#include <bsp/Threads.h>

namespace {

// Creates, changes and deletes the MBCF and MBSS blocks and watches the slave from outside: which
// MB_ threads run, whether a Master is served, and what pair counts. startSlave already counts as
// one apply, so pair.applies includes it. The sleeps are part of the checks, since ON_APPLY,
// ending threads and waiting writes depend on the time that passes.
class LifeCycleTest : public SlaveTest {
protected:
    static std::string threads() {
        std::array<bsp::ThreadInfo, 64> all;
        std::string names;
        for (const bsp::ThreadInfo& thread : std::span(all).first(bsp::listThreads(all)))
            if (std::string_view(thread.name).starts_with("MB_"))
                names += thread.name + (" " + std::to_string(thread.priority) + " ");
        return names;
    }
    int onApply() const { return read<std::uint8_t>(mbcf, ON_APPLY); }

    // WRITE_DONE does not tell that the number was free: the block may be left with NO_LOCAL_MAP.
    static std::uint8_t supervisionBlock(std::uint8_t localMap) {
        const std::uint8_t slot = FBInstantiate(kMbssBlock.ddItem).value();
        EXPECT_EQ(write(slot, LOCAL_MOD_MAP, localMap), WRITE_DONE);
        return slot;
    }
    static ParameterId id(std::uint16_t relativeIndex) {
        return {Text<32>::of("LT"), relativeIndex, 0};
    }
};

TEST_F(LifeCycleTest, SettingsAreStoredAsTheSlaveCanUseThem) {
    startSlave();
    // Name, written, stored. An unusable number is replaced and the write still succeeds, so 11 as
    // BAUD_RATE becomes 6, while DEVICE_ADDRESS below refuses 0 and 248.
    const std::tuple<ParameterName, std::uint32_t, std::uint32_t> CASES[] = {
        {MEDIA, 2, 0},     {MASTER_SLAVE, 0, 1}, {BAUD_RATE, 10, 10}, {BAUD_RATE, 11, 6},
        {STOP_BITS, 7, 1}, {PARITY, 2, 2},       {PARITY, 3, 2},
    };
    for (const auto& [name, written, stored] : CASES) {
        EXPECT_EQ(write(mbcf, name, be32{written}), WRITE_DONE);
        EXPECT_EQ(read<be32>(mbcf, name), stored) << name.text << ' ' << written;
    }
    EXPECT_EQ(write(mbcf, DEVICE_ADDRESS, std::uint8_t{248}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(write(mbcf, DEVICE_ADDRESS, std::uint8_t{0}), WRITE_OUT_OF_RANGE);
    write(mbcf, TIMEOUT, be16{150});
    EXPECT_EQ(read<be16>(mbcf, TIMEOUT), 200);
    EXPECT_EQ(uiTimeout, 200);
    write(mbcf, CHECK_COMM_STAND_BY, std::uint8_t{10});
    EXPECT_EQ(pair.standbyCheck, 10);
    EXPECT_EQ(FBInstantiate(kMbcfBlock.ddItem), std::nullopt);
}

TEST_F(LifeCycleTest, AnApplyStartsAnewAndHoldsNobodyUp) {
    EXPECT_EQ(threads(), "");
    EXPECT_FALSE(Master().connected);
    startSlave();
    // Taken with one slave running and no master connected. The second apply leads back to that
    // state, so a difference would be memory that an ended slave kept.
    const std::uint32_t start = RTOS_GetTicks(), memory = System_Memory.available;
    apply();
    EXPECT_EQ(threads(), "MB_SER_SLAV 7 MB_ACCEPTCP 8 ");
    Master master;
    // The running server keeps the address it was made with, so 1 is served until the next apply.
    write(mbcf, DEVICE_ADDRESS, std::uint8_t{2});
    EXPECT_TRUE(master.isServed());
    EXPECT_EQ(threads(), "MB_SER_SLAV 7 MB_ACCEPTCP 8 MB_RECV_TCP 8 ");
    apply();
    EXPECT_EQ(RTOS_GetTicks(), start);
    EXPECT_TRUE(master.isClosed());
    RTOS_Sleep(1);
    EXPECT_EQ(System_Memory.available, memory);
    EXPECT_FALSE(Master().isServed());
    EXPECT_EQ(Master().ask(hex("0002000000020207")), hex("000200000003028701"));
    EXPECT_EQ(pair.applies, 3);
    EXPECT_EQ(pair.revision, 3);
}

TEST_F(LifeCycleTest, AWriteThatWaitsForThePartnerIsFinishedBehindAnApply) {
    startSlave();
    pair.synchronised = true;
    pair.partnerMs = 400;
    Master master;
    master.tell(hex("0001 0000 0006 01 06 0001 0002"));
    // Time for the slave to take the request and begin its 400 ms wait. The apply must neither
    // wait for it nor lose the write.
    RTOS_Sleep(10);
    const std::uint32_t start = RTOS_GetTicks();
    apply();
    EXPECT_EQ(RTOS_GetTicks(), start);
    RTOS_Sleep(400);
    EXPECT_EQ(nvol1131.LS[0], 0x000286A0u);
    EXPECT_EQ(threads(), "MB_SER_SLAV 7 MB_ACCEPTCP 8 ");
}

TEST_F(LifeCycleTest, OnApplyShowsTheLastApplyForTenSeconds) {
    startSlave();
    RTOS_Sleep(5000);
    apply();
    // Now 14990 ms after startSlave but 9990 after the second apply, so ON_APPLY still shows 1.
    // The next 20 ms cross the ten seconds.
    RTOS_Sleep(9990);
    execute({mbcf});
    EXPECT_EQ(onApply(), 1);
    RTOS_Sleep(20);
    execute({mbcf}, 2);
    EXPECT_EQ(onApply(), 0);
    EXPECT_EQ(pair.applies, 2);

    pair.standby = true;
    write(mbcf, ON_APPLY, std::uint8_t{7});
    EXPECT_EQ(pair.applies, 3) << "at once";
    EXPECT_EQ(onApply(), 0);
    EXPECT_EQ(pair.revision, 2);
}

TEST_F(LifeCycleTest, DeletingTheBlockStopsTheSlave) {
    startSlave();
    Master master;
    EXPECT_TRUE(master.isServed());
    setMode(mbcf, OOS);
    ASSERT_EQ(FBDelete(mbcf), Deletion::Done);
    EXPECT_EQ(ucMBCFBlkPos, 0);
    EXPECT_TRUE(master.isClosed());
    EXPECT_FALSE(Master().connected);
    RTOS_Sleep(1);
    EXPECT_EQ(threads(), "");

    // The new block gets the slot of the deleted one. An apply without an MBCF block must not
    // write into it.
    ASSERT_EQ(FBInstantiate(kMbssBlock.ddItem), mbcf);
    CBlockManager::SetOnApply();
    EXPECT_EQ(read<befloat>(mbcf, F_VALUE6), 0.0f);
    EXPECT_EQ(read<be16>(mbcf, ST_REV), 0);
}

TEST_F(LifeCycleTest, AStandbyStopsItsSlaveWhenThePartnerHasNoBlock) {
    startSlave();
    globalsWereCopied();
    EXPECT_TRUE(Master().isServed());
    // Imitates a copy from a partner without an MBCF block, whose position is 0.
    dropCopies();
    ucMBCFBlkPos = 0;
    globalsWereCopied();
    EXPECT_FALSE(Master().connected);
}

TEST_F(LifeCycleTest, AWarmStartAppliesAfter300PassesAlsoUnderTheWriteLock) {
    startSlave();
    supervisionBlock(3);
    RTOS_Sleep(10010);
    execute({mbcf});
    write(0, FEATURE_SEL, bits16{FEATURE_SOFT_WRITE_LOCK});
    ASSERT_EQ(write(0, WRITE_LOCK, std::uint8_t{2}), WRITE_DONE);
    execute({0});
    ASSERT_EQ(write(mbcf, ON_APPLY, std::uint8_t{1}), WRITE_REFUSED);
    FBPowerUp();
    CreateModbusServices(StartKind::Warm);
    EXPECT_NE(ucLocMapSS[3], NO_LOCAL_MAP);
    // The threads must appear exactly at pass 300. The 100 passes after it show that no second
    // apply follows: pair.applies ends at 2, with startSlave's.
    for (int pass = 1; pass <= 400; ++pass) {
        afterFcpiPass();
        execute({mbcf});
        ASSERT_EQ(CBlockManager::threadsCreated(), pass >= 300) << pass;
    }
    EXPECT_EQ(pair.applies, 2);
    EXPECT_TRUE(Master().isServed());
}

TEST_F(LifeCycleTest, AnApplyIsCountedAlsoWhenItsBlockExecutesAtOnce) {
    startSlave();
    RTOS_Sleep(10010);
    execute({mbcf}, 2);
    pair.whenAsked = RTOS_CreateSemaphore("Due", 0);
    const auto executeWhenDue = [](std::uintptr_t due) {
        RTOS_GetSem(reinterpret_cast<RtosSemaphore*>(due));
        execute({ucMBCFBlkPos});
    };
    RTOS_CreateThread(executeWhenDue, reinterpret_cast<std::uintptr_t>(pair.whenAsked), "FB-TSK",
                      40000, 0, 4);
    // Lets the new thread reach its wait on the semaphore before the apply begins.
    RTOS_Sleep(1);
    CBlockManager::SetOnApply();
    EXPECT_EQ(pair.applies, 2);
    EXPECT_EQ(pair.revision, 1) << "or the STANDBY starts no slave";
}

TEST_F(LifeCycleTest, ALocalMapNumberBelongsToOneBlock) {
    const std::uint8_t first = supervisionBlock(3), second = supervisionBlock(3);
    EXPECT_EQ(read<std::uint8_t>(second, LOCAL_MOD_MAP), NO_LOCAL_MAP);
    EXPECT_EQ(read<std::uint8_t>(supervisionBlock(16), LOCAL_MOD_MAP), NO_LOCAL_MAP);
    // The order matters: first has to leave 3 before second can take it.
    write(first, LOCAL_MOD_MAP, std::uint8_t{4});
    write(second, LOCAL_MOD_MAP, std::uint8_t{3});
    EXPECT_EQ(ucLocMapSS[3], second);
    EXPECT_EQ(ucLocMapSS[4], first);
    FBDelete(first);
    EXPECT_EQ(ucLocMapSS[4], NO_LOCAL_MAP);
    FBDefault();
    EXPECT_EQ(ucLocMapSS[3], NO_LOCAL_MAP);
}

TEST_F(LifeCycleTest, AnApplyListsWhatTheSupervisionBlocksName) {
    write(supervisionBlock(0), F_ID1, id(8));
    const std::uint8_t third = supervisionBlock(3);
    write(third, BLOCK, Text<32>::of("THIRD"), 1);
    write(third, F_ID2, id(0));
    write(third, F_ID8, id(5));
    write(third, I_ID1, id(1));
    write(third, B_ID2, id(9));
    // Sets the subindex alone, the third part of the identifier.
    write(third, B_ID2, std::uint8_t{2}, 3);
    startSlave();
    std::string list;
    for (const auto& tag : modbus::monitoredTags)
        list += std::to_string(tag.reference) + " " + tag.id.tag.characters[0] +
                std::to_string(tag.id.relativeIndex) + "." + std::to_string(tag.id.subindex) + " ";
    // Local maps lie 40 references apart: 42625 and 42745 belong to maps 0 and 3. F_ID2 with index
    // 0 yields no entry. A subindex of 0 becomes 255, except for index 5, while the 2 of B_ID2
    // stays. Each block adds its own parameter 42 under its own tag, blank for the first.
    EXPECT_EQ(list, "42601 L8.255 42625  42.255 42735 L5.0 42737 L1.255 2722 L9.2 42745 T42.255 ");
}

TEST_F(LifeCycleTest, AReconfiguredSupervisionBlockWaitsForAnApply) {
    startSlave();
    const std::uint8_t mbss = supervisionBlock(1);
    write(mbss, I_ID2, id(1));
    setMode(mbss, AUTO);
    // Configured after the apply in startSlave, the block stays in OOS although its target is
    // AUTO.
    execute({0, mbss}, 3);
    EXPECT_EQ(read<ModeBlock>(mbss, MODE_BLK).actual, OOS);
    EXPECT_EQ(read<bits16>(mbss, COMM_STATUS), 0xFFFF);
    apply();
    execute({mbss});
    EXPECT_EQ(read<ModeBlock>(mbss, MODE_BLK).actual, AUTO);
    EXPECT_EQ(write(mbss, LOCAL_MOD_MAP, std::uint8_t{2}), WRITE_WRONG_MODE);
    EXPECT_EQ(write(mbss, F_ID1, id(8)), WRITE_WRONG_MODE);

    write(mbss, I_VALUE2, be32{7});
    write(mbss, COMM_STATUS, bits16{0});
    // With one execution before and one after, these make the fifteen at which COMM_STATUS first
    // marks values that have not come.
    execute({mbss}, 13);
    EXPECT_EQ(read<be32>(mbss, I_VALUE2), 7u) << "the gateway has no values";
    EXPECT_EQ(read<bits16>(mbss, COMM_STATUS), 0);
    modbus::monitoredTags.front().value = 1234;
    execute({mbss});
    EXPECT_EQ(read<be32>(mbss, I_VALUE2), 1234u);
    // FFBF has only bit 0x0040 clear, that of I_VALUE2, which now has a value.
    EXPECT_EQ(read<be16>(mbss, COMM_STATUS), 0xFFBF) << "the fifteenth execution doubts the rest";
}

} // namespace
