// The server's connections in jumping time. tests/system/test_web.py has the rest.

#include "SiteTest.h"
#include <OwnAddress.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>

#include <array>
#include <list>

namespace {

class Browser : public Socket {
public:
    explicit Browser(int address) {
        create(0, Stream, testAddress(address).data());
        const auto [a, b, c, d] = testAddress(0);
        connect({{a, b, c, d}, 8088});
        setReceiveTimeout(1000);
    }
    void type(std::string_view text) { send(text.data(), text.size()); }
    bool isAnswered() {
        type("GET / HTTP/1.1\r\nHost: x\r\n\r\n");
        std::array<char, 10000> text{};
        return recv(text.data(), text.size()) > 0 &&
               std::string_view(text.data()).starts_with("HTTP/1.1 401");
    }
};

TEST_F(SiteTest, ConnectionsWithoutAWholeRequestKeepNobodyOut) {
    useTestAddresses();
    web::startWebServer();
    Browser kept(2);
    EXPECT_TRUE(kept.isAnswered());
    std::list<Browser> others;
    for (int i = 0; i < 99; ++i)
        EXPECT_TRUE(others.emplace_back(3 + i % 2).isAnswered());
    // With kept, 1 + 99 = 100 connections stand open here, and this one more gets no reply before
    // its receive timeout.
    EXPECT_FALSE(Browser(5).isAnswered());
    // After every sleep of 20 s the 99 add one byte that completes no request, while kept sends a
    // whole one. Such bytes must not keep a connection alive: after 4 x 20 = 80 s there has to be
    // room for the newcomer that was refused above, and kept must still be connected.
    for (int i = 0; i < 4; ++i) {
        RTOS_Sleep(20'000);
        for (Browser& other : others)
            other.type("x");
        EXPECT_TRUE(kept.isAnswered()) << "one that asks now and then";
    }
    EXPECT_TRUE(Browser(5).isAnswered());
}

} // namespace
