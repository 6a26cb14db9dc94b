#include "MirrorTest.h"

#include <numeric>

namespace redund {
namespace {

using enum CDataSeg::Status;

struct DataSegTest : testing::Test {
    std::vector<RedSyncFrame> frames(std::size_t length) {
        std::iota(out.begin(), out.end(), length);
        std::vector<RedSyncFrame> all;
        for (sender.begin(length); sender.inProgress();)
            all.push_back(sender.GenerateTransaction(46));
        return all;
    }
    CDataSeg::Status receive(const std::vector<RedSyncFrame>& all) {
        CDataSeg::Status status = Failed;
        for (const RedSyncFrame& frame : all)
            status = receiver.GetTransaction(frame);
        return status;
    }
    static SegmentHead& head(RedSyncFrame& frame) {
        return reinterpret_cast<SegmentHead&>(frame.room);
    }

    Item out = Item(5000), in = Item(4000);
    CDataSeg sender{out}, receiver{in};
    const SegmentCounters& counters = transferCounters.segments;
};

TEST_F(DataSegTest, ItemsAreCutAfter1005Bytes) {
    EXPECT_TRUE(frames(0).empty());
    const auto one = frames(1005);
    ASSERT_EQ(one.size(), 1u);
    EXPECT_EQ(one[0].uiPackSize, 1024);
    EXPECT_EQ(hex(one[0].bytes().subspan(6, 9)), "032e010000000003ed");

    const auto two = frames(1006);
    ASSERT_EQ(two.size(), 2u);
    EXPECT_EQ(hex(two[0].bytes().subspan(6, 9)), "032e028000000003ee");
    EXPECT_EQ(hex(two[1].bytes().subspan(6, 9)), "032e020001000003ee");
    EXPECT_EQ(two[1].uiPackSize, 20);
    EXPECT_EQ(receive(two), Complete);
    EXPECT_EQ(itemOf(receiver.item()), itemOf(Bytes(out).first(1006)));
}

TEST_F(DataSegTest, EveryFaultFailsItsTransactionAndNotTheNext) {
    using Frames = std::vector<RedSyncFrame>;
    const struct {
        void (*spoil)(Frames&);
        const std::uint16_t& counter;
    } faults[] = {
        {[](Frames& all) { all.erase(all.begin()); }, counters.uiCntInvPack},
        {[](Frames& all) { all.erase(all.begin() + 1); }, counters.uiCntPackOutOfOrder},
        {[](Frames& all) { all.insert(all.begin(), all[0]); }, counters.uiCntPackOutOfOrder},
        {[](Frames& all) { ++head(all[1]).lDiLength; }, counters.uiCntGetDiLength_Er},
        {[](Frames& all) { ++head(all[1]).ulDiCrc; }, counters.uiCntGetDiCrc_Er},
        {[](Frames& all) { ++all[2].room[50]; }, counters.uiCntDiCrc_Er},
        {[](Frames& all) { all[3].uiPackSize = 19; }, counters.uiCntDiLength_Er},
        {[](Frames& all) { all[3].uiPackSize = 1024; }, counters.uiCntInvSize},
        {[](Frames& all) { head(all[0]).lDiLength = 4001; }, counters.uiCntInvSize_2},
    };
    for (const auto& [spoil, counter] : faults) {
        const int before = counter;
        Frames all = frames(3500);
        spoil(all);
        EXPECT_EQ(receive(all), Failed);
        EXPECT_EQ(counter, before + 1);
        EXPECT_EQ(receive(frames(2500)), Complete);
    }
    EXPECT_EQ(receiver.GetTransaction({FrameClass::Database, 46, be32{0}}), Failed);
}

TEST_F(DataSegTest, NumbersWrapAndASenderMayBreakOffOrCountAnew) {
    for (int id = 1; id <= 300; ++id) {
        auto all = frames(2500);
        ASSERT_EQ(head(all[0]).ucTransId, id % 256);
        ASSERT_EQ(receive(all), Complete);
    }
    EXPECT_EQ(receiver.GetTransaction(frames(2500)[0]), Pending);
    EXPECT_EQ(receive(frames(1500)), Complete);

    EXPECT_EQ(receiver.GetTransaction(frames(2500)[1]), Failed);
    sender.ReinitTransactionControls();
    EXPECT_EQ(receive(frames(1500)), Complete);
}

} // namespace
} // namespace redund
