// Sessions over TCP, which a device serves only where its NM characteristics say so.

#include "Device.h"

namespace hse::test {
namespace {

// Starts the device with FMS over TCP. The hosts `one` and `other` still use UDP, so both
// transports meet here.
class ConnectionTest : public DeviceTest {
protected:
    ConnectionTest() : DeviceTest(true) {}
};

TEST_F(ConnectionTest, ItCarriesASessionUntilItBreaks) {
    FmsHost connected(Socket::Stream);
    EXPECT_EQ(connected.idle(), "") << "not open yet";
    connected.connectAsConfigurator();
    EXPECT_EQ(read<SSessionEpEntry>(901).transport, SessionTransport::Tcp);
    EXPECT_EQ(connected.idle(), "ok");
    // Empty because the shell only notes the request. The break thus comes with a request
    // outstanding, and must still free the session, the VCR and the configurator's place.
    EXPECT_EQ(connected.read(), "");

    connected.socket.close();
    RTOS_Sleep(5);
    EXPECT_EQ(inUse(AUTOMATIC_SESSIONS) + inUse(AUTOMATIC_VCRS), 0u);
    EXPECT_EQ(one.openAsConfigurator(), "ok");
}

TEST_F(ConnectionTest, ItEndsWithARefusedOrASecondOpenSession) {
    FmsHost refused(Socket::Stream);
    EXPECT_EQ(refused.open({.maxBufferSize = 1}), "5/4/1");
    EXPECT_EQ(refused.hear(), "closed");

    FmsHost closing(Socket::Stream);
    EXPECT_EQ(closing.open(), "ok");
    EXPECT_EQ(closing.open(), "5/1/10");
    EXPECT_EQ(closing.hear(), "closed");
}

TEST_F(ConnectionTest, OneThatOpensNoSessionGivesWayOnlyToTheLastHost) {
    // Four sessions leave the silent connection alone. The fifth host needs its place, and once
    // five sessions are open a new connection is closed at once.
    FmsHost silent(Socket::Stream);
    std::array<FmsHost, 4> hosts;
    for (FmsHost& each : hosts)
        EXPECT_EQ(each.open(), "ok");
    EXPECT_EQ(silent.hear(), "");
    EXPECT_EQ(one.open(), "ok");
    EXPECT_EQ(silent.hear(), "closed");
    EXPECT_EQ(FmsHost(Socket::Stream).hear(), "closed");
}

} // namespace
} // namespace hse::test
