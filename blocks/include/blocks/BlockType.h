// A block type: its place in the registry, its parameters and its behaviour.
//
// The second member of the family needs nothing but its areas, its rows and its algorithm:
//
//     struct Pid {
//         using Static = PidStatic;                    // defaults are the members' initialisers
//         using Dynamic = PidDynamic;
//         static constexpr Parameter parameters[] = {  // relative index 7 onwards
//             parameter<&PidDynamic::pv>(ParameterName::PV, rules::readOnly, VIEW_1 | VIEW_3),
//             ...
//         };
//         static void run(Run<Pid>& run);
//     };
//     constinit const BlockType kPidBlock = blockType<Pid>({.mnemonic = "PID", ...});
//
// Its line in source/Registry.cpp makes it known. Execution.h lists the functions that a core may
// have besides; where the first seven parameters or a view are not as in other blocks, it also has
//
//     common         its own relative indexes 0 to 6, as a changed copy of kCommonParameters
//     ownViews       lists for the views that are not its marked rows in their order
#pragma once

#include <blocks/Execution.h>
#include <blocks/Write.h>

#include <algorithm>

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
    /// Given by a type that shares a core and hides its last parameters; 0 for all of them.
    std::uint16_t numberOfParameters = 0;
    /// The device description's item for VIEW_1, before those of the other views; 0: the one behind
    /// ddItem.
    std::uint32_t viewItem = 0;
};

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

    std::uint8_t (*init)(const Block& block, FBInitKind kind) = nullptr;
    /// Runs the block; answers the OD index of the next block of its chain, 0 for none.
    std::uint16_t (*execute)(const Block& block) = nullptr;
    void (*written)(const Block& block, std::uint16_t relativeIndex) = nullptr;
    /// The actual mode of a block without mode calculation, or null.
    std::uint8_t (*mode)(const Block& block) = nullptr;
    /// The parameters that are decided at run time (class FlexFB), or null.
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
            visit(std::uint16_t{listed});
        if (ownViews[view].empty())
            for (std::uint16_t i = 0; i < numberOfParameters; ++i)
                if (const Parameter* parameter = find(i); parameter && parameter->views >> view & 1)
                    visit(i);
    }
    /// The relative index of the parameter of that name, 0 when the type has none.
    constexpr std::uint16_t indexOf(ParameterName name) const {
        const auto found = std::ranges::find(parameters, name, &Parameter::name);
        if (found != parameters.end())
            return static_cast<std::uint16_t>(COMMON_PARAMETERS + (found - parameters.begin()));
        const auto inCommon = std::ranges::find(common, name, &Parameter::name);
        return inCommon == common.end() ? std::uint16_t{0}
                                        : static_cast<std::uint16_t>(inCommon - common.begin());
    }
};

/// MODE_BLK of the instance, with ACTUAL up to date in a block without mode calculation.
ModeBlock& modeOf(const Block& block, std::uint16_t relativeIndex);

/// Relative indexes 0 to 6 as most blocks have them. A core in which one of them differs has a
/// changed copy as its `common`.
inline constexpr std::array<Parameter, COMMON_PARAMETERS> kCommonParameters{
    parameter<&BlockStatic::header>(ParameterName::BLOCK, rules::header),
    parameter<&BlockStatic::stRev>(ParameterName::ST_REV, rules::readOnly,
                                   VIEW_1 | VIEW_2 | VIEW_3 | VIEW_4),
    parameter<&BlockStatic::tagDesc>(ParameterName::TAG_DESC, rules::any),
    parameter<&BlockStatic::strategy>(ParameterName::STRATEGY, rules::any, VIEW_4),
    parameter<&BlockStatic::alertKey>(ParameterName::ALERT_KEY, rules::notZero, VIEW_4),
    elsewhere<ModeBlock, modeOf>(ParameterName::MODE_BLK, true, rules::modeRecord, VIEW_1 | VIEW_3),
    parameter<&BlockDynamic::blockErr>(ParameterName::BLOCK_ERR, rules::readOnly, VIEW_1 | VIEW_3),
};

template <class Core>
constexpr BlockType blockType(Registration registration) {
    BlockType type{registration};
    static_assert(std::max(sizeof(typename Core::Static), sizeof(typename Core::Dynamic)) < 65536);
    type.staticSize = sizeof(typename Core::Static);
    type.dynamicSize = sizeof(typename Core::Dynamic);
    if constexpr (requires { Core::common; })
        type.common = Core::common;
    else
        type.common = kCommonParameters;
    type.parameters = Core::parameters;
    if constexpr (requires { Core::ownViews; })
        type.ownViews = Core::ownViews;
    const auto all = static_cast<std::uint16_t>(COMMON_PARAMETERS + type.parameters.size());
    if (type.numberOfParameters == 0)
        type.numberOfParameters = all;
    type.updateEvt = type.indexOf(ParameterName::UPDATE_EVT);
    type.blockAlm = type.indexOf(ParameterName::BLOCK_ALM);
    type.alarmSum = type.indexOf(ParameterName::ALARM_SUM);
    type.init = execution::init<Core>;
    type.execute = execution::execute<Core>;
    if constexpr (requires(Run<Core> & run) { Core::written(run, std::uint16_t{}); })
        type.written = [](const Block& block, std::uint16_t relativeIndex) {
            Run<Core> run{block};
            Core::written(run, relativeIndex);
        };
    if constexpr (requires(Run<Core> & run) { Core::mode(run); })
        type.mode = [](const Block& block) {
            Run<Core> run{block};
            return Core::mode(run);
        };
    if constexpr (requires { Core::atRunTime(std::uint16_t{}); })
        type.atRunTime = Core::atRunTime;
    return type;
}

// --- rows that blocks share ----------------------------------------------------------------------

inline constexpr Parameter kGrantDeny =
    parameter<&BlockDynamic::grantDeny>(ParameterName::GRANT_DENY, rules::grantDeny, VIEW_2);
inline constexpr Parameter kUpdateEvent =
    parameter<&BlockDynamic::updateEvt>(ParameterName::UPDATE_EVT, rules::updateEvent)
        .reports(Alert::Update);
inline constexpr Parameter kBlockAlarm =
    parameter<&BlockDynamic::blockAlm>(ParameterName::BLOCK_ALM, rules::blockAlarm)
        .reports(Alert::Block);

// --- the registry --------------------------------------------------------------------------------

inline constexpr std::uint8_t BLOCK_TYPES = 48; ///< 0 stands for a free slot
enum BlockTypeNumber : std::uint8_t { FREE_SLOT = 0, RESOURCE_TYPE = 1, HC_TYPE = 15 };

/// The registry row of a type 0..47, or null.
const BlockType* FunctionInfoAccess(std::uint8_t type);
