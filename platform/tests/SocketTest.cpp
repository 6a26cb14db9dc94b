#include <OwnAddress.h>
#include <Platform/FloodProtection.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>
#include <bsp/Clock.h>

#include <algorithm>
#include <cerrno>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

constexpr std::uint8_t HERE[] = {127, 0, 0, 1};

std::int64_t milliseconds() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(bsp::now()).count();
}

/// Two ends of one TCP connection.
struct Pair {
    Socket listener, client, server;
    Pair() {
        SocketAddress peer;
        EXPECT_TRUE(listener.create(0, Socket::Stream, HERE));
        EXPECT_TRUE(listener.listen(1));
        EXPECT_TRUE(client.create(0, Socket::Stream));
        EXPECT_TRUE(client.connect(listener.local(), 1000));
        EXPECT_TRUE(listener.accept(server, peer));
        EXPECT_EQ(peer.port, client.local().port);
    }
};

RtosThread* start(void (*entry)(std::uintptr_t), void* argument) {
    return RTOS_CreateThread(entry, reinterpret_cast<std::uintptr_t>(argument), "Test thread",
                             10000, 0, 8);
}

} // namespace

TEST(Socket, CarriesDataAndTellsTheEnd) {
    Pair pair;
    char buffer[10];
    EXPECT_EQ(pair.client.send("hello", 5), 5);
    EXPECT_EQ(pair.server.recv(buffer, sizeof buffer), 5);
    EXPECT_TRUE(pair.server.isconnected());

    pair.server.setBlocking(false);
    EXPECT_EQ(pair.server.recv(buffer, sizeof buffer), 0) << "nothing is waiting";
    pair.client.close();
    EXPECT_LT(pair.server.recv(buffer, sizeof buffer), 0) << "the peer has closed";
    pair.server.send("x", 1);
    EXPECT_LT(pair.server.send("x", 1), 0) << "and no signal ends the program";
    EXPECT_EQ(socketSendErrors(), 1u);
}

// Exchanges take no time, so the clock's readings in thousands of them must not add up to those of
// a thread that waits for it to go on.
TEST(Socket, AnAnswerThatTakesNoTimeIsNeverLate) {
    Pair pair;
    pair.server.setReceiveTimeout(1);
    const auto answerBusily = [](std::uintptr_t socket) {
        Socket& client = *reinterpret_cast<Socket*>(socket);
        for (char byte; client.recv(&byte, 1) == 1; client.send(&byte, 1))
            for (int reading = 0; reading < 10'000; ++reading)
                bsp::now();
    };
    RTOS_CreateThread(answerBusily, reinterpret_cast<std::uintptr_t>(&pair.client), "Less urgent",
                      10000, 0, 20);
    const auto before = milliseconds();
    for (char round = 0; round < 30; ++round) {
        char answer;
        pair.server.send(&round, 1);
        ASSERT_EQ(pair.server.recv(&answer, 1), 1);
    }
    EXPECT_EQ(milliseconds(), before);
}

TEST(Socket, TimeOutsAreOfTheModulesTime) {
    Pair pair;
    char buffer[10];
    pair.server.setReceiveTimeout(15000);
    auto before = milliseconds();
    EXPECT_EQ(pair.server.recv(buffer, sizeof buffer), 0);
    EXPECT_EQ(milliseconds() - before, 15000);

    start(
        [](std::uintptr_t client) {
            RTOS_Sleep(14000);
            reinterpret_cast<Socket*>(client)->send("late", 4);
        },
        &pair.client);
    before = milliseconds();
    EXPECT_EQ(pair.server.recv(buffer, sizeof buffer), 4);
    EXPECT_EQ(milliseconds() - before, 14000);
}

TEST(Socket, ClosingWakesWhoWaits) {
    static std::vector<int> results;
    Pair pair;
    Socket datagrams;
    ASSERT_TRUE(datagrams.create(0, Socket::Datagram, HERE));
    const auto receive = [](std::uintptr_t socket) {
        char buffer[10];
        results.push_back(reinterpret_cast<Socket*>(socket)->recv(buffer, sizeof buffer));
    };
    const auto accept = [](std::uintptr_t listener) {
        Socket connection;
        SocketAddress peer;
        results.push_back(reinterpret_cast<Socket*>(listener)->accept(connection, peer));
    };
    start(receive, &pair.server);
    start(receive, &datagrams);
    start(accept, &pair.listener);
    RTOS_Sleep(1000);
    EXPECT_TRUE(results.empty());
    pair.server.close();
    datagrams.close();
    pair.listener.close();
    RTOS_Sleep(1000);
    EXPECT_EQ(results, (std::vector{-1, -1, 0})) << "two receives and an accept";
}

TEST(Socket, SendallGivesUpOnAPeerThatDoesNotRead) {
    Pair pair;
    std::string much(50'000'000, 'x');
    const auto before = milliseconds();
    EXPECT_FALSE(pair.client.sendall(much.data(), much.size()));
    EXPECT_EQ(errno, EAGAIN);
    EXPECT_GE(milliseconds() - before, 1000);
    EXPECT_LT(milliseconds() - before, 3000);
    EXPECT_EQ(socketSendErrors(), 1u);
}

TEST(Socket, SendallWaitsForASlowPeer) {
    Pair pair;
    static std::size_t received;
    start(
        [](std::uintptr_t server) {
            std::vector<char> buffer(1'000'000);
            int size;
            while ((size = reinterpret_cast<Socket*>(server)->recv(buffer.data(), buffer.size())) >
                   0) {
                received += static_cast<std::size_t>(size);
                RTOS_Sleep(10);
            }
        },
        &pair.server);
    std::string much(10'000'000, 'x');
    EXPECT_TRUE(pair.client.sendall(much.data(), much.size()));
    RTOS_Sleep(1000);
    EXPECT_EQ(received, much.size());
}

TEST(Socket, OneOfSeveralEndsTheWait) {
    Pair quiet, busy;
    const Socket* both[] = {&quiet.server, &busy.server};
    const auto before = milliseconds();
    EXPECT_FALSE(awaitSockets(both, 2000));
    EXPECT_EQ(milliseconds() - before, 2000);
    busy.client.send("x", 1);
    EXPECT_TRUE(awaitSockets(both, 2000));
    char byte;
    busy.server.recv(&byte, 1);
    quiet.client.close();
    EXPECT_TRUE(awaitSockets(both, 2000)) << "its end counts";
    EXPECT_EQ(milliseconds() - before, 2000);
}

TEST(Socket, BroadcastsReachEveryoneWhoSharesThePort) {
    constexpr std::uint8_t EVERYONE[] = {127, 255, 255, 255};
    Socket first, second, sender;
    ASSERT_TRUE(first.createShared(0, EVERYONE));
    ASSERT_TRUE(second.createShared(first.local().port, EVERYONE));
    ASSERT_TRUE(sender.create(0, Socket::Datagram, HERE));
    sender.setBroadcast(true);
    EXPECT_TRUE(sender.sendto("hello", 5, first.local()));
    char buffer[10];
    EXPECT_EQ(first.recv(buffer, sizeof buffer), 5);
    EXPECT_EQ(second.recv(buffer, sizeof buffer), 5);
}

TEST(Socket, AddressInUseIsAFailure) {
    Socket first, second;
    ASSERT_TRUE(first.create(0, Socket::Stream, HERE));
    first.listen(1);
    EXPECT_FALSE(second.create(first.local().port, Socket::Stream, HERE));
    EXPECT_EQ(errno, EADDRINUSE);
    EXPECT_FALSE(second.isopen());
}

// --- closing under threads -----------------------------------------------------------------------

namespace {

/// A datagram socket at a loopback address that no other test has, so that its port stays free.
struct Place : Socket {
    SocketAddress address{};
    Place() {
        std::ranges::copy(testAddress(0), address.ip);
        EXPECT_TRUE(open());
        address = local();
    }
    bool open() { return create(address.port, Datagram, address.ip); }
};

int ended = 0; ///< waits

void awaitInRecv(std::uintptr_t socket) {
    char byte;
    ended += reinterpret_cast<Socket*>(socket)->recv(&byte, 1) < 0;
}

void awaitAmongOthers(std::uintptr_t socket) {
    const Socket* one[] = {reinterpret_cast<Socket*>(socket)};
    ended += awaitSockets(one, RTOS_FOREVER);
}

void awaitInSet(std::uintptr_t socket) {
    SocketSet set;
    set.add(*reinterpret_cast<Socket*>(socket));
    ended += set.await(RTOS_FOREVER) == nullptr;
}

} // namespace

TEST(Socket, ClosingFreesThePortAndWakesEveryWaiter) {
    Place place;
    for (int round = 1; round <= 30; ++round) {
        for (const auto wait : {awaitInRecv, awaitAmongOthers, awaitInSet})
            start(wait, static_cast<Socket*>(&place));
        place.close();
        ASSERT_TRUE(place.open());
        RTOS_Sleep(1);
        ASSERT_EQ(ended, 3 * round);
    }
}

TEST(Socket, ACutDatagramIsToldFromAWholeOne) {
    Place receiver, sender;
    char buffer[2000] = "";
    SocketAddress from;
    sender.sendto(buffer, 1461, receiver.address);
    sender.sendto(buffer, 1460, receiver.address);
    EXPECT_EQ(receiver.recvfrom(buffer, 1460, from), Socket::CUT);
    EXPECT_EQ(from.port, sender.address.port);
    EXPECT_EQ(receiver.recv(buffer, 1460), 1460);
}

TEST(Socket, AGroupIsHeardByItsMembersOnly) {
    Place sender;
    const std::uint8_t* own = sender.address.ip;
    const std::uint8_t group[] = {239, 11, own[2], own[3]};
    Socket member, stranger;
    ASSERT_TRUE(member.createInGroup(0, group, own));
    ASSERT_TRUE(stranger.createShared(member.local().port, group));
    stranger.setBlocking(false);
    sender.sendto("x", 1, member.local());
    char byte;
    EXPECT_EQ(member.recv(&byte, 1), 1);
    EXPECT_EQ(stranger.recv(&byte, 1), 0);
}

TEST(SocketSet, ServesItsSocketsInTurnWhileTheyChange) {
    static SocketSet set;
    Place first, second, sender;
    set.add(first);
    const auto before = milliseconds();
    EXPECT_EQ(set.await(2000), nullptr);

    sender.sendto("x", 1, second.address);
    start(
        [](std::uintptr_t socket) {
            RTOS_Sleep(500);
            set.add(*reinterpret_cast<Socket*>(socket));
        },
        static_cast<Socket*>(&second));
    EXPECT_EQ(set.await(RTOS_FOREVER), &second) << "added during the wait";
    sender.sendto("x", 1, first.address);
    EXPECT_NE(set.await(0), set.await(0));
    EXPECT_NE(set.await(0), nullptr); // and the other one leaves before its turn

    set.remove(first);
    second.close();
    EXPECT_EQ(set.await(RTOS_FOREVER), nullptr);
    EXPECT_EQ(milliseconds() - before, 2500);
}

namespace {

/// A thread above the test that always finds something to receive.
struct Flood {
    void (*receive)(Place&, SocketSet&);
    std::int64_t longestMs;
    bool testRuns = false;
    bool over = false;

    /// Whether the test's thread runs before the flood is over.
    bool letsLowerThreadsRun() {
        start(run, this);
        testRuns = !over;
        while (!over)
            RTOS_Sleep(1);
        return testRuns;
    }

    static void run(std::uintptr_t self) {
        Flood& flood = *reinterpret_cast<Flood*>(self);
        Place place;
        SocketSet set;
        set.add(place);
        place.sendto("x", 1, place.address);
        while (!set.await(0)) {
        }
        for (const auto end = milliseconds() + flood.longestMs;
             !flood.testRuns && milliseconds() < end;)
            flood.receive(place, set);
        flood.over = true;
    }
};

void floodOfSet(Place&, SocketSet& set) {
    set.await(RTOS_FOREVER);
}
void floodOfSocket(Place& place, SocketSet& set) {
    char byte;
    place.recv(&byte, 1);
    place.sendto("x", 1, place.address);
    while (!set.await(0)) {
    }
}

} // namespace

TEST(FloodProtection, LetsLowerThreadsRunWhileItIsOn) {
    bsp::setTimeMode(bsp::TimeMode::Real);
    for (const auto receive : {floodOfSet, floodOfSocket}) {
        ucDoSProtectionActive = 0;
        EXPECT_FALSE((Flood{receive, 50}.letsLowerThreadsRun()));
        ucDoSProtectionActive = 1;
        EXPECT_TRUE((Flood{receive, 20'000}.letsLowerThreadsRun()));
    }
}
