// What instructions tell of the rack's modules.

#include "TestInstruction.h"
#include <rackio/PowerSupply.h>

using namespace ladder;

namespace {

// Module data is planted in nvol1131 and in the ladder, one instruction is scanned, and its
// operands are compared. Both module codes are written again for each case because nvol1131
// outlives the instruction.
TEST(RackReadings, ASlotIsFaultyWithAnotherModuleOrWithoutPower) {
    enum { LAST_STATUS = 10, LAST_RACK = 25, LAST_SLOT };
    struct {
        std::uint8_t supply, found, expected;
        double slot, faulty;
    } cases[] = {
        {RACK_GOOD, 13, 13, 2, OFF},  {RACK_NO_ANSWER, 13, 15, 2, ON}, {RACK_GOOD, 0, 0xEA, 2, OFF},
        {RACK_FAILED, 13, 13, 2, ON}, {RACK_GOOD, 13, 13, 4, ON},
    };
    for (const auto& c : cases) {
        TestInstruction status("_STATUS", {{LAST_RACK, 3}, {LAST_SLOT, c.slot}, {LAST_STATUS, 7}});
        status.ladder().aucRackDiag[3] = c.supply;
        // Entry 14 fits rack 3 and slot 2 as 3 * 4 + 2. The last row names slot 4 and expects a
        // fault although the codes in entry 14 agree.
        nvol1131.ucModuleIdHW[14] = c.found;
        nvol1131.ucModuleIdDWL[14] = c.expected;
        status.ladder().areModuleIdsOutdated = true;
        EXPECT_EQ(status.scan()[LAST_STATUS], 7) << "no verdict yet";
        status.ladder().areModuleIdsOutdated = false;
        EXPECT_EQ(status.scan()[LAST_STATUS], c.faulty) << "case " << &c - cases;
    }
}

TEST(RackReadings, AFailedTemperatureLiesOutsideItsRange) {
    enum { FIRST = 3, FAILED = 12 };
    STemperatureIn& module = nvol1131.sTemperatureIn[1]; // behind an empty record of the same code
    module.present = FLAG_ON;
    module.value[0] = 21.5f;
    // Bits 1 to 4 fail channels 1 to 4, so channel 0 still gives 21.5. Operands 4, 6 and 7 then
    // lie below their low limits (-450 < -200, -4.5 < 0, 5 < 20), while BurnoutSt 1 puts operand 5
    // above its high limit (-12.5 > -50).
    module.failed = 0b11110;
    module.channel[1] = {.BurnoutSt = 0, .fLowRange = -200, .fHighRange = 850};
    module.channel[2] = {.BurnoutSt = 1, .fLowRange = -200, .fHighRange = -50};
    module.channel[3] = {.BurnoutSt = 0, .fLowRange = 0, .fHighRange = 100};
    module.channel[4] = {.BurnoutSt = 0, .fLowRange = 20, .fHighRange = 100};
    check({{"_TEMP",
            {},
            {{FIRST, 21.5}, {4, -450}, {5, -12.5}, {6, -4.5}, {7, 5}, {FAILED, 0b11110}}}});
}

} // namespace
