// Numbers and ticks wrap, so only their differences count.

#include "lan/NetworkStatus.h"

#include <Platform/Rtos.h>

namespace hse {
namespace {

std::int32_t lead(std::uint32_t number, std::uint32_t over) {
    return static_cast<std::int32_t>(number - over);
}

} // namespace

bool NetworkStatus::Device::hasCrossedCables() const {
    return (works(ITF_A, ITF_B) || works(ITF_B, ITF_A)) && ways[ITF_A][ITF_A].fault &&
           !works(ITF_B, ITF_B);
}

void NetworkStatus::heard(const SDiagnosticMsgPar& message, std::uint32_t number,
                          Interface receivedOn, std::uint8_t maxDifference) {
    const std::uint32_t now = RTOS_GetTicks();
    Device& device = _devices.at(message.deviceIndex);
    if (!device.known || lead(device.number, number) > maxDifference) { // new, or started again
        const Way waiting{.number = number, .tick = now};
        device = {.known = true, .number = number, .ways = {{waiting, {}}, {{}, waiting}}};
    }
    device.interfaces = message.interfaces;
    device.interval = message.interval;
    device.tick = now;
    if (lead(number, device.number) > 0)
        device.number = number;

    Way& way = device.ways[receivedOn][message.sendingInterface];
    Counts& counts = _counts[receivedOn];
    ++counts.received;
    if (way.heard && lead(number, way.number) > 1)
        counts.missed += number - way.number - 1;
    way = {.heard = true, .number = number, .tick = now};
}

void NetworkStatus::judge(std::uint8_t maxDifference, std::uint32_t agingTime) {
    const std::uint32_t now = RTOS_GetTicks();
    for (Counts& counts : _counts)
        counts.devicesHeard = counts.devicesMissedThere = counts.devicesAtFault = 0;
    for (Device& device : _devices) {
        if (!device.known)
            continue;
        if (now - device.tick > agingTime)
            device = {};
        const std::uint64_t patience = std::uint64_t{device.interval} * (maxDifference + 1u);
        for (const Interface to : INTERFACES) {
            for (const Interface from : INTERFACES) {
                Way& way = device.ways[to][from];
                const bool expected = way.heard || (from == to && from < device.interfaces);
                way.fault = expected && (lead(device.number, way.number) > maxDifference ||
                                         now - way.tick > patience);
            }
            _counts[to].devicesHeard += device.isHeardOn(to);
            _counts[to].devicesAtFault += device.isAtFaultOn(to);
        }
        for (const Interface to : INTERFACES)
            _counts[to].devicesMissedThere +=
                device.isHeardOn(to) && device.isAtFaultOn(otherThan(to));
    }
}

bool NetworkStatus::isCutOff(Interface interface) const {
    const Counts& here = _counts[interface];
    const Counts& there = _counts[otherThan(interface)];
    return here.devicesAtFault > 0 && here.devicesHeard == 0 && there.devicesHeard > 0;
}

template <typename Test>
void NetworkStatus::putBits(ByteWriter& out, std::size_t words, Test test) const {
    for (std::size_t word = 0; word < words; ++word) {
        std::uint32_t bits = 0;
        for (const Device& device : std::span(_devices).subspan(word * 32, 32))
            bits = bits << 1 | (test(device) ? 1 : 0);
        out.put(be32(bits));
    }
}

void NetworkStatus::putFaults(ByteWriter& out, std::size_t words) const {
    for (const Interface to : INTERFACES)
        for (const Interface from : INTERFACES)
            putBits(out, words, [=](const Device& device) { return device.ways[to][from].fault; });
}

void NetworkStatus::putStatistics(ByteWriter& out, std::size_t words) const {
    SLanStatistics statistics{.crossedCableWords = static_cast<std::uint32_t>(words)};
    for (const Interface interface : INTERFACES) {
        const Counts& counts = _counts[interface];
        statistics.interfaces[interface] = {counts.received, counts.missed, counts.devicesAtFault};
    }
    out.put(statistics);
    putBits(out, words, [](const Device& device) { return device.hasCrossedCables(); });
}

} // namespace hse
