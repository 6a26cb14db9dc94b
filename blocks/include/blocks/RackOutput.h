// What the blocks with one output point of the rack do alike.
//
// The setpoint comes from the operator, from the cascade input or from a remote host. When an input
// has been bad or asked for fault state for FSAFE_TIME, the block goes to LO and puts out its
// fault-state value where the options say so. The module keeps that value too and takes it when it
// starts again.
//
// A core derives from RackOutput<Core>, its areas from OutputStatic and OutputDynamic. It has
//
//     POINT                the kind of output
//     faultValue           the fault-state value of a static area
//     toModule             a setpoint as the module gets it; fromModule the way back
//     follow               the next setpoint on the way to a cascade's
//     inAuto               the next setpoint in Auto
//     FAILED_CASCADE       the status for the mode calculation of a cascade input that has been bad
//                          for too long, or 0 for its own
//     TRACKS_IN_LO         whether SP can follow PV in fault state
//     write                writes OUT to the module
//     notWritten           marks a value that did not reach it
//
// and where the module has to know the units of the values
//
//     bound                agrees them with the module of a new channel
//     sharesUnits          whether that worked; else nothing is written
#pragma once

#include <blocks/BlockType.h>
#include <blocks/Cascade.h>
#include <blocks/FBAccess.h>
#include <blocks/RackPoint.h>
#include <blocks/Resource.h>

namespace blocks {

struct OutputStatic : BlockStatic {
    bits16 ioOpts = 0;
    bits16 statusOpts = 0;
    be16 channel = 0;
    befloat fsafeTime = 0.0f;
    std::uint8_t shedOpt = 0;
};

/// Of Value and Simulation for floats or for discrete values.
template <class Value, class Simulation>
struct OutputDynamic : BlockDynamic {
    Value pv{BAD_OUT_OF_SERVICE, 0};
    Value sp{BAD_OUT_OF_SERVICE, 0};
    Value out{BAD_OUT_OF_SERVICE, 0};
    Simulation simulate{{0, 0}, {0, 0}, SIMULATION_DISABLED};
    Value readback{BAD_OUT_OF_SERVICE, 0};
    Value casIn{BAD_OUT_OF_SERVICE, 0};
    Value bkcalOut{BAD_OUT_OF_SERVICE, 0};
    Value rcasIn{BAD_OUT_OF_SERVICE, 0};
    Value rcasOut{BAD_OUT_OF_SERVICE, 0};

    be32 rcasShedTimer = 0;      ///< 1/32 ms since the last write of RCAS_IN
    befloat casFaultTime = 0.0f; ///< seconds for which the input has asked for fault state
    befloat rcasFaultTime = 0.0f;
    std::uint8_t previousActual = OOS;
};

template <class Core>
struct RackOutput {
    using Run = blocks::Run<Core>;
    using enum IoOptions::Option;
    static constexpr bool quietOutOfService = true;

    static void bound(Run&) {}
    static bool sharesUnits(const Run&) { return true; }

    // --- writes ----------------------------------------------------------------------------------

    /// The cascade input, with the announcements of its links.
    static FBWriteResult cascadeInput(BlockWrite& write) {
        return writeCascadeInput(write, Core::POINT, Run{write.block}.s.channel);
    }

    /// The module's fault-state value depends on more than one parameter: it is told after each.
    static void configureFaultState(const Run& run) {
        if (run.s.channel == 0)
            return;
        const std::uint8_t atRestart =
            (run.s.ioOpts & FAULT_VALUE_AT_RESTART) && Core::sharesUnits(run);
        HcWrConfig(run.s.channel, HC_FAULT_SELECT, atRestart);
        HcWrConfig(run.s.channel, HC_FAULT_VALUE, Core::toModule(run.s, Core::faultValue(run.s)));
    }
    static void written(Run& run, std::uint16_t relativeIndex) {
        const Parameter& parameter = *run.type.find(relativeIndex);
        if (parameter.name == names::CHANNEL) {
            Core::bound(run);
            claimPoint(run, Core::POINT, run.s.channel);
        }
        if (parameter.isStatic && relativeIndex >= COMMON_PARAMETERS)
            configureFaultState(run);
    }

    // --- starts ----------------------------------------------------------------------------------

    static void makerDefaults(Run& run) { run.s.shedOpt = 1; }
    static void powerUp(Run& run) {
        if (run.s.ioOpts & FAULT_VALUE_AT_RESTART) {
            run.d.sp.value = Core::faultValue(run.s);
            run.d.out.value = Core::toModule(run.s, run.d.sp.value);
        }
        rcas(run).restart();
    }
    static void remove(Run& run) { releasePoint(run.s.channel, Core::POINT.type); }
    static void rebind(Run& run) { rebindPoint(run.s.channel, Core::POINT.type); }
    static void putBack(Run& run) {
        if (run.s.channel != 0 && Core::sharesUnits(run))
            Core::write(run);
    }

    // --- mode ------------------------------------------------------------------------------------

    static auto rcas(Run& run) {
        return RemoteInput{
            run, RCAS, run.d.rcasIn, run.d.sp, run.d.rcasShedTimer, sRsPrmUsed.shedRcas};
    }

    static void before(Run& run) {
        rcas(run).age();
        if ((run.s.ioOpts & FAULT_VALUE_AT_RESTART) &&
            isFromBeforeRestart(run, run.type.indexOf(Core::POINT.cascadeInput)))
            run.d.casIn.value = Core::faultValue(run.s);
        auto& simulation = run.d.simulate;
        reclaimPoint(run, Core::POINT, run.s.channel);
        if (run.s.channel == 0)
            simulation.transducer.status = BAD_CONFIGURATION_ERROR;
        else if (simulation.enable != SIMULATION_ENABLED)
            simulation.simulate = simulation.transducer; // where a simulation would start
    }

    static void modeInput(Run& run) {
        auto& d = run.d;
        if (d.simulate.enable == SIMULATION_ENABLED)
            run.errors |= ERR_SIMULATE_ACTIVE;

        ModeCalcInput& input = d.modeInput;
        input.honoursFaultState = 1;
        input.shedOpt = run.s.shedOpt;

        const FaultStateDelay delay{run.s.fsafeTime, run.dt()};
        input.rcasIn = cascadeStatus(d.rcasIn.status, d.rcasOut.status);
        if (delay.waits(asksForFaultState(d.rcasIn.status), d.rcasFaultTime))
            input.rcasIn &= QUALITY;

        const std::uint8_t cascade = d.casIn.status;
        const bool fails = cascadeFails(cascade) || ((cascade & QUALITY) == 0 && ucInitPrm == 0);
        input.casIn = cascadeStatus(cascade, d.bkcalOut.status);
        if (delay.waits(fails, d.casFaultTime))
            input.casIn &= QUALITY;
        else if (fails && Core::FAILED_CASCADE)
            input.casIn = Core::FAILED_CASCADE;
    }

    static bool mayRun(Run& run) {
        if (run.s.ioOpts & TARGET_TO_MAN_AFTER_FAULT)
            targetManAfterFaultState(run, run.d.previousActual);
        return run.s.channel != 0 && run.s.shedOpt != 0;
    }

    static void outOfService(Run& run) {
        run.d.out.status = run.d.bkcalOut.status = BAD_OUT_OF_SERVICE;
        run.d.previousActual = OOS;
    }

    // --- the steps of the algorithm --------------------------------------------------------------

    static void readBack(Run& run) {
        auto& d = run.d;
        d.readback =
            d.simulate.enable == SIMULATION_ENABLED ? d.simulate.simulate : d.simulate.transducer;
        d.pv.status = d.readback.status;
        d.pv.value = Core::fromModule(run.s, d.readback.value);
    }

    static void answerCascades(Run& run) {
        auto& d = run.d;
        const bool cascadeAccepted = acceptsCascade(d.casIn.status);
        d.bkcalOut.status = answerCascade(run.s.mode, cascadeAccepted);
        d.rcasOut.status = answerRemote(run.s.mode, RCAS, acceptsCascade(d.rcasIn.status),
                                        cascadeAccepted, &d.bkcalOut.status);
    }

    /// The setpoint in fault state. It may already follow what the block will follow afterwards, as
    /// long as that works.
    static void selectFaultSetpoint(Run& run) {
        auto& d = run.d;
        const std::uint16_t options = run.s.ioOpts;
        const std::uint8_t target = run.s.mode.target;
        run.errors |= ERR_LOCAL_OVERRIDE;
        d.sp.status = GOOD_CASCADE;
        if (options & FAULT_STATE_TO_VALUE)
            d.sp.value = Core::faultValue(run.s);
        else if (Core::TRACKS_IN_LO && (options & SP_TRACKS_PV_IN_LO))
            d.sp.value = d.pv.value;
        const auto& followed = target & CAS ? d.casIn : d.rcasIn;
        if ((options & SP_TRACKS_RETAINED_TARGET) && (target & AUTO) && (target & (CAS | RCAS)) &&
            followed.status >= UNCERTAIN)
            d.sp = followed;
        d.bkcalOut.status = d.rcasOut.status = faultStateAnswer(run.s.statusOpts);
    }

    static void selectSetpoint(Run& run) {
        auto& d = run.d;
        const auto follow = [&](const auto& input, auto& answer) {
            d.sp.status = input.status;
            d.sp.value = Core::follow(run, input.value);
            answer.status = GOOD_CASCADE;
        };
        const std::uint8_t actual = run.s.mode.actual;
        if (actual == CAS) {
            follow(d.casIn, d.bkcalOut);
        } else if (actual == RCAS) {
            follow(d.rcasIn, d.rcasOut);
        } else if (actual == AUTO || actual == MAN) {
            d.sp.status = GOOD_CASCADE | (d.sp.status & LIMITS);
            if (actual == AUTO)
                d.sp.value = Core::inAuto(run);
            else if (run.s.ioOpts & SP_TRACKS_PV_IN_MAN)
                d.sp.value = d.pv.value;
        } else {
            selectFaultSetpoint(run);
        }
    }

    static void backCalculate(Run& run) {
        auto& d = run.d;
        std::uint8_t limits = d.sp.status & LIMITS;
        d.rcasOut.value = d.bkcalOut.value = d.sp.value;
        if (run.s.ioOpts & PV_FOR_BKCAL_OUT) {
            const std::uint8_t status = d.readback.status;
            d.bkcalOut.value = d.pv.value;
            limits |= status & LIMITS;
            if ((status & QUALITY) == 0) {
                const bool tells =
                    isSensorFault(status) && (run.s.statusOpts & PROPAGATE_FAULT_BACKWARD);
                d.bkcalOut.status = tells ? status : status & (QUALITY | LIMITS);
            }
        }
        for (std::uint8_t* status : {&d.bkcalOut.status, &d.rcasOut.status})
            *status = static_cast<std::uint8_t>((*status & WITHOUT_LIMITS) | limits);
    }

    /// In fault state the fault-state value goes out, whatever the setpoint follows meanwhile.
    /// Without one, what was put out by hand stays.
    static void putOut(Run& run) {
        auto& d = run.d;
        const ModeBlock& mode = run.s.mode;
        d.out.status = GOOD_CASCADE;
        if (mode.actual == LO && (run.s.ioOpts & FAULT_STATE_TO_VALUE))
            d.out.value = Core::toModule(run.s, Core::faultValue(run.s));
        else if (mode.actual != MAN && !(mode.target & MAN))
            d.out.value = Core::toModule(run.s, d.sp.value);
    }

    static void run(Run& run) {
        readBack(run);
        answerCascades(run);
        // The setpoint goes back upstream: one that is no number would come round again for good.
        const auto before = run.d.sp.value;
        selectSetpoint(run);
        if (!isNumber(run.d.sp.value))
            run.d.sp = {BAD, before};
        backCalculate(run);
        putOut(run);
        run.d.previousActual = run.s.mode.actual;
    }

    /// Writes the output in every mode. What reached the module is read back in the next execution.
    static void after(Run& run) {
        if (run.s.channel == 0)
            return;
        switch (Core::sharesUnits(run) ? Core::write(run) : HC_NOT_ALLOWED) {
        case HC_DONE:
            run.d.simulate.transducer = run.d.out;
            break;
        case HC_FAULTY:
            run.errors |= ERR_OUTPUT_FAILURE;
            Core::notWritten(run, BAD_DEVICE_FAILURE);
            break;
        default:
            run.errors |= ERR_CONFIGURATION;
            Core::notWritten(run, BAD_CONFIGURATION_ERROR);
        }
    }
};

} // namespace blocks
