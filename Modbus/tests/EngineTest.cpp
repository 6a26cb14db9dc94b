// Requests and their answers, without a transport.

#include "Engine.h"
#include "SlaveTest.h"
#include <1131/ModbusAccess.h>
#include <Redund/Redundancy.h>

using modbus::Form;

namespace {

// Feeds request frames written in hex to respond and executeWrite, then checks the answer, the
// values in nvol1131 and what pair recorded as forwarded. Some tests first change the maps through
// download. Entry n of a map table serves address n - 1, while mapValue takes the address itself.
// A value fills two registers, low half first, so the 100000 (0x000186A0) that LS[0] starts with
// reads as 86A0 0001.
class EngineTest : public SlaveTest {
protected:
    // The expression for the end pointer runs the engine, so the buffer is filled before Bytes
    // copies from it. A size of 0 gives empty Bytes, which stand for no answer.
    static Bytes respond(Form form, const Bytes& request) {
        modbus::Buffer answer;
        return {answer.data(), answer.data() + modbus::respond(form, 1, request, answer)};
    }
    /// Requests and answers from the function on.
    static void expect(std::initializer_list<std::pair<std::string, std::string>> dialogue) {
        for (const auto& [request, answer] : dialogue)
            EXPECT_EQ(respond(Form::Rtu, hex("01" + request)), hex("01" + answer)) << request;
    }
    static std::string zeros(std::size_t bytes) { return std::string(2 * bytes, '0'); }
};

TEST_F(EngineTest, TheTcpHeaderIsAnswered) {
    // The second header field comes back as 0000 even for 1234, and the length is counted anew: a
    // write whose header counts a surplus FF and says 7 is answered with 6. Units 2 and 0 get no
    // answer and must not write either.
    const std::pair<const char*, const char*> CASES[] = {
        {"000100000006010300000002", "00010000000701030486A00001"},
        {"0002000000020107", "000200000003018701"},
        {"ABCD 1234 0006 01 03 0000 0000", "ABCD 0000 0003 01 03 00"},
        {"0003 0000 0006 01 06 0002 1234", "0003 0000 0006 01 06 0002 1234"},
        {"0003 0000 0007 01 06 0002 1234 FF", "0003 0000 0007 01 06 0002 1234"},
        {"0004 0000 0009 01 10 0002 0001 02 1234", "0004 0000 0006 01 10 0002 0001"},
        {"0005 0000 0006 02 06 0001 0000", ""},
        {"0006 0000 0006 00 06 0001 0000", ""},
    };
    for (const auto& [request, answer] : CASES)
        EXPECT_EQ(respond(Form::Tcp, hex(request)), hex(answer)) << request;
    EXPECT_EQ(nvol1131.LS[0], 100000u) << "another slave's write has no effect";
}

TEST_F(EngineTest, BitsArePointsAndThenBools) {
    download([](auto& staged) {
        staged.sModBusDO[1022].item = 1249; // a channel that the rack cannot have
        staged.sModBusDO[1023].item = ladder::NO_INDEX;
        staged.sModBusDO[1024].item = staged.sModBusDI[1].item = 103;
        for (std::uint16_t i = 0; i < 9; ++i)
            staged.sModBusDO[1025 + i].item = 10240 + i;
        staged.sModBusDI[2999].item = 10248;
    });
    // Address 03FD is 1021, so the twelve bits go to entries 1022 to 1033. 0F sets the first four,
    // but the impossible channel and NO_INDEX swallow theirs and read back as 0, which leaves 0C.
    // The write is confirmed all the same.
    expect({{"0F 03FD 000C 02 0F0A", "0F 03FD 000C"},
            {"01 03FD 000C", "01 02 0C0A"},
            {"01 03FF 000A", "01 02 8302"},
            {"02 0000 0002", "02 01 01"},
            {"02 0BB6 0001", "02 01 01"}});
    EXPECT_EQ(nvol1131.sPoint[2].bits, 0x08);
    EXPECT_EQ(nvol1131.B[10240], ladder::BOOL_ON);
    EXPECT_EQ(nvol1131.B[1249], ladder::BOOL_OFF);
    // A value of 0001 switches on as well. The read from 03FF then finds item 103 off and BOOLs
    // 10240 and 10241 on: binary 110, or 06.
    expect({{"05 03FF 0000", "05 03FF 0000"},
            {"05 0401 0001", "05 0401 0001"},
            {"01 03FF 0003", "01 01 06"}});
}

TEST_F(EngineTest, RegistersShowTheirAreas) {
    download([](auto& staged) {
        mapValue(staged.sModBusAO, 10, ladder::DATA_FS, 5);
        mapValue(staged.sModBusAO, 12, ladder::DATA_LD, 1);
        mapValue(staged.sModBusAO, 14, ladder::DATA_FD, 2);
        mapValue(staged.sModBusAO, 16, ladder::DATA_BOOL, 3);
        mapValue(staged.sModBusAI, 0, ladder::DATA_LS, 0);
        mapValue(staged.sModBusAI, 2, ladder::DATA_LD, 1);
        mapValue(staged.sModBusAI, 4, ladder::DATA_FD, 2);
    });
    // Registers 16 and 17 name a BOOL, so they take nothing and read as 0, yet the write is
    // confirmed. The read starts at 11, in the middle of FS[5]. Input registers show LD and FD but
    // give 0 for LS[0].
    expect({{"10 000A 0008 10 0000 3F80 5678 1234 0000 C000 FFFF FFFF", "10 000A 0008"},
            {"03 000B 0007", "03 0E 3F80 5678 1234 0000 C000 0000 0000"},
            {"04 0000 0006", "04 0C 0000 0000 5678 1234 0000 C000"}});
    EXPECT_EQ(nvol1131.FS[5], 1.0f);
    EXPECT_EQ(nvol1131.LD[1], 0x12345678u);
    EXPECT_EQ(nvol1131.FD[2], -2.0f);
    EXPECT_EQ(nvol1131.B[3], ladder::BOOL_OFF);
}

TEST_F(EngineTest, EachValueWaitsForItsOwnHighHalf) {
    const auto writeRegister = [](const std::string& operands) {
        expect({{"06" + operands, "06" + operands}});
    };
    download([](auto& staged) { mapValue(staged.sModBusAO, 2, ladder::DATA_LS, 1); });
    // Kept to show that a low half waits outside the maps, which must stay the same byte for byte.
    const auto maps = nvol1131.sModBusAO;
    writeRegister("0000 1111");
    writeRegister("0002 2222");
    expect({{"03 0000 0004", "03 08 86A0 0001 0000 0000"}});
    EXPECT_EQ(std::memcmp(&maps, &nvol1131.sModBusAO, sizeof maps), 0);
    writeRegister("0001 AAAA");
    writeRegister("0003 BBBB");
    EXPECT_EQ(nvol1131.LS[0], 0xAAAA1111);
    EXPECT_EQ(nvol1131.LS[1], 0xBBBB2222);

    nvol1131.LS[0] = 0x3333;
    writeRegister("0001 CCCC");
    EXPECT_EQ(nvol1131.LS[0], 0xCCCC3333) << "the low half was used up";
    writeRegister("0000 4444");
    download([](auto&) {});
    writeRegister("0001 DDDD");
    EXPECT_EQ(nvol1131.LS[0], 0xDDDD3333) << "a download drops it";
}

TEST_F(EngineTest, APairWhoseEntriesDisagreeIsNotWritten) {
    download([](auto& staged) {
        // Entry 2 is address 1, so the first pair is LS in one half and FS in the other. Entry 4
        // is address 3, so the second pair names index 1 and then 2.
        staged.sModBusAO[2].area = ladder::DATA_FS;
        mapValue(staged.sModBusAO, 2, ladder::DATA_LS, 1);
        staged.sModBusAO[4].index = 2;
    });
    expect({{"10 0000 0004 08 1111 1111 1111 1111", "10 0000 0004"}});
    EXPECT_EQ(nvol1131.LS[0], 100000u);
    EXPECT_EQ(nvol1131.FS[0], 0.0f);
    EXPECT_EQ(nvol1131.LS[1] | nvol1131.LS[2], 0u);
}

TEST_F(EngineTest, TheLimitsThemselvesAreServed) {
    expect({{"01 176E 0001", "01 01 00"},
            {"02 0BB6 0001", "02 01 00"},
            {"03 1386 0001", "03 02 0000"},
            {"04 07CE 0001", "04 02 0000"},
            {"05 176E FF00", "05 176E FF00"},
            {"06 1386 0001", "06 1386 0001"},
            {"01 0000 07D0", "01 FA" + zeros(250)},
            {"03 0002 007D", "03 FA" + zeros(250)},
            {"0F 0000 07B0 F6" + zeros(246), "0F 0000 07B0"},
            {"10 0002 007B F6" + zeros(246), "10 0002 007B"},
            {"10 0000 0000 00", "10 0000 0000"}});
}

TEST_F(EngineTest, WhatGoesBeyondIsRefusedBeforeAnythingIsWritten) {
    pair.synchronised = true;
    // The write from 1384 (4996) thus begins on LS[0] and runs past the last address, 4998.
    // Carried out up to there, it would leave 0 in LS[0].
    download([](auto& staged) { mapValue(staged.sModBusAO, 4996, ladder::DATA_LS, 0); });
    // 03 FFFF 0002 would wrap round to address 0 in sixteen bits and has to be refused too. Answer
    // 02 is for addresses, 03 for counts and for frames cut short.
    const std::pair<std::string, const char*> CASES[] = {
        {"01 176E 0002", "81 02"},
        {"02 0BB7 0001", "82 02"},
        {"03 1386 0002", "83 02"},
        {"03 FFFF 0002", "83 02"},
        {"04 07CF 0001", "84 02"},
        {"05 176F FF00", "85 02"},
        {"06 1387 0000", "86 02"},
        {"0F 176E 0002 01 03", "8F 02"},
        {"10 1384 0004 08" + zeros(8), "90 02"},
        {"01 0000 07D1", "81 03"},
        {"04 0000 007E", "84 03"},
        {"03 0000 00", "83 03"},
        {"06 0001 00", "86 03"},
        {"0F 0000 07B1 F7" + zeros(247), "8F 03"},
        {"0F 0000 0009 02 FF", "8F 03"},
        {"10 0000 007C F8" + zeros(248), "90 03"},
        {"10 0000 0003 06 0000 0000 00", "90 03"},
    };
    for (const auto& [request, answer] : CASES) {
        expect({{request, answer}});
        const Bytes frame = hex("01" + request);
        // Byte 1 is the function: a read, 1 to 4, gives true with nothing to execute, a refused
        // write false.
        EXPECT_EQ(modbus::executeWrite(Form::Rtu, frame), frame[1] < 5) << request;
    }
    EXPECT_EQ(nvol1131.LS[0], 100000u);
    EXPECT_TRUE(pair.forwarded.empty());
}

TEST_F(EngineTest, WithoutAnEngineNothingIsServed) {
    // Set back at the end. The checks between are EXPECTs, which do not leave the test when they
    // fail.
    CLadderHW* const engine = std::exchange(pLadder, nullptr);
    expect({{"01 0000 0001", "81 02"}, {"03 0000 0001", "83 02"}, {"06 0001 0000", "86 02"}});
    EXPECT_FALSE(modbus::executeWrite(Form::Rtu, hex("01 06 0001 0000")));
    pLadder = engine;
}

TEST_F(EngineTest, ASynchronisedPairWritesOnBothSides) {
    // Makes LS[0] 0x000286A0. Sent first without synchronisation, it is not forwarded, and neither
    // is the read.
    const Bytes overTcp = hex("0001 0000 0006 01 06 0001 0002");
    EXPECT_EQ(respond(Form::Tcp, overTcp), overTcp);
    pair.synchronised = true;
    EXPECT_EQ(respond(Form::Tcp, READ_LS0).size(), 13u);
    EXPECT_EQ(respond(Form::Tcp, overTcp), overTcp);
    pair.partnerWrites = false;
    expect({{"06 0001 0003", "86 02"}});
    EXPECT_EQ(nvol1131.LS[0], 0x000386A0u) << "written here whatever the partner says";
    EXPECT_EQ(pair.forwarded, (decltype(pair.forwarded){{Form::Tcp, overTcp},
                                                        {Form::Rtu, hex("01 06 0001 0003")}}));

    EXPECT_TRUE(modbus::executeWrite(Form::Tcp, overTcp));
    EXPECT_EQ(nvol1131.LS[0], 0x000286A0u);
    EXPECT_EQ(pair.forwarded.size(), 2u) << "the partner's write does not go back";
}

TEST_F(EngineTest, ALowHalfFromBeforeTheSynchronisationGoesAheadOfItsHighHalf) {
    expect({{"06 0000 1111", "06 0000 1111"}});
    // Marks the waiting 1111 as unknown to the partner. The next high half brings it along: a
    // low-half write goes out first, with the same header 0007. The later 3333 is forwarded when
    // it comes, so 4444 does not send it again.
    ladder::markLowHalvesUnshared();
    pair.synchronised = true;
    const Bytes high = hex("0007 0000 0006 01 06 0001 2222");
    EXPECT_EQ(respond(Form::Tcp, high), high);
    EXPECT_EQ(nvol1131.LS[0], 0x22221111u);
    expect({{"06 0000 3333", "06 0000 3333"}, {"06 0001 4444", "06 0001 4444"}});
    EXPECT_EQ(pair.forwarded,
              (decltype(pair.forwarded){{Form::Tcp, hex("0007 0000 0006 01 06 0000 1111")},
                                        {Form::Tcp, high},
                                        {Form::Rtu, hex("01 06 0000 3333")},
                                        {Form::Rtu, hex("01 06 0001 4444")}}));
}

TEST_F(EngineTest, AStandbyConfirmsAndKeepsNothingThatTheActiveLacks) {
    static struct : redund::Redundancy {
        redund::RedundancyRole role() const override { return redund::STANDBY_RED; }
    } standby;
    redund::connect(standby);
    // A refusal by the partner leaves the value alone here, unlike on the active. A confirmed
    // write is made here only when synchronised, so the second round still starts from 100000.
    for (const bool synchronised : {false, true}) {
        pair.synchronised = synchronised;
        pair.partnerWrites = false;
        expect({{"06 0001 0003", "86 02"}});
        EXPECT_EQ(nvol1131.LS[0], 100000u);
        pair.partnerWrites = true;
        expect({{"06 0001 0003", "06 0001 0003"}});
        EXPECT_EQ(nvol1131.LS[0], synchronised ? 0x000386A0u : 100000u);
    }
}

TEST_F(EngineTest, DataThatStandStillAreNotShown) {
    for (const bool isCutOff : {true, false}) {
        pair.isCutOff = isCutOff;
        expect({{"03 0000 0002", isCutOff ? "83 02" : "03 04 86A0 0001"}});
    }
}

} // namespace
