/*
 * Receives the UDP log on a socket of its own and checks which lines arrive and in what form. A
 * Watcher enters its port in the settings, so it is made before UdpLogStart(). The lines are read
 * back afterwards, one datagram at a time.
 */
#include <Platform/Log.h>
#include <Platform/Socket.h>
#include <SoftAssertions.h>
#include <bsp/Settings.h>

#include <gtest/gtest.h>
#include <string>

namespace {

/// Listens as a person with a datagram tool would.
class Watcher : public Socket {
public:
    explicit Watcher(const char* portSetting) {
        create(0, Datagram);
        // With nothing waiting, line() returns an empty string at once, which is how the tests see
        // that no line was sent.
        setBlocking(false);
        settings::set(portSetting, std::to_string(local().port));
    }
    std::string line() {
        char buffer[3000];
        SocketAddress sender;
        const int size = recvfrom(buffer, sizeof buffer, sender);
        if (size > 0)
            connect(sender); // such a tool goes on with the sender that it has heard first
        return size > 0 ? std::string(buffer, static_cast<std::size_t>(size)) : "";
    }
};

} // namespace

TEST(Log, SendsEachLineAsOneDatagramOnceEnabled) {
    ExpectedSoftAssertions expected;
    Watcher watcher("log-port");
    UdpLogMsg("too early");
    UdpLogStart();
    UdpLogMsg("still too early");
    UdpLogEnable(true);
    UdpLogMsg("value %d of %s", 5, "TAG");
    // The first line to arrive is the third one logged: those from before the enabling are
    // dropped, not kept for later.
    EXPECT_EQ(watcher.line(), "value 5 of TAG\n");
    UdpLogMsg("%s", std::string(5000, 'x').c_str());
    SoftAssertionFailed("x != 0", "/some/where/File.cpp", "function", 12);
    // 5000 characters are cut to 1499, which makes 1500 bytes with the line feed.
    EXPECT_EQ(watcher.line(), std::string(1499, 'x') + "\n");
    EXPECT_EQ(watcher.line(),
              "Expression x != 0 fail at file File.cpp, function function, line 12, code 0\n");
    UdpLogEnable(false);
    UdpLogMsg("too late");
    EXPECT_EQ(watcher.line(), "");
}

TEST(Log, ReachesTheMulticastGroup) {
    Watcher watcher("log-multicast-port");
    std::uint8_t group[] = {224, 0, 0, 50};
    std::uint8_t interface[] = {127, 0, 0, 1};
    // Joined on the loopback interface, so the group is reached without a network.
    ASSERT_TRUE(watcher.joinMulticast(group, interface));
    UdpLogStart();
    UdpLogEnable(true);
    ASSERT_TRUE(UdpLogSelect(0, UdpLogMode::Multicast));
    UdpLogMsg("to all");
    EXPECT_EQ(watcher.line(), "to all\n");
}
