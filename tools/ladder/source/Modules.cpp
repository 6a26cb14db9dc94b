/*
 * Reads the module and channel lines of a project and turns them into the commands that set up its
 * I/O modules. The table TYPES drives the reading: it gives each type its channels, its greatest
 * number and the setters that takeSettings() finds by name. parseModule() enters a module and
 * notes it in `last`, which parseChannel() needs; checkUnits() judges what the lines have left
 * together. For sending, recordsOf() collects the modules of one type, a fill() chosen by the
 * record's type writes each channel, and the bytes go out in blocks.
 */
#include "Modules.h"

#include <bsp/Text.h>
#include <rackio/HartImage.h>
#include <rackio/IoTypes.h>
#include <rackio/Temperature.h>
#include <tools/TextFile.h>

#include <cmath>
#include <sstream>

namespace host {
namespace {

namespace formats = ladder::formats;
using backplane::ModuleType;
using enum ModuleType;

// --- settings ------------------------------------------------------------------------------------

template <typename Number>
Number parseNumber(std::string_view text) {
    // The type sets the limits: 300 is refused where a std::uint8_t is wanted.
    const auto number = bsp::parseNumber<Number>(text);
    if (!number)
        throw Failure("\"" + std::string(text) + "\" is no number that fits");
    return *number;
}

/// LOW..HIGH
template <typename Number>
std::pair<Number, Number> parseRange(const std::string& text) {
    const std::size_t dots = text.find("..");
    if (dots == text.npos)
        throw Failure("a range is LOW..HIGH");
    // "0.5..2" is cut at its two dots into 0.5 and 2; the single dot before does not match.
    const std::pair range(parseNumber<Number>(text.substr(0, dots)),
                          parseNumber<Number>(text.substr(dots + 2)));
    // Put as a negation, this refuses equal ends and also a NaN, with which every comparison is
    // false.
    if (!(range.first < range.second))
        throw Failure("a range must rise");
    return range;
}

// The form is both the help text and the list of words that a setting takes.
struct Given {
    std::string text;
    std::string_view form; ///< of the setting

    /// Which of the form's words, between "|", the text is.
    std::optional<std::uint8_t> find() const {
        // Answers the word's position: in "4-20mA|0-20mA|+-10V|0-10V", "+-10V" is 2.
        std::istringstream words{std::string(form)};
        std::uint8_t number = 0;
        for (std::string word; std::getline(words, word, '|'); ++number)
            if (word == text)
                return number;
        return std::nullopt;
    }
    std::uint8_t choice() const {
        if (!find())
            throw Failure("it is one of " + std::string(form));
        return *find();
    }
};

void setSignal(ChannelSettings& channel, const Given& given) {
    channel.signal = given.choice();
}
void setRemoteSignal(ChannelSettings& channel, const Given& given) {
    // Remote modules count their signals from 1, so "4-20mA" is 1 here but 0 in setSignal().
    channel.signal = given.choice() + 1;
}
void setScale(ChannelSettings& channel, const Given& given) {
    const auto [low, high] = parseRange<float>(given.text);
    channel.scale = {low, high};
}
void setSafe(ChannelSettings& channel, const Given& given) {
    // The words must stand in the order of the behaviours from GO_LOW on: "last" gives GO_LOW + 2.
    // Text that is none of the words is read as the value itself.
    const auto word = given.find();
    channel.behaviour =
        word ? formats::Behaviour(formats::GO_LOW + *word) : formats::TAKE_SAFE_VALUE;
    if (channel.behaviour == formats::TAKE_SAFE_VALUE)
        channel.safe = parseNumber<float>(given.text);
}
void setLoopBehaviour(ChannelSettings& channel, const Given& given) {
    // The words are "1" and "2" at positions 0 and 1, so adding 1 gives the number that was
    // written.
    channel.loopBehaviour = given.choice() + 1;
}
void setVariables(ChannelSettings& channel, const Given& given) {
    std::istringstream codes(given.text);
    // A channel's own list replaces the one from its module's line and does not add to it.
    channel.variables.clear();
    for (std::string code; std::getline(codes, code, ',');)
        channel.variables.push_back(parseNumber<std::uint8_t>(code));
    // This limit keeps fill() within the record, as the copy there does not check it.
    if (channel.variables.size() > std::size(formats::HartIn{}.variables[0]))
        throw Failure("a channel has eight variables");
}
void setSensor(ChannelSettings& channel, const Given& given) {
    channel.sensor = parseNumber<std::uint8_t>(given.text);
    // hasUnitOfItsSensor() and fill() use the sensor that is found without asking whether there is
    // one, so an unknown code has to stop here.
    if (!findTempSensor(channel.sensor))
        throw Failure("there is no such sensor");
}
void setConnection(ChannelSettings& channel, const Given& given) {
    channel.connection = given.choice() + 1;
}
void setUnit(ChannelSettings& channel, const Given& given) {
    // Stands in the order of the words in the form of "unit": "K" is choice 2 and gives KELVIN.
    constexpr TemperatureUnit UNITS[] = {CELSIUS, FAHRENHEIT, KELVIN, RANKINE, MILLIVOLT, OHM};
    channel.unit = ConvertTempUnit(UNITS[given.choice()]);
}
void setBurnout(ChannelSettings& channel, const Given& given) {
    // True for "high", the first word of the form.
    channel.burnout = given.choice() == 0;
}
void setDamping(ChannelSettings& channel, const Given& given) {
    channel.damping = parseNumber<std::uint8_t>(given.text);
}
void setLimits(ChannelSettings& channel, const Given& given) {
    std::tie(channel.low, channel.high) = parseRange<std::uint32_t>(given.text);
}
void setFactor(ChannelSettings& channel, const Given& given) {
    channel.factor = parseNumber<std::uint32_t>(given.text);
}

struct Setting {
    std::string_view name, form;
    void (*set)(ChannelSettings& channel, const Given& given);
};
constexpr Setting SCALE{"scale", "LOW..HIGH", setScale};
constexpr Setting VARIABLES{"variables", "CODE,...", setVariables};
constexpr Setting REMOTE_SIGNAL{"signal", "4-20mA|0-20mA", setRemoteSignal};

struct Type {
    ModuleType type;
    std::size_t channels, most;
    std::vector<Setting> settings;
};
// The order of the words in a form matters, because the setters turn positions into stored values.
// A word put in between would change the meaning of those behind it.
const Type TYPES[] = {
    {AI8, 8, 40, {{"signal", "4-20mA|0-20mA|+-10V|0-10V", setSignal}, SCALE}},
    {AO4, 4, 40, {{"signal", "4-20mA|0-20mA|+-10V", setSignal}, SCALE}},
    {AI8_REMOTE, 8, 16, {REMOTE_SIGNAL, SCALE}},
    {AO8_REMOTE, 8, 16, {REMOTE_SIGNAL, SCALE, {"safe", "low|high|last|VALUE", setSafe}}},
    {HART_IN8, 8, IO_HART_MODULES, {SCALE, VARIABLES}},
    {HART_OUT8, 8, IO_HART_MODULES, {SCALE, VARIABLES, {"behaviour", "1|2", setLoopBehaviour}}},
    {TEMP8,
     8,
     40,
     {{"sensor", "CODE", setSensor},
      {"connection", "differential|2-wire|3-wire", setConnection},
      {"unit", "C|F|K|R|mV|ohm", setUnit},
      SCALE,
      {"burnout", "high|low", setBurnout},
      {"damping", "SECONDS", setDamping}}},
    {PUL16, 16, 40, {{"limits", "LOW..HIGH", setLimits}, {"factor", "NUMBER", setFactor}}},
};

const Type* findType(ModuleType type) {
    const Type* found = std::ranges::find(TYPES, type, &Type::type);
    return found == std::end(TYPES) ? nullptr : found;
}

// Without a unit the sensor is not looked up, which matters for modules that have no sensor.
bool hasUnitOfItsSensor(const ChannelSettings& channel) {
    return channel.unit &&
           findTempSensor(channel.sensor)->measuresIn(unitOfTempCode(*channel.unit));
}

// Each setting goes to all the given channels: those of the whole module on its own line, and a
// single one on a channel's line.
void takeSettings(std::istream& words, const Type& type, std::span<ChannelSettings> channels) {
    bool hasUnit = false;
    for (std::string word; words >> word;) {
        const std::size_t equals = word.find('=');
        const auto setting =
            std::ranges::find(type.settings, word.substr(0, equals), &Setting::name);
        // Without "=" the whole word was looked up as a name, so it is refused here even when such
        // a setting exists.
        if (equals == word.npos || setting == type.settings.end())
            throw Failure("\"" + word +
                          "\" is no setting of such a module; \"qkrm-ladder modules\" lists them");
        for (ChannelSettings& channel : channels)
            tools::about(word,
                         [&] { setting->set(channel, {word.substr(equals + 1), setting->form}); });
        hasUnit = hasUnit || setting->name == "unit";
    }
    // A channel line that changes only the sensor drops a unit from the module's line that the new
    // sensor cannot measure in. A unit given on the same line is kept, so that checkUnits() can
    // report it.
    for (ChannelSettings& channel : channels)
        if (!hasUnit && !hasUnitOfItsSensor(channel))
            channel.unit.reset(); // it was for the sensor of the module's line
}

// --- records -------------------------------------------------------------------------------------

using Channels = std::vector<ChannelSettings>;

formats::Scale scaleOf(const ChannelSettings& channel) {
    return channel.scale.value_or(formats::Scale{0, 100});
}

// For records in which all channels share one field for their signals.
template <typename Local>
    requires requires { Local::ranges; }
void fill(Local& record, std::size_t i, const ChannelSettings& channel) {
    // Each channel has two bits: signal 2 on channel 3 adds 2 << 6, which is 128. The bits are
    // only ever added, so the record has to start as zeros.
    record.ranges |= channel.signal << 2 * i;
    record.scale[i] = scaleOf(channel);
}
void fill(formats::RemoteIn& record, std::size_t i, const ChannelSettings& channel) {
    record.channel[i] = {channel.signal, scaleOf(channel)};
}
void fill(formats::RemoteOut& record, std::size_t i, const ChannelSettings& channel) {
    record.channel[i] = {channel.behaviour, channel.signal, scaleOf(channel), channel.safe};
}
template <typename Hart>
void fill(formats::WithScales<Hart>& record, std::size_t i, const ChannelSettings& channel) {
    // Marks all places as unused first, since a channel may name fewer variables than the record
    // holds.
    std::ranges::fill(record.variables[i], HART_UNUSED_CODE);
    std::ranges::copy(channel.variables, record.variables[i]);
    record.scale[i] = scaleOf(channel);
    // Compiled only for records with this field, so inputs and outputs can share the function.
    if constexpr (requires { record.safeBehaviour; })
        record.safeBehaviour[i] = channel.loopBehaviour;
}
/// Without a scale it is all that the sensor can measure.
void fill(formats::Temperature& record, std::size_t i, const ChannelSettings& channel) {
    const TempSensor& sensor = *findTempSensor(channel.sensor);
    const std::uint8_t connection = channel.connection.value_or(sensor.connection);
    // A unit that does not suit the sensor gives way to the sensor's own without a message;
    // checkUnits() is what reports it.
    const std::uint8_t unit =
        hasUnitOfItsSensor(channel) ? *channel.unit : ConvertTempUnit(sensor.unit);
    // Begins without limits, which are then set for this sensor, connection and unit. They serve
    // only when no scale was given.
    TempRange all{-INFINITY, INFINITY};
    FBTempLimitRange(channel.sensor, connection, all, unitOfTempCode(unit));
    record.channel[i] = {
        channel.damping, channel.sensor, connection,
        channel.burnout, unit,           channel.scale.value_or(formats::Scale{all.low, all.high})};
}
void fill(formats::Pulse& record, std::size_t i, const ChannelSettings& channel) {
    // The high limit comes first in the record, the other way round than in "LOW..HIGH".
    record.channel[i] = {channel.high, channel.low, channel.factor};
}

/// The modules of one type.
struct Records {
    std::uint8_t count = 0;
    Bytes codes, bytes;
};

template <typename Record>
Records recordsOf(const RackModules& modules, ModuleType type) {
    Records records;
    for (const auto& [code, module] : modules.byCode) {
        if (module.type != type)
            continue;
        // Starts as zeros, which the shared signal bits rely on.
        Record record{};
        // Some records name their slot themselves. For the others the slot is told by `codes`,
        // which runs in the same order as `bytes`.
        if constexpr (requires { record.code; })
            record.code = code;
        for (std::size_t i = 0; i < module.channels.size(); ++i)
            fill(record, i, module.channels[i]);
        ++records.count;
        records.codes.put(le16(code));
        records.bytes.put(record);
    }
    return records;
}

// --- commands ------------------------------------------------------------------------------------

void sendStream(Link& link, ladder::LadderCommandCode code, const Bytes& stream) {
    const auto send = [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        link.command(code, Bytes().add(part), block);
    };
    // A stream is cut at a fixed size, even in the middle of a record, unlike the blocks that
    // sendType() cuts itself.
    sendBlocks(stream, send, formats::STREAM_BLOCK);
}

void sendLocalAnalog(Link& link, const RackModules& modules) {
    const Records in = recordsOf<formats::AnalogIn>(modules, AI8),
                  out = recordsOf<formats::AnalogOut>(modules, AO4);
    // With neither type in the project a single count of 0 is sent, not one for each type.
    if (in.count + out.count == 0)
        return void(link.command(COMMAND_ANALOG_MODULES, {0}));
    // The order is the layout of the stream: the counts and codes of both types come first, then
    // all input records, then all output records.
    sendStream(link, COMMAND_ANALOG_MODULES,
               Bytes().put(in.count).add(in.codes).put(out.count).add(out.codes).add(in.bytes).add(
                   out.bytes));
}

// Given in place of a number of records for one command, which is never 0.
constexpr std::size_t AS_A_STREAM = 0;

/// A module keeps the ones that a download does not speak of. Of a stream it refuses a count of 0,
/// and has none then.
void declareNone(Link& link, ladder::LadderCommandCode code, std::size_t inACommand) {
    if (inACommand != AS_A_STREAM)
        return void(link.command(code));
    try {
        link.command(code, {0});
    } catch (const Refused&) {
    }
}

/// `inACommand` whole records; the count stands before the first.
template <typename Record>
void sendType(Link& link, const RackModules& modules, ModuleType type,
              ladder::LadderCommandCode code, std::size_t inACommand) {
    const Records records = recordsOf<Record>(modules, type);
    Bytes head;
    head.put(records.count);
    const auto send = [&](std::uint8_t block, std::span<const std::uint8_t> part) {
        // The exchange empties `head`, so the count goes with the first block only. Sixteen
        // records at twelve a command make two blocks: the count 16 with twelve records, then four
        // records alone.
        link.command(code, std::exchange(head, {}).add(part), block);
    };
    if (records.count == 0)
        return declareNone(link, code, inACommand);
    tools::about(std::string("the ") + nameOf(type) + " modules", [&] {
        if (inACommand == AS_A_STREAM)
            sendStream(link, code, head.add(records.bytes));
        else
            sendBlocks(records.bytes, send, inACommand * sizeof(Record));
    });
}

/// What _STATUS compares the slots with. One that the project does not name is faulty to it.
void sendIdentifications(Link& link, const RackModules& modules) {
    constexpr std::uint8_t NONE = 0xFE; // which no slot shows, not even an empty one
    std::array<std::uint8_t, IO_RACKS * IO_LOCAL_SLOTS> expected;
    // Slots that no line names keep this value, as the loops below write only the named ones.
    expected.fill(NONE);
    const auto expect = [&](std::uint16_t code, ModuleType type) {
        const IOChannel place(code);
        expected[place.rack * IO_LOCAL_SLOTS + place.slot] = identificationOf(type);
    };
    for (const auto& [code, module] : modules.byCode)
        expect(code, module.type);
    for (const auto& [code, type] : modules.digital)
        expect(code, type);
    // Bytes(4) makes four bytes of 0, not one byte of value 4; they stand before the table.
    link.command(COMMAND_MODULE_IDS, Bytes(4).add(expected));
}

} // namespace

void parseModule(std::istream& words, int line, RackModules& modules) {
    unsigned rack = 0, slot = 0;
    char dot = 0;
    std::string name;
    // "1.3" is read as rack 1, the dot and slot 3. A line that breaks off before the dot leaves
    // `dot` at 0 and is refused.
    words >> rack >> dot >> slot >> name;
    const Type* type = findType(backplane::typeNamed(name).value_or(None));
    if (!type || dot != '.')
        throw Failure(
            "say \"module RACK.SLOT TYPE\" with a type that \"qkrm-ladder modules\" lists");
    if (rack >= (isRemote(type->type) ? backplane::REMOTE_RACKS : IO_RACKS) ||
        slot >= IO_LOCAL_SLOTS)
        throw Failure("a ladder program reaches no such module in that slot");
    // The signal starts as 1 for remote modules and 0 for the others, which is "4-20mA" in both
    // ways of counting.
    RackModule module{type->type, line, Channels(type->channels, {.signal = isRemote(type->type)})};
    takeSettings(words, *type, module.channels);
    // Rack 1, slot 3 gives 1300. This code is the module's key here and its name in the records.
    modules.last = static_cast<std::uint16_t>(rack * 1000 + slot * 100);
    if (!modules.byCode.emplace(*modules.last, module).second)
        throw Failure("that slot has a module already");
    // The new module is counted as well, since it has been entered already: with a limit of 16,
    // the seventeenth fails.
    const auto isAlike = [&](const auto& entry) { return entry.second.type == type->type; };
    if (std::cmp_greater(std::ranges::count_if(modules.byCode, isAlike), type->most))
        throw Failure("a project has at most " + std::to_string(type->most) + " such modules");
}

void parseChannel(std::istream& words, RackModules& modules) {
    if (!modules.last)
        throw Failure("a channel stands behind the line of its module");
    RackModule& module = modules.byCode.at(*modules.last);
    std::size_t number = 0;
    // A negative number fails here too, because >> turns "-1" into a huge unsigned one.
    if (!(words >> number) || number >= module.channels.size())
        throw Failure("the module's channels are 0 to " +
                      std::to_string(module.channels.size() - 1));
    // A span of one channel, so what the line does not name stays as the module's line has set it.
    takeSettings(words, *findType(module.type), std::span(module.channels).subspan(number, 1));
}

// Can be judged only when all lines are read, since a channel line may still change the sensor or
// the unit.
void checkUnits(const RackModules& modules) {
    for (const auto& [code, module] : modules.byCode)
        for (const ChannelSettings& channel : module.channels)
            if (channel.unit && !hasUnitOfItsSensor(channel))
                throw Failure(tools::atLine(
                    module.line, "sensor " + std::to_string(channel.sensor) + " of channel " +
                                     std::to_string(&channel - module.channels.data()) +
                                     " does not measure in the unit that is given"));
}

bool hasOutputs(const RackModule& module) {
    return module.type == AO4 || module.type == AO8_REMOTE || module.type == HART_OUT8;
}

void sendModules(Link& link, const RackModules& modules) {
    using HartIn = formats::WithScales<formats::HartIn>;
    using HartOut = formats::WithScales<formats::HartOut>;
    // The module's own answer is sent back to it, so the project takes the rack as the module
    // reports it.
    link.command(COMMAND_TYPE_OF_RACK, link.command(COMMAND_READ_RACK_KIND));
    sendIdentifications(link, modules);
    sendLocalAnalog(link, modules);
    // Each type is sent even when the project has none of it, as sendType() then clears what an
    // earlier download has left.
    sendType<formats::RemoteIn>(link, modules, AI8_REMOTE, COMMAND_REMOTE_ANALOG_IN, 12);
    sendType<formats::RemoteOut>(link, modules, AO8_REMOTE, COMMAND_REMOTE_ANALOG_OUT, 8);
    sendType<HartIn>(link, modules, HART_IN8, COMMAND_HART_IN, formats::MOST_WITH_SCALES);
    sendType<HartOut>(link, modules, HART_OUT8, COMMAND_HART_OUT, formats::MOST_WITH_SCALES);
    sendType<formats::Temperature>(link, modules, TEMP8, COMMAND_TEMPERATURE_MODULES, AS_A_STREAM);
    sendType<formats::Pulse>(link, modules, PUL16, COMMAND_PULSE_MODULES, AS_A_STREAM);
}

std::string explainModules() {
    std::string text;
    // Built from the same table that takeSettings() searches, so the help lists just the settings
    // that are accepted. Eight channels are shown as 0 to 7.
    for (const Type& type : TYPES) {
        text += std::string(nameOf(type.type)) + ", channels 0 to " +
                std::to_string(type.channels - 1) + "\n";
        for (const Setting& setting : type.settings)
            text += "  " + std::string(setting.name) + "=" + std::string(setting.form) + "\n";
    }
    return text;
}

} // namespace host
