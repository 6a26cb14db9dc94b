/*
 * Checks how the slave frames, schedules and closes TCP connections, using masters on the loopback
 * that send hand-made requests. The fixture starts the slave first, except in the test of a taken
 * port, which must occupy the port beforehand. Most checks rest on isServed(), a complete read of
 * LS0, so tests that write LS0 keep or restore 100000 where they use it afterwards. Tick counts
 * and sleeps show whether one connection holds up another. The pair's flags make writes wait for a
 * partner.
 */
#include "SlaveTest.h"

#include <Fuzzer.h>
#include <list>
#include <sys/socket.h>

namespace {

struct TcpTest : SlaveTest {
    TcpTest() { startSlave(); }
};

/// The slave has taken each before the next one comes: time would pass for one that has to wait.
std::list<Master> served(int count) {
    // A list, so that masters stay where they are while others are added.
    std::list<Master> masters;
    while (count-- > 0)
        EXPECT_TRUE(masters.emplace_back().isServed());
    return masters;
}

TEST_F(TcpTest, RequestsAreFramedByTheirHeaders) {
    Master master;
    // Twelve bytes with 10 ms between them: the slave has to collect a request from many receives.
    for (const std::uint8_t byte : READ_LS0) {
        RTOS_Sleep(10);
        master.tell({byte});
    }
    EXPECT_EQ(master.hear(), LS0_IS_100000);

    // Length 0xFE is 254, the unit and 253 bytes more, so with its six header bytes this request
    // for unit 2 has 260, the most a Modbus TCP frame may have.
    const Bytes ofAnother = hex("0009 0000 00FE 02") + Bytes(253);
    // Behind the two foreign requests follow function 07, which is refused with exception 01, and
    // the first four bytes of another header. The next ask() sends the rest of that request.
    master.tell(READ_LS0 + ofAnother + ofAnother + hex("0002000000020107 0001 0000"));
    RTOS_Sleep(10);
    EXPECT_EQ(master.hear(), LS0_IS_100000 + hex("000200000003018701"));
    EXPECT_EQ(master.ask(hex("0006 01 03 0000 0002")), LS0_IS_100000);
    // One sent bytewise, one read, two for unit 2, the refused one and the one in two parts:
    // requests for other units count too.
    EXPECT_EQ(pair.tcpRequests, 6);
}

/// Only a function that is not served needs the header's length.
TEST_F(TcpTest, AWrongLengthInTheHeaderIsIgnored) {
    const std::pair<const char*, const char*> requests[] = {
        {"01 03 0000 0002", "01 03 04 86A0 0001"},
        {"01 10 0000 0002 04 86A0 0001", "01 10 0000 0002"},
        {"01 10 0000 0002 00 86A0 0001", "01 10 0000 0002"}, // nor is its byte count heeded
        {"01 0F 0000 000A 02 FFFF", "01 0F 0000 000A"},
    };
    for (const std::string length : {"0000", "0001", "0005", "0008", "00FF", "0106"}) {
        Master master, lost;
        for (const auto& [request, answer] : requests) {
            const Bytes wanted = hex(answer);
            const Bytes heard = master.ask(hex("0001 0000" + length + request));
            // The six header bytes are cut off before comparing; min() keeps the iterator in range
            // when less was heard.
            EXPECT_EQ(Bytes(heard.begin() + std::min<std::size_t>(heard.size(), 6), heard.end()),
                      wanted)
                << length << ' ' << request;
        }
        EXPECT_TRUE(master.isServed()) << length;
        lost.tell(hex("0001 0000" + length + "0107"));
        // 0 and 1 are too short for unit and function, 255 and 262 exceed the 254 that fit. With 5
        // or 8 the slave waits for bytes that never come, so the connection stays open.
        EXPECT_EQ(lost.isClosed(), length != "0005" && length != "0008") << length;
    }
    // What it counts beyond the request may also be there.
    for (const std::size_t padding : {1, 2, 8, 40}) {
        Master master;
        const Bytes padded = hex("0001 0000 00") + Bytes{static_cast<std::uint8_t>(6 + padding)} +
                             hex("01 03 0000 0002") + Bytes(padding, 0xA5);
        // Repeated on one connection, because padding taken for the start of the next request
        // would show only in the following answer.
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(master.ask(padded), LS0_IS_100000) << padding;
    }
    // As many bytes as header and byte count say, and too few for the quantity.
    EXPECT_EQ(Master().ask(hex("0001 0000 0009 01 10 0000 0002 02 86A0")),
              hex("0001 0000 0003 01 90 03"));
    // One item more than a request may have.
    for (const auto& [request, answer] :
         {std::pair{"10 0000 007C", "90 03"}, {"0F 0000 07B9", "8F 03"}})
        EXPECT_EQ(Master().ask(hex(std::string("0001 0000 00FF 01") + request + "F8") + Bytes(248)),
                  hex(std::string("0001 0000 0003 01") + answer));
}

TEST_F(TcpTest, ManyMastersAreServedAtOnceAndTheQuietestMakesRoom) {
    const std::uint32_t start = RTOS_GetTicks();
    std::list<Master> masters;
    for (int i = 0; i < 128; ++i)
        ASSERT_TRUE(masters.emplace_back(i % 2).isServed()) << i;
    // No tick has passed, so none of the 128 had to wait for its place.
    EXPECT_EQ(RTOS_GetTicks(), start);
    for (int i = 0; i < 300; ++i) { // one that opens a connection for each request and closes none
        RTOS_Sleep(10);
        // Being asked every 10 ms keeps the oldest connection from being the quietest; the second
        // one, silent since its first read, is the one to go.
        ASSERT_TRUE(masters.front().isServed()) << i;
        ASSERT_TRUE(masters.emplace_back().isServed()) << i;
    }
    EXPECT_TRUE(std::next(masters.begin())->isClosed());
}

TEST_F(TcpTest, AHostThatTakesAllPlacesLosesItsOwn) {
    constexpr std::uint8_t OTHER_HOST[] = {127, 0, 0, 9};
    Socket seldom;
    // Bound to a loopback address of its own, so the slave sees a different host than that of the
    // other masters.
    ASSERT_TRUE(seldom.create(0, Socket::Stream, OTHER_HOST));
    ASSERT_TRUE(seldom.connect(slaveAt(0)));
    seldom.setReceiveTimeout(1000);
    std::list<Master> idle = served(300);
    // Quieter than the 300 that came after it, yet still served: room is made among the
    // connections of the host that has many.
    seldom.send(READ_LS0.data(), READ_LS0.size());
    Bytes answer(LS0_IS_100000.size());
    seldom.recv(answer.data(), answer.size());
    EXPECT_EQ(answer, LS0_IS_100000);
    EXPECT_TRUE(idle.back().isServed());
}

TEST_F(TcpTest, AWriteThatWaitsForThePartnerKeepsItsConnection) {
    pair.synchronised = true;
    pair.partnerMs = 400;
    Master writing;
    // Writes the 1 that register 1 already holds, so LS0 stays 100000 and the others can be
    // checked with isServed().
    writing.tell(hex("0001 0000 0006 01 06 0001 0001"));
    // Gives the slave time to take the write and begin its 400 ms wait before the 200 others
    // arrive.
    RTOS_Sleep(1);
    std::list<Master> others = served(200);
    EXPECT_EQ(writing.hear(), hex("0001 0000 0006 01 06 0001 0001"));
    pair.synchronised = false;
    EXPECT_TRUE(others.back().isServed());
}

TEST_F(TcpTest, TheDelayOfAnAnswerHoldsUpNoOtherConnection) {
    write(mbcf, TIME_TO_RESTART, be16{500});
    Master first, second;
    const std::uint32_t start = RTOS_GetTicks();
    first.tell(READ_LS0 + READ_LS0);
    RTOS_Sleep(100);
    second.tell(READ_LS0);
    // The second request of the first master starts its delay after the first answer, so it is due
    // at 1000. The other master asks at 100 and is answered at 600, in between.
    for (const auto& [master, time] : {std::pair{&first, 500}, {&second, 600}, {&first, 1000}}) {
        EXPECT_EQ(master->hear(), LS0_IS_100000);
        EXPECT_NEAR(RTOS_GetTicks() - start, time, 2);
    }
    EXPECT_TRUE(first.isServed());
}

/// Writes holding register 1, the high half of LS0.
Bytes order(std::uint8_t value) {
    return hex("0001 0000 0006 01 06 0001 00") + Bytes{value};
}

TEST_F(TcpTest, AnOrderWhoseMasterHasGoneComesAfterNoNewerOne) {
    write(mbcf, TIME_TO_RESTART, be16{500});
    for (const bool stays : {false, true}) {
        Master first, second;
        first.tell(order(7) + order(7));
        RTOS_Sleep(100);
        if (!stays)
            first.close();
        second.tell(order(3));
        RTOS_Sleep(1500);
        // While the first master stays, its second 7 has to wait for its first answer and so comes
        // after the 3. Once it has gone, that waiting 7 must not overwrite the newer 3.
        EXPECT_EQ(nvol1131.LS[0] >> 16, stays ? 7u : 3u);
    }
    // One that only ends its own half still listens, and one that does not is nevertheless heard.
    Master half, brief;
    half.tell(order(4) + order(5));
    shutdown(half.descriptor(), SHUT_WR);
    RTOS_Sleep(1500);
    // Both orders count, although the master has ended its sending side: the 5 comes last.
    EXPECT_EQ(nvol1131.LS[0] >> 16, 5u);
    brief.tell(order(6));
    brief.close();
    RTOS_Sleep(1500);
    EXPECT_EQ(nvol1131.LS[0] >> 16, 6u);
}

TEST_F(TcpTest, OrdersThatWaitedKeepTheirSequence) {
    Master free, first, second, busy;
    EXPECT_TRUE(first.isServed() && second.isServed() && busy.isServed());
    free.close();
    RTOS_Sleep(1);
    write(mbcf, TIME_TO_RESTART, be16{500});
    pair.synchronised = true;
    pair.partnerMs = 400;
    // Occupies the slave with a 400 ms wait for the partner, during which the 7 and then the 3
    // arrive.
    busy.tell(order(1));
    RTOS_Sleep(10);
    first.tell(order(7));
    RTOS_Sleep(10);
    Master newest; // in the place that has come free
    newest.tell(order(3));
    RTOS_Sleep(3000);
    // Served by place instead of by arrival, the 3 would go first and the older 7 would be left.
    EXPECT_EQ(nvol1131.LS[0] >> 16, 3u);
}

TEST_F(TcpTest, AnIdleConnectionIsClosed) {
    // A TIMEOUT of 2000 still gives 15000 ms, so short values are raised; 20000 is used as it is.
    for (const auto& [timeout, limit] : {std::pair{2000, 15000}, {20000, 20000}}) {
        write(mbcf, TIMEOUT, be16(timeout));
        Master master;
        RTOS_Sleep(limit - 100);
        EXPECT_TRUE(master.isServed());
        RTOS_Sleep(limit - 1100);
        // For a limit of 15000 this byte comes 13900 ms after the last request. The first
        // isClosed() waits until 14900, the second until 15900, and the close falls in between.
        // Had the byte restarted the time, both would find the connection open.
        master.tell({0}); // no request yet
        EXPECT_FALSE(master.isClosed());
        EXPECT_TRUE(master.isClosed());
    }
}

TEST_F(TcpTest, AMasterThatNeverReadsIsClosedAndDelaysNobody) {
    Bytes requests;
    for (int i = 0; i < 100; ++i)
        requests = requests + hex("0001 0000 0006 01 03 0000 007D");
    Master deaf, other;
    const std::uint32_t start = RTOS_GetTicks();
    // Each request of 12 bytes asks for 125 registers, a full answer of 259 bytes, so unread
    // answers pile up quickly. Sending fails once the slave has closed, which ends the loop.
    while (deaf.send(requests.data(), requests.size()) > 0)
        ASSERT_TRUE(other.isServed());
    EXPECT_LT(RTOS_GetTicks() - start, 100u);
}

TEST_F(SlaveTest, APortThatIsTakenIsLoggedAndTriedAgain) {
    LogListener log;
    Socket rival;
    // Has to listen before startSlave(), or the slave would get the port itself.
    ASSERT_TRUE(rival.create(1502, Socket::Stream, slaveAt(0).ip));
    rival.listen(1);
    startSlave();
    const std::string lines = log.lines();
    EXPECT_NE(lines.find("port 1502 of interface A (Address already in use)"), lines.npos) << lines;
    EXPECT_TRUE(Master(1).isServed());
    rival.close();
    // Long enough for the slave to try the port again after the rival has released it.
    RTOS_Sleep(2100);
    EXPECT_TRUE(Master(0).isServed());
}

TEST_F(TcpTest, NonsenseHarmsNobody) {
    Master witness;
    for (Fuzzer fuzzer({READ_LS0, hex("0001 0000 0006 01 01 1700 0060"),
                        hex("0001 0000 0006 01 05 0400 FF00"),
                        hex("0001 0000 0009 01 0F 1760 000E 02 FFFF"),
                        hex("0001 0000 000B 01 10 1384 0002 04 1111 2222")},
                       3000);
         fuzzer.more();) {
        Master master;
        for (int i = 0; i < 3 && fuzzer.more(); ++i)
            master.tell(fuzzer.next());
        RTOS_Sleep(1);
        // The frames may have written LS0. It is restored after the pause that lets them be worked
        // off, or the witness would read another value.
        nvol1131.LS[0] = 100000;
        ASSERT_TRUE(witness.isServed());
    }
}

} // namespace
