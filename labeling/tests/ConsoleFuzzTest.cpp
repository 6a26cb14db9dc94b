// Nonsense at the console of a running plant, made from every command that "help" lists.

#include "WholeModule.h"
#include <Platform/HostInterface.h>
#include <Platform/Socket.h>

#include <Fuzzer.h>
#include <set>
#include <sstream>

namespace {

constexpr std::uint16_t PORT = 2323;

// Keeps one logged-in session for the whole test, so that what one line leaves behind in the
// console meets the next.
class ConsoleNonsense : public WholeModule {
protected:
    void logIn() {
        SocketAddress console{.port = PORT};
        std::ranges::copy(hostInterface(0).address, console.ip);
        ASSERT_TRUE(_user.create(0, Socket::Stream));
        ASSERT_TRUE(_user.connect(console));
        // A console that hangs is noticed after a minute: recv then fails and type() answers "".
        _user.setReceiveTimeout(60'000);
        // The line end after the password is added by type(), so its marker is the first thing
        // typed in the session.
        ASSERT_NE(type(std::string("admin\r\n") + PASSWORD), "");
    }

    /// Answers the replies to what is typed, or nothing when the console takes no more commands.
    std::string type(std::string text) {
        // IAC SE ends a telnet subnegotiation that the text may have left open, which would
        // swallow the marker. It is sent twice because after a trailing 0xFF the first one is read
        // as a doubled 0xFF, a plain data byte, and ends nothing.
        constexpr char LEAVE_TELNET_COMMAND[] = "\xFF\xF0\xFF\xF0";
        text += std::string(text.find('\xFF') == text.npos ? "" : LEAVE_TELNET_COMMAND) +
                "\r\nthe-end\r\n";
        _user.sendall(text.data(), text.size());
        std::string replies;
        // "the-end" is no command. Its refusal, followed by a new prompt, shows that everything
        // typed before it has been dealt with.
        while (!replies.ends_with("\"the-end\"; \"help\" lists them.\r\n> ")) {
            char some[4096];
            RTOS_Sleep(1); // the replies gather
            const int length = _user.recv(some, sizeof some);
            // A closed session and a timeout look the same to the caller.
            if (length <= 0)
                return "";
            replies.append(some, static_cast<std::size_t>(length));
        }
        return replies;
    }

    /// All but those that end the session or wait for the sync line.
    std::set<std::string> commands() {
        std::set<std::string> names;
        std::istringstream help(type("help all"));
        // Takes the first word of each line. The refusal of the marker and the prompt give words
        // too, which merely adds nonsense.
        for (std::string name, rest; help >> name && std::getline(help, rest);)
            names.insert(name);
        // erase() has to find each name: if a command were renamed, the test would otherwise type
        // it and lose its session.
        for (const char* name : {"reset", "factory", "exit", "rxsync"})
            EXPECT_EQ(names.erase(name), 1u) << name;
        return names;
    }

private:
    Socket _user;
};

TEST_F(ConsoleNonsense, HarmsNobody) {
    startPlant();
    shell("qkrm-ladder download examples/motor.ladder && qkrm-ladder run");
    logIn();
    std::vector<std::string> lines = {"net a 10.1.2.3 255.255.0.0", "net gateway 10.1.0.1",
                                      "net dhcp on", "clock 2030-12-31 23:59:59",
                                      "\xFF\xFD\x01\xFF\xFA\x18vt100\xFF\xF0hs\be\x7F"};
    // Each command is tried bare and with seven sets of arguments, among them values at the 16-bit
    // and 32-bit limits and a negative one.
    for (const std::string& name : commands())
        for (const char* arguments : {"", " 1", " 0 2 7 255", " 14 3 15 1 2", " 65535 -1",
                                      " 4294967295 2147483648", " 1009 2", " all on"})
            lines.push_back(name + arguments);
    for (int option = 0; option < 100; ++option)
        lines.push_back("dred " + std::to_string(option) + " 1");
    std::vector<Fuzzer::Input> examples;
    for (const std::string& line : lines)
        examples.emplace_back(line.begin(), line.end());

    for (Fuzzer fuzzer(examples); fuzzer.more();) {
        const Fuzzer::Input input = fuzzer.next();
        const std::string typed(input.begin(), input.end());
        // Stops at the first input that costs the session and prints it, so that it can be
        // repeated.
        ASSERT_NE(type(typed), "") << testing::PrintToString(typed);
    }
    type("dred 63"); // option 62 keeps HSE hosts out, as while a pair synchronises
    // An answering console is not enough: the blocks and the ladder program must have survived as
    // well.
    EXPECT_NE(shell("qkrm-blocks show").find("macrocycle 200 ms"), std::string::npos);
    EXPECT_NE(shell("qkrm-ladder show").find("MOTOR"), std::string::npos);
}

} // namespace
