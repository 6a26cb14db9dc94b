// How supervision writes reach the other module, also past an image that lacks them.

#include "LadderPairTest.h"

#include <1131/Supervision.h>
#include <SoftAssertions.h>

namespace redund {
namespace {

// Drives the module under test against a simulated partner and reads the supervision writes that
// pass between them as hex text. A payload is one byte of kind, then index, offset and length of
// two bytes each, high byte first, then the value with its low byte first. The STANDBY answers a
// WRITE with a status and hands its own host's writes on as FORWARD; the ACTIVE stores a FORWARD
// and sends it back as WRITE. The cases share the tables in nvol1131 and differ mainly in when the
// partner confirms and when an image comes in between.
enum : std::uint8_t { FORWARD = 151, FORWARD_CNF, WRITE, WRITE_CNF };

class HostWritesTest : public LadderPairTest {
protected:
    void send(std::uint8_t service, std::string_view payload) {
        partner.send({FrameClass::LadderCommand, service, Bytes(bytesOf(payload))});
    }
    std::string heard(std::uint8_t service) {
        return payloadsOf(FrameClass::LadderCommand, service);
    }
    // Forgets what was heard before, so that the answer stands alone. It relies on the enum giving
    // each confirmation the number after its request: 153 is answered by 154.
    std::string answerTo(std::uint8_t service, std::string_view payload) {
        partner.heard.clear();
        send(service, payload);
        RTOS_Sleep(PASS);
        return heard(service + 1);
    }
    // Stays installed until onFrame is set again. Without it a WRITE remains unconfirmed, which
    // several cases use to keep one on its way.
    void confirmEveryWrite() {
        partner.onFrame = [this](const RedSyncFrame& frame) {
            if (frame.ucClass == FrameClass::LadderCommand && frame.ucService == WRITE)
                send(WRITE_CNF, "00000000");
        };
    }
    // Does both halves of a host's write: the value goes into the own table first, then the
    // redundancy is told to mirror it.
    static void hostWrites(ladder::DataKind kind, std::uint16_t index, std::string_view value) {
        ladder::storeHostsValue({kind, index}, bytesOf(value));
        redundancy().Red1131Write({kind, index, 0, bytesOf(value)});
    }
};

TEST_F(HostWritesTest, EveryRecordGetsItsStatus) {
    const char *done = "00000000 ", *failed = "80004005 ", *outside = "80048021 ";
    // The first record reads 04, 0003, 0000, 0004, 04030201: LS, index 3, offset 0, four bytes,
    // value 0x01020304. In a view the offset counts elements: view 49 with offset 10 ends in bit 2
    // of sPoint[1], as 10 = 8 + 2.
    const std::pair<const char*, const char*> records[] = {
        {"0400030000000404030201", done},    // LS3
        {"072fff000000040000c03f", done},    // FD12287
        {"0200050000000101", done},          // B5
        {"01012e0000000101", done},          // channel 302
        {"080031000a000101", done},          // a view of points
        {"0804ca0001000407000000", done},    // of LD
        {"040003000000020102", failed},      // too short for a long
        {"040003000000040102", failed},      // shorter than it says
        {"0200050000000400000000", failed},  // too long for a bool
        {"0400", failed},                    // no record
        {"0430000000000400000000", outside}, // LS12288
        {"0813880000000400000000", outside}, // view 5000
        {"0800000000000101", outside},       // view 0
        {"0800c90000000101", outside},       // a bit of a view of longs
    };
    runAs(STANDBY_RED);
    for (const auto& [record, status] : records)
        EXPECT_EQ(answerTo(WRITE, record), status) << record;
    {
        // Kind 3 gets the same status as an index that is out of range, but raises a soft
        // assertion as well, which has to be announced here.
        const ExpectedSoftAssertions expected(1);
        EXPECT_EQ(answerTo(WRITE, "0300000000000101"), outside);
    }
    EXPECT_EQ(answerTo(FORWARD, "0400030000000400000000"), failed) << "not the ACTIVE";
    // Still the value of the first record, so neither the two short writes to LS[3] nor the
    // refused FORWARD of 0 has touched it.
    EXPECT_EQ(nvol1131.LS[3], 0x01020304);
    EXPECT_EQ(nvol1131.FD[12287], 1.5f);
    EXPECT_EQ(nvol1131.B[5], ladder::BOOL_ON);
    EXPECT_EQ(nvol1131.sPoint[6].bits, 1 << 2);
    EXPECT_EQ(nvol1131.sPoint[1].bits, 4);
    EXPECT_EQ(nvol1131.LD[17], 7);
}

TEST_F(HostWritesTest, AChangeOfSettingsIsNoDownload) {
    runAs(ACTIVE_RED);
    confirmEveryWrite();
    // A range of 4 covers the indexes 0 to 3, so both values below lie inside it.
    nvol1131.sVar1131.uiLongRangeS = 4;
    nvol1131.sVar1131.ulNumLS = 4;
    own.analysis.ucSetLS_FS_Transf = RED_FALSE;
    const std::vector<le16> indexes = {3, 1};
    const std::vector<le32> values = {7, 8};
    ASSERT_EQ(pLadder->DownloadParam({}, ladder::LAST_BLOCK, indexes, values), LADDER_DONE);
    ASSERT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
    ASSERT_TRUE(pLadder->awaitActivation());
    EXPECT_TRUE(own.analysis.uc1131DownloadComplete);
    EXPECT_FALSE(own.analysis.ucSetLS_FS_Transf) << "the STANDBY would have to be updated";
    RTOS_Sleep(1000);
    // The values leave in the order of their indexes, 1 before 3, although the download named 3
    // first.
    EXPECT_EQ(heard(WRITE), "0400010000000408000000 0400030000000407000000 ");
    EXPECT_EQ(localState(), SYNC_ACTIVE);
}

TEST_F(HostWritesTest, ARequestedChangeOfRolesWaitsForTheScanThatTakesNewSettings) {
    runAs(ACTIVE_RED);
    confirmEveryWrite();
    nvol1131.sVar1131.uiLongRangeS = 4;
    nvol1131.sVar1131.ulNumLS = 4;
    const std::vector<le16> indexes = {3};
    const std::vector<le32> values = {7};
    ASSERT_EQ(pLadder->DownloadParam({}, ladder::LAST_BLOCK, indexes, values), LADDER_DONE);
    ASSERT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
    // Asked for right after the commit, without awaiting the activation. If the roles changed at
    // once, LS[3] would not yet hold the 7 checked below.
    RedundSwitchOverReq();
    waitFor([] { return isStandby(); }, 5000);
    RTOS_Sleep(PASS);
    EXPECT_EQ(nvol1131.LS[3], 7);
}

TEST_F(HostWritesTest, AStandbysWritesGoToTheActive) {
    runAs(STANDBY_RED);
    EXPECT_TRUE(
        redundancy().RedForward1131WriteToPrimary({ladder::DATA_BOOL, 5, 0, bytesOf("01")}));
    EXPECT_TRUE(redundancy().RedForward1131WriteToPrimary({Write1131::VIEW, 1, 6, bytesOf("01")}));
    RTOS_Sleep(PASS);
    EXPECT_EQ(heard(FORWARD), "0200050000000101 0800010006000101 ");
    // With the cable gone the call returns false, so the caller learns that the write went
    // nowhere.
    RedGoToStateSyncCableFail();
    EXPECT_FALSE(
        redundancy().RedForward1131WriteToPrimary({ladder::DATA_BOOL, 5, 0, bytesOf("01")}));
}

TEST_F(HostWritesTest, TheActiveGivesAForwardedWriteBack) {
    runAs(ACTIVE_RED);
    confirmEveryWrite();
    // A plain WRITE is refused by the ACTIVE and LS[3] stays 0. The same partner has to use
    // FORWARD, as the next line does with 2.5 for FS[2].
    EXPECT_EQ(answerTo(WRITE, "0400030000000401000000"), "80004005 ");
    EXPECT_EQ(answerTo(FORWARD, "0500020000000400002040"), "00000000 ");
    RTOS_Sleep(5000);
    EXPECT_EQ(nvol1131.LS[3], 0);
    EXPECT_EQ(nvol1131.FS[2], 2.5f);
    EXPECT_EQ(heard(WRITE), "0500020000000400002040 ");
    EXPECT_FALSE(own.analysis.ucSetLS_FS_Transf);
}

TEST_F(HostWritesTest, ABurstAndALostWriteReachTheStandby) {
    runAs(ACTIVE_RED);
    hostWrites(ladder::DATA_LS, 1, "01000000");
    hostWrites(ladder::DATA_LS, 2, "02000000");
    hostWrites(ladder::DATA_POINT, 302, "01");
    hostWrites(ladder::DATA_LS, 2, "03000000");
    RTOS_Sleep(1000);
    // Nobody confirms yet, so of the four writes the first alone goes out and the rest wait behind
    // it.
    EXPECT_EQ(heard(WRITE), "0400010000000401000000 ");
    partner.heard.clear();
    confirmEveryWrite();
    RTOS_Sleep(5000);
    // The unconfirmed write is repeated. LS[2] was written twice while waiting and travels once,
    // with its newest value 3. Point 302 now goes ahead of the LS values.
    EXPECT_EQ(heard(WRITE), "01012e0000000101 0400010000000401000000 0400020000000403000000 ");

    partner.onFrame = nullptr;
    partner.heard.clear();
    hostWrites(ladder::DATA_LS, 1, "04000000");
    hostWrites(ladder::DATA_LS, 1, "05000000"); // while the older value is on its way
    send(WRITE_CNF, "00000000");
    RTOS_Sleep(1000);
    // The value 5 may not replace the 4 that is already under way. It follows as a write of its
    // own once the 4 is confirmed.
    EXPECT_EQ(heard(WRITE), "0400010000000404000000 0400010000000405000000 ");
}

/// As a cable keeps it that is pulled, and plugged in again.
TEST_F(HostWritesTest, AWriteThatArrivesBehindALaterOneDoesNotStay) {
    runAs(ACTIVE_RED);
    hostWrites(ladder::DATA_LS, 1, "04000000");
    RTOS_Sleep(1900);
    confirmEveryWrite();
    hostWrites(ladder::DATA_LS, 1, "05000000");
    RTOS_Sleep(1000);
    EXPECT_EQ(heard(WRITE), "0400010000000404000000 0400010000000405000000 ");
    partner.heard.clear();
    for (int i = 0; i < 2; ++i) { // the first one was late
        send(WRITE_CNF, "00000000");
        RTOS_Sleep(1000);
        // A confirmation that no write was waiting for makes the ACTIVE send the newest value
        // again, so that a late 4 cannot remain. The frames heard are not cleared between the
        // rounds, so the second round shows that another confirmation causes no further repeat.
        EXPECT_EQ(heard(WRITE), "0400010000000405000000 ");
    }
}

TEST_F(HostWritesTest, WritesDuringAnUpdateFollowIt) {
    runAs(ACTIVE_RED);
    confirmEveryWrite();
    partnerAsksFor(RED_1131_STATIC_DATA);
    // Red1131Write is not called here. The value still has to reach the partner, but not before it
    // has confirmed the static data.
    ladder::storeHostsValue({ladder::DATA_LS, 7}, bytesOf("07000000"));
    RTOS_Sleep(1000);
    EXPECT_EQ(heard(WRITE), "");
    partner.analysis.ucServConf = RED_1131_STATIC_DATA;
    partner.tell(DIAG_ANALYSIS);
    RTOS_Sleep(5000);
    EXPECT_EQ(heard(WRITE), "0400070000000407000000 ");
    EXPECT_FALSE(own.analysis.ucSetLS_FS_Transf);
}

TEST_F(HostWritesTest, AnOlderImageUndoesNoWriteAndANewerOneDoes) {
    runAs(STANDBY_RED);
    nvol1131.LD[1] = 1;
    const Image image = imageOf(RED_1131_DYNAMIC);
    nvol1131.LD[1] = 0;
    const auto segments = segmentsOf(image, RED_1131_DYNAMIC);
    // The image was taken while B[5] was off, and the write to B[5] arrives between its segments.
    // Its B[5] is therefore older than the write and must not win, while its LD[1] must arrive.
    partner.send(segments[0]);
    send(WRITE, "0200050000000101");
    partner.send(segments[1]);
    partner.send(segments[2]);
    send(WRITE, "0600020000000401000000");
    send(WRITE, "0600020000000402000000");
    RTOS_Sleep(SCAN);
    EXPECT_EQ(nvol1131.LD[1], 1);
    EXPECT_EQ(nvol1131.LD[2], 2);
    EXPECT_EQ(nvol1131.B[5], ladder::BOOL_ON);

    for (const bool anotherWaits : {false, true}) {
        {
            // Holding the lock keeps the images waiting. In the second round one image waits
            // before the write and one comes after it, and the later one has to decide.
            const RtosLock noPass(pLadder->cycleLock);
            if (anotherWaits)
                sendImage(image, RED_1131_DYNAMIC);
            send(WRITE, "0200050000000101");
            sendImage(image, RED_1131_DYNAMIC);
        }
        RTOS_Sleep(SCAN);
        EXPECT_EQ(nvol1131.B[5], ladder::BOOL_OFF) << "the program has consumed it";
    }
}

TEST_F(HostWritesTest, AWriteDoesNotOvertakeTheImageThatLacksIt) {
    runAs(ACTIVE_RED);
    {
        // Keeps scans out, so that the transfer asked for below is the one that competes with the
        // write.
        const RtosLock noScan(pLadder->cycleLock);
        RTOS_Sleep(SCAN);
        partner.heard.clear();
        redundancy().RedMake1131CyclicTransfer();
        hostWrites(ladder::DATA_BOOL, 5, "01");
        RTOS_Sleep(PASS);
    }
    const auto first = std::ranges::find_if(partner.heard, [](const auto& one) {
        return one.frame.ucService == WRITE || one.frame.ucService == RED_1131_DYNAMIC;
    });
    // Also makes sure that first points to a frame before it is dereferenced.
    ASSERT_NE(heard(WRITE), "");
    EXPECT_EQ(first->frame.ucService, RED_1131_DYNAMIC);
}

} // namespace
} // namespace redund
