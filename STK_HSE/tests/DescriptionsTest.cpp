// Object descriptions from their H1 form to their HSE form.

#include "../source/objects/Descriptions.h"
#include "TestStack.h"

using namespace hse;
using hse::test::Datagram;

namespace {

/// Empty when it is refused.
Datagram converted(const Datagram& description, bool longForm, std::size_t room = 1000) {
    Datagram response(room);
    ByteWriter out(response);
    response.resize(FormatObjDesc(out, description, longForm) ? out.size() : 0);
    return response;
}

// clang-format off
constexpr struct {
    bool longForm;
    const char* h1;
    const char* hse;
} DESCRIPTIONS[] = {
    {false, "012C 07 0008 0004", "FFFF1700 00140000 0000012C 00000008 00000004"},
    {true,  "012C 07 0008 0004 01020304 00001234 02 AABB",
            "FFFF1701 00260000 0000012C 00000008 00000004 0000000000001234 01020304 00000002 AABB"},
    {false, "0101 08 0007 04 18", "FFFF1800 00180000 00000101 00000018 00000007 00000004"},
    {true,  "0005 09 0041 01020304 02 AABB FFFFFFFF 00000001",
            "FFFF1901 002E0000 00000005 00000041 00000000 FFFFFFFFFFFFFFFF 0000000000000001 01020304 00000002 AABB"},
    {true,  "0005 0A 02 01020304 01 04B1 04B5 01 AA",
            "FFFF1A01 00210000 00000005 01000002 000004B1 000004B5 01020304 00000001 AA"},
    {true,  "01F9 02 097A 01020304 00000001 06 02 01 00",
            "FFFF1201 00280000 000001F9 06020000 0000097A 00000001 FFFFFFFFFFFFFFFF 01020304 00000000"},
    {true,  "0005 03 01 01020304 0A 0B 0C 01F9 00",
            "FFFF1301 00200000 00000005 0A0B0C00 00000001 000001F9 01020304 00000000"},
    {false, "0005 04 0006 07 FF", "FFFF1400 00180000 00000005 000000FF 00000006 00000007"},
    {true,  "005A 06 01 0009 0020", "FFFF1601 00180000 0000005A 00000001 00000009 00000020"},
    {false, "000F 05", "FFFF1500 00140000 0000000F 00000000 00000000"},
    {false, "0005 0B", "FFFF0000 000C0000 00000005"},
    {true,  "0000 01 02 03 0004 000000A1 0005 000000A2 0006 0007 000000A3 0008 0009 000000A4 000A 000B FFFFFFFF",
            "FFFF1001 005C0000 00000000 01030000 00000002 00000004 00000005 00000006 00000007 00000008 00000009"
            "0000000A 0000000B 00000000000000A1 00000000000000A2 00000000000000A3 00000000000000A4 FFFFFFFFFFFFFFFF"},
};
// clang-format on

TEST(Description, IsConvertedWhenItsLengthAndTheRoomAreRight) {
    for (const auto& [longForm, h1, hse] : DESCRIPTIONS) {
        SCOPED_TRACE(h1);
        const Datagram description = hex(h1), expected = hex(hse);
        EXPECT_EQ(converted(description, longForm, expected.size()), expected);
        EXPECT_EQ(converted(description, longForm, expected.size() - 1), Datagram{});
        EXPECT_EQ(converted({description.begin(), description.end() - 1}, longForm), Datagram{});
        EXPECT_EQ(converted(hex(h1 + std::string("00")), longForm), Datagram{});
    }
}

} // namespace
