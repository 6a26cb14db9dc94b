// The parameter names of the logic blocks.
// New ones are numbered from 0x1A00 to 0x1BFF.
#pragma once

#include <blocks/names/Common.h>

namespace blocks::names {

PARAMETER_NAME(ALGORITHM_SEL, 0x1A00, "kept for hosts; the block does not use it");
PARAMETER_NAME(COMB_TYPE, 0x1A01, "how many of the inputs must be on for PV_D");
PARAMETER_NAME(CONTENTS_REV, 0x1A02, "kept for hosts, with nothing in it");
PARAMETER_NAME(DISC_OP, 0x1A03, "what the block does with its inputs");
PARAMETER_NAME(FFB_AI, 0x1B00, "value for the ladder, where the project has a line \"block AI\"");
PARAMETER_NAME(FFB_AO, 0x1B01, "value from the ladder, where the project has a line \"block AO\"");
PARAMETER_NAME(FFB_DI, 0x1B02, "state for the ladder, where the project has a line \"block DI\"");
PARAMETER_NAME(FFB_DO, 0x1B03, "state from the ladder, where the project has a line \"block DO\"");
PARAMETER_NAME(FFB_MAI, 0x1B04,
               "16 values for the ladder, where the project has a line \"block MAI\"");
PARAMETER_NAME(FFB_MAO, 0x1B05,
               "16 values from the ladder, where the project has a line \"block MAO\"");
PARAMETER_NAME(FFB_MDI, 0x1B06,
               "64 states for the ladder, where the project has a line \"block MDI\"");
PARAMETER_NAME(FFB_MDO, 0x1B07,
               "64 states from the ladder, where the project has a line \"block MDO\"");
PARAMETER_NAME(FILE_LOCATOR, 0x1A04, "kept for hosts; the block does not use it");
PARAMETER_NAME(FILE_REV, 0x1A05, SAME_AS(CONTENTS_REV));
PARAMETER_NAME(N_START, 0x1A06, "how often PV_D has turned on since the timer began anew");
PARAMETER_NAME(OUT_EXP, 0x1A07, "s that the timer has run");
PARAMETER_NAME(OUT_REM, 0x1A08, "s that the timer still has to run");
PARAMETER_NAME(PRE_OUT_D, 0x1A09, "OUT_D before it is inverted, computed in Man too");
PARAMETER_NAME(QUIES_OPT, 0x1A0A, "what OUT_EXP and OUT_REM do while the timer rests");
PARAMETER_NAME(SET_IN, 0x1A0B,
               "on: OUT_D becomes 1; not linked, it needs STATUS Good, or OUT_D is bad");
PARAMETER_NAME(TIMER_SP, 0x1A0C, "s of the delay, the pulse or the debouncing; 0 none");
PARAMETER_NAME(TIMER_TYPE, 0x1A0D, "what the timer makes of PV_D; compare is the same as delay");

} // namespace blocks::names
