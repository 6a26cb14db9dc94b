// The data types of block parameters.
//
// A parameter lies in a block's area exactly as it travels on the wire: big-endian, packed, bit
// strings in wire bit order. The field types convert, so a block's algorithm works with plain
// values while reading a parameter, writing it, linking it and mirroring it copy bytes.
//
// An FF bit string numbers its bits from the left of the wire; here bit n is the value 1 << n.
#pragma once

#include <Platform/Records.h>

#include <array>
#include <cstdint>
#include <limits>
#include <string_view>

namespace blocks {

/// For what a block keeps beside its parameters, where single precision is too little.
using bedouble = records::Field<double, std::endian::big>;

inline constexpr auto kReversedOctets = [] {
    std::array<std::uint8_t, 256> reversed{};
    for (std::size_t octet = 1; octet < reversed.size(); ++octet)
        reversed[octet] = static_cast<std::uint8_t>(reversed[octet >> 1] >> 1 | (octet & 1) << 7);
    return reversed;
}();

/// The bit order of one octet reversed.
constexpr std::uint8_t InvBitString(std::uint8_t octet) {
    return kReversedOctets[octet];
}

/// An FF bit string of 8 or 16 bits; bit n of the string is the value 1 << n.
template <std::unsigned_integral T>
class BitString {
public:
    using value_type = T;

    BitString() = default;
    constexpr BitString(T bits) { *this = bits; }
    constexpr BitString& operator=(T bits) {
        for (std::uint8_t& octet : _octets) {
            octet = InvBitString(static_cast<std::uint8_t>(bits));
            bits = static_cast<T>(bits >> 4 >> 4);
        }
        return *this;
    }
    constexpr operator T() const {
        T bits = 0;
        for (std::size_t i = sizeof(T); i-- > 0;)
            bits = static_cast<T>(bits << 4 << 4 | InvBitString(_octets[i]));
        return bits;
    }
    constexpr BitString& operator|=(T bits) {
        set(bits, true);
        return *this;
    }
    constexpr BitString& operator&=(T bits) { return *this = static_cast<T>(*this & bits); }
    /// Sets or clears the given bits.
    constexpr void set(T bits, bool on) {
        const BitString mask = bits;
        for (std::size_t i = 0; i < sizeof(T); ++i)
            _octets[i] = static_cast<std::uint8_t>(on ? _octets[i] | mask._octets[i]
                                                      : _octets[i] & ~mask._octets[i]);
    }

private:
    std::array<std::uint8_t, sizeof(T)> _octets;
};
using bits8 = BitString<std::uint8_t>;
using bits16 = BitString<std::uint16_t>;

/// Text of a fixed length, padded with blanks.
template <std::size_t Length>
struct Text {
    std::array<char, Length> characters;

    static constexpr Text of(std::string_view text) {
        Text result;
        for (std::size_t i = 0; i < Length; ++i)
            result.characters[i] = i < text.size() ? text[i] : ' ';
        return result;
    }
    std::string_view view() const { return {characters.data(), Length}; }
};

inline constexpr float INFINITE = std::numeric_limits<float>::infinity();

// --- modes: a higher value is a mode of lower rank -----------------------------------------------

enum Mode : std::uint8_t {
    ROUT = 0x01,
    RCAS = 0x02,
    CAS = 0x04,
    AUTO = 0x08,
    MAN = 0x10,
    LO = 0x20,
    IMAN = 0x40,
    OOS = 0x80,
};

struct ModeBlock {
    bits8 target;
    bits8 actual;
    bits8 permitted;
    bits8 normal;
};

// --- value and status ----------------------------------------------------------------------------

/// A status: quality in the two high bits, substatus, and limits in the two low bits. Not a bit
/// string.
enum Status : std::uint8_t {
    BAD = 0x00,
    BAD_CONFIGURATION_ERROR = 0x04,
    BAD_NOT_CONNECTED = 0x08,
    BAD_DEVICE_FAILURE = 0x0C,
    BAD_SENSOR_FAILURE = 0x10,
    BAD_NO_COMMUNICATION_LAST_USABLE = 0x14,
    BAD_NO_COMMUNICATION = 0x18,
    BAD_OUT_OF_SERVICE = 0x1C,
    UNCERTAIN = 0x40,
    GOOD = 0x80,
    GOOD_CASCADE = 0xC0,
    INITIALIZATION_ACKNOWLEDGE = 0xC4,
    INITIALIZATION_REQUEST = 0xC8,
    NOT_INVITED = 0xCC,
    LOCAL_OVERRIDE = 0xD8,
    FAULT_STATE_ACTIVE = 0xDC,
    INITIATE_FAULT_STATE = 0xE0,

    LOW_LIMITED = 1,
    HIGH_LIMITED = 2,
    CONSTANT = 3,
};
/// The parts of a status.
enum : std::uint8_t { LIMITS = 0x03, QUALITY = 0xC0, WITHOUT_LIMITS = 0xFC };

constexpr void setLimits(std::uint8_t& status, std::uint8_t limits) {
    status = static_cast<std::uint8_t>((status & WITHOUT_LIMITS) | limits);
}
/// The limits of a value that falls when the limited one rises: high and low are exchanged.
constexpr std::uint8_t opposed(std::uint8_t limits) {
    return static_cast<std::uint8_t>(limits >> 1 | (limits & 1) << 1);
}

struct FloatStatus {
    std::uint8_t status;
    befloat value;
};
struct DiscreteStatus {
    std::uint8_t status;
    std::uint8_t value;
};
/// What an input, output or computed value starts with.
inline constexpr FloatStatus NO_VALUE{BAD_OUT_OF_SERVICE, 0.0f};
inline constexpr DiscreteStatus NO_DISCRETE_VALUE{BAD_OUT_OF_SERVICE, 0};

/// What an array of them starts with.
template <std::size_t Count, typename T>
constexpr std::array<T, Count> allOf(const T& value) {
    std::array<T, Count> all;
    all.fill(value);
    return all;
}

/// Neither infinite nor NaN.
constexpr bool isNumber(float value) {
    return value > -INFINITE && value < INFINITE;
}
/// The status to go by: what is no number is bad, whatever its source says.
constexpr std::uint8_t trueStatus(const FloatStatus& input) {
    return input.status < UNCERTAIN || isNumber(input.value) ? input.status : std::uint8_t{BAD};
}

struct Scale {
    befloat eu100;
    befloat eu0;
    be16 units;
    std::int8_t decimals;

    float span() const { return eu100 - eu0; }
    /// Where a value lies between the ends; a scale without span has one value only.
    float fraction(float value) const { return span() != 0 ? (value - eu0) / span() : 0.0f; }
    float value(float fraction) const { return fraction * span() + eu0; }
};
inline constexpr std::uint16_t PERCENT = 1342;
inline constexpr Scale PERCENT_SCALE{100.0f, 0.0f, PERCENT, 2};

// --- permissions, events and alarms --------------------------------------------------------------

struct Permissions {
    bits8 grant;
    bits8 deny;
};

enum Acknowledgement : std::uint8_t { ACKNOWLEDGED = 1, UNACKNOWLEDGED = 2 };
enum UpdateState : std::uint8_t { UPDATE_REPORTED = 1, UPDATE_NOT_REPORTED = 2 };
enum AlarmState : std::uint8_t {
    CLEAR_REPORTED = 1,
    CLEAR_NOT_REPORTED = 2,
    ACTIVE_REPORTED = 3,
    ACTIVE_NOT_REPORTED = 4,
};

/// How the record of every alarm and event begins.
struct AlarmHead {
    std::uint8_t unacknowledged;
    std::uint8_t state;
    be64 timeStamp;
    be16 code; ///< subcode, or static revision
};
struct UpdateEvent {
    std::uint8_t unacknowledged;
    std::uint8_t state;
    be64 timeStamp;
    be16 staticRevision;
    be16 relativeIndex;
};
struct DiscreteAlarm {
    std::uint8_t unacknowledged;
    std::uint8_t state;
    be64 timeStamp;
    be16 subcode;
    std::uint8_t value;
};
struct FloatAlarm {
    std::uint8_t unacknowledged;
    std::uint8_t state;
    be64 timeStamp;
    be16 subcode;
    befloat value;
};

/// Bits of an alarm summary and of ACK_OPTION.
enum AlarmBit : std::uint16_t {
    DISCRETE_ALARM = 0x01,
    HI_HI_ALARM = 0x02,
    HI_ALARM = 0x04,
    LO_LO_ALARM = 0x08,
    LO_ALARM = 0x10,
    DV_HI_ALARM = 0x20,
    DV_LO_ALARM = 0x40,
    BLOCK_ALARM = 0x80,
};
struct AlarmSummary {
    bits16 current;
    bits16 unacknowledged;
    bits16 unreported;
    bits16 disabled;
};

enum SimulationSwitch : std::uint8_t { SIMULATION_DISABLED = 1, SIMULATION_ENABLED = 2 };
struct FloatSimulation {
    FloatStatus simulate;
    FloatStatus transducer;
    std::uint8_t enable;
};
struct DiscreteSimulation {
    DiscreteStatus simulate;
    DiscreteStatus transducer;
    std::uint8_t enable;
};

/// Bits of BLOCK_ERR.
enum BlockError : std::uint16_t {
    ERR_OTHER = 1 << 0,
    ERR_CONFIGURATION = 1 << 1,
    ERR_SIMULATE_ACTIVE = 1 << 3,
    ERR_LOCAL_OVERRIDE = 1 << 4,
    ERR_FAULT_STATE_SET = 1 << 5,
    ERR_INPUT_FAILURE = 1 << 7,
    ERR_OUTPUT_FAILURE = 1 << 8,
    ERR_OUT_OF_SERVICE = 1 << 15,
};

// --- the block header ----------------------------------------------------------------------------

struct BlockHeader {
    Text<32> tag;
    be32 ddMember;
    be32 ddItem;
    be16 ddRevision;
    be16 profile;
    be16 profileRevision;
    be32 executionTime;     ///< 1/32 ms
    be32 periodOfExecution; ///< 1/32 ms
    be16 numberOfParameters;
    be32 nextBlock; ///< OD index of the next block of the chain, 0 none
    be32 startOfViews;
    std::uint8_t numberOfView3;
    std::uint8_t numberOfView4;
};

static_assert(sizeof(ModeBlock) == 4 && sizeof(FloatStatus) == 5 && sizeof(DiscreteStatus) == 2);
static_assert(sizeof(Scale) == 11 && sizeof(Permissions) == 2 && sizeof(UpdateEvent) == 14);
static_assert(sizeof(DiscreteAlarm) == 13 && sizeof(FloatAlarm) == 16);
static_assert(sizeof(AlarmSummary) == 8 && sizeof(BlockHeader) == 66);
static_assert(sizeof(FloatSimulation) == 11 && sizeof(DiscreteSimulation) == 5);

} // namespace blocks
