// Values between modules and alerts all go to the group's FMS port. A module has one session for
// each of the three directions, and a VCR and a link object for each value.

#include "Download.h"

#include "Application.h"
#include <APShell/BlockVfd.h>
#include <HseNma/NmibRecords.h>
#include <tools/TextFile.h>

#include <map>

namespace hsehost {
namespace {

using tools::forLine;

constexpr blocks::bits16 DOWNLOAD_ANNOUNCED = 1 << 1; ///< in RES_STATUS
/// Up to so many published values leave at once. More wait a millisecond to share datagrams.
constexpr std::size_t FEW_VALUES = 16;

/// A value that another module publishes.
struct Source {
    Address publisher;
    std::uint32_t fdaAddress;
    std::uint16_t index;
};

/// Asks the publishers, each of them once.
std::vector<Source> findSources(const Address& module, const Strategy& strategy) {
    std::vector<Source> sources(strategy.subscriptions.size());
    std::map<std::string, std::vector<std::size_t>> byDevice;
    for (std::size_t i = 0; i < sources.size(); ++i)
        byDevice[strategy.subscriptions[i].device].push_back(i);
    for (const auto& [tag, numbers] : byDevice) {
        const int line = strategy.subscriptions[numbers.front()].line;
        const Device device = forLine(line, [&] { return findDevice(module, tag); });
        Session session(device);
        const Application publisher(session);
        const auto links = publisher.readLinks();
        for (const std::size_t i : numbers)
            forLine(strategy.subscriptions[i].line, [&] {
                const Strategy::Subscription& wanted = strategy.subscriptions[i];
                const Variable output = publisher.parseVariable(wanted.output);
                const auto index = static_cast<std::uint16_t>(output.object.index);
                const auto publishes = [&](const auto& link) {
                    return link.second.service == LinkService::Publisher &&
                           link.second.localIndex == index;
                };
                const auto link = std::ranges::find_if(links, publishes);
                if (!output.item || link == links.end())
                    throw Failure(tag + " does not publish " + wanted.output);
                checkFit(*output.item->parameter, *wanted.input.item.parameter);
                sources[i] = {device.address, publisher.fdaAddressOf(link->second), index};
            });
    }
    return sources;
}

class Download {
public:
    Download(const Device& device, const Strategy& strategy, std::vector<Source> sources)
        : _strategy(strategy), _sources(std::move(sources)),
          _session(device, Session::Use::Configurator), _application(_session) {}

    void run() {
        announce(DOWNLOAD_ANNOUNCED);
        try {
            clear();
            createBlocks();
            writeSettings(false);
            writeLinks();
            writeSettings(true);
        } catch (const Failure&) {
            giveUp();
            throw;
        }
        announce(0);
        startSchedule();
    }

private:
    void announce(blocks::bits16 status) {
        _session.write(_application.resource().objectOf("RES_STATUS"), status);
    }

    /// An announced download holds the ladder's downloads back.
    void giveUp() {
        try {
            announce(0);
        } catch (const Failure&) { // the first failure is the one to tell
        }
    }

    void clear() {
        _session.write(management(hse::od::SCHEDULE_ACTIVATION), be32(0));
        for (const auto& [index, link] : _application.readLinks())
            _session.write(application(index), LinkObject{});
        _session.write(management(hse::CONFIGURED_VCRS.header), hse::ListRecord{});
        _session.write(management(hse::CONFIGURED_SESSIONS.header), hse::ListRecord{});
        _application.deleteBlocks();
    }

    std::uint32_t macrocycle() const { return _strategy.macrocycle * TICKS_PER_MS; }

    /// A block that the module has by itself is taken as it is, and given the tag. Blocks do not
    /// learn from the schedule how often they run: they reckon with the period in their header.
    void createBlocks() {
        for (const Strategy::Block& wanted : _strategy.blocks)
            forLine(wanted.line, [&] {
                const auto& all = _application.blocks();
                const auto there = std::ranges::find(all, wanted.type, &Block::type);
                const Block block = there != all.end() && there->isPermanent()
                                        ? *there
                                        : _application.create(*wanted.type);
                _session.write(block.objectOf("BLOCK.TAG"), hse::padded<32>(wanted.tag));
                if (wanted.offset)
                    _session.write(block.objectOf("BLOCK.PERIOD_OF_EXECUTION"), be32(macrocycle()));
                _blocks.push_back(block);
            });
    }

    /// Most parameters can only be written out of service, so the target modes come last.
    void writeSettings(bool targetModes) {
        constexpr std::uint8_t TARGET = 1;
        for (std::size_t i = 0; i < _blocks.size(); ++i)
            for (const auto& [line, item, value] : _strategy.blocks[i].settings)
                if ((item.parameter->name == blocks::names::MODE_BLK && item.element <= TARGET) ==
                    targetModes)
                    forLine(line, [&] {
                        Variable{_blocks[i].objectOf(item), item}.write(_session, value);
                    });
    }

    std::uint16_t indexOf(const Strategy::End& end) const {
        return static_cast<std::uint16_t>(_blocks[end.block].objectOf(end.item).index);
    }

    /// By the file's device index: in a pair, the ACTIVE may have the one behind it.
    std::uint32_t fdaAddressOf(std::uint16_t odIndex) const {
        return static_cast<std::uint32_t>(_strategy.deviceIndex) << 16 | odIndex;
    }

    /// The index of the session of that kind, which is made when it is first needed.
    std::uint32_t sessionOf(hse::SessionKind kind) {
        const auto [known, isNew] =
            _sessions.emplace(kind, hse::CONFIGURED_SESSIONS.first() + _sessions.size());
        if (isNew)
            _session.write(
                management(known->second),
                hse::SSessionEpEntry{.remoteAddress = {.ipv4 = fieldOf(group()).ipv4},
                                     .kind = kind,
                                     .options = hse::WITH_MESSAGE_NUMBER,
                                     .transport = hse::SessionTransport::Udp,
                                     .remotePort = hse::FMS_PORT,
                                     .maxBufferSize = hse::MAX_MESSAGE_LENGTH,
                                     .transmitDelay =
                                         _strategy.publications.size() > FEW_VALUES ? 1u : 0u,
                                     .fixedWord = hse::FIXED_SESSION_WORD});
        return known->second;
    }

    std::uint16_t addVcr(hse::VcrKind kind, hse::SessionKind session, std::uint32_t fdaAddress,
                         const Address& sender = {}) {
        _session.write(management(_nextVcr),
                       hse::SHseVcrEntry{.VcrType = kind,
                                         .FdaAddress = fdaAddress,
                                         .RelatedSession = sessionOf(session),
                                         .VcrUserId = hse::FUNCTION_BLOCK_VFD,
                                         .RemoteAddress = {.ipv4 = fieldOf(sender).ipv4}});
        return _nextVcr++;
    }

    void addLink(const LinkObject& link) { _session.write(application(_nextLink++), link); }

    void publish(std::uint16_t output) {
        addLink({.localIndex = output,
                 .vcr = addVcr(hse::VcrKind::LocalPublisher, hse::SessionKind::Publisher,
                               fdaAddressOf(output)),
                 .service = LinkService::Publisher});
    }

    void subscribe(const Strategy::Subscription& subscription, const Source& source) {
        addLink({.localIndex = indexOf(subscription.input),
                 .vcr = addVcr(hse::VcrKind::LocalSubscriber, hse::SessionKind::Subscriber,
                               source.fdaAddress, source.publisher),
                 .remoteIndex = source.index,
                 .service = LinkService::Subscriber,
                 .staleCountLimit = subscription.staleLimit});
    }

    void writeLinks() {
        for (const auto& [line, output, input] : _strategy.links)
            forLine(line, [&] {
                addLink({.localIndex = indexOf(output),
                         .remoteIndex = indexOf(input),
                         .service = LinkService::Local});
            });
        for (const auto& [line, output] : _strategy.publications)
            forLine(line, [&] { publish(indexOf(output)); });
        for (std::size_t i = 0; i < _sources.size(); ++i)
            forLine(_strategy.subscriptions[i].line,
                    [&] { subscribe(_strategy.subscriptions[i], _sources[i]); });
        // Without a local index the link is for all alerts.
        addLink({.vcr = addVcr(hse::VcrKind::LocalReportSource, hse::SessionKind::ReportSource,
                               fdaAddressOf(shell::ALERT_OBJECTS.first)),
                 .service = LinkService::Alert});
    }

    /// A version that none of the module's schedules has.
    std::uint16_t newVersion() {
        std::uint16_t highest = 0;
        for (std::uint32_t i = 0; i < hse::SCHEDULE_DOMAINS; ++i) {
            const Object descriptor = management(hse::od::FIRST_SCHEDULE_DESCRIPTOR + i);
            highest = std::max<std::uint16_t>(
                highest, _session.read<hse::ScheduleDescriptor>(descriptor).version);
        }
        return highest == UINT16_MAX ? 1 : highest + 1;
    }

    /// The head's word is all that a host can read back of a schedule: it tells the macrocycle.
    Buffer scheduleOf(std::uint16_t version) const {
        Buffer entries;
        for (std::size_t i = 0; i < _blocks.size(); ++i)
            if (const auto offset = _strategy.blocks[i].offset)
                entries = joined(entries, hse::ScheduleEntry{.offset = *offset * TICKS_PER_MS,
                                                             .block = _blocks[i].index,
                                                             .vfd = hse::FUNCTION_BLOCK_VFD});
        const auto count = static_cast<std::uint16_t>(entries.size() / sizeof(hse::ScheduleEntry));
        return joined(
            hse::ScheduleHead{.mark = hse::SCHEDULE_MARK, .version = version, .word = macrocycle()},
            be16(0), hse::ScheduleCycle{.macrocycle = macrocycle(), .entries = count}, entries);
    }

    /// A domain whose last download broke off takes no other for a while.
    void loadSchedule(Bytes schedule) {
        for (std::uint32_t i = 0;; ++i)
            try {
                return _session.download(hse::od::FIRST_SCHEDULE_DOMAIN + i, schedule);
            } catch (const Refusal&) {
                if (i + 1 == hse::SCHEDULE_DOMAINS)
                    throw;
            }
    }

    void startSchedule() {
        const std::uint16_t version = newVersion();
        loadSchedule(scheduleOf(version));
        _session.write(management(hse::od::SCHEDULE_ACTIVATION), be32(version));
    }

    const Strategy& _strategy;
    const std::vector<Source> _sources; ///< of the strategy's subscriptions
    Session _session;
    Application _application;
    std::vector<Block> _blocks; ///< of the strategy's blocks
    std::map<hse::SessionKind, std::uint32_t> _sessions;
    std::uint16_t _nextVcr = hse::CONFIGURED_VCRS.first();
    std::uint16_t _nextLink = FIRST_LINK_INDEX;
};

} // namespace

void download(const Address& module, const Strategy& strategy) {
    std::vector<Source> sources = findSources(module, strategy);
    const Device device = assign(module, strategy.tag, strategy.deviceIndex);
    Download(device, strategy, std::move(sources)).run();
    awaitStorage();
}

void awaitStorage() {
    std::this_thread::sleep_for(std::chrono::milliseconds(1200)); // a module promises a second
}

} // namespace hsehost
