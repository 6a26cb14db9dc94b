// System management of a module that is alone, as hosts and other devices see it.

#include "../TestStack.h"

#include "smk/Smk.h"
#include "stack/Ean.h"
#include <CommLib/Lock.h>
#include <HseOd/ShellSide.h>
#include <Platform/Hardware.h>

#include <functional>

using namespace hse;
using namespace hse::test;

namespace {

// The tests call start() themselves. The listener is a member and so exists before that, which
// lets them catch the first annunciation.
struct SmkTest : StackTest {
    Host annunciations{{ownGroup(), ANNUNCIATION_PORT}};

    // The query goes to the group, as from a host that does not know the device's address, and the
    // reply comes back to the host's own port. The FDA address can be varied to test whom a query
    // concerns.
    Received query(sm_query_type type, const Tag& tag, std::uint32_t element = 0,
                   std::uint32_t fdaAddress = SMK_FDA_ADDRESS) {
        const SFindTagQueryMsgPar params{.queryType = type, .element = element, .tag = tag};
        host.send(request(SM_FIND_TAG_QUERY, bytesOf(params), fdaAddress), {ownGroup(), SM_PORT});
        return host.receive();
    }
    Received clear(const Tag& tag) {
        return askSmk(SM_CLEAR_ASSIGNMENT_INFO,
                      bytesOf(SClearAssignReqMsgPar{assignment().deviceId, tag}));
    }
    /// The milliseconds between two annunciations.
    std::uint32_t period() {
        // Old annunciations are thrown away first. The next one marks the start, and the ticks up
        // to its successor are the period. The limit of 60000 leaves room for the slowest period
        // expected here, 15000.
        annunciations.latest();
        annunciations.receive(60000);
        const std::uint32_t first = RTOS_GetTicks();
        annunciations.receive(60000);
        return RTOS_GetTicks() - first;
    }
};

Datagram head(const Received& received, std::size_t count) {
    Datagram bytes = received.bytes;
    // A datagram shorter than count is filled up with zeros, so a comparison fails instead of
    // reading past the end.
    bytes.resize(count);
    return bytes;
}

TEST_F(SmkTest, ANewDeviceAnnouncesItself) {
    start();
    const Received first = annunciations.receive();
    EXPECT_EQ(first.bytes.size(), 120u);
    // The third word is the whole length, 0x78 = 120 bytes. The options byte is 0, as an
    // annunciation answers nobody and carries no invoke id.
    EXPECT_EQ(head(first, 20), hex("01000810 00000002 00000078 02420600 00000200"));
    EXPECT_EQ(first.from.ip, ownAddress(0));
    const auto device = first.params<SDevAnnunMsgPar>();
    EXPECT_EQ(device.operationalAddress.ipv4, ownAddress(0));
    EXPECT_EQ(device.deviceId, std::to_array(aaucSmDevId));
    EXPECT_EQ(device.pdTag, BLANK_TAG);
    EXPECT_EQ(period(), 15000u);

    host.send(request(SM_IDENTIFY, {}, SMK_FDA_ADDRESS), {ownGroup(), SM_PORT});
    const Received identity = host.receive();
    EXPECT_EQ(identity.from, (Peer{ownAddress(0), SM_PORT}));
    // The answer to an identify request has the same parameters as the annunciation; header and
    // trailer differ, so they are left out.
    EXPECT_TRUE(std::ranges::equal(identity.pdu().params, first.pdu().params));
}

TEST_F(SmkTest, TakesItsAssignmentAndGivesItUp) {
    start();
    annunciations.latest();
    // Built by hand with an invoke id of its own, so that the reply can be compared byte by byte.
    // Its length is 12 + 8 + 4 = 24, or 0x18; 0x100 is 256, 0x1388 the repeat time of 5000, and
    // 0x11 comes back at the end.
    const Pdu set{{.options = WITH_INVOKE_ID, .service = SM_SET_ASSIGNMENT_INFO, .fdaAddress = 2},
                  {},
                  {.invokeId = 0x11}};
    EXPECT_EQ(host.ask(encoded({set.header, bytesOf(assignment()), set.trailer}), SM_PORT).bytes,
              hex("0140098E 00000002 00000018 00000100 00001388 00000011"));
    auto device = annunciations.receive().params<SDevAnnunMsgPar>();
    EXPECT_EQ(device.stateCode, 4);
    EXPECT_EQ(device.stateCounter, 6u);
    EXPECT_EQ(device.pdTag, TAG);
    EXPECT_EQ(device.deviceIndex, 7);
    EXPECT_EQ(device.lanRedundancyPort, 3622);
    EXPECT_EQ(period(), 5000u);

    // Repeating the same assignment is confirmed but must not raise the state counter, from which
    // others learn that something has changed.
    assign();
    EXPECT_EQ(identify().stateCounter, 6u) << "nothing has changed";
    auto next = assignment();
    next.deviceIndex = 8;
    // 500 is below the least repeat time. It is not refused but raised to 1000, and the response
    // states the value in use. Index and repeat time have both changed, so the counter goes from 6
    // to 8.
    next.repeatTime = 500;
    EXPECT_EQ(assign(next).params<SSetAssignRspMsgPar>().repeatTime, 1000u);
    EXPECT_EQ(identify().deviceIndex, 8);
    EXPECT_EQ(identify().stateCounter, 8u);
    EXPECT_EQ(period(), 1000u);

    // A device that has a tag accepts neither an assignment nor a clearing under another one. The
    // same assignment succeeds at the end, once the old tag has been cleared.
    next.pdTag = padded<32>("OTHER");
    EXPECT_EQ(assign(next).outcome(), "5/12/60");
    EXPECT_EQ(clear(next.pdTag).outcome(), "5/12/60");
    EXPECT_EQ(clear(TAG).bytes, hex("0140098F 00000002 00000010 00000007"));
    const Received cleared = annunciations.latest();
    // After clearing, the module announces itself just like a new device, with a blank tag, its
    // counter at 0 and its first address.
    EXPECT_EQ(head(cleared, 20), hex("01000810 00000002 00000078 02420600 00000200"));
    device = cleared.params<SDevAnnunMsgPar>();
    EXPECT_EQ(device.pdTag, BLANK_TAG);
    EXPECT_EQ(device.stateCounter, 0u);
    EXPECT_EQ(device.operationalAddress.ipv4, ownAddress(0));
    EXPECT_EQ(assign(next).outcome(), "ok");
}

TEST_F(SmkTest, AnswersAllAssignmentsThatArriveTogether) {
    start();
    auto other = assignment();
    other.deviceIndex = 8;
    {
        const StackLock lock; // the SMK's thread finds all of them in its queue
        for (const auto& wanted : {assignment(), other, assignment()}) {
            Message message =
                BuildMessage(SM_SET_ASSIGNMENT_INFO, bytesOf(wanted), SMK_FDA_ADDRESS);
            // The messages bypass the socket, so the sender that the replies go to has to be
            // filled in here.
            message->peer = {ownAddress(2), host.port()};
            _theGlobalSmk->ConveyDownward(std::move(message));
        }
    }
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(host.receive().outcome(), "ok") << i;
    // The second assignment had index 8, so 7 shows that they were handled in the order of their
    // arrival.
    EXPECT_EQ(identify().deviceIndex, 7);
}

TEST_F(SmkTest, RefusesAnAssignmentThatCannotBe) {
    start();
    // Keeps port 4000 busy on one of the module's addresses, so that an assignment naming this
    // port cannot be carried out.
    const Host occupant({ownAddress(1), 4000});
    using Wanted = SSetAssignReqMsgPar;
    // A case spoils one field of an otherwise good assignment and names the expected error and its
    // description, padded with blanks to 15 characters. Index 256 is refused because the maximum
    // is 256 too. 100 is no multiple of 32, while 544 is 17 * 32 and simply too large.
    const std::tuple<std::function<void(Wanted&)>, const char*, const char*> cases[] = {
        {[](Wanted& w) { w.deviceId[31] ^= 1; }, "5/12/10", "Device Id      "},
        {[](Wanted& w) { w.pdTag = BLANK_TAG; }, "5/4/60", "PD Tag         "},
        {[](Wanted& w) { w.repeatTime = 0; }, "5/4/65", "HSE Repeat Time"},
        {[](Wanted& w) { w.redundancyState = 0; }, "5/4/25", "Dev Red State  "},
        {[](Wanted& w) { w.redundancyState = D3_SECONDARY; }, "5/4/25", "Dev Red State  "},
        {[](Wanted& w) { w.lanRedundancyPort = 1090; }, "5/4/70", "LAN Red Port   "},
        {[](Wanted& w) { w.lanRedundancyPort = 4000; }, "5/4/70", "LAN Red Port   "},
        {[](Wanted& w) { w.deviceIndex = 0; }, "5/4/20", "Device Index   "},
        {[](Wanted& w) { w.deviceIndex = 256; }, "5/4/20", "Device Index   "},
        {[](Wanted& w) { w.maxDeviceIndex = 100; }, "5/4/75", "Max Dev Index  "},
        {[](Wanted& w) { w.maxDeviceIndex = 544; }, "5/4/75", "Max Dev Index  "},
        {[](Wanted& w) { w.operationalAddress = {}; }, "5/4/80", "Operational IP "},
        {[](Wanted& w) { w.operationalAddress.high[0] = 1; }, "5/4/80", "Operational IP "},
        {[](Wanted& w) { w.reserved[2] = 1; }, "5/4/1", "Invalid data   "},
        {[](Wanted& w) { w.duplicateState = 4; }, "5/4/5", "ClrDupDetState "},
    };
    for (const auto& [spoil, error, description] : cases) {
        // A fresh copy for each case, so that the faults do not add up and hide one another.
        Wanted wanted = assignment();
        spoil(wanted);
        const Received answer = assign(wanted);
        EXPECT_EQ(answer.outcome(), error);
        EXPECT_STREQ(answer.params<SCommonError>().description.data(), description);
    }
    // The same rule one layer down: an index equal to the maximum is refused there as well.
    EXPECT_FALSE(pEan->lre().Ct_LO_SetAssignmentInfo(LAN_REDUNDANCY_PORT, 256, 256));
    // None of the refused assignments has left a trace: the state is still that of a device
    // without a tag, and nothing was counted.
    EXPECT_EQ(identify().stateCode, 2);
    EXPECT_EQ(identify().stateCounter, 0u);
}

TEST_F(SmkTest, AnswersOnlyWhatDeservesAnAnswer) {
    startOperational();
    const auto clearAddress = [](std::uint8_t interface, const Tag& tag = TAG) {
        const SClearAddressReqMsgPar params{assignment().deviceId, tag, interface};
        return request(SM_CLEAR_ADDRESS, bytesOf(params), 2);
    };
    const Datagram zeros(96);
    Datagram otherVersion = request(SM_IDENTIFY, {}, 2);
    otherVersion[0] = 2;
    // Requests that are well formed but ask for the impossible get an error: a wrong FDA address
    // 6/13, an unknown service 5/4/0. Parameters of a wrong length, another protocol version, and
    // messages that are themselves errors or responses get silence, so that two devices cannot
    // keep answering each other.
    const std::pair<Datagram, const char*> cases[] = {
        {request(SM_IDENTIFY, {}, SM_GROUP_FDA_ADDRESS), "6/13/3"},
        {request(SM_IDENTIFY, {}, 0x10002), "6/13/2"},
        {request(0x0899, {}, 2), "5/4/0"},
        {request(SM_AUD_IDENTIFY, {}, 2), "5/4/0"},
        {clearAddress(0), "5/3/102"},
        {clearAddress(255), "5/3/102"},
        {clearAddress(2), "5/4/50"},
        {clearAddress(0, BLANK_TAG), "5/12/60"},
        {request(SM_IDENTIFY, Bytes(zeros).first(4), 2), "silence"},
        {request(SM_SET_ASSIGNMENT_INFO, Bytes(zeros).first(95), 2), "silence"},
        {request(SM_CLEAR_ADDRESS, {}, 2), "silence"},
        {request(withType(SM_SET_ASSIGNMENT_INFO, MessageType::Error), zeros, 2), "silence"},
        {request(withType(0x0899, MessageType::Error), Bytes(zeros).first(20), 2), "silence"},
        {request(withType(SM_IDENTIFY, MessageType::Response), {}, 9), "silence"},
        {request(0x0819, {}, 2), "silence"},
        {otherVersion, "silence"},
    };
    for (const auto& [datagram, outcome] : cases)
        EXPECT_EQ(host.ask(datagram, SM_PORT).outcome(), outcome)
            << testing::PrintToString(datagram);
}

TEST_F(SmkTest, IsFoundByItsTagsAndItsIndex) {
    // Stands in for the shell's search: one block is known by the tag LIC, at index 1740, and
    // other tags find nothing.
    shellSide.findTag = [](const Tag& tag, std::uint32_t) {
        return tag == padded<32>("LIC") ? std::optional<std::uint16_t>(1740) : std::nullopt;
    };
    start();
    EXPECT_FALSE(query(PD_TAG_QUERY, BLANK_TAG)) << "a device without a tag answers no query";
    assign();

    // A query may name the SMK itself or the group, and both must find the device.
    for (const std::uint32_t address : {SMK_FDA_ADDRESS, SM_GROUP_FDA_ADDRESS}) {
        const Received reply = query(PD_TAG_QUERY, TAG, 0, address);
        // The length 0x74 is 116: 12 for the header, 100 for the parameters and 4 for the invoke
        // id.
        EXPECT_EQ(head(reply, 12), hex("01400802 00000002 00000074"));
        EXPECT_EQ(reply.pdu().trailer.invokeId, INVOKE_ID);
        EXPECT_EQ(reply.params<SFindTagReplyMsgPar>().deviceId, assignment().deviceId);
    }
    EXPECT_EQ(head(query(DEVICE_INDEX_QUERY, {}, 7), 24),
              hex("01400802 00000002 00000074 05000000 00000000 00000190"));
    const auto block = query(FB_TAG_QUERY, padded<32>("LIC")).params<SFindTagReplyMsgPar>();
    EXPECT_EQ(block.odIndex, 1740u);
    EXPECT_EQ(block.address.ipv4, ownAddress(0));
    EXPECT_EQ(block.pdTag, TAG);

    // A query that does not fit gets no reply instead of an error, since it went to the whole
    // group and the others have nothing to say. That holds for an unknown tag, a foreign index, an
    // unknown query type and a wrong FDA address.
    EXPECT_FALSE(query(PD_TAG_QUERY, padded<32>("TANK2")));
    EXPECT_FALSE(query(DEVICE_INDEX_QUERY, {}, 8));
    EXPECT_FALSE(query(SECONDARY_PD_TAG_QUERY, TAG));
    EXPECT_FALSE(query(sm_query_type{7}, TAG));
    EXPECT_FALSE(query(PD_TAG_QUERY, TAG, 0, 3));
}

TEST_F(SmkTest, AsksAtItsStartWhoElseHasItsTag) {
    Host group({ownGroup(), SM_PORT});
    // The tag is set before the start, so the module comes up like one that was assigned earlier
    // and has a reason to ask.
    odUpdatePdTag(TAG);
    start();
    const Received asked = group.receive();
    EXPECT_EQ(head(asked, 12), hex("01400801 00000002 00000058"));
    EXPECT_EQ(asked.params<SFindTagQueryMsgPar>().tag, TAG);
    EXPECT_EQ(identify().duplicateState, 0) << "it does not answer itself";
    annunciations.latest();

    // The tag is the module's own but the device id is not, which is what makes this reply a sign
    // of a duplicate.
    const SFindTagReplyMsgPar twin{.deviceId = padded<32>("another device"), .pdTag = TAG};
    // request() puts in the tests' fixed invoke id, which does not belong to the module's query,
    // so the reply must be ignored.
    host.send(request(SM_FIND_TAG_REPLY, bytesOf(twin), 2), asked.from);
    EXPECT_FALSE(annunciations.receive()) << "that was the reply to another query";
    const SMsgHeader header{
        .options = WITH_INVOKE_ID, .service = SM_FIND_TAG_REPLY, .fdaAddress = 2};
    // With the trailer of the query itself the invoke id matches, and the duplicate is announced.
    host.send(encoded({header, bytesOf(twin), asked.pdu().trailer}), asked.from);
    EXPECT_EQ(annunciations.receive().params<SDevAnnunMsgPar>().duplicateState, DUPLICATE_PD_TAG);

    // The bit in an assignment tells what to leave standing: sent as set, the duplicate stays
    // reported; sent as 0, it is cleared.
    auto again = assignment();
    again.duplicateState = DUPLICATE_PD_TAG;
    assign(again);
    EXPECT_EQ(identify().duplicateState, DUPLICATE_PD_TAG);
    assign();
    EXPECT_EQ(identify().duplicateState, 0);
}

TEST_F(SmkTest, Fuzzed) {
    start();
    const auto ownQuery = [](sm_query_type type) {
        return request(SM_FIND_TAG_QUERY, bytesOf(SFindTagQueryMsgPar{type, {}, 1, TAG}), 2);
    };
    const SClearAddressReqMsgPar named{assignment().deviceId, TAG};
    auto withoutDiagnostics = assignment();
    withoutDiagnostics.lanRedundancyPort = 0;
    // The seeds cover the services and several query types. A clearing request has just the device
    // id and the tag, 32 bytes each, hence the first 64 bytes of the longer structure.
    for (Fuzzer fuzzer({request(SM_IDENTIFY, {}, 2), ownQuery(PD_TAG_QUERY),
                        ownQuery(VFD_TAG_QUERY), ownQuery(ELEMENT_ID_QUERY),
                        ownQuery(PD_TAG_OR_VFD_REF_QUERY),
                        request(SM_FIND_TAG_REPLY, bytesOf(SFindTagReplyMsgPar{}), 2),
                        request(SM_CLEAR_ADDRESS, bytesOf(named), 2),
                        request(SM_SET_ASSIGNMENT_INFO, bytesOf(withoutDiagnostics), 2),
                        request(SM_CLEAR_ASSIGNMENT_INFO, bytesOf(named).first(64), 2)});
         fuzzer.more();) {
        host.send(fuzzed(fuzzer), {fuzzer.below(2) ? ownGroup() : ownAddress(1), SM_PORT});
        host.latest();
        // A changed assignment may have got through and left a strange tag, under which later
        // assignments would be refused. Clearing it keeps the remaining rounds useful and lets the
        // final assign() succeed.
        if (const Tag tag = identify().pdTag; tag != TAG && tag != BLANK_TAG) {
            ASSERT_EQ(clear(tag).outcome(), "ok");
        }
    }
    EXPECT_EQ(assign().outcome(), "ok");
}

TEST_F(SmkTest, SendsByTheOperationalInterfaceWhileItHasALink) {
    start();
    auto wanted = assignment();
    // The second interface becomes the operational one, so annunciations have to leave by it and
    // name its address.
    wanted.operationalAddress = Convert_IP4_To_IP6(ownAddress(1));
    EXPECT_EQ(assign(wanted).from.ip, ownAddress(0)) << "the socket that was asked answers";
    const Received announced = annunciations.latest();
    EXPECT_EQ(announced.from.ip, ownAddress(1));
    EXPECT_EQ(announced.params<SDevAnnunMsgPar>().operationalAddress, wanted.operationalAddress);

    // The address cannot be found on the machine, so the poll below sees the interface without a
    // link, and the module falls back to the first one.
    settings::set("interface-b", "192.0.2.1"); // which no machine has
    HrdwPollEthernetLinks();
    EXPECT_EQ(annunciations.receive(5000).from.ip, ownAddress(0));
}

} // namespace
