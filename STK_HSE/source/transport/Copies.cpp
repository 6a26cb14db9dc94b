#include "transport/Copies.h"

#include <Platform/Crc.h>
#include <Platform/Rtos.h>

namespace hse {
namespace {

constexpr std::uint32_t LONGEST_DELAY = 100; ///< ms; no host starts again in this time

std::uint32_t checkSumOf(const CMessage& message) {
    std::uint32_t sum = crc32_calculate(&message.header, sizeof message.header);
    sum = crc32_buffer_update(message.params().data(), message.params().size(), sum);
    return crc32_buffer_update(&message.trailer, sizeof message.trailer, sum);
}

/// Whether it matters that the request is obeyed twice, or behind a later one.
bool isOrder(std::uint16_t service) {
    return IsUpdateService(service) || service == FDA_OPEN_SESSION || service == FMS_INITIATE ||
           service == SM_CLEAR_ADDRESS || service == SM_SET_ASSIGNMENT_INFO ||
           service == SM_CLEAR_ASSIGNMENT_INFO;
}

} // namespace

bool Copies::take(const CMessage& received) {
    if (!received.header.isConfirmedRequest())
        return false;
    const std::uint32_t now = RTOS_GetTicks();
    const Request request{received.trailer.invokeId, checkSumOf(received), now};
    Host& host = hostOf(received.peer, now);
    const std::span known(host.requests.data(),
                          std::min<std::size_t>(host.noted, host.requests.size()));
    const auto before = std::ranges::find(known, request.invokeId, &Request::invokeId);
    const bool isNew = before == known.end();
    if (!isNew && host.counts && before->checkSum == request.checkSum &&
        now - before->tick < LONGEST_DELAY)
        return isOrder(received.header.service);

    host.counts = isNew && host.noted > 0 && request.invokeId == host.invokeId + 1;
    host.invokeId = request.invokeId;
    host.tick = now;
    (isNew ? host.requests[host.noted++ % host.requests.size()] : *before) = request;
    return false;
}

/// The place of one that is new is that of the host that has been silent longest.
Copies::Host& Copies::hostOf(Peer peer, std::uint32_t now) {
    const auto known = std::ranges::find(_hosts, peer, &Host::peer);
    if (known != _hosts.end())
        return *known;
    Host& silent =
        *std::ranges::max_element(_hosts, {}, [&](auto& host) { return now - host.tick; });
    silent = {.peer = peer};
    return silent;
}

} // namespace hse
