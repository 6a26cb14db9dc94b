// Messages on the wire and in their pool.

#include <CommLib/Message.h>

#include <gtest/gtest.h>

#include <vector>

using namespace hse;
using Datagram = std::vector<std::uint8_t>;

namespace {

Datagram encoded(const Pdu& pdu) {
    Datagram datagram(MAX_MESSAGE_LENGTH);
    ByteWriter out(datagram);
    putPdu(out, pdu);
    datagram.resize(out.size());
    return datagram;
}

TEST(Message, AnAnswerEchoesTheTrailerUnderItsOwnOptions) {
    const Datagram request{1, 0xE8, 0x0C, 0x82, 0, 0, 5, 0xDD, 0, 0, 0, 33, 9, 0, 0, 0, 1,
                           0, 0,    0,    7,    1, 2, 3, 4,    5, 6, 7, 8,  0, 0, 0, 3};
    ByteReader in(request);
    Message message = msgPool.GetMsg();
    message->assign(takePdu(in));
    ASSERT_TRUE(in.done());
    EXPECT_EQ(encoded(message->pdu()), request);

    message->header.options = WITH_INVOKE_ID;
    message = BuildError(std::move(message), errors::SUBINDEX_ZERO);
    const Datagram error{1,   0x40, 0x0E, 0x82, 0,   0,   5,   0xDD, 0,   0,   0,   36,
                         5,   4,    0,    15,   'S', 'u', 'b', 'i',  'n', 'd', 'e', 'x',
                         ' ', 'z',  'e',  'r',  'o', 'e', 'd', '.',  0,   0,   0,   7};
    EXPECT_EQ(encoded(message->pdu()), error);
}

TEST(Message, ALengthThatCannotBeIsNoticed) {
    for (const std::uint8_t length : {0, 11, 15, 17, 255}) {
        const Datagram datagram{1, 0x40, 4, 0x83, 0, 0, 0, 0, 0, 0, 0, length, 0, 0, 0, 7};
        ByteReader in(datagram);
        takePdu(in);
        EXPECT_FALSE(in.good()) << int{length};
    }
}

TEST(Message, TheNetworkLeavesTheReserveAndAllComesBack) {
    std::vector<Message> flood;
    while (Message message = msgPool.GetGeneralMsg()) {
        message->transaction = xactionManager.Get(901);
        flood.push_back(std::move(message));
    }
    EXPECT_EQ(flood.size(), 293u);
    EXPECT_EQ(xactionManager.Outstanding(901), 50u);
    EXPECT_TRUE(xactionManager.Get(902));
    EXPECT_TRUE(BuildMessage(FMS_ABORT));

    flood.clear();
    EXPECT_EQ(msgPool.Count(), CMsgPool::GENERAL + CMsgPool::RESERVED);
    EXPECT_EQ(xactionManager.Outstanding(901), 0u);
}

} // namespace
