// The lists and the NM characteristics: as hosts see them, as they are stored, and on a STANDBY.

#include "Device.h"
#include <Platform/Persistency.h>

#include <SoftAssertions.h>

namespace hse::test {
namespace {

// Entries are written and read through `HseNmibAccess`, by object index, and then compared with
// the stored images, the publications that hosts receive, or the bytes of the file.
class NmibTest : public DeviceTest {
protected:
    static std::string header(std::uint32_t odIndex) {
        const auto record = read<ListRecord>(odIndex);
        return digits(bytesOf(record));
    }
    void configurePublisher() {
        ASSERT_EQ(write(SESSION, sessionEntry(SessionKind::Publisher, one.address)), "ok");
        ASSERT_EQ(write(VCR, vcrEntry(VcrKind::LocalPublisher)), "ok");
    }
    /// The number of the message that a publication brings the host; 0 for none.
    static std::uint32_t published(FmsHost& to, std::uint32_t vcr = VCR) {
        FbapHseInformationReportReq({vcr, 1234, hex("AB")});
        return to.hear().empty() ? 0 : to.last.pdu().trailer.messageNumber.get();
    }
};

TEST_F(NmibTest, AHeaderCountsItsEntriesAndClearsThem) {
    // The fields are a revision, the number of writes, the lowest entry in use, the lowest free
    // one, the capacity and the number in use. 0x2BD is 701 and 0x3F is 63, so the sessions reach
    // from 701 to 763.
    EXPECT_EQ(header(700), "0001000000000000000002BD0000003F00000000");
    EXPECT_EQ(header(1300), "000100000000000000000515000000C100000000");
    const SSessionEpEntry entry = sessionEntry(SessionKind::Publisher, one.address);
    const std::uint32_t revision = sNmCharacteristics.nmibRevision;
    ASSERT_EQ(write(703, entry), "ok");
    EXPECT_EQ(header(700), "00010001000002BF000002BD0000003F00000001");
    EXPECT_EQ(sNmCharacteristics.nmibRevision, revision + 1);
    EXPECT_EQ(read<SSessionEpEntry>(703).state, EntryState::Open);
    EXPECT_EQ(read<SSessionEpEntry>(703).transport, SessionTransport::Udp);

    // Entry 703 is written a second time: 1 + 63 writes give 0x40, though only 0x3F entries are in
    // use. With the list full, the lowest free entry is 0.
    for (std::uint32_t odIndex = 701; odIndex <= 763; ++odIndex)
        ASSERT_EQ(write(odIndex, entry), "ok");
    EXPECT_EQ(header(700), "00010040000002BD000000000000003F0000003F");
    // An empty record frees its entry. That is one more write, 0x41, and 702 (0x2BE) becomes the
    // lowest free entry.
    ASSERT_EQ(write(702, SSessionEpEntry{}), "ok");
    EXPECT_EQ(write(700, ListRecord{.configured = 1}), "6/5");
    EXPECT_EQ(header(700), "00010041000002BD000002BE0000003F0000003E");

    // A header with no entries in use clears the list: the revision rises to 2 and the writes
    // start again from 0. The capacity of 9 is ignored and stays 63.
    EXPECT_EQ(write(700, ListRecord{.capacity = 9}), "ok");
    EXPECT_EQ(header(700), "0002000000000000000002BD0000003F00000000");
    EXPECT_EQ(digits(bytesOf(sNonVolListHeader.sessions)), header(700));
    EXPECT_EQ(digits(bytesOf(sNonVolSessions)), digits(bytesOf(SessionImages{})));
}

TEST_F(NmibTest, OnlyWholeRecordsOfTheListsAreServed) {
    std::array<std::uint8_t, 100> room;
    ByteWriter value(room);
    // These lie just outside the lists, such as 764 after 763 and 1494 after 1493, or in gaps
    // between them.
    for (const std::uint32_t odIndex : {699, 764, 800, 906, 1101, 1494, 1507, 1701})
        EXPECT_EQ(text(HseNmibAccess(odIndex, 0, value)), "5/5") << odIndex;
    for (const std::uint32_t odIndex : {600, 700, 701, 1301}) {
        // Subindex 3 is refused for reading and writing alike, and a record of 4 bytes is too
        // short for the whole entry.
        EXPECT_EQ(text(HseNmibAccess(odIndex, 3, value)), "6/10") << odIndex;
        EXPECT_EQ(write(odIndex, be32{0}, 3), "6/10") << odIndex;
        EXPECT_EQ(write(odIndex, be32{0}), "6/8") << odIndex;
    }
    // A refused read must leave nothing in the buffer.
    EXPECT_EQ(value.size(), 0u);
    // Two answers joined: "6/3" twice, as hosts may not write the automatic entries. The next line
    // joins "5/4" twice, for statistics indexes that do not exist.
    EXPECT_EQ(write(901, SSessionEpEntry{}) + write(1506, SHseVcrEntry{}), "6/36/3");
    EXPECT_EQ(write(701, be32{1101}, 15) + write(1301, be32{1701}, 8), "5/45/4");
    EXPECT_EQ(header(1100), "0001" + std::string(36, '0'));
}

TEST_F(NmibTest, AnIncompleteSessionIsRefused) {
    using enum SessionKind;
    // Each case spoils one field of a complete entry; the last three spoil nothing, because the
    // kind itself is refused. 1461 is one more than the largest buffer.
    const struct {
        SessionKind kind;
        void (*spoil)(SSessionEpEntry&);
        const char* answer = "4/4";
    } cases[] = {
        {Publisher, [](auto& entry) { entry.remotePort = 0; }},
        {Publisher, [](auto& entry) { entry.remoteAddress = {}; }},
        {Publisher, [](auto& entry) { entry.maxBufferSize = 1461; }},
        {ReportSource, [](auto& entry) { entry.options = 0; }},
        {ReportSink, [](auto& entry) { entry.maxBufferSize = 0; }},
        {Subscriber, [](auto& entry) { entry.fixedWord = 0; }},
        {Publisher, [](auto& entry) { entry.statisticsIndex = 1101; }, "5/4"},
        {Client, [](auto&) {}},
        {Server, [](auto&) {}},
        {SessionKind{7}, [](auto&) {}},
    };
    for (const auto& [kind, spoil, answer] : cases) {
        SSessionEpEntry entry = sessionEntry(kind, {ownAddress(0), 4090});
        spoil(entry);
        EXPECT_EQ(write(SESSION, entry), answer) << digits(bytesOf(entry));
    }
    // Refused writes leave no trace: the count of writes is still 0 and 701 is still free.
    EXPECT_EQ(header(700), "0001000000000000000002BD0000003F00000000");
}

TEST_F(NmibTest, AVcrMustBeOfAConfiguredKindAndComplete) {
    using enum VcrKind;
    // Which fields are needed depends on the kind: a publisher does without a remote address but
    // needs an FDA address, and a report sink the other way round. Session 764 is one past the
    // last. The accepted cases come last, so the refused ones meet an empty entry.
    const struct {
        VcrKind kind;
        void (*spoil)(SHseVcrEntry&);
        const char* answer;
    } cases[] = {
        {H1Client, [](auto&) {}, "5/5"},
        {H1Nma, [](auto&) {}, "5/5"},
        {LocalClient, [](auto&) {}, "5/5"},
        {LocalServer, [](auto&) {}, "5/5"},
        {VcrKind{14}, [](auto&) {}, "5/5"},
        {H1Server, [](auto&) {}, "4/4"},
        {LocalPublisher, [](auto& entry) { entry.FdaAddress = 0; }, "4/4"},
        {LocalPublisher, [](auto& entry) { entry.RelatedSession = 764; }, "4/4"},
        {LocalReportSource, [](auto& entry) { entry.VcrUserId = 0; }, "4/4"},
        {LocalSubscriber, [](auto& entry) { entry.FdaAddress = 0; }, "4/4"},
        {ReportSink, [](auto& entry) { entry.RemoteAddress = {}; }, "4/4"},
        {LocalPublisher, [](auto& entry) { entry.StatisticsIndex = 1701; }, "5/4"},
        {LocalPublisher, [](auto& entry) { entry.RemoteAddress = {}; }, "ok"},
        {ReportSink, [](auto& entry) { entry.FdaAddress = 0; }, "ok"},
        {H1ReportSink, [](auto& entry) { entry.FdaAddress = 0; }, "ok"},
    };
    for (const auto& [kind, spoil, answer] : cases) {
        SHseVcrEntry entry = vcrEntry(kind);
        spoil(entry);
        EXPECT_EQ(write(VCR, entry), answer) << digits(bytesOf(entry));
    }
}

TEST_F(NmibTest, TheNmCharacteristicsKeepWhatIsFixedAndRefuseWhatIsOutOfRange) {
    EXPECT_EQ(write(600, SNmCharacteristics{.maxOutstanding = 51}), "4/1");
    EXPECT_EQ(write(600, SNmCharacteristics{.element11 = 3}), "6/5");
    EXPECT_EQ(write(600, SNmCharacteristics{.element13 = 4}), "6/5");
    std::array<std::uint8_t, sizeof(SNmCharacteristics)> twos;
    // With each byte set to 2, the fields that a write cannot change stand out when read back.
    // `maxOutstanding` has to be set apart, since 0x02020202 is far above its limit of 50 (0x32).
    twos.fill(2);
    auto record = std::bit_cast<SNmCharacteristics>(twos);
    record.maxOutstanding = 50;
    ASSERT_EQ(write(600, record), "ok");
    // The first word was written as 02020202 and reads 02020203, because the write itself counts
    // as a change.
    EXPECT_EQ(digits(bytesOf(read<SNmCharacteristics>(600))),
              "020202030100E002" + std::string(24, '0') +
                  "0202020200000000803C948002020202000000000000003202020200");
}

TEST_F(NmibTest, RestoringDefaultsEndsEverythingButKeepsTheAddresses) {
    configurePublisher();
    other.connectAsConfigurator();
    // Leaves a request outstanding, so the restore has to end a VCR that is in the middle of work.
    EXPECT_EQ(other.read(), "");
    ASSERT_EQ(write(600, SNmCharacteristics{.guardBand = 9}), "ok");
    const IpField address = aaulLocalIpAddressArray[1];

    _theNma->RestoreDefaults();
    EXPECT_EQ(other.hear(), "abort 1501 Restore Defaults");
    EXPECT_EQ(published(one), 0u);
    for (const NmibList list :
         {CONFIGURED_SESSIONS, AUTOMATIC_SESSIONS, CONFIGURED_VCRS, AUTOMATIC_VCRS})
        EXPECT_EQ(inUse(list), 0u) << list.header;
    EXPECT_EQ(digits(bytesOf(sNmCharacteristics)), digits(bytesOf(SNmCharacteristics{})));
    EXPECT_FALSE(_theNma->IsConfiguratorActive());
    EXPECT_EQ(aulOperationIpAddress.ipv4, ownAddress(0));
    EXPECT_EQ(aaulLocalIpAddressArray[1], address);
}

TEST_F(NmibTest, AStandbyTakesOverTheEntriesThatDiffer) {
    configurePublisher();
    // The second publisher has a session of its own, which the takeover below must not touch.
    SHseVcrEntry second = vcrEntry(VcrKind::LocalPublisher);
    second.RelatedSession = SESSION + 1;
    ASSERT_EQ(write(SESSION + 1, sessionEntry(SessionKind::Publisher, one.address)), "ok");
    ASSERT_EQ(write(VCR + 1, second), "ok");
    EXPECT_EQ(published(one, VCR + 1), 1u);

    sNmCharacteristicsBk = {.nmibRevision = 99};
    sNonVolListHeaderBk = sNonVolListHeader;
    sNonVolSessionsBk = sNonVolSessions;
    sNonVolVcrsBk = sNonVolVcrs;
    // Only the entry changes while its header stays equal, so comparing headers would miss it. The
    // new remote gets message 1 from a reopened session; the other publisher goes on with 2.
    sNonVolSessionsBk[0].remoteAddress.ipv4 = other.address.ip;
    sNonVolSessionsBk[0].remotePort = other.address.port;
    ASSERT_TRUE(_theNma->UpdateSecondaryDevice());
    EXPECT_EQ(published(other), 1u) << "though the headers were the same";
    EXPECT_EQ(published(one, VCR + 1), 2u) << "undisturbed";

    sNonVolVcrsBk[0] = {};
    // One VCR is left in use: the lowest used is VCR + 1, and the lowest free is the VCR just
    // cleared.
    sNonVolListHeaderBk.vcrs = {1, 7, VCR + 1, VCR, CONFIGURED_VCRS.capacity, 1};
    ASSERT_TRUE(_theNma->UpdateSecondaryDevice());
    EXPECT_EQ(published(other), 0u);
    EXPECT_EQ(digits(bytesOf(sNmCharacteristics)), digits(bytesOf(sNmCharacteristicsBk)));
    EXPECT_EQ(digits(bytesOf(sNonVolListHeader)), digits(bytesOf(sNonVolListHeaderBk)));
    EXPECT_EQ(digits(bytesOf(sNonVolSessions)), digits(bytesOf(sNonVolSessionsBk)));
    EXPECT_EQ(digits(bytesOf(sNonVolVcrs)), digits(bytesOf(sNonVolVcrsBk)));

    // 64 entries do not match the device's 63, and the whole update is refused.
    sNonVolListHeaderBk.sessions.capacity = 64;
    EXPECT_FALSE(_theNma->UpdateSecondaryDevice());
}

TEST_F(NmibTest, AChangeIsStoredInItsPlaceAndABadRecordIsNoticed) {
    RTOS_Sleep(2000); // what the start has changed is saved
    configurePublisher();
    RTOS_Sleep(1000);
    std::vector<std::uint8_t> file(18'520);
    // Reads past the 9 bytes of the signature; the second read overwrites them, so the offsets
    // below count from the first record.
    ASSERT_TRUE(InitiateRead() && ReadSegment(file.data(), sizeof "HSE 02.00" - 1));
    ASSERT_EQ(ReadSegment(file.data(), 18'520), 18'520u);
    TerminateRead();
    const auto at = [&](std::size_t offset, std::size_t length) {
        return digits(Bytes(file).subspan(offset, length));
    };
    // Each record has a head of 16 bytes with four letters and the object index; here "NMCH" and
    // 0x258, which is 600.
    EXPECT_EQ(at(0, 16), "4E4D4348000002580000000000000000");
    EXPECT_EQ(at(64, 36), "5345534C000002BC0000000000000000" + header(700));
    EXPECT_EQ(at(100, 108),
              "53455320000002BD0000000000000000" + digits(bytesOf(sNonVolSessions[0])));
    // 63 sessions of 108 bytes follow offset 100: 100 + 6804 = 6904. The 193 VCRs start 36 bytes
    // later at 6940 with 60 bytes each, so the last, 1493 (0x5D5), is at 6940 + 192 * 60 = 18460.
    EXPECT_EQ(at(6904, 8), "5643524C00000514");
    EXPECT_EQ(at(18'460, 8), "56435220000005D5");

    // Writes the records without the signature, because `GetConfig` reads on from where the file
    // stands and here begins at its start. The change is made in a copy, so each call spoils one
    // byte only.
    const auto loadsWith = [&](std::size_t offset, std::uint8_t byte) {
        auto changed = file;
        changed[offset] = byte;
        EXPECT_TRUE(InitiateWrite() && WriteSegment(changed.data(), 18'520) && TerminateWrite() &&
                    InitiateRead());
        const bool loaded = CNmaAgent::GetConfig();
        TerminateRead();
        return loaded;
    };
    // One soft assertion for each of the five refused files; the sixth loads without any.
    const ExpectedSoftAssertions badRecords(5);
    EXPECT_FALSE(loadsWith(16 + 5, 1)) << "FMS over TCP";
    EXPECT_FALSE(loadsWith(16 + 43, 51)) << "outstanding requests";
    // The head of the session list ends at 80, and byte 15 after it is the low byte of the
    // capacity, 63 in a valid file.
    EXPECT_FALSE(loadsWith(80 + 15, 64)) << "capacity";
    EXPECT_FALSE(loadsWith(100 + 4 * 108 + 7, 0xC2)) << "706 in the place of 705";
    EXPECT_FALSE(loadsWith(18'460, 'X'));
    // A changed value in a well-formed record is accepted: the low byte of the first VCR's FDA
    // address turns 0x12345 into 0x12346, which proves that the values come from the file.
    EXPECT_TRUE(loadsWith(6940 + 16 + 7, 0x46));
    EXPECT_EQ(sNonVolVcrs[0].FdaAddress, 0x12346u);
}

} // namespace
} // namespace hse::test
