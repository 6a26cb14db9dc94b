// Constants, and reading and writing of other blocks' parameters that no link can reach.
//
// The block has eight accesses, each to a number named by block tag, relative index and subindex.
// The first four write IN_1, IN_2, IN_D1 and IN_D2 there; the others read OUT_5, OUT_6, OUT_D5 and
// OUT_D6, which are constants like the other outputs while their access names nothing. Access n is
// bit n of BAD_STATUS and CONFIG_STATUS.
//
// An access that has found its number stays with that block, whatever it is called later, until it
// is configured anew or the block is deleted: then it looks for its tag again. A number that was
// never found is a configuration error; one that has gone is a lost connection.

#include "transfer/RemoteNumber.h"
#include <blocks/Inputs.h>
#include <blocks/ModeCalc.h>
#include <blocks/Types.h>
#include <blocks/names/Transfer.h>

#include <cmath>

namespace blocks {

namespace {

using namespace names;

constexpr std::size_t OUTPUTS = 6; // of either kind
constexpr std::size_t PAIR = 2;    // accesses of one kind
constexpr std::size_t ACCESSES = 4 * PAIR;
/// The first access of each kind.
constexpr std::size_t FLOAT_WRITES = 0, DISCRETE_WRITES = 2, FLOAT_READS = 4, DISCRETE_READS = 6;

constexpr Text<32> NO_TAG = Text<32>::of("");

struct CtrwStatic : BlockStatic {
    std::array<befloat, OUTPUTS> ctVal{};
    std::array<std::uint8_t, OUTPUTS> ctValD{};
    std::array<std::uint8_t, OUTPUTS> ctSt = allOf<OUTPUTS, std::uint8_t>(GOOD);
    std::array<std::uint8_t, OUTPUTS> ctStD = ctSt;
    std::array<Text<32>, ACCESSES> tag = allOf<ACCESSES>(NO_TAG);
    std::array<be16, ACCESSES> relativeIndex{};
    std::array<std::uint8_t, ACCESSES> subindex{};
    std::array<befloat, PAIR> deadBand{};
    bits16 statusOpts = 0;
};

struct CtrwDynamic : BlockDynamic {
    std::array<FloatStatus, OUTPUTS> out = allOf<OUTPUTS>(NO_VALUE);
    std::array<DiscreteStatus, OUTPUTS> outD = allOf<OUTPUTS>(NO_DISCRETE_VALUE);
    std::array<FloatStatus, PAIR> in = allOf<PAIR>(NO_VALUE);
    std::array<DiscreteStatus, PAIR> inD = allOf<PAIR>(NO_DISCRETE_VALUE);
    std::array<DiscreteStatus, 2 * PAIR> disable = allOf<2 * PAIR>(NO_DISCRETE_VALUE);
    bits16 badStatus = 0;
    bits16 configStatus = 0;

    std::array<std::uint8_t, ACCESSES> slot = allOf<ACCESSES>(NO_SLOT); ///< of the found number
    std::array<std::uint8_t, ACCESSES> found{}; ///< 1 since the number was found for the first time
};

using CtrwBlock = BlockOf<CtrwStatic, CtrwDynamic>;

/// One access in one execution.
class Access {
public:
    Access(const CtrwBlock& ctrw, std::size_t number) : _ctrw(ctrw), _number(number) {
        const CtrwStatic& s = ctrw.s;
        CtrwDynamic& d = ctrw.d;
        _configured = s.tag[number].characters != NO_TAG.characters &&
                      (s.relativeIndex[number] != 0 || s.subindex[number] != 0);
        if (_configured)
            _remote = RemoteNumber::find(s.tag[number], s.relativeIndex[number], s.subindex[number],
                                         d.slot[number]);
        if (_remote)
            d.found[number] = 1;
        d.configStatus.set(bit(), _configured && !d.found[number]);
        d.badStatus.set(bit(), false);
    }

    template <class Value>
    void readInto(Value& output, const Value& constant) {
        if (!_configured)
            output = constant;
        else if (!wasFound())
            output.status = 0; // bad, for no particular reason
        else if (const auto value = read(); !value)
            output.status = BAD_NO_COMMUNICATION_LAST_USABLE;
        else if constexpr (std::same_as<Value, FloatStatus>)
            output = {GOOD, static_cast<float>(*value)};
        else
            output = {GOOD, _remote->lowOctet(*value)};
    }

    void write(const FloatStatus& input, float deadBand) {
        if (const auto present = readBeforeWriting(input.status)) {
            const auto value = static_cast<float>(*present);
            if (!(input.value > value - deadBand && input.value < value + deadBand) &&
                !std::isnan(input.value))
                _ctrw.d.badStatus.set(bit(), !_remote->write(input.value));
        }
    }
    void write(const DiscreteStatus& input) {
        if (const auto present = readBeforeWriting(input.status);
            present && _remote->lowOctet(*present) != input.value)
            _ctrw.d.badStatus.set(bit(), !_remote->write(input.value));
    }

private:
    std::uint16_t bit() const { return static_cast<std::uint16_t>(1 << _number); }
    bool wasFound() const { return _ctrw.d.found[_number] != 0; }

    std::optional<double> read() {
        const auto value = _remote ? _remote->read() : std::nullopt;
        _ctrw.d.badStatus.set(bit(), !value);
        return value;
    }
    /// Nothing when the input is not to be written.
    std::optional<double> readBeforeWriting(std::uint8_t status) {
        const bool writes =
            wasFound() && isUsable(status, _ctrw.s.statusOpts) && !holds(_ctrw.d.disable[_number]);
        return writes ? read() : std::nullopt;
    }

    const CtrwBlock& _ctrw;
    const std::size_t _number;
    bool _configured;
    std::optional<RemoteNumber> _remote;
};

template <std::size_t Number>
FBWriteResult writeAddress(BlockWrite& write) {
    const FBWriteResult result = rules::whileActualOos<rules::any>(write);
    if (result == WRITE_DONE) {
        CtrwDynamic& d = CtrwBlock{write.block}.d;
        d.found[Number] = 0;
        d.slot[Number] = NO_SLOT;
    }
    return result;
}

template <std::size_t Number>
constexpr auto address(ParameterName tag, ParameterName relativeIndex, ParameterName subindex) {
    return Rows{
        element<&CtrwStatic::tag, Number>(tag, writeAddress<Number>),
        element<&CtrwStatic::relativeIndex, Number>(relativeIndex, writeAddress<Number>),
        element<&CtrwStatic::subindex, Number>(subindex, writeAddress<Number>),
    };
}

struct Ctrw {
    using Static = CtrwStatic;
    using Dynamic = CtrwDynamic;
    using Run = blocks::Run<Ctrw>;

    static constexpr auto common =
        commonWith(parameter<&Static::strategy>(STRATEGY, rules::any, VIEW_2 | VIEW_4),
                   parameter<&Static::alertKey>(ALERT_KEY, rules::notZero, VIEW_2 | VIEW_4));
    static constexpr int VALUES = VIEW_1 | VIEW_3;
    static constexpr Rows parameters{
        elements<&Dynamic::out>({OUT_1, OUT_2, OUT_3, OUT_4, OUT_5, OUT_6}, rules::floatValue<MAN>,
                                VALUES, Role::Output),
        elements<&Dynamic::outD>({OUT_D1, OUT_D2}, rules::whileManOrOos<rules::any>, VALUES,
                                 Role::Output),
        elements<&Static::ctVal>({CT_VAL_1, CT_VAL_2, CT_VAL_3, CT_VAL_4, CT_VAL_5, CT_VAL_6},
                                 rules::any, VIEW_2),
        elements<&Static::ctValD>({CT_VAL_D1, CT_VAL_D2}, rules::any, VIEW_2),
        kUpdateEvent,
        kBlockAlarm,
        elements<&Static::ctValD, 2>({CT_VAL_D3, CT_VAL_D4, CT_VAL_D5, CT_VAL_D6}, rules::any,
                                     VIEW_2),
        elements<&Static::ctSt>({CT_ST_1, CT_ST_2, CT_ST_3, CT_ST_4, CT_ST_5, CT_ST_6}, rules::any,
                                VIEW_4),
        elements<&Static::ctStD>({CT_ST_D1, CT_ST_D2, CT_ST_D3, CT_ST_D4, CT_ST_D5, CT_ST_D6},
                                 rules::any, VIEW_4),
        elements<&Dynamic::outD, 2>({OUT_D3, OUT_D4, OUT_D5, OUT_D6},
                                    rules::whileManOrOos<rules::any>, VALUES, Role::Output),
        element<&Dynamic::in, 0>(IN_1, rules::input, VALUES).as(Role::Input),
        element<&Dynamic::disable, 0>(DISABLE_1, rules::input, VALUES).as(Role::Input),
        address<0>(BLK_TAG_IN_1, INDEX_RELATIVE_IN_1, SUB_INDEX_IN_1),
        element<&Static::deadBand, 0>(DEAD_BAND_1, rules::any, VIEW_4),
        element<&Dynamic::in, 1>(IN_2, rules::input, VALUES).as(Role::Input),
        element<&Dynamic::disable, 1>(DISABLE_2, rules::input, VALUES).as(Role::Input),
        address<1>(BLK_TAG_IN_2, INDEX_RELATIVE_IN_2, SUB_INDEX_IN_2),
        element<&Static::deadBand, 1>(DEAD_BAND_2, rules::any, VIEW_4),
        element<&Dynamic::inD, 0>(IN_D1, rules::input, VALUES).as(Role::Input),
        element<&Dynamic::disable, 2>(DISABLE_D1, rules::input, VALUES).as(Role::Input),
        address<2>(BLK_TAG_IN_D1, INDEX_RELATIVE_IN_D1, SUB_INDEX_IN_D1),
        element<&Dynamic::inD, 1>(IN_D2, rules::input, VALUES).as(Role::Input),
        element<&Dynamic::disable, 3>(DISABLE_D2, rules::input, VALUES).as(Role::Input),
        address<3>(BLK_TAG_IN_D2, INDEX_RELATIVE_IN_D2, SUB_INDEX_IN_D2),
        address<4>(BLK_TAG_OUT_5, INDEX_RELATIVE_OUT_5, SUB_INDEX_OUT_5),
        address<5>(BLK_TAG_OUT_6, INDEX_RELATIVE_OUT_6, SUB_INDEX_OUT_6),
        address<6>(BLK_TAG_OUT_D5, INDEX_RELATIVE_OUT_D5, SUB_INDEX_OUT_D5),
        address<7>(BLK_TAG_OUT_D6, INDEX_RELATIVE_OUT_D6, SUB_INDEX_OUT_D6),
        parameter<&Dynamic::badStatus>(BAD_STATUS, rules::readOnly, VALUES),
        parameter<&Dynamic::configStatus>(CONFIG_STATUS, rules::readOnly, VALUES),
        parameter<&Static::statusOpts>(
            STATUS_OPTS, rules::whileTargetOos<rules::masked<USE_UNCERTAIN_AS_GOOD>>, VIEW_4),
    };

    static void forget(Run& run, std::uint8_t deletedSlot) {
        std::ranges::replace(run.d.slot, deletedSlot, NO_SLOT);
    }
    static void run(Run& run) {
        const Static& s = run.s;
        Dynamic& d = run.d;
        if (s.mode.actual != AUTO)
            return markOutputs(run, manualStatus());
        for (std::size_t i = 0; i < PAIR; ++i)
            Access(run, FLOAT_WRITES + i).write(d.in[i], s.deadBand[i]);
        for (std::size_t i = 0; i < PAIR; ++i)
            Access(run, DISCRETE_WRITES + i).write(d.inD[i]);
        constexpr std::size_t FIRST_READ = OUTPUTS - PAIR;
        for (std::size_t i = 0; i < OUTPUTS; ++i) {
            const FloatStatus analog{s.ctSt[i], s.ctVal[i]};
            const DiscreteStatus discrete{s.ctStD[i], s.ctValD[i]};
            if (i < FIRST_READ) {
                d.out[i] = analog;
                d.outD[i] = discrete;
            } else {
                Access(run, FLOAT_READS + i - FIRST_READ).readInto(d.out[i], analog);
                Access(run, DISCRETE_READS + i - FIRST_READ).readInto(d.outD[i], discrete);
            }
        }
        if (d.configStatus != 0)
            run.errors |= ERR_CONFIGURATION;
    }
    static void outOfService(Run& run) { markOutputs(run, BAD_OUT_OF_SERVICE); }
};

} // namespace

constinit const BlockType kCtrwBlock = blockType<Ctrw>({
    .mnemonic = "CTRW",
    .purpose = "constants, and reading and writing of any number in other blocks",
    .ddItem = 0x000205AD,
    .profile = 0x807E,
    .modes = OOS | MAN | AUTO,
    .beyondLastParameter = WRITE_UNKNOWN,
});

} // namespace blocks
