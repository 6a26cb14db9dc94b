// The stack as one of a pair. The test is the redundancy.

#include "../TestStack.h"

#include <HseNma/NmibImages.h>
#include <HseSmk/Partner.h>
#include <HseSmk/SmkImages.h>
#include <HseSmk/State.h>
#include <Redund/Redundancy.h>
#include <SoftAssertions.h>

using namespace hse;
using namespace hse::test;
using redund::PartnerCommand;

namespace {

// Records what the stack asks of its partner and what it answers, but does not reply by itself. So
// a test can look at the state in between and choose when and how the partner answers.
struct Pair : redund::Redundancy {
    bool primary = true, alone = false;
    // Holds the command that still waits for an answer; partnerAnswers() takes it out again.
    std::optional<PartnerCommand> asked;
    Datagram values;
    std::string answer; ///< to the partner

    redund::RedundancyRole role() const override {
        return primary ? redund::ACTIVE_RED : redund::STANDBY_RED;
    }
    bool RedundDeviceIsStandAlone() const override { return alone; }
    void askPartner(PartnerCommand command, Bytes bytes) override {
        asked = command;
        // The bytes are copied because Bytes is a view, and the tests look at them after the call
        // has returned.
        values.assign(bytes.begin(), bytes.end());
    }
    void answerPartner(PartnerCommand, std::uint32_t result, std::uint32_t reason) override {
        answer = std::to_string(result) + "/" + std::to_string(reason);
    }
};

struct PartnerTest : StackTest {
    static inline Pair pair;

    void SetUp() override {
        // The pair has to be connected before the stack starts, so that it comes up as one of two.
        redund::connect(pair);
        start();
    }

    /// What the host gets once the partner has answered.
    Received partnerAnswers(std::uint32_t result = 0, std::uint32_t reason = 0) {
        // Taking the command out makes a second call without a new request fail in value(),
        // instead of answering the same command twice.
        redund::answerStack(std::exchange(pair.asked, {}).value(), result, reason);
        return host.receive();
    }
    // Plays the partner's request and gives the stack's thread a tick to handle it. The answer is
    // emptied on the way out, so one left from an earlier step cannot pass for a new one.
    static std::string partnerAssigns(std::uint16_t index) {
        RedundLocalSetAssignInfoReq({LAN_REDUNDANCY_PORT, 5000, index, 0, 256, 0, TAG});
        RTOS_Sleep(1);
        return std::exchange(pair.answer, "");
    }
    Received query(sm_query_type type, std::uint32_t element = 0) {
        return askSmk(SM_FIND_TAG_QUERY, bytesOf(SFindTagQueryMsgPar{type, {}, element, TAG}));
    }
};

TEST_F(PartnerTest, ThePrimaryWaitsForItsPartnerAndGoesOnWithoutIt) {
    Host annunciations({ownGroup(), ANNUNCIATION_PORT});
    // The host gets no reply yet, because the assignment goes to the partner first.
    EXPECT_FALSE(assign());
    // Port 0x0E26 = 3622, repeat time 0x1388 = 5000, index 7, maximum index 0x0100 = 256, and the
    // first four letters of the tag, TANK.
    EXPECT_EQ(Datagram(pair.values.begin(), pair.values.begin() + 17),
              hex("0E26 00001388 0007 0000 0100 00 54414E4B"));
    EXPECT_FALSE(askSmk(SM_IDENTIFY));
    const Received between = askSmk(SM_AUD_IDENTIFY);
    EXPECT_EQ(between.service(), 0x0983);
    EXPECT_EQ(between.params<SDevAnnunMsgPar>().stateCode, 10);
    // 20000 is more than the 15000 between two annunciations of an unassigned device, so the
    // silence is no accident of timing.
    EXPECT_FALSE(annunciations.receive(20000));
    EXPECT_EQ(partnerAnswers().outcome(), "ok");

    EXPECT_FALSE(askSmk(SM_CLEAR_ASSIGNMENT_INFO,
                        bytesOf(SClearAssignReqMsgPar{assignment().deviceId, TAG})));
    EXPECT_EQ(smkState(), SmkState::NoTagUnSynch);
    const ExpectedSoftAssertions expected;
    // A partner that times out does not hold the module back: the host's request is still
    // confirmed and the assignment is gone.
    EXPECT_EQ(partnerAnswers(redund::COMMAND_FAILED, redund::TIMED_OUT).outcome(), "ok");
    EXPECT_EQ(identify().stateCode, 2);
}

TEST_F(PartnerTest, ASwitchOverAppliesNothingAndIsConfirmedOnlyWhenItHappened) {
    assign();
    partnerAnswers();
    auto wanted = assignment();
    wanted.redundancyState = D3_SECONDARY;
    // A marker: had the switch-over applied the assignment, identify() would show 2000 at the end
    // and not the former 5000.
    wanted.repeatTime = 2000;
    assign(wanted);
    EXPECT_EQ(pair.asked, PartnerCommand::SwitchOver);
    EXPECT_EQ(identify().stateCode, 4) << "hosts find the ACTIVE all the time";
    EXPECT_TRUE(query(PD_TAG_QUERY));
    // This assignment waits behind the switch-over. It is put to the partner once the first
    // request has been refused, and the second partnerAnswers() below confirms it.
    EXPECT_FALSE(assign()) << "one after the other";
    redund::answerStack(PartnerCommand::SetAssignment, 0, 0); // to an earlier request, too late
    EXPECT_FALSE(host.receive());
    EXPECT_EQ(partnerAnswers(redund::COMMAND_FAILED, redund::NOT_SYNCHRONISED).outcome(), "5/4/25");
    EXPECT_EQ(partnerAnswers().outcome(), "ok") << "the assignment that has waited";
    assign(wanted);
    // The role changes before the partner's answer arrives, so the stack finds the switch-over
    // done and confirms it.
    pair.primary = false;
    EXPECT_EQ(partnerAnswers().outcome(), "ok");
    EXPECT_EQ(identify().repeatTime, 5000u);
    EXPECT_EQ(identify().redundancyState, 10);
}

TEST_F(PartnerTest, ItsIndexIsTheAssignedOneOrTheNextAndChangesOnlyWithTheAssignedOne) {
    enum Place { PRIMARY, SECONDARY, ALONE };
    // An assigned index that one of the pair already has moves nothing. A new one goes to the
    // primary, and the next higher one to the secondary. With 6 and 7 in the pair, assigning 7
    // leaves the secondary at 6, while 8 makes it 9. Without a partner the assigned index is taken
    // as it is, so 8 replaces 9. The steps build on each other, so their order matters.
    const struct {
        const char* what;
        Place place;
        std::uint16_t assigned, own;
    } steps[] = {
        {"the first one", PRIMARY, 7, 7},
        {"another one", PRIMARY, 6, 6},
        {"after a change of roles", SECONDARY, 6, 6},
        {"the ACTIVE's own", SECONDARY, 7, 6},
        {"another one", SECONDARY, 8, 9},
        {"after a change of roles", PRIMARY, 8, 9},
        {"its own", PRIMARY, 9, 9},
        {"still after that", PRIMARY, 8, 9},
        {"its own without a partner", ALONE, 9, 9},
        {"the assigned one without a partner", ALONE, 8, 8},
        {"with a new partner", PRIMARY, 9, 9},
    };
    for (const auto& step : steps) {
        pair.primary = step.place != SECONDARY;
        pair.alone = step.place == ALONE;
        auto wanted = assignment();
        wanted.deviceIndex = step.assigned;
        // A primary is assigned by the host and needs its partner's answer; a secondary gets the
        // index from its partner.
        if (pair.primary) {
            assign(wanted);
            partnerAnswers();
        } else {
            partnerAssigns(step.assigned);
        }
        EXPECT_EQ(identify().deviceIndex, step.own) << step.what << ", assigned " << step.assigned;
    }
}

TEST_F(PartnerTest, TheSecondaryObeysItsPartnerOnly) {
    pair.primary = false;
    // A host's assignment is refused at once, without asking the partner.
    EXPECT_EQ(assign().outcome(), "5/4/25");
    EXPECT_EQ(partnerAssigns(0), "5/20");
    EXPECT_EQ(partnerAssigns(7), "0/0");
    EXPECT_EQ(identify().deviceIndex, 8);
    // The tag is the same in both devices, so the secondary keeps quiet on the plain tag query and
    // answers the one for secondaries. Its index is its own, 8 for an assigned 7.
    EXPECT_FALSE(query(PD_TAG_QUERY));
    EXPECT_TRUE(query(SECONDARY_PD_TAG_QUERY));
    EXPECT_TRUE(query(DEVICE_INDEX_QUERY, 8));

    const SLanInformation information{.maxSeqNumDiff = 9, .diagMsgInterval = 500, .agingTime = 500};
    EXPECT_EQ(host.ask(request(LAN_PUT_INFORMATION, bytesOf(information)), 3622).outcome(),
              "6/3/1");
    // The change that was refused to the host is accepted from the partner and reaches the
    // non-volatile parameters.
    RedundLocalLanPutInfReq({3, 0, 700, 9000});
    EXPECT_EQ(pair.answer, "0/0");
    EXPECT_EQ(sNonVolRedSmParams.information.diagMsgInterval, 700u);

    RedundLocalClearAssignInfoReq();
    RTOS_Sleep(1);
    EXPECT_EQ(identify().stateCode, 2);
}

TEST_F(PartnerTest, AfterASynchronisationTheSecondaryHasThePrimarysAttributes) {
    pair.primary = false;
    Host annunciations({ownGroup(), ANNUNCIATION_PORT});
    RedundantDeviceIsSynchronizingInd();
    EXPECT_FALSE(annunciations.receive(20000));

    // The Bk structures play what the primary has sent; the restore carries them into the module's
    // own data.
    sNmCharacteristicsBk = sNmCharacteristics;
    sNonVolListHeaderBk = sNonVolListHeader;
    // The counter of 99 must not be taken over: the annunciation below shows 0, while the repeat
    // time of 3000 does arrive.
    sNonVolSmkAttribsBk = {.hse_repeatTime = 3000, .stateCounter = 99};
    sNonVolRedSmParamsBk = {4000, 64, 7};
    EXPECT_TRUE(RestoreHseDatabaseIntoSecondaryDevice(HseRestore::SteadyState));
    odUpdatePdTag(TAG);
    RedundDeviceIsSynchronizedInd();
    const auto device = annunciations.receive().params<SDevAnnunMsgPar>();
    EXPECT_EQ(device.stateCode, 4);
    EXPECT_EQ(device.repeatTime, 3000u);
    EXPECT_EQ(device.stateCounter, 0u);
    // An answer on port 4000 shows that the restored port is in use and not merely stored.
    EXPECT_TRUE(host.ask(request(LAN_GET_INFORMATION), 4000));

    RestartHSEAnnunciation();
    EXPECT_TRUE(annunciations.receive());
}

TEST_F(PartnerTest, TheSecondaryTakesTheIndexThatItsPartnerHasNot) {
    pair.primary = false;
    // With 7 assigned, the secondary takes 8 if the partner has 7, and 7 if the partner has 8. An
    // index of 0 stays 0 and is not raised to 1.
    for (const auto& [assigned, partners, own] : {std::array{7, 7, 8}, {7, 8, 7}, {0, 0, 0}}) {
        sNonVolRedSmParamsBk.deviceIndex = static_cast<std::uint16_t>(assigned);
        sDeviceIdentificationBk.deviceIndex = static_cast<std::uint16_t>(partners);
        RestoreHseDatabaseIntoSecondaryDevice(HseRestore::StartUp);
        EXPECT_EQ(sDeviceIdentification.deviceIndex, own);
    }
}

TEST_F(PartnerTest, WhileItSynchronisesTheSecondaryRefusesItsPartnerAtOnce) {
    pair.primary = false;
    RedundantDeviceIsSynchronizingInd();
    // The request is turned down with an answer and not kept until the synchronisation ends, so
    // the partner does not wait in vain.
    EXPECT_EQ(partnerAssigns(7), "1/2");
    RedundLocalClearAssignInfoReq();
    EXPECT_EQ(pair.answer, "1/2");
}

TEST_F(PartnerTest, ARequestThatASynchronisationOvertakesIsAnswered) {
    assign();
    // The synchronisation settles the request that still waits for the partner, so the host is
    // confirmed now. The partner's late answer must not give it a second reply.
    RedundDeviceIsSynchronizedInd();
    EXPECT_EQ(host.receive().outcome(), "ok");
    EXPECT_FALSE(partnerAnswers());
    EXPECT_EQ(identify().pdTag, TAG);
}

} // namespace
