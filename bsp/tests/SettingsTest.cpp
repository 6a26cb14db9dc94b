#include <bsp/Settings.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

settings::Port telnetPort("telnet-port", "2323", "of the console");
settings::Port logPort("log-port", "6972", "of the log");
settings::Group group("group", "224.0.0.33", "of all modules");
settings::Secret password("login-password", "", "of the user");

class Settings : public testing::Test {
protected:
    Settings() {
        char path[] = "/tmp/qkrm-test-XXXXXX";
        directory = mkdtemp(path);
        setenv("QKRM_STATE", directory.c_str(), 1);
    }
    ~Settings() override { std::filesystem::remove_all(directory); }

    void writeFile(const std::string& text) { std::ofstream(directory + "/qkrm.conf") << text; }

    static std::string load(std::vector<std::string> arguments) {
        std::vector<char*> pointers;
        for (auto& argument : arguments)
            pointers.push_back(argument.data());
        return settings::loadAll(pointers);
    }

    std::string directory;
};

bool contains(const std::string& text, const char* part) {
    return text.find(part) != text.npos;
}

} // namespace

TEST_F(Settings, TheFirstSourceThatHasAValueCounts) {
    writeFile("# of this plant\n\n log-port = 1003 \ntelnet-port=1003\ninterface-a = 10.0.0.1\n");
    setenv("QKRM_LOG_PORT", "1002", 1);
    setenv("QKRM_TELNET_PORT", "1002", 1);
    EXPECT_EQ(load({"--telnet-port=1001"}), "");
    EXPECT_EQ(telnetPort.value(), 1001);
    EXPECT_EQ(logPort.value(), 1002);
    EXPECT_EQ(settings::interfaceA.value(), (std::array<std::uint8_t, 4>{10, 0, 0, 1}));
    EXPECT_EQ(settings::interfaceB.text(), "127.0.1.1");
}

TEST_F(Settings, MistakesAreNamed) {
    struct Mistake {
        const char* argument;
        const char* named;
    };
    for (auto [argument, named] : {
             Mistake{"--telnet-prot=1", "--telnet-prot"},
             {"start", "start"},
             {"--telnet-port", "--telnet-port"},
             {"--telnet-port=0", "telnet-port"},
             {"--telnet-port=65536", "telnet-port"},
             {"--telnet-port=23x", "telnet-port"},
             {"--interface-a=localhost", "interface-a"},
             {"--group=127.0.0.1", "multicast"},
             {"--login-password=secret", "QKRM_LOGIN_PASSWORD"},
         }) {
        const auto error = load({argument});
        EXPECT_TRUE(contains(error, named)) << argument << ": " << error;
        EXPECT_FALSE(contains(error, "secret")) << error;
    }
    writeFile("log-port = 1\nnonsense = 2\n");
    auto error = load({});
    EXPECT_TRUE(contains(error, "nonsense") && contains(error, "line 2")) << error;
    writeFile("login-password secret\n");
    error = load({});
    EXPECT_TRUE(contains(error, "line 1") && !contains(error, "secret")) << error;
    writeFile("log-port = 1\n\nlog-port = 2\n");
    error = load({});
    EXPECT_TRUE(contains(error, "log-port is given twice") && contains(error, "line 3")) << error;
    error = load({"--log-port=1", "--telnet-port=2", "--log-port=1"});
    EXPECT_EQ(error, "log-port is given twice (command line)");
    setenv("QKRM_LOGIN_PASWORD", "secret", 1);
    writeFile("");
    EXPECT_EQ(load({}), "There is no setting QKRM_LOGIN_PASWORD; --help lists them");
    EXPECT_EQ(settings::load(), "") << "a tool knows few of them";
    unsetenv("QKRM_LOGIN_PASWORD");
    setenv("QKRM_HOME", "/opt/qkrm", 1);
    EXPECT_EQ(load({}), "") << "a variable of somebody else's";
}

TEST_F(Settings, AFileThatCannotBeReadIsNoMissingOne) {
    const std::string file = directory + "/qkrm.conf";
    EXPECT_EQ(settings::load(), "");
    std::filesystem::create_directory(file);
    EXPECT_EQ(settings::load(), file + " cannot be read: Is a directory");
    std::filesystem::remove(file);
    std::filesystem::create_symlink("nowhere", file);
    EXPECT_EQ(load({}), file + " cannot be read: No such file or directory");
}

TEST_F(Settings, HelpListsThemWithoutSecretValues) {
    writeFile("login-password = open sesame\n");
    ASSERT_EQ(load({}), "");
    EXPECT_EQ(password.value(), "open sesame");
    EXPECT_TRUE(contains(settings::help(), "--log-port=6972\n    of the log"));
    EXPECT_TRUE(contains(settings::help(), "QKRM_LOGIN_PASSWORD="));
    EXPECT_FALSE(contains(settings::help(), "sesame"));
}

TEST_F(Settings, AToolSkipsWhatOnlyTheModuleKnows) {
    setenv("HOME", "/home/someone", 1);
    writeFile("of-the-module = 2\nrack = ~/rack\n");
    EXPECT_EQ(settings::load(), "");
    EXPECT_EQ(settings::rack.value(), "/home/someone/rack");
}

TEST(SettingsDeathTest, AWrongDeclarationEndsTheProgram) {
    const testing::ExitedWithCode failure(EXIT_FAILURE);
    EXPECT_EXIT(settings::Number("log-port", "1", ""), failure, "log-port is declared twice");
    EXPECT_EXIT(settings::Port("web-port", "", ""), failure, "default of web-port");
}
