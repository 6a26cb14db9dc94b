// An operational device whose shell only notes what it gets, and hosts that talk to it.
#pragma once

#include "../TestStack.h"
#include <HseNma/NmaAgent.h>
#include <HseNma/NmibImages.h>
#include <HseOd/ObjectServer.h>
#include <HseSmk/State.h>
#include <Redund/Redundancy.h>

namespace hse::test {

inline constexpr OpenSessionParameters USUAL_SESSION{
    .maxBufferSize = 1460, .inactivityCloseTime = 600, .pdTag = TAG};

/// A host, or a subscriber or publisher, on a port of its own.
class FmsHost {
public:
    explicit FmsHost(Socket::Type type = Socket::Datagram);

    void sendRaw(Bytes datagram, std::uint16_t port = FMS_PORT, Interface to = ITF_A);
    void send(std::uint16_t service, std::uint32_t fdaAddress, Bytes params = {},
              std::uint8_t options = WITH_INVOKE_ID);
    /// The next datagram in hex; empty when none comes in time.
    std::string receive(std::uint32_t ms = 5);
    /// The next message in short: "ok", "6/7/2", "abort 1501 Session Closed.", "closed" for the end
    /// of a connection, or nothing.
    std::string hear(std::uint32_t ms = 5);
    std::string ask(std::uint16_t service, std::uint32_t fdaAddress, Bytes params = {},
                    std::uint8_t options = WITH_INVOKE_ID);

    std::string open(const OpenSessionParameters& parameters = USUAL_SESSION);
    std::string openAsConfigurator();
    /// On success `vcr` is the new FDA address.
    std::string initiate(ConnectOption option, std::uint32_t fdaAddress);
    /// Opens a session and a VCR to the function block VFD.
    void connect();
    /// The same as the configurator, to the management VFD.
    void connectAsConfigurator();
    std::string idle() { return ask(FDA_IDLE, vcr); }
    std::string read() { return ask(FMS_READ, vcr, bytesOf(be32{300})); }
    std::string write() { return ask(FMS_WRITE, vcr, bytesOf(std::array<be32, 2>{300, 1})); }

    Socket socket;
    Peer address;
    std::uint32_t vcr = 0;
    Received last; ///< what `hear` has heard

private:
    Socket::Type _type;
    bool _closed = false;
};

/// The redundancy of a module whose role a test sets.
struct Pair : redund::Redundancy {
    redund::RedundancyRole role() const override {
        return standby ? redund::STANDBY_RED : redund::ACTIVE_RED;
    }
    void RedundHSESubscriptionTimeoutInd() override { told += "time-out "; }
    void RedundHSESubscriptionRecoveryInd() override { told += "recovery "; }

    bool standby = false;
    std::string told;
};
inline Pair pair;

/// What the shell was given.
struct Shell {
    std::vector<OdRequest> requests;
    std::vector<std::string> reports; ///< "VCR index data"
    std::uint32_t subscriptionTimeout = 0;
};
inline Shell shell;

class DeviceTest : public StackTest {
protected:
    explicit DeviceTest(bool fmsOverTcp = false);
    /// Requests that the shell has not answered end with their sessions.
    ~DeviceTest() override { _theNma->CloseDynamicSessionsDueToSynchronization(); }

    template <typename Record>
    static Record read(std::uint32_t odIndex) {
        std::array<std::uint8_t, sizeof(Record)> room;
        ByteWriter value(room);
        EXPECT_EQ(HseNmibAccess(odIndex, 0, value), std::nullopt) << odIndex;
        return recordOf<Record>(value.written()).value();
    }
    /// Answers "ok", or class and code as "6/10".
    template <typename Record>
    static std::string write(std::uint32_t odIndex, const Record& record,
                             std::uint32_t subindex = 0) {
        return text(HseNmibAccess(odIndex, subindex, bytesOf(record)));
    }
    static std::string text(NmibRefusal refusal);
    /// The number of entries in use.
    static std::uint32_t inUse(NmibList list) { return read<ListRecord>(list.header).configured; }

    FmsHost one;
    FmsHost other;
};

inline constexpr std::uint32_t SESSION = CONFIGURED_SESSIONS.first();
inline constexpr std::uint32_t VCR = CONFIGURED_VCRS.first();
inline constexpr std::uint32_t FDA_ADDRESS = 0x12345;

/// Entries that are complete.
SSessionEpEntry sessionEntry(SessionKind kind, Peer remote, std::uint32_t transmitDelay = 0);
SHseVcrEntry vcrEntry(VcrKind kind, std::uint32_t remoteIp = 1);

} // namespace hse::test
