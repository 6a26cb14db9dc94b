// The HSE stack's commands to the partner. The cases take the stack's part.

#include "PairTest.h"

#include <APShell/Schedule.h>
#include <Redund/PartnerCommands.h>
#include <blocks/FBAccess.h>

namespace redund {
namespace {

std::string answers; ///< command, result and reason of each

// Records what the stack is told, as a letter for the command with result and reason, so a whole
// sequence can be compared as one string. An answer's code is that of its request plus one: 7 is
// answered by 8, 9 by 10.
class StackCommandsTest : public PairTest {
protected:
    StackCommandsTest() {
        connectStack([](PartnerCommand command, std::uint32_t result, std::uint32_t reason) {
            // The letter is picked by the enumerator's value, so the string must keep the order of
            // PartnerCommand.
            answers += "CSWL"[static_cast<int>(command)] + std::to_string(result) + "," +
                       std::to_string(reason) + " ";
        });
    }

    void partnerSends(std::uint8_t code, std::uint32_t result = 0, std::uint32_t reason = 0) {
        partner.send({FrameClass::HseCommand, code, be32(result), be32(reason), be32(0)});
        RTOS_Sleep(2 * PASS);
    }
    std::string lastSent() {
        // Gives the frame a pass to go out. The first seven bytes are skipped, so the expected
        // texts begin with the command's code.
        RTOS_Sleep(PASS);
        const auto heard = partner.heardOf(FrameClass::HseCommand);
        return heard.empty() ? "" : hex(heard.back().frame.bytes().subspan(7));
    }
};

// No time passes between the requests and the check, so each failure must be reported within its
// call.
TEST_F(StackCommandsTest, AloneEveryRequestFailsAtOnce) {
    partner.hasLine = false;
    powerOn();
    RedundRemoteClearAssignmentInfReq();
    RedundRemoteSetAssignInfoReq({});
    RedundRemoteLanPutInfReq({});
    RedundSwitchOverReq();
    EXPECT_EQ(answers, "C1,3 S1,3 L1,3 W1,2 ");
}

TEST_F(StackCommandsTest, RequestsTravelAndTheirAnswersComeBackOnce) {
    synchroniseAs(ACTIVE_RED);
    own.analysis.ucApp = IO_S;
    RedundRemoteLanPutInfReq({.maxSeqNumDiff = 1, .flags = 2, .diagMsgInterval = 3});
    EXPECT_EQ(lastSent(), "09010200000003" + std::string(2 * 72, '0'));
    EXPECT_EQ(own.analysis.ucApp, IO_S);
    RedundRemoteSetAssignInfoReq({1, 2, 3, 4, 5, 6, {'T'}});
    EXPECT_EQ(lastSent(), "070001000000020003000400050654" + std::string(2 * 35, '0'));
    EXPECT_EQ(own.analysis.ucApp, RED_NONE) << "the comparison rests";
    RedundRemoteClearAssignmentInfReq();
    EXPECT_EQ(lastSent(), "0100000000");

    // This frame lacks the reason and must not count as an answer; nor does code 11 after it. The
    // long sleep at the end shows that answered requests do not time out later.
    partner.send({FrameClass::HseCommand, 8, be32(0)});
    RTOS_Sleep(PASS);
    partnerSends(11);
    partnerSends(8, 5, 4);
    partnerSends(2);
    partnerSends(10);
    RTOS_Sleep(10000);
    EXPECT_EQ(answers, "S5,4 C0,0 L0,0 ");
}

// Neither a second request, nor the module's own response, nor a request from the partner may
// prolong the wait of 5 s. Both requests fail together, and an answer that comes after that is
// still passed on to the stack.
TEST_F(StackCommandsTest, NothingTakesATimeOutAway) {
    synchroniseAs(ACTIVE_RED);
    RedundRemoteSetAssignInfoReq({});
    RedundRemoteClearAssignmentInfReq(); // finds the slot full
    RTOS_Sleep(PASS);
    RedundLocalLanPutInfResp(5, 6);
    EXPECT_EQ(lastSent(), "0a000000050000000600000000");
    partner.send({FrameClass::HseCommand, 9, LanInformation{}, be32(0)});
    RTOS_Sleep(4900);
    EXPECT_EQ(answers, "");
    RTOS_Sleep(150);
    EXPECT_EQ(answers, "C1,1 S1,1 ");
    RTOS_Sleep(10000);
    partnerSends(8);
    EXPECT_EQ(answers, "C1,1 S1,1 S0,0 ");
}

TEST_F(StackCommandsTest, ASwitchOverNeedsBothSynchronised) {
    synchroniseAs(ACTIVE_RED);
    // Changes only what this module believes of its partner; the status told below puts it right
    // again.
    knownPartner.status.ucRedState = SYNCHRONIZING;
    RedundSwitchOverReq();
    EXPECT_EQ(localState(), SYNC_ACTIVE);
    partner.tell(DIAG_STATUS);
    RedundSwitchOverReq();
    RTOS_Sleep(2 * PASS);
    EXPECT_EQ(answers, "W1,2 W0,0 ");
    EXPECT_EQ(redundancy().role(), STANDBY_RED);
}

TEST_F(StackCommandsTest, ASwitchOverIsRefusedWhileThePartnerWouldNotTakeOver) {
    blocks::FBFirstTime();
    synchroniseAs(STANDBY_RED);
    // The partner's turn to standby makes this module active, so its role change is fresh. A
    // switch-over is refused 5.9 s later and accepted after a further 200 ms.
    partner.become(STANDBY_RED, SYNC_STANDBY);
    partner.tell(DIAG_STATUS);
    RTOS_Sleep(5900);
    RedundSwitchOverReq();
    EXPECT_EQ(localState(), SYNC_ACTIVE);
    RTOS_Sleep(200);
    RedundSwitchOverReq();
    RTOS_Sleep(2 * PASS);
    EXPECT_EQ(answers, "W1,2 W0,0 ");
}

TEST_F(StackCommandsTest, WithoutThePartnersWordNothingChangesAndThePlantDoesNotRest) {
    blocks::FBFirstTime();
    synchroniseAs(ACTIVE_RED);
    partner.reports = false; // as an older build
    RedundSwitchOverReq();
    // Looks once in each pass for 6 s, long enough to cover the time-out, that block access is not
    // held at any moment.
    for (std::uint32_t ms = 0; ms < 6000; ms += PASS, RTOS_Sleep(PASS))
        ASSERT_FALSE(isBlockAccessed());
    EXPECT_EQ(answers, "W1,1 ");
    EXPECT_TRUE(isActive());
    EXPECT_EQ(localState(), SYNC_ACTIVE);
}

/// All cables go in the middle of the rest.
TEST_F(StackCommandsTest, APartnerThatFallsSilentLeavesTheActiveAsItWas) {
    blocks::FBFirstTime();
    shareRack(backplane::Kind::Remote);
    synchroniseAs(ACTIVE_RED);
    // Cuts the links at the first frame the partner gets while the blocks rest, so its word can no
    // longer arrive.
    partner.onFrame = [this](const RedSyncFrame&) {
        if (isBlockAccessed())
            partner.cut = {true, true, true};
    };
    RedundSwitchOverReq();
    waitFor(isBlockAccessed, 1000);
    // The rest has to end by itself after 500 ms, give or take a pass, and the role stays.
    EXPECT_NEAR(waitFor([] { return !isBlockAccessed(); }), 500, PASS);
    EXPECT_EQ(answers, "W1,1 ");
    EXPECT_TRUE(isActive());
}

// The request is refused with result 1 and reason 2, and the role does not change.
TEST_F(StackCommandsTest, AStandbyDoesNotTakeOverBesideAnActiveThatAsks) {
    synchroniseAs(STANDBY_RED);
    partnerSends(5);
    EXPECT_EQ(lastSent(), "06000000010000000200000000");
    EXPECT_TRUE(isStandby());
}

} // namespace
} // namespace redund
