// The console's connections in jumping time. tests/system/test_console.py has the rest.

#include <OwnAddress.h>
#include <Platform/Console.h>
#include <Platform/Eeprom.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>

#include <array>
#include <gtest/gtest.h>
#include <string>

namespace {

// A client that connects to the console on construction. Its receive timeout of one second is what
// ends hear().
class User : public Socket {
public:
    User() {
        const auto [a, b, c, d] = testAddress(0);
        create(0, Stream);
        EXPECT_TRUE(connect({{a, b, c, d}, 2323}));
        setReceiveTimeout(1000);
    }
    /// One byte every `pause`.
    void type(const std::string& line, std::uint32_t pause) {
        for (const char character : line) {
            // The pause comes before the byte, so even a single character lets the time pass.
            RTOS_Sleep(pause);
            send(&character, 1);
        }
    }
    /// All that comes until a second of silence.
    std::string hear() {
        std::string heard;
        char text[1000];
        // A connection closed by the console ends the loop just as silence does.
        for (int size; (size = recv(text, sizeof text)) > 0;)
            heard.append(text, static_cast<std::size_t>(size));
        return heard;
    }
};

bool has(const std::string& text, const char* wanted) {
    return text.find(wanted) != text.npos;
}

TEST(Console, WhoTypesWithoutLoggingInKeepsNobodyOut) {
    useTestAddresses();
    ASSERT_TRUE(HrdwSetLogin("tester", "s3cret-1"));
    startConsole();
    // These three take up all places, so the next one to connect hears that the console is in use.
    std::array<User, 3> others;
    EXPECT_TRUE(has(User().hear(), "in use"));
    // Three rounds of three users at 10 s each are 90 s of typing without a login. After that a
    // place must be free again, although bytes kept coming.
    for (int i = 0; i < 3; ++i)
        for (User& other : others)
            other.type("x", 10'000);

    User slow;
    EXPECT_TRUE(has(slow.hear(), "User: "));
    // 15 bytes at 3 s each take 45 s: a slow but honest login has to fit into the time allowed.
    slow.type("tester\r\nwrong\r\n", 3000);
    EXPECT_TRUE(has(slow.hear(), "wrong."));
    slow.type("tester\r\ns3cret-1\r\n", 3000);
    EXPECT_TRUE(has(slow.hear(), "> "));
    // Once logged in, a user may be silent for 500 s and still gets a prompt.
    RTOS_Sleep(500'000);
    slow.type("\r\n", 1);
    EXPECT_TRUE(has(slow.hear(), "> "));
}

} // namespace
