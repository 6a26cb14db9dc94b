// The media of a pair, against a pseudo-terminal and sockets of the test's own.

#include <Platform/SyncPath.h>

#include <OwnAddress.h>
#include <Platform/Hardware.h>
#include <Platform/HostInterface.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>
#include <SoftAssertions.h>
#include <bsp/KeptMemory.h>
#include <bsp/Settings.h>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::uint16_t PORT = 5000; ///< no program gets it by chance

class SyncPathTest : public testing::Test {
protected:
    SyncPathTest() {
        unlockpt(cable);
        settings::set("sync-line", ptsname(cable));
        settings::set("sync-port", std::to_string(PORT));
        useTestAddresses();
    }

    static void awaitBytes(int descriptor) {
        pollfd awaited{descriptor, POLLIN, 0};
        ASSERT_EQ(poll(&awaited, 1, 60000), 1);
    }
    Bytes receive(SyncMedium medium, std::size_t capacity = 1024) {
        Bytes frame(capacity);
        frame.resize(path.receive(frame, medium).value_or(0));
        return frame;
    }

    SyncPath& path = syncPath();
    const int cable = posix_openpt(O_RDWR | O_NOCTTY);
};

TEST_F(SyncPathTest, NothingGoesWithoutASyncLine) {
    settings::set("sync-line", "");
    EXPECT_FALSE(path.open());
    Bytes frame(8);
    EXPECT_FALSE(path.transmit(frame, SYNC_PATH_SERIAL));
    EXPECT_FALSE(path.receive(frame, SYNC_PATH_ETH1));
}

TEST_F(SyncPathTest, AMissingDeviceIsACableThatIsNotPluggedIn) {
    settings::set("sync-line", "/dev/null");
    ExpectedSoftAssertions expected;
    EXPECT_TRUE(path.open());
    EXPECT_TRUE(path.transmit(Bytes(8), SYNC_PATH_SERIAL));
}

TEST_F(SyncPathTest, TheSerialLineCarriesSlipAtItsSpeed) {
    ASSERT_TRUE(path.open());
    EXPECT_TRUE(path.transmit(Bytes{1, 0xC0, 0xDB, '\n'}, SYNC_PATH_SERIAL));
    Bytes line(100);
    awaitBytes(cable);
    line.resize(read(cable, line.data(), line.size()));
    EXPECT_EQ(line, (Bytes{0xC0, 1, 0xDB, 0xDC, 0xDB, 0xDD, '\n', 0xC0}));

    line.insert(line.end(), {0xC0, 0xC0, 0xDB, 0xDB, 2, 3, 4, 0xC0, 5, 0xC0});
    ASSERT_EQ(write(cable, line.data(), line.size()), std::ssize(line));
    EXPECT_EQ(receive(SYNC_PATH_SERIAL), (Bytes{1, 0xC0, 0xDB, '\n'}));
    EXPECT_EQ(receive(SYNC_PATH_SERIAL, 2), (Bytes{0xDB, 2}));
    EXPECT_EQ(receive(SYNC_PATH_SERIAL), Bytes{5});

    const std::uint32_t start = RTOS_GetTicks();
    for (int frame = 0; frame < 3; ++frame)
        path.transmit(Bytes(1024), SYNC_PATH_SERIAL);
    EXPECT_NEAR(RTOS_GetTicks() - start, 196, 2);
}

TEST_F(SyncPathTest, EthernetCarriesThePartnersDatagramsWhileThePlugIsIn) {
    ASSERT_TRUE(path.open());
    Socket partner, stranger;
    partner.create(PORT, Socket::Datagram, testAddress(2).data());
    stranger.create(PORT, Socket::Datagram, testAddress(3).data());
    SocketAddress own{{}, PORT}, sender;
    std::ranges::copy(testAddress(1), own.ip);
    const auto send = [&](Socket& from, std::uint8_t byte) { from.sendto(&byte, 1, own); };

    send(partner, 1);
    EXPECT_EQ(receive(SYNC_PATH_ETH2), Bytes{});
    path.setPartner(SYNC_PATH_ETH2, testAddress(2));
    send(stranger, 2);
    send(partner, 3);
    EXPECT_EQ(receive(SYNC_PATH_ETH2), Bytes{});
    EXPECT_EQ(receive(SYNC_PATH_ETH2), Bytes{3});

    for (const std::uint8_t pulled : {1, 0}) {
        bsp::keptChip(PLUGS_FILE, 2)[1] = pulled;
        HrdwPollEthernetLinks();
        EXPECT_EQ(HrdwGetEthernetPortLinkStatus(1), pulled == 0);
        EXPECT_TRUE(path.transmit(Bytes{pulled}, SYNC_PATH_ETH2));
    }
    std::uint8_t byte = 9;
    EXPECT_EQ(partner.recvfrom(&byte, 1, sender), 1);
    EXPECT_EQ(byte, 0);
    EXPECT_TRUE(std::ranges::equal(sender.ip, testAddress(1)));
}

} // namespace
