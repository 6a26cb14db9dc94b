// What the blocks with one input point of the rack do alike.
//
// A core derives from RackInput<Core>, names the point's kind as POINT and reads it with `read`.
// Its areas have the members channel and statusOpts, and simulate, fieldVal, pv and out.
#pragma once

#include <blocks/BlockType.h>
#include <blocks/ModeCalc.h>
#include <blocks/RackPoint.h>

namespace blocks {

template <class Core>
struct RackInput {
    static constexpr bool quietOutOfService = true;

    /// Reads the point, in every mode, into the transducer part of the simulation record.
    static void before(Run<Core>& run) {
        auto& transducer = run.d.simulate.transducer;
        if (run.s.channel == 0) {
            transducer.status = BAD_CONFIGURATION_ERROR;
            return;
        }
        switch (Core::read(transducer, run.s.channel)) {
        case HC_DONE:
            break;
        case HC_FAULTY:
            run.errors |= ERR_INPUT_FAILURE;
            break;
        default:
            run.errors |= ERR_CONFIGURATION;
            transducer.status = BAD_CONFIGURATION_ERROR;
        }
    }

    /// What the block works from: the simulated value while simulation is on, else the point's.
    static const auto& selected(const Run<Core>& run) {
        const auto& simulation = run.d.simulate;
        return simulation.enable == SIMULATION_ENABLED ? simulation.simulate
                                                       : simulation.transducer;
    }

    static void modeInput(Run<Core>& run) {
        if (run.d.simulate.enable == SIMULATION_ENABLED)
            run.errors |= ERR_SIMULATE_ACTIVE;
        run.d.out.status = run.d.fieldVal.status = run.d.pv.status =
            selected(run).status & (QUALITY | LIMITS);
    }

    /// The output in Auto: PV with the whole status of the point. A broken sensor is an input
    /// failure, of which the options may tell the blocks downstream more.
    static void publish(Run<Core>& run) {
        const std::uint8_t status = selected(run).status;
        run.d.out.status = status;
        run.d.out.value = run.d.pv.value;
        if (!isSensorFault(status))
            return;
        run.errors |= ERR_INPUT_FAILURE;
        if (run.s.statusOpts & PROPAGATE_FAULT_FORWARD)
            run.d.fieldVal.status = run.d.pv.status = status;
    }

    static void outOfService(Run<Core>& run) { run.d.out.status = BAD_OUT_OF_SERVICE; }
    static void remove(Run<Core>& run) { releasePoint(run.s.channel, Core::POINT); }
    static void rebind(Run<Core>& run) { rebindPoint(run.s.channel, Core::POINT); }
};

} // namespace blocks
