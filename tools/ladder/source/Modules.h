// The analog, HART, temperature and pulse modules of a project:
//
//     module 0.0 8AI scale=0..200        # rack.slot, type, and settings of all its channels
//     channel 3 signal=0-10V             # of one channel of the module before
#pragma once

#include "Link.h"
#include <1131/ModuleFormats.h>
#include <backplane/Rack.h>

#include <istream>
#include <map>

namespace host {

/// Each type of module takes some of these.
struct ChannelSettings {
    std::uint8_t signal = 0; ///< range code
    std::optional<ladder::formats::Scale> scale;
    ladder::formats::Behaviour behaviour = ladder::formats::KEEP_LAST;
    float safe = 0;
    std::uint8_t loopBehaviour = 1; ///< the safe behaviour of a HART output
    std::vector<std::uint8_t> variables;
    std::uint8_t sensor = 3, damping = 0; ///< Pt100
    std::uint8_t burnout = 1;             ///< 1: a broken sensor reads high; 0: low
    std::optional<std::uint8_t> unit;     ///< else that of the sensor's limits
    std::optional<std::uint8_t> connection;
    std::uint32_t low = 0, high = 0, factor = 1000;
};

struct RackModule {
    backplane::ModuleType type;
    int line; ///< that names it
    std::vector<ChannelSettings> channels;
};

struct RackModules {
    std::map<std::uint16_t, RackModule> byCode; ///< rack x 1000 + slot x 100
    std::optional<std::uint16_t> last;          ///< that the text has named
    /// Likewise, those that the project's digital points need.
    std::map<std::uint16_t, backplane::ModuleType> digital;
};

/// Take the words behind "module" and "channel".
void parseModule(std::istream& words, int line, RackModules& modules);
void parseChannel(std::istream& words, RackModules& modules);
/// Refuses a unit in which the channel's sensor does not measure.
void checkUnits(const RackModules& modules);
bool hasOutputs(const RackModule& module);
/// The kind of rack and the modules, in a download.
void sendModules(Link& link, const RackModules& modules);
/// For each type, its settings.
std::string explainModules();

} // namespace host
