// Who gets what, and what restarts the module.

#include "SiteTest.h"

#include "monitor/FirmwareUpdate.h"
#include "monitor/Restart.h"
#include "server/Login.h"
#include "site/Forms.h"
#include "site/Objects.h"
#include <Platform/Eeprom.h>
#include <Platform/RealTimeClock.h>
#include <Platform/Rtos.h>
#include <bsp/Reset.h>

namespace web {
namespace {

/// A reset ends the test's program, and fails it.
void outliveARestart() {
    // Twice the five seconds that a restart waits, so one that was ordered by mistake falls into
    // this sleep.
    RTOS_Sleep(10'000);
}

TEST_F(SiteTest, OnlyImagesNeedNoLogin) {
    std::size_t images = 0;
    for (const Object& object : objects()) {
        const bool image = object.path.starts_with("/i") && !object.isPage();
        const Response response = answer({.path = object.path});
        EXPECT_EQ(response.status, image ? Status::Ok : Status::Unauthorized) << object.path;
        // Counts the answers that carry the object's own content. A page that leaked with a
        // refusal would push the sum above the 19 images, and an empty list of objects would leave
        // it at 0.
        images += response.body == object.content;
    }
    EXPECT_EQ(images, 19u);
    for (const Form& form : forms()) {
        Request anonymous = request("POST", form.path, "IP_A=10.1.2.3");
        anonymous.loggedIn = false;
        EXPECT_EQ(answer(anonymous).status, Status::Unauthorized) << form.path;
    }
    EXPECT_EQ(field("/setupnetwork.html", "IP_A"), "192.168.164.100");
    outliveARestart();
}

TEST_F(SiteTest, LoginIsTheOneOfTheStart) {
    // Built before a login is set, so it stands for a module without one: empty credentials must
    // not match the empty setting.
    Login withoutPassword;
    HrdwSetLogin("ab", "cd");
    Login login;
    HrdwSetLogin("ab", "next");
    for (int round = 0; round < 2; ++round) { // the second one finds a login remembered
        EXPECT_FALSE(withoutPassword.accepts("admin", ""));
        EXPECT_FALSE(withoutPassword.accepts("", ""));
        EXPECT_TRUE(login.accepts("ab", "cd"));
        // Joined, "abc" and "d" give the same text as "ab" and "cd". User and password have to be
        // compared separately, also against a remembered login.
        EXPECT_FALSE(login.accepts("abc", "d"));
        EXPECT_FALSE(login.accepts("ab", "next"));
    }
}

TEST_F(SiteTest, RequestsThatDoNothing) {
    // One byte more than the longest form that is accepted.
    const std::string tooLong(LONGEST_FORM + 1, 'x');
    Request multipart = request("POST", "/Forms/restartcnf");
    multipart.contentType = "multipart/form-data";
    const std::pair<Request, Status> cases[] = {
        {request("HEAD", "/restartcnf.html"), Status::Ok},
        {request("HEAD", "/Forms/restartcnf"), Status::SeeOther},
        {request("GET", "/Forms/restartcnf"), Status::SeeOther},
        {request("POST", "/restartcnf.html"), Status::MethodNotAllowed},
        {request("PUT", "/Forms/restartcnf"), Status::MethodNotAllowed},
        {request("POST", "/Forms/restartcnf", tooLong), Status::TooLarge},
        {multipart, Status::UnsupportedType},
        {request("GET", "/../restartcnf.html"), Status::NotFound},
    };
    for (const auto& [asked, status] : cases)
        EXPECT_EQ(answer(asked).status, status) << asked.method << ' ' << asked.path;
    for (const auto& [path, question] : {std::pair{"/restartcnf.html", "/restart.html"},
                                         {"/fwupdatecnf.html", "/fwupdate.html"}}) {
        // With a browser's user agent these pages do not act but redirect to their question, whose
        // path must be in the first header. The script in the test of the five seconds gets the
        // reset at once instead.
        Request sentHere = request("GET", path);
        sentHere.userAgent = "Mozilla/5.0 (X11; Linux x86_64; rv:128.0) Gecko/20100101";
        const Response response = answer(sentHere);
        EXPECT_EQ(response.status, Status::SeeOther);
        EXPECT_EQ(response.headers.front().second, question);
    }
    // 260 is 256 + 4: cut to eight bits before the check, it would pass for option 4.
    for (const char* option : {"1", "2", "6", "260", "", "x"})
        EXPECT_EQ(submit("restartcnf", std::string("rstoptions=") + option),
                  "Please, select one of the listed options.");
    // Goes past the form and its check, so the function itself has to ignore an option that it
    // does not know.
    WebMonReset(6);
    outliveARestart();
}

TEST_F(SiteTest, AnotherSiteCannotAct) {
    // Pairs a header, as a pointer to member, with a foreign value. The host asked is module:8088,
    // so another port is already another site. The two referers contain the module's address in
    // their path or begin with it, and would pass a search for the text or a comparison of the
    // beginning.
    const std::pair<std::string_view Request::*, const char*> signs[] = {
        {&Request::fetchSite, "cross-site"},
        {&Request::fetchSite, "same-site"},
        {&Request::origin, "http://other"},
        {&Request::origin, "http://module:8089"},
        {&Request::origin, "null"},
        {&Request::referer, "http://other/http://module:8088/"},
        {&Request::referer, "http://module:8088.other/"},
    };
    for (const auto& [header, value] : signs)
        for (Request asked :
             {request("GET", "/restartcnf.html"), request("GET", "/fwupdatecnf.html"),
              request("POST", "/Forms/restartcnf"), request("GET", "/restart.html")}) {
            asked.*header = value;
            EXPECT_EQ(answer(asked).status,
                      asked.path == "/restart.html" ? Status::Ok : Status::Forbidden)
                << asked.path << ' ' << value;
        }
    // Behind a proxy the origin differs from the host asked, and the browser's "same-origin" has
    // to outweigh that. The option x is no valid one, so the accepted form still restarts nothing.
    Request throughProxy = request("POST", "/Forms/restartcnf", "rstoptions=x");
    throughProxy.origin = "https://plant.example";
    throughProxy.fetchSite = "same-origin";
    EXPECT_NE(answer(throughProxy).status, Status::Forbidden);
    outliveARestart();
}

TEST_F(SiteTest, OpeningTheRestartPageResetsAfterFiveSecondsWhateverFollows) {
    const auto openTwice = [&] {
        std::remove(rack.path.c_str()); // no destructor will
        Request script = request("GET", "/restartcnf.html");
        script.userAgent = "Mozilla/5.0 (Windows NT; Windows NT 10.0; en-US) WindowsPowerShell/5.1";
        answer(script);
        // The text written after 4999 ms proves that no reset came early. The second visit must
        // not start the time anew: the reset has to fall into the next 2 ms, at 5000 of 5001.
        // EXPECT_EXIT runs all this in a child process and looks for the text in its stderr.
        RTOS_Sleep(4999);
        std::fputs("still there\n", stderr);
        get("/restartcnf.html");
        RTOS_Sleep(2);
    };
    EXPECT_EXIT(openTwice(), testing::ExitedWithCode(bsp::RESET_EXIT_CODE), "still there");
}

TEST_F(SiteTest, RestartOptionsPrepareTheNextStart) {
    // Option, conditions before, conditions after. Holding turns the lowest bits 01 into 10 (0xA1
    // to 0xA2) and firmware turns them back; the FTP update also sets 0x40 (0x21 to 0x62); a plain
    // restart changes nothing.
    const std::array<std::uint16_t, 3> cases[] = {
        {RESTART_HOLD, 0xA1, 0xA2},
        {RESTART_FIRMWARE, 0xA2, 0xA1},
        {RESTART_FTP_UPDATE, 0x21, 0x62},
        {RESTART_PLAIN, 0xE3, 0xE3},
    };
    for (const auto& [option, before, after] : cases) {
        HrdwSetStartUpConditions(before);
        WebMonReset(static_cast<std::uint8_t>(option));
        // Read without a sleep in between: the conditions must be written by the call, not when
        // the reset comes.
        EXPECT_EQ(HrdwGetStartUpConditions(), after) << option;
    }
    EXPECT_TRUE(GetWebServerState());
    submit("restartcnf", "rstoptions=5");
    EXPECT_FALSE(GetWebServerState());
    EXPECT_EQ(HrdwVerifyNVRamSignature(), NvRamState::Valid);
    submit("restartcnf", "rstoptions=3");
    EXPECT_EQ(HrdwVerifyNVRamSignature(), NvRamState::FactoryStart);
    // The loop left 0xE3, so after the two forms the bit 0x02 is gone.
    EXPECT_EQ(HrdwGetStartUpConditions(), 0xE1);
}

std::string chipText(std::uint32_t address, std::uint32_t length) {
    std::string text(length, '\0');
    Ds1501ExtRamReadBuffer(text.data(), address, length);
    return text;
}

TEST_F(SiteTest, ThisMonitorRunsNoUpdate) {
    submit("fwupdate", "FTPSVRPASS=secret");
    EXPECT_SHOWS(between(get("/fwupdate.html"), "name=\"fwup\"", ">"), "disabled");
    for (const char* page : {"/fwupdate.html", "/fwupdatecnf.html"})
        EXPECT_SHOWS(get(page), "Your monitor is not compatible with this webserver.");
    EXPECT_EQ(chipText(0, 195), "WLTQ" + std::string(191, '\0'));
    outliveARestart();
}

TEST_F(SiteTest, AnotherMonitorFindsTheFtpSettingsInTheClockChip) {
    fwupOldVersion = false;
    submit("fwupdate", "FTPSVRIP=host&FTPSVRPATH=/p&FTPSVRFILENAME=f&FTPSVRUSER=u&FTPSVRPASS=s");
    // An empty password keeps the one entered before: the s found in the chip below comes from the
    // first form.
    submit("fwupdate", "FTPSVRPASS=");
    EXPECT_EQ(get("/fwupdate.html").find("disabled"), std::string::npos);
    // Opening this page is what brings the settings into the chip. A form alone changes the RAM,
    // which is why the path sent later is lost at the warm start.
    EXPECT_SHOWS(get("/fwupdatecnf.html"), "<BR><BR>Restarting ...");
    EXPECT_EQ(chipText(0, 8), "WLTQhost");
    // Fixed places: the path at 20, the file name at 120, the user at 150, the password at 165.
    EXPECT_EQ(chipText(20, 2) + chipText(120, 1) + chipText(150, 1) + chipText(165, 1), "/pfus");
    EXPECT_TRUE(HrdwGetStartUpConditions() & START_FTP_UPDATE);

    submit("fwupdate", "FTPSVRPATH=/only/in/RAM");
    WebMonInitData(StartKind::Warm);
    EXPECT_EQ(field("/fwupdate.html", "FTPSVRPATH"), "/p");
    // Damages the first letter of the mark WLTQ. The next warm start must then discard the
    // settings and leave the mark and 191 zeros, 4 + 191 = 195 bytes.
    Ds1501ExtRamWriteBuffer(0, "X", 1);
    WebMonInitData(StartKind::Warm);
    EXPECT_EQ(chipText(0, 195), "WLTQ" + std::string(191, '\0'));
}

} // namespace
} // namespace web
