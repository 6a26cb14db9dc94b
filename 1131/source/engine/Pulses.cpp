#include "engine/Pulses.h"

#include <1131/LadderHW.h>
#include <Platform/Log.h>

void ladder::offerPulses() {
    if (ladderSide.getLadInScanType() == LadFreeze)
        return;
    for (SDataPulse& module : nvol1131.sDataPulse)
        for (SPulseChannel& channel : module.channel)
            if (isPresent(module) && channel.taken == PULSES_NEW)
                channel.taken = PULSES_OFFERED;
}
void ladder::dropOfferedPulses() {
    for (SDataPulse& module : nvol1131.sDataPulse)
        for (SPulseChannel& channel : module.channel)
            if (isPresent(module) && channel.taken == PULSES_OFFERED) {
                channel.count = channel.untimed = 0;
                channel.elapsed = 0;
                channel.taken = PULSES_TAKEN;
            }
}

std::uint16_t getPulseVal(std::uint16_t module, std::uint8_t group, std::uint8_t channel,
                          std::uint32_t* delta) {
    SPulseChannel& pulses = nvol1131.sDataPulse[module].channel[group * 8 + channel];
    const std::uint16_t count = pulses.count;
    *delta = pulses.elapsed;
    pulses.taken = PULSES_TAKEN;
    if (DBG_LAD_MIOCFG)
        UdpLogMsg("getPulseVal [%d,%d,%d] --> uiInData=%d lDeltaPulse=%d ", module, group, channel,
                  count, static_cast<int>(*delta));
    pulses.count = pulses.untimed = 0;
    pulses.elapsed = 0;
    return count;
}
