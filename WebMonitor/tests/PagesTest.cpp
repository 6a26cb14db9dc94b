// What the pages show.

#include "SiteTest.h"
#include "monitor/Keys.h"
#include "monitor/Lists.h"
#include "site/Page.h"
#include <Platform/Eeprom.h>
#include <Platform/Traceback.h>
#include <bsp/Kernel.h>
#include <labeling/Identity.h>
#include <rackio/MeasuringSupply.h>

#include <regex>

namespace web {
namespace {

using PagesTest = SiteTest;

// Asks with a default context, as no request stands behind it.
std::string text(std::string_view key) {
    return WebMonGetText({}, key);
}
// The pattern has to cover the whole row, not just a part of it.
bool matches(const std::string& row, const char* pattern) {
    return std::regex_match(row, std::regex(pattern));
}

TEST_F(PagesTest, Identity) {
    // This ends the program at a mistake in the built-in pages, so it is enough that it returns.
    requireKnownKeys();
    // 0x11234 is 70196 in decimal, as GETSERIAL shows it. Its low two bytes, 12 and 34, come back
    // at the end of the MAC address below.
    HrdwSetSerialNumber(0x11234);
    // Holds "<", both kinds of quotes and a blank. The first three must come out escaped, as the
    // name stands inside an attribute.
    HrdwSetUsername("<a b=\"c'");
    std::memcpy(aaucSmPdTag, "<script>                       Z", sizeof aaucSmPdTag);
    const std::pair<const char*, const char*> cases[] = {
        {"GETDEVTAG", "TAG: &lt;script&gt;                       Z<BR>"},
        {"GETSERIAL", "Serial number: 70196<BR>"},
        {"GETMONVER", "Monitor name:  BUILT-IN        <BR>Monitor CRC:  00000000<BR>"},
        {"GETBATINFO", "Retention bad (check battery switch) "},
        {"GETPLDVER", "PLD program version: 0x02<BR>PLD software interface version: 0x02 (0x02)<BR>"
                      "PLD device identification: 0x0A (0x0A)<BR>"},
    };
    for (const auto& [key, answer] : cases)
        EXPECT_EQ(text(key), answer);
    EXPECT_EQ(field("/login.html", "HTTPUSER"), "&lt;a b=&quot;c&#39;");
    EXPECT_PRED2(matches, text("MAC_B"), "(..:){4}12:34");
    EXPECT_NE(text("MAC_A"), text("MAC_B"));
    EXPECT_PRED2(matches, text("GETRACKINFO"),
                 "Non redundant rack detected.<BR>Driver \".+\" loaded.<BR>");
    EXPECT_SHOWS(text("GETFIRMVER"), "Firmware name:  QKRM ");

    // Spoils the stored checksum, so that it no longer fits the firmware. It comes last because
    // every later GETFIRMVER would show the error.
    const_cast<FirmwareIdTable&>(firmwareIdTable()).tableCrc = 0x12345;
    EXPECT_PRED2(matches, text("GETFIRMVER"), "Invalid firmware CRC .0000.{4} <> 00012345..<BR>");
}

TEST_F(PagesTest, AnItemIsKnownByItsWholeNameAlone) {
    // Among them are the last of their rows, such as MAC_B and GETRACKST15. Text without an item
    // has nothing unknown either.
    for (const char* item : {"{{GETSERIAL}}", "{{MAC_B}}", "{{GETREDIP11}}", "{{GETRACKST15}}",
                             "{{GETPWRTEMP5}}", "{{field RTCDATE}}", "no item"})
        EXPECT_EQ(unknownItem({"/rtc.html", item}), std::nullopt) << item;
    // Near misses: an index too many, too high or missing, a blank in front, a field without
    // "field ", and IP_A, which is a field of another page's form.
    for (const std::string item :
         {"", "GETSERIAL0", "MAC_", "MAC_C", "GETREDIP02", "GETREDBADC2", "GETRACKST16",
          "GETPWRFREQ0", "RTCDATA", "RTCDATE", "field RTCDATA", "field IP_A", " GETSERIAL"}) {
        // Needs a variable of its own, since the Object holds only a view of it.
        const std::string content = "a {{" + item + "}} b";
        EXPECT_EQ(unknownItem({"/rtc.html", content}), item);
        // An unknown item leaves nothing behind. The two blanks are those before and after it.
        EXPECT_EQ(buildPage({"/rtc.html", content}, {}), "a  b");
    }
}

TEST(RackPageTest, RemoteRackTellsItsSlot) {
    const OwnRack rack;
    rack->rebuild(backplane::Kind::Remote);
    // Comes after the rebuild, so that it meets the remote rack.
    IMBInit();
    EXPECT_PRED2(matches, text("GETRACKINFO"),
                 R"(Redundant remote I/O rack detected.<BR>.*<BR>Current Slot 2\(Left\).<BR>)");
}

TEST_F(PagesTest, BadConditions) {
    EXPECT_EQ(badConditionsText(0), "None      ");
    // 0x0041 has bits 0 and 6 set, and each gives one name, padded to ten characters.
    EXPECT_EQ(badConditionsText(0x0041), "Modbus     : Eth1      ");
    // Bits 10 and 11 are set. The second has no name and is shown by its number.
    EXPECT_EQ(badConditionsText(0x0C00), "UnableSync : Bit 11    ");
}

TEST_F(PagesTest, SuppliesAndRacks) {
    IMBTryAcquireBus();
    rack->plug(2, 3, backplane::ModuleType::SUPPLY);
    // The states belong to input voltage, output voltage, output current, ripple and temperature,
    // in this order. Each is a set of bits: 5 is 1 and 4, so the output current shows both
    // "Warning Low" and "Fail Low".
    rack->setReport(2, 3, {.states = {0, 1, 5, 2, 8}});
    rack->setSupply(13, backplane::Supply::Failed);
    ps_setup[0] = {2, 3};
    // This position is selected but has no report, which must read "Not available." and not "Not
    // selected."
    ps_setup[1] = {SupplyPosition::RACK_Z, 1};
    const std::string warningLow = "<font color=\"#FDD017\"><b>Warning Low</b></font>";
    // Position 5 is the last and is left empty, while 6 does not exist, so their answers differ.
    // The three racks show one colour each: present, failed and absent.
    const std::pair<const char*, std::string> cases[] = {
        {"GETPWRADDR0", "Rack 2, Slot 3.</td><td>"},
        {"GETPWRINPV0", "<font color=\"#347C17\"><b>OK</b></font>"},
        {"GETPWROUTV0", warningLow},
        {"GETPWROUTC0", warningLow + ",<font color=\"red\"><b>Fail Low</b></font>"},
        {"GETPWRRIPP0", "<font color=\"#FDD017\"><b>Warning High</b></font>"},
        {"GETPWRTEMP0", "<font color=\"red\"><b>Fail High</b></font>"},
        {"GETPWRADDR1", "<td>Rack Z, Slot 1</td><td>"},
        {"GETPWRTEMP1", "Not available.</td><td>"},
        {"GETPWRADDR5",
         "Not selected. See <a href=\"pwrsetup.html\" target=\"contents\">Power Supply Setup</a>"},
        {"GETPWRINPV5", "Not selected."},
        {"GETPWRINPV6", "Invalid power supply."},
        {"GETRACKST02", "<td style=\"background-color: rgb(51,204,0);\">R02</td>"},
        {"GETRACKST13", "<td style=\"background-color: rgb(255,0,0);\">R13</td>"},
        {"GETRACKST15", "<td style=\"background-color: rgb(240,240,240);\">R15</td>"},
    };
    for (const auto& [key, answer] : cases)
        EXPECT_EQ(text(key), answer) << key;
}

TEST_F(PagesTest, ThreadListBeginsWithTheCallerAndEndsAtTwenty) {
    // With the caller these are more than 20 threads, so the list has to be cut.
    for (int i = 0; i < 25; ++i)
        kernel::createThread({.name = "<a long name of a thread>",
                              .priority = 9,
                              .entry = [](std::uintptr_t) {},
                              .timeSliceMs = 7,
                              .preemptable = false});
    const List list = WebMonGetTasksText();
    ASSERT_EQ(list.rows.size(), 20u);
    EXPECT_PRED2(matches, list.rows[0], R"(\[1\] Test, 0x0000.{4}, READY +, 16, 16, \d+, 0)");
    // The name is cut to 20 characters before it is escaped, so "&lt;" counts as one. The final 7
    // is the time slice given above.
    EXPECT_PRED2(matches, list.rows[19],
                 R"(\[20\] &lt;a long name of a th, 0x0000.{4}, SUSPENDED +, 9, 0, 0, 7)");
    EXPECT_SHOWS(get("/tasks.html"), "<option selected>[1] Test");
}

TEST_F(PagesTest, TracebackAndHeapLists) {
    LogTracebackEvent(60, 0xABC, 7, "a<b", 12);
    const List events = WebMonGetTracebackText();
    ASSERT_EQ(events.rows.size(), 2u) << "the erasing, and this one";
    // The number, the two values and the text are those logged above, with the values as eight
    // hexadecimal digits and the "<" escaped.
    EXPECT_PRED2(matches, events.rows[1],
                 R"(\[1\], 60, 0x00000ABC, 0x00000007, \d\d:\d\d:\d\d, \d{8}, 12, a&lt;b)");

    mallocX(128 * 1024);
    const List heaps = WebMonGetHeapText();
    ASSERT_EQ(heaps.rows.size(), 3u);
    EXPECT_PRED2(matches, heaps.rows[0], R"(RTOS Heap, \d+kb(, 0x0.{7}){3}, \d\d%, \d\d%)");
    // The size appears twice: 512kb is 0x00080000 bytes, as 1536kb is 0x00180000 in the row after
    // it.
    EXPECT_EQ(heaps.rows[1], "Non Volatile Heap, 512kb, 0x00000000, na, 0x00080000,  74%, na");
    EXPECT_SHOWS(heaps.rows[2], "System Memory Pool, 1536kb, 0x00000000, na, 0x00180000,  ");
}

} // namespace
} // namespace web
