// The modules of a project as the configuration tool sends them: one general command for each
// family.
//
// A family's bytes are a count and that many records. Those of the local analog, the temperature
// and the pulse modules are one stream that is cut into blocks anywhere; the others are sent in
// whole records. Module codes are rack x 1000 + slot x 100.
#pragma once

#include <Platform/Records.h>

#include <cstddef>
#include <cstdint>

namespace ladder::formats {

/// Of a stream in one command, behind the code. Only its last block may be shorter.
inline constexpr std::size_t STREAM_BLOCK = 949;

/// What the ends of a channel's signal stand for.
struct Scale {
    lefloat E0, E100;
};

// The stream of the local analog modules begins with the count and the codes of the input modules,
// then those of the output modules. The records follow in the same order.

struct AnalogIn {
    le16 ranges; ///< two bits for each channel
    Scale scale[8];
};
struct AnalogOut {
    std::uint8_t ranges;
    Scale scale[4];
};

struct RemoteIn {
    le16 code;
    struct {
        std::uint8_t range;
        Scale scale;
    } channel[8];
};

/// What a remote output does in safe mode, and when it hears no controller.
enum Behaviour : std::uint8_t { GO_LOW = 1, GO_HIGH = 2, KEEP_LAST = 3, TAKE_SAFE_VALUE = 4 };
struct RemoteOut {
    le16 code;
    struct {
        std::uint8_t behaviour, range;
        Scale scale;
        lefloat safe;
    } channel[8];
};

struct HartIn {
    le16 code;
    std::uint8_t variables[8][8]; ///< codes for each channel; 250 is none
};
struct HartOut : HartIn {
    std::uint8_t safeBehaviour[8];
};
/// The longer format of both, which only the length of its commands tells.
template <typename Hart>
struct WithScales : Hart {
    Scale scale[8];
};
inline constexpr std::size_t MOST_WITH_SCALES = 7; ///< records in a command

struct Temperature {
    le16 code;
    struct {
        std::uint8_t damping, sensor, connection, burnout, unit;
        Scale range;
    } channel[8];
};

struct Pulse {
    le16 code;
    struct {
        le32 HI, LO, P;
    } channel[16];
};

static_assert(sizeof(AnalogIn) == 66 && sizeof(AnalogOut) == 33);
static_assert(sizeof(RemoteIn) == 74 && sizeof(RemoteOut) == 114);
static_assert(sizeof(WithScales<HartIn>) == 130 && sizeof(WithScales<HartOut>) == 138);
static_assert(sizeof(Temperature) == 106 && sizeof(Pulse) == 194);

} // namespace ladder::formats
