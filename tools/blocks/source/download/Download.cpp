// A download is a comparison: only what differs from the file is sent. What the module may refuse
// comes before what cannot be taken back, and the old blocks run on meanwhile. README.md beside
// this file follows one changed link on its way, and lists all rules with the tests that hold them.

#include "download/Download.h"

#include "download/Cascades.h"
#include "download/Channels.h"
#include "download/NewBlocks.h"
#include "download/Recognition.h"
#include "download/Rewiring.h"
#include "download/Unanswered.h"
#include "text/Bindings.h"
#include <blocks/ResourceBlock.h>
#include <blocks/names/Io.h>
#include <tools/TextFile.h>

namespace hsehost {
namespace {

using tools::forLine;

/// Up to so many published values leave at once. More wait a millisecond to share datagrams.
constexpr std::size_t FEW_VALUES = 16;

// How a failure has left the module.
constexpr char AS_BEFORE[] = "; the module goes on as before";
constexpr char INCOMPLETE[] =
    "; the blocks run, but neither as before nor as the file says: download "
    "a right one";
constexpr char STANDSTILL[] = "; ALL BLOCKS STAND STILL until a file has been downloaded";
constexpr char UNKNOWN[] = "; the blocks may stand still: download the file again as soon as the "
                           "module answers";

constexpr char OUTDATED[] = "the ladder has just got other block lines";

class Download {
public:
    Download(const Device& device, const Strategy& strategy, std::vector<Source> sources)
        : _strategy(strategy), _sources(std::move(sources)),
          _session(device, Session::Use::Configurator), _application(_session),
          _journal(_session, [this] { _schedule.stop(); }),
          _wiring(_session, _application, _journal, [this] { announce(); }),
          _schedule(_session, _wiring),
          _isAnnounced((_session.read<blocks::bits16>(statusObject()) & blocks::DOWNLOADING) != 0) {
        _session.nameOf = [this](std::uint32_t index) { return _application.nameOf(index); };
        _session.signAt(_application.resource().objectOf("TEST_RW.7"));
        _session.regularly = [this] { // the module ends it by itself after two minutes
            if (_isAnnounced)
                writeStatus(blocks::DOWNLOADING);
        };
        _session.regularly();
        for (const Strategy::Block& wanted : strategy.blocks)
            _places.emplace_back(&wanted);
        _wiring.transmitDelay = strategy.publications.size() > FEW_VALUES ? 1 : 0;
    }

    /// Makes all changes that the module may refuse. After a failure the module goes on as before,
    /// or the failure says how it was left. Answers false when the download has to begin anew, as
    /// the ladder has changed what was read before the announcement.
    bool prepare() {
        try {
            change();
        } catch (Failure& failure) {
            takeBack(failure);
            if (!_isOutdated)
                throw;
        }
        return !_isOutdated;
    }

    /// Makes the rest, from which there is no way back.
    void finish() {
        _journal.forget();
        try {
            const bool areStill = !_schedule.runs();
            complete([&] {
                _cascades.hold(areStill);
                _rewiring.changeBeforeStart();
            });
            complete([this] {
                _schedule.run();
                _newBlocks.awaitFirstValues();
            });
            if (!areStill)
                complete([this] { _cascades.hold(true); });
            complete([this] {
                _rewiring.changeSources();
                _cascades.release();
            });
            complete([this] { cleanUp(); });
            complete([this] { _cascades.releaseControllers(); });
            complete([this] { tellOfIdle(); });
            if (_session.isErased())
                throw Failure("the module has returned to its defaults meanwhile");
        } catch (Failure& failure) {
            failure.status = UNFINISHED;
            failure.text += isSilence(failure) ? UNKNOWN
                            : _schedule.runs() ? INCOMPLETE
                                               : STANDSTILL;
            throw;
        }
    }

    /// The values for other modules, before the download and now.
    const Published& publishedBefore() const { return _published; }
    Published published() const { return _wiring.published(); }

private:
    // --- the announcement ------------------------------------------------------------------------

    /// An announced download holds the ladder's downloads back, and the rack's next configuration
    /// is prepared beside the present one. Fails when the ladder has changed what was read before.
    void announce() {
        if (std::exchange(_isAnnounced, true))
            return;
        try {
            writeStatus(blocks::DOWNLOADING);
        } catch (const Refusal&) { // the blocks are locked
            _isAnnounced = false;
            throw;
        }
        _isOutdated = !_wiring.isUpToDate();
        if (_isOutdated)
            throw Failure(OUTDATED);
    }
    void endAnnouncement() {
        if (_isAnnounced)
            writeStatus(0);
        _isAnnounced = false;
    }
    void writeStatus(blocks::bits16 status) { _session.write(statusObject(), status); }
    Object statusObject() const { return _application.resource().objectOf("RES_STATUS"); }

    // --- the steps -------------------------------------------------------------------------------

    /// New blocks come first: links and starts need their indexes. What the file is compared with
    /// is read before a change alters it, and the rack gets its modules before blocks get their
    /// channels. After that, what running blocks notice least comes first: most of what the module
    /// refuses has cost them nothing.
    void change() {
        findBlocks();
        compareSettings();
        _rewiring.findWires();
        requireEnd();
        _rewiring.requireOrder();
        _rewiring.endFormerNames();
        makeBlocks();
        _rewiring.findWires();
        _wiring.dropUnused(); // of a download that was broken off
        // Late changes cannot be taken back. If the blocks are locked, the announcement fails here.
        if (!_others.empty() || std::ranges::any_of(_wires, &Wire::isLate) ||
            !_wiring.unwanted(_wires, _others).empty() ||
            std::ranges::any_of(_places, hasWaitingFormula))
            announce();
        compareSettings();
        _newBlocks.begin();
        if (loadSchedule(_others))
            for (const Place& place : _places)
                if (!place.isNew)
                    tellOfStart(place);
        for (const Place& place : _places)
            writePeriod(*place.block);
        declareModules();
        for (Place& place : _places)
            if (place.isNew || isAwaited(place))
                write(place);
        _newBlocks.prepareStart();
        admit(_session, _journal, _sources);
        for (Place& place : _places)
            if (!place.plan->needsRest)
                write(place);
        for (const Wire& wire : _wires)
            if (!wire.isLate)
                _rewiring.put(wire);
        _wiring.makeRoom(_wires);
        finishSettings();
    }

    /// Several editors leave out the end of the last line. A file that was cut off lacks it, too,
    /// and the lines behind it: what these have made would go.
    void requireEnd() const {
        if (!_strategy.hasEnd && !(_others.empty() && _wiring.unwanted(_wires, _others).empty()))
            throw Failure("blocks or links would go, and the last line has no end: if the file was "
                          "not cut off, end that line");
    }

    /// Writes what is left: what a block takes only out of service, while all stand still, and then
    /// what the plant follows at once.
    void finishSettings() {
        for (Place& place : _places)
            if (isChangedAtRest(place))
                keep(*place.plan);
            else
                writeModes(*place.written);
        _cascades.findWaiting();
        for (Place& place : _places)
            write(place);
        if (!_schedule.runs())
            _rewiring.changeFormulas();
        for (Place& place : _places)
            if (isChangedAtRest(place))
                writeModes(*place.written);
        for (Place& place : _places)
            writeLast(*place.written);
    }

    void awaitModule() {
        tell("the module is silent: this goes on when it answers");
        for (;;) {
            _session.awaitStart();
            try {
                _session.reopen();
                _application.refresh();
                _wiring.refresh();
                return;
            } catch (const Silence&) { // it has answered, and restarts all the same
                if (tools::isInterrupted())
                    throw;
            }
        }
    }

    /// Does a step, which begins anew when the module has fallen silent.
    template <typename Step>
    void complete(Step step) {
        for (;;)
            try {
                return step();
            } catch (const Silence&) {
                awaitModule();
            }
    }

    /// The plant goes on with what it has had. An outdated download leaves its announcement to the
    /// next try, which the ladder cannot outdate then.
    void takeBack(Failure& failure) {
        bool isComplete = false;
        try {
            if (isSilence(failure))
                awaitModule();
            complete([&] {
                isComplete = _journal.takeBack() && !_hasDeleted;
                if (!_isOutdated)
                    endAnnouncement();
                if (!_hasDeleted)
                    _schedule.resume();
                _cascades.release();
                _cascades.releaseControllers();
            });
            const bool hasPlant = !std::ranges::all_of(_application.blocks(), &Block::isPermanent);
            const bool stands = hasPlant && !_schedule.runs();
            failure.text += stands ? STANDSTILL : isComplete ? AS_BEFORE : INCOMPLETE;
            if (stands || !isComplete)
                failure.status = UNFINISHED;
        } catch (const Failure&) { // the first failure is the one to tell
            failure.status = UNFINISHED;
            failure.text += UNKNOWN;
            throw failure; // nothing begins anew
        }
    }

    static bool isSilence(const Failure& failure) {
        return dynamic_cast<const Silence*>(&failure) != nullptr;
    }

    // --- blocks ----------------------------------------------------------------------------------

    void findBlocks() {
        _others = recognise(_site, _strategy, _sources, _places);
        while (Place* const place = findHalfMade(_site, _strategy, _places, _others)) {
            remove(*place->block); // what it has followed may be the next one
            place->block.reset();
        }
        _journal.forget();
    }

    /// New blocks come beside those that have to go: other modules know a value by its block's
    /// slot, which must not get another meaning. Where there is no room, all blocks stand still,
    /// and old ones go first.
    Block make(const blocks::BlockType& type) {
        announce();
        try {
            return _application.create(type);
        } catch (Refusal& refusal) {
            const auto isMissing = [](const Place& place) { return !place.block; };
            const auto unused = std::ranges::stable_partition(
                _others, [this](const Block& block) { return isSucceeded(block, _places); });
            if (std::ssize(unused) < std::ranges::count_if(_places, isMissing)) {
                if (!_others.empty())
                    refusal.explain("no room beside the blocks whose values new ones take over: "
                                    "change fewer types at once, or leave out a block first");
                throw;
            }
            _schedule.stop();
            _hasDeleted = true;
            removeBlocks(_others.size() - unused.size());
        }
        _journal.forget();
        return _application.create(type);
    }

    void makeBlocks() {
        // When an answer was lost, the tool does not know that there is a new block.
        _journal.add([this, before = _application.blocks()] {
            _application.refresh();
            for (const Block& block : std::vector(_application.blocks()))
                if (std::ranges::count(before, block.index, &Block::index) == 0)
                    _application.remove(block);
        });
        for (Place& place : _places)
            forLine(place.wanted->line, [&] {
                place.isNew = !place.block;
                if (!place.isNew)
                    return;
                Block& block = place.block.emplace(make(*place.wanted->type));
                _wiring.removeAllOf(block); // what the last block in its slot has left
                _notes.set(block, State::HalfMade);
                _application.rename(block, place.wanted->tag);
            });
    }

    void rename(Place& place) {
        const std::string& tag = place.wanted->tag;
        Block& block = *place.block;
        if (block.tag == tag)
            return;
        if (!block.isPermanent())
            tell(block.tag + " is now called " + tag);
        keep(*place.plan);
        const Object name = block.objectOf("BLOCK.TAG");
        _journal.add([this, name, before = _session.read(name)] { _session.write(name, before); });
        forLine(place.wanted->line, [&] { _application.rename(block, tag); });
    }

    /// What becomes of a block that has to go. Its tag may stay, with another one.
    std::string fateOf(const Block& block) const {
        const auto next = std::ranges::find(_strategy.blocks, block.tag, &Strategy::Block::tag);
        if (next == _strategy.blocks.end())
            return " is removed";
        constexpr std::string_view VOWELS = "1AEFHILMO"; // as the letters are spoken
        const std::string type = next->type->mnemonic;
        const char* const article = next->type == block.type              ? "another "
                                    : VOWELS.find(type[0]) != VOWELS.npos ? "an "
                                                                          : "a ";
        return " is " + (article + type) + " now";
    }

    /// Removes the blocks that have to go, except the first `kept`.
    void removeBlocks(std::size_t kept = 0) {
        for (; _others.size() > kept; _others.pop_back()) {
            const Block& block = _others.back();
            if (!_application.owner(block.index))
                continue; // the module has done it without an answer
            tell(block.tag + fateOf(block));
            remove(block);
        }
    }
    void remove(const Block& block) {
        announce();
        _wiring.removeAllOf(block);
        _application.remove(block);
    }

    // --- settings --------------------------------------------------------------------------------

    std::uint32_t macrocycle() const { return _strategy.macrocycle * TICKS_PER_MS; }

    /// Blocks do not learn from the schedule how often they run: they reckon with the period in
    /// their header.
    void writePeriod(const Block& block) {
        const Variable period = block.variable("BLOCK.PERIOD_OF_EXECUTION");
        if (!block.type->fixedPeriod && _session.read<be32>(period.object) != macrocycle())
            _journal.write(block, period, joined(be32(macrocycle())));
    }

    /// Compares the old blocks before the first change, which may alter others, and then the new
    /// ones.
    void compareSettings() {
        for (Place& place : _places) {
            if (!place.block || place.plan)
                continue;
            place.before = readModes(_session, *place.block);
            const auto former = std::ranges::find(_others, place.wanted->tag, &Block::tag);
            if (place.isNew && former != _others.end())
                place.former = &*former;
            place.plan.emplace(
                compare(_site, *place.wanted, *place.block, place.isNew, place.former));
            if (!place.isNew)
                keepTemperature(_site, *place.block);
        }
        std::string unnamed;
        for (const Place& place : _places)
            unnamed += place.plan ? place.plan->unnamed : "";
        if (!unnamed.empty())
            throw Failure("terminals get other tags, and need lines for what they have otherwise "
                          "than new ones: " +
                          unnamed.substr(2));
    }

    /// Renames first, as messages use the new tag.
    void write(Place& place) {
        rename(place);
        if (!place.written)
            place.written.emplace(hsehost::write(*place.plan));
    }

    /// The journal lets them run again before it takes back what was changed earlier.
    void stopBlocks() {
        if (!_schedule.runs())
            return;
        _journal.add([this] {
            _cascades.holdAfterFailure();
            _schedule.resume();
        });
        _schedule.stop();
    }

    /// When a module that has blocks is declared as another type, all blocks stand still until the
    /// next schedule runs.
    void declareModules() {
        for (Place& place : _places) {
            if (place.wanted->type != blocks::FunctionInfoAccess(blocks::HC_TYPE))
                continue;
            const bool goOn = (place.isNew || !keepModules(_site, *place.block, *place.wanted)) &&
                              _schedule.runs();
            place.written.emplace(hsehost::write(*place.plan));
            writeModes(*place.written);
            if (!goOn || _schedule.runs())
                continue;
            _journal.add([this] { _schedule.stop(); });
            _schedule.resume();
        }
    }

    /// Another sensor brings its own units, so the block that reads it is changed at rest, too.
    bool isChangedAtRest(const Place& place) const {
        const std::uint16_t channel = place.wanted->channel.value_or(0);
        return place.plan->needsRest || std::ranges::any_of(_places, [&](const Place& other) {
                   return measuresTemperatures(*other.block->type) && other.plan->needsRest &&
                          shareModule(channel, other.wanted->channel.value_or(0));
               });
    }

    /// Whether new blocks need points of a loop that the block gets at rest.
    bool isAwaited(const Place& place) const {
        return hasLoop(*place.wanted->type) && place.plan->needsRest &&
               std::ranges::any_of(_places, [&](const Place& other) {
                   return other.isNew && shareGroup(place.wanted->channel.value_or(0),
                                                    other.wanted->channel.value_or(0));
               });
    }

    /// Whether the file leaves the block its channel.
    bool keepsChannel(const Block& block, std::uint16_t channel) const {
        return std::ranges::any_of(_places, [&](const Place& place) {
            return place.block && place.block->index == block.index &&
                   place.wanted->channel.value_or(channel) == channel;
        });
    }

    // --- the schedule, and the end ---------------------------------------------------------------

    /// Answers whether it is another schedule.
    bool loadSchedule(const std::vector<Block>& leaving) {
        std::vector<hse::ScheduleEntry> starts;
        for (const Place& place : _places)
            if (const auto offset = place.wanted->offset)
                starts.push_back(
                    {*offset * TICKS_PER_MS, place.block->index, hse::FUNCTION_BLOCK_VFD});
        for (const Block& block : leaving)
            if (const auto offset = _notes.offsetOf(block); offset && runsOn(block))
                starts.push_back(
                    {*offset * TICKS_PER_MS + 1, block.index, hse::FUNCTION_BLOCK_VFD});
        return _schedule.load(macrocycle(), starts);
    }

    /// Names the change of a block's place in the schedule.
    void tellOfStart(const Place& place) {
        const Block& block = *place.block;
        const auto offset = place.wanted->offset, before = _notes.offsetOf(block);
        const bool runs =
            block.isScheduled() && _schedule.runs() && place.before.actual != blocks::OOS;
        if (offset && before && offset != before)
            tell(block.tag + ": at " + std::to_string(*before) + " becomes at " +
                 std::to_string(*offset));
        else if (!offset && runs)
            tell(block.tag + " is in no schedule any more and goes out of service");
    }

    /// Ends the announcement last: each write to the rest of the module's configuration begins it.
    void cleanUp() {
        if (!_others.empty()) {
            loadSchedule({});
            _schedule.run();
        }
        for (Place& place : _places) // also names values of blocks that go next
            tellOthers(*place.written);
        removeBlocks();
        _wiring.dropUnused();
        for (Place& place : _places)
            note(*place.written);
        _notes.mark();
        endAnnouncement();
    }

    /// What keeps a new block out of service, though no line puts it there; empty for nothing. Some
    /// types begin in Auto.
    std::string obstacleTo(const Place& place) {
        const Block& block = *place.block;
        if (!place.plan->mode() && readModes(_session, block).target == blocks::OOS)
            return "it has no line for MODE_BLK.TARGET";
        if (place.plan->target() == blocks::OOS)
            return "";
        if (block.type->indexOf(blocks::names::CHANNEL) != 0 && channelOf(_session, block) == 0)
            return "CHANNEL = 0 is no terminal";
        return block.isScheduled() && !place.wanted->offset ? "it is in no schedule" : "";
    }

    void tellOfIdle() {
        for (const Place& place : _places) {
            if (!place.isNew || readModes(_session, *place.block).actual != blocks::OOS)
                continue;
            if (const std::string obstacle = obstacleTo(place); !obstacle.empty())
                tell(place.wanted->tag + " stays out of service: " + obstacle);
        }
        tellOfUnanswered(_site, _diagram);
    }

    const Strategy& _strategy;
    const std::vector<Source> _sources; ///< of the strategy's subscriptions
    Session _session;
    Application _application;
    Journal _journal;
    Wiring _wiring;
    Schedule _schedule;
    Notes _notes{_session, _wiring, _application.resource()};
    const Site _site{.session = _session,
                     .application = _application,
                     .wiring = _wiring,
                     .notes = _notes,
                     .journal = _journal,
                     .announce = [this] { announce(); },
                     .stopBlocks = [this] { stopBlocks(); },
                     .keepsChannel = std::bind_front(&Download::keepsChannel, this)};
    bool _isAnnounced; ///< also by a download that was broken off
    bool _isOutdated = false;
    bool _hasDeleted = false; ///< blocks, which taking back cannot restore
    const Published _published = _wiring.published();
    Diagram _diagram{_strategy};
    std::vector<Place>& _places = _diagram.places;
    const std::vector<Wire>& _wires = _diagram.wires;
    std::vector<Block> _others; ///< the module's other blocks, which have to go
    NewBlocks _newBlocks{_site, _diagram};
    Cascades _cascades{_site, _diagram};
    Rewiring _rewiring{_site, _wiring, _schedule, _diagram, _sources, _others};
};

void downloadAlone(const Address& module, const Strategy& strategy) {
    checkAddressee(identify(module), strategy.tag, strategy.deviceIndex);
    const std::vector<Source> sources = findSources(module, strategy); // takes its time
    const Device before = identify(module);
    Device device;
    std::optional<Download> download;
    tools::holdSignals();
    try {
        device = assign(module, strategy.tag, strategy.deviceIndex);
        while (!download.emplace(device, strategy, sources).prepare())
            tell(OUTDATED + std::string(": the download begins anew"));
    } catch (const Failure&) {
        download.reset();
        restoreAssignment(before);
        awaitStorage();
        throw;
    }
    download->finish();
    const Published publishedBefore = download->publishedBefore(),
                    published = download->published();
    download.reset();
    const auto end = Clock::now();
    try {
        const std::vector<Device> all = findDevices(module);
        tellWhoMisses(device, all, strategy.deviceIndex, publishedBefore, published);
        tellRivals(device, all);
    } catch (const Failure& failure) { // the download itself is done
        tools::warn("the other modules cannot be asked: " + failure.text);
    }
    awaitStorage(end);
}

} // namespace

void download(const Address& module, const Strategy& strategy) {
    try {
        downloadAlone(module, strategy);
    } catch (const Overtaken&) {
        Failure failure("another host has configured the module meanwhile, or it has lost its "
                        "memory; this download has changed nothing since: look what the module "
                        "has, and download the right file");
        failure.status = UNFINISHED;
        throw failure;
    }
}

void awaitStorage(Clock::time_point confirmed) {
    std::this_thread::sleep_until(confirmed + std::chrono::milliseconds(1200)); // it promises 1 s
}

} // namespace hsehost
