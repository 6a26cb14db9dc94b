// The whole stack in jumping time, and the sockets of its peers.
//
// Every test has loopback addresses and a group of its own. Time passes only while no datagram
// waits, so an answer that has not come after a millisecond will not come at once at all.
#pragma once

#include <CommLib/Message.h>
#include <CommLib/Stack.h>
#include <Fuzzer.h>
#include <Hex.h>
#include <HseNma/NmibImages.h>
#include <HseOd/Smib.h>
#include <HseSmk/SmPdus.h>
#include <OwnAddress.h>
#include <Platform/Rtos.h>
#include <Platform/Socket.h>
#include <Redund/Redundancy.h>
#include <bsp/IpAddress.h>
#include <bsp/Settings.h>
#include <labeling/Identity.h>

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace hse::test {

using Datagram = std::vector<std::uint8_t>;

inline Datagram encoded(const Pdu& pdu) {
    Datagram datagram(2 * MAX_MESSAGE_LENGTH);
    ByteWriter out(datagram);
    putPdu(out, pdu);
    datagram.resize(out.size());
    return datagram;
}

inline constexpr std::uint32_t INVOKE_ID = 7;

/// A message with an invoke id.
inline Datagram request(std::uint16_t service, Bytes params = {}, std::uint32_t fdaAddress = 0) {
    return encoded({{.options = WITH_INVOKE_ID, .service = service, .fdaAddress = fdaAddress},
                    params,
                    {.invokeId = INVOKE_ID}});
}

/// The fuzzer's next datagram. Mostly its header has the right length, so that it gets further.
inline Datagram fuzzed(Fuzzer& fuzzer) {
    Datagram datagram = fuzzer.next();
    if (datagram.size() >= sizeof(SMsgHeader) && fuzzer.below(4) > 0)
        std::ranges::copy(bytesOf(be32(static_cast<std::uint32_t>(datagram.size()))),
                          &datagram[offsetof(SMsgHeader, length)]);
    return datagram;
}

/// The addresses of this test: 0 and 1 are the module's interfaces, 2 and 3 its peers'.
inline std::uint32_t ownAddress(std::uint32_t which) {
    return bsp::numberOf(testAddress(static_cast<int>(which)));
}
inline std::uint32_t ownGroup() {
    return bsp::numberOf(testGroup());
}

inline SocketAddress addressOf(Peer peer) {
    const auto [a, b, c, d] = bsp::addressFrom(peer.ip);
    return {{a, b, c, d}, peer.port};
}
inline std::string dotted(std::uint32_t ip) {
    return bsp::dotted(bsp::addressFrom(ip));
}

/// A datagram that a peer got; empty when none came.
struct Received {
    Datagram bytes;
    Peer from;

    explicit operator bool() const { return !bytes.empty(); }
    /// Its first message.
    Pdu pdu() const& {
        ByteReader in(bytes);
        return takePdu(in);
    }
    std::uint16_t service() const { return pdu().header.service; }
    /// The beginning of the parameters; zeros when they are shorter.
    template <typename Record>
    Record params() const {
        return ByteReader(pdu().params).take<Record>();
    }
    /// "class/code/additional code" of an error, "ok" for another message, "silence" for none.
    std::string outcome() const {
        if (!*this || pdu().header.type() != MessageType::Error)
            return *this ? "ok" : "silence";
        const auto error = params<SCommonError>();
        return std::to_string(error.errorClass) + "/" + std::to_string(error.errorCode) + "/" +
               std::to_string(error.additionalCode);
    }
};

/// A peer's socket: at an address of its own, or in a group.
class Host {
public:
    explicit Host(Peer address = {ownAddress(2), 0}) {
        const SocketAddress own = addressOf(address);
        EXPECT_TRUE(isGroup(address.ip)
                        ? _socket.createInGroup(own.port, own.ip, addressOf({ownAddress(2)}).ip)
                        : _socket.create(own.port, Socket::Datagram, own.ip));
    }

    std::uint16_t port() const { return _socket.local().port; }

    void send(Bytes datagram, Peer to) {
        _socket.sendto(datagram.data(), datagram.size(), addressOf(to));
    }
    /// The next datagram within so many milliseconds.
    Received receive(std::uint32_t ms = 1) {
        Datagram bytes(2 * MAX_MESSAGE_LENGTH);
        SocketAddress from{};
        _socket.setReceiveTimeout(ms);
        bytes.resize(std::max(_socket.recvfrom(bytes.data(), bytes.size(), from), 0));
        return {bytes, {records::load<std::uint32_t, std::endian::big>(from.ip), from.port}};
    }
    /// The last of the datagrams that have come.
    Received latest() {
        Received last;
        while (Received next = receive())
            last = next;
        return last;
    }
    /// Sends to a port of the module's interface A, and takes the answer.
    Received ask(Bytes datagram, std::uint16_t port) {
        send(datagram, {ownAddress(0), port});
        return receive();
    }

private:
    Socket _socket;
};

inline constexpr Tag TAG = padded<32>("TANK");

/// What the tests assign unless they change it.
inline SSetAssignReqMsgPar assignment() {
    return {.deviceId = std::to_array(aaucSmDevId),
            .pdTag = TAG,
            .redundancyState = D3_P_NO_CHANGE,
            .lanRedundancyPort = LAN_REDUNDANCY_PORT,
            .repeatTime = 5000,
            .deviceIndex = 7,
            .maxDeviceIndex = 256,
            .operationalAddress = Convert_IP4_To_IP6(ownAddress(0))};
}

/// At its end every message and transaction must be back in its pool.
class StackTest : public testing::Test {
protected:
    StackTest() {
        useTestAddresses();
        settings::set("hse-group", dotted(ownGroup()));
        AssemblyDeviceID();
        odUpdatePdTag(BLANK_TAG);
    }
    ~StackTest() override {
        RTOS_Sleep(1);
        EXPECT_EQ(msgPool.InUse(), 0u);
        for (std::uint32_t session = 0; session < CTransactionManager::SESSIONS; ++session)
            EXPECT_EQ(xactionManager.Outstanding(CTransactionManager::FIRST_SESSION + session), 0u);
    }

    /// As the module's start does it. Answers whether it found a stored configuration.
    static bool start(bool fmsOverTcp = false) {
        InitializePersistencyResources();
        const bool stored = RecoveryHsePersistency();
        sNmCharacteristics.fmsOverTcp = fmsOverTcp;
        redundancy().RedundancyFirstStartUp();
        InitHseStack();
        RTOS_Sleep(1);
        return stored;
    }

    Received askSmk(std::uint16_t service, Bytes params = {}) {
        return host.ask(request(service, params, SMK_FDA_ADDRESS), SM_PORT);
    }
    Received assign(const SSetAssignReqMsgPar& values = assignment()) {
        return askSmk(SM_SET_ASSIGNMENT_INFO, bytesOf(values));
    }
    /// Starts the stack and gives it TAG.
    void startOperational() {
        start();
        ASSERT_EQ(assign().outcome(), "ok");
    }
    SDevAnnunMsgPar identify() { return askSmk(SM_IDENTIFY).params<SDevAnnunMsgPar>(); }

    Host host;
};

} // namespace hse::test
