// The links of a running plant: which ones the file wants, what may not change together with them,
// and in which order blocks get other sources, with the formulas in between. No output moves by an
// input that misses one for a moment.
#pragma once

#include "download/Diagram.h"
#include "module/Neighbours.h"
#include "module/Schedule.h"

namespace hsehost {

/// Blocks that have to go run on beside the new ones, but not those of the rack, whose channels
/// new ones may have: their last values count for ten macrocycles.
bool runsOn(const Block& leaving);
/// Whether the place has a formula that runs, and gets its lines later.
bool hasWaitingFormula(const Place& place);

class Rewiring {
public:
    Rewiring(const Site& site, Wiring& wiring, const Schedule& schedule, Diagram& diagram,
             const std::vector<Source>& sources, const std::vector<Block>& others)
        : _session(site.session), _application(site.application), _notes(site.notes),
          _wiring(wiring), _schedule(schedule), _diagram(diagram), _sources(sources),
          _others(others) {}

    /// Finds the links that the file wants. Is called again when the new blocks are made, as their
    /// inputs and outputs have no indexes before.
    void findWires();
    /// Fails when a setting and a link may not change with the same file.
    void requireOrder() const;
    /// Ends the publications of outputs whose names other blocks get, or that are other values
    /// under new names: they come back last, as new ones.
    void endFormerNames();
    void put(const Wire& wire);

    /// Gives the waiting formulas their lines. While all blocks stand still, those that need a
    /// source which comes later go on waiting.
    void changeFormulas();
    /// Changes the links that have to change before the next schedule runs.
    void changeBeforeStart();
    /// Changes all others, when the new blocks have their first values, and publishes what other
    /// modules have not had.
    void changeSources();

private:
    std::uint32_t fdaAddressOf(std::uint16_t low) const;
    void addPublication(int line, const Strategy::End& output);
    bool losesName(std::uint32_t fdaAddress, std::uint32_t output) const;
    std::set<std::uint32_t> withOtherUnits() const;
    bool isTaken(std::uint32_t fdaAddress) const;
    void addSubscription(const Strategy::Subscription& subscription, const Source& source);

    bool isDiscrete(std::uint32_t index) const;
    bool canSwitchAtRest() const;
    std::uint32_t nextConditionBefore(std::uint32_t input) const;

    Place* waitingFormulaWith(std::uint32_t index);
    std::set<std::uint32_t> boundToRest();
    std::set<std::uint32_t> lateFormulas();
    void awaitSources(const Block& formula, bool haveChanged) const;
    std::set<std::uint32_t> withDownstream(
        std::set<std::uint32_t> blocks,
        const std::function<bool(const Wire&)>& leads = [](const Wire&) { return true; }) const;

    bool isCounted(std::uint32_t input) const;
    int lossBy(const Wire& wire, const std::vector<const Wire*>& due, bool areCounted) const;
    void putOneByOne(std::vector<const Wire*>& due);
    void publish();

    Session& _session;
    const Application& _application;
    const Notes& _notes;
    Wiring& _wiring;
    const Schedule& _schedule;
    Diagram& _diagram;
    const Strategy& _strategy = _diagram.strategy;
    std::vector<Place>& _places = _diagram.places;
    std::vector<Wire>& _wires = _diagram.wires;
    const std::vector<Source>& _sources; ///< of the strategy's subscriptions
    const std::vector<Block>& _others;   ///< the module's other blocks, which have to go
    bool _switchesAtRest = false;        ///< as `findWires` has found it
    /// The addresses of outputs that had other names: nobody may take the next ones for these.
    std::set<std::pair<std::uint32_t, std::uint32_t>> _ended;
};

} // namespace hsehost
