// The analog and the discrete data transfer blocks, ADT and DDT: sixteen outputs, each of which
// follows its input or, by its bit in MO_CT_OPTS, carries a constant.

#include <blocks/ModeCalc.h>
#include <blocks/Types.h>

#include <blocks/names/Transfer.h>

namespace blocks {

namespace {

using namespace names;

constexpr std::size_t PATHS = 16;

constexpr std::uint8_t INPUTS[] = {1,  5,  6,  56, 57, 7,  8,  9,  10, 11, 12,
                                   13, 14, 15, 16, 17, 18, 19, 20, 21, 22};
constexpr std::uint8_t OUTPUTS[] = {1,  5,  6,  56, 57, 23, 24, 25, 26, 27, 28,
                                    29, 30, 31, 32, 33, 34, 35, 36, 37, 38};
/// Hosts expect the fifteenth twice.
constexpr std::uint8_t CONSTANTS[] = {1,  39, 40, 41, 42, 43, 44, 45, 46, 47,
                                      48, 49, 50, 51, 52, 53, 53, 54, 55};

template <class Core, class Value>
struct DataTransfer {
    struct Static : BlockStatic {
        std::array<decltype(Value::value), PATHS> ctVal{};
        bits16 moCtOpts = 0;
    };
    struct Dynamic : BlockDynamic {
        std::array<Value, PATHS> in = allOf<PATHS>(Value{BAD_OUT_OF_SERVICE, 0});
        std::array<Value, PATHS> out = in;
    };
    static constexpr std::array<ViewList, 4> ownViews{{INPUTS, CONSTANTS, OUTPUTS, {}}};

    static void initialised(Run<Core>& run, FBInitKind kind) {
        if (kind == FBInitKind::New || kind == FBInitKind::DefaultsKeepingHeader)
            run.s.mode.target = AUTO;
    }

    static void run(Run<Core>& run) {
        if (run.s.mode.actual != AUTO)
            return markOutputs(run, manualStatus());
        const std::uint16_t constants = run.s.moCtOpts;
        for (std::size_t i = 0; i < PATHS; ++i)
            run.d.out[i] = constants >> i & 1 ? Value{GOOD, run.s.ctVal[i]} : run.d.in[i];
    }
    static void outOfService(Run<Core>& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
};

struct Adt : DataTransfer<Adt, FloatStatus> {
    static constexpr Rows parameters{
        elements<&Dynamic::in>({IN_1, IN_2, IN_3, IN_4, IN_5, IN_6, IN_7, IN_8, IN_9, IN_10, IN_11,
                                IN_12, IN_13, IN_14, IN_15, IN_16},
                               rules::input, 0, Role::Input),
        elements<&Dynamic::out>({OUT_1, OUT_2, OUT_3, OUT_4, OUT_5, OUT_6, OUT_7, OUT_8, OUT_9,
                                 OUT_10, OUT_11, OUT_12, OUT_13, OUT_14, OUT_15, OUT_16},
                                rules::floatValue<MAN>, 0, Role::Output),
        elements<&Static::ctVal>({CT_VAL_1, CT_VAL_2, CT_VAL_3, CT_VAL_4, CT_VAL_5, CT_VAL_6,
                                  CT_VAL_7, CT_VAL_8, CT_VAL_9, CT_VAL_10, CT_VAL_11, CT_VAL_12,
                                  CT_VAL_13, CT_VAL_14, CT_VAL_15, CT_VAL_16},
                                 rules::any),
        parameter<&Static::moCtOpts>(MO_CT_OPTS, rules::any),
        kUpdateEvent,
        kBlockAlarm,
    };
};

struct Ddt : DataTransfer<Ddt, DiscreteStatus> {
    static constexpr Rows parameters{
        elements<&Dynamic::in>({IN_D1, IN_D2, IN_D3, IN_D4, IN_D5, IN_D6, IN_D7, IN_D8, IN_D9,
                                IN_D10, IN_D11, IN_D12, IN_D13, IN_D14, IN_D15, IN_D16},
                               rules::noSuchElement<WRITE_DONE, rules::input>, 0, Role::Input),
        elements<&Dynamic::out>({OUT_D1, OUT_D2, OUT_D3, OUT_D4, OUT_D5, OUT_D6, OUT_D7, OUT_D8,
                                 OUT_D9, OUT_D10, OUT_D11, OUT_D12, OUT_D13, OUT_D14, OUT_D15,
                                 OUT_D16},
                                rules::whileManOrOos<rules::any>, 0, Role::Output),
        elements<&Static::ctVal>({CT_VAL_D1, CT_VAL_D2, CT_VAL_D3, CT_VAL_D4, CT_VAL_D5, CT_VAL_D6,
                                  CT_VAL_D7, CT_VAL_D8, CT_VAL_D9, CT_VAL_D10, CT_VAL_D11,
                                  CT_VAL_D12, CT_VAL_D13, CT_VAL_D14, CT_VAL_D15, CT_VAL_D16},
                                 rules::any),
        parameter<&Static::moCtOpts>(MO_CT_OPTS, rules::any),
        kUpdateEvent,
        kBlockAlarm,
    };
};

} // namespace

constinit const BlockType kAdtBlock = blockType<Adt>({
    .mnemonic = "ADT",
    .purpose = "sixteen analog values, each passed on or replaced by a constant",
    .ddItem = 0x00020955,
    .profile = 0x809C,
    .modes = OOS | MAN | AUTO,
    .keepsBlockAlarmState = true,
});
constinit const BlockType kDdtBlock = blockType<Ddt>({
    .mnemonic = "DDT",
    .purpose = "sixteen discrete values, each passed on or replaced by a constant",
    .ddItem = 0x0002095B,
    .profile = 0x809D,
    .modes = OOS | MAN | AUTO,
    .keepsBlockAlarmState = true,
});

} // namespace blocks
