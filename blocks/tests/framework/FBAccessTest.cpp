#include "TestRegistry.h"
#include "TestShell.h"
#include <Redund/Redundancy.h>
#include <blocks/ResourceBlock.h>

#include <gtest/gtest.h>

namespace {

class FBAccessTest : public testing::Test {
protected:
    FBAccessTest() {
        duringExecution = nullptr;
        redundancy().RedundancyFirstStartUp();
        FBFirstTime();
        slot = FBInstantiate(PLAIN);
        blockAt(slot).staticArea.header.tag = Text<32>::of("FIC-101");
        sBlockInfoNonStatic[slot].staticChanged = 0;
    }
    std::uint8_t write(std::uint16_t relativeIndex, std::uint8_t subindex,
                       std::initializer_list<std::uint8_t> data, bool fromHost = false) {
        FBAccessRequest request{.command = FBCommand::Write,
                                .slot = slot,
                                .relativeIndex = relativeIndex,
                                .subindex = subindex,
                                .fromHost = fromHost,
                                .data = data};
        EXPECT_EQ(FBAccess(request), 0);
        return request.result;
    }
    std::vector<std::uint8_t> read(std::uint16_t relativeIndex, std::uint8_t subindex = 255) {
        std::uint8_t room[100];
        const std::uint16_t length = readParameter(slot, relativeIndex, subindex, room);
        return {room, room + length};
    }

    std::uint8_t slot;
};

using Bytes = std::vector<std::uint8_t>;

TEST_F(FBAccessTest, RefusesSlotsWithoutABlock) {
    for (const std::uint8_t free : {2, 99, 100, 255})
        for (int command = 0; command <= 9; ++command) {
            if (command == 5 || command == 6)
                continue;
            FBAccessRequest request{.command = static_cast<FBCommand>(command), .slot = free};
            EXPECT_EQ(FBAccess(request), 1) << "command " << command << ", slot " << int{free};
            EXPECT_EQ(request.result, 0);
        }
}

TEST_F(FBAccessTest, ReadsAndWritesWholesAndElements) {
    EXPECT_EQ(write(CURVE, 2, {0x40, 0xA0, 0, 0}), WRITE_DONE);
    EXPECT_EQ(read(CURVE, 2), (Bytes{0x40, 0xA0, 0, 0}));
    EXPECT_EQ(read(CURVE), (Bytes{0x3F, 0x80, 0, 0, 0x40, 0xA0, 0, 0, 0x40, 0x40, 0, 0}));
    EXPECT_EQ(read(CURVE, 4), Bytes{});
    EXPECT_EQ(read(PLAIN_PARAMETERS), Bytes{});
    EXPECT_EQ(write(PLAIN_PARAMETERS, 255, {1}), WRITE_BAD_INDEX);
    ParameterAddress address;
    EXPECT_TRUE(readParameter(slot, OUT, SUB_ADDRESS, address));
    EXPECT_EQ(*static_cast<std::uint8_t*>(heapXPlace(address.place)), BAD_OUT_OF_SERVICE);
    EXPECT_EQ(address.size, 5);
    EXPECT_EQ(read(GAIN, SUB_ADDRESS), Bytes{}) << "not linkable";
    std::uint8_t tooSmall[11];
    EXPECT_EQ(readParameter(slot, CURVE, 255, tooSmall), 0);
}

TEST_F(FBAccessTest, AWriteOfAnotherLengthStoresNothing) {
    EXPECT_EQ(write(GAIN, 255, {0x40, 0x80}), WRITE_BAD_INDEX);
    EXPECT_EQ(write(GAIN, 255, {0x40, 0x80, 0, 0, 0}), WRITE_BAD_INDEX);
    EXPECT_EQ(write(CURVE, 1, {}), WRITE_BAD_INDEX);
    EXPECT_EQ(write(IN, SUB_LINKED_VALUE, {GOOD}), WRITE_BAD_INDEX);
    EXPECT_EQ(read(GAIN), (Bytes{0x3F, 0x80, 0, 0}));
    EXPECT_EQ(read(IN), (Bytes{BAD_OUT_OF_SERVICE, 0, 0, 0, 0}));
}

TEST_F(FBAccessTest, CountsChangesOfStaticParameters) {
    const BlockStatic& s = blockAt(slot).staticArea;
    const auto changes = [this] { return sBlockInfoNonStatic[slot].staticChanged; };
    EXPECT_EQ(write(GAIN, 255, {0xBF, 0x80, 0, 0}), WRITE_OUT_OF_RANGE);
    EXPECT_EQ(write(OUT, 1, {GOOD}), WRITE_DONE);
    EXPECT_EQ(s.stRev, 0);
    EXPECT_EQ(changes(), 0);

    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
    EXPECT_EQ(s.stRev, 1);
    EXPECT_TRUE(changes() & CHANGED_BY_WRITE);
    EXPECT_EQ(ucNeedTransfNVGStat, 1);
    EXPECT_EQ(read(UPDATE, 5), (Bytes{0, 0})) << "out of service, no event";

    blockAt(slot).staticArea.mode.actual = AUTO;
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
    EXPECT_EQ(read(UPDATE, 4), (Bytes{0, 2}));
    EXPECT_EQ(read(UPDATE, 5), (Bytes{0, GAIN}));
    EXPECT_EQ(write(0, SUB_INTERNAL, {0, 0, 1, 0}), WRITE_DONE);
    EXPECT_EQ(s.header.periodOfExecution, 256u);
    EXPECT_EQ(s.stRev, 2);
}

TEST_F(FBAccessTest, ARunningBlockIsLeftAlone) {
    duringExecution = [this](std::uint8_t) {
        EXPECT_EQ(read(GAIN), Bytes{});
        EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_BUSY);
        EXPECT_EQ(write(IN, SUB_LINKED_VALUE, {GOOD, 0x3F, 0x80, 0, 0}), WRITE_DONE);
        EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_BUSY) << "still running";
    };
    FbkApExecuteFunctionBlock(slot);
    EXPECT_EQ(read(IN), (Bytes{GOOD, 0x3F, 0x80, 0, 0}));
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
}

TEST_F(FBAccessTest, ALinkObeysTheInputsOwnRuleAndWaitsForNoSource) {
    const std::uint8_t source = FBInstantiate(PLAIN);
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

TEST_F(FBAccessTest, TheWriteLockLetsOnlyItsOwnReleasePass) {
    const std::uint16_t lock = kResourceBlock.indexOf(names::WRITE_LOCK);
    EXPECT_EQ(lock, 34);
    const std::uint16_t features = kResourceBlock.indexOf(names::FEATURE_SEL);
    EXPECT_EQ(writeParameter(0, features, 255, bits16{FEATURE_SOFT_WRITE_LOCK}), WRITE_DONE);
    EXPECT_EQ(writeParameter(0, lock, 255, std::uint8_t{LOCKED}), WRITE_DONE);
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_REFUSED);
    EXPECT_EQ(write(lock, 255, {1}), WRITE_REFUSED) << "in another block";
    EXPECT_EQ(write(IN, SUB_LINKED_VALUE, {GOOD, 0, 0, 0, 0}), WRITE_DONE);
    EXPECT_EQ(write(IN, SUB_LINKED_VALUE, {GOOD, 0, 0, 0, 0}, true), WRITE_BAD_INDEX)
        << "a host cannot pose as the framework";
    EXPECT_EQ(writeParameter(0, lock, 255, std::uint8_t{UNLOCKED}), WRITE_DONE);
    EXPECT_EQ(write(GAIN, 255, {0x40, 0, 0, 0}), WRITE_DONE);
}

TEST_F(FBAccessTest, ReadsViews) {
    // ST_REV, MODE_BLK, BLOCK_ERR, OUT, GAIN
    EXPECT_EQ(read(180), (Bytes{0, 0, 1, 1, 0x11, 1, 0, 0, 0x1C, 0, 0, 0, 0, 0x3F, 0x80, 0, 0}));
    EXPECT_EQ(read(181).size(), 14u) << "OUT is listed twice";
    for (const std::uint16_t none : {184, 185, 186, 65535})
        EXPECT_EQ(read(none), Bytes{});

    static ConfiguredView view{.count = 2, .length = 5, .relativeIndexes = {GAIN, 4}};
    static ViewBuffer buffer{.requested = 1};
    FBAccessRequest request{
        .command = FBCommand::ConfigureView, .slot = slot, .view = &view, .viewBuffer = &buffer};
    EXPECT_EQ(FBAccess(request), 0);
    EXPECT_EQ(request.result, 0);
    FbkApExecuteFunctionBlock(slot);
    EXPECT_EQ(buffer.requested, 0);
    EXPECT_EQ(buffer.values[0], 0x3F);
    EXPECT_EQ(read(185), (Bytes{0x3F, 0x80, 0, 0, 0}));

    view.length = 6;
    FBAccess(request);
    EXPECT_EQ(request.result, 2);
    view.relativeIndexes[1] = 180;
    FBAccess(request);
    EXPECT_EQ(request.result, 1);
}

TEST_F(FBAccessTest, FindsBlocksAndParameters) {
    const auto search = [](const char* tag, std::uint16_t relativeIndex, std::uint32_t member) {
        FBAccessRequest request{.command = FBCommand::FindByTag,
                                .relativeIndex = relativeIndex,
                                .ddItem = member,
                                .data = {reinterpret_cast<const std::uint8_t*>(tag), 32}};
        FBAccess(request);
        return request;
    };
    const char tag[] = "FIC-101                         ";
    EXPECT_EQ(search(tag, GAIN, 0).slot, slot);
    EXPECT_EQ(search(tag, GAIN, 0).dataType->index, 8);
    EXPECT_EQ(search(tag, PLAIN_PARAMETERS, 0).slot, slot);
    EXPECT_EQ(search(tag, PLAIN_PARAMETERS, 0).dataType, nullptr);
    EXPECT_EQ(search(tag, 180, 0).slot, slot);
    EXPECT_EQ(search(tag, 180, 0xC001012A).relativeIndex, OUT);
    EXPECT_EQ(search(tag, 180, 0xC001012B).slot, NO_SLOT);
    EXPECT_EQ(search("FIC-102                         ", 0, 0).slot, NO_SLOT);
}

TEST_F(FBAccessTest, ListsAlertsInputsAndOutputs) {
    std::uint8_t room[100];
    const auto list = [&room, this](std::uint8_t selector) {
        FBAccessRequest request{
            .command = FBCommand::IndexLists, .slot = slot, .selector = selector, .room = room};
        FBAccess(request);
        return Bytes{room, room + request.length};
    };
    EXPECT_EQ(list(0), (Bytes{0, 9, 0, UPDATE, 0, 0, 0, 0}));
    EXPECT_EQ(list(1), (Bytes{0, IN, 0, IN_D, 0, 0, 0, OUT, 0, 0}));

    const auto isUsedAs = [](std::uint8_t block, std::uint16_t relativeIndex, std::uint8_t output) {
        FBAccessRequest request{.command = FBCommand::ParameterUse,
                                .slot = block,
                                .relativeIndex = relativeIndex,
                                .selector = output};
        FBAccess(request);
        return request.result == 1;
    };
    EXPECT_TRUE(isUsedAs(slot, IN, 0) && isUsedAs(slot, OUT, 1));
    EXPECT_FALSE(isUsedAs(slot, IN, 1) || isUsedAs(slot, GAIN, 0) || isUsedAs(slot, 300, 0));
    const std::uint8_t flexible = FBInstantiate(FLEXIBLE);
    EXPECT_TRUE(isUsedAs(flexible, 16, 0) && isUsedAs(flexible, 17, 1));
    EXPECT_FALSE(isUsedAs(flexible, 17, 0) || isUsedAs(flexible, 19, 1));
}

// --- chains and links ----------------------------------------------------------------------------

TEST_F(FBAccessTest, AChainRunsEveryBlockOnce) {
    const std::uint8_t second = FBInstantiate(PLAIN);
    const std::uint8_t third = FBInstantiate(PLAIN);
    const auto chain = [](std::uint8_t from, std::uint32_t index) {
        blockAt(from).staticArea.header.nextBlock = index;
    };
    const auto run = [](std::uint8_t first) {
        static std::vector<int> slots;
        slots.clear();
        duringExecution = [](std::uint8_t running) { slots.push_back(running); };
        FbkApExecuteFunctionBlock(first);
        return slots;
    };
    chain(slot, 1200 + 180 * third + 7);
    chain(third, 1200 + 180 * second);
    EXPECT_EQ(run(slot), (std::vector<int>{slot, third, second}));
    chain(second, 1200 + 180 * third);
    EXPECT_EQ(run(slot), (std::vector<int>{slot, third, second})) << "a cycle ends";
    for (const std::uint32_t end : {0, 1199, 19200, 65266, 65535, 1200 + 180 * 50}) {
        chain(slot, end);
        EXPECT_EQ(run(slot), std::vector<int>{slot}) << end;
    }

    // A block whose execution runs a chain that leads back to it.
    chain(second, 1200 + 180 * slot);
    duringExecution = [second, this](std::uint8_t running) {
        static int depth = 0;
        ASSERT_LT(++depth, 10);
        if (running == slot)
            FbkApExecuteFunctionBlock(second);
    };
    FbkApExecuteFunctionBlock(slot);
}

TEST_F(FBAccessTest, MeasuresTheChosenBlock) {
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
    const std::uint8_t source = FBInstantiate(PLAIN);
    const auto in = FbsGetIdxFromPosAndRelIdx(slot, IN);
    const auto out = FbsGetIdxFromPosAndRelIdx(source, OUT);
    const auto inAfterRun = [this, source](std::uint8_t status) {
        if (isOccupied(source))
            writeParameter(source, OUT, 255, FloatStatus{status, 1.0f});
        FbkApExecuteFunctionBlock(slot);
        return read(IN)[0];
    };
    EXPECT_EQ(AddInternalLink(in, out), 0);
    EXPECT_EQ(inAfterRun(GOOD), BAD_OUT_OF_SERVICE);
    ucFastSchedule = 1;
    EXPECT_EQ(inAfterRun(GOOD), GOOD);

    EXPECT_EQ(AddInternalLink(FbsGetIdxFromPosAndRelIdx(slot, IN_D), out), 3);
    EXPECT_EQ(AddInternalLink(FbsGetIdxFromPosAndRelIdx(slot, GAIN), out), 2);
    EXPECT_EQ(AddInternalLink(in, FbsGetIdxFromPosAndRelIdx(50, OUT)), 2);
    EXPECT_EQ(AddInternalLink(65535, 0), 2);
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(AddInternalLink(in, out), 0);
    EXPECT_EQ(sBlockInfoStatic[slot].numberOfLinks, 1) << "an input has one source";

    // The link rests while its source is gone, as a link of the shell does.
    EXPECT_EQ(FBDelete(source), 0);
    EXPECT_EQ(inAfterRun(UNCERTAIN), GOOD);
    EXPECT_EQ(FBInstantiate(FLEXIBLE), 99);
    EXPECT_EQ(inAfterRun(UNCERTAIN), GOOD);
    EXPECT_EQ(FBInstantiate(LARGE), source);
    EXPECT_EQ(inAfterRun(UNCERTAIN), UNCERTAIN);
}

TEST_F(FBAccessTest, OnlyIoBlocksAreToldOfLinks) {
    const std::uint8_t io = FBInstantiate(IO_BLOCK);
    EXPECT_EQ(NewLinkAnnunciation(FbsGetIdxFromPosAndRelIdx(slot, IN), 1), 0);
    EXPECT_EQ(announced, -1);
    sRsPrmUsed.writeLock = LOCKED;
    EXPECT_EQ(NewLinkAnnunciation(FbsGetIdxFromPosAndRelIdx(io, IN), 1), 1);
    EXPECT_EQ(announced, 1);
    EXPECT_EQ(NewLinkAnnunciation(65535, 1), 0);
}

} // namespace
