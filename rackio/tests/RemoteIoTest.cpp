/*
 * Runs the scan of a remote rack against the master scanner, whose mailbox carries the commands to
 * pairs of redundant cards. The fixture makes the ladder the client, use() plugs a module and
 * declares both its cards, and scan() repeats a scan-in followed by a scan-out. The cards get
 * their configuration over several scans, so cases that need running cards scan 10 to 40 times
 * first. What was sent is checked in the rack's log of writes, what came of it on the wires and in
 * the status groups of the records. The faults hit cards, links, the mailbox, the scanner and the
 * controller itself.
 */
#include "RackTest.h"

#include <Platform/Rtos.h>
#include <rackio/Readings.h>
#include <rackio/RemoteIo.h>

using backplane::CardState;
using backplane::Fault;
using backplane::ModuleType;
using backplane::Unit;

namespace {

using Bytes = std::vector<int>;

struct RemoteIoTest : RackTest {
    RemoteIoTest() {
        start(backplane::Kind::Remote);
        nvol1131.ulTypeOfRack = REMOTE_RACK;
        ucMIOClients = IO_LADDER;
    }

    /// Plugs both cards into pair 0 to 3 of rack 1 and declares them.
    void use(std::uint8_t pair, ModuleType module, std::uint8_t type, LadderRef record) {
        ASSERT_EQ(rack->plug(1, pair, module), "");
        // The two cards of a pair sit in neighbouring slots, pair 3 in 6 and 7, and share one
        // record.
        for (const std::uint8_t slot : {2 * pair, 2 * pair + 1}) {
            IOSSetModule(1, slot, type, IO_LADDER, record);
            if (getInOutType(type) == IO_OUTPUT)
                IOSAddMIOPoint(1, slot, 0, IO_WHOLE_GROUP, IO_LADDER);
        }
    }
    void useInputs() {
        // Both groups have to be marked as configured inputs, since the module fills two records
        // in a row.
        for (SPoint* group : {inputs, inputs + 1})
            group->input = group->configured = FLAG_ON;
        use(0, ModuleType::DI16_REMOTE, IO_16DI_IOR, inputs);
    }
    void useOutputs() { use(1, ModuleType::DO16_REMOTE, IO_16DO_IOR, outputs); }
    void useAnalog() {
        analogIn.bIsThere = 1;
        use(2, ModuleType::AI8_REMOTE, IO_8AI_IOR, &analogIn);
        use(3, ModuleType::AO8_REMOTE, IO_8AO_IOR, &analogOut);
    }
    /// Answers how long they took, in ms.
    static std::uint32_t scan(int times = 1) {
        const std::uint32_t start = RTOS_GetTicks();
        // Inputs come before outputs. An elapsed time of 0 means that no scan has waited for the
        // mailbox.
        while (times--) {
            IOSMIOScanIn();
            IOSMIOScanOut();
        }
        return RTOS_GetTicks() - start;
    }
    /// What has been written to a byte of the master scanner.
    Bytes written(int page, int offset) {
        Bytes values;
        // Goes through the log from its beginning, oldest first, so back() is the last value
        // written. Page 0 of the scanner is slot 2 of rack 15.
        for (const auto& write : rack->writesSince(0))
            if (write.rack == 15 && write.slot == page + 2 && write.offset == offset)
                values.push_back(write.value);
        return values;
    }
    // Joins the status groups that lie REMOTE_GROUP_OFFSET behind the points: the first gives bits
    // 0 to 7, the second bits 8 to 15. All sixteen points bad is 0xFFFF.
    static int badPoints(const SPoint* groups) {
        return groups[REMOTE_GROUP_OFFSET].bits | groups[REMOTE_GROUP_OFFSET + 1].bits << 8;
    }
    // The last two digits are group and bit: 1113 is rack 1, pair 1, group 1, bit 3, which is 0x08
    // in outputs[1].
    bool on(unsigned channel) { return rack->get(channel, Unit::Bit) == 1; }

    SPoint* const inputs = &nvol1131.sPoint[8];
    // The second group of the outputs is sPoint[11], and its save settings have the same index 11.
    SPoint* const outputs = &nvol1131.sPoint[10];
    SAnalogIn& analogIn = nvol1131.sAnalogIn[0];
    SAnalogOutX& analogOut = nvol1131.sAnalogOutX[0];
};

TEST_F(RemoteIoTest, ACardGetsItsCommandsAndThenItsOutputs) {
    EXPECT_STREQ(IMBGetInterfaceName(), "Fast Access IMB IO Redundant Revision 0x03");
    EXPECT_EQ(IMBGetSlotNumber(), 209);
    scan(); // the scanner runs before the modules are declared
    useOutputs();
    // With one card taken out the log holds the commands to the other card alone.
    rack->setCard(1, 1, 1, false);
    outputs[1].bits = 0x80;
    scan(6);
    // The log keeps the order, so these lists check the number of the writes as well as their
    // sequence.
    EXPECT_EQ(written(0, 21), (Bytes{0, 42}));
    EXPECT_EQ(written(1, 53), (Bytes{22, 22, 22}));
    EXPECT_EQ(written(2, 0), (Bytes{3, 6, 2}));
    EXPECT_EQ(written(1, 52), (Bytes{17, 3, 1}));
    EXPECT_EQ(scan(), 0u) << "a configured card needs no mailbox";
    EXPECT_TRUE(on(1117));
    EXPECT_EQ(badPoints(outputs), 0) << "the other card carries the module";
    EXPECT_EQ(nvol1131.ucIORModuleIdHW[10], 42);
}

TEST_F(RemoteIoTest, AnOutputStaysOnWhileOneCardIsThere) {
    useOutputs();
    useAnalog();
    outputs[0].bits = 0x01;
    // The values count 195 to the milliampere: 780 is 4 mA, 1950 is 10, 2340 is 12 and 3900 is 20.
    analogOut.value[0] = 1950;
    scan(40);
    for (const ScanType type : {OutScanMirror, LadFreeze, LadStop}) {
        clients.ladderOutScan = type;
        if (type != OutScanMirror)
            analogOut.value[0] = 3900; // computed, and not put out
        scan(20);
        // Card 0 is taken out while it is active, and card 1 takes over. Card 0 comes back as the
        // passive one, so the next round can take out card 1, and after that card 0 is active
        // again for the next scan type.
        for (const unsigned card : {0, 1}) {
            ASSERT_EQ(rack->card(1, 1, card), CardState::Active);
            for (const unsigned pair : {1, 3})
                rack->setCard(1, pair, card, false);
            // The first check comes before any scan, so the outputs have to hold from the very
            // moment the card is gone.
            for (int i = 0; i < 5; ++i, scan()) {
                EXPECT_TRUE(on(1100));
                EXPECT_EQ(static_cast<int>(*rack->get(1300, Unit::Milliampere)), 10);
                EXPECT_EQ(badPoints(outputs), 0);
            }
            for (const unsigned pair : {1, 3})
                rack->setCard(1, pair, card, true);
            scan(20);
            for (const unsigned pair : {1, 3})
                EXPECT_EQ(rack->card(1, pair, card), CardState::Passive);
        }
    }
    // Now both cards are gone, and a single scan marks all points as bad.
    rack->remove(1, 1);
    scan();
    EXPECT_EQ(badPoints(outputs), 0xFFFF);
}

TEST_F(RemoteIoTest, TheLadderWaitsForInputsAndNotForMissingOnes) {
    useInputs();
    useAnalog();
    rack->set(1000, 1, Unit::Bit);
    const auto scansUntilRead = [] {
        IOSLadderBegins();
        int scans = 0;
        do
            scan();
        while (++scans < 100 && IOSLadderWaits());
        return scans;
    };
    // The first start has to configure the cards before they can be read; the second finds them
    // ready and needs one scan.
    EXPECT_GT(scansUntilRead(), 1);
    EXPECT_EQ(inputs[0].bits, 1);
    EXPECT_EQ(scansUntilRead(), 1);
    rack->remove(1, 0);
    // The module is gone for good, and the ladder is let go after a few scans without it.
    EXPECT_EQ(scansUntilRead(), 3);
}

TEST_F(RemoteIoTest, AStoppedLadderHasItsOutputsAfterAStart) {
    useOutputs();
    clients.ladderOutScan = LadStop;
    outputs[0].bits = 0x01;
    // The outputs are scanned alone, so the scan-out must be able to bring the cards through their
    // configuration by itself.
    for (int i = 0; i < 20; ++i)
        IOSMIOScanOut(); // and no scan-in
    EXPECT_TRUE(on(1100));
    outputs[0].bits = 0x02; // by a host
    IOSMIOScanOut();
    EXPECT_FALSE(on(1100));
    EXPECT_TRUE(on(1101));
}

TEST_F(RemoteIoTest, AModuleThatTellsNothingIsAwaitedOnceForThreeSeconds) {
    useInputs();
    const auto msUntilRead = [] {
        IOSLadderBegins();
        const std::uint32_t start = RTOS_GetTicks();
        // Scans at the pace of a waiting ladder, so the result holds the sleeps as well as the
        // time spent in the scans.
        do {
            RTOS_Sleep(IOS_WAITING_SCAN_MS);
            scan();
        } while (IOSLadderWaits());
        return RTOS_GetTicks() - start;
    };
    rack->setFault(Fault::MuteMailbox, 0, true);
    EXPECT_NEAR(msUntilRead(), 3000, 1100);
    // The three seconds are not granted again to the same module at the next start.
    EXPECT_LT(msUntilRead(), 1100) << "once";
    rack->setFault(Fault::MuteMailbox, 0, false);
    rack->set(1000, 1, Unit::Bit);
    // The mailbox speaks again. The inputs must arrive some time later without another start; the
    // limit keeps the case from running on if they do not.
    for (int times = 0; times < 1000 && inputs[0].bits == 0; ++times) {
        RTOS_Sleep(IOS_WAITING_SCAN_MS);
        scan();
    }
    ASSERT_EQ(inputs[0].bits, 1);
    rack->setFault(Fault::NoGrant, 0, true);
    EXPECT_LT(msUntilRead(), 1000) << "the module has answered, though nothing of use";
}

TEST_F(RemoteIoTest, AFrozenOutputLeavesTheMailboxToTheInputs) {
    useOutputs();
    scan();
    // One scan has left the card in the middle of its configuration. The freeze comes at this
    // point, and the unfinished output must not keep the mailbox from the input cards.
    ASSERT_EQ(getModuleState(1, 2).state, iIORSendRes);
    clients.ladderOutScan = LadFreeze;
    useInputs();
    rack->set(1000, 1, Unit::Bit);
    scan(5);
    EXPECT_EQ(inputs[0].bits, 1);
}

TEST_F(RemoteIoTest, OutputsThatHearNoControllerAreSafe) {
    // Bit 0 is the safe value 1 of point 0, bit 1 in the behaviour lets point 1 keep its last
    // value, and point 2 has neither and goes to 0.
    nvol1131.ucSaveMode[11] = 0x01;
    nvol1131.ucSaveIORSafeBehavior[11] = 0x02;
    useOutputs();
    outputs[1].bits = 0x06;
    scan(20);
    rack->setFault(Fault::LostLink, 1000, true);
    scan();
    // The program had points 1 and 2 on. Without the link point 0 goes on, point 1 stays on and
    // point 2 goes off.
    EXPECT_EQ((Bytes{on(1110), on(1111), on(1112)}), (Bytes{1, 1, 0}));
    EXPECT_EQ(badPoints(outputs), 0xFFFF);
    // The program switches point 2 off while nobody hears it. When the link returns the old 1 must
    // not appear in any scan, so the loop checks before each of them.
    outputs[1].bits = 0x02;
    scan(2);
    rack->setFault(Fault::LostLink, 1000, false);
    for (int i = 0; i < 20; ++i, scan())
        EXPECT_EQ((Bytes{on(1111), on(1112)}), (Bytes{1, 0})) << "scan " << i;
    EXPECT_FALSE(on(1110));
    EXPECT_EQ(badPoints(outputs), 0);

    // What the program reads may have been lost with the outputs.
    useInputs();
    rack->set(1003, 1, Unit::Bit);
    // A small program: the outputs copy the inputs between scan-in and scan-out, so output 3
    // follows input 3.
    const auto follow = [&] {
        IOSMIOScanIn();
        outputs[0].bits = inputs[0].bits;
        IOSMIOScanOut();
        return on(1103);
    };
    for (int i = 0; i < 20; ++i)
        follow();
    EXPECT_TRUE(on(1103));
    rack->setFault(Fault::LostLink, 1000, true);
    // The input goes off while the link is lost, and the record still has the old 1. After the
    // return this 1 must not reach the output, not even for one scan.
    rack->set(1003, 0, Unit::Bit);
    for (int i = 0; i < 5; ++i)
        follow();
    rack->setFault(Fault::LostLink, 1000, false);
    for (int i = 0; i < 20; ++i)
        EXPECT_FALSE(follow()) << "scan " << i;
}

// The scanner and the cards go on by themselves.
TEST_F(RemoteIoTest, AStartLeavesNoOutputAsItWas) {
    nvol1131.ucSaveMode[11] = 0x01;
    nvol1131.ucSaveIORSafeBehavior[11] = 0x02;
    // The first current has a safe value of 4 mA, the second keeps its last value.
    analogOut.safeValue[0] = 780;
    analogOut.behaviour[1] = 3;
    useOutputs();
    useAnalog();
    const auto wires = [&] {
        return Bytes{on(1110), on(1111), on(1112),
                     static_cast<int>(*rack->get(1300, Unit::Milliampere)),
                     static_cast<int>(*rack->get(1301, Unit::Milliampere))};
    };
    const auto startAgain = [&] {
        IMBInit();
        IMBTryAcquireBus();
        EXPECT_EQ(written(0, 13).back(), 0) << "also for a module that does not use it";
    };
    outputs[1].bits = 0x06;
    analogOut.value[0] = analogOut.value[1] = 3900;
    scan(40);
    ASSERT_EQ(wires(), (Bytes{0, 1, 1, 20, 20}));

    startAgain();
    outputs[1].bits = 0x08; // what the program wants now
    analogOut.value[0] = analogOut.value[1] = 1950;
    // After the start there was a scan-in but no scan-out, so the wires show the safe state and
    // not yet what the program wants. The scan-out below then puts out 0x08 and 10 mA.
    IOSMIOScanIn();
    EXPECT_EQ(wires(), (Bytes{1, 1, 0, 4, 20})) << "safe, or the last value where that is wanted";
    IOSMIOScanOut();
    EXPECT_EQ(wires(), (Bytes{0, 0, 0, 10, 10}));

    clients.ladderOutScan = LadFreeze;
    outputs[1].bits = 0;
    scan(40);
    // Frozen at the 1 from before, although the record already says 0.
    EXPECT_TRUE(on(1113));
    // The freeze does not outlive a start: the old 1 is not restored.
    startAgain();
    scan(40);
    EXPECT_FALSE(on(1113)) << "frozen outputs begin as all others";
    clients.ladderOutScan = OutScanMirror;
    outputs[1].bits = 0x08;
    scan(40);
    EXPECT_TRUE(on(1113));

    nvol1131.ulTypeOfRack = LOCAL_RACK; // by another project, without a restart
    scan();
    EXPECT_EQ(written(0, 13).back(), 0);
    nvol1131.ulTypeOfRack = REMOTE_RACK;
    // Slots 2 and 3 are the two cards of the output pair, and both have to be given up.
    for (const std::uint8_t slot : {2, 3})
        IOSDelModule(1, slot, IO_LADDER);
    scan();
    EXPECT_FALSE(on(1113)) << "nobody's any more";
}

TEST_F(RemoteIoTest, AStatusCountsWithItsFifthReading) {
    useInputs();
    rack->set(1013, 1, Unit::Bit);
    scan(20);
    EXPECT_EQ(inputs[1].bits, 0x08);
    // Group 1, bit 3 is point 8 + 3 = 11 of the module.
    EXPECT_EQ(ucIORPointStatus[64 + 11], 255);
    const auto bad = [&](bool is, int scans) {
        rack->setFault(Fault::BadPoint, 1013, is);
        scan(scans);
        return badPoints(inputs);
    };
    // Four bad readings change nothing and the fifth sets bit 11, which is 0x0800. The way back is
    // the same: a single good reading between bad ones does not count, five in a row do.
    EXPECT_EQ(bad(true, 4), 0);
    EXPECT_EQ(bad(true, 1), 0x0800);
    EXPECT_EQ(ucIORPointStatus[64 + 11], 3);
    EXPECT_EQ(bad(false, 1), 0x0800) << "one other status changes nothing";
    EXPECT_EQ(bad(true, 1), 0x0800);
    EXPECT_EQ(bad(false, 5), 0);
}

TEST_F(RemoteIoTest, AnalogModulesAndTheirSafeMode) {
    useAnalog();
    rack->set(1207, 12, Unit::Milliampere);
    analogOut.value[0] = analogOut.value[1] = 2340;
    analogOut.safeValue[0] = analogOut.safeValue[1] = 780;
    // The first output goes to its safe value, the second one keeps its current.
    analogOut.behaviour[0] = 2;
    analogOut.behaviour[1] = 3;
    const auto currents = [&] {
        return std::array{*rack->get(1300, Unit::Milliampere), *rack->get(1301, Unit::Milliampere)};
    };
    scan(20);
    // The readings count about 3121 to the milliampere: 12 mA is 37448 here, and 4 mA is 12483
    // further down.
    EXPECT_EQ(analogIn.value[7], 37448);
    EXPECT_EQ(analogIn.failures | analogOut.status, 0);
    EXPECT_EQ(currents(), (std::array{12.0, 12.0}));

    clients.ladderOutScan = LadSafeMode;
    scan();
    EXPECT_EQ(getModuleState(1, 7).state, iIORSafe);
    // The safe value 780 is 4 mA, while the held output stays at 12.
    EXPECT_EQ(currents(), (std::array{4.0, 12.0}));
    clients.ladderOutScan = OutScanMirror;
    scan();
    EXPECT_EQ(currents(), (std::array{12.0, 12.0}));

    {
        // Lives to the end of the block. Slot 5 is the second card of the analog inputs, and while
        // they are suspended the new 4 mA do not get into the record.
        const SuspendedInputs suspended(1, 5);
        rack->set(1207, 4, Unit::Milliampere);
        scan();
        EXPECT_EQ(analogIn.value[7], 37448);
    }
    rack->setFault(Fault::NoGrant, 0, true);
    scan();
    // The result is 0xFF only if all eight channels of both modules are marked.
    EXPECT_EQ(analogIn.failures & analogOut.status, 0xFF);
    rack->setFault(Fault::NoGrant, 0, false);
    scan(20);
    EXPECT_EQ(analogIn.value[7], 12483);
    EXPECT_EQ(analogIn.failures, 0);
}

TEST_F(RemoteIoTest, OfTwoActiveCardsTheFirstIsMadeToFail) {
    useInputs();
    scan(10);
    // The fault hits pair 0 of rack 1. One scan has to settle it, and it leaves the second card
    // active.
    rack->setFault(Fault::BothCardsActive, 1000, true);
    scan();
    EXPECT_EQ(rack->card(1, 0, 0), CardState::Failed);
    EXPECT_EQ(rack->card(1, 0, 1), CardState::Active);
}

TEST_F(RemoteIoTest, AMailboxThatIsMuteOrSlowDoesNotStopTheScan) {
    useInputs();
    scan(10);
    // These modules are declared when the inputs already run, so their configuration is what meets
    // the mute mailbox.
    useOutputs();
    useAnalog();
    rack->setFault(Fault::MuteMailbox, 0, true);
    std::uint32_t waited = 0;
    // In 200 scans at least 20 seconds go by. At most three of them may be spent waiting, so the
    // mute mailbox must not be waited for in each scan.
    for (int i = 0; i < 200; ++i, RTOS_Sleep(100)) {
        const std::uint32_t took = scan();
        EXPECT_LE(took, 1000u);
        waited += took;
    }
    EXPECT_LE(waited, 3000u);
    rack->set(1000, 1, Unit::Bit);
    scan();
    // Reading configured inputs does not need the mailbox.
    EXPECT_EQ(inputs[0].bits, 1);

    rack->setFault(Fault::MuteMailbox, 0, false);
    rack->setFault(Fault::SlowMailbox, 0, true);
    RTOS_Sleep(10000);
    scan(40);
    // Pair 3 was declared last, and even its second card gets through the slow mailbox.
    EXPECT_EQ(rack->card(1, 3, 1), CardState::Passive);
}

TEST_F(RemoteIoTest, TheMailboxHoldsOneCommandAndAWaitingScanIsNotEntered) {
    useOutputs();
    rack->setFault(Fault::SlowMailbox, 0, true);
    const auto scanner = [](std::uintptr_t) { IOSMIOScanIn(), IOSMIOScanOut(); };
    RTOS_CreateThread(scanner, 0, "Scan", 10000, 0, 4);
    RTOS_Sleep(50); // its first request waits for the acknowledge
    const std::uint64_t before = rack->writes();
    // The request of the other thread is outstanding, so a second one is turned away and does not
    // overwrite it.
    EXPECT_EQ(IOR_SendModuleCommandRequest(1, 3, IOR_START_EXCHANGE), IOR_CMD_RESP_NOT_READY);
    // The other thread is still inside the scan. This call returns at once and writes nothing to
    // the rack.
    EXPECT_EQ(scan(), 0u);
    EXPECT_EQ(rack->writes(), before);

    RTOS_Sleep(1000);
    IORResponse response;
    EXPECT_EQ(IOR_GetModuleCommandResponse(1, 3, 3, response), IOR_CMD_RESP_ERROR);
    EXPECT_EQ(IOR_DoSendcmd(2, 1, 3, {}, response), IOR_CMD_RESP_NOT_READY) << "still outstanding";
    // Until this call the command without a response blocks the next one, as the line above shows.
    updateIORState();
    // A command that ends with an error leaves the mailbox free, so the one after it succeeds.
    EXPECT_EQ(IOR_DoSendcmd(99, 1, 3, {}, response), IOR_CMD_RESP_ERROR);
    EXPECT_EQ(IOR_DoSendcmd(2, 1, 3, {}, response), IOR_CMD_RESP_OK);
    EXPECT_EQ(response.size, 1);
}

TEST_F(RemoteIoTest, OnlyTheActiveControllerScans) {
    useOutputs();
    outputs[0].bits = 1;
    // Goes through both changes of the role twice. The output comes on when the controller is
    // first primary, and a controller in standby leaves the wire as it is.
    for (const bool primary : {false, true, false, true}) {
        const bool before = on(1100);
        clients.primary = primary;
        scan();
        EXPECT_EQ(on(1100), primary || before) << "nothing happens at a take-over";
        scan(20);
        EXPECT_EQ(ucSMState, primary ? IOR_EXCHANGE : IOR_STANDBY);
        EXPECT_EQ(on(1100), primary || before) << "it waits for the partner";
    }

    // The fault hits rack 2, which is the one false entry in the list below.
    rack->setFault(Fault::LostLink, 2000, true);
    EXPECT_EQ(IOR_GetRemoteStatus(), RemotePartner::Failed);
    const auto partner = plugPartner();
    EXPECT_EQ(IOR_GetRemoteStatus(), RemotePartner::Runs);
    EXPECT_EQ(IOR_GetLocalScannersStatus(), (std::array{true, true, false, true, true}));

    EXPECT_EQ(GetIORStatus(9 + 10), 0x90);
    rack->setFault(Fault::SilentScanner, 0, true);
    scan();
    EXPECT_EQ(GetIORStatus(9 + 10), 0);
    // One scan without an answer from the scanner marks all points of the module as bad.
    EXPECT_EQ(badPoints(outputs), 0xFFFF);
    rack->setFault(Fault::SilentScanner, 0, false);
    scan(20);
    EXPECT_TRUE(on(1100));
}

TEST_F(RemoteIoTest, ModulesThatCannotBeThereAreLeftAlone) {
    IOSSetModule(9, 0, IO_8AI_IOR, IO_LADDER, &analogIn);
    IOSSetModule(1, 6, IO_8AO_IOR, IO_LADDER);     // without a record
    IOSSetModule(1, 0, IO_8DO, IO_LADDER, inputs); // where the slave scanner is
    IOSAddMIOPoint(1, 0, 0, IO_WHOLE_GROUP, IO_LADDER);
    // The module is really plugged, so it is left alone because of its missing record and not
    // because its slot is empty.
    rack->plug(1, 3, ModuleType::AO8_REMOTE);
    scan();
    // Counted after a first scan, which may still write. The five that follow must not write
    // anything.
    const std::uint64_t before = rack->writes();
    scan(5);
    EXPECT_EQ(rack->writes(), before);
    EXPECT_EQ(analogIn.failures, 0xFF);
}

} // namespace
