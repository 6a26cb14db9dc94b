/*
 * Checks the checksums against known values and the record fields against their bytes on the wire.
 * The CRC-32 must come out the same whether taken at once, in two pieces or byte by byte. Reader
 * and writer must stop at the end of their buffers and remember that they did.
 */
#include <Platform/Crc.h>
#include <Platform/Records.h>

#include <gtest/gtest.h>
#include <string>

TEST(Crc, CheckValuesWholeAndInPieces) {
    std::string text = "123456789";
    EXPECT_EQ(crc32_calculate(text.data(), text.size()), 0xCBF43926u);
    EXPECT_EQ(CalculateCrc(text.data(), text.size()), 0x2189);
    EXPECT_EQ(modbusCrc({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}), 0x4B37);

    std::string image;
    for (int i = 0; i < 1000; ++i)
        image += static_cast<char>(i * 7);
    const std::uint32_t whole = crc32_calculate(image.data(), image.size());
    // Either piece may be empty: a cut at 0 leaves all to the second call, one at 1000 gives it
    // nothing to add.
    for (const std::size_t cut : {0u, 1u, 7u, 8u, 500u, 999u, 1000u}) {
        const std::uint32_t crc = crc32_calculate(image.data(), cut);
        EXPECT_EQ(crc32_buffer_update(image.data() + cut, image.size() - cut, crc), whole) << cut;
    }
    std::uint32_t bytewise = 0;
    for (const char byte : image)
        bytewise = crc32_byte_update(static_cast<std::uint8_t>(byte), bytewise);
    EXPECT_EQ(bytewise, whole);
}

TEST(Records, FieldsAreTheirWireBytes) {
    struct Record {
        be16 length;
        le32 crc;
        befloat value;
    };
    // 2 + 4 + 4 bytes without padding, so a record can be laid over a received message as it is.
    static_assert(sizeof(Record) == 10);
    Record record{0x0102, 0x03040506, -2.0f};
    // The be16 has its high byte first, the le32 its low byte, and -2.0f is 0xC0000000 with the
    // high byte first.
    std::uint8_t expected[] = {1, 2, 6, 5, 4, 3, 0xC0, 0, 0, 0};
    EXPECT_EQ(std::memcmp(&record, expected, sizeof expected), 0);
    EXPECT_EQ(record.value, -2.0f);
}

TEST(Records, ReaderAndWriterStopAtTheEnd) {
    const std::uint8_t bytes[] = {0, 3, 'a', 'b'};
    ByteReader in(bytes);
    // The length says 3 but only 2 bytes are left: the result is empty rather than short, and the
    // reader stays bad.
    EXPECT_TRUE(in.bytes(in.take<be16>()).empty()) << "announces more than there is";
    EXPECT_FALSE(in.good());
    EXPECT_EQ(in.byte(), 0) << "nothing is read after the end";

    std::uint8_t room[3];
    ByteWriter out(room);
    out.put(be16(1)).put(be16(2));
    EXPECT_FALSE(out.good());
    // The second number needs 2 bytes and finds 1, so nothing of it is counted.
    EXPECT_EQ(out.size(), 2u);
}
