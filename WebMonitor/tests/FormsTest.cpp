// What the forms store and refuse. The checks that the scripts make too are tried on both sides in
// tests/system/test_web_browser.py.

#include "site/Forms.h"
#include "SiteTest.h"
#include "monitor/FirmwareUpdate.h"
#include <Platform/Eeprom.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Rtos.h>
#include <rackio/MeasuringSupply.h>

#include <Fuzzer.h>

namespace web {
namespace {

using FormsTest = SiteTest;

// The page where the tests read back what the form has stored.
constexpr char NETWORK[] = "/setupnetwork.html";

TEST_F(FormsTest, OneFormMovesToAnotherNetwork) {
    EXPECT_EQ(submit("setupnetwork", "IP_A=10.1.2.3&NETMASK_A=255.255.255.0&IP_B=192.168.165.100&"
                                     "NETMASK_B=255.255.0.0&DEFGATE=10.1.2.1&Submit=+Update+"),
              "");
    EXPECT_EQ(storedNetwork(0), (bsp::Network{{10, 1, 2, 3}, {255, 255, 255, 0}}));
    EXPECT_EQ(field(NETWORK, "NETMASK_B"), "255.255.0.0");
    EXPECT_EQ(field(NETWORK, "DEFGATE"), "10.1.2.1");
}

// Calls the setters directly instead of submitting, so that the test can look at the storage
// between the last field and finish().
TEST_F(FormsTest, NoPowerLossLeavesAPartOfTheNetworkForm) {
    const NetworkSetUp before = storedNetworkSetUp();
    Change change;
    const auto fieldOf = [](const char* name) {
        return formAt("/Forms/setupnetwork")->field(name)->kind;
    };
    std::get<CheckBox>(fieldOf("DHCP")).set(change, true);
    for (const auto& [name, text] :
         {std::pair{"IP_A", "10.1.2.3"}, {"NETMASK_B", "255.255.0.0"}, {"DEFGATE", "10.1.2.1"}})
        std::get<TextField>(fieldOf(name)).set(change, text);
    // Four setters have run by now, and a power loss at this point would still find the old set-up
    // complete.
    EXPECT_EQ(storedNetworkSetUp(), before);
    change.finish();
    EXPECT_EQ(change.status, "");
    const bsp::Network a{{10, 1, 2, 3}, {255, 255, 255, 0}};
    const bsp::Network b{{192, 168, 165, 100}, {255, 255, 0, 0}};
    EXPECT_EQ(storedNetworkSetUp(), (NetworkSetUp{{a, b}, {10, 1, 2, 1}, true}));
}

TEST_F(FormsTest, FieldsCountInTheOrderOfTheRequestAndAreRefusedAlone) {
    // The gateway is judged first, against the old networks, and is refused. IP_A after it is
    // still taken, which the next submission builds on.
    EXPECT_EQ(submit("setupnetwork", "DEFGATE=10.1.2.1&IP_A=10.1.2.3"),
              "Invalid gateway address. ");
    EXPECT_EQ(submit("setupnetwork", "IP_B=10.1.2.9&NETMASK_B=255.0.0.0&DEFGATE=192.1.1.1"),
              "IP or network conflict. ");
    EXPECT_EQ(storedNetwork(1), (bsp::Network{{192, 168, 165, 100}, {255, 0, 0, 0}}));
    EXPECT_EQ(field(NETWORK, "DEFGATE"), "192.1.1.1");
    EXPECT_EQ(between(get(NETWORK), "role=\"alert\">", "<"), "") << "a message is shown once";
}

TEST_F(FormsTest, WhatIsNoAddressOrMaskIsRefused) {
    const bsp::Network before = storedNetwork(0);
    // One copy has 21 bytes, so the loop ends with 191 copies or 4011 bytes, still below
    // LONGEST_FORM. The message must come once, not once for each copy.
    std::string repeated;
    while (repeated.size() < 4000)
        repeated += "IP_A=192.168.165.100&";
    const std::pair<std::string, const char*> cases[] = {
        {"IP_A=10.1.2.300", "Invalid IP address. "},
        {"IP_A=10.1.2", "Invalid IP address. "},
        {"IP_A=10.1.2.3.4", "Invalid IP address. "},
        {"IP_A=0.0.0.0", "Invalid IP address. "},
        {"IP_A=224.0.0.1", "Invalid IP address. "},
        {"NETMASK_A=", "Invalid netmask. "},
        {"NETMASK_A=0.0.0.0", "Invalid netmask. "},
        {"NETMASK_A=255.0.255.0", "Invalid netmask. "},
        {"DEFGATE=192.168.164.257", "Invalid gateway address. "},
        {"IP_A=10.1.2.255", "Invalid IP address. "},
        {"NETMASK_A=255.255.255.255", "Invalid IP address. "},
        {"NETMASK_A=255.0.0.0", "IP or network conflict. "},
        {repeated, "IP or network conflict. "},
    };
    for (const auto& [body, message] : cases) {
        EXPECT_EQ(submit("setupnetwork", body), message) << body;
        // As no case may change the network, each one starts from the same values and their order
        // does not matter.
        EXPECT_EQ(storedNetwork(0), before) << body;
    }
}

TEST_F(FormsTest, TheCheckBoxChangesOneBitAndOnlyInItsForm) {
    // 0xC3 and 0xE3 differ only in bit 5 (0x20), the one that the box sets. The other bits must
    // survive both ways.
    HrdwSetStartUpConditions(0xC3);
    submit("setupnetwork", "DHCP=on");
    // An empty submission clears the boxes of its own form, and this form has no such box, so the
    // bit must stay set.
    submit("rtc", "");
    EXPECT_EQ(HrdwGetStartUpConditions(), 0xE3);
    EXPECT_SHOWS(get(NETWORK), "name=\"DHCP\" checked>");
    submit("setupnetwork", "");
    // Neither name is a field of the clock's form, so both are passed over.
    submit("rtc", "DHCP=on&IP_A=10.1.2.3");
    EXPECT_EQ(HrdwGetStartUpConditions(), 0xC3);
    EXPECT_EQ(field(NETWORK, "IP_A"), "192.168.164.100");
}

TEST_F(FormsTest, LoginChangesOnlyWhenConfirmed) {
    EXPECT_EQ(submit("login", "HTTPUSER=operator&HTTPPASS=first_1&HTTPPASSCNF=first_1"), "");
    // In turn: a password without its confirmation, an empty user, a password whose last copy no
    // longer matches the confirmation, and a user with a zero byte.
    for (const char* body : {"HTTPUSER=x&HTTPPASS=other", "HTTPUSER=&HTTPPASS=a&HTTPPASSCNF=a",
                             "HTTPPASS=a&HTTPPASSCNF=a&HTTPPASS=b", "HTTPUSER=x%00"})
        EXPECT_NE(submit("login", body), "") << body;
    EXPECT_TRUE(checkLogin("operator", "first_1"));
    EXPECT_EQ(field("/login.html", "HTTPUSER"), "operator");
    EXPECT_EQ(field("/login.html", "HTTPPASS"), "");

    // An empty password with an empty confirmation changes the user alone. The last line shows
    // that "first_1" still holds for "next".
    EXPECT_EQ(submit("login", "HTTPUSER=next&HTTPPASS=&HTTPPASSCNF="), "");
    // While the settings give a password, the form must refuse even a new user and name the
    // variable in its message.
    settings::set("login-password", "given");
    EXPECT_SHOWS(submit("login", "HTTPUSER=third"), "QKRM_LOGIN_PASSWORD");
    EXPECT_TRUE(checkLogin("next", "first_1"));
}

TEST_F(FormsTest, NoPowerLossLeavesTheNewUserWithTheOldPassword) {
    submit("login", "HTTPUSER=old&HTTPPASS=first&HTTPPASSCNF=first");
    // The thread's function captures nothing, so its result needs a static variable.
    static StoredLogin meanwhile; // while the password is hashed
    RTOS_CreateThread([](std::uintptr_t) { meanwhile = storedLogin(); }, 0, "Witness", 1000, 0, 20);
    submit("login", "HTTPUSER=new&HTTPPASS=second&HTTPPASSCNF=second");
    RTOS_Sleep(1);
    // The witness may have read the login before or after the change. Either pair is right, but a
    // mixture would fail both checks.
    EXPECT_TRUE(checkLogin("old", "first", meanwhile) || checkLogin("new", "second", meanwhile));
    EXPECT_TRUE(checkLogin("new", "second"));
}

TEST_F(FormsTest, TheClockIsLocalAndReachesThePartner) {
    static RtcTime told;
    setPartnerClockSetter([](const RtcTime& time) { told = time; });
    // Local time is one hour ahead here, so the 07:08:09 that is typed must reach the partner as
    // 06:08:09.
    setLocalTimeRule({.difference = 3600});
    EXPECT_EQ(submit("rtc", "RTCDATE=02%2F29%2F2028&RTCTIME=07%3A08%3A09"), "");
    EXPECT_EQ(secondsOf(told), 1835417289) << "2028-02-29 06:08:09";
    // The date in this body is valid, yet it must not be stored without its time. The fields read
    // at the end still show 2028.
    EXPECT_EQ(submit("rtc", "RTCDATE=01/01/2030&RTCTIME=24:00:00"), "Please enter a valid hour");
    EXPECT_EQ(submit("rtc", "RTCDATE=01/01/2050"), "The clock holds the years 1973 to 2035");
    EXPECT_EQ(field("/rtc.html", "RTCDATE"), "02/29/2028");
    EXPECT_EQ(field("/rtc.html", "RTCTIME"), "07:08:09");
}

TEST_F(FormsTest, FtpFieldsAreCutAndHoldNoCommands) {
    // The user has 17 characters, of which 14 are kept. The path decodes to a quote, "><b>", a
    // blank and "&", which would break out of the value attribute if shown unescaped.
    submit("fwupdate", "FTPSVRUSER=0123456789abcdefg&FTPSVRPATH=%22><b>+%26&FTPSVRPASS=secret");
    // "%0D%0A" is the line end that closes an FTP command, so "DELE b" would reach the server as a
    // command of its own.
    for (const char* name : {"IP", "PATH", "FILENAME", "USER", "PASS"})
        EXPECT_SHOWS(submit("fwupdate", std::string("FTPSVR") + name + "=a%0D%0ADELE+b"),
                     "control characters");
    EXPECT_EQ(field("/fwupdate.html", "FTPSVRUSER"), "0123456789abcd");
    EXPECT_EQ(field("/fwupdate.html", "FTPSVRPATH"), "&quot;&gt;&lt;b&gt; &amp;");
    EXPECT_EQ(get("/fwupdate.html").find("secret"), std::string::npos);
    EXPECT_STREQ(fwftp.password, "secret");
}

TEST_F(FormsTest, SupplyFormSetsTheFirstTwoPositions) {
    EXPECT_EQ(ps_setup[5], NO_SUPPLY);
    // Set behind the form's back: the third position has no fields there, so it must outlast the
    // submission, including its "pwr2rackoptions".
    ps_setup[2] = {2, 2};
    EXPECT_EQ(submit("pwrsetup", "pwr0rackoptions=15&pwr0slotoptions=3&pwr1rackoptions=16&"
                                 "pwr1slotoptions=1&pwr2rackoptions=0"),
              "");
    for (const char* body : {"pwr0rackoptions=18", "pwr0slotoptions=5", "pwr1slotoptions=2"})
        EXPECT_NE(submit("pwrsetup", body), "") << body;
    // A warm start must keep the positions that the form has stored.
    WebMonInitData(StartKind::Warm);
    EXPECT_EQ(ps_setup,
              (decltype(ps_setup){{{15, 3}, {16, 1}, {2, 2}, NO_SUPPLY, NO_SUPPLY, NO_SUPPLY}}));
    EXPECT_SHOWS(get("/pwrsetup.html"), "<option value=\"16\" selected>Rack Z</option>");
}

TEST_F(FormsTest, NonsenseLeavesASoundSetUp) {
    // No example names an FTP server: nothing is to be called.
    const std::pair<const char*, std::string> examples[] = {
        {"login", "HTTPUSER=admin&HTTPPASS=&HTTPPASSCNF=&"},
        {"setupnetwork", "DHCP=on&IP_A=10.1.2.3&NETMASK_A=255.255.0.0&DEFGATE=10.1.2.1&"},
        {"rtc", "RTCDATE=12%2F31%2F2030&RTCTIME=23%3A59%3A59&"},
        {"fwupdate", "FTPSVRPATH=%2Fa+b&FTPSVRFILENAME=%3Cf%3E&FTPSVRUSER=u&FTPSVRPASS=p&"},
        {"pwrsetup", "pwr0rackoptions=16&pwr0slotoptions=1&pwr1rackoptions=3&pwr1slotoptions=2&"},
        {"restartcnf", "rstoptions=4&"},
    };
    for (const auto& [form, body] : examples)
        for (Fuzzer fuzzer({{body.begin(), body.end()}}, 500); fuzzer.more();) {
            const Fuzzer::Input input = fuzzer.next();
            // Built from both iterators, as the input may hold zero bytes, at which a C string
            // would end.
            submit(form, std::string(input.begin(), input.end()));
        }
    // Whatever nonsense was accepted, a position is either empty or within the racks up to 16 and
    // the slots 0 to 3.
    for (const SupplyPosition position : ps_setup)
        EXPECT_TRUE(position == NO_SUPPLY || (position.rack <= 16 && position.slot < 4));
    EXPECT_NE(field("/login.html", "HTTPUSER"), "");
    // A good submission must still pass after all that, whichever networks the inputs have left
    // behind.
    EXPECT_EQ(submit("setupnetwork", "IP_A=10.9.9.9&NETMASK_A=255.0.0.0&DEFGATE=10.0.0.1"), "");
}

} // namespace
} // namespace web
