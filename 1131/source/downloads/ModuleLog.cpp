#include "downloads/ModuleLog.h"

#include <Redund/Redundancy.h>
#include <rackio/Debug.h>
#include <rackio/ModuleAreas.h>

namespace ladder {

namespace {

template <typename... Values>
void trace(const char* format, Values... values) {
    logIf(redundancy().logs1131Commands(), format, values...);
}

void tracePlace(const char* format, std::uint16_t code) {
    const IOChannel at(code);
    trace(format, at.rack, at.slot);
}

void traceVariables(const formats::HartIn& sent, const char* loopFormat, const char* codeFormat) {
    for (int loop = 0; const auto& codes : sent.variables) {
        trace(loopFormat, loop++);
        for (const std::uint8_t code : codes)
            trace(codeFormat, code);
    }
}

} // namespace

void logRecord(const formats::RemoteOut& sent, std::size_t number, std::size_t count) {
    if (number == 0)
        UdpLogMsg("ucNumberOfAnalogOutModules = %zu", count);
    UdpLogMsg("ucNumberOfModules = %zu", number);
    for (int i = 0; const auto& channel : sent.channel) {
        UdpLogMsg("AnaOut ch = %d", i++);
        UdpLogMsg("AnaOut behavior = %d", channel.behaviour);
        UdpLogMsg("AnaOut Range = %d", channel.range);
        UdpLogMsg("AnaOut E0 = %f", channel.scale.E0.get());
        UdpLogMsg("AnaOut E100 = %f", channel.scale.E100.get());
        UdpLogMsg("AnaOut safe value = %f", channel.safe.get());
    }
}

void logRecord(const formats::RemoteIn& sent, std::size_t, std::size_t) {
    tracePlace("HartX= %d, %d", sent.code);
    for (int i = 0; const auto& channel : sent.channel) {
        trace("AnaIx ch = %d", i++);
        trace("AnaIn Range = %d", channel.range);
        trace("AnaIn E0 = %f", channel.scale.E0.get());
        trace("AnaIn E100 = %f", channel.scale.E100.get());
    }
}

void logRecord(const formats::HartIn& sent, std::size_t, std::size_t) {
    tracePlace("HartIn= %d, %d", sent.code);
    traceVariables(sent, "HartIx ch = %d", "HartIn VarC = %d");
}

void logRecord(const formats::HartOut& sent, std::size_t, std::size_t) {
    traceVariables(sent, "HartOut ch = %d", "Hartout VarC = %d");
    for (const std::uint8_t behaviour : sent.safeBehaviour)
        trace("HartOut sb = %d", behaviour);
}

void logScales(const formats::Scale (&scales)[8]) {
    for (const formats::Scale& scale : scales)
        trace("f0 = %f f100 = %f", scale.E0.get(), scale.E100.get());
}

void logRecord(const formats::Pulse& sent, std::size_t, std::size_t) {
    const IOChannel at(sent.code);
    if (const ConfModule* slot = IOSgetMIOCfgRS(at.rack, at.slot, IO_LADDER))
        UdpLogMsg("FillPulseStructure [%d,%d] channel=%d nrClient=%d IOType=%d", at.rack, at.slot,
                  sent.code.get(), slot->registrations, slot->type);
}

} // namespace ladder
