// The rack's I/O points, as function blocks reach them.
//
// A block names its point by the parameter CHANNEL (rackio/IoTypes.h). It binds the point once,
// when CHANNEL is written, and then exchanges values with the blocks' image of the rack in every
// execution. The module scan moves them between the image and the modules.
//
// A channel number may come from a host: every service checks it. 0 stands for no channel and is
// the caller's to keep away, because as a number it would name a point.
#pragma once

#include <blocks/Fields.h>

#include <rackio/Clients.h>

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
    HC_FAULTY = 4,      ///< the point does not work, or the value is none that it can take
    HC_NO_MODULE = 6,   ///< no such channel, or no module declared there, or no such item
    HC_NOT_ALLOWED = 9, ///< the module has no such channel, or the blocks' scan is stopped
};

// --- values ---

/// Reads the point: HC_DONE, or HC_FAULTY with a bad status from the module, or HC_NOT_ALLOWED with
/// the record untouched.
std::uint8_t RdAi(FloatStatus& value, std::uint16_t channel);
std::uint8_t RdDi(DiscreteStatus& value, std::uint16_t channel);

/// Puts the value into the image, from which the next scan writes the module: HC_DONE, HC_FAULTY or
/// HC_NOT_ALLOWED. An analog value is in the channel's units (mA or V) and limited to what the
/// module can give; one that is no number leaves the output as it is and answers HC_FAULTY.
std::uint8_t WrAo(const FloatStatus& value, std::uint16_t channel);
std::uint8_t WrDo(const DiscreteStatus& value, std::uint16_t channel);

// --- binding ---

/// Binds the point to the calling block (1; for a whole group a mask of its points) or releases it
/// (0). Anything but HC_DONE is a refusal that changed nothing.
std::uint8_t HcChkCh(std::uint16_t channel, HcChannelType type, std::uint8_t value);

// --- the module's configuration of a point ---

/// Items of the analog and discrete modules. The temperature and HART modules add their own.
enum HcItem : std::uint8_t {
    HC_POINTS_IN_USE = 0,
    HC_FAULT_VALUE = 2,  ///< what an output takes in fault state: befloat in the channel's units,
                         ///< limited like an output, or a byte, 0 off
    HC_FAULT_SELECT = 3, ///< a byte, 1 when the output takes it at a restart
    HC_HELD = 4,
    HC_UNITS = 7, ///< be16, an FF unit code: 1211 mA or 1240 V for a single point
    HC_OUTPUT = 9,
    HC_TEMP_BLOCK = 11, ///< a byte, the slot of the TEMP block that serves the module, 100 none
};

/// HC_DONE, also when the blocks have not registered the slot and nothing was written; or
/// HC_REFUSED, or HC_NO_MODULE.
std::uint8_t HcWrConfig(std::uint16_t channel, std::uint8_t item,
                        std::span<const std::uint8_t> data);
/// HC_DONE with the item in `room`, or HC_NO_MODULE.
std::uint8_t HcRdConfig(std::uint16_t channel, std::uint8_t item, std::span<std::uint8_t> room);

template <typename T>
std::uint8_t HcWrConfig(std::uint16_t channel, std::uint8_t item,
                        const T& value) requires(alignof(T) == 1 &&
                                                 std::is_trivially_copyable_v<T>) {
    return HcWrConfig(channel, item,
                      std::span{reinterpret_cast<const std::uint8_t*>(&value), sizeof value});
}

// --- the agreement with the HC block about changes of the configuration ---
// ucHcBlkOnline (rackio/Clients.h): the HC block runs on the active configuration.

/// Not 0: the registration of channels and points is logged.
extern std::uint8_t DBG_BLOCKS_MIOCFG;

/// Set by an I/O block whose binding changed during a download; the HC block takes it up.
extern std::uint8_t ucFBlkChangeIO;
/// Set by the HC block: every output block claims its points anew in each execution.
extern std::uint8_t ucHcBlkChangeIO;
