// The analog output: a setpoint in the units of the process, limited in its speed and range,
// converted to the transducer's range and written to a point of the rack.

#include <blocks/RackOutput.h>
#include <blocks/Types.h>

namespace blocks {

namespace {

using namespace names;

// Gives RackOutput what is particular to an analog point: the conversion between process units and
// module units, the speed and limits of the setpoint, and the write to the channel. toModule and
// fromModule undo each other by way of a fraction of the range. In Auto the ramp in the dynamic
// area carries the setpoint from one execution to the next, so whatever sets the setpoint anew has
// to start the ramp again. bound() notes whether the module took the units of XD_SCALE, and
// beginWherePointIs relies on that before it takes over a value read from the module.
struct AoStatic : OutputStatic {
    Scale pvScale = PERCENT_SCALE;
    Scale xdScale = PERCENT_SCALE;
    befloat spRateDn = INFINITE;
    befloat spRateUp = INFINITE;
    befloat spHiLim = 100.0f;
    befloat spLoLim = 0.0f;
    befloat fsafeVal = 0.0f;
};

struct AoDynamic : OutputDynamic<FloatStatus, FloatSimulation> {
    SetpointRamp ramp;             ///< the setpoint in Auto
    std::uint8_t unitsRefused = 0; ///< the module does not know the units of XD_SCALE
};

using AoBlock = BlockOf<AoStatic, AoDynamic>;

// --- writes --------------------------------------------------------------------------------------

FBWriteResult writeSetpoint(BlockWrite& write) {
    AoBlock ao{write.block};
    const FBWriteResult result = rules::valueRecord(write, AUTO, ao.s.spLoLim, ao.s.spHiLim);
    if (result == WRITE_DONE && (ao.s.mode.target & OOS)) // it may not execute there
        ao.d.ramp.start(ao.d.sp.value);
    return result;
}

FBWriteResult writeXdScale(BlockWrite& write) {
    AoBlock ao{write.block};
    const FBWriteResult result = writeTransducerScale(write, ao.s.channel);
    // The refusal was for the units that stood there before. It is dropped once they may have been
    // replaced, and bound() sets it again from the module's answer. A write that fails leaves it
    // as it was.
    if (result == WRITE_DONE && (write.subindex == 3 || write.subindex == SUB_WHOLE))
        ao.d.unitsRefused = 0;
    return result;
}

// --- the block -----------------------------------------------------------------------------------

struct Ao : RackOutput<Ao> {
    using Static = AoStatic;
    using Dynamic = AoDynamic;
    using Run = blocks::Run<Ao>;
    static constexpr OutputPoint POINT{"Ao", HcChannelType::Ao, CAS_IN};
    static constexpr std::uint8_t FAILED_CASCADE = BAD_NO_COMMUNICATION_LAST_USABLE;
    static constexpr bool TRACKS_IN_LO = true;

    // The setpoint limits and the fault-state value are checked against PV_SCALE because they are
    // in process units, but OUT against XD_SCALE because it is already in those of the module.
    static constexpr Parameter parameters[] = {
        parameter<&AoDynamic::pv>(PV, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&AoDynamic::sp>(SP, writeSetpoint, VIEW_1 | VIEW_3),
        parameter<&AoDynamic::out>(OUT, rules::outputWithin<&AoStatic::xdScale>, VIEW_1 | VIEW_3)
            .as(Role::Output),
        parameter<&AoDynamic::simulate>(SIMULATE, rules::simulation),
        parameter<&AoStatic::pvScale>(PV_SCALE, rules::scale<OOS>, VIEW_2),
        parameter<&AoStatic::xdScale>(XD_SCALE, writeXdScale, VIEW_2),
        kGrantDeny,
        parameter<&AoStatic::ioOpts>(IO_OPTS, rules::whileTargetOos<rules::masked<0x03FA>>, VIEW_4),
        parameter<&AoStatic::statusOpts>(
            STATUS_OPTS, rules::whileTargetOos<rules::masked<PROPAGATE_FAULT_BACKWARD>>, VIEW_4),
        parameter<&AoDynamic::readback>(READBACK, rules::readOnly, VIEW_1 | VIEW_3),
        parameter<&AoDynamic::casIn>(CAS_IN, cascadeInput, VIEW_1 | VIEW_3).as(Role::Input),
        parameter<&AoStatic::spRateDn>(SP_RATE_DN, rules::notNegative, VIEW_4),
        parameter<&AoStatic::spRateUp>(SP_RATE_UP, rules::notNegative, VIEW_4),
        parameter<&AoStatic::spHiLim>(SP_HI_LIM, rules::within<&AoStatic::pvScale>, VIEW_2),
        parameter<&AoStatic::spLoLim>(SP_LO_LIM, rules::within<&AoStatic::pvScale>, VIEW_2),
        parameter<&AoStatic::channel>(CHANNEL, pointChannel<HcChannelType::Ao>, VIEW_4),
        parameter<&AoStatic::fsafeTime>(FSAFE_TIME, rules::notNegative, VIEW_4),
        parameter<&AoStatic::fsafeVal>(FSAFE_VAL, rules::within<&AoStatic::pvScale>, VIEW_4),
        parameter<&AoDynamic::bkcalOut>(BKCAL_OUT, rules::readOnly, VIEW_3).as(Role::Output),
        parameter<&AoDynamic::rcasIn>(RCAS_IN, rules::timedRemoteInput<&AoDynamic::rcasShedTimer>,
                                      VIEW_3),
        parameter<&AoStatic::shedOpt>(SHED_OPT, rules::range<0, 8>, VIEW_4),
        parameter<&AoDynamic::rcasOut>(RCAS_OUT, rules::readOnly, VIEW_3),
        kUpdateEvent,
        kBlockAlarm,
    };

    static float faultValue(const AoStatic& s) { return s.fsafeVal; }

    // With PV_SCALE 0 to 200 and XD_SCALE 4 to 20, a setpoint of 50 is the fraction 0.25 and gives
    // 8. With INCREASE_TO_CLOSE the fraction becomes 0.75 and gives 16.
    static befloat toModule(const AoStatic& s, float setpoint) {
        const float fraction = s.pvScale.fraction(setpoint);
        return s.xdScale.value(s.ioOpts & INCREASE_TO_CLOSE ? 1 - fraction : fraction);
    }
    // The same reversal undoes that of toModule, as 1 - (1 - f) is f: with INCREASE_TO_CLOSE, 16
    // on a range of 4 to 20 is 0.75, turned to 0.25, which is 50 on 0 to 200.
    static float fromModule(const AoStatic& s, float value) {
        const float fraction = s.xdScale.fraction(value);
        return s.pvScale.value(s.ioOpts & INCREASE_TO_CLOSE ? 1 - fraction : fraction);
    }

    /// A restart with the fault-state value is where the setpoint goes on from.
    static void powerUp(Run& run) {
        // Has to come first, so that the ramp starts from the setpoint that this step leaves
        // behind.
        RackOutput::powerUp(run);
        if (run.s.ioOpts & FAULT_VALUE_AT_RESTART)
            run.d.ramp.start(run.d.sp.value);
    }

    /// A new valve begins where its point is, and what drives it follows it there. It goes on to
    /// the setpoint, or in Man to the output, that it has been given. In Auto it always does.
    static void beginWherePointIs(Run& run) {
        // The limit bits are masked off, so the status counts as out of service whatever limits it
        // carries.
        const bool isNew = (run.d.sp.status & WITHOUT_LIMITS) == BAD_OUT_OF_SERVICE;
        const std::uint8_t target = run.s.mode.target;
        // CAS is tested first, so a target with both CAS and AUTO counts as not given. In Man an
        // output of 0 counts as not given, and any other value is kept.
        const bool isGiven = target & CAS ? false : target & AUTO || run.d.out.value != 0;
        befloat present;
        if (!isNew || isGiven || run.s.channel == 0 || !sharesUnits(run) ||
            HcRdConfig(run.s.channel, HC_OUTPUT, memoryOf(present)) != HC_DONE)
            return;
        constexpr float ONE_STEP = 0.001f; // of the module's converter
        // The tolerance is a part of the span: on 4 to 20 it is 0.016, so readings from 3.984 to
        // 20.016 are taken over. One further out leaves setpoint and output untouched.
        const float fraction = run.s.xdScale.fraction(present);
        if (fraction < -ONE_STEP || fraction > 1 + ONE_STEP)
            return;
        // A setpoint other than 0 has been given by someone and stays. Output and readback get the
        // point's value all the same.
        if (run.d.sp.value == 0)
            run.d.sp.value = fromModule(run.s, present);
        run.d.out = run.d.simulate.transducer = {GOOD_CASCADE, present};
    }
    static void before(Run& run) {
        // Runs ahead of the common step, which so already finds the point's value in the output.
        beginWherePointIs(run);
        RackOutput::before(run);
    }

    static SetpointRates rates(const Run& run) { return {run.s.spRateUp, run.s.spRateDn}; }
    static float follow(const Run& run, float wanted) {
        // What is not a number gives no direction to move in, so it is passed on unchanged and
        // does not enter the rate calculation.
        return isNumber(wanted) ? rates(run).approach(run.d.sp.value, wanted, run.dt()) : wanted;
    }
    static float inAuto(Run& run) {
        SetpointRamp& ramp = run.d.ramp;
        // On the first execution in Auto the ramp may still hold a value from an earlier stay, so
        // it begins again at the present setpoint.
        if (run.d.previousActual != AUTO)
            ramp.start(run.d.sp.value);
        const float next = ramp.next(run.d.sp.value, rates(run), run.dt());
        const float low = run.s.spLoLim;
        const float high = run.s.spHiLim;
        // The limited value is also stored in the ramp, which therefore cannot run on behind a
        // limit. With limits of 0 and 100, a step to 103 returns and stores 100, and a lower
        // setpoint then takes effect from 100.
        return ramp.value = next > high ? high : next < low ? low : next;
    }

    /// The module works in the units of the scale.
    static void bound(Run& run) {
        // Without a channel the module is not asked and nothing counts as refused. Otherwise the
        // flag is set anew from each answer, so a module that accepts the units later clears it.
        run.d.unitsRefused = run.s.channel != 0 &&
                             HcWrConfig(run.s.channel, HC_UNITS, run.s.xdScale.units) != HC_DONE;
    }
    static bool sharesUnits(const Run& run) { return !run.d.unitsRefused; }

    static HcResult write(const Run& run) { return WrAo(run.d.out, run.s.channel); }
    /// The readback tells the blocks upstream, which otherwise wind up.
    static void notWritten(Run& run, std::uint8_t status) {
        // The values stay as they are and only the two statuses change, so output and readback
        // report the same failure.
        run.d.out.status = run.d.simulate.transducer.status = status;
    }
};

} // namespace

constinit const BlockType kAoBlock = blockType<Ao>({
    .mnemonic = "AO",
    .purpose = "analog output",
    .ddItem = 0x800201F0,
    .profile = 0x0102,
    .blockClass = BlockClass::FBIo,
    .modes = OOS | MAN | AUTO | CAS | RCAS,
});
// The 24 rows of the table and the seven counted ahead of them make 31. A row added or dropped
// stops the build here.
static_assert(7 + std::size(Ao::parameters) == 31);

} // namespace blocks
