// The Modbus slave in a pair. The cases take the part of its threads.

#include "LadderPairTest.h"

#include <Modbus/Modbus.h>
#include <Redund/ModbusControls.h>
#include <blocks/FBAccess.h>
#include <blocks/Instances.h>
#include <blocks/ModbusBlocks.h>
#include <blocks/Types.h>

namespace redund {
namespace {

constexpr std::string_view COIL_10_ON = "0007000000060105000aff00";
constexpr std::string_view LS0_IS_5 = "0110000000020400050000"; ///< as on the line

std::vector<int> applied;             ///< the slave address of each apply
RtosSemaphore* slaveStarts = nullptr; ///< put by each, if there is one

// Puts the module into a role with a small Modbus map, and lets the simulated partner send, answer
// or keep silent. Requests have the odd services 171 and 173, and their answers the next even
// number.
class ModbusCommandsTest : public LadderPairTest {
protected:
    /// Coil 10 is channel 302, the registers 0 and 1 are LS0.
    void serveAs(RedundancyRole role) {
        runAs(role);
        // The maps are indexed by address plus one: coil 10 is entry 11, and registers 0 and 1 are
        // entries 1 and 2.
        nvol1131.sModBusDO[11] = {302, *CLadder::Scan_sChannel(302)};
        nvol1131.sModBusAO[1] = nvol1131.sModBusAO[2] = {0, 0, ladder::DATA_LS, 0};
    }

    /// An MBCF block as the mirror has brought it. Its applies are only recorded.
    static blocks::MbcfStatic& mirroredBlock() {
        blocks::FBFirstTime();
        CreateModbusServices(StartKind::Cold);
        // Stands in for the real start of the slave. The address is recorded before the semaphore
        // is put, because the thread that waits for it changes that address.
        blocks::modbusSide.MbcfOnApply = [](std::uint8_t, const blocks::MbcfStatic& record) {
            modbusControls().RedResetModbusControlsAfterOnApply();
            applied.push_back(record.deviceAddress);
            if (slaveStarts)
                RTOS_PutSem(slaveStarts);
        };
        const std::uint8_t slot = blocks::FBInstantiate(blocks::kMbcfBlock.ddItem).value();
        return static_cast<blocks::MbcfStatic&>(blocks::blockAt(slot).staticArea);
    }

    void send(std::uint8_t service, std::string_view payload) {
        partner.send({FrameClass::ModbusWrite, service, Bytes(bytesOf(payload))});
    }
    /// Answers every request at once, with its number less `lag`.
    void answerWith(std::uint8_t result, std::uint8_t lag = 0) {
        // The filter on the service keeps the partner from answering the module's own answers. An
        // answer holds the request's number twice and then the result, where 0 means done.
        partner.onFrame = [=, this](const RedSyncFrame& frame) {
            const std::uint8_t tid = frame.room[0] - lag, service = frame.ucService + 1;
            if (frame.ucClass == FrameClass::ModbusWrite && service % 2 == 0)
                partner.send({FrameClass::ModbusWrite, service, tid, tid, result});
        };
    }
    // The write is done locally first, then forwarded; the result tells whether the partner
    // confirmed it.
    static bool writeOnLine() {
        modbus::executeWrite(modbus::Form::Rtu, bytesOf(LS0_IS_5));
        return modbusControls().RedSerialForwardWrite(bytesOf(LS0_IS_5));
    }
    // Waits two passes, so that the condition has been evaluated anew since the last change.
    static bool isModbusBad() {
        RTOS_Sleep(2 * PASS);
        return own.status.ucBadCondit & BAD_MODBUS;
    }
};

// Compares the whole frame, so a change in its header or in the numbering of requests shows here.
TEST_F(ModbusCommandsTest, TheFirstWriteByteForByte) {
    serveAs(ACTIVE_RED);
    answerWith(0);
    const std::uint32_t start = RTOS_GetTicks();
    EXPECT_TRUE(modbusControls().RedundSendModbusForwardWrite(bytesOf(COIL_10_ON)));
    EXPECT_EQ(RTOS_GetTicks(), start) << "it waits for no pass";
    EXPECT_EQ(hex(partner.heardOf(FrameClass::ModbusWrite).at(0).frame.bytes()),
              "00151307befa08ab01" + std::string(COIL_10_ON));
}

TEST_F(ModbusCommandsTest, ThePartnersWritesAreDoneAndAnswered) {
    serveAs(STANDBY_RED);
    send(171, "01" + std::string(COIL_10_ON));
    RTOS_Sleep(1); // it waits for no pass
    EXPECT_EQ(hex(partner.heardOf(FrameClass::ModbusWrite).at(0).frame.bytes()),
              "000be936411708ac010100");
    EXPECT_EQ(nvol1131.sPoint[6].bits, 1 << 2);

    // A write, a read, one that is cut off, and no request at all.
    for (const std::string& request : {"07" + std::string(LS0_IS_5), std::string("08010300000001"),
                                       std::string("090110000000"), std::string()}) {
        send(173, request);
        RTOS_Sleep(2 * PASS);
    }
    EXPECT_EQ(payloadsOf(FrameClass::ModbusWrite, 174), "070700 080800 090901 ");
    EXPECT_EQ(nvol1131.LS[0], 5);
}

// Walks through the ways in which a wait for an answer can end. A write without an answer gives up
// after 500 ticks, and the next one has a new number, so an answer that is late by one number does
// not confirm it.
TEST_F(ModbusCommandsTest, AnswersAreMatchedByTheirNumber) {
    serveAs(ACTIVE_RED);
    const std::uint32_t start = RTOS_GetTicks();
    EXPECT_FALSE(writeOnLine()) << "no answer";
    EXPECT_EQ(RTOS_GetTicks() - start, 500);
    answerWith(0);
    EXPECT_TRUE(writeOnLine()) << "the one after a lost answer";
    answerWith(0, 1);
    EXPECT_FALSE(writeOnLine()) << "the answer to the one before";
    answerWith(1);
    EXPECT_FALSE(writeOnLine()) << "refused";

    // The partner's own request comes between this module's and its answer.
    partner.onFrame = [this](const RedSyncFrame& frame) {
        if (frame.ucService == 173)
            send(173, "63" + std::string(LS0_IS_5));
        if (frame.ucService == 174)
            send(174, "050500");
    };
    EXPECT_TRUE(writeOnLine());

    // They come together, and a write over TCP with them.
    partner.onFrame = [this](const RedSyncFrame& frame) {
        if (frame.ucService != 173)
            return;
        const std::uint8_t tid = frame.room[0];
        send(171, "01" + std::string(COIL_10_ON));
        send(173, "64" + std::string(LS0_IS_5));
        partner.send({FrameClass::ModbusWrite, 174, tid, tid, std::uint8_t{0}});
    };
    // Drops the answer to request 63 from the step before, so that only 64 is expected below.
    partner.heard.clear();
    EXPECT_TRUE(writeOnLine());
    RTOS_Sleep(PASS);
    EXPECT_EQ(payloadsOf(FrameClass::ModbusWrite, 172), "010100 ");
    EXPECT_EQ(payloadsOf(FrameClass::ModbusWrite, 174), "646400 ");
}

// A confirmed write needs no repetition. An unconfirmed one goes out again as a ladder command
// with the value of LS0, and the partner's 154 ends that.
TEST_F(ModbusCommandsTest, OnlyAWriteThatWasNotConfirmedIsSentAgain) {
    serveAs(ACTIVE_RED);
    answerWith(0);
    writeOnLine();
    RTOS_Sleep(1000);
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, 153), "");
    partner.onFrame = nullptr;
    writeOnLine();
    RTOS_Sleep(1000);
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, 153), "0400000000000405000000 ");
    EXPECT_FALSE(own.analysis.ucSetLS_FS_Transf);

    partner.send({FrameClass::LadderCommand, 154, be32(0)});
    RTOS_Sleep(PASS);
    // Without this the repetition seen above would be counted a second time.
    partner.heard.clear();
    // 02 is the number of the second write, whose wait had ended without an answer.
    send(174, "020200"); // the first try arrives late, over what has been written since
    RTOS_Sleep(1000);
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, 153), "0400000000000405000000 ");
}

// The partner is the standby here and writes to the active module. The coil brings nothing back,
// while the write to LS0 returns as one ladder command.
TEST_F(ModbusCommandsTest, AStandbyGetsTheStaticValuesOfItsOwnWritesBack) {
    serveAs(ACTIVE_RED);
    send(171, "01" + std::string(COIL_10_ON));
    RTOS_Sleep(2 * PASS);
    send(173, "07" + std::string(LS0_IS_5));
    RTOS_Sleep(1000);
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, 153), "0400000000000405000000 ");
}

// The zero for LS0 is still unanswered when the direct write of 5 is confirmed. It could arrive
// after the 5 and replace it, so once it is answered the 5 must go out again.
TEST_F(ModbusCommandsTest, AValueThatIsOnItsWayIsNotTheLastToArrive) {
    serveAs(ACTIVE_RED);
    answerWith(0);
    ASSERT_TRUE(redundancy().Red1131Write({ladder::DATA_LS, 0, 0, bytesOf("00000000")}));
    writeOnLine();
    partner.heard.clear();
    partner.send({FrameClass::LadderCommand, 154, be32(0)});
    RTOS_Sleep(1000);
    EXPECT_EQ(payloadsOf(FrameClass::LadderCommand, 153), "0400000000000405000000 ");
}

TEST_F(ModbusCommandsTest, AStandbyFollowsAnApplyAndTheSettingsThatLagBehindIt) {
    serveAs(STANDBY_RED);
    blocks::MbcfStatic& block = mirroredBlock();
    // Each change of the partner's revision leads to one apply, also the step from 255 to 0.
    for (const int revision : {255, 0}) {
        knownPartner.analysis.ucOnApplyRev = static_cast<std::uint8_t>(revision);
        RTOS_Sleep(60000);
    }
    EXPECT_EQ(applied, (std::vector{1, 1}));
    // Settings changed without a new revision are applied too, but only after a longer wait.
    block.deviceAddress = 2;
    RTOS_Sleep(180000);
    EXPECT_EQ(applied, (std::vector{1, 1, 2}));

    // Within a second the new address leads to no apply, yet the changed communication check
    // already lets the standby answer.
    block.deviceAddress = 3;
    block.checkCommStandBy = 10;
    RTOS_Sleep(1000);
    EXPECT_EQ(applied.size(), 3) << "the partner has not applied it either";
    EXPECT_TRUE(modbusControls().RedAbleToAnswerSerialSlave());
}

// The copying thread wakes when the first apply puts the semaphore and changes the address just
// then. The first apply has recorded 1, so a second one with 2 must follow, although the revision
// does not change again.
TEST_F(ModbusCommandsTest, SettingsThatArriveWhileTheSlaveStartsAreAppliedToo) {
    serveAs(STANDBY_RED);
    blocks::MbcfStatic& block = mirroredBlock();
    slaveStarts = RTOS_CreateSemaphore("SlaveStarts", 0);
    const auto copySettings = [](std::uintptr_t place) {
        RTOS_GetSem(slaveStarts);
        reinterpret_cast<blocks::MbcfStatic*>(place)->deviceAddress = 2;
    };
    RTOS_CreateThread(copySettings, reinterpret_cast<std::uintptr_t>(&block), "Redund RxEth1 Link",
                      16000, 0, 7);
    knownPartner.analysis.ucOnApplyRev = 1;
    RTOS_Sleep(1000);
    EXPECT_EQ(applied, (std::vector{1, 2}));
}

TEST_F(ModbusCommandsTest, NoApplyLooksLikeNoneToAStandbyThatStarts) {
    serveAs(ACTIVE_RED);
    // 256 steps take the 8-bit revision once round its whole range, so the step after 255 is
    // covered: it has to skip 0.
    for (int apply = 1; apply <= 256; ++apply) {
        modbusControls().RedIncrementLocalOnApply_Rev();
        ASSERT_NE(own.analysis.ucOnApplyRev, 0) << apply;
    }
}

// Without the Modbus services and a block the apply is left to the partner; once both exist, the
// module has to do it itself.
TEST_F(ModbusCommandsTest, AnUpdatedPairStartsItsSlaveAgain) {
    serveAs(ACTIVE_RED);
    EXPECT_EQ(modbusControls().RedIsPowerUpOnApplyNecessary(), PowerUpApply::ComesFromPartner);
    mirroredBlock();
    EXPECT_EQ(modbusControls().RedIsPowerUpOnApplyNecessary(), PowerUpApply::Necessary);
}

// While synchronizing, a standby puts its apply off; as soon as it has the active role it may not
// wait any longer.
TEST_F(ModbusCommandsTest, AfterAPowerFailureOnlyTheStandbysSlaveWaitsForTheSynchronisation) {
    serveAs(STANDBY_RED);
    RedGoToStateSynchronizing();
    EXPECT_EQ(modbusControls().RedIsPowerUpOnApplyNecessary(), PowerUpApply::NotYet);
    SetRedundRole(ACTIVE_RED);
    EXPECT_EQ(modbusControls().RedIsPowerUpOnApplyNecessary(), PowerUpApply::Necessary);
}

TEST_F(ModbusCommandsTest, TheBadConditionFollowsTheTraffic) {
    serveAs(ACTIVE_RED);
    EXPECT_FALSE(isModbusBad());
    modbusControls().RedResetModbusControlsAfterOnApply();
    RTOS_Sleep(10000);
    EXPECT_TRUE(isModbusBad());
    modbusControls().RedCheckSlaveCommunication(0);
    // The bit has to come back by itself, because it is derived anew from the traffic and not only
    // set when that stops.
    setBadCondition(BAD_MODBUS, false); // as an update of the partner does
    EXPECT_TRUE(isModbusBad());
    modbusControls().RedCheckSlaveTCPCommunication();
    // Traffic over TCP counts for about 5 s: 4.8 s later the condition is still good, a further
    // 200 ms later it is bad.
    RTOS_Sleep(4800);
    EXPECT_FALSE(isModbusBad());
    RTOS_Sleep(200);
    EXPECT_TRUE(isModbusBad());
    // Serial traffic clears the condition as well, whereas the call with 0 above did not.
    modbusControls().RedCheckSlaveCommunication(8);
    EXPECT_FALSE(isModbusBad());
    EXPECT_FALSE(own.status.ucModbusBadComm);

    EXPECT_EQ(modbusControls().RedIsPowerUpOnApplyNecessary(), PowerUpApply::Necessary);
    modbusControls().RedIncrementLocalOnApply_Rev();
    EXPECT_EQ(modbusControls().RedIsPowerUpOnApplyNecessary(), PowerUpApply::ComesFromPartner);
}

// Losing the link makes data old only for a standby; the same module has present data again once
// it is active.
TEST_F(ModbusCommandsTest, OnlyAStandbyThatHasLostItsPartnerHasOldData) {
    serveAs(STANDBY_RED);
    EXPECT_TRUE(modbusControls().hasPresentData());
    RedGoToStateSynchronizing();
    EXPECT_TRUE(modbusControls().hasPresentData());
    RedGoToStateSyncCableFail();
    EXPECT_FALSE(modbusControls().hasPresentData());
    SetRedundRole(ACTIVE_RED);
    EXPECT_TRUE(modbusControls().hasPresentData());
}

TEST_F(ModbusCommandsTest, AStandbyAnswersNineteenPollsWithoutEthernet) {
    serveAs(STANDBY_RED);
    modbusControls().RedCheckSlaveCommunication(0);
    EXPECT_FALSE(modbusControls().RedAbleToAnswerSerialSlave());
    EXPECT_FALSE(isModbusBad());
    modbusControls().RedSetRedCheckCommSby(10);
    EXPECT_TRUE(modbusControls().RedAbleToAnswerSerialSlave());
    EXPECT_TRUE(isModbusBad());
    RedForceSerial();
    RTOS_Sleep(PASS);
    int answered = 0;
    // Nothing sleeps in this loop, so the polls alone use up the limit. 600 of them go twice past
    // 256, so a count that wrapped in a byte would show as further answers.
    for (int poll = 0; poll < 600; ++poll) {
        modbusControls().RedCheckSlaveCommunication(8);
        answered += modbusControls().RedAbleToAnswerSerialSlave();
    }
    EXPECT_EQ(answered, 19);
}

} // namespace
} // namespace redund
