// The persistency file: what is in it, when it is written, and what a start makes of it.

#include "../TestStack.h"

#include "stack/Ean.h"
#include <CommLib/Persistence.h>
#include <HseSmk/Partner.h>
#include <Platform/Persistency.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Traceback.h>
#include <SoftAssertions.h>

using namespace hse;
using namespace hse::test;

namespace {

// The SMK's record follows the 9 bytes "HSE 02.00" and the 18520 bytes of the lists and NM
// characteristics: 9 + 18520 = 18529. After its head of 16 bytes come three words, the repeat time
// first, and then the redundancy parameters.
constexpr std::size_t SMK_RECORD = 18529;
constexpr std::size_t REPEAT_TIME = SMK_RECORD + 16;
constexpr std::size_t PARAMETERS = REPEAT_TIME + 12;

// `leave` lays down the file of an earlier life, which has to happen before `start` reads it;
// `stored` looks into the file directly, past the stack's own loading.
struct StoredConfigurationTest : StackTest {
    // Nothing compares offset + count with what was read, so the caller must stay inside the file.
    // If nothing can be read the result is empty.
    static Datagram stored(std::size_t offset, std::size_t count) {
        Datagram file(20480);
        file.resize(InitiateRead() ? ReadSegment(file.data(), 20480) : 0);
        TerminateRead();
        return file.empty() ? file : Datagram(&file[offset], &file[offset + count]);
    }

    /// An earlier life left a tag, index 7, and a file with these bytes changed.
    static void leave(std::initializer_list<std::pair<std::size_t, const char*>> changes) {
        // The stack itself writes a complete file first and the changes are then laid over it as
        // raw bytes, so a test names only the offsets and hex digits that differ.
        CEan::InitConfig();
        odUpdatePdTag(TAG);
        sDeviceIdentification.deviceIndex = 7;
        sNonVolRedSmParams = {LAN_REDUNDANCY_PORT, 256, 7};
        InitiateWrite();
        CEan::Hse_WriteSegment();
        TerminateWrite();
        Smk::InitConfig();
        Datagram file = stored(0, 20000);
        for (const auto& [offset, bytes] : changes)
            std::ranges::copy(hex(bytes), &file[offset]);
        InitiateWrite();
        WriteSegment(file.data(), 20000);
        TerminateWrite();
    }
};

TEST_F(StoredConfigurationTest, AChangeIsInTheFileWithinASecondAndBeforeAReset) {
    startOperational();
    // Ten changes 99 ms apart take 990 ms. The file has to be there by then, although the changes
    // never pause for as long as 100 ms.
    for (int change = 0; change < 10; ++change) {
        SetContextChanging();
        RTOS_Sleep(99);
    }
    EXPECT_EQ(stored(0, 17), hex("48534520 30322E3030 4E4D4348 00000258"));
    EXPECT_EQ(stored(SMK_RECORD, 36), hex("534D4B20 00000000 00000000 00000000"
                                          "00001388 00000006 00000000 0E26 0100 0007 0000"));
    // Lets the earlier changes reach the file, so that the 00 below shows a new value still
    // waiting in memory and the 09 shows what `savePersistencyNow` adds.
    RTOS_Sleep(1000);

    const SLanInformation information{.maxSeqNumDiff = 9, .diagMsgInterval = 500, .agingTime = 500};
    host.ask(request(LAN_PUT_INFORMATION, bytesOf(information)), LAN_REDUNDANCY_PORT);
    EXPECT_EQ(stored(PARAMETERS + 12, 1), hex("00"));
    savePersistencyNow();
    EXPECT_EQ(stored(PARAMETERS + 12, 1), hex("09"));
}

TEST_F(StoredConfigurationTest, AStartGoesOnWithTheAssignmentAndTheEntitysDefaults) {
    Host diagnostics({ownGroup(), LAN_REDUNDANCY_PORT});
    leave({{REPEAT_TIME + 8, "03"}});
    EXPECT_TRUE(start());
    const SDevAnnunMsgPar device = identify();
    EXPECT_EQ(device.stateCode, 4);
    EXPECT_EQ(device.maxDeviceIndex, 256);
    EXPECT_EQ(device.duplicateState, DUPLICATE_DEVICE_INDEX) << "the tag is checked anew";
    EXPECT_EQ(diagnostics.receive(1001).params<SDiagnosticMsgPar>().interval, 1000u);
}

TEST_F(StoredConfigurationTest, WhatTheFileHasNotYetFromThePartnerIsTakenBackAsAWhole) {
    leave({});
    // The partner's values differ from the stored ones throughout, 512 against 256 and 300 against
    // 7, so a mixture of the two sets would show after the start.
    sNonVolRedSmParamsBk = {LAN_REDUNDANCY_PORT, 512, 300};
    ASSERT_TRUE(RestoreHseDatabaseIntoSecondaryDevice(HseRestore::StartUp));
    odUpdatePdTag(padded<32>("PARTNER"));
    sDeviceIdentification.deviceIndex = 301;
    EXPECT_TRUE(start()); // after a power loss
    EXPECT_EQ(identify().pdTag, TAG);
    EXPECT_EQ(identify().deviceIndex, 7);
    EXPECT_EQ(identify().maxDeviceIndex, 256);
}

TEST_F(StoredConfigurationTest, AttributesOutOfRangeAreToldAndDoNoHarm) {
    Host annunciations({ownGroup(), ANNUNCIATION_PORT});
    // The highest device index becomes 0xFFF0, which is 65520, and the repeat time becomes 1.
    leave({{REPEAT_TIME, "00000001"}, {PARAMETERS + 2, "FFF0"}});
    {
        // The inner block ends the life of `expected` straight after the start, so later soft
        // assertions are not covered by it.
        const ExpectedSoftAssertions expected;
        start();
    }
    const auto device = annunciations.receive().params<SDevAnnunMsgPar>();
    EXPECT_EQ(device.repeatTime, 1u);
    EXPECT_EQ(device.checkBits, 1 | 2);
    // The repeat time of 1 is announced as it was stored, yet the next annunciation comes only 990
    // to 1010 ms later.
    EXPECT_FALSE(annunciations.receive(990));
    EXPECT_TRUE(annunciations.receive(20));
    EXPECT_EQ(host.ask(request(LAN_GET_STATISTICS), LAN_REDUNDANCY_PORT).pdu().header.length, 108u);
}

TEST_F(StoredConfigurationTest, TheLocalTimeIsThereBeforeTheStackRuns) {
    // A second has 32000 units, so this is three hours back and 12 o'clock GMT becomes 9 o'clock,
    // without any `start`.
    sSyncAndScheduling.localTimeDifference = -3 * 3600 * 32000;
    SetRtcTmTimeGmt({.hours = 12, .day = 1, .year = 130});
    useKeptLocalTime();
    RtcTime local;
    GetRtcTmTimeLocal(&local);
    EXPECT_EQ(local.hours, 9);
}

struct BadRecordTest : StoredConfigurationTest, testing::WithParamInterface<std::size_t> {};

// One byte is enough: '1' at offset 8 makes the version 02.01, and at 548 it turns the session
// index 0x2C1 into 0x231. The highest index of 512, not the stored 256, shows that the file was
// dropped.
TEST_P(BadRecordTest, DiscardsTheWholeFile) {
    leave({{GetParam(), "31"}});
    const ExpectedSoftAssertions badRecord(GetParam() == SMK_RECORD ? 0 : 1);
    EXPECT_FALSE(start());
    EXPECT_EQ(identify().maxDeviceIndex, 512);
    EXPECT_EQ(identify().pdTag, TAG);
    bool recorded = false;
    // Other events may be recorded as well, so the whole chain is searched until no index follows.
    for (std::optional event = GetFirstTraceBackIdx(); event; event = GetNextTraceBackIdx(*event))
        recorded |= GetTraceBack(*event).file == std::string("HSE PST RD ERR");
    EXPECT_TRUE(recorded);
}

// The signature, the version, the index of the fifth session, the SMK's record.
INSTANTIATE_TEST_SUITE_P(At, BadRecordTest, testing::Values(0, 8, 109 + 4 * 108 + 7, SMK_RECORD));

} // namespace
