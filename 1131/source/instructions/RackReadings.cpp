// What the module scan has found out about the rack's modules.

#include "instructions/FailureValues.h"
#include "instructions/Rows.h"
#include <rackio/ModuleBus.h>
#include <rackio/PowerSupply.h>

namespace ladder {
namespace {

/// Whether a slot holds another module than the project expects, or has no power. So it is with a
/// slot that does not exist.
bool isFaulty(const CLadder& ladder, std::uint32_t rack, std::uint32_t slot) {
    constexpr std::uint8_t EXPECTED_EMPTY = 0xEA, NO_ANSWER = 0xFF;
    // Tested before the bounds below, so in a remote I/O rack even a slot that does not exist is
    // not reported as faulty.
    if (IMBRackType() == RACK_REMOTE_IO)
        return false;
    // Must come before the table reads below, because rack and slot are operands of the ladder
    // program and index the arrays directly.
    if (rack >= IO_RACKS || slot >= IO_LOCAL_SLOTS)
        return true;
    if (ladder.aucRackDiag[rack] == 0 || ladder.aucRackDiag[rack] == RACK_FAILED)
        return true;
    const std::uint8_t found = nvol1131.ucModuleIdHW[rack * IO_LOCAL_SLOTS + slot];
    const std::uint8_t expected = nvol1131.ucModuleIdDWL[rack * IO_LOCAL_SLOTS + slot];
    // With 0xEA expected, an answer of 0xFF or 0 is in order, while 0x12 is a fault. With 0x12
    // expected, 0xFF is a fault too.
    return found != expected && !(expected == EXPECTED_EMPTY && (found == NO_ANSWER || found == 0));
}

struct SlotStatus {
    struct Place {
        LongS rack{"rack of place"}, slot{"slot of place"};
    };
    Several<Bool, 8> faulty = each("fault in place");
    Place places[8];

    // While EN is off the outputs keep their last readings; ENO tells that they are old.
    void disable() const {}
    void run(const CLadder& ladder) const {
        // Leaves the last flags standing rather than comparing against ids that are out of date.
        if (ladder.areModuleIdsOutdated)
            return;
        for (std::size_t i = 0; i < faulty.size(); ++i)
            faulty[i] = truth(isFaulty(ladder, places[i].rack, places[i].slot));
    }
};

struct Temperatures {
    Several<FloatD, 8> out = each("channel 0");
    LongS code{"module: rack x 1000 + slot x 100"};
    LongD failed{"bits of the failed channels"};

    void disable() const {}
    void run(const CLadder&) const {
        const STemperatureIn* module = findModule(nvol1131.sTemperatureIn, code);
        if (!module)
            return;
        // Bit i of `failed` belongs to channel i: with 5, channels 0 and 2 get their burn-out
        // value and the others their reading.
        for (std::size_t i = 0; i < out.size(); ++i)
            out[i] = module->failed >> i & 1 ? burnOut(module->channel[i]) : module->value[i].get();
        failed = module->failed;
    }
    static float burnOut(const SConfigTemp& channel) {
        return channel.BurnoutSt ? farAbove(channel.fHighRange) : farBelow(channel.fLowRange);
    }
};

constexpr Row ROWS[] = {
    row<enabled<Temperatures>>(130, "_TEMP", 12, 18.9e-6, "the channels of a temperature module"),
    row<enabled<SlotStatus>>(159, "_STATUS", 26, 85.7e-6, "slots with a wrong module or no power"),
};

} // namespace

Family rackReadings() {
    return ROWS;
}

} // namespace ladder
