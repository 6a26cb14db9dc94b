// A download is a comparison: only what differs from the file is sent. The order of the steps keeps
// the plant at work, and a download that is broken off can be repeated from wherever it ended.
//
// First new blocks are made, before others are deleted: other modules know a value by its block's
// slot, which must not get another meaning. Inputs that a deleted block has fed get their next
// source, and the deleted blocks go. Then come settings, links and modes, and the schedule. Last
// are the links from new blocks to old ones, which never see a value that has not been computed
// yet.
//
// All blocks stand still from the first deletion on, or the first change for which one has to go
// out of service, until the schedule starts. Without either they never do.

#include "Download.h"

#include "Neighbours.h"
#include "Report.h"
#include "Schedule.h"
#include "Settings.h"
#include <APShell/BlockVfd.h>
#include <Platform/Crc.h>
#include <tools/TextFile.h>

#include <deque>

namespace hsehost {
namespace {

using tools::forLine;

constexpr blocks::bits16 DOWNLOAD_ANNOUNCED = 1 << 1; ///< in RES_STATUS
/// Up to so many published values leave at once. More wait a millisecond to share datagrams.
constexpr std::size_t FEW_VALUES = 16;

class Download {
public:
    Download(const Device& device, const Strategy& strategy, std::vector<Source> sources)
        : _strategy(strategy), _sources(std::move(sources)),
          _session(device, Session::Use::Configurator), _application(_session),
          _wiring(_session, _application, [this] { announce(); }), _schedule(_session, _wiring),
          _isAnnounced((_session.read<blocks::bits16>(statusObject()) & DOWNLOAD_ANNOUNCED) != 0) {
        _wiring.transmitDelay = strategy.publications.size() > FEW_VALUES ? 1 : 0;
    }

    /// Answers whether other modules may miss a value that they have had.
    bool run() {
        const auto published = _wiring.published();
        try {
            findBlocks();
            makeBlocks();
            planWires();
            removeBlocks();
            _wiring.keepOnly(_wires);
            admit(_session, _sources);
            writeSettings();
            startBlocks();
        } catch (const Failure&) {
            giveUp();
            throw;
        }
        return _wiring.published() != published;
    }

    const std::vector<Wire>& wires() const { return _wires; }

private:
    /// A block of the file in the module.
    struct Place {
        std::optional<Block> block;
        bool isNew = false;
    };

    // --- the announcement ------------------------------------------------------------------------

    /// An announced download holds the ladder's downloads back, and the rack's next configuration
    /// is prepared beside the present one.
    void announce() {
        if (!std::exchange(_isAnnounced, true))
            writeStatus(DOWNLOAD_ANNOUNCED);
    }
    void endAnnouncement() {
        if (std::exchange(_isAnnounced, false))
            writeStatus(0);
    }
    void writeStatus(blocks::bits16 status) { _session.write(statusObject(), status); }
    Object statusObject() const { return _application.resource().objectOf("RES_STATUS"); }

    /// The plant goes on with what it has, unless blocks are missing.
    void giveUp() {
        try {
            for (Settings& settings : _settings)
                settings.putBack();
            endAnnouncement();
            if (!_hasDeleted)
                _schedule.resume();
        } catch (const Failure&) { // the first failure is the one to tell
        }
    }

    // --- blocks ----------------------------------------------------------------------------------

    /// Gives a block of the file the first one of those that are left.
    template <typename IsIt>
    void find(std::size_t number, IsIt isIt) {
        std::optional<Block>& place = _places[number].block;
        const auto block =
            place ? _others.end() : std::ranges::find_if(_others, [&](const Block& other) {
                return other.type == _strategy.blocks[number].type && isIt(other);
            });
        if (block == _others.end())
            return;
        place = *block;
        _others.erase(block);
    }

    /// A block is known by its tag, and one that a module has only once by its type.
    void findBlocks() {
        _others = _application.blocks();
        for (std::size_t i = 0; i < _places.size(); ++i)
            find(i, [&](const Block& block) {
                return block.tag == _strategy.blocks[i].tag || block.type->maximum == 1;
            });
        for (std::size_t i = 0; i < _places.size(); ++i)
            find(i, [&](const Block& block) { return isRenamed(i, block); });
        std::erase_if(_others, [](const Block& block) { return block.isPermanent(); });
    }

    /// Whether the module has the block under another tag, with the same lines and links.
    bool isRenamed(std::size_t number, const Block& block) {
        const std::size_t links = _wiring.linksOf(block);
        return links != 0 && links == countLinks(number, block) &&
               Settings(_session, _wiring, {}, _strategy.blocks[number], block, false)
                   .areAsBefore();
    }

    /// How many of the links that the file gives to one of its blocks are there, if it is this one.
    std::size_t countLinks(std::size_t number, const Block& block) const {
        const auto indexOf = [&](const Strategy::End& end) -> std::uint32_t {
            const Place& place = _places[end.block];
            return end.block == number ? block.objectOf(end.item).index
                   : place.block       ? place.block->objectOf(end.item).index
                                       : 0;
        };
        const auto feeds = [&](LinkService service, const Strategy::End& input) {
            const LinkObject* const source = _wiring.sourceOf(indexOf(input));
            return source && source->service == service ? source : nullptr;
        };
        std::size_t count = 0;
        for (const auto& [line, output, input] : _strategy.links)
            if (output.block == number || input.block == number) {
                const LinkObject* const source = feeds(LinkService::Local, input);
                count += source && source->localIndex == indexOf(output);
            }
        for (const auto& [line, output] : _strategy.publications)
            count +=
                output.block == number && _wiring.carrierOf({.localIndex = indexOf(output),
                                                             .service = LinkService::Publisher})
                                                  .FdaAddress != 0;
        for (const Strategy::Subscription& subscription : _strategy.subscriptions)
            count += subscription.input.block == number &&
                     feeds(LinkService::Subscriber, subscription.input);
        return count;
    }

    Block make(const blocks::BlockType& type) {
        announce();
        try {
            return _application.create(type);
        } catch (const Refusal&) {
            if (_others.empty())
                throw;
        }
        removeBlocks(); // there is no room beside them
        return _application.create(type);
    }

    void makeBlocks() {
        for (std::size_t i = 0; i < _places.size(); ++i)
            forLine(_strategy.blocks[i].line, [&] {
                const Strategy::Block& wanted = _strategy.blocks[i];
                auto& [block, isNew] = _places[i];
                isNew = !block;
                if (isNew) {
                    block = make(*wanted.type);
                    _wiring.removeAllOf(*block); // of the one that was there before
                }
                if (block->tag == wanted.tag)
                    return;
                if (!isNew && !block->isPermanent())
                    tell(block->tag + " is now called " + wanted.tag);
                _application.rename(*block, wanted.tag);
            });
    }

    void removeBlocks() {
        if (_others.empty())
            return;
        _schedule.stop();
        const auto isFedByOthers = [&](const Wire& wire) {
            const LinkObject* const source = _wiring.sourceOf(inputOf(wire.link));
            return source && std::ranges::any_of(_others, [&](const Block& block) {
                       return block.has(source->localIndex);
                   });
        };
        for (const Wire& wire : _wires)
            if (isFedByOthers(wire))
                put(wire);
        announce();
        _hasDeleted = true;
        for (const Block& block : std::exchange(_others, {})) {
            tell(block.tag + " is removed");
            _wiring.removeAllOf(block);
            _application.remove(block);
        }
    }

    // --- links -----------------------------------------------------------------------------------

    std::uint32_t indexOf(const Strategy::End& end) const {
        return _places[end.block].block->objectOf(end.item).index;
    }

    /// By the file's device index: in a pair, the ACTIVE may have the one behind it.
    std::uint32_t fdaAddressOf(std::uint16_t low) const {
        return static_cast<std::uint32_t>(_strategy.deviceIndex) << 16 | low;
    }

    void planWires() {
        for (const auto& [line, output, input] : _strategy.links)
            forLine(line, [&] {
                _wires.push_back(
                    {.line = line,
                     .link = {.localIndex = indexOf(output),
                              .remoteIndex = indexOf(input),
                              .service = LinkService::Local},
                     .isLate = _places[output.block].isNew && !_places[input.block].isNew});
            });
        for (const auto& [line, output] : _strategy.publications)
            forLine(line, [&] { planPublication(line, output); });
        for (std::size_t i = 0; i < _sources.size(); ++i)
            forLine(_strategy.subscriptions[i].line,
                    [&] { planSubscription(_strategy.subscriptions[i], _sources[i]); });
        // Without a local index the link is for all alerts.
        _wires.push_back({.link = {.service = LinkService::Alert},
                          .vcr = vcrOf(hse::VcrKind::LocalReportSource,
                                       fdaAddressOf(shell::ALERT_OBJECTS.first))});
    }

    static hse::SHseVcrEntry vcrOf(hse::VcrKind kind, std::uint32_t fdaAddress) {
        return {.VcrType = kind, .FdaAddress = fdaAddress, .VcrUserId = hse::FUNCTION_BLOCK_VFD};
    }

    /// The address keeps its value for as long as the output is published. A new one follows from
    /// the output's name, so that nobody takes another block's value for that of a deleted one.
    void planPublication(int line, const Strategy::End& output) {
        const LinkObject link{.localIndex = indexOf(output), .service = LinkService::Publisher};
        std::uint32_t address = _wiring.carrierOf(link).FdaAddress; // 0 for a new block's
        if (address >> 16 != _strategy.deviceIndex) {
            const std::string name = _strategy.blocks[output.block].tag + "." + nameOf(output.item);
            std::uint16_t low = CalculateCrc(name.data(), name.size());
            while (low == 0 || isTaken(fdaAddressOf(low)))
                ++low;
            address = fdaAddressOf(low);
        }
        _wires.push_back(
            {.line = line, .link = link, .vcr = vcrOf(hse::VcrKind::LocalPublisher, address)});
    }
    bool isTaken(std::uint32_t fdaAddress) const {
        const auto has = [&](const auto& value) { return value.first == fdaAddress; };
        return fdaAddress == fdaAddressOf(shell::ALERT_OBJECTS.first) ||
               std::ranges::any_of(_wiring.published(), has) ||
               std::ranges::count(_wires, fdaAddress,
                                  [](const Wire& wire) { return wire.vcr.FdaAddress.get(); }) > 0;
    }

    /// The publisher has two addresses: the VCR keeps the one that it has.
    void planSubscription(const Strategy::Subscription& subscription, const Source& source) {
        const LinkObject link{.localIndex = indexOf(subscription.input),
                              .remoteIndex = source.index,
                              .service = LinkService::Subscriber,
                              .staleCountLimit = subscription.staleLimit};
        hse::SHseVcrEntry vcr = vcrOf(hse::VcrKind::LocalSubscriber, source.fdaAddress);
        const hse::IpField present = _wiring.carrierOf(link).RemoteAddress;
        vcr.RemoteAddress =
            fieldOf(source.addresses[present == fieldOf(source.addresses[1]) ? 1 : 0]);
        _wires.push_back({.line = subscription.line, .link = link, .vcr = vcr});
    }

    void put(const Wire& wire) {
        if (wire.line == 0)
            return _wiring.put(wire);
        forLine(wire.line, [&] { _wiring.put(wire); });
    }

    // --- settings --------------------------------------------------------------------------------

    std::uint32_t macrocycle() const { return _strategy.macrocycle * TICKS_PER_MS; }

    /// Blocks do not learn from the schedule how often they run: they reckon with the period in
    /// their header.
    void writePeriod(const Block& block) {
        const Object period = block.objectOf("BLOCK.PERIOD_OF_EXECUTION");
        if (!block.type->fixedPeriod && _session.read<be32>(period) != macrocycle())
            _session.write(period, be32(macrocycle()));
    }

    /// The modules of the rack are declared before the blocks that use them.
    void writeSettings() {
        const auto* const declaring = blocks::FunctionInfoAccess(blocks::HC_TYPE);
        for (const bool declares : {true, false})
            for (std::size_t i = 0; i < _places.size(); ++i) {
                const Strategy::Block& wanted = _strategy.blocks[i];
                const auto& [block, isNew] = _places[i];
                if ((wanted.type == declaring) != declares)
                    continue;
                if (wanted.offset)
                    forLine(wanted.line, [&] { writePeriod(*block); });
                _settings.emplace_back(
                    _session, _wiring,
                    [this] {
                        announce();
                        _schedule.stop();
                    },
                    wanted, *block, isNew);
                _settings.back().write();
            }
        for (const Wire& wire : _wires)
            if (!wire.isLate)
                put(wire);
        for (Settings& settings : _settings)
            settings.writeModes();
        endAnnouncement();
    }

    // --- the start -------------------------------------------------------------------------------

    void startBlocks() {
        std::vector<Start> starts;
        for (std::size_t i = 0; i < _places.size(); ++i)
            if (const auto offset = _strategy.blocks[i].offset)
                starts.push_back({*offset * TICKS_PER_MS, _places[i].block->index});
        _schedule.run(macrocycle(), starts);
        if (std::ranges::any_of(_wires, &Wire::isLate))
            awaitFirstValues();
        for (const Wire& wire : _wires)
            if (wire.isLate)
                put(wire);
        for (Settings& settings : _settings)
            settings.note();
    }

    /// A block computes at its second execution, when it has left Man. Some never have a value.
    void awaitFirstValues() {
        using std::chrono::milliseconds;
        constexpr unsigned QUALITY_SHIFT = 6;
        const auto isBad = [&](const Wire& wire) {
            return wire.isLate &&
                   _session.read(application(wire.link.localIndex)).at(0) >> QUALITY_SHIFT == 0;
        };
        const milliseconds executions(std::clamp(3 * _strategy.macrocycle, 500u, 5000u));
        const auto end = Clock::now() + executions;
        while (Clock::now() < end && std::ranges::any_of(_wires, isBad))
            std::this_thread::sleep_for(milliseconds(10));
        std::this_thread::sleep_for(executions);
    }

    const Strategy& _strategy;
    const std::vector<Source> _sources; ///< of the strategy's subscriptions
    Session _session;
    Application _application;
    Wiring _wiring;
    Schedule _schedule;
    bool _isAnnounced; ///< also by a download that was broken off
    bool _hasDeleted = false;
    std::vector<Place> _places{_strategy.blocks.size()}; ///< of the strategy's blocks
    std::vector<Block> _others; ///< the module's other blocks, which have to go
    std::vector<Wire> _wires;
    std::deque<Settings> _settings;
};

} // namespace

void download(const Address& module, const Strategy& strategy) {
    std::vector<Source> sources = findSources(module, strategy);
    const Device device = assign(module, strategy.tag, strategy.deviceIndex);
    std::optional<Download> download(std::in_place, device, strategy, std::move(sources));
    if (download->run()) {
        const std::vector<Wire> wires = download->wires();
        download.reset();
        tellWhoMisses(device, strategy.deviceIndex, wires);
    }
    download.reset();
    awaitStorage();
}

void awaitStorage() {
    std::this_thread::sleep_for(std::chrono::milliseconds(1200)); // a module promises a second
}

} // namespace hsehost
