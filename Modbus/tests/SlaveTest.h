// A module with its ladder, its blocks and the slave, and masters that reach it over the loopback.
#pragma once

#include "RackBlocks.h"
#include <1131/LadderHW.h>
#include <Hex.h>
#include <Modbus/Modbus.h>
#include <OwnAddress.h>
#include <Platform/Log.h>
#include <Platform/Socket.h>
#include <Redund/ModbusControls.h>
#include <blocks/ModbusBlocks.h>
#include <blocks/names/Transfer.h>
#include <bsp/Settings.h>

#include <functional>

using namespace blocks::names;
using Bytes = std::vector<std::uint8_t>;

// The first operand is a copy, so both arguments stay as they are and sums can be chained.
inline Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

/// Slave 1 is asked for its holding registers 0 and 1, and answers 100000.
inline const Bytes READ_LS0 = hex("0001 0000 0006 01 03 0000 0002");
// 100000 is 0x000186A0. Register 0 carries the low half 86A0 and register 1 the high half 0001.
// The header's length 7 counts unit, function, byte count and four bytes of data.
inline const Bytes LS0_IS_100000 = hex("0001 0000 0007 01 03 04 86A0 0001");

inline SocketAddress slaveAt(int interface) {
    const auto [a, b, c, d] = testAddress(interface);
    return {{a, b, c, d}, 1502};
}

class Master : public Socket {
public:
    // A refused connection does not throw: it leaves connected false, and isServed() then returns
    // false without sending. Port 0 lets the system choose the local port.
    explicit Master(int interface = 0) {
        create(0, Stream);
        connected = connect(slaveAt(interface));
        setReceiveTimeout(1000);
    }
    void tell(const Bytes& bytes) { send(bytes.data(), bytes.size()); }
    /// What comes next; nothing after a second, and when the slave has closed.
    Bytes hear() {
        Bytes bytes(1000);
        // A single receive, so answers that have already arrived together come back joined. Socket
        // gives 0 when the time is up and a negative number when the connection has ended; both
        // become empty here.
        bytes.resize(static_cast<std::size_t>(std::max(recv(bytes.data(), bytes.size()), 0)));
        return bytes;
    }
    Bytes ask(const Bytes& request) {
        tell(request);
        return hear();
    }
    // Compares the whole answer, so it also fails when LS0 is no longer 100000 or when an earlier
    // answer is still unread. Tests that write LS0 have to mind this.
    bool isServed() { return connected && ask(READ_LS0) == LS0_IS_100000; }
    /// Whether the slave closes within a second.
    bool isClosed() {
        std::uint8_t byte;
        // A byte that arrives and a second without anything both count as still open.
        return recv(&byte, 1) < 0;
    }

    bool connected;
};

/// Hears what the module logs from now on.
class LogListener {
public:
    LogListener() {
        _socket.create(0, Socket::Datagram);
        _socket.setReceiveTimeout(100);
        // The system has picked a free port by now. It goes into the settings before the log
        // starts, so listeners must be made before the slave whose first lines they want.
        settings::set("log-port", std::to_string(_socket.local().port));
        UdpLogStart();
        UdpLogEnable(true);
    }
    std::string lines() {
        std::string lines;
        // Ends with the first 100 ms in which nothing comes, so a call takes at least that long.
        for (char line[1500]; const int size = _socket.recv(line, sizeof line);)
            lines.append(line, static_cast<std::size_t>(size));
        return lines;
    }

private:
    Socket _socket;
};

/// The redundancy as a test wants it.
struct Pair : redund::ModbusControls {
    bool hasPresentData() const override { return !isCutOff; }
    bool RedundDeviceIsSynchronized() const override { return synchronised; }
    bool RedundSendModbusForwardWrite(std::span<const std::uint8_t> request) override {
        return forward(modbus::Form::Tcp, request);
    }
    bool RedSerialForwardWrite(std::span<const std::uint8_t> frame) override {
        return forward(modbus::Form::Rtu, frame);
    }
    void RedCheckSlaveCommunication(std::size_t length) override { receptions.push_back(length); }
    void RedCheckSlaveTCPCommunication() override { ++tcpRequests; }
    bool RedAbleToAnswerSerialSlave() const override { return !standby; }
    bool RedIfLocalStateNotActive() const override {
        // Lets a test wait for the moment at which the slave asks for its role, and act just then.
        if (whenAsked)
            RTOS_PutSem(whenAsked);
        return standby;
    }
    void RedSetRedCheckCommSby(std::uint8_t seconds) override { standbyCheck = seconds; }
    void RedIncrementLocalOnApply_Rev() override { ++revision; }
    void RedUpdateLocalOnApply_Rev() override { revision = 0; }
    void RedResetModbusControlsAfterOnApply() override { ++applies; }

    bool forward(modbus::Form form, std::span<const std::uint8_t> bytes) {
        // Recorded before the sleep, so the request can be seen while the partner is still being
        // waited for. partnerMs holds up the calling thread, as a slow partner would.
        forwarded.emplace_back(form, Bytes(bytes.begin(), bytes.end()));
        RTOS_Sleep(partnerMs);
        return partnerWrites;
    }

    bool isCutOff = false, synchronised = false, standby = false, partnerWrites = true;
    RtosSemaphore* whenAsked = nullptr; ///< for the role
    std::uint32_t partnerMs = 0;
    std::vector<std::pair<modbus::Form, Bytes>> forwarded;
    std::vector<std::size_t> receptions;
    int tcpRequests = 0, standbyCheck = 0, revision = 0, applies = 0;
};

// Builds a module with an active ladder but without the MBCF block. That one comes with
// startSlave(), so a test can first set parameters, occupy a port or listen to the log.
class SlaveTest : public RackBlocks {
protected:
    /// Holding registers 0 and 1 are LS0, which is 100000.
    SlaveTest() {
        useTestAddresses();
        // The pair is connected before ladder and services exist, so whatever they ask on their
        // way up is already answered by it.
        redund::connect(pair);
        pLadder = new CLadderHW;
        pLadder->InitLadder(StartKind::Cold);
        CreateModbusServices(StartKind::Cold);
        download([](auto& staged) {
            mapValue(staged.sModBusAO, 0, ladder::DATA_LS, 0);
            staged.LS.put(0, 100000);
        });
    }

    // The values are staged, committed and then awaited. Without the last step a test could go on
    // before they are active.
    static void download(const std::function<void(ladder::StagedDownload&)>& fill) {
        pLadder->staged.beginSession({});
        fill(pLadder->staged);
        EXPECT_EQ(pLadder->commitDownload({}, 0), LADDER_DONE);
        EXPECT_TRUE(pLadder->awaitActivation());
    }
    static void mapValue(std::span<SModBusRegister> map, std::size_t address, ladder::DataKind kind,
                         std::uint16_t index) {
        // Entry 0 of the map is not used for register 0: entries are one higher than addresses. A
        // 32-bit value takes two registers, so LS0 at address 0 fills entries 1 and 2 with the
        // same index.
        map[address + 1] = map[address + 2] = {0, index, kind, 0};
    }

    /// Makes the MBCF block, which answers without a delay, and lets it execute.
    void startSlave() {
        mbcf = FBInstantiate(kMbcfBlock.ddItem).value();
        // The TCP tests later write 500 here to delay each answer by half a second.
        write(mbcf, TIME_TO_RESTART, be16{0});
        execute({0, mbcf});
    }
    void apply() {
        // The write only asks for the apply; the execution that follows carries it out. The TCP
        // tests change TIME_TO_RESTART and TIMEOUT without it.
        EXPECT_EQ(write(mbcf, ON_APPLY, std::uint8_t{1}), WRITE_DONE);
        execute({mbcf});
    }

    Pair& pair = *new Pair; ///< the slave's threads outlive the test
    std::uint8_t mbcf = 0;
};
