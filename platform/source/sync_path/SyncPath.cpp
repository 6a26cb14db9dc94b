/*
 * Carries frames between the two modules of a hot-standby pair, as UDP datagrams over two Ethernet
 * interfaces or SLIP-framed over a serial line. open() has to come first: it opens the sockets and
 * the line and then sets the ready flag, without which transmit() and receive() refuse. The
 * Ethernet media also serve as indexes into the arrays of sockets and partner addresses. A
 * partner's entry is filled from two sides, the port by open() and the IP address by setPartner().
 * What Ethernet receives is passed on only if it comes from one of the partner's addresses.
 */
#include <Platform/SyncPath.h>

#include "sync_path/Slip.h"
#include "sync_path/SyncLine.h"
#include <Platform/HostInterface.h>
#include <Platform/Log.h>
#include <Platform/Rtos.h>
#include <Platform/Service.h>
#include <Platform/Traceback.h>
#include <bsp/IpAddress.h>

#include <algorithm>
#include <cstdio>

namespace {

// Limits the serial line only, counted before escaping; SYP_Eth_Transmit does not check it.
constexpr std::size_t LONGEST_FRAME = 1024;
constexpr std::uint32_t PAUSE_AFTER_ERROR_MS = 10;

settings::Path syncLine("sync-line", "",
                        "the serial line to the other module of a hot-standby pair; without it the "
                        "module is alone");
Service service({.name = "Sync path",
                 .type = Socket::Datagram,
                 .port = 50000,
                 .setting = "sync-port",
                 .optional = true});

class BoardSyncPath final : public SyncPath {
public:
    bool open() override {
        const std::string device = syncLine.value();
        // Without a line in the settings the Ethernet sockets stay closed too, and the module runs
        // alone.
        if (device.empty())
            return false;
        openEthernet(SYNC_PATH_ETH1);
        openEthernet(SYNC_PATH_ETH2);
        const bool lineIsThere = _line.open(device);
        std::printf("%-20s %s%s\n", "Sync line", device.c_str(),
                    SoftAssertion(lineIsThere) ? "" : " is no serial line that can be opened now");
        // The flag is set even if the line could not be opened, so the Ethernet media work without
        // it.
        return _bIsReady = true;
    }

    void setPartner(SyncMedium medium, const Address& address) override {
        // Only the IP address is replaced; the port that openEthernet has entered stays.
        std::ranges::copy(address, _remote[medium].ip);
    }

    bool transmit(std::span<const std::uint8_t> frame, SyncMedium medium) override {
        if (!_bIsReady)
            return false;
        return medium == SYNC_PATH_SERIAL ? SYP_Transmit(frame) : SYP_Eth_Transmit(frame, medium);
    }

    std::optional<std::size_t> receive(std::span<std::uint8_t> buffer, SyncMedium medium) override {
        if (!_bIsReady)
            return std::nullopt;
        if (medium == SYNC_PATH_SERIAL)
            return slip::decode(buffer, [this] { return _line.SerGetByte(); });
        return SYP_Eth_Receive(buffer, medium);
    }

private:
    /// One socket sends and receives: the partner accepts only the addresses of the interfaces.
    void openEthernet(SyncMedium medium) {
        const std::uint32_t own = bsp::numberOf(hostInterface(medium).address);
        // The partner is addressed on the same port on which this module listens.
        const auto port = _remote[medium].port = service.port();
        UdpLogMsg("SYP_Init: REMOTE(%d)=%08X:%d,0", medium, bsp::numberOf(_remote[medium].ip),
                  port);
        UdpLogMsg("SYP_Init: LOCAL (%d)=%08X:%d,1", medium, own, port);
        if (SoftAssertion(service.listen(_local[medium], medium)))
            _local[medium].setBlocking(true);
        UdpLogMsg("SYP_CConn: ADDR(%d)=%08X:%d,sock=%d", medium, own, port,
                  _local[medium].descriptor());
    }

    bool SYP_Transmit(std::span<const std::uint8_t> frame) {
        if (!SoftAssertion(frame.size() <= LONGEST_FRAME))
            return false;
        // In the worst case SLIP turns each byte into two and adds a delimiter at either end: 2 *
        // 1024 + 2 = 2050 bytes.
        std::array<std::uint8_t, 2 * LONGEST_FRAME + 2> aucTxBuffer;
        ByteWriter out(aucTxBuffer);
        slip::encode(frame, out);
        _line.write(out.written());
        return true;
    }

    bool SYP_Eth_Transmit(std::span<const std::uint8_t> frame, SyncMedium medium) {
        const SocketAddress& partner = _remote[medium];
        const bool sent = _local[medium].sendto(frame.data(), frame.size(), partner);
        if (!sent)
            UdpLogMsg("SYP_Eth_Transmit %d: sendto error, %08X:%d", medium,
                      bsp::numberOf(partner.ip), partner.port);
        return sent;
    }

    std::optional<std::size_t> SYP_Eth_Receive(std::span<std::uint8_t> buffer, SyncMedium medium) {
        SocketAddress sender{};
        const int length = _local[medium].recvfrom(buffer.data(), buffer.size(), sender);
        // An empty datagram of the partner's gives a length of 0, which is not the same as
        // nullopt.
        if (length >= 0)
            return isPartner(sender) ? std::optional<std::size_t>(length) : std::nullopt;
        UdpLogMsg("SYP_Eth_Receive: recvfrom error, media = %d", medium);
        // Keeps a caller that receives in a loop from spinning while the socket fails at once.
        RTOS_Sleep(PAUSE_AFTER_ERROR_MS); // not after a stranger's: the partner's wait behind it
        return std::nullopt;
    }

    bool isPartner(const SocketAddress& sender) const {
        const std::uint32_t address = bsp::numberOf(sender.ip);
        // Either address of the partner will do on either medium, and the sender's port is not
        // compared. A zero address is ruled out first, or it would match a partner entry that is
        // still zero.
        if (address != 0 && sender.port != 0)
            return address == bsp::numberOf(_remote[0].ip) ||
                   address == bsp::numberOf(_remote[1].ip);
        LogTracebackEvent(TRACEBACK_SOFT_ASSERTION, GetCurPC(), HrdwGetThreadID(),
                          address == 0 ? "s_addr null" : "sin_port null", __LINE__);
        return false;
    }

    bool _bIsReady = false;
    std::array<Socket, 2> _local;
    std::array<SocketAddress, 2> _remote{};
    SyncLine _line;
};

} // namespace

SyncPath& syncPath() {
    static auto& board = *new BoardSyncPath; // its threads wait in it until the end
    return board;
}
