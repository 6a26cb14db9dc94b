/*
 * Drives the slave's serial line from the master's end and compares answers, byte counts, terminal
 * settings and log lines with what is expected. The fixture opens the line before a test body
 * runs, and the body decides when startSlave() brings up the slave, because some tests need the
 * time before that. Requests leave as raw bytes through tell(), and hear() collects what has come
 * back, so an empty result means silence. Serial parameters written to the block are followed by
 * apply() before the line is used again.
 */
#include "SlaveTest.h"

#include "serial/SerialHandler.h"
#include <Fuzzer.h>
#include <Platform/Crc.h>
#include <SerialReceiver.h>
#include <bsp/Descriptor.h>

#include <fcntl.h>
#include <poll.h>
#include <random>
#include <termios.h>

namespace {

const Bytes POLL = hex("010300000002C40B");
// Nine bytes with the CRC. The request counts as six, its length without the CRC, hence the 9 and
// 6 in the statistics below.
const Bytes ANSWER = hex("01030486A000011299");

Bytes withCrc(Bytes frame) {
    const std::uint16_t crc = modbusCrc(frame);
    // RTU sends the low byte of the CRC first, unlike the other 16-bit values of a frame.
    frame.insert(frame.end(), {std::uint8_t(crc), std::uint8_t(crc >> 8)});
    return frame;
}

class RtuTest : public SlaveTest {
protected:
    void tell(const Bytes& bytes) const {
        EXPECT_EQ(::write(line, bytes.data(), bytes.size()), std::ssize(bytes));
    }
    // Waits up to a second for the first bytes, then reads once. The descriptor does not block, so
    // with nothing there read() gives -1, which becomes an empty result.
    Bytes hear() const {
        Bytes bytes(1000);
        processor::awaitDescriptor(line, POLLIN, 1000);
        bytes.resize(static_cast<std::size_t>(std::max(::read(line, bytes.data(), 1000), 0L)));
        return bytes;
    }
    Bytes ask(const Bytes& frame) const {
        tell(frame);
        return hear();
    }
    /// Sent, received, failed.
    static std::array<std::uint32_t, 3> statistics() {
        const ModbusSerialStats record = getModbusStats();
        return {record.bytesSent, record.bytesReceived, record.failedReceptions};
    }
    using Counts = std::array<std::uint32_t, 3>;
    termios options() const {
        termios result{};
        tcgetattr(line, &result);
        return result;
    }

    // O_NOCTTY keeps the terminal from becoming the controlling one of the test process;
    // O_NONBLOCK is what lets hear() return empty-handed.
    int line = open(modbus::linePath().c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
};

TEST_F(RtuTest, SoundFramesForTheSlaveAreAnsweredAndAllAreCounted) {
    startSlave();
    EXPECT_EQ(ask(POLL), ANSWER);
    EXPECT_EQ(statistics(), (Counts{9, 6, 0}));
    // Ten registers make 25 bytes: address, function, byte count, 20 of data and 2 of CRC.
    EXPECT_EQ(ask(hex("01030000000AC5CD")).size(), 25u);
    resetModbusStats();
    // In turn a wrong CRC, a sound frame for slave 2, and a single byte that is too short for a
    // frame.
    for (const char* unanswered : {"01030000000AC5CE", "020300000002C438", "01"})
        EXPECT_EQ(ask(hex(unanswered)), Bytes()) << unanswered;
    pair.standby = true;
    EXPECT_EQ(ask(POLL), Bytes());
    EXPECT_EQ(statistics(), (Counts{0, 18, 1}));
    RTOS_Sleep(10000);
    // The lengths follow the six frames sent: 0 for the wrong CRC and for the lone byte, 6 for the
    // others, even for slave 2 and in standby. The last 0 belongs to the quiet ten seconds.
    EXPECT_EQ(pair.receptions, (std::vector<std::size_t>{6, 6, 0, 6, 0, 6, 0}));
}

/// Frames as a real line brings them: with holes, and behind what others say.
TEST_F(RtuTest, WhatAReceiverHoldsUpOrJoinsIsStillAnswered) {
    constexpr struct {
        std::uint32_t index;
        double bitsPerSecond;
    } RATES[] = {{1, 300}, {6, 9600}, {7, 19200}, {10, 115200}};
    startSlave();
    // The generator has its default seed, so each run draws the same sequence and a failure can be
    // repeated.
    std::mt19937 random;
    const auto below = [&](unsigned limit) { return static_cast<std::uint8_t>(random() % limit); };
    for (const auto& [index, bitsPerSecond] : RATES) {
        write(mbcf, BAUD_RATE, be32{index});
        apply();
        for (const auto kind : {SerialReceiver::Port, SerialReceiver::UsbAdapter}) {
            int answered = 0;
            for (int i = 0; i < 30; ++i) {
                // 2 to 61 registers, so the byte count is at most 122 and fits its single byte.
                const auto registers = static_cast<std::uint8_t>(2 + below(60));
                Bytes request = hex("01 10 1000 00");
                request.insert(request.end(), {registers, std::uint8_t(2 * registers)});
                while (request.size() < 7u + 2 * registers)
                    request.push_back(below(256));
                // A write of several registers is answered by its first six bytes, address to
                // quantity, with a new CRC.
                const Bytes answer = withCrc({request.begin(), request.begin() + 6});
                const Bytes others = withCrc(hex("02 03 20") + Bytes(32, 7));
                // Lacks 0 to 29 bytes at the front and the last CRC byte. Of the 37 bytes at least
                // 7 are left, and they are no sound frame.
                const Bytes torn(others.begin() + below(30), others.end() - 1);
                SerialReceiver receiver(kind, line, bitsPerSecond, below(16));
                receiver.carry({i % 3 == 0   ? Bytes()
                                : i % 3 == 1 ? others
                                             : torn,
                                withCrc(request)});
                answered += hear() == answer;
                receiver.carry({POLL});
                answered += hear() == ANSWER;
            }
            // Two answers in each of 30 rounds: one to the write, one to the poll that follows it.
            EXPECT_EQ(answered, 60) << bitsPerSecond << " baud, receiver " << kind;
        }
    }
}

TEST_F(RtuTest, ALongSilenceEndsAFrame) {
    startSlave();
    tell({POLL.begin(), POLL.begin() + 3});
    RTOS_Sleep(50);
    // The pause of 50 ms parts the poll into 3 and 5 bytes, and neither part is a frame. The whole
    // poll afterwards shows that no remainder spoils the next one.
    EXPECT_EQ(ask({POLL.begin() + 3, POLL.end()}), Bytes());
    EXPECT_EQ(ask(POLL), ANSWER);
}

TEST_F(RtuTest, TheLineOutlastsMastersAndAppliesButNotWhatWaitedInIt) {
    // Would set register 1, the high half of LS0, to 0. It waits in the line when the slave
    // starts, and the unchanged ANSWER below proves that it was dropped.
    tell(hex("010600010000D80A"));
    EXPECT_EQ(hear(), Bytes()) << "no MBCF block";
    startSlave();
    close(line);
    RTOS_Sleep(100);
    line = open(modbus::linePath().c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
    EXPECT_EQ(ask(POLL), ANSWER);
    EXPECT_EQ(statistics(), (Counts{9, 6, 0}));
    apply();
    EXPECT_EQ(statistics(), (Counts{}));
    EXPECT_EQ(ask(POLL), ANSWER);
}

TEST_F(RtuTest, ANamedDeviceGetsTheSettingsAndMayBeMissing) {
    settings::set("modbus-line", "/dev/no-such-line");
    startSlave();
    EXPECT_TRUE(Master().isServed());

    line = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK);
    // The other end of a pseudo-terminal cannot be opened before it is unlocked, so this precedes
    // telling the slave its name.
    unlockpt(line);
    settings::set("modbus-line", ptsname(line));
    write(mbcf, BAUD_RATE, be32{10});
    write(mbcf, STOP_BITS, be32{1});
    write(mbcf, PARITY, be32{PARITY_ODD});
    apply();
    const termios device = options();
    EXPECT_EQ(cfgetospeed(&device), speed_t{B115200});
    // PARENB is left out of the mask because a pseudo-terminal does not show it; the LineSettings
    // test checks that flag.
    EXPECT_EQ(device.c_cflag & (CSIZE | CSTOPB | PARODD), tcflag_t{CS8 | CSTOPB | PARODD});
    EXPECT_EQ(ask(POLL), ANSWER);
}

/// A pseudo-terminal whose other end is closed fails as an adapter does that was pulled.
TEST_F(RtuTest, AnAdapterThatWasPulledServesAgainWhenItIsPlugged) {
    // The process number keeps test runs at the same time from sharing the link.
    const std::string device = testing::TempDir() + "line" + std::to_string(getpid());
    settings::set("modbus-line", device);
    LogListener log;
    startSlave(); // before it is there
    for (int round = 0; round < 3; ++round) {
        RTOS_Sleep(5000);
        EXPECT_TRUE(Master().isServed()) << "a line that is gone does not keep the processor";
        line = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK);
        unlockpt(line);
        ASSERT_EQ(symlink(ptsname(line), device.c_str()), 0);
        RTOS_Sleep(2000);
        EXPECT_EQ(ask(POLL), ANSWER) << round;
        unlink(device.c_str());
        close(line);
    }
    RTOS_Sleep(5000);
    const std::string lines = log.lines();
    // Four lines for four waits of five seconds without a line: attempts that go on failing must
    // not log one each.
    EXPECT_EQ(std::ranges::count(lines, '\n'), 4) << lines;
    EXPECT_NE(lines.find("The Modbus line " + device + " is lost."), lines.npos) << lines;
}

/// A pseudo-terminal does not show this one.
TEST(LineSettings, ParityIsSwitchedOn) {
    // Kept through the loop on purpose: going from odd to even must clear PARODD, and going to
    // none must clear PARENB.
    termios options{};
    for (const auto& [parity, flags] :
         {std::pair<ModbusParity, tcflag_t>{PARITY_ODD, PARENB | PARODD},
          {PARITY_EVEN, PARENB},
          {PARITY_NONE, 0}}) {
        modbus::LineSettings{11, parity, false}.applyTo(options);
        EXPECT_EQ(options.c_cflag & (PARENB | PARODD | CSTOPB), flags);
    }
    // Index 11 lies beyond the 10 of 115200 baud and is expected to give 9600.
    EXPECT_EQ(cfgetispeed(&options), speed_t{B9600});
}

TEST_F(RtuTest, NonsenseHarmsNobody) {
    startSlave();
    for (Fuzzer fuzzer({hex("01 03 1380 0004"), hex("01 02 0B00 0060"), hex("01 06 0001 FF00"),
                        hex("01 0F 1760 000E 02 FFFF"), hex("01 10 1384 0002 04 1111 2222")},
                       2000);
         fuzzer.more();) {
        const Bytes frame = fuzzer.next();
        // Most frames get a valid CRC, or they would be dropped before their content is looked at.
        ask(fuzzer.below(8) != 0 ? withCrc(frame) : frame);
    }
    // Late answers must be out of the line, or the last poll would read one of them instead of its
    // own.
    while (!hear().empty()) {
    }
    EXPECT_GT(statistics()[0], 0u);
    // A mutated write may have changed LS0, so the value that ANSWER expects is put back.
    nvol1131.LS[0] = 100000;
    EXPECT_EQ(ask(POLL), ANSWER);
}

} // namespace
