// The frame in which every block core executes and is initialised.
//
// A core is a struct with its areas and, all static, the functions that it needs. Each takes a Run
// of the core, through which it reaches the instance: run.s its static area, run.d its dynamic one.
//
//     before         first of all, in every mode (an input block reads its channel)
//     modeInput      fills run.d.modeInput before the mode calculation
//     mode           answers ACTUAL, in a core that follows its target at once and needs no mode
//                    calculation; asked here and whenever MODE_BLK is read
//     mayRun         false forces ACTUAL to OOS with a configuration error
//     run            the algorithm, while ACTUAL is not OOS
//     outOfService   marks the outputs when ACTUAL is OOS; not again while the target stays so
//     after          in every mode, before errors are reported (an output block writes its channel)
//
//     powerUp        rebuilds at a warm start what must not survive a restart
//     hasItsInputs   in a core whose outputs fail only as its inputs do: whether these let them be
//                    good; asked for others, too, which hear the block in a circle (Inputs.h)
//     resumed        when the blocks go on after a break, which is a restart, a stopped schedule or
//                    a take-over: what has passed meanwhile was no single step
//     remove         releases what the block holds
//     rebind         names its rack points anew, after a take-over
//     putBack        gives the image of the rack, or of the ladder, the outputs that the block has
//     makerDefaults  what a new block starts with beyond its members' initialisers, unless new
//                    blocks keep their stored defaults
//     initialised    last, at every kind of initialisation
//     written        what follows a successful write of a parameter, by its relative index
//     forget         lets go of another block, by its slot, which is about to be deleted
//
// A core with `static constexpr bool quietOutOfService = true` checks neither its block alarm nor
// its update event while it stays out of service.
#pragma once

#include <blocks/Parameter.h>
#include <blocks/Resource.h>

#include <algorithm>

namespace blocks {

enum class FBInitKind : std::uint8_t {
    New = 0,
    PowerUp = 1, ///< warm start: the stored values stay
    Delete = 4,
    DefaultsKeepingHeader = 5,
};

/// An instance in the hands of its core, for the length of one call.
template <class Core>
struct Run : BlockOf<typename Core::Static, typename Core::Dynamic> {
    using BlockOf<typename Core::Static, typename Core::Dynamic>::BlockOf;

    std::uint16_t errors = 0; ///< the new BLOCK_ERR
};

/// Whether hosts are told of the alarm or event.
inline bool isWanted(const Parameter& alarm) {
    return reportsAlerts() || !alarm.needsReports;
}

/// The block's ALARM_SUM, or null.
AlarmSummary* alarmSummaryOf(const Block& block);

/// Tells hosts through UPDATE_EVT that the static data changed; `relativeIndex` 0 stands for
/// changes made while the block was out of service.
void reportUpdate(const Block& block, std::uint16_t relativeIndex);

/// Gives every output of a block the status; each must be a value with a status.
void markOutputs(const Block& block, std::uint8_t status);

/// What measured values and their filters start with. It reads as 0. The sign tells the next filter
/// that nobody has measured it, also when a block hands it on.
inline constexpr FloatStatus NOT_MEASURED{BAD_OUT_OF_SERVICE, -0.0f};

/// One step of a first-order filter. It begins at the first value measured, and anew after a
/// previous one that is no number.
float filtered(float previous, float input, float timeConstant, float dt);

namespace execution {

/// What a core may have. A name that it has is ambiguous in the probe, whatever it stands for: so a
/// function with other arguments is called, and does not build.
struct OptionalMembers {
    int before, modeInput, mode, mayRun, outOfService, after, quietOutOfService;
    int powerUp, resumed, remove, rebind, putBack, makerDefaults, initialised, written, forget;
    int common, ownViews, atRunTime, hasItsInputs;
};
template <class Core>
struct Probe : Core, OptionalMembers {};
#define CORE_HAS(name)                                                                             \
    (sizeof(execution::OptionalMembers::name) && !requires { &execution::Probe<Core>::name; })

/// True while the target was OOS at the last execution and still is.
bool staysOutOfService(const Block& block);
/// Calculates ACTUAL, with the resource block's state. The target may change too.
void calculateMode(const Block& block);
/// Reports the changes of BLOCK_ERR through BLOCK_ALM, and what entering or leaving OOS brings.
void reportErrors(const Block& block, std::uint16_t errors);
/// What follows from the registration in an instance whose members have their defaults: the header,
/// unless one is kept, and the permitted modes.
void registerDefaults(const Block& block, const BlockHeader* kept);
/// ALARM_SUM.DISABLED of a new instance, where the type has one.
void disableAlarms(const Block& block);

template <class Core>
std::uint16_t execute(const Block& block) {
    Run<Core> run{block};
    if constexpr (CORE_HAS(before))
        Core::before(run);
    const bool resting = staysOutOfService(block);
    if (resting) {
        run.errors |= ERR_OUT_OF_SERVICE;
    } else {
        if constexpr (CORE_HAS(mode)) {
            run.s.mode.actual = Core::mode(run);
        } else {
            if constexpr (CORE_HAS(modeInput))
                Core::modeInput(run);
            calculateMode(block);
        }
        if constexpr (CORE_HAS(mayRun)) {
            if (!Core::mayRun(run)) {
                run.s.mode.actual = OOS;
                run.errors |= ERR_CONFIGURATION;
            }
        }
        if (run.s.mode.actual != OOS) {
            Core::run(run);
        } else {
            run.errors |= ERR_OUT_OF_SERVICE;
            if constexpr (CORE_HAS(outOfService))
                Core::outOfService(run);
        }
    }
    if constexpr (CORE_HAS(after))
        Core::after(run);
    run.d.modeInput.previousTarget = run.s.mode.target;
    run.d.lastMode = run.s.mode.actual;
    bool quiet = false;
    if constexpr (CORE_HAS(quietOutOfService))
        quiet = Core::quietOutOfService && resting;
    if (!quiet)
        reportErrors(block, run.errors);
    run.d.blockErr = run.errors;
    return static_cast<std::uint16_t>(run.s.header.nextBlock);
}

template <class Core>
void init(const Block& block, FBInitKind kind) {
    using enum FBInitKind;
    Run<Core> run{block};
    const auto toldActive = run.d.toldActive;
    switch (kind) {
    case New:
    case DefaultsKeepingHeader: {
        // Made beside the instance and then copied over it: the bytes of a kept header never
        // change, whenever the module is killed.
        typename Core::Static defaults{};
        Run<Core> made{Block{block.type, block.slot, defaults, block.dynamicArea}};
        run.d = {};
        registerDefaults(made, kind == DefaultsKeepingHeader ? &run.s.header : nullptr);
        disableAlarms(made);
        if constexpr (CORE_HAS(makerDefaults))
            if (ucInitPrm == 0)
                Core::makerDefaults(made);
        run.s = defaults;
        break;
    }
    case PowerUp:
        if constexpr (CORE_HAS(powerUp))
            Core::powerUp(run);
        if constexpr (CORE_HAS(resumed))
            Core::resumed(run);
        break;
    case Delete:
        if constexpr (CORE_HAS(remove))
            Core::remove(run);
        break;
    }
    // The hosts know nothing of a block's new start.
    if (kind != New)
        run.d.toldActive = toldActive;
    if constexpr (CORE_HAS(initialised))
        Core::initialised(run, kind);
}

/// Whether a quick look finds nothing that hosts have still to be told of the block's alarms and
/// events: all are clear and reported, or nobody wants reports. The rows become a test of each
/// record, because this is asked after every execution.
template <class Core>
bool alarmsRest(const Block& block) {
    const auto isAlarm = [](const Parameter& row) { return row.alert != Alert::None; };
    const auto rests = [&]<std::size_t Row>(std::integral_constant<std::size_t, Row>) {
        constexpr const Parameter* row = std::begin(Core::parameters) + Row;
        if constexpr (isAlarm(*row)) {
            constexpr auto place = std::count_if(std::begin(Core::parameters), row, isAlarm);
            const auto& record = *reinterpret_cast<AlarmHead*>(row->place(block, 0));
            return !isWanted(*row) || (record.state < CLEAR_NOT_REPORTED &&
                                       block.dynamicArea.toldActive[place].vcr == 0);
        }
        return true;
    };
    return [&]<std::size_t... Row>(std::index_sequence<Row...>) {
        return (rests(std::integral_constant<std::size_t, Row>{}) && ...);
    }(std::make_index_sequence<std::size(Core::parameters)>{});
}

} // namespace execution

} // namespace blocks
