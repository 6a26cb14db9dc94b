// Connections with a VFD: Initiate, the services, the right to change the device, and aborts.

#include "Device.h"

namespace hse::test {
namespace {

using ServerVcrTest = DeviceTest;

TEST_F(ServerVcrTest, InitiateGivesAnAddressThatAnswersIdleAndIdentify) {
    ASSERT_EQ(one.open(), "ok");
    one.send(FMS_INITIATE, 1,
             bytesOf(InitiateParameters{ConnectOption::VfdReference, {}, 0xFFFF, TAG}));
    // The answer already carries the new VCR, 0x5DD or 1501, as its address, where the request had
    // named the VFD.
    EXPECT_EQ(one.receive(), "01400DE0000005DD000000140001535600000007");
    one.sendRaw(hex("01400483000005DD0000001000000007"));
    EXPECT_EQ(one.receive(), "01400583000005DD0000001000000007");
    // The entry links the VCR 1501 with its session 901 (0x385) and the VFD reference 1.
    EXPECT_EQ(digits(bytesOf(read<SHseVcrEntry>(1501))),
              "0000000A000005DD0000038500000001" + std::string(40, '0') + "0000025800000000");

    ASSERT_EQ(one.ask(FMS_IDENTIFY, 1501), "ok");
    // Three fields of 32 bytes each: the first is filled up with zero bytes, the other two with
    // blanks.
    EXPECT_EQ(std::string(one.last.pdu().params.begin(), one.last.pdu().params.end()),
              "ZARN" + std::string(28, '\0') + "HOST STACK" + std::string(22, ' ') + "3.40" +
                  std::string(28, ' '));
}

TEST_F(ServerVcrTest, TheConnectOptionSaysWhatTheAddressNames) {
    // Options 0 and 4 are outside the known range. With a valid option, the codes tell an address
    // that names another node or link (6/13) from a VFD that does not exist (6/7/6).
    const struct {
        std::uint8_t option;
        std::uint32_t address;
        const char* answer;
    } refused[] = {
        {0, 1, "5/4/14"}, {4, 1, "5/4/14"}, {1, 0x10001, "6/13/8"}, {1, 0, "6/7/6"},
        {1, 2, "6/7/6"},  {2, 1, "6/13/8"}, {3, 0x10002, "6/13/8"}, {3, 0x0102, "6/13/9"},
        {3, 1, "6/7/6"},  {3, 3, "6/7/6"},
    };
    ASSERT_EQ(one.open(), "ok");
    for (const auto& [option, address, answer] : refused)
        EXPECT_EQ(one.initiate(ConnectOption{option}, address), answer)
            << +option << ' ' << address;

    // The function block VFD is reached by reference 1 and by ordinal 2. The shell records which
    // VFD a request was meant for, and the empty answer only means that it has not replied yet.
    for (const auto& [option, address, vfd] :
         {std::tuple{ConnectOption::VfdReference, 1, FUNCTION_BLOCK_VFD},
          {ConnectOption::NmaVfd, 0, MANAGEMENT_VFD},
          {ConnectOption::VfdOrdinal, 2, FUNCTION_BLOCK_VFD}}) {
        ASSERT_EQ(one.initiate(option, address), "ok");
        EXPECT_EQ(one.read(), "");
        EXPECT_EQ(shell.requests.back().vfd, vfd);
    }
    // This address is accepted on opening and fails only when a service is asked for.
    ASSERT_EQ(one.initiate(ConnectOption::NmaVfd, 0x0100), "ok");
    EXPECT_EQ(one.read(), "6/7/6") << "the management VFD of another node";
}

TEST_F(ServerVcrTest, AWrongInitiateOrASeventhLeavesNothingOpen) {
    ASSERT_EQ(one.open(), "ok");
    InitiateParameters params{.connectOption = ConnectOption::NmaVfd, .pdTag = TAG};
    EXPECT_EQ(one.ask(FMS_INITIATE, 0, bytesOf(params).first(39)), "5/2/4");
    params.pdTag[3] = 'k';
    EXPECT_EQ(one.ask(FMS_INITIATE, 0, bytesOf(params)), "6/5/3");
    // The wrong tag is still there, so the new code shows that the zero bytes are checked first.
    params.zero[2] = 1;
    EXPECT_EQ(one.ask(FMS_INITIATE, 0, bytesOf(params)), "5/4/11");
    EXPECT_EQ(inUse(AUTOMATIC_VCRS), 0u);

    // One session may hold all six automatic VCRs.
    for (std::uint32_t vcr = 1501; vcr <= 1506; ++vcr) {
        EXPECT_EQ(one.initiate(ConnectOption::NmaVfd, 0), "ok");
        EXPECT_EQ(one.vcr, vcr);
    }
    EXPECT_EQ(one.initiate(ConnectOption::NmaVfd, 0), "7/2/2");
}

TEST_F(ServerVcrTest, AnswersComeBackUnderTheInvokeIdsOfTheirRequests) {
    one.connect();
    one.sendRaw(hex("01400C82000005DD000000140000012C000000AA"));
    one.sendRaw(hex("01400C82000005DD000000140000012D000000BB"));
    EXPECT_EQ(one.hear(), "");
    // The shell answers in reverse order. Each answer must carry the invoke id of its own request,
    // so BB comes before AA.
    OdLocalRspPos(shell.requests.at(1).invokeId, hex("22"));
    OdLocalRspPos(shell.requests.at(0).invokeId, hex("11"));
    EXPECT_EQ(one.receive(), "01400D82000005DD0000001122000000BB");
    EXPECT_EQ(one.receive(), "01400D82000005DD0000001111000000AA");

    EXPECT_EQ(one.ask(0x0C85, one.vcr), "5/6/5");
    EXPECT_EQ(one.ask(0x0482, one.vcr), "5/1/5");
}

TEST_F(ServerVcrTest, OnlyTheConfiguratorChangesManagementAndNobodyAStandby) {
    one.connectAsConfigurator();
    other.connect();
    // On the function block VFD both hosts may write; both requests reach the shell, which leaves
    // them unanswered.
    EXPECT_EQ(one.write() + other.write(), "");
    EXPECT_EQ(shell.requests.size(), 2u);

    pair.standby = true;
    // A standby refuses writes even from the configurator but still passes on reads, which makes
    // the third request.
    EXPECT_EQ(one.write(), "6/3/1");
    EXPECT_EQ(other.write(), "6/3/1");
    EXPECT_EQ(other.read(), "");
    pair.standby = false;

    ASSERT_EQ(other.initiate(ConnectOption::NmaVfd, 0), "ok");
    // On the management VFD a host without the configurator's right is refused before the shell
    // sees anything, so the count stays at 3.
    for (const std::uint16_t service :
         {FMS_WRITE, FMS_WRITE_WITH_SUBINDEX, FMS_DOWNLOAD_SEGMENT, FMS_GENERIC_INITIATE_DOWNLOAD})
        EXPECT_EQ(other.ask(service, other.vcr), "6/3/1") << service;
    EXPECT_EQ(shell.requests.size(), 3u);
}

TEST_F(ServerVcrTest, AfterAnAbortALateAnswerReachesNobody) {
    one.connect();
    EXPECT_EQ(one.read(), "");
    EXPECT_EQ(one.ask(FMS_ABORT, one.vcr, bytesOf(SAbortReq{})), "");
    // The abort also gives up the open read, so it no longer counts against the session's limit.
    EXPECT_EQ(xactionManager.Outstanding(901), 0u);
    EXPECT_EQ(one.idle(), "6/7/5");

    other.connect();
    // The other host must get the same VCR index, or the late answer could not show that it is
    // matched to the old connection and not just to the index.
    ASSERT_EQ(other.vcr, one.vcr);
    OdLocalRspPos(shell.requests[0].invokeId);
    EXPECT_EQ(one.hear() + other.hear(), "");
}

TEST_F(ServerVcrTest, ASilentOneIsAbortedWhileItsSessionGoesOn) {
    OpenSessionParameters parameters = USUAL_SESSION;
    parameters.inactivityCloseTime = 5;
    ASSERT_EQ(one.open(parameters), "ok");
    ASSERT_EQ(one.initiate(ConnectOption::VfdReference, 1), "ok");
    // With a close time of 5 s the VCR is aborted after 3 s of silence, before its session would
    // end.
    EXPECT_EQ(one.receive(2990), "");
    EXPECT_EQ(one.receive(20), "01400C70000005DD00000024" +
                                   digits(bytesOf(padded<16>("VCR ICT Expired."))) +
                                   "0100000000000000");

    // Initiate works without another Open Session, so the session is still there.
    ASSERT_EQ(one.initiate(ConnectOption::VfdReference, 1), "ok");
    // Gaps of 2.5 s stay below the 3 s, so idle requests alone keep the connection open for 10 s.
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(one.hear(2500), "");
        EXPECT_EQ(one.idle(), "ok");
    }
}

TEST_F(ServerVcrTest, ClearingTheAutomaticListsSparesTheConfiguratorsWay) {
    other.connect();
    ASSERT_EQ(one.openAsConfigurator(), "ok");
    // VCR 1501 belongs to the other host, 1502 and 1503 to the configurator. Only 1503, its
    // connection with the management VFD, is spared, and it is the one that idle() uses here.
    ASSERT_EQ(one.initiate(ConnectOption::VfdReference, 1), "ok");
    ASSERT_EQ(one.initiate(ConnectOption::NmaVfd, 0), "ok");

    EXPECT_EQ(write(1500, ListRecord{}), "ok");
    EXPECT_EQ(other.hear(), "abort 1501 VCR LH Cleared.");
    EXPECT_EQ(one.hear(), "abort 1502 VCR LH Cleared.");
    EXPECT_EQ(one.idle(), "ok");
    EXPECT_EQ(read<ListRecord>(1500).firstConfigured, 1503u);

    // The other host's session outlived the clearing of the VCRs, so it can connect again.
    // Clearing the session list then ends it, and the configurator's session is the one left.
    ASSERT_EQ(other.initiate(ConnectOption::VfdReference, 1), "ok");
    EXPECT_EQ(write(900, ListRecord{}), "ok");
    EXPECT_EQ(other.hear(), "abort 1501 SES LH Cleared.");
    EXPECT_EQ(other.idle(), "");
    EXPECT_EQ(one.idle(), "ok");
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS), 1u);
}

} // namespace
} // namespace hse::test
