// Who gets what arrives, and what is left of the module after a flood.

#include "../TestStack.h"

#include <CommLib/Lock.h>
#include <Ethernet/Endpoints.h>
#include <HseNma/NmibRecords.h>

using namespace hse;
using namespace hse::test;

namespace {

// CheckMsg sorts what arrives. A sound message leaves its FDA address and is dropped, while a
// faulty one stays owned by the vector, so its storage is not given back.
struct Collector : Client {
    std::vector<std::uint32_t> addresses;
    std::vector<Message> faulty;

    void ConveyDownward(Message message) override {
        if (!message->CheckMsg())
            faulty.push_back(std::move(message));
        else
            addresses.push_back(message->header.fdaAddress);
    }
};

// Packs several messages back to back into a single datagram, so the receiver has to split them
// again. The FDA address serves as a label by which the tests recognise a message.
Datagram reports(std::initializer_list<std::uint32_t> addresses) {
    Datagram datagram;
    for (const std::uint32_t address : addresses)
        std::ranges::copy(request(FMS_INFORMATION_REPORT, hex("000004D2 80"), address),
                          std::back_inserter(datagram));
    return datagram;
}

using Addresses = std::vector<std::uint32_t>;
using EndpointsTest = StackTest;

TEST_F(EndpointsTest, EveryReceiverOfAGroupGetsEachMessageOnce) {
    startOperational();
    const Peer group{ownGroup(), FMS_PORT};
    Collector first, second, direct;
    auto one = CreateRcvEp(group, first);
    const auto other = CreateRcvEp(group, second);
    const auto own = CreateRcvEp({ownAddress(0), FMS_PORT}, direct);

    host.send(reports({1, 2, 3}), group);
    // The address differs from the group's in its lowest bit, so 4 must not turn up in a list
    // below.
    host.send(reports({4}), {ownGroup() ^ 1, FMS_PORT});
    host.send(reports({5, 6}), {ownAddress(1), FMS_PORT});
    RTOS_Sleep(1);
    // Destroying one endpoint must not end the group membership of the other, so 7 is expected at
    // second alone.
    one.reset();
    CreateSndEp().Transmit(reports({7}), group);
    RTOS_Sleep(1);
    EXPECT_EQ(first.addresses, (Addresses{1, 2, 3}));
    EXPECT_EQ(second.addresses, (Addresses{1, 2, 3, 7}));
    EXPECT_EQ(direct.addresses, (Addresses{5, 6}));
}

TEST_F(EndpointsTest, AMalformedOpenSessionIsRefusedWithItsInvokeId) {
    const Datagram sound = request(
        FDA_OPEN_SESSION, bytesOf(OpenSessionParameters{
                              .maxBufferSize = 1460, .inactivityCloseTime = 60, .pdTag = TAG}));
    start();
    EXPECT_FALSE(host.ask(sound, FMS_PORT)) << "no session without a tag";
    assign();

    const auto changed = [&](std::size_t place, std::uint8_t value) {
        Datagram datagram = sound;
        datagram[place] = value;
        return datagram;
    };
    EXPECT_EQ(host.ask(changed(0, 2), FMS_PORT).outcome(), "5/7/3");
    // Byte 11 is the low byte of the header's length field. Lengths that do not fit the datagram
    // are refused, yet the invoke id still comes back, so the host can match the refusal to its
    // request.
    for (const std::uint8_t length : {0, 67, 69}) {
        const Received refusal = host.ask(changed(11, length), FMS_PORT);
        EXPECT_EQ(refusal.outcome(), "5/2/2");
        EXPECT_EQ(refusal.pdu().trailer.invokeId, INVOKE_ID);
    }
    EXPECT_EQ(host.ask(request(FDA_OPEN_SESSION, Datagram(1445)), FMS_PORT).outcome(), "5/2/2");
    EXPECT_EQ(host.ask(request(FDA_OPEN_SESSION, Datagram(2000)), FMS_PORT).outcome(), "5/2/2");
    // Eleven bytes are one short of the 12-byte header, so there is nothing to answer.
    EXPECT_FALSE(host.ask(Bytes(sound).first(11), FMS_PORT));
    EXPECT_FALSE(host.ask(request(FDA_IDLE), FMS_PORT));

    host.send(sound, {ownAddress(1), FMS_PORT});
    const Received opened = host.receive();
    EXPECT_EQ(opened.outcome(), "ok");
    EXPECT_EQ(opened.from, (Peer{ownAddress(1), FMS_PORT}));
}

TEST_F(EndpointsTest, ABurstLongerThanAQueueIsServedWhole) {
    startOperational();
    constexpr int BURST = 100;
    {
        // While the lock is held the datagrams pile up; the closing brace lets the stack work them
        // off.
        const StackLock busy;
        for (int sent = 0; sent < BURST; ++sent)
            host.send(request(SM_IDENTIFY, {}, SMK_FDA_ADDRESS), {ownAddress(0), SM_PORT});
    }
    int answers = 0;
    while (host.receive())
        ++answers;
    EXPECT_EQ(answers, BURST);
}

TEST_F(EndpointsTest, TheDeviceAnnouncesItselfWhileTheNetworkHoldsAllItsMessages) {
    startOperational();
    Collector hoarder;
    const auto endpoint = CreateRcvEp({ownAddress(0), 4000}, hoarder);
    // Twelve zero bytes fail CheckMsg, so the hoarder keeps them. Of 400 datagrams it gets just
    // the pool's GENERAL share, and the annunciation below must still find a message to go out in.
    for (std::size_t sent = 0; sent < 400; ++sent)
        host.ask(Datagram(12), 4000);
    EXPECT_EQ(hoarder.faulty.size(), CMsgPool::GENERAL);
    EXPECT_TRUE(Host({ownGroup(), ANNUNCIATION_PORT}).receive(5000));
}

} // namespace
