#include "channels/IoTypeInfo.h"

#include <algorithm>
#include <cmath>

namespace blocks {

namespace {

// --- where a group's record lies in the module's area --------------------------------------------

/// Of a module whose area holds one record for each group, or begins with the group's.
template <typename Record>
Record& inOrder(const IoPoints& points) {
    return points.area.as<Record>()[points.group];
}
static_assert(offsetof(Image8DI4DO, inputs) == 0);

ImageDO& mixedOutputs(const IoPoints& points) {
    return points.area.as<Image8DI4DO>()->outputs;
}

std::uint8_t statusOf(std::uint8_t faults, std::uint8_t point) {
    return faults >> point & 1 ? BAD_DEVICE_FAILURE : GOOD;
}

// --- discrete and pulse points -------------------------------------------------------------------

bool readInput(const IoPoints& points, std::uint8_t point, DiscreteStatus& value) {
    const auto& image = inOrder<ImageDI>(points);
    value = {statusOf(image.faults, point), static_cast<std::uint8_t>(image.inputs >> point & 1)};
    return value.status == GOOD;
}

template <auto Image>
bool writeOutput(const IoPoints& points, std::uint8_t point, const DiscreteStatus& value) {
    ImageDO& image = Image(points);
    const auto bit = static_cast<std::uint8_t>(1 << point);
    if (!(image.held & bit))
        image.outputs = (image.outputs & ~bit) | (value.value ? bit : 0);
    return !(image.faults & bit);
}

bool takePulses(const IoPoints& points, std::uint8_t point, PulseCount& value) {
    auto& image = inOrder<ImagePul>(points);
    ImagePulse& channel = image.channels[point];
    value = {statusOf(image.faults, point), static_cast<float>(channel.counted() + channel.untimed),
             static_cast<float>(channel.untimed), static_cast<float>(channel.milliseconds)};
    channel = {.taken = PULSES_TAKEN};
    return value.status == GOOD;
}

// --- analog points -------------------------------------------------------------------------------

/// The module counts down from half scale. A value has steps of 1/10000 of its full scale.
bool readMeasurement(const IoPoints& points, std::uint8_t point, FloatStatus& value) {
    constexpr int STEPS = 10000, ZERO = 32767, LIVE_ZERO = 29491, LIVE_SPAN = 13107;
    const auto& image = inOrder<Image8AI>(points);
    const int counts = image.raw[point];
    const double fullScale = points.wholeGroup ? 100 : image.units[point] == VOLT ? 10 : 40;
    const int steps = points.wholeGroup ? (LIVE_ZERO - counts) * STEPS / LIVE_SPAN
                                        : (ZERO - counts) * STEPS / ZERO;
    value = {statusOf(image.faults, point), static_cast<float>(steps * fullScale / STEPS)};
    return value.status == GOOD;
}

/// Between the values of an output and the 12 bits of the module's converter.
struct Converter {
    double zero;
    double span;
    double fullScale;
    double lowest;

    /// Of the nearest value that the module can give; the value must be finite.
    std::uint16_t counts(float value) const {
        const double possible = std::clamp<double>(value, lowest, fullScale);
        return static_cast<std::uint16_t>(possible * span / fullScale + zero);
    }
    /// It gives the same counts again.
    float value(std::uint16_t counts) const {
        const auto value = static_cast<float>((counts - zero) * fullScale / span);
        return this->counts(value) == counts ? value : std::nextafter(value, INFINITY);
    }
};

Converter converterOf(const Image4AO& image, const IoPoints& points, int point) {
    if (points.wholeGroup)
        return {2457, 1638, 100, -150};
    const double fullScale = image.units[point] == MILLIAMPERE ? 20 : 5;
    return {2048, 2047, fullScale, -fullScale};
}

bool writeSignal(const IoPoints& points, std::uint8_t point, const FloatStatus& value) {
    auto& image = inOrder<Image4AO>(points);
    if (!std::isfinite(value.value))
        return false;
    if (points.isClaimed && !(image.held >> point & 1))
        image.outputs[point] = converterOf(image, points, point).counts(value.value);
    return !(image.faults >> point & 1);
}

// --- configuration -------------------------------------------------------------------------------

template <typename Record>
struct BitItem {
    HcItem item;
    std::uint8_t Record::* bits;
};
/// Items with a bit for each point.
template <typename Record>
constexpr std::array BIT_ITEMS{BitItem<Record>{HC_POINTS_IN_USE, &Record::inUse}};
template <>
constexpr std::array BIT_ITEMS<ImageDO>{
    BitItem<ImageDO>{HC_POINTS_IN_USE, &ImageDO::inUse},
    BitItem<ImageDO>{HC_FAULT_VALUE, &ImageDO::faultValues},
    BitItem<ImageDO>{HC_FAULT_SELECT, &ImageDO::faultSelection},
    BitItem<ImageDO>{HC_HELD, &ImageDO::held},
    BitItem<ImageDO>{HC_OUTPUT, &ImageDO::outputs},
};
template <>
constexpr std::array BIT_ITEMS<Image4AO>{
    BitItem<Image4AO>{HC_POINTS_IN_USE, &Image4AO::inUse},
    BitItem<Image4AO>{HC_FAULT_SELECT, &Image4AO::faultSelection},
    BitItem<Image4AO>{HC_HELD, &Image4AO::held},
};

template <typename Record>
std::uint8_t* findBits(Record& image, HcItem item) {
    const auto found = std::ranges::find(BIT_ITEMS<Record>, item, &BitItem<Record>::item);
    return found == BIT_ITEMS<Record>.end() ? nullptr : &(image.*found->bits);
}

/// A point works in mA or V, a whole group in percent.
template <std::size_t Size>
HcResult writeUnits(std::array<be16, Size>& units, const IoPoints& points,
                    std::span<const std::uint8_t> data) {
    return writeEach<be16>(points, data, [&](int point, std::uint16_t code) {
        const bool known =
            points.wholeGroup ? code == PERCENT : code == MILLIAMPERE || code == VOLT;
        if (known)
            units[point] = code;
        return known ? HC_DONE : HC_REFUSED;
    });
}

HcResult writeSignals(Image4AO& image, const IoPoints& points, HcItem item,
                      std::span<const std::uint8_t> data) {
    auto& counts = item == HC_OUTPUT ? image.outputs : image.faultValues;
    return writeEach<befloat>(points, data, [&](int point, float value) {
        if (item == HC_OUTPUT && (image.held >> point & 1))
            return HC_POINT_HELD;
        if (!std::isfinite(value))
            return HC_REFUSED;
        counts[point] = converterOf(image, points, point).counts(value);
        return HC_DONE;
    });
}

template <auto Image>
HcResult writeItem(const IoPoints& points, HcItem item, std::span<const std::uint8_t> data) {
    auto& image = Image(points);
    using Record = std::remove_reference_t<decltype(image)>;
    if constexpr (std::same_as<Record, ImageDO>)
        if (item == HC_OUTPUT && (image.held & maskOf(points)))
            return HC_POINT_HELD;
    if (std::uint8_t* bits = findBits(image, item))
        return writeBits(*bits, points, item, data);
    if constexpr (requires { image.units; })
        if (item == HC_UNITS)
            return writeUnits(image.units, points, data);
    if constexpr (std::same_as<Record, Image4AO>)
        if (item == HC_FAULT_VALUE || item == HC_OUTPUT)
            return writeSignals(image, points, item, data);
    return HC_NO_MODULE;
}

template <auto Image>
HcResult readItem(const IoPoints& points, HcItem item, std::span<std::uint8_t> room) {
    auto& image = Image(points);
    using Record = std::remove_reference_t<decltype(image)>;
    ByteWriter out(room);
    const auto putEach = [&](auto valueOf) {
        for (int point = points.first; point < points.first + points.count; ++point)
            out.put(valueOf(point));
    };
    if (const std::uint8_t* bits = findBits(image, item))
        out.put(static_cast<std::uint8_t>((*bits & maskOf(points)) >> points.first));
    if constexpr (requires { image.units; })
        if (item == HC_UNITS)
            putEach([&](int point) { return image.units[point]; });
    if constexpr (std::same_as<Record, Image4AO>)
        if (item == HC_FAULT_VALUE || item == HC_OUTPUT)
            putEach([&](int point) {
                const auto& counts = item == HC_OUTPUT ? image.outputs : image.faultValues;
                return befloat{converterOf(image, points, point).value(counts[point])};
            });
    return out.good() && out.size() != 0 ? HC_DONE : HC_NO_MODULE;
}

// --- the table -----------------------------------------------------------------------------------

template <typename Record, int Groups = 1>
std::uint8_t faultsOf(BlocksRef area) {
    std::uint8_t faults = 0;
    for (int group = 0; group < Groups; ++group)
        faults |= area.as<Record>()[group].faults;
    return faults;
}

template <int Groups>
constexpr IoTypeInfo DISCRETE_INPUTS{.readDiscrete = readInput,
                                     .WrCfg = writeItem<inOrder<ImageDI>>,
                                     .RdCfg = readItem<inOrder<ImageDI>>,
                                     .faults = faultsOf<ImageDI, Groups>};
template <int Groups>
constexpr IoTypeInfo DISCRETE_OUTPUTS{.writeDiscrete = writeOutput<inOrder<ImageDO>>,
                                      .WrCfg = writeItem<inOrder<ImageDO>>,
                                      .RdCfg = readItem<inOrder<ImageDO>>,
                                      .faults = faultsOf<ImageDO, Groups>};
/// The inputs are group 0, the outputs group 1.
constexpr IoTypeInfo MIXED{
    .readDiscrete = readInput,
    .writeDiscrete = writeOutput<mixedOutputs>,
    .WrCfg =
        [](const IoPoints& points, HcItem item, std::span<const std::uint8_t> data) {
            return points.group == 0 ? writeItem<inOrder<ImageDI>>(points, item, data)
                                     : writeItem<mixedOutputs>(points, item, data);
        },
    .RdCfg =
        [](const IoPoints& points, HcItem item, std::span<std::uint8_t> room) {
            return points.group == 0 ? readItem<inOrder<ImageDI>>(points, item, room)
                                     : readItem<mixedOutputs>(points, item, room);
        },
    .faults =
        [](BlocksRef area) {
            const auto& image = *area.as<Image8DI4DO>();
            return static_cast<std::uint8_t>(image.inputs.faults | image.outputs.faults);
        }};
constexpr IoTypeInfo ANALOG_INPUTS{.readAnalog = readMeasurement,
                                   .WrCfg = writeItem<inOrder<Image8AI>>,
                                   .RdCfg = readItem<inOrder<Image8AI>>,
                                   .faults = faultsOf<Image8AI>};
constexpr IoTypeInfo ANALOG_OUTPUTS{.writeAnalog = writeSignal,
                                    .WrCfg = writeItem<inOrder<Image4AO>>,
                                    .RdCfg = readItem<inOrder<Image4AO>>,
                                    .faults = faultsOf<Image4AO>};
constexpr IoTypeInfo PULSE_INPUTS{.readPulses = takePulses,
                                  .WrCfg = writeItem<inOrder<ImagePul>>,
                                  .RdCfg = readItem<inOrder<ImagePul>>,
                                  .faults = faultsOf<ImagePul, 2>};
/// No module, or one that is the ladder's alone.
constexpr IoTypeInfo UNUSED{};

} // namespace

HcResult writeBits(std::uint8_t& bits, const IoPoints& points, HcItem item,
                   std::span<const std::uint8_t> data) {
    if (data.size() != 1)
        return HC_REFUSED;
    const std::uint8_t mask = maskOf(points);
    const std::uint8_t wanted = points.wholeGroup ? data[0] & mask : data[0] ? mask : 0;
    if (item == HC_POINTS_IN_USE && (bits & wanted)) // by another block
        return HC_REFUSED;
    bits = (bits & ~mask) | wanted;
    return HC_DONE;
}

constinit const std::array<const IoTypeInfo*, IO_TYPES> ksIoTypeInfo = std::to_array({
    /* none     */ &UNUSED,
    /* NoIO     */ &UNUSED,
    /* 8DI      */ &DISCRETE_INPUTS<1>,
    /* 16DI     */ &DISCRETE_INPUTS<2>,
    /* 8DO      */ &DISCRETE_OUTPUTS<1>,
    /* 16DO     */ &DISCRETE_OUTPUTS<2>,
    /* 8DI4DO   */ &MIXED,
    /* 8AI      */ &ANALOG_INPUTS,
    /* 4AO      */ &ANALOG_OUTPUTS,
    /* 8Temp    */ &kTemperatureDriver,
    /* 16Pul    */ &PULSE_INPUTS,
    /* 8HartIn  */ &kHartInputDriver,
    /* 8HartOut */ &kHartOutputDriver,
    /* 16DI_IOR */ &UNUSED,
    /* 16DO_IOR */ &UNUSED,
    /* 8AI_IOR  */ &UNUSED,
    /* 8AO_IOR  */ &UNUSED,
});

} // namespace blocks
