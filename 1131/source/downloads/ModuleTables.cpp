// The analog, HART, temperature and pulse modules of a download.
//
// The blocks of a family are joined, and read from their beginning with every new one, so that a
// mistake is told as soon as it has come. A family with a mistake has no modules. One that is not
// complete keeps the download from being committed.

#include "downloads/Commands.h"

#include "downloads/ModuleLog.h"
#include "instructions/Signals.h"
#include <1131/ModuleFormats.h>
#include <Platform/Log.h>
#include <Redund/Redundancy.h>
#include <bsp/KeptMemory.h>
#include <rackio/Debug.h>
#include <rackio/HartImage.h>
#include <rackio/ModuleAreas.h>
#include <rackio/RemoteIo.h>
#include <rackio/Temperature.h>

#include <algorithm>
#include <cstring>
#include <tuple>
#include <utility>

namespace ladder {
namespace {

using enum FamilyState;

// --- records: each function is false for one that cannot be --------------------------------------

template <typename... Values>
bool refuse(bool logged, const char* format, Values... values) {
    logIf(logged, format, values...);
    return false;
}

template <typename Record>
bool takePlace(Record& module, std::uint16_t code, std::uint8_t racks = IO_RACKS) {
    const IOChannel at(code);
    module.code = code;
    module.rack = at.rack;
    module.slot = at.slot;
    return at.rack < racks && at.slot < IO_LOCAL_SLOTS;
}

bool takeScale(SChannelScale& scale, unsigned range, const formats::Scale& sent) {
    scale = {static_cast<std::uint16_t>(range), {}, sent.E0.get(), sent.E100.get()};
    return sent.E100 > sent.E0;
}

template <typename Record, typename Sent>
bool takeScales(Record& module, const Sent& sent) {
    bool sound = true;
    for (std::size_t i = 0; i < std::size(module.scale); ++i)
        sound = takeScale(module.scale[i], sent.ranges >> 2 * i & 3, sent.scale[i]) && sound;
    return sound;
}

/// Inputs count as failed until they have been read.
bool take(SAnalogIn& module, const formats::AnalogIn& sent) {
    module.bIsThere = MODULE_FAILED;
    return takeScales(module, sent);
}

bool take(SAnalogOut& module, const formats::AnalogOut& sent) {
    constexpr std::uint16_t NO_SIGNAL = 2048; // 0 mA or 0 V
    std::ranges::fill(module.value, NO_SIGNAL);
    module.present = FLAG_ON;
    return takeScales(module, sent);
}

bool take(SAnalogIn& module, const formats::RemoteIn& sent) {
    module.bIsThere = MODULE_GOOD;
    module.failures = IO_FAULT;
    if (!takePlace(module, sent.code, IOR_RACKS))
        return refuse(redundancy().logs1131Commands(), "Hart1= %d, %d", module.rack, module.slot);
    for (std::size_t i = 0; i < std::size(sent.channel); ++i)
        if (!takeScale(module.scale[i], sent.channel[i].range, sent.channel[i].scale))
            return refuse(redundancy().logs1131Commands(), "Hart2");
    return true;
}

/// The card knows two behaviours: it takes a value, or keeps the last one.
void takeBehaviour(SAnalogOutX& module, std::size_t i, std::uint8_t behaviour) {
    constexpr std::uint16_t LOW = 702, HIGH = 4095;
    constexpr std::uint8_t TAKE_VALUE = 2;
    const bool known = behaviour >= formats::GO_LOW && behaviour <= formats::TAKE_SAFE_VALUE;
    module.behaviour[i] = behaviour == formats::KEEP_LAST ? behaviour : known ? TAKE_VALUE : 1;
    if (behaviour == formats::GO_LOW || behaviour == formats::GO_HIGH)
        module.safeValue[i] = behaviour == formats::GO_LOW ? LOW : HIGH;
    else if (known)
        module.safeValue[i] = remoteOutput(module.safe[i], module.scale[i]).value_or(0);
}

bool take(SAnalogOutX& module, const formats::RemoteOut& sent) {
    module.present = 1;
    module.status = IO_FAULT;
    if (!takePlace(module, sent.code, IOR_RACKS))
        return refuse(true, "FALHA2");
    for (std::size_t i = 0; i < std::size(sent.channel); ++i) {
        if (!takeScale(module.scale[i], sent.channel[i].range, sent.channel[i].scale))
            return refuse(true, "FALHA3");
        module.safe[i] = sent.channel[i].safe.get();
        takeBehaviour(module, i, sent.channel[i].behaviour);
    }
    return true;
}

template <std::derived_from<formats::HartIn> Sent>
bool take(SAnalogHart& module, const Sent& sent) {
    module.present = 1;
    for (std::size_t i = 0; i < HART_LOOPS; ++i) {
        SHart& loop = module.channel[i];
        loop = {.f0 = 4.0f, .f100 = 20.0f, .enabled = 1};
        std::ranges::fill(loop.status, HART_OUT_OF_SERVICE);
        std::ranges::replace_copy(sent.variables[i], loop.VarC, HART_UNUSED_CODE, HART_NO_VARIABLE);
        if constexpr (requires { sent.safeBehaviour; })
            loop.sb = sent.safeBehaviour[i];
        if constexpr (requires { sent.scale; }) {
            loop.f0 = sent.scale[i].E0.get();
            loop.f100 = sent.scale[i].E100.get();
        }
    }
    return takePlace(module, sent.code);
}

bool isPossible(const SConfigTemp& channel) {
    constexpr std::uint8_t MOST_DAMPING = 32, CONNECTIONS = 3;
    TempRange range{channel.fLowRange, channel.fHighRange};
    const std::uint16_t unit = unitOfTempCode(channel.EngUnit);
    return channel.Damping <= MOST_DAMPING && findTempSensor(channel.SensorClass) &&
           channel.Connection >= 1 && channel.Connection <= CONNECTIONS && channel.BurnoutSt <= 1 &&
           unit != 0 && FBTempLimitRange(channel.SensorClass, channel.Connection, range, unit);
}

/// Its commands wait while the blocks configure the module.
bool take(STemperatureIn& module, const formats::Temperature& sent) {
    std::ranges::transform(sent.channel, module.channel, [](const auto& channel) {
        return SConfigTemp{channel.damping,        channel.sensor,
                           channel.connection,     channel.burnout,
                           channel.unit,           {},
                           channel.range.E0.get(), channel.range.E100.get()};
    });
    queueTempConfiguration(module.pending);
    module.configuring = 1;
    module.failed = IO_FAULT;
    module.present = FLAG_ON;
    return takePlace(module, sent.code) && std::ranges::all_of(module.channel, isPossible);
}

bool take(SDataPulse& module, const formats::Pulse& sent) {
    module.present = FLAG_ON;
    for (std::size_t i = 0; i < std::size(sent.channel); ++i) {
        const auto& channel = sent.channel[i];
        if (channel.HI < channel.LO)
            return false;
        module.channel[i] = {channel.HI.get(), channel.LO.get(), channel.P.get()};
    }
    if (!takePlace(module, sent.code))
        return false;
    const std::uint8_t ofBlocks = IOSgetMIOCfgRS(module.rack, module.slot, IO_BLOCKS)->blocksType;
    return ofBlocks <= IO_NOIO || ofBlocks == IO_16PUL;
}

// --- families: each function reads the bytes that have come into empty tables --------------------

template <typename Sent, typename Table>
FamilyState takeRecords(ByteReader& bytes, Table& table, std::size_t count) {
    if (count > table.size()) {
        logIf(std::same_as<Sent, formats::RemoteOut>, "FALHA1");
        return Refused;
    }
    const bool allHaveCome = bytes.left() >= count * sizeof(Sent);
    for (std::size_t i = 0; i < count; ++i) {
        const auto sent = bytes.take<Sent>();
        if constexpr (requires { logRecord(sent, i, count); })
            if (allHaveCome)
                logRecord(sent, i, count);
        if (bytes.good() && !take(table[i], sent))
            return Refused;
    }
    return bytes.good() ? Complete : UnderWay;
}

template <typename Table>
bool takeCodes(ByteReader& bytes, Table& table, std::uint8_t& count) {
    count = bytes.byte();
    bool sound = count <= table.size();
    for (std::size_t i = 0; sound && i < count; ++i)
        sound = takePlace(table[i], bytes.take<le16>());
    return sound;
}

FamilyState takeAnalog(ByteReader bytes, StagedDownload& staged) {
    std::uint8_t& inputs = staged.ucNumberOfAnalogInModules;
    std::uint8_t& outputs = staged.ucNumberOfAnalogOutModules;
    if (!takeCodes(bytes, staged.sAnalogIn, inputs) ||
        !takeCodes(bytes, staged.sAnalogOut, outputs))
        return Refused;
    const FamilyState state = takeRecords<formats::AnalogIn>(bytes, staged.sAnalogIn, inputs);
    return state == Complete ? takeRecords<formats::AnalogOut>(bytes, staged.sAnalogOut, outputs)
                             : state;
}

template <typename Sent, auto Table, auto Count, int Least = 0>
FamilyState takeTable(ByteReader bytes, StagedDownload& staged) {
    staged.*Count = bytes.byte();
    return staged.*Count < Least ? Refused : takeRecords<Sent>(bytes, staged.*Table, staged.*Count);
}

template <typename Sent, auto Table, auto Count>
FamilyState takeHart(ByteReader bytes, StagedDownload& staged) {
    using Long = formats::WithScales<Sent>;
    const std::size_t records = staged.modules.firstBlock - 1;
    if (records % sizeof(Long) != 0 || records == 0)
        return takeTable<Sent, Table, Count>(bytes, staged);
    const FamilyState state = takeTable<Long, Table, Count>(bytes, staged);
    if (std::same_as<Sent, formats::HartIn> ||
        staged.ucNumberOfAnalogInHart + staged.ucNumberOfAnalogOutHart <= IO_HART_MODULES)
        return state;
    UdpLogMsg("Hart more than 16!!!");
    return Refused;
}

std::uint8_t countOf(const auto& table) {
    return static_cast<std::uint8_t>(
        std::ranges::count_if(table, [](const auto& module) { return isPresent(module); }));
}

/// Local and remote analog modules share their counts: `Other` is the table that keeps its modules.
template <auto Table, auto Count, auto... Other>
void empty(StagedDownload& staged) {
    (staged.*Table).fill({});
    staged.*Count = (0 + ... + countOf(staged.*Other));
}

struct Family {
    LadderCommandCode code;
    bool isStream;
    int emptyUpTo; ///< bytes of a command that only says that there are no such modules
    FamilyState (*take)(ByteReader bytes, StagedDownload& staged);
    void (*empty)(StagedDownload& staged);
};

using S = StagedDownload;
constexpr auto ANALOG_INS = &S::ucNumberOfAnalogInModules,
               ANALOG_OUTS = &S::ucNumberOfAnalogOutModules,
               TEMPERATURES = &S::ucNumberOfTempModules, PULSES = &S::ucNumberOfPulseModules,
               HART_INS = &S::ucNumberOfAnalogInHart, HART_OUTS = &S::ucNumberOfAnalogOutHart;

/// The first six in the order in which COMMAND_RESET_MODULES numbers them.
constexpr Family FAMILIES[NUM_MODULE_FAMILIES] = {
    {COMMAND_ANALOG_MODULES, true, 1, takeAnalog,
     [](S& staged) {
         empty<&S::sAnalogIn, ANALOG_INS, &S::sAnalogInX>(staged);
         empty<&S::sAnalogOut, ANALOG_OUTS, &S::sAnalogOutX>(staged);
     }},
    {COMMAND_TEMPERATURE_MODULES, true, -1,
     takeTable<formats::Temperature, &S::sTemperatureIn, TEMPERATURES, 1>,
     empty<&S::sTemperatureIn, TEMPERATURES>},
    {COMMAND_REMOTE_ANALOG_OUT, false, 0,
     takeTable<formats::RemoteOut, &S::sAnalogOutX, ANALOG_OUTS>,
     empty<&S::sAnalogOutX, ANALOG_OUTS, &S::sAnalogOut>},
    {COMMAND_REMOTE_ANALOG_IN, false, 0, takeTable<formats::RemoteIn, &S::sAnalogInX, ANALOG_INS>,
     empty<&S::sAnalogInX, ANALOG_INS, &S::sAnalogIn>},
    {COMMAND_HART_IN, false, 0, takeHart<formats::HartIn, &S::sAnalogInHart, HART_INS>,
     empty<&S::sAnalogInHart, HART_INS>},
    {COMMAND_HART_OUT, false, 0, takeHart<formats::HartOut, &S::sAnalogOutHart, HART_OUTS>,
     empty<&S::sAnalogOutHart, HART_OUTS>},
    {COMMAND_PULSE_MODULES, true, -1, takeTable<formats::Pulse, &S::sDataPulse, PULSES, 1>,
     empty<&S::sDataPulse, PULSES>},
};
constexpr std::size_t RESETTABLE = 6;

constexpr LadderCommandCode commandOf(IOType module) {
    switch (module) {
    case IO_8AO_IOR:
        return COMMAND_REMOTE_ANALOG_OUT;
    case IO_8AI_IOR:
        return COMMAND_REMOTE_ANALOG_IN;
    case IO_8HARTOUT:
        return COMMAND_HART_OUT;
    case IO_8HARTIN:
        return COMMAND_HART_IN;
    case IO_8TEMP:
        return COMMAND_TEMPERATURE_MODULES;
    case IO_16PUL:
        return COMMAND_PULSE_MODULES;
    default:
        return COMMAND_ANALOG_MODULES;
    }
}

/// Adds a block to the family's bytes; false when it is not the next one of them.
bool join(ModuleBlocks& blocks, const Family& family, bool continues, std::uint8_t number,
          std::span<const std::uint8_t> data) {
    if (!continues) {
        blocks.code = family.code;
        blocks.size = blocks.count = 0;
        blocks.firstBlock = static_cast<std::uint16_t>(data.size());
    }
    if (blocks.code != family.code ||
        (family.isStream && number != blocks.count && number != LAST_BLOCK))
        return false;
    const std::size_t taken = std::min(data.size(), blocks.bytes.size() - blocks.size);
    std::copy_n(data.begin(), taken, blocks.bytes.begin() + blocks.size);
    blocks.size = static_cast<std::uint16_t>(blocks.size + taken);
    ++blocks.count;
    return true;
}

FamilyState takeFamilyBlock(StagedDownload& staged, const Family& family, bool continues,
                            std::uint8_t number, std::span<const std::uint8_t> data) {
    ModuleBlocks& blocks = staged.modules;
    family.empty(staged);
    if (!join(blocks, family, continues, number, data))
        return Refused;
    const FamilyState state =
        family.take(ByteReader(std::span(blocks.bytes).first(blocks.size)), staged);
    const bool last =
        number == LAST_BLOCK || (family.isStream && data.size() < formats::STREAM_BLOCK);
    return state == UnderWay && last ? Refused : state;
}

// --- what a module takes with it into the next download ------------------------------------------

void carry(SAnalogIn& next, const SAnalogIn& old) {
    std::ranges::copy(old.value, next.value);
    next.failures = old.failures;
    next.bIsThere = old.bIsThere;
}

void carry(SAnalogOut& next, const SAnalogOut& old) {
    std::ranges::copy(old.value, next.value);
}

void carry(SAnalogOutX& next, const SAnalogOutX& old) {
    std::ranges::copy(old.value, next.value);
    next.status = old.status;
}

void carry(SAnalogHart& next, const SAnalogHart& old) {
    next.status = old.status;
    for (std::size_t i = 0; i < HART_LOOPS; ++i) {
        SHart& loop = next.channel[i];
        for (std::size_t variable = 0; variable < HART_VARIABLES; ++variable) {
            if (variable != HART_CURRENT && loop.VarC[variable] != old.channel[i].VarC[variable])
                continue;
            loop.status[variable] = old.channel[i].status[variable];
            loop.value[variable] = old.channel[i].value[variable];
        }
    }
}

/// A channel that measures something else has no value until the module has one.
void carry(STemperatureIn& next, const STemperatureIn& old) {
    if (std::memcmp(next.channel, old.channel, sizeof next.channel) == 0) {
        next = old;
        return;
    }
    const auto whatIsMeasured = [](const SConfigTemp& channel) {
        return std::tuple(channel.SensorClass, channel.Connection, channel.EngUnit);
    };
    for (std::size_t i = 0; i < std::size(next.channel); ++i)
        if (whatIsMeasured(next.channel[i]) == whatIsMeasured(old.channel[i])) {
            next.value[i] = old.value[i];
            next.failed &= static_cast<std::uint8_t>(old.failed | ~(1u << i));
        }
}

void carry(SDataPulse& next, const SDataPulse& old) {
    SDataPulse live = old;
    for (std::size_t i = 0; i < std::size(live.channel); ++i) {
        live.channel[i].HI = next.channel[i].HI;
        live.channel[i].LO = next.channel[i].LO;
        live.channel[i].P = next.channel[i].P;
    }
    next = live;
}

/// A module that the ladder has not had: its outputs go on from what the blocks have put out.
void carryOutputsOfBlocks(SAnalogOut& next) {
    if (const ModuleInfo blocks = declaredModule(IOChannel(next.code)); blocks.type == IO_4AO)
        std::ranges::copy(blocks.area.as<Image4AO>()->outputs, next.value);
}
void carryOutputsOfBlocks(SAnalogHart& next) {
    const ModuleInfo blocks = declaredModule(IOChannel(next.code));
    for (std::size_t i = 0; blocks.type == IO_8HARTOUT && i < HART_LOOPS; ++i)
        next.channel[i].value[HART_CURRENT] =
            blocks.area.as<ImageHart>()->loops[i].variables[HART_CURRENT].value;
}
void carryOutputsOfBlocks(const auto&) {}

} // namespace

HostResult DownloadModules(Command& command) {
    StagedDownload& staged = command.staged;
    const Family& family =
        *std::ranges::find(FAMILIES, LadderCommandCode{command.kind}, &Family::code);
    FamilyState& state = staged.modules.state[&family - FAMILIES];
    const auto data = command.data.rest();
    BlockList& list = staged.lists[command.kind];
    const bool repeated = list.isRepeated(command.number);
    list.note(command.number, list.taken); // a refused one too
    if (!std::exchange(staged.declaresModules, true) && family.code == COMMAND_REMOTE_ANALOG_OUT)
        UdpLogMsg("AO - ALTERACAO ONLINE !!!!");

    // A stream whose last block is full may end with it, or with an empty one.
    const bool endsStream = family.isStream && state == Complete && data.empty();
    if (state != UnderWay && !endsStream && std::ssize(data) <= family.emptyUpTo) {
        family.empty(staged);
        state = Awaited;
        return LADDER_DONE;
    }
    if (endsStream || repeated || state == Complete || (state == Refused && command.number != 0))
        return endsStream ? LADDER_DONE : LADDER_FAILED;
    state = takeFamilyBlock(staged, family, state == UnderWay, command.number, data);
    if (state != Refused)
        return LADDER_DONE;
    family.empty(staged);
    return LADDER_FAILED;
}

HostResult ResetAnaCfg(Command& command) {
    const std::uint8_t kind = command.data.byte();
    StagedDownload& staged = command.staged;
    if (kind >= RESETTABLE || !pLadder->awaitActivation() || !staged.had(command.link))
        return LADDER_DONE;
    if (std::exchange(staged.modules.state[kind], Awaited) == UnderWay)
        FAMILIES[kind].empty(staged);
    staged.lists[FAMILIES[kind].code] = {};
    return LADDER_DONE;
}

bool StagedDownload::lacksModules() const {
    return std::ranges::count(modules.state, UnderWay) != 0;
}

bool StagedDownload::isOfModules(std::uint8_t kind) {
    return std::ranges::find(FAMILIES, kind, &Family::code) != std::end(FAMILIES);
}

bool StagedDownload::brings(IOType module) const {
    return lists[commandOf(module)].hasBegun();
}

void StagedDownload::dropModulesLeftOut() {
    const bool isOtherRack = ulTypeOfRack != nvol1131.ulTypeOfRack;
    const bool keepsAll = isOfSameProject();
    std::bitset<IO_RACKS * IO_LOCAL_SLOTS> taken;
    const auto place = [](const auto& module) {
        return module.rack * IO_LOCAL_SLOTS + module.slot;
    };
    for (std::size_t group = 0; group < NUM_LOCAL_GROUPS; ++group)
        if (sPoint[group].configured)
            taken.set(group / 2);
    forEachModuleTable([&](auto&, auto& table, IOType type) {
        for (const auto& module : table)
            if (isPresent(module) && brings(type))
                taken.set(place(module));
    });
    forEachModuleTable([&](auto&, auto& table, IOType type) {
        if (brings(type))
            return;
        const bool goes = isOtherRack || !(keepsAll || commandOf(type) == COMMAND_ANALOG_MODULES);
        const auto dropped = std::ranges::remove_if(table, [&](const auto& module) {
            return !isPresent(module) || goes || taken[place(module)];
        });
        std::ranges::fill(dropped, typename std::remove_cvref_t<decltype(table)>::value_type{});
    });
    ucNumberOfAnalogInModules = std::max(countOf(sAnalogIn), countOf(sAnalogInX));
    ucNumberOfAnalogOutModules = std::max(countOf(sAnalogOut), countOf(sAnalogOutX));
    ucNumberOfAnalogInHart = countOf(sAnalogInHart);
    ucNumberOfAnalogOutHart = countOf(sAnalogOutHart);
    ucNumberOfTempModules = countOf(sTemperatureIn);
    ucNumberOfPulseModules = countOf(sDataPulse);
}

void StagedDownload::carryLiveValues(bool isOfSameProject) {
    // An activation that is done again finds the old records half replaced.
    if (modules.carried)
        return;
    forEachModuleTable([&](auto& inForce, auto& brought, IOType type) {
        if (!isOfSameProject && brings(type) && getInOutType(type) != IO_OUTPUT)
            return;
        for (auto& module : brought) {
            if (!isPresent(module))
                continue;
            if (const auto* old = findModule(inForce, module.code))
                carry(module, *old);
            else
                carryOutputsOfBlocks(module);
        }
    });
    bsp::orderStores();
    modules.carried = true;
}

} // namespace ladder
