// The ladder's images: their bytes, their CRCs, and what the STANDBY refuses.

#include "LadderPairTest.h"

#include <1131/Mirrored.h>
#include <Platform/Crc.h>

#include <random>

namespace redund {
namespace {

// Turns the ladder's tables into images with imageOf and feeds images back through
// RedUpdate1131Databases, both on the same global tables. A typical case sets up the tables, takes
// an image, changes the tables to play the receiving module, applies the image and looks at what
// has changed. The image must therefore be taken before the tables take on the receiver's state.
// Other cases compare an image byte by byte with ranges copied from the tables, or compare its CRC
// with the one calculated from the tables.
Nvol1131& tables = nvol1131;
// Lies inside tables, so whatever fills or clears those rewrites the ranges and counts in here
// too.
SVar1131& var = nvol1131.sVar1131;

/// No thread runs between the steps of a case.
class ImagesTest : public LadderPairTest {
protected:
    ImagesTest() { pLadder = new CLadderHW; }

    // The fixed seed gives the same bytes in every run. The noise also lands in the ranges and
    // counts, so a case that depends on these must set them afterwards.
    static void fillWithNoise() {
        std::mt19937 random(1);
        std::generate_n(reinterpret_cast<std::uint8_t*>(&tables), sizeof tables,
                        [&] { return static_cast<std::uint8_t>(random()); });
    }

    /// Appends ranges of a record's bytes, each from its first to its last.
    template <typename Record>
    void expectBytes(const Record& record, std::initializer_list<std::pair<int, int>> ranges) {
        // Offsets count from the start of the record, which may be a whole array. Both ends belong
        // to the range, so {16, 17} appends two bytes.
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&record);
        for (const auto& [first, last] : ranges)
            expected.insert(expected.end(), bytes + first, bytes + last + 1);
    }

    // Grows with each call of expectBytes, so the order of the calls is the order that is demanded
    // of the image.
    Image expected;
};

TEST_F(ImagesTest, LengthsAndCrcs) {
    // The entries belong to the applications 6 to 16, whose services are 105 higher, 111 to 121.
    const std::size_t lengths[] = {123010, 123010, 512000, 65520, 44060, 23688,
                                   2260,   12000,  24000,  16000, 40000};
    fillWithNoise();
    // Leaves the LS and FS values out of the image of the variables; its length would otherwise
    // depend on the noise.
    var.uiLongRangeS = var.uiFloatRangeS = ladder::NO_RANGE;
    for (std::uint8_t application = 6; application <= 16; ++application) {
        const Image image = imageOf(application + 105);
        EXPECT_EQ(image.size(), lengths[application - 6]);
        // The modules' CRC is not compared with that of their image. The end of this case checks
        // it by what does and does not change it.
        if (application == 11)
            continue;
        // The last four bytes of the variables' image are not part of the CRC. Accordingly a
        // change of lScanDelta further down leaves the CRC as it was.
        const std::size_t compared = image.size() - (application == 12 ? 4 : 0);
        EXPECT_EQ(RedCalculateCrcOver1131Config(application),
                  crc32_calculate(image.data(), compared));
    }
    EXPECT_EQ(RedCalculateCrcOver1131Config(5), 0);
    EXPECT_EQ(RedCalculateCrcOver1131Config(17), 0);
    EXPECT_TRUE(imageOf(110).empty());

    var.uiLongRangeS = 10;
    const std::uint32_t modules = RedCalculateCrcOver1131Config(11);
    const std::uint32_t variables = RedCalculateCrcOver1131Config(12);
    // These change while a ladder runs. If they entered a CRC, two modules with the same
    // configuration would compare as different.
    ++tables.LS[0], ++pLadder->lScanDelta, ++tables.sAnalogIn[0].value[0];
    EXPECT_EQ(RedCalculateCrcOver1131Config(12), variables);
    EXPECT_EQ(RedCalculateCrcOver1131Config(11), modules);
    ++tables.sAnalogOutX[15].behaviour[7];
    EXPECT_NE(RedCalculateCrcOver1131Config(11), modules);
}

TEST_F(ImagesTest, TheModulesConfigurationByteForByte) {
    fillWithNoise();
    for (int i = 0; i < 40; ++i) {
        // The order is that of the image, not of the record: byte 63 of an output comes after 64
        // and 65. An input gives 2 + 98 + 1 = 101 bytes and an output 53, so the forty pairs make
        // 40 * 154 = 6160 bytes.
        expectBytes(tables.sAnalogIn[i], {{16, 17}, {20, 117}, {119, 119}});
        expectBytes(tables.sAnalogOut[i], {{8, 9}, {12, 59}, {64, 65}, {63, 63}});
    }
    for (int i = 0; i < 16; ++i) {
        expectBytes(tables.sAnalogInX[i], {{16, 17}, {20, 117}, {119, 119}});
        expectBytes(tables.sAnalogOutX[i], {{168, 169}, {16, 167}, {176, 177}, {175, 175}});
    }
    for (const auto& module : tables.sTemperatureIn)
        expectBytes(module, {{0, 2}, {4, 131}, {172, 173}, {179, 179}});
    for (const auto& module : tables.sDataPulse) {
        expectBytes(module, {{0, 3}});
        for (const auto& channel : module.channel)
            expectBytes(channel, {{0, 11}});
        expectBytes(module, {{1675, 1675}});
    }
    for (int i = 0; i < 16; ++i) {
        expectBytes(tables.sAnalogInHart[i], {{544, 548}});
        expectBytes(tables.sAnalogOutHart[i], {{544, 548}});
    }
    EXPECT_TRUE(imageOf(RED_1131_MODULES) == expected);
}

TEST_F(ImagesTest, TheDynamicDataByteForByte) {
    fillWithNoise();
    tables.sPoint[3].configured = FLAG_ON;
    // NO_RANGE drops a group from the image altogether, while the ranges of 2 let the first two
    // values of their groups through.
    var.uiRangeBoolUser = var.uiFloatRangeD = ladder::NO_RANGE;
    var.uiRangeBoolFFB = var.uiRangeBoolFunction = var.uiRangeBoolTemp = var.uiLongRangeD = 2;
    static_cast<SModuleCounts&>(var) = {1, 1, 17, 1, 0, 0, 0, 0, 1, 1, {}};
    pLadder->lScanDelta = 41;
    const Image image = imageOf(RED_1131_DYNAMIC);

    expectBytes(tables.B, {{8192, 8193}, {10240, 10241}, {20480, 20481}});
    expectBytes(tables.sPoint[3], {{0, 0}});
    // Inputs of both kinds alternate by index. A count of 17 goes past the sixteen entries of
    // sAnalogInX, so the last round adds a plain input alone.
    for (int i = 0; i < 17; ++i) {
        expectBytes(tables.sAnalogIn[i], {{0, 15}});
        if (i < 16)
            expectBytes(tables.sAnalogInX[i], {{0, 15}});
    }
    expectBytes(tables.sAnalogOut, {{0, 7}});
    expectBytes(tables.sAnalogOutX, {{0, 15}});
    expectBytes(tables.sTemperatureIn, {{3, 3}, {132, 171}});
    expectBytes(tables.sDataPulse, {{4, 5}});
    for (const auto& channel : tables.sDataPulse[0].channel)
        expectBytes(channel, {{12, 13}, {20, 20}, {16, 19}, {22, 23}});
    expectBytes(tables.LD, {{0, 7}});
    auto& [hasResults, program] = tables.sVar1131up.spare;
    hasResults = true;
    // The expected bytes so far end where sVar1131up begins in the image, which makes this the
    // second spare byte. It is taken over from the image, and only its remainder modulo 4 is
    // checked.
    program = image[expected.size() + offsetof(SVar1131up, spare) + 1];
    EXPECT_EQ(program % 4, 1) << "it runs";
    expectBytes(tables.sVar1131up, {{0, 31}});
    expectBytes(tables.sAnalogInHart, {{0, 543}, {549, 550}});
    expectBytes(tables.sAnalogOutHart, {{0, 543}, {549, 550}});
    expectBytes(be32(41), {{0, 3}});
    EXPECT_EQ(hex(image), hex(expected));
}

TEST_F(ImagesTest, StaticValuesComeWithTheirOwnRanges) {
    var.uiLongRangeS = 10;
    var.uiFloatRangeS = ladder::NO_RANGE;
    tables.LS[9] = 9;
    pLadder->lScanDelta = 55;
    const Image image = imageOf(RED_1131_VARIABLES);

    // Clears the receiver's own ranges, so that those which come with the image have to be used.
    var = {};
    tables.LS.fill(1);
    tables.FS.fill(1);
    ASSERT_TRUE(RedUpdate1131Databases(image, RED_1131_VARIABLES));
    EXPECT_EQ(tables.LS[9], 9);
    // Values behind the sent range are cleared: LS[9] is the last of ten and LS[10] becomes 0. FS
    // had NO_RANGE and keeps its 1.
    EXPECT_EQ(tables.LS[10], 0);
    EXPECT_EQ(tables.FS[0], 1);
    EXPECT_EQ(l1131DifRef, 55);
}

TEST_F(ImagesTest, ARelayThatADownloadHasDroppedIsOffInThePartnerToo) {
    var.uiRangeBoolUser = 5;
    var.uiRangeBoolFFB = 0;
    const Image image = imageOf(RED_1131_VARIABLES);
    tables.B.fill(ladder::BOOL_ON);
    ASSERT_TRUE(RedUpdate1131Databases(image, RED_1131_VARIABLES));
    // The first 8192 relays are the user's and 2048 of the next group follow. With ranges of 5 and
    // 0 that leaves 8187 + 2048 = 10235 to switch off, and the relays inside a range or in the
    // other groups stay on.
    EXPECT_EQ(std::ranges::count(tables.B, ladder::BOOL_OFF), 8192 - 5 + 2048);
    EXPECT_EQ(tables.B[4] & tables.B[10240], ladder::BOOL_ON)
        << "their values come with the others";
}

TEST_F(ImagesTest, AnotherProjectBeginsOnEmptyData) {
    var.ulRun = FLAG_ON;
    for (const bool another : {false, true}) {
        const Image image = imageOf(RED_1131_VARIABLES);
        // Changed after the image was taken, so in the second round the tables hold a different
        // project from the one that arrives.
        var.aucIdentity[0] += another;
        tables.FD[3] = tables.LD[2] = tables.B[10240] = tables.sPoint[1].bits = 1;
        ASSERT_TRUE(RedUpdate1131Databases(image, RED_1131_VARIABLES));
        // Each of the four marks is 1, so the sum is 4 if all survive and 0 if all are cleared.
        EXPECT_EQ(tables.FD[3] + tables.LD[2] + tables.B[10240] + tables.sPoint[1].bits,
                  another ? 0 : 4);
    }
}

TEST_F(ImagesTest, AStopComesWithWhatItLeaves) {
    tables.sPoint[6].configured = FLAG_ON;
    tables.sPoint[6].bits = 0x03;
    // Both images are taken while the ladder stands with 0x03 at its outputs; the one further down
    // is taken while it runs with 0x70. Applying them in turn shows that run state and outputs
    // change together.
    const Image configuration = imageOf(RED_1131_VARIABLES), data = imageOf(RED_1131_DYNAMIC);
    var.ulRun = FLAG_ON;
    tables.sPoint[6].bits = 0x70;
    const Image running = imageOf(RED_1131_DYNAMIC);
    ASSERT_TRUE(RedUpdate1131Databases(running, RED_1131_DYNAMIC));
    ASSERT_TRUE(RedUpdate1131Databases(data, RED_1131_DYNAMIC));
    EXPECT_EQ(var.ulRun, FLAG_OFF);
    EXPECT_EQ(tables.sPoint[6].bits, 0x03);
    ASSERT_TRUE(RedUpdate1131Databases(running, RED_1131_DYNAMIC));
    EXPECT_EQ(var.ulRun, FLAG_ON);
    EXPECT_EQ(tables.sPoint[6].bits, 0x70);

    ASSERT_TRUE(RedUpdate1131Databases(configuration, RED_1131_VARIABLES));
    // The configuration alone brings the stop but not the outputs it leaves behind. The stop
    // counts as unfinished until the dynamic data arrive.
    EXPECT_TRUE(ladder::isBeingStopped()) << "a take-over in between makes the last scan";
    ASSERT_TRUE(RedUpdate1131Databases(data, RED_1131_DYNAMIC));
    EXPECT_FALSE(ladder::isBeingStopped());

    var.ulRun = FLAG_ON; // as the configuration of a build that sends back what it once got
    ASSERT_TRUE(RedUpdate1131Databases(data, RED_1131_DYNAMIC));
    EXPECT_TRUE(var.ulRun);
}

TEST_F(ImagesTest, AWrongLengthCountOrIndexChangesNothing) {
    // Several rows hold the first value past a limit, such as bit 8 where a point has the bits 0
    // to 7. Each image is built from the spoiled tables themselves, so its length fits and the
    // value alone must lead to the refusal.
    const std::pair<std::uint8_t, void (*)()> spoiled[] = {
        {RED_1131_IO, [] { tables.sNumIO.DI = 257; }},
        {RED_1131_IO, [] { tables.sChannel[7].point = NUM_POINTS; }},
        {RED_1131_IO, [] { tables.sChannel[7].bit = 8; }},
        {RED_1131_MODULES, [] { tables.sDataPulse[1].present = tables.sDataPulse[1].rack = 16; }},
        {RED_1131_VARIABLES, [] { var.uiLongRangeS = ladder::NUM_VALUES + 1; }},
        {RED_1131_VARIABLES, [] { var.uiRangeBoolTemp = 30000; }},
        {RED_1131_VARIABLES, [] { var.ucNumberOfAnalogInHart = 17; }},
        {RED_1131_VARIABLES, [] { var.ucMaxRackActive = 16; }},
        {RED_1131_VARIABLES, [] { var.ulPgxSize = ladder::PROJECT_IMAGE_BYTES + 1; }},
        {RED_1131_VARIABLES, [] { var.uiNumModbusAI = 2001; }},
        {RED_1131_MODBUS_DO, [] { tables.sModBusDO[1].channel = ladder::NUM_CHANNELS; }},
        {RED_1131_MODBUS_AO,
         [] { tables.sModBusAO[1] = {0, ladder::NUM_VALUES, ladder::DATA_FS, 0}; }},
    };
    const auto clear = [] { std::memset(static_cast<void*>(&tables), 0, sizeof tables); };
    // Taken before anything is spoiled and compared at the very end, so a refused image that left
    // a trace anywhere in the tables would show.
    const std::uint32_t empty = crc32_calculate(&tables, sizeof tables);
    for (const auto& row : spoiled) {
        row.second();
        const Image image = imageOf(row.first);
        clear();
        EXPECT_FALSE(RedUpdate1131Databases(image, row.first)) << &row - spoiled;
    }
    for (std::uint8_t service = 111; service <= 122; ++service) {
        Image image = imageOf(service);
        EXPECT_TRUE(RedUpdate1131Databases(image, service));
        // Gives the image something to leave behind in case it were accepted in spite of its wrong
        // length.
        image[image.size() - 2] = 1;
        image.push_back(0);
        EXPECT_FALSE(RedUpdate1131Databases(image, service));
        // The image is one byte too long by now, so two bytes less make it one byte too short.
        EXPECT_FALSE(RedUpdate1131Databases(Bytes(image).first(image.size() - 2), service));
    }
    EXPECT_FALSE(RedUpdate1131Databases({}, 123));
    tables.sSafeModeOut = {}; // the engine finds them in the program
    EXPECT_EQ(crc32_calculate(&tables, sizeof tables), empty);
}

} // namespace
} // namespace redund
