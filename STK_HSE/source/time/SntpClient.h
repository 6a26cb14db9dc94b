// The SNTP client. Once in an interval it asks the primary time server, and the secondary if the
// primary stays silent. An answer sets the module's clock; a round without one ends the
// synchronisation. All calls need the stack's lock.
#pragma once

#include "transport/Sockets.h"
#include <CommLib/Timer.h>

namespace hse {

class Smk;

/// Time stamps are seconds since 1900 and their fraction.
struct SntpMessage {
    std::uint8_t leapVersionMode;
    std::uint8_t stratum;
    std::uint8_t poll;
    std::uint8_t precision;
    be32 rootDelay;
    be32 rootDispersion;
    be32 referenceId;
    be64 reference;
    be64 originate;
    be64 receive;
    be64 transmit;
};
static_assert(sizeof(SntpMessage) == 48);

/// The four moments of an exchange.
struct SntpTimestamps {
    be64 originate;
    be64 receive;
    be64 transmit;
    be64 destination;
};

class SntpClient final : SocketUser {
public:
    explicit SntpClient(Smk& smk) : _smk(smk) {}

    bool InitializeResources();
    /// Whether it could poll; it need not be doing so.
    bool IsRunning() const { return _sockets[ITF_A] && _sockets[ITF_B]; }

    /// Stops polling, and starts again if there is a server. Times are in 1/32 ms; a request is
    /// repeated `count` times before its server counts as silent.
    bool setNewParms(std::uint32_t interval, std::uint32_t timeout, std::uint32_t count,
                     std::uint32_t primary, std::uint32_t secondary);
    void stop_xmt();

private:
    void beginRound();
    /// Sends the round's next request, or ends the round without an answer.
    void ask();
    void readable(HseSocket& socket) override;
    void follow(const SntpMessage& answer);

    Smk& _smk;
    std::array<SocketHandle, 2> _sockets;
    std::array<std::uint32_t, 2> _servers{};
    std::uint32_t _timeout = 0; ///< ms
    std::uint32_t _triesForEach = 0;

    std::uint32_t _tries = 0; ///< in this round
    Peer _asked;
    std::uint64_t _askedAt = 0;
    CCyclicTimer _roundTimer{[this] { beginRound(); }};
    COneShotTimer _answerTimer{[this] { ask(); }}; ///< runs while an answer is awaited
};

} // namespace hse
