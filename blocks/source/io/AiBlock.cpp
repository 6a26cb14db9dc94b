// The analog input and its enhanced registration EAI, which sums its limit alarms up in a discrete
// output.
//
// The point's value is scaled from the transducer's range to the output's, cut off near zero and
// filtered. PV keeps following the point while an operator writes the output in Man.

#include <blocks/FBAccess.h>
#include <blocks/LimitAlarms.h>
#include <blocks/ModeCalc.h>
#include <blocks/RackInput.h>
#include <blocks/Types.h>

#include <algorithm>
#include <cmath>
#include <tuple>

namespace blocks {

namespace {

using namespace names;

using IoOptions::LOW_CUTOFF;
enum InvertOption : std::uint16_t { INVERT_OUT_ALM = 1 << 5 };

enum LinearisationType : std::uint8_t { DIRECT = 1, INDIRECT = 2, INDIRECT_SQUARE_ROOT = 3 };

constexpr std::uint16_t ALARMS = HI_HI_ALARM | HI_ALARM | LO_LO_ALARM | LO_ALARM | BLOCK_ALARM;

struct AiStatic : AlarmedStatic {
    Scale xdScale = PERCENT_SCALE;
    Scale outScale = PERCENT_SCALE;
    bits16 ioOpts = 0;
    bits16 statusOpts = 0;
    be16 channel = 0;
    std::uint8_t lType = 0;
    befloat lowCut = 0.0f;
    befloat pvFtime = 0.0f;
    std::uint8_t outAlmSum = 0;
    bits16 invertOpts = 0;
};

struct AiDynamic : AlarmedDynamic {
    FloatStatus pv = NOT_MEASURED;
    FloatStatus out = NOT_MEASURED;
    FloatSimulation simulate{{0, 0.0f}, {0, 0.0f}, SIMULATION_DISABLED};
    FloatStatus fieldVal = NO_VALUE;
    DiscreteStatus preOutAlm = NO_DISCRETE_VALUE;
    DiscreteStatus outAlm = NO_DISCRETE_VALUE;
};

using AiBlock = BlockOf<AiStatic, AiDynamic>;

// --- writes --------------------------------------------------------------------------------------

/// The slot of the TEMP block that serves the channel's module, or NO_SLOT.
std::uint8_t temperatureBlock(std::uint16_t channel) {
    std::uint8_t slot = NO_SLOT;
    const bool known = HcRdConfig(channel, HC_TRANSDUCER_BLOCK, std::span{&slot, 1}) == HC_DONE;
    return known && isOccupied(slot) ? slot : NO_SLOT;
}

/// On a temperature module the range of a point is its TEMP block's, which may refuse the scale:
/// then XD_SCALE shows the range that the block keeps.
FBWriteResult writeTemperatureScale(BlockWrite& write) {
    AiBlock ai{write.block};
    const std::uint8_t slot = temperatureBlock(ai.s.channel);
    if (slot == NO_SLOT)
        return rules::scale<OOS>(write);
    Scale scale = ai.s.xdScale;
    FBWriteResult result = rules::scaleRecord(write, scale, OOS);
    if (result != WRITE_DONE)
        return result;
    const auto range = static_cast<std::uint16_t>(16 + 3 * IOChannel(ai.s.channel).point);
    result = writeInternally(slot, range, scale);
    if (result != WRITE_DONE && !readParameter(slot, range, SUB_WHOLE, scale))
        return result;
    ai.s.xdScale = scale;
    return result;
}

FBWriteResult writeXdScale(BlockWrite& write) {
    const std::uint16_t channel = AiBlock{write.block}.s.channel;
    if (hasUnits(channel))
        return writeTransducerScale(write, channel);
    return moduleType(channel) == IO_8TEMP ? writeTemperatureScale(write)
                                           : rules::scale<OOS>(write);
}

// --- the block -----------------------------------------------------------------------------------

struct Ai : RackInput<Ai> {
    using Static = AiStatic;
    using Dynamic = AiDynamic;
    using Run = blocks::Run<Ai>;
    static constexpr HcChannelType POINT = HcChannelType::Ai;
    static constexpr auto read = RdAi;

    /// PV is what the filter remembers: when the output gets other units, it does too, and a new
    /// filter begins with a measurement.
    template <FBWriteResult (*Rule)(BlockWrite&)>
    static FBWriteResult filtering(BlockWrite& write);

    static constexpr Rows parameters{
        parameter<&AiDynamic::pv>(PV, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&AiDynamic::out>(OUT, rules::outputWithin<&AiStatic::outScale>, VIEW_1 | VIEW_3)
            .as(Role::Output),
        parameter<&AiDynamic::simulate>(SIMULATE, rules::simulation),
        parameter<&AiStatic::xdScale>(XD_SCALE, writeXdScale, VIEW_2),
        parameter<&AiStatic::outScale>(OUT_SCALE, filtering<rules::scale<OOS>>, VIEW_2),
        kGrantDeny,
        parameter<&AiStatic::ioOpts>(IO_OPTS, rules::whileTargetOos<rules::masked<LOW_CUTOFF>>,
                                     VIEW_4),
        parameter<&AiStatic::statusOpts>(
            STATUS_OPTS,
            rules::whileTargetOos<rules::masked<PROPAGATE_FAULT_FORWARD | UNCERTAIN_IF_LIMITED |
                                                BAD_IF_LIMITED | UNCERTAIN_IF_MAN>>,
            VIEW_4),
        parameter<&AiStatic::channel>(CHANNEL, pointChannel<POINT, WRITE_OUT_OF_RANGE>, VIEW_4),
        parameter<&AiStatic::lType>(
            L_TYPE,
            filtering<rules::whileSettledManOrOos<rules::range<DIRECT, INDIRECT_SQUARE_ROOT>>>,
            VIEW_4)
            .means<LinearisationType>(),
        parameter<&AiStatic::lowCut>(LOW_CUT, rules::notNegative, VIEW_4),
        parameter<&AiStatic::pvFtime>(PV_FTIME, filtering<rules::notNegative>, VIEW_4),
        parameter<&AiDynamic::fieldVal>(FIELD_VAL, rules::readOnly, VIEW_1 | VIEW_3),
        kUpdateEvent,
        kBlockAlarm,
        kAlarmSettings<ALARMS>,
        kLimits<&AiStatic::outScale>,
        kLimitAlarms,
        // of EAI only
        parameter<&AiDynamic::preOutAlm>(PRE_OUT_ALM, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&AiDynamic::outAlm>(OUT_ALM, rules::whileSettledManOrOos<rules::any>,
                                      VIEW_1 | VIEW_3)
            .as(Role::Output),
        parameter<&AiStatic::outAlmSum>(OUT_ALM_SUM, rules::alarmSelection, VIEW_2 | VIEW_4),
        parameter<&AiStatic::invertOpts>(
            INVERT_OPTS, rules::whileActualOos<rules::masked<INVERT_OUT_ALM>>, VIEW_2 | VIEW_4)
            .means<InvertOption>(),
    };

    static void makerDefaults(Run& run) { run.s.lType = DIRECT; }

    /// A point that has units is read in those of XD_SCALE, also when they were written first. It
    /// knows mA and V only, and keeps what it has when they are others.
    static void written(Run& run, std::uint16_t relativeIndex) {
        if (run.type.find(relativeIndex)->name == CHANNEL && hasUnits(run.s.channel))
            HcWrConfig(run.s.channel, HC_UNITS, run.s.xdScale.units);
    }

    static bool mayRun(Run& run) { return run.s.channel != 0 && run.s.lType != 0; }

    static void run(Run& run);
};

/// The point's value in the units of the output.
float linearised(const AiStatic& s, float value) {
    const float fraction = s.xdScale.fraction(value);
    float result = value;
    if (s.lType == INDIRECT)
        result = s.outScale.value(fraction);
    else if (s.lType == INDIRECT_SQUARE_ROOT) // no flow where the pressure difference is negative
        result = static_cast<float>(std::sqrt(std::max(0.0, double{fraction})) *
                                        double{s.outScale.span()} +
                                    s.outScale.eu0);
    return (s.ioOpts & LOW_CUTOFF) && result < s.lowCut ? 0.0f : result;
}

template <FBWriteResult (*Rule)(BlockWrite&)>
FBWriteResult Ai::filtering(BlockWrite& write) {
    const Run run{write.block};
    const auto memory = [&s = run.s] {
        const Scale& scale = s.lType == DIRECT ? s.xdScale : s.outScale;
        return std::tuple<int, float, float, bool>(s.lType, scale.eu0, scale.eu100, s.pvFtime > 0);
    };
    const auto before = memory();
    const FBWriteResult result = Rule(write);
    const FloatStatus reading = selected(run);
    if (memory() != before)
        run.d.pv.value = reading.status >= UNCERTAIN ? linearised(run.s, reading.value)
                                                     : NOT_MEASURED.value.get();
    return result;
}

/// What the options make of a limited value.
void publishLimits(Ai::Run& run) {
    std::uint8_t& status = run.d.out.status;
    const std::uint8_t limits = status & LIMITS;
    if (isSensorFault(status) || limits == 0 || limits == CONSTANT)
        return;
    if (run.s.statusOpts & BAD_IF_LIMITED)
        status = limits;
    else if (run.s.statusOpts & UNCERTAIN_IF_LIMITED)
        status = UNCERTAIN | limits;
}

/// The limit alarms that OUT_ALM_SUM selects, as one discrete value.
void sumAlarms(Ai::Run& run) {
    AiDynamic& d = run.d;
    const std::uint8_t selection = run.s.outAlmSum;
    const auto selects = [selection](std::uint8_t bit, AlarmBit alarm) {
        return selection & bit ? alarm : 0;
    };
    const int alarms = selects(8, HI_HI_ALARM) | selects(4, HI_ALARM) | selects(2, LO_ALARM) |
                       selects(1, LO_LO_ALARM);
    const bool active = (run.s.alarmSum.current & alarms) != 0;
    d.preOutAlm = {d.pv.status, active};
    if (run.s.mode.actual == MAN)
        d.outAlm.status = GOOD | CONSTANT;
    else
        d.outAlm = {d.pv.status, active != ((run.s.invertOpts & INVERT_OUT_ALM) != 0)};
}

void Ai::run(Run& run) {
    AiStatic& s = run.s;
    AiDynamic& d = run.d;
    const auto [status, value] = selected(run);
    d.fieldVal.value = static_cast<float>(s.xdScale.fraction(value) * 100.0);
    // While the point fails, PV keeps what was measured for the filter. OUT goes with the point all
    // the same: a broken sensor may raise an alarm.
    const bool keepsPv = status < UNCERTAIN && s.pvFtime > 0;
    const float shown =
        filtered(keepsPv ? d.out.value : d.pv.value, linearised(s, value), s.pvFtime, run.dt());
    if (!keepsPv)
        d.pv.value = shown;
    if (isSetByHand(s, d)) {
        d.out.status = manualStatus(s.statusOpts);
    } else {
        publish(run);
        publishLimits(run);
        d.out.value = shown;
    }
    checkLimits(s, d, d.out.value, s.outScale);
    sumAlarms(run);
}

constexpr Registration kAi{
    .mnemonic = "AI",
    .purpose = "analog input",
    .ddItem = 0x800201D0,
    .profile = 0x0101,
    .blockClass = BlockClass::FBIo,
    .modes = OOS | MAN | AUTO,
    .alarmsDisabled = ALARMS,
    .numberOfParameters = 37,
};

} // namespace

constinit const BlockType kAiBlock = blockType<Ai>(kAi);
constinit const BlockType kEaiBlock = blockType<Ai>(
    enhanced(kAi, "EAI", "analog input with a discrete output for its limit alarms", 0x00020961));

} // namespace blocks
