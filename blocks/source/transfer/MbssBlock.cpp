// The Modbus supervision block, MBSS: names sixteen parameters of other blocks, and shows the
// values that the slave's gateway has for them. The gateway learns the names at an apply.

#include <blocks/ModbusBlocks.h>

#include <blocks/Instances.h>
#include <blocks/Types.h>
#include <bsp/KeptMemory.h>

#include <blocks/names/Transfer.h>

namespace blocks {

NV_GLOBAL_STATIC std::array<std::uint8_t, LOCAL_MAPS> ucLocMapSS;

template <>
struct TypeOf<ParameterId> : RecordType<262, ParameterId, Text<32>, be16, std::uint8_t> {};

namespace {

using namespace names;

constexpr std::uint16_t LOCATIONS_INDEX = 179;
constexpr std::uint16_t NO_VALUES = 0xFFFF;
/// After so many executions the gateway has to vouch for every value again.
constexpr std::uint8_t TRUSTED_EXECUTIONS = 15;

void freeLocalMap(std::uint8_t slot) {
    std::ranges::replace(ucLocMapSS, slot, NO_LOCAL_MAP);
    ucNeedTransfNVGStat = 1;
}

FBWriteResult takeLocalMap(BlockWrite& write) {
    freeLocalMap(write.block.slot);
    const auto number = write.value<std::uint8_t>();
    const bool free = number < LOCAL_MAPS && ucLocMapSS[number] == NO_LOCAL_MAP;
    if (free)
        ucLocMapSS[number] = write.block.slot;
    write.target<std::uint8_t>() = free ? number : NO_LOCAL_MAP;
    return WRITE_DONE;
}

/// For what the gateway must learn anew.
template <WriteRule Rule>
FBWriteResult reconfiguring(BlockWrite& write) {
    const FBWriteResult result = rules::whileActualOos<Rule>(write);
    if (result == WRITE_DONE)
        parameters::memberOf<&MbssStatic::reconfigured>(write.block) = 1;
    return result;
}

/// The rows of one kind of values, each behind its ID.
template <auto Ids, auto Values, std::size_t Count>
constexpr auto pairs(const ParameterName (&idNames)[Count],
                     const ParameterName (&valueNames)[Count]) {
    const auto ids = elements<Ids>(idNames, reconfiguring<rules::any>);
    const auto values = elements<Values>(valueNames, rules::any, VIEW_1 | VIEW_3);
    std::array<Parameter, 2 * Count> rows{};
    for (std::size_t i = 0; i < Count; ++i) {
        rows[2 * i] = ids[i];
        rows[2 * i + 1] = values[i];
    }
    return rows;
}

constexpr Parameter kReconfigured = parameter<&MbssStatic::reconfigured>(RECONFIGURED, rules::any);
constexpr Parameter kLocations = parameter<&MbssStatic::locations>(LOCATION_TABLE, rules::any);

struct Mbss {
    using Static = MbssStatic;
    using Dynamic = MbssDynamic;

    static constexpr Rows parameters{
        parameter<&Static::localModMap>(LOCAL_MOD_MAP, reconfiguring<takeLocalMap>, VIEW_4),
        pairs<&Static::floatIds, &Dynamic::floats>(
            {F_ID1, F_ID2, F_ID3, F_ID4, F_ID5, F_ID6, F_ID7, F_ID8},
            {F_VALUE1, F_VALUE2, F_VALUE3, F_VALUE4, F_VALUE5, F_VALUE6, F_VALUE7, F_VALUE8}),
        pairs<&Static::integerIds, &Dynamic::integers>({I_ID1, I_ID2, I_ID3, I_ID4},
                                                       {I_VALUE1, I_VALUE2, I_VALUE3, I_VALUE4}),
        pairs<&Static::booleanIds, &Dynamic::booleans>({B_ID1, B_ID2, B_ID3, B_ID4},
                                                       {B_VALUE1, B_VALUE2, B_VALUE3, B_VALUE4}),
        kUpdateEvent,
        kBlockAlarm,
        parameter<&Dynamic::commStatus>(COMM_STATUS, rules::any, VIEW_1 | VIEW_3),
    };

    /// Two more, which are neither counted nor described.
    static const Parameter* atRunTime(std::uint16_t relativeIndex) {
        return relativeIndex == RECONFIGURED_INDEX ? &kReconfigured
               : relativeIndex == LOCATIONS_INDEX  ? &kLocations
                                                   : nullptr;
    }

    static void initialised(Run<Mbss>& run, FBInitKind kind) {
        if (kind == FBInitKind::PowerUp)
            return;
        freeLocalMap(run.slot);
        run.s.mode.normal = AUTO;
    }

    static void run(Run<Mbss>& run) {
        if (run.s.reconfigured == 1) { // as under a resource in standby
            run.s.mode.actual = OOS;
            run.errors |= ERR_OUT_OF_SERVICE;
            return;
        }
        if (++run.d.executions == TRUSTED_EXECUTIONS) {
            run.d.executions = 0;
            run.d.commStatus = NO_VALUES;
        }
        modbusSide.MbssGetValue(run.d, run.s);
    }

    static void after(Run<Mbss>& run) {
        if (run.errors & ERR_OUT_OF_SERVICE)
            run.d.commStatus = NO_VALUES;
    }
};

} // namespace

constinit const BlockType kMbssBlock = blockType<Mbss>({
    .mnemonic = "MBSS",
    .purpose = "values for Modbus supervision",
    .ddItem = 0x00020346,
    .profile = 0x802C,
    .profileRevision = 0x0201,
    .maximum = LOCAL_MAPS,
    .blockClass = BlockClass::FBIo,
});

} // namespace blocks
