/*
 * Checks how parameters are reached from outside a block: by hosts, through links and by the
 * framework itself. The fixture starts with an empty set of blocks and one PLAIN block in slot;
 * its helpers pass raw bytes, big-endian as on the bus, with subindex 255 for a whole parameter.
 * Behaviour inside an execution is tested through the hook duringExecution, which receives the
 * slot that is running. The last part runs blocks in chains and moves values over links, where a
 * block that is busy or gone must stop neither.
 */
#include "TestRegistry.h"
#include "TestShell.h"
#include <Redund/Redundancy.h>
#include <blocks/AlarmReports.h>
#include <blocks/ResourceBlock.h>

#include <gtest/gtest.h>

namespace {

class FBAccessTest : public testing::Test {
protected:
    FBAccessTest() {
        // The hook is global and may still refer to the fixture of an earlier test.
        duringExecution = nullptr;
        redundancy().RedundancyFirstStartUp();
        FBFirstTime();
        slot = FBInstantiate(PLAIN).value();
        blockAt(slot).staticArea.header.tag = Text<32>::of("FIC-101");
    }
    FBWriteResult write(std::uint16_t relativeIndex, std::uint8_t subindex,
                        std::initializer_list<std::uint8_t> data) {
        return writeParameter(slot, relativeIndex, subindex, data);
    }
    FBWriteResult feed(std::uint16_t input, std::initializer_list<std::uint8_t> value) {
        return writeLinkedValue(slot, input, value);
    }
    // A refused read gives an empty vector, which the tests use as the sign of refusal.
    std::vector<std::uint8_t> read(std::uint16_t relativeIndex, std::uint8_t subindex = 255) {
        std::uint8_t room[100];
        const std::span value = readParameter(slot, relativeIndex, subindex, room);
        return {value.begin(), value.end()};
    }

    std::uint8_t slot;
};

using Bytes = std::vector<std::uint8_t>;

// 2 and 99 are free slots, while 100 and 255 lie beyond the last one. For restFunctionBlock it is
// enough that it returns.
TEST_F(FBAccessTest, RefusesSlotsWithoutABlock) {
    std::uint8_t room[100];
    for (const std::uint8_t free : {2, 99, 100, 255}) {
        EXPECT_TRUE(readParameter(free, 0, SUB_WHOLE, room).empty());
        EXPECT_EQ(writeParameter(free, GAIN, SUB_WHOLE, befloat{1}), WRITE_BAD_INDEX);
        EXPECT_EQ(writeInternally(free, 0, be32{1}), WRITE_BAD_INDEX);
        EXPECT_EQ(writeLinkedValue(free, IN, FloatStatus{GOOD, 0}), WRITE_BAD_INDEX);
        EXPECT_EQ(findMember(free, 0), std::nullopt);
        EXPECT_TRUE(FBGetOd(free, 0, false, room).empty());
        EXPECT_EQ(declaredAlarms(free)[0].kind, Alert::None);
        restFunctionBlock(free);
    }
}

// CURVE holds three floats, so element 2 is bytes 4 to 7 and element 4 does not exist.
// PLAIN_PARAMETERS is the first index past the last parameter.
TEST_F(FBAccessTest, ReadsAndWritesWholesAndElements) {
    EXPECT_EQ(write(CURVE, 2, {0x40, 0xA0, 0, 0}), WRITE_DONE);
    EXPECT_EQ(read(CURVE, 2), (Bytes{0x40, 0xA0, 0, 0}));
    EXPECT_EQ(read(CURVE), (Bytes{0x3F, 0x80, 0, 0, 0x40, 0xA0, 0, 0, 0x40, 0x40, 0, 0}));
    EXPECT_EQ(read(CURVE, 4), Bytes{});
    EXPECT_EQ(read(PLAIN_PARAMETERS), Bytes{});
    EXPECT_EQ(write(PLAIN_PARAMETERS, 255, {1}), WRITE_BAD_INDEX);
    // One byte less than the 12 of CURVE: nothing is delivered rather than a part.
    std::uint8_t tooSmall[11];
    EXPECT_TRUE(readParameter(slot, CURVE, 255, tooSmall).empty());
}

// A length has to match exactly, be it too short, too long or empty, for hosts as for links. The
// reads at the end show the defaults untouched.
TEST_F(FBAccessTest, AWriteOfAnotherLengthStoresNothing) {
    EXPECT_EQ(write(GAIN, 255, {0x40, 0x80}), WRITE_BAD_INDEX);
    EXPECT_EQ(write(GAIN, 255, {0x40, 0x80, 0, 0, 0}), WRITE_BAD_INDEX);
    EXPECT_EQ(write(CURVE, 1, {}), WRITE_BAD_INDEX);
    EXPECT_EQ(feed(IN, {GOOD}), WRITE_BAD_INDEX);
    EXPECT_EQ(read(GAIN), (Bytes{0x3F, 0x80, 0, 0}));
    EXPECT_EQ(read(IN), (Bytes{BAD_OUT_OF_SERVICE, 0, 0, 0, 0}));
}

// ST_REV counts accepted writes of static parameters. The refused gain of -1 does not count, and
// neither does OUT, which is dynamic and merely marks the block as changed.
TEST_F(FBAccessTest, CountsChangesOfStaticParameters) {
    const BlockStatic& s = blockAt(slot).staticArea;
    // A reference, so the checks below see the flag as it is at that moment.
    const std::uint8_t& changed = sBlockInfoNonStatic[slot].staticChanged;
    EXPECT_EQ(write(GAIN, 255, {0xBF, 0x80, 0, 0}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(write(OUT, 1, {GOOD}), WRITE_DONE);
    EXPECT_EQ(s.stRev, 0);
    EXPECT_TRUE(changed) << "for the partner alone";

    sBlockInfoNonStatic[slot].staticChanged = 0;
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
    EXPECT_EQ(s.stRev, 1);
    EXPECT_TRUE(changed);
    EXPECT_EQ(ucNeedTransfNVGStat, 1);
    EXPECT_EQ(read(UPDATE, 5), (Bytes{0, 0})) << "out of service, no event";

    // In service the same write also raises an update event, with the new revision in element 4
    // and the parameter in element 5. Writing the value it already has counts as well, hence
    // revision 2.
    blockAt(slot).staticArea.mode.actual = AUTO;
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
    EXPECT_EQ(read(UPDATE, 4), (Bytes{0, 2}));
    EXPECT_EQ(read(UPDATE, 5), (Bytes{0, GAIN}));
    // A write by the framework itself changes the period without counting a revision.
    EXPECT_EQ(writeInternally(slot, 0, be32{256}), WRITE_DONE);
    EXPECT_EQ(s.header.periodOfExecution, 256u);
    EXPECT_EQ(s.stRev, 2);
}

// Hosts are turned away while the block runs, but a linked value is accepted and is there
// afterwards. The second write shows that accepting it has not ended the busy state.
TEST_F(FBAccessTest, ARunningBlockIsLeftAlone) {
    duringExecution = [this](std::uint8_t) {
        EXPECT_EQ(read(GAIN), Bytes{});
        EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_BUSY);
        EXPECT_EQ(feed(IN, {GOOD, 0x3F, 0x80, 0, 0}), WRITE_DONE);
        EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_BUSY) << "still running";
    };
    FbkApExecuteFunctionBlock(slot);
    EXPECT_EQ(read(IN), (Bytes{GOOD, 0x3F, 0x80, 0, 0}));
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
}

// If the input's rule refuses a value, or the source is busy, the input keeps what it had. OUT of
// the source is already UNCERTAIN at the busy copy, so a GOOD input proves that nothing was
// copied.
TEST_F(FBAccessTest, ALinkObeysTheInputsOwnRuleAndWaitsForNoSource) {
    const std::uint8_t source = FBInstantiate(PLAIN).value();
    const auto inAfter = [&](std::uint8_t status) {
        writeParameter(source, OUT, 1, status);
        copyValue({source, slot, OUT, IN});
        return read(IN, 1).at(0);
    };
    EXPECT_EQ(inAfter(GOOD), GOOD);
    refusesLinkedValues = true;
    EXPECT_EQ(inAfter(UNCERTAIN), GOOD);
    refusesLinkedValues = false;
    sBlockInfoNonStatic[source].busy = 1;
    copyValue({source, slot, OUT, IN});
    EXPECT_EQ(read(IN, 1).at(0), GOOD);
    sBlockInfoNonStatic[source].busy = 0;
    EXPECT_EQ(inAfter(UNCERTAIN), UNCERTAIN);
}

// The lock works only after its feature is selected. It then stops hosts but not links, and the
// release goes through only as WRITE_LOCK of the resource: the same index in another block is
// refused.
TEST_F(FBAccessTest, TheWriteLockLetsOnlyItsOwnReleasePass) {
    const std::uint16_t lock = kResourceBlock.indexOf(names::WRITE_LOCK);
    EXPECT_EQ(lock, 34);
    const std::uint16_t features = kResourceBlock.indexOf(names::FEATURE_SEL);
    EXPECT_EQ(writeParameter(0, features, 255, bits16{FEATURE_SOFT_WRITE_LOCK}), WRITE_DONE);
    EXPECT_EQ(writeParameter(0, lock, 255, std::uint8_t{LOCKED}), WRITE_DONE);
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_REFUSED);
    EXPECT_EQ(write(lock, 255, {1}), WRITE_REFUSED) << "in another block";
    EXPECT_EQ(feed(IN, {GOOD, 0, 0, 0, 0}), WRITE_DONE);
    // These subindexes are reserved for calls inside the framework; from a host they are unknown,
    // for reading as well.
    for (const std::uint8_t frameworks : {SUB_LINK_ANNOUNCED, SUB_INTERNAL, SUB_LINKED_VALUE}) {
        EXPECT_EQ(write(IN, frameworks, {GOOD, 0, 0, 0, 0}), WRITE_BAD_INDEX)
            << "a host cannot pose as the framework";
        EXPECT_EQ(read(GAIN, frameworks), Bytes{});
    }
    EXPECT_EQ(writeParameter(0, lock, 255, std::uint8_t{UNLOCKED}), WRITE_DONE);
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
}

TEST_F(FBAccessTest, ReadsViews) {
    // ST_REV, MODE_BLK, BLOCK_ERR, OUT, GAIN
    EXPECT_EQ(read(180), (Bytes{0, 0, 1, 1, 0x11, 1, 0, 0, 0x1C, 0, 0, 0, 0, 0x3F, 0x80, 0, 0}));
    // 10 of the 14 bytes are OUT, 5 for each time it is listed.
    EXPECT_EQ(read(181).size(), 14u) << "OUT is listed twice";
    // The four views have the relative indexes 180 to 183.
    for (const std::uint16_t none : {184, 185, 186, 65535})
        EXPECT_EQ(read(none), Bytes{});
}

// When two blocks share a tag, the lowest slot answers.
TEST_F(FBAccessTest, FindsBlocksAndParameters) {
    const auto find = [](const char* tag) { return FBFindTag(Text<32>::of(tag)); };
    const std::uint8_t second = FBInstantiate(PLAIN).value();
    blockAt(second).staticArea.header.tag = Text<32>::of("FIC-101");
    EXPECT_EQ(find("FIC-101"), slot) << "the lower one";
    EXPECT_EQ(find("FIC-102"), std::nullopt);
    EXPECT_EQ(findMember(slot, 0), 0) << "the block itself";
    // A member is found by its identifier, whereas 0 asks for the block. An unknown identifier
    // gives nothing, not the block.
    EXPECT_EQ(findMember(slot, 0xC001012A), OUT);
    EXPECT_EQ(findMember(slot, 0xC001012B), std::nullopt);
}

TEST_F(FBAccessTest, ListsItsAlarms) {
    // The list ends with an entry of kind None.
    const auto alarms = declaredAlarms(slot);
    EXPECT_EQ(alarms[0].parameter, UPDATE);
    EXPECT_EQ(alarms[0].kind, Alert::Update);
    EXPECT_EQ(alarms[1].kind, Alert::None);
}

// --- chains and links ----------------------------------------------------------------------------

TEST_F(FBAccessTest, AChainRunsEveryBlockOnce) {
    const std::uint8_t second = FBInstantiate(PLAIN).value();
    const std::uint8_t third = FBInstantiate(PLAIN).value();
    // nextBlock holds an index, not a slot. An index anywhere inside a block leads to that block,
    // as the added 7 shows.
    const auto chain = [](std::uint8_t from, std::uint32_t index) {
        blockAt(from).staticArea.header.nextBlock = index;
    };
    const auto run = [](std::uint8_t first) {
        // Static, because the hook has no captures and stays installed after the return.
        static std::vector<int> slots;
        slots.clear();
        duringExecution = [](std::uint8_t running) { slots.push_back(running); };
        FbkApExecuteFunctionBlock(first);
        return slots;
    };
    chain(slot, 1200 + 180 * third + 7);
    chain(third, 1200 + 180 * second);
    EXPECT_EQ(run(slot), (std::vector<int>{slot, third, second}));
    // Second and third now point at each other; the chain must stop at a block that has already
    // run.
    chain(second, 1200 + 180 * third);
    EXPECT_EQ(run(slot), (std::vector<int>{slot, third, second})) << "a cycle ends";
    // Indexes that end a chain: below 1200, from 1200 + 180 * 100 = 19200 on, or in a slot without
    // a block, such as 50.
    for (const std::uint32_t end : {0, 1199, 19200, 65266, 65535, 1200 + 180 * 50}) {
        chain(slot, end);
        EXPECT_EQ(run(slot), std::vector<int>{slot}) << end;
    }

    // A block whose execution runs a chain that leads back to it.
    chain(second, 1200 + 180 * slot);
    // The nested chain comes back to slot, which is still running and must not be entered again.
    // The depth turns an endless recursion into a failed test.
    duringExecution = [second, this](std::uint8_t running) {
        static int depth = 0;
        ASSERT_LT(++depth, 10);
        if (running == slot)
            FbkApExecuteFunctionBlock(second);
    };
    FbkApExecuteFunctionBlock(slot);
}

TEST_F(FBAccessTest, MeasuresTheChosenBlock) {
    // The minimum starts far above and the maximum at 0, so that the first time measured replaces
    // both.
    sRsPrmUsed.measuredSlot = slot;
    sRsPrmUsed.minimumTime = 1e30f;
    sRsPrmUsed.maximumTime = 0;
    for (const float time : {3.0f, 1.0f, 2.0f}) {
        testShell::elapsed = time;
        FbkApExecuteFunctionBlock(slot);
    }
    EXPECT_EQ(sRsPrmUsed.minimumTime, 1.0f);
    EXPECT_EQ(sRsPrmUsed.maximumTime, 3.0f);
    EXPECT_EQ(sRsPrmUsed.lastTime, 2.0f);
}

TEST_F(FBAccessTest, InternalLinksFeedInputsInTheFastSchedule) {
    const std::uint8_t source = FBInstantiate(PLAIN).value();
    const auto in = FbsGetIdxFromPosAndRelIdx(slot, IN);
    const auto out = FbsGetIdxFromPosAndRelIdx(source, OUT);
    const auto inAfterRun = [this, source](std::uint8_t status) {
        // The source is deleted further down; then only the target is executed.
        if (isOccupied(source))
            writeParameter(source, OUT, 255, FloatStatus{status, 1.0f});
        FbkApExecuteFunctionBlock(slot);
        return read(IN)[0];
    };
    EXPECT_EQ(AddInternalLink(in, out), LinkResult::Linked);
    // Outside the fast schedule the link exists but moves nothing, so IN keeps its initial status.
    EXPECT_EQ(inAfterRun(GOOD), BAD_OUT_OF_SERVICE);
    ucFastSchedule = 1;
    EXPECT_EQ(inAfterRun(GOOD), GOOD);

    EXPECT_EQ(AddInternalLink(FbsGetIdxFromPosAndRelIdx(slot, IN_D), out),
              LinkResult::DifferentLengths);
    EXPECT_EQ(AddInternalLink(FbsGetIdxFromPosAndRelIdx(slot, GAIN), out), LinkResult::NotLinkable);
    EXPECT_EQ(AddInternalLink(in, FbsGetIdxFromPosAndRelIdx(50, OUT)), LinkResult::NotLinkable);
    EXPECT_EQ(AddInternalLink(65535, 0), LinkResult::NotLinkable);
    // Linking again replaces the entry, so repeats do not fill the table.
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(AddInternalLink(in, out), LinkResult::Linked);
    EXPECT_EQ(sBlockInfoStatic[slot].numberOfLinks, 1) << "an input has one source";

    // The link rests while its source is gone, as a link of the shell does.
    EXPECT_EQ(FBDelete(source), Deletion::Done);
    EXPECT_EQ(inAfterRun(UNCERTAIN), GOOD);
    EXPECT_EQ(FBInstantiate(FLEXIBLE), 99);
    EXPECT_EQ(inAfterRun(UNCERTAIN), GOOD);
    EXPECT_EQ(FBInstantiate(LARGE), source);
    EXPECT_EQ(inAfterRun(UNCERTAIN), UNCERTAIN);
}

// -1 means that no call has come. The write lock does not hold back the announcement, since it
// comes from the framework, and an index outside all blocks is ignored.
TEST_F(FBAccessTest, OnlyIoBlocksAreToldOfLinks) {
    const std::uint8_t io = FBInstantiate(IO_BLOCK).value();
    NewLinkAnnunciation(FbsGetIdxFromPosAndRelIdx(slot, IN), true);
    EXPECT_EQ(announced, -1);
    sRsPrmUsed.writeLock = LOCKED;
    NewLinkAnnunciation(FbsGetIdxFromPosAndRelIdx(io, IN), true);
    EXPECT_EQ(announced, 1);
    NewLinkAnnunciation(65535, false);
    EXPECT_EQ(announced, 1);
}

} // namespace
