// The rack's I/O points, as function blocks reach them.
//
// A block names its point by the parameter CHANNEL (rackio/IoTypes.h). It binds the point once,
// when CHANNEL is written, and then exchanges values with the blocks' image of the rack in every
// execution. The module scan moves them between the image and the modules. A number that ends in 9
// names a whole group of points.
//
// A channel number may come from a host: every service checks it. 0 stands for no channel and is
// the caller's to keep away, because as a number it would name a point.
#pragma once

#include <blocks/Fields.h>
#include <rackio/Clients.h>
#include <rackio/LadderRecords.h>

namespace blocks {

/// The kind of channel that a block asks for.
enum class HcChannelType : std::uint8_t {
    Ao = 0,
    Ai = 1,
    Do = 2,
    Di = 3,
    Pulse = 4,
    Temperature = 5,
    Hart = 6,
};

enum HcResult : std::uint8_t {
    HC_DONE = 0,
    HC_REFUSED = 1,     ///< the module, its type, the point or the value does not fit, or is taken
    HC_POINT_HELD = 2,  ///< the blocks must not write the point now
    HC_FAULTY = 4,      ///< the point does not work, or the value is none that it can take
    HC_NO_MODULE = 6,   ///< no such channel, or no module declared there, or no such item
    HC_NOT_ALLOWED = 9, ///< the module has no such channel, or the blocks' scan is stopped
};

// --- values --------------------------------------------------------------------------------------

/// Reads the point: HC_DONE, or HC_FAULTY with a bad status from the module, or HC_NOT_ALLOWED with
/// the record untouched.
HcResult RdAi(FloatStatus& value, std::uint16_t channel);
HcResult RdDi(DiscreteStatus& value, std::uint16_t channel);

/// Puts the value into the image, from which the next scan writes the module: HC_DONE, HC_FAULTY or
/// HC_NOT_ALLOWED. An analog value is in the channel's units (mA or V) and limited to what the
/// module can give; one that is no number leaves the output as it is and answers HC_FAULTY.
HcResult WrAo(const FloatStatus& value, std::uint16_t channel);
HcResult WrDo(const DiscreteStatus& value, std::uint16_t channel);

/// What a pulse channel counted since it was read last.
struct PulseCount {
    std::uint8_t status;
    float pulses;
    float untimed;      ///< those of them that came while nobody read the module's counter
    float milliseconds; ///< over which the others were counted; 0: not since the last reading
};

/// The same for as many values as the channel names points: one, or all of its group. Eight values
/// fit every group, as far as both go. Those of an 8AI or 4AO group are in percent of 4 to 20 mA.
HcResult HcConvIn(std::uint16_t channel, std::span<FloatStatus> values);
HcResult HcConvIn(std::uint16_t channel, std::span<DiscreteStatus> values);
HcResult HcConvIn(std::uint16_t channel, std::span<PulseCount> values);
HcResult HcConvOut(std::uint16_t channel, std::span<const FloatStatus> values);
HcResult HcConvOut(std::uint16_t channel, std::span<const DiscreteStatus> values);

// --- binding -------------------------------------------------------------------------------------

/// What becomes of a point. Of a whole group other numbers bind the points of that mask.
enum HcBinding : std::uint8_t { RELEASE = 0, BIND = 1, BIND_ALL = 0xFF };

/// Binds the point to the calling block or releases it. Anything but HC_DONE is a refusal that
/// changed nothing.
HcResult HcChkCh(std::uint16_t channel, HcChannelType type, std::uint8_t binding);

// --- the module's configuration of a point -------------------------------------------------------

/// A type of module has those items that mean something to it.
enum HcItem : std::uint8_t {
    HC_POINTS_IN_USE = 0,
    HC_TRANSDUCER = 1,   ///< the points that a TEMP or TBH block is bound to
    HC_FAULT_VALUE = 2,  ///< what an output takes in fault state: befloat in the channel's units,
                         ///< limited like an output, or a byte, 0 off
    HC_FAULT_SELECT = 3, ///< a byte, 1 when the output takes it at a restart
    HC_HELD = 4,
    HC_UNITS = 7, ///< be16, an FF unit code: 1211 mA or 1240 V, in a whole group 1342 percent
    HC_OUTPUT = 9,
    HC_CONFIGURING = 10,      ///< a byte, 1 while that block is out of service
    HC_TRANSDUCER_BLOCK = 11, ///< a byte, its slot, 100 none

    // Of a temperature module.
    HC_FIRST_HALF = 5, ///< TempChannels, of which 0 to 3 go to the module or are read back
    HC_SECOND_HALF = 6,
    HC_DIFFERS = 8,       ///< a byte, not 0 while the module has another configuration
    HC_CONFIGURABLE = 12, ///< the points that no input block has taken

    // Of a HART loop, as rackio/HartImage.h has them.
    HC_REQUESTS = 13, ///< be32; a write adds to them
    HC_VARIABLE_CODES = 14,
    HC_SAFE_BEHAVIOUR = 15,
    HC_COMMAND_STATUS = 16,
    HC_COMMAND = 17, ///< the frame is written, the answer read
    HC_COUNTERS = 18,
    HC_MESSAGE = 19,
};

/// The channels of a temperature module as its TEMP block has them.
struct TempChannels {
    std::array<Scale, 8> ranges;
    std::array<std::uint8_t, 8> connections;
    std::array<std::uint8_t, 8> sensors;

    SConfigTemp forModule(std::size_t channel) const;
};

/// HC_DONE, also when nobody has registered the slot and nothing was written; or HC_REFUSED,
/// HC_POINT_HELD or HC_NO_MODULE. An item has a value for each point of a whole group; where a
/// point's is a byte, the group's is a byte with a bit for each.
HcResult HcWrConfig(std::uint16_t channel, HcItem item, std::span<const std::uint8_t> data);
/// HC_DONE with the item in `room`, or HC_NO_MODULE.
HcResult HcRdConfig(std::uint16_t channel, HcItem item, std::span<std::uint8_t> room);

template <typename T>
HcResult HcWrConfig(std::uint16_t channel, HcItem item, const T& value)
    requires(alignof(T) == 1 && std::is_trivially_copyable_v<T>)
{
    return HcWrConfig(channel, item, memoryOf(value));
}

// --- modules -------------------------------------------------------------------------------------

/// Declares the module that the blocks expect in the slot, with its default configuration; type
/// IO_NONE takes it away. False when the rack's configuration refuses it.
bool HcSetModule(std::uint8_t rack, std::uint8_t slot, std::uint8_t type);

/// Reads all modules of the blocks into the image at once, past the module scan.
void HcInOutScan();

/// The blocks' modules that do not work.
struct ModuleFailures {
    std::array<bits16, IO_RACKS / 4> modules; ///< for each four racks, bit rack % 4 x 4 + slot
    bool inputs;                              ///< there are some with inputs
    bool outputs;
};
ModuleFailures HcGetModStatus();

/// Not 0: the blocks' scan is stopped, and no point can be read or written.
extern std::uint8_t ucStopScanningIO;

/// The registration of channels and points is logged.
extern bool DBG_BLOCKS_MIOCFG;

} // namespace blocks
