// The channels of analog and HART modules, as engineering values.
//
// The instructions only convert to and from the modules' records; the module scan does the rest.
// One that runs and names no module of the project writes nothing but ENO. A failed input reads as
// a value far above its range, and an output keeps its last value while its input is no number.

#include "instructions/FailureValues.h"
#include "instructions/Floats.h"
#include "instructions/Rows.h"
#include "instructions/Signals.h"
#include <1131/ModuleFormats.h>
#include <Platform/Log.h>
#include <Redund/Redundancy.h>
#include <rackio/ModuleBus.h>

namespace ladder {
namespace {

constexpr std::size_t CHANNELS = 8;
constexpr char MODULE[] = "module: rack x 1000 + slot x 100";
constexpr char HART_CHANNEL[] = "channel: module + 10 x its number";

template <typename Table>
auto* remoteModule(Table& table, std::uint32_t code) {
    return IMBRackType() == RACK_REMOTE_IO ? findModule(table, code) : nullptr;
}

/// `run(running)`, in every scan. An instruction runs while it is enabled and the program is not
/// saved; ENO tells that.
template <typename Operands>
void unlessSaved(CLadder&, const Enabled<Operands>& o) {
    const bool running = o.en != BOOL_OFF && !programImage.isSaved;
    o.eno = truth(running);
    o.operands.run(running);
}

// --- the loop current of a HART channel ----------------------------------------------------------

constexpr std::size_t CURRENT = 8; ///< behind the variables
constexpr float LOW_MA = 4, HIGH_MA = 20, SPAN_MA = HIGH_MA - LOW_MA;

bool isBad(const SHart& channel, std::size_t variable = CURRENT) {
    constexpr std::uint8_t GOOD = 0x80;
    return channel.status[variable] < GOOD;
}

float valueOf(const SHart& channel) {
    if (isBad(channel))
        return farAbove(channel.f100);
    return (channel.value[CURRENT] - LOW_MA) * (channel.f100 - channel.f0) / SPAN_MA + channel.f0;
}

float rise(const SHart& channel, float value) {
    return SPAN_MA * value - SPAN_MA * channel.f0;
}

/// A range without a span gives a running channel the highest current.
void drive(SHart& channel, float value, bool running = true) {
    const float span = channel.f100 - channel.f0;
    const float current = running && span == 0 ? HIGH_MA : rise(channel, value) / span + LOW_MA;
    storeFinite(channel.value[CURRENT], raisedThenLowered(current, LOW_MA, HIGH_MA));
}

// --- whole modules -------------------------------------------------------------------------------

struct LocalOutputs {
    Several<FloatS, 4> safe = each("safe value of channel 0"), in = each("channel 0");
    LongS code{MODULE};

    void run(bool running) const {
        SAnalogOut* module = findModule(programImage.sAnalogOut, code);
        for (std::size_t i = 0; module && i < in.size(); ++i) {
            const SChannelScale& scale = module->scale[i];
            if (const auto word = localOutput(countsOf((running ? in : safe)[i], scale), scale))
                module->value[i] = *word;
        }
    }
};

struct LocalInputs {
    Several<FloatD, CHANNELS> out = each("channel 0");
    LongS code{MODULE};

    void disable() const {}
    void run(const CLadder&) const {
        const SAnalogIn* module = findModule(nvol1131.sAnalogIn, code);
        for (std::size_t i = 0; module && i < CHANNELS; ++i)
            if (const auto value = localInput(module->value[i], module->scale[i]))
                out[i] =
                    module->bIsThere == MODULE_FAILED ? farAbove(module->scale[i].E100) : *value;
    }
};

/// Of a remote module, or else of a HART module, which has no safe values here.
struct OtherOutputs {
    Several<FloatS, 4> first = each("channel 0");
    LongD faults{"bits of the faulty channels"};
    Several<FloatS, 4> further = each("channel 0");
    LongS code{MODULE};

    float in(std::size_t i) const {
        return i < first.size() ? first[i] : further[i - first.size()];
    }

    void run(bool running) const {
        if (SAnalogOutX* remote = remoteModule(programImage.sAnalogOutX, code))
            write(*remote, running);
        else if (SAnalogHart* hart = findModule(programImage.sAnalogOutHart, code); hart && running)
            write(*hart);
    }
    /// In save mode the card takes its safe value or keeps the last one by itself, and goes on from
    /// there when the mode ends or the program stops.
    void write(SAnalogOutX& module, bool running) const {
        faults = module.status;
        for (std::size_t i = 0; i < CHANNELS; ++i) {
            const auto word = remoteOutput(running ? in(i) : module.safe[i].get(), module.scale[i]);
            if (word && !programImage.isSaved)
                module.value[i] = *word;
            else if (word && module.behaviour[i] != formats::KEEP_LAST)
                module.value[i] = module.safeValue[i];
        }
    }
    void write(SAnalogHart& module) const {
        faults = module.status;
        for (std::size_t i = 0; i < CHANNELS; ++i) {
            SHart& channel = module.channel[i];
            drive(channel, in(i));
            const float up = rise(channel, in(i)), span = channel.f100 - channel.f0;
            if (redundancy().logs1131Commands())
                UdpLogMsg("i = %zu,f1 = %f,f2 = %f,f3 = %f,V = %f", i, up, span, up / span,
                          channel.value[CURRENT].get());
        }
    }
};

struct OtherInputs {
    Several<FloatD, CHANNELS> out = each("channel 0");
    LongS code{MODULE};
    LongD faults{"bits of the faulty channels"};

    void disable() const {}
    void run(const CLadder&) const {
        if (const SAnalogIn* remote = remoteModule(nvol1131.sAnalogInX, code))
            read(*remote);
        else if (const SAnalogHart* hart = findModule(nvol1131.sAnalogInHart, code))
            read(*hart);
    }
    void read(const SAnalogIn& module) const {
        std::uint32_t bits = module.failures;
        for (std::size_t i = 0; i < CHANNELS; ++i) {
            const SChannelScale& scale = module.scale[i];
            if (module.bIsThere != MODULE_FAILED)
                bits |= isRemoteInputFaulty(module.value[i], scale) << i;
            if (module.bIsThere == MODULE_FAILED || bits >> i & 1)
                out[i] = farAbove(scale.E100);
            else if (const auto value = remoteInput(module.value[i], scale))
                out[i] = *value;
        }
        faults = bits;
    }
    void read(const SAnalogHart& module) const {
        std::uint32_t bits = 0;
        for (std::size_t i = 0; i < CHANNELS; ++i) {
            bits |= isBad(module.channel[i]) << i;
            storeFinite(out[i], valueOf(module.channel[i]));
            if (redundancy().logs1131Commands())
                log(module, i);
        }
        faults = bits;
    }
    /// Beside the current of the output module at the same place of its table.
    void log(const SAnalogHart& module, std::size_t i) const {
        const SHart& channel = module.channel[i];
        const SAnalogHart& output =
            nvol1131.sAnalogOutHart[&module - nvol1131.sAnalogInHart.data()];
        const float up = channel.value[CURRENT] - LOW_MA, span = channel.f100 - channel.f0;
        UdpLogMsg("j = %zu,f1 = %f,f2 = %f,f3 = %f,V = %f, V1 = %f", i, up, span, up * span,
                  output.channel[i].value[CURRENT].get(), out[i].get());
    }
};

// --- single HART channels ------------------------------------------------------------------------

using HartTable = decltype(nvol1131.sAnalogInHart);
using Variables = Several<FloatD, CURRENT>;

/// An address between those of two channels names the last channel.
SHart* findChannel(HartTable& table, std::uint32_t address) {
    constexpr std::uint32_t LAST = CHANNELS - 1;
    SAnalogHart* module = findModule(table, address - address % 100);
    if (!module || address % 100 > 10 * LAST)
        return nullptr;
    return &module->channel[address % 10 == 0 ? address % 100 / 10 : LAST];
}

void readVariables(const SHart& channel, const Variables& out) {
    for (std::size_t i = 0; i < out.size(); ++i)
        out[i] = channel.value[i];
}

struct HartInput {
    Variables variables = each("variable 0");
    LongS address{HART_CHANNEL};
    FloatD out{"output"};

    void run(bool running) const {
        if (const SHart* channel = findChannel(nvol1131.sAnalogInHart, address);
            channel && running) {
            readVariables(*channel, variables);
            storeFinite(out, valueOf(*channel));
        }
    }
};

struct HartOutput {
    Variables variables = each("variable 0");
    FloatS safe{"safe value"}, in{"input"};
    LongS address{HART_CHANNEL};

    void run(bool running) const {
        SHart* channel = findChannel(programImage.sAnalogOutHart, address);
        if (channel && running)
            readVariables(*channel, variables);
        if (channel)
            drive(*channel, running ? in : safe, running);
    }
};

struct HartStatus {
    Several<Bool, 8> bad = each("not good");
    Several<LongS, 8> address =
        each("(module + 10 x channel + its number, 8 the current) of variable");

    void run(bool running) const {
        for (std::size_t i = 0; i < bad.size(); ++i) {
            const std::uint32_t variable = address[i] % 10;
            if (!running)
                bad[i] = BOOL_OFF;
            else if (variable <= CURRENT)
                for (HartTable* table : {&nvol1131.sAnalogInHart, &nvol1131.sAnalogOutHart})
                    if (const SHart* channel = findChannel(*table, address[i] - variable))
                        bad[i] = truth(isBad(*channel, variable));
        }
    }
};

constexpr Row ROWS[] = {
    row<unlessSaved<LocalOutputs>>(120, "_MAO", 11, 21.6e-6, "analog outputs", Trait::SafeValues),
    row<enabled<LocalInputs>>(121, "_MAI", 11, 20.85e-6,
                              "analog inputs; of a failed module 2.25 x the high end"),
    row<unlessSaved<OtherOutputs>>(185, "_MAOx", 12, 21.6e-6, "remote or HART analog outputs"),
    row<enabled<OtherInputs>>(186, "_MAIx", 12, 20.85e-6,
                              "remote or HART analog inputs; a failed one as in _MAI"),
    row<unlessSaved<HartInput>>(192, "_AIh", 12, 21.6e-6,
                                "one HART input, with its variables; failed as in _MAI"),
    row<unlessSaved<HartOutput>>(193, "_AOh", 13, 20.85e-6, "one HART output, with its variables"),
    row<unlessSaved<HartStatus>>(195, "_STSh", 18, 177e-6, "statuses of HART variables"),
};

} // namespace

Family analogModules() {
    return ROWS;
}

} // namespace ladder
