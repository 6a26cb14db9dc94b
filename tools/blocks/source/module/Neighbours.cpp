/*
 * Works out where each subscription of a strategy finds its value, and who is left without one
 * when a module's published values change. For a download, findSources asks each publisher for its
 * links; for one that is silent it falls back on what the module's own subscriber links still
 * hold. The sources then go to admit, which widens the subnet mask if publishers have two
 * addresses, and enters the old mask in the journal. tellWhoMisses reads the subscriber links of
 * the other modules and compares them with what was published before and now. It changes nothing
 * and only tells.
 */
#include "module/Neighbours.h"

#include <Platform/Crc.h>
#include <tools/TextFile.h>

namespace hsehost {

using tools::forLine;

namespace {

/// What inputs of a module await from modules that are silent, by the names of the input and, as a
/// sum, of the value.
using Awaited = std::map<std::pair<std::string, std::uint16_t>, Source>;

/// Where another module has got the index, the value will not come back.
Awaited awaitedFromSilent(const Address& module) {
    const Device device = identify(module);
    if (device.tag().empty()) // it takes no session, and has lost its sources
        return {};
    const std::vector<Device> all = findDevices(module);
    Session session(device);
    const Application subscriber(session);
    // Keyed by the input's name and by the sum in the link's reserved field, which stands for the
    // value that the last file named.
    Awaited awaited;
    for (const auto& [place, link] : subscriber.readLinks()) {
        if (link.service != LinkService::Subscriber)
            continue;
        const hse::SHseVcrEntry vcr = subscriber.carrierOf(link);
        const auto publisher = std::bit_cast<Address>(vcr.RemoteAddress.ipv4);
        // The upper half of an FDA address is the publisher's device index: 0x00120034 belongs to
        // the device with index 0x12.
        const auto hasIndex = [&](const Device& other) {
            return other.identity.deviceIndex == vcr.FdaAddress >> 16;
        };
        // Only a value whose index none of the found modules has can be kept. The link holds one
        // address of the publisher, so that stands in both places, which leaves the mask in admit
        // as it is.
        if (std::ranges::none_of(all, hasIndex))
            awaited[{subscriber.nameOf(link.localIndex), link.reserved}] = {
                {publisher, publisher}, vcr.FdaAddress, link.remoteIndex};
    }
    return awaited;
}

/// While a module is silent, an input keeps its source if the last file has named the same value.
Source presentSource(const Strategy& strategy, const Strategy::Subscription& wanted,
                     const Awaited& awaited) {
    const std::string input =
        strategy.blocks[wanted.input.block].tag + "." + nameOf(wanted.input.item);
    // The sum is part of the key, so an input for which the file now names another value finds
    // nothing here and fails, instead of staying silently with the old value.
    const auto source = awaited.find({input, sumOfName(wanted.device, wanted.output)});
    if (source == awaited.end())
        throw Failure("no module has the tag " + wanted.device +
                      ": download its file first, or this one without this line");
    return source->second;
}

/// Whether a published value is another one than the subscriber's file has named. One that has only
/// been renamed is the same.
bool isOther(const Device& device, const Published::key_type& value, std::uint16_t named,
             const Published& before, const Published& now) {
    const auto isNamed = [&](const Published::value_type& one) {
        return sumOfName(device.tag(), one.second) == named;
    };
    // A link without a sum (0) cannot be judged, and a value that is gone is left to the caller.
    // Otherwise the name has to differ, and either the place is new or the awaited name is now
    // published in some place. If OUT became PV in the same place and nothing is called OUT any
    // more, it was only renamed; if OUT moved to another place, the subscriber reads a wrong
    // value.
    const auto here = now.find(value);
    return named != 0 && here != now.end() && !isNamed(*here) &&
           (!before.contains(value) || std::ranges::any_of(now, isNamed));
}

} // namespace

std::uint16_t sumOfName(const std::string& device, const std::string& output) {
    // Subscriber and publisher must build this text alike, as only the sums are compared.
    const std::string name = device + "/" + output;
    return CalculateCrc(name.data(), name.size());
}

std::array<Address, 2> addressesOf(const Device& device, Session& session) {
    const auto both =
        session.read<std::array<hse::IpField, 2>>(management(hse::od::LOCAL_IP_ADDRESSES));
    // Takes the first address that is set and is not the one by which the module was found. With
    // none, the same address is returned twice, so callers need not treat such a module apart.
    for (const hse::IpField& one : both)
        if (one.ipv4 != 0 && one != fieldOf(device.address))
            return {device.address, std::bit_cast<Address>(one.ipv4)};
    return {device.address, device.address};
}

std::vector<Source> findSources(const Address& module, const Strategy& strategy) {
    std::vector<Source> sources(strategy.subscriptions.size());
    // Grouping by tag gives one session for each publisher, while the numbers keep every result at
    // the position of its subscription.
    std::map<std::string, std::vector<std::size_t>> byDevice;
    for (std::size_t i = 0; i < sources.size(); ++i)
        byDevice[strategy.subscriptions[i].device].push_back(i);
    std::optional<Awaited> awaited; // once a publisher is silent
    for (const auto& [tag, numbers] : byDevice) {
        const std::optional<Device> device = findOther(module, tag);
        if (!device) {
            // Reading the module's own links takes a search and a session, so it is done for the
            // first silent publisher and used again for the others.
            if (!awaited)
                awaited = awaitedFromSilent(module);
            for (const std::size_t i : numbers)
                sources[i] = forLine(strategy.subscriptions[i].line, [&] {
                    return presentSource(strategy, strategy.subscriptions[i], *awaited);
                });
            tell(tag + " is silent: the inputs that subscribe to it keep their sources");
            continue;
        }
        Session session(*device);
        const Application publisher(session);
        const auto links = publisher.readLinks();
        const auto addresses = addressesOf(*device, session);
        for (const std::size_t i : numbers)
            forLine(strategy.subscriptions[i].line, [&] {
                const Strategy::Subscription& wanted = strategy.subscriptions[i];
                const Variable output =
                    tools::about(tag, [&] { return publisher.parseVariable(wanted.output); });
                const std::uint32_t index = output.object.index;
                // A match needs an item, as checkFit uses its parameter, and a publisher link on
                // the same object. The first match returns from the lambda, so the failure below
                // is reached only when no link publishes the output.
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
    // Each bit in which a publisher's two addresses differ is taken out of the mask. Bytes 1 and 2
    // differ in 3, so a mask byte of 255 becomes 252. Equal addresses take out nothing.
    for (const Source& source : sources)
        mask &= ~(fieldOf(source.addresses[0]).ipv4 ^ fieldOf(source.addresses[1]).ipv4);
    if (mask == present)
        return;
    // The copy is made before the mask is changed below, so that the old one comes back. The step
    // holds the session by reference, which therefore has to outlive the journal's steps.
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
                // Each module has its own try block, so one that does not answer does not keep the
                // others from being looked at.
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
                    // The value counts as one of this device if it carries its present index, if
                    // the device published it before, or if the link points to its address and no
                    // found module has the awaited index, as after a change of index.
                    const bool wasHere = awaited == deviceIndex || before.contains(value) ||
                                         (vcr.RemoteAddress == fieldOf(device.address) &&
                                          std::ranges::none_of(all, hasAwaited));
                    if ((wasHere && !now.contains(value)) ||
                        isOther(device, value, link.reserved, before, now))
                        tell(other.tag() + "/" + subscriber.nameOf(link.localIndex) +
                             " no longer finds its value here: download the file of " +
                             other.tag() + " again");
                }
            } catch (const Failure& failure) {
                // If nothing has changed here, a module that cannot be asked has lost nothing by
                // this download, and is not worth a message.
                if (now != before)
                    tell(other.tag() + " may miss a value: " + failure.what());
            }
}

} // namespace hsehost
