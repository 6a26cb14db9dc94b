// An answer counts only when it comes from the server that was asked and repeats the time stamp of
// the request, which a stranger does not know.

#include "time/SntpClient.h"

#include "smk/Smk.h"
#include "transport/EPAgent.h"
#include <CommLib/Trace.h>
#include <Platform/RealTimeClock.h>
#include <bsp/Settings.h>

namespace hse {
namespace {

settings::Port sntpPort("sntp-port", "123", "UDP port of the time servers");

HSE_COUNTER(numOfSntpRequests);
HSE_COUNTER(numOfSntpRepliesAccepted);

constexpr std::uint32_t DEFAULT_INTERVAL = 10000; ///< ms, for a time of 0
constexpr std::uint32_t DEFAULT_TIMEOUT = 1000;
constexpr std::uint32_t SHORTEST_TIME = 100;

constexpr std::uint8_t VERSION_4 = 4 << 3;
constexpr std::uint8_t MODE = 0x07;
constexpr std::uint8_t CLIENT = 3;
constexpr std::uint8_t SERVER = 4;
constexpr std::uint8_t NOT_SYNCHRONISED = 0xC0;
constexpr std::uint8_t LAST_STRATUM = 15;

std::uint32_t millisecondsOr(std::uint32_t time, std::uint32_t standard) {
    return time != 0 ? std::max(time / 32, SHORTEST_TIME) : standard;
}

bool tellsTheTime(const SntpMessage& answer) {
    return (answer.leapVersionMode & MODE) == SERVER &&
           (answer.leapVersionMode & NOT_SYNCHRONISED) != NOT_SYNCHRONISED && answer.stratum != 0 &&
           answer.stratum <= LAST_STRATUM && answer.receive != 0 && answer.transmit != 0;
}

/// By how much the server's clock is ahead, with the ways there and back taken as equally long.
std::int64_t offsetOf(const SntpTimestamps& stamps) {
    return static_cast<std::int64_t>(stamps.receive - stamps.originate) / 2 +
           static_cast<std::int64_t>(stamps.transmit - stamps.destination) / 2;
}

} // namespace

bool SntpClient::InitializeResources() {
    for (const Interface interface : INTERFACES)
        _sockets[interface] = HseCreateSocket(interface, *this, [=](Socket& socket) {
            return _theEPAgent->bind(socket, interface, 0);
        });
    return IsRunning();
}

bool SntpClient::setNewParms(std::uint32_t interval, std::uint32_t timeout, std::uint32_t count,
                             std::uint32_t primary, std::uint32_t secondary) {
    stop_xmt();
    _servers = {primary, secondary};
    _timeout = millisecondsOr(timeout, DEFAULT_TIMEOUT);
    _triesForEach = count + 1;
    if (primary == 0 && secondary == 0)
        return true;
    if (!IsRunning() || !_roundTimer.set(millisecondsOr(interval, DEFAULT_INTERVAL)))
        return false;
    beginRound();
    return true;
}

void SntpClient::stop_xmt() {
    _roundTimer.stop();
    _answerTimer.stop();
}

void SntpClient::beginRound() {
    if (_answerTimer.running())
        return;
    _tries = _servers[0] != 0 ? 0 : _triesForEach;
    ask();
}

void SntpClient::ask() {
    const std::size_t server = _tries++ / _triesForEach;
    if (server >= _servers.size() || _servers[server] == 0) {
        trace(Log::TimeSync, "SntpClient: no time server answers.");
        return _smk.Ct_LO_SetSynchState(false);
    }
    ++numOfSntpRequests;
    _asked = {_servers[server], sntpPort.value()};
    _askedAt = HseGet_NTPsystime();
    const SntpMessage request{.leapVersionMode = VERSION_4 | CLIENT, .transmit = _askedAt};
    HseSendTo(*_sockets[_theEPAgent->interfaceFor(_asked.ip)], bytesOf(request), _asked);
    _answerTimer.set(_timeout);
}

void SntpClient::readable(HseSocket& socket) {
    std::array<std::uint8_t, sizeof(SntpMessage)> buffer; // extensions are cut off
    Peer sender;
    const auto answer = recordOf<SntpMessage>(HseRecvFrom(socket, buffer, sender));
    if (answer && _answerTimer.running() && sender == _asked && answer->originate == _askedAt &&
        tellsTheTime(*answer))
        follow(*answer);
}

void SntpClient::follow(const SntpMessage& answer) {
    const SntpTimestamps stamps{_askedAt, answer.receive, answer.transmit, HseGet_NTPsystime()};
    HseSet_NTPsystime(stamps.destination + static_cast<std::uint64_t>(offsetOf(stamps)));
    _answerTimer.stop();
    ++numOfSntpRepliesAccepted;
    trace(Log::TimeSync, "SntpClient: the clock follows server 0x%08X.", _asked.ip);
    _smk.Op_LO_Set_LastSNTPMsg(answer, stamps);
    _smk.Ct_LO_SetSynchState(true);
}

} // namespace hse
