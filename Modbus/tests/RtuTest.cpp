#include "SlaveTest.h"

#include "serial/SerialHandler.h"
#include <Fuzzer.h>
#include <bsp/Descriptor.h>

#include <fcntl.h>
#include <poll.h>
#include <termios.h>

namespace {

const Bytes POLL = hex("010300000002C40B");
const Bytes ANSWER = hex("01030486A000011299");

class RtuTest : public SlaveTest {
protected:
    void tell(const Bytes& bytes) const {
        EXPECT_EQ(::write(line, bytes.data(), bytes.size()), std::ssize(bytes));
    }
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
        ModbusSerialStats record;
        getModbusStats(&record, 0);
        return {record.bytesSent, record.bytesReceived, record.failedReceptions};
    }
    using Counts = std::array<std::uint32_t, 3>;
    termios options() const {
        termios result{};
        tcgetattr(line, &result);
        return result;
    }

    int line = open(modbus::linePath().c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
};

TEST_F(RtuTest, SoundFramesForTheSlaveAreAnsweredAndAllAreCounted) {
    startSlave();
    EXPECT_EQ(ask(POLL), ANSWER);
    EXPECT_EQ(statistics(), (Counts{9, 6, 0}));
    EXPECT_EQ(ask(hex("01030000000AC5CD")).size(), 25u);
    resetModbusStats();
    for (const char* unanswered : {"01030000000AC5CE", "020300000002C438", "01"})
        EXPECT_EQ(ask(hex(unanswered)), Bytes()) << unanswered;
    pair.standby = true;
    EXPECT_EQ(ask(POLL), Bytes());
    EXPECT_EQ(statistics(), (Counts{0, 18, 1}));
    RTOS_Sleep(10000);
    EXPECT_EQ(pair.receptions, (std::vector<std::size_t>{6, 6, 0, 6, 0, 6, 0}));
}

TEST_F(RtuTest, SilenceEndsAFrame) {
    startSlave();
    const auto askInTwo = [this](std::uint32_t pauseMs) {
        tell({POLL.begin(), POLL.begin() + 3});
        RTOS_Sleep(pauseMs);
        return ask({POLL.begin() + 3, POLL.end()});
    };
    EXPECT_EQ(askInTwo(4), ANSWER);
    EXPECT_EQ(askInTwo(7), Bytes());
    tell(hex("020300000002C438"));
    RTOS_Sleep(7);
    EXPECT_EQ(ask(POLL), ANSWER) << "right behind another slave's frame";
    write(mbcf, BAUD_RATE, be32{1});
    apply();
    EXPECT_EQ(askInTwo(140), ANSWER) << "at 300 baud";
}

TEST_F(RtuTest, TheLineOutlastsMastersAndAppliesButNotWhatWaitedInIt) {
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
    unlockpt(line);
    settings::set("modbus-line", ptsname(line));
    write(mbcf, BAUD_RATE, be32{10});
    write(mbcf, STOP_BITS, be32{1});
    write(mbcf, PARITY, be32{PARITY_ODD});
    apply();
    const termios device = options();
    EXPECT_EQ(cfgetospeed(&device), speed_t{B115200});
    EXPECT_EQ(device.c_cflag & (CSIZE | CSTOPB | PARODD), tcflag_t{CS8 | CSTOPB | PARODD});
    EXPECT_EQ(ask(POLL), ANSWER);

    close(line);
    RTOS_Sleep(1000);
    EXPECT_GT(statistics()[2], 0u);
    EXPECT_TRUE(Master().isServed()) << "a device that is gone does not keep the processor";
}

/// A pseudo-terminal does not show this one.
TEST(LineSettings, ParityIsSwitchedOn) {
    termios options{};
    for (const auto& [parity, flags] :
         {std::pair<ModbusParity, tcflag_t>{PARITY_ODD, PARENB | PARODD},
          {PARITY_EVEN, PARENB},
          {PARITY_NONE, 0}}) {
        modbus::LineSettings{11, parity, false}.applyTo(options);
        EXPECT_EQ(options.c_cflag & (PARENB | PARODD | CSTOPB), flags);
    }
    EXPECT_EQ(cfgetispeed(&options), speed_t{B9600});
}

TEST_F(RtuTest, NonsenseHarmsNobody) {
    startSlave();
    for (Fuzzer fuzzer({hex("01 03 1380 0004"), hex("01 02 0B00 0060"), hex("01 06 0001 FF00"),
                        hex("01 0F 1760 000E 02 FFFF"), hex("01 10 1384 0002 04 1111 2222")},
                       2000);
         fuzzer.more();) {
        Bytes frame = fuzzer.next();
        if (const std::uint16_t crc = CLadderHW::CRC_Calc(frame); fuzzer.below(8) != 0)
            frame.insert(frame.end(), {std::uint8_t(crc), std::uint8_t(crc >> 8)});
        ask(frame);
    }
    while (!hear().empty()) {
    }
    EXPECT_GT(statistics()[0], 0u);
    nvol1131.LS[0] = 100000;
    EXPECT_EQ(ask(POLL), ANSWER);
}

} // namespace
