// The rack point of an I/O block: bound when CHANNEL is written, given back when CHANNEL is 0 again
// or the block is deleted.
#pragma once

#include <blocks/ChannelServices.h>
#include <blocks/Write.h>

/// The IOType that the blocks declared for the channel's slot; IO_NONE without a channel.
std::uint8_t moduleType(std::uint16_t channel);

/// CHANNEL of a block with one point. `wholeGroup` is the answer to a channel that names a group.
std::uint8_t bindPoint(BlockWrite& write, HcChannelType type, FBWriteResult wholeGroup);
template <HcChannelType Type, FBWriteResult WholeGroup = WRITE_BAD_INDEX>
std::uint8_t pointChannel(BlockWrite& write) {
    return bindPoint(write, Type, WholeGroup);
}
/// What a block's `remove` answers.
std::uint8_t releasePoint(std::uint16_t channel, HcChannelType type);

/// XD_SCALE while the target is OOS. Its units are the module's too: the module has to accept them.
std::uint8_t writeTransducerScale(BlockWrite& write, std::uint16_t channel);

// --- output points: the blocks hold one in the I/O server while its block's cascade input is
// linked

/// The output of a block type.
struct OutputPoint {
    const char* name; ///< as log lines have it
    HcChannelType type;
    ParameterName cascadeInput;
};

/// Claims the point when the cascade input is linked.
void claimPoint(const Block& block, const OutputPoint& point, std::uint16_t channel);
/// The cascade input, with the announcements of its links.
std::uint8_t writeCascadeInput(BlockWrite& write, const OutputPoint& point, std::uint16_t channel);

// --- input points

// STATUS_OPTS
inline constexpr std::uint16_t PROPAGATE_FAULT_FORWARD = 1 << 3;
inline constexpr std::uint16_t UNCERTAIN_IF_MAN = 1 << 8;

/// A status by which the module says that the point or its sensor is broken.
constexpr bool isSensorFault(std::uint8_t status) {
    const std::uint8_t reason = status & WITHOUT_LIMITS;
    return reason == BAD_DEVICE_FAILURE || reason == BAD_SENSOR_FAILURE;
}

/// Reads an input block's point, in every mode, into the transducer part of its simulation record.
template <class Run, class Simulation, class Value>
void readPoint(Run& run, Simulation& simulation,
               std::uint8_t (*read)(Value& value, std::uint16_t channel)) {
    if (run.s.channel == 0) {
        simulation.transducer.status = BAD_CONFIGURATION_ERROR;
        return;
    }
    const std::uint8_t result = read(simulation.transducer, run.s.channel);
    if (result == HC_NOT_ALLOWED) {
        simulation.transducer.status = BAD_CONFIGURATION_ERROR;
        run.errors |= ERR_CONFIGURATION;
    } else if (result != HC_DONE) {
        run.errors |= ERR_INPUT_FAILURE;
    }
}

/// What an input block works from: the simulated value while simulation is on, else the point's.
template <class Simulation>
auto& selected(Simulation& simulation) {
    return simulation.enable == SIMULATION_ENABLED ? simulation.simulate : simulation.transducer;
}
