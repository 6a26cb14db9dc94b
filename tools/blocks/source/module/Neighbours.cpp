#include "module/Neighbours.h"

#include <tools/TextFile.h>

namespace hsehost {

using tools::forLine;

std::array<Address, 2> addressesOf(const Device& device, Session& session) {
    const auto both =
        session.read<std::array<hse::IpField, 2>>(management(hse::od::LOCAL_IP_ADDRESSES));
    for (const hse::IpField& one : both)
        if (one.ipv4 != 0 && one != fieldOf(device.address))
            return {device.address, std::bit_cast<Address>(one.ipv4)};
    return {device.address, device.address};
}

std::vector<Source> findSources(const Address& module, const Strategy& strategy) {
    std::vector<Source> sources(strategy.subscriptions.size());
    std::map<std::string, std::vector<std::size_t>> byDevice;
    for (std::size_t i = 0; i < sources.size(); ++i)
        byDevice[strategy.subscriptions[i].device].push_back(i);
    for (const auto& [tag, numbers] : byDevice) {
        const int line = strategy.subscriptions[numbers.front()].line;
        const Device device = forLine(line, [&] { return findOther(module, tag); });
        Session session(device);
        const Application publisher(session);
        const auto links = publisher.readLinks();
        const auto addresses = addressesOf(device, session);
        for (const std::size_t i : numbers)
            forLine(strategy.subscriptions[i].line, [&] {
                const Strategy::Subscription& wanted = strategy.subscriptions[i];
                const Variable output =
                    tools::about(tag, [&] { return publisher.parseVariable(wanted.output); });
                const std::uint32_t index = output.object.index;
                for (const auto& [place, link] : links)
                    if (output.item && link.service == LinkService::Publisher &&
                        link.localIndex == index) {
                        checkFit(*output.item->parameter, *wanted.input.item.parameter);
                        sources[i] = {addresses, publisher.carrierOf(link).FdaAddress, index};
                        return;
                    }
                throw Failure(tag + " does not publish " + wanted.output);
            });
    }
    return sources;
}

void admit(Session& session, Journal& journal, const std::vector<Source>& sources) {
    const Object object = management(hse::OD_NM_CHARACTERISTICS);
    auto characteristics = session.read<hse::SNmCharacteristics>(object);
    const std::uint32_t present = characteristics.subnetMask.ipv4;
    std::uint32_t mask = present;
    for (const Source& source : sources)
        mask &= ~(fieldOf(source.addresses[0]).ipv4 ^ fieldOf(source.addresses[1]).ipv4);
    if (mask == present)
        return;
    journal.add([&session, object, before = characteristics] { session.write(object, before); });
    characteristics.subnetMask.ipv4 = mask;
    session.write(object, characteristics);
}

void tellWhoMisses(const Device& device, const std::vector<Device>& all, std::uint16_t deviceIndex,
                   const Published& before, const Published& now) {
    // Where nothing has changed, a hung device holds nobody up.
    const auto patience = now != before ? tools::PATIENCE : REPETITION;
    for (const Device& other : all)
        if (!other.tag().empty() && other.tag() != device.tag() && !isStandby(other))
            try {
                Session session(other, Session::Use::Operator, patience);
                const Application subscriber(session);
                for (const auto& [index, link] : subscriber.readLinks()) {
                    if (link.service != LinkService::Subscriber)
                        continue;
                    const hse::SHseVcrEntry vcr = subscriber.carrierOf(link);
                    const std::pair value(vcr.FdaAddress.get(), link.remoteIndex.get());
                    const std::uint32_t awaited = value.first >> 16;
                    const auto hasAwaited = [awaited](const Device& one) {
                        return one.identity.deviceIndex == awaited;
                    };
                    const bool wasHere = awaited == deviceIndex || before.contains(value) ||
                                         (vcr.RemoteAddress == fieldOf(device.address) &&
                                          std::ranges::none_of(all, hasAwaited));
                    if (wasHere && !now.contains(value))
                        tell(other.tag() + "/" + subscriber.nameOf(link.localIndex) +
                             " no longer finds its value here: download the file of " +
                             other.tag() + " again");
                }
            } catch (const Failure& failure) {
                if (now != before)
                    tell(other.tag() + " may miss a value: " + failure.what());
            }
}

} // namespace hsehost
