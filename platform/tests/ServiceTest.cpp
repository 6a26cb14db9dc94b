#include <OwnAddress.h>
#include <Platform/Service.h>
#include <bsp/Guard.h>

#include <gtest/gtest.h>

namespace {

class Services : public testing::Test {
protected:
    Services() { useTestAddresses(); }

    const testing::ExitedWithCode failure{EXIT_FAILURE};
};

} // namespace

TEST_F(Services, SettingSocketAndLineFollowFromTheDeclaration) {
    Service pages({.name = "Pages", .type = Socket::Stream, .port = 8080, .setting = "pages-port"});
    Service closed({.name = "Closed", .type = Socket::Datagram, .port = 1090, .optional = true});
    settings::set("pages-port", "8081");
    EXPECT_EQ(servicesObjection(), "");
    Socket listener, client;
    ASSERT_TRUE(pages.listen(listener, 1));
    client.create(0, Socket::Stream);
    EXPECT_TRUE(client.connect(listener.local(), 1000));

    testing::internal::CaptureStdout();
    announceServices();
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Pages                TCP at " + settings::interfaceB.text() + " 8081\n");
}

TEST_F(Services, TwoAtOnePortAreRefused) {
    Service first({.name = "First", .type = Socket::Stream, .port = 8080});
    Service second({.name = "Second", .type = Socket::Stream, .port = 8080});
    EXPECT_TRUE(servicesObjection().starts_with("Second: port 8080")) << servicesObjection();
}

TEST_F(Services, OneThatDoesNotListenEndsTheStart) {
    Service silent({.name = "Silent", .type = Socket::Datagram, .port = 8080});
    EXPECT_EXIT(announceServices(), failure, "Silent.* does not listen");
    Socket rival, socket;
    ASSERT_TRUE(silent.listen(rival, 0));
    EXPECT_FALSE(silent.listen(socket, 0));
    bsp::setStarting(true);
    EXPECT_EXIT(silent.listen(socket, 0), failure, "cannot start: Silent: port 8080");
    ASSERT_TRUE(silent.listen(rival, 0, 4000));
    EXPECT_FALSE(silent.listen(socket, 0, 4000)) << "a host's port may come free later";
}

TEST_F(Services, OnlyAHostsAddressOnThisMachineIsTaken) {
    for (const char* address : {"192.0.2.1", "127.255.255.255", "224.0.0.1", "0.0.0.0"}) {
        settings::set("interface-a", address);
        EXPECT_TRUE(servicesObjection().starts_with(address)) << servicesObjection();
    }
}
