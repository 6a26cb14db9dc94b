// A block type: its place in the registry, its parameters and its behaviour.
//
// The second member of the family needs nothing but its areas, its rows and its algorithm:
//
//     struct Ffet {
//         using Static = FfetStatic;                   // defaults are the members' initialisers
//         using Dynamic = FfetDynamic;
//         static constexpr Parameter parameters[] = {  // relative index 7 onwards
//             parameter<&Dynamic::clock>(IN_D1, rules::input, VIEW_1 | VIEW_3).as(Role::Input),
//             ...
//         };
//         static void run(Run<Ffet>& run);
//     };
//     constinit const BlockType kFfetBlock = blockType<Ffet>({.mnemonic = "FFET", ...});
//
// Its lines in Types.h and Registry.cpp make it known. Execution.h lists the functions that a core
// may have besides; where its first seven parameters or a view are not as usual, it also has
//
//     common         its own relative indexes 0 to 6, as commonWith makes them
//     ownViews       lists for the views that are not its marked rows in their order
#pragma once

#include <blocks/Execution.h>
#include <blocks/Write.h>

#include <algorithm>
#ifndef __clang__
#include <tr2/type_traits>
#endif

namespace blocks {

enum class BlockClass : std::uint8_t {
    None = 0,
    FBFree = 1,      ///< function blocks without I/O
    TrdConfigIo = 2, ///< transducers that configure I/O
    FBIo = 3,        ///< function blocks with I/O; they are told of links to their inputs
    TrdIo = 4,
    Trd = 5,
    Rs = 6,
    FlexFB = 7, ///< its parameters are decided at run time; lives in the highest slot
};

inline constexpr std::uint8_t NO_LIMIT = 255;

/// What a type says of itself; the rest is derived from its core.
struct Registration {
    const char* mnemonic = ""; ///< at most 5 characters
    const char* purpose = "";  ///< in a few words, for people who choose a block
    std::uint32_t ddItem = 0;
    std::uint16_t profile = 0;
    std::uint16_t profileRevision = 1;
    std::uint16_t ddRevision = 1;
    std::uint32_t executionTime = 64;        ///< 1/32 ms
    std::uint32_t periodOfExecution = 32000; ///< 1/32 ms
    std::uint8_t maximum = NO_LIMIT;         ///< instances
    std::uint8_t atFirstStart = 0;           ///< instances made at a cold start
    BlockClass blockClass = BlockClass::FBFree;
    std::uint8_t modes = OOS | AUTO;  ///< supported, and permitted in a new instance
    std::uint16_t alarmsDisabled = 0; ///< ALARM_SUM.DISABLED of a new instance
    bool fixedPeriod = false;         ///< keeps its period and next block, whatever a host writes
    /// Entering OOS leaves BLOCK_ALM's ALARM_STATE as it is, instead of clearing it.
    bool keepsBlockAlarmState = false;
    bool blockAlarmInSummary = true; ///< else ALARM_SUM neither shows nor disables it
    /// Entering OOS clears ALARM_SUM whole; else it goes on showing the block alarm.
    bool clearsSummary = false;
    /// Else entering and leaving OOS change neither its alarms nor UPDATE_EVT.
    bool alertsFollowService = true;
    /// Its values tell of the module and its rack: in a pair only what hosts write there is common.
    bool tellsOfModule = false;
    bool executesOnStandby = false;                      ///< too
    FBWriteResult beyondLastParameter = WRITE_BAD_INDEX; ///< the answer to a write there
    /// Given by a type that shares a core and hides its last parameters; 0 for all of them.
    std::uint16_t numberOfParameters = 0;
    /// The device description's item for VIEW_1, before those of the other views; 0: the one behind
    /// ddItem.
    std::uint32_t viewItem = 0;
};

/// The maker's registration of a standard block's core, which shows all its parameters.
constexpr Registration enhanced(Registration standard, const char* mnemonic, const char* purpose,
                                std::uint32_t ddItem, std::uint16_t alarmsDisabled = 0) {
    standard.mnemonic = mnemonic;
    standard.purpose = purpose;
    standard.ddItem = ddItem;
    standard.profileRevision = 0x0101;
    standard.alarmsDisabled = alarmsDisabled;
    standard.numberOfParameters = 0;
    return standard;
}

/// Every block begins with the same seven parameters; its own follow.
inline constexpr std::uint16_t COMMON_PARAMETERS = 7;
/// Room for the relative indexes of a block; those of its views follow.
inline constexpr std::uint16_t PARAMETER_ROOM = 180;
inline constexpr std::uint16_t FLEXIBLE_PARAMETER_ROOM = 269; ///< of class FlexFB
/// A view as the relative indexes of its parameters.
using ViewList = std::span<const std::uint8_t>;

struct BlockType : Registration {
    std::uint16_t staticSize = 0;
    std::uint16_t dynamicSize = 0;         ///< 0: no instance can be made
    std::span<const Parameter> common;     ///< relative indexes 0 to 6
    std::span<const Parameter> parameters; ///< from relative index 7
    std::array<ViewList, 4> ownViews{};    ///< where one is empty, it follows from the rows
    // Relative indexes of UPDATE_EVT, BLOCK_ALM and ALARM_SUM; 0 none.
    std::uint16_t updateEvt = 0;
    std::uint16_t blockAlm = 0;
    std::uint16_t alarmSum = 0;

    void (*init)(const Block& block, FBInitKind kind) = nullptr;
    /// Whether a kept instance cannot start, though its areas have their size; null: never.
    bool (*isDamaged)(const Block& block) = nullptr;
    /// Runs the block; answers the OD index of the next block of its chain, 0 for none.
    std::uint16_t (*execute)(const Block& block) = nullptr;
    void (*written)(const Block& block, std::uint16_t relativeIndex) = nullptr;
    void (*forget)(const Block& block, std::uint8_t deletedSlot) = nullptr;
    void (*resumed)(const Block& block) = nullptr;
    /// Tells which rack points the block names (rebindPoint); null for a block without any.
    void (*rebind)(const Block& block) = nullptr;
    /// Gives the image of the rack the outputs that the block has; null for a block without any.
    void (*putBack)(const Block& block) = nullptr;
    /// Whether a quick look finds nothing that hosts have still to be told of alarms and events.
    bool (*alarmsRest)(const Block& block) = nullptr;
    /// Whether the inputs let the outputs be good; null for a block that may fail by itself.
    bool (*hasItsInputs)(const Block& block) = nullptr;
    /// The actual mode of a block without mode calculation, or null.
    std::uint8_t (*mode)(const Block& block) = nullptr;
    /// Finds the parameters that have no row, such as those of class FlexFB; or null.
    const Parameter* (*atRunTime)(std::uint16_t relativeIndex) = nullptr;

    /// The parameter at a relative index, or null.
    const Parameter* find(std::uint16_t relativeIndex) const {
        if (relativeIndex < common.size())
            return &common[relativeIndex];
        const std::size_t row = relativeIndex - COMMON_PARAMETERS;
        if (row >= parameters.size())
            return atRunTime && relativeIndex < parameterRoom() ? atRunTime(relativeIndex)
                                                                : nullptr;
        return relativeIndex < numberOfParameters ? &parameters[row] : nullptr;
    }
    constexpr std::uint16_t parameterRoom() const {
        return blockClass == BlockClass::FlexFB ? FLEXIBLE_PARAMETER_ROOM : PARAMETER_ROOM;
    }
    /// Calls `visit` with the relative index of each parameter of a view (0 for VIEW_1), in order.
    template <typename Visit>
    void forEachInView(unsigned view, Visit visit) const {
        for (const std::uint8_t listed : ownViews[view])
            if (listed < numberOfParameters)
                visit(std::uint16_t{listed});
        if (ownViews[view].empty())
            for (std::uint16_t i = 0; i < numberOfParameters; ++i)
                if (const Parameter* parameter = find(i); parameter && parameter->views >> view & 1)
                    visit(i);
    }
    /// The relative index of the parameter of that name, 0 when the type has none.
    constexpr std::uint16_t indexOf(ParameterName name) const {
        const auto found = std::ranges::find(parameters, name, &Parameter::name);
        const auto index =
            static_cast<std::uint16_t>(COMMON_PARAMETERS + (found - parameters.begin()));
        if (found != parameters.end())
            return index < numberOfParameters ? index : std::uint16_t{0};
        const auto inCommon = std::ranges::find(common, name, &Parameter::name);
        return inCommon == common.end() ? std::uint16_t{0}
                                        : static_cast<std::uint16_t>(inCommon - common.begin());
    }
};

/// MODE_BLK of the instance, with ACTUAL up to date in a block without mode calculation.
ModeBlock& modeOf(const Block& block, std::uint16_t relativeIndex);

/// Relative indexes 0 to 6 as most blocks have them.
inline constexpr std::array<Parameter, COMMON_PARAMETERS> kCommonParameters{
    parameter<&BlockStatic::header>(names::BLOCK, rules::header),
    parameter<&BlockStatic::stRev>(names::ST_REV, rules::readOnly,
                                   VIEW_1 | VIEW_2 | VIEW_3 | VIEW_4),
    parameter<&BlockStatic::tagDesc>(names::TAG_DESC, rules::any),
    parameter<&BlockStatic::strategy>(names::STRATEGY, rules::any, VIEW_4),
    parameter<&BlockStatic::alertKey>(names::ALERT_KEY, rules::notZero, VIEW_4),
    elsewhere<ModeBlock, modeOf>(names::MODE_BLK, true, rules::modeRecord, VIEW_1 | VIEW_3),
    parameter<&BlockDynamic::blockErr>(names::BLOCK_ERR, rules::readOnly, VIEW_1 | VIEW_3),
};

/// The `common` of a core in which some of them differ: a row replaces the one of its name.
template <typename... Changed>
constexpr auto commonWith(const Changed&... changed) {
    auto common = kCommonParameters;
    ((*std::ranges::find(common, changed.name, &Parameter::name) = changed), ...);
    return common;
}

// --- the checks of a declaration, at compile time ------------------------------------------------

namespace declaration {

/// Not constexpr: the compiler stops at a call, and shows its line.
void mistake(const char* what);

/// Whether the area is `Own` or one that it is derived from. Only GCC can name those: Clang, which
/// editors ask, takes every area.
template <class Own>
constexpr bool isPartOf([[maybe_unused]] Identity area) {
#ifdef __clang__
    return true;
#else
    return [area]<class... Bases>(std::tr2::__reflection_typelist<Bases...>) {
        return ((area == parameters::areaIdentity<Own>) || ... ||
                (area == parameters::areaIdentity<Bases>));
    }(typename std::tr2::bases<Own>::type{});
#endif
}

/// Also of the rows that the registration hides.
constexpr const Parameter& row(const BlockType& type, std::size_t relativeIndex) {
    return relativeIndex < COMMON_PARAMETERS ? type.common[relativeIndex]
                                             : type.parameters[relativeIndex - COMMON_PARAMETERS];
}

template <class Core>
constexpr void checkRows(const BlockType& type) {
    const std::size_t rows = COMMON_PARAMETERS + type.parameters.size();
    if (std::ranges::count_if(type.parameters, [](const Parameter& one) {
            return one.alert != Alert::None;
        }) > std::ptrdiff_t{MOST_ALARMS})
        mistake("more alarms and events than the shell follows");
    if (type.numberOfParameters > rows || rows > type.parameterRoom())
        mistake("more parameters than rows, or than there is room for");
    for (std::size_t i = 0; i < rows; ++i) {
        const Parameter& one = row(type, i);
        const bool inArea = one.area != 0;
        if (inArea && !isPartOf<typename Core::Static>(one.area) &&
            !isPartOf<typename Core::Dynamic>(one.area))
            mistake("a row for a member that the block's areas lack");
        for (std::size_t before = 0; before < i; ++before) {
            if (row(type, before).name == one.name)
                mistake("two rows with one name");
            if (inArea && row(type, before).member == one.member)
                mistake("two rows for one member");
        }
    }
}

constexpr void checkReferences(const BlockType& type) {
    for (std::size_t i = 0; i < type.numberOfParameters; ++i) {
        const ParameterName priority = row(type, i).priority;
        const std::uint16_t index = type.indexOf(priority);
        if (priority != names::BLOCK && (index == 0 || index >= type.numberOfParameters))
            mistake("an alarm's priority that the type lacks");
    }
    for (const ViewList& view : type.ownViews)
        for (const std::uint8_t listed : view)
            if (listed >= COMMON_PARAMETERS + type.parameters.size())
                mistake("an index in ownViews that the type lacks");
}

} // namespace declaration

template <class Core>
consteval BlockType blockType(Registration registration) {
    BlockType type{registration};
    static_assert(std::max(sizeof(typename Core::Static), sizeof(typename Core::Dynamic)) < 65536);
    type.staticSize = sizeof(typename Core::Static);
    type.dynamicSize = sizeof(typename Core::Dynamic);
    if constexpr (CORE_HAS(common))
        type.common = Core::common;
    else
        type.common = kCommonParameters;
    type.parameters = Core::parameters;
    if constexpr (CORE_HAS(ownViews))
        type.ownViews = Core::ownViews;
    const auto all = static_cast<std::uint16_t>(COMMON_PARAMETERS + type.parameters.size());
    if (type.numberOfParameters == 0)
        type.numberOfParameters = all;
    type.updateEvt = type.indexOf(names::UPDATE_EVT);
    type.blockAlm = type.indexOf(names::BLOCK_ALM);
    type.alarmSum = type.indexOf(names::ALARM_SUM);
    type.init = execution::init<Core>;
    type.execute = execution::execute<Core>;
    type.alarmsRest = execution::alarmsRest<Core>;
    if constexpr (CORE_HAS(written))
        type.written = [](const Block& block, std::uint16_t relativeIndex) {
            Run<Core> run{block};
            Core::written(run, relativeIndex);
        };
    if constexpr (CORE_HAS(forget))
        type.forget = [](const Block& block, std::uint8_t deletedSlot) {
            Run<Core> run{block};
            Core::forget(run, deletedSlot);
        };
    if constexpr (CORE_HAS(resumed))
        type.resumed = [](const Block& block) {
            Run<Core> run{block};
            Core::resumed(run);
        };
    if constexpr (CORE_HAS(rebind))
        type.rebind = [](const Block& block) {
            Run<Core> run{block};
            Core::rebind(run);
        };
    if constexpr (CORE_HAS(putBack))
        type.putBack = [](const Block& block) {
            Run<Core> run{block};
            Core::putBack(run);
        };
    if constexpr (CORE_HAS(mode))
        type.mode = [](const Block& block) {
            Run<Core> run{block};
            return Core::mode(run);
        };
    if constexpr (CORE_HAS(hasItsInputs))
        type.hasItsInputs = [](const Block& block) { return Core::hasItsInputs(Run<Core>{block}); };
    if constexpr (CORE_HAS(atRunTime))
        type.atRunTime = Core::atRunTime;
    declaration::checkRows<Core>(type);
    declaration::checkReferences(type);
    return type;
}

// --- rows that blocks share ----------------------------------------------------------------------

/// An input and an output as most are: linkable, and in the views of the dynamic values.
template <auto Member>
constexpr Parameter inputRow(ParameterName name, WriteRule write = rules::input) {
    return parameter<Member>(name, write, VIEW_1 | VIEW_3).as(Role::Input);
}
template <auto Member>
constexpr Parameter outputRow(ParameterName name, WriteRule write = rules::readOnly) {
    return parameter<Member>(name, write, VIEW_1 | VIEW_3).as(Role::Output);
}

inline constexpr Parameter kGrantDeny =
    parameter<&BlockDynamic::grantDeny>(names::GRANT_DENY, rules::grantDeny, VIEW_2);
inline constexpr Parameter kUpdateEvent =
    parameter<&BlockDynamic::updateEvt>(names::UPDATE_EVT, rules::updateEvent)
        .reports(Alert::Update);
/// UPDATE_EVT of a block that does not report it as an alert.
inline constexpr Parameter kUnreportedUpdateEvent =
    parameter<&BlockDynamic::updateEvt>(names::UPDATE_EVT, rules::readOnly);
/// For commonWith: ALERT_KEY of a block that accepts 0.
inline constexpr Parameter kAnyAlertKey =
    parameter<&BlockStatic::alertKey>(names::ALERT_KEY, rules::any, VIEW_4);
inline constexpr Parameter kBlockAlarm =
    parameter<&BlockDynamic::blockAlm>(names::BLOCK_ALM, rules::blockAlarm).reports(Alert::Block);

// --- the registry --------------------------------------------------------------------------------

enum BlockTypeNumber : std::uint8_t { FREE_SLOT = 0, RESOURCE_TYPE = 1, HC_TYPE = 15 };

/// The registry row of a type, or null behind the last one.
const BlockType* FunctionInfoAccess(std::uint8_t type);

} // namespace blocks
