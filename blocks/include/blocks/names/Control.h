// The parameter names of the control blocks.
// New ones are numbered from 0x1600 to 0x17FF.
#pragma once

#include <blocks/names/Common.h>

namespace blocks::names {

PARAMETER_NAME(AD_GAIN_ACTION, 0x1600, "terms that the curve's gain multiplies");
PARAMETER_NAME(AD_GAIN_IN, 0x1601,
               "what the gain follows with AD_GAIN_IN_SEL input; while bad, the gain stays");
PARAMETER_NAME(AD_GAIN_IN_SEL, 0x1602, "what the gain follows; error makes ERROR_TYPE linear");
PARAMETER_NAME(ARW_LOW, 0x1603, "OUT below which the integral stops falling; infinite: OUT_LO_LIM");
PARAMETER_NAME(ARW_UP, 0x1604, "OUT above which the integral stops rising; infinite: OUT_HI_LIM");
PARAMETER_NAME(AUTO_CYCLE, 0x1605, "1: at its end the program begins again");
PARAMETER_NAME(BKCAL_IN_1, 0x1606,
               "BKCAL_OUT of the block that OUT_1 feeds; without it OUT_1 stands still");
PARAMETER_NAME(BKCAL_IN_2, 0x1607,
               "BKCAL_OUT of the block that OUT_2 feeds; without it OUT_2 stands still");
PARAMETER_NAME(DEAD_BAND, 0x1608,
               "% of PV_SCALE around the setpoint, half on each side, where nothing moves");
PARAMETER_NAME(DELAY_TIME, 0x1609, "s of dead time, at most 999 times SAMPLE_TIME; can be linked");
PARAMETER_NAME(DURATION, 0x160A,
               "s that each of the 10 segments takes; the first 0 ends the program");
PARAMETER_NAME(ERROR_BAND, 0x160B,
               "% of PV_SCALE on each side of SP where GAIN_BAND counts; 0 none");
PARAMETER_NAME(ERROR_TYPE, 0x160C, "which error the controller works with");
PARAMETER_NAME(FILTER, 0x160D,
               "s: smooths the difference between IN_1 and the delayed IN_2; 0 not");
PARAMETER_NAME(GAIN_1, 0x160E, "factor of OUT_1 in the limiter; while it is 0, so is OUT_1");
PARAMETER_NAME(GAIN_BAND, 0x160F,
               "factor of the error within ERROR_BAND, with ERROR_TYPE gap; 0 ignores it");
PARAMETER_NAME(HI_BIAS_1, 0x1610, "highest SP for OUT: IN_1 x HI_GAIN_1 + HI_BIAS_1");
PARAMETER_NAME(HI_GAIN_1, 0x1611, "highest SP for OUT: IN_1 x HI_GAIN_1 + HI_BIAS_1");
PARAMETER_NAME(HYSTERESIS, 0x1612, "kept for hosts; the block does not use it");
PARAMETER_NAME(HYST_VAL, 0x1613,
               "how far SP has to come back into OUT_1's range before OUT_1 follows again");
PARAMETER_NAME(IN_ARRAY, 0x1614, "SP where OUT_1's range begins and ends, then where OUT_2's does");
PARAMETER_NAME(JOG_TIME, 0x1615,
               "s that the valve runs for each write to OUT_D in Man; 0 not at all");
PARAMETER_NAME(LOCKVAL, 0x1616,
               "above its range OUT_1 stays at that end (lock) or goes to its lower value");
PARAMETER_NAME(LO_BIAS_1, 0x1617, "lowest SP for OUT: IN_1 x LO_GAIN_1 - LO_BIAS_1");
PARAMETER_NAME(LO_GAIN_1, 0x1618, "lowest SP for OUT: IN_1 x LO_GAIN_1 - LO_BIAS_1");
PARAMETER_NAME(MODE_IND, 0x1619,
               "sum: 128 OOS, 64 IMan, 32 LO, 16 Man, 8 Auto, 4 Cas, 2 RCas, 1 ROut");
PARAMETER_NAME(MODE_OUT, 0x161A, "1 while the block is in one of the modes of MODE_IND");
PARAMETER_NAME(NOT_SEL_VAL, 0x161B,
               "selector: OUT while OUT_1 has the setpoint; uncertain, so an AO ignores it");
PARAMETER_NAME(NOT_SEL_VAL_1, 0x161C,
               "selector: OUT_1 while OUT has the setpoint; an AO ignores it too");
PARAMETER_NAME(OP_CMD_SPG, 0x161D, "an operator's command; those for segments work in Man");
PARAMETER_NAME(OSDL_OPTS, 0x161E, "options; those for IN and IN_1 are the limiter's");
PARAMETER_NAME(OUT_1_RANGE, 0x161F, "range and unit for displays; the block does not use it");
PARAMETER_NAME(OUT_2_RANGE, 0x1620, SAME_AS(OUT_1_RANGE));
PARAMETER_NAME(OUT_ARRAY, 0x1621, "the outputs there; as they come, OUT_1 is at 100 while SP is 0");
PARAMETER_NAME(OUT_TYPE, 0x1622, "SP to the output that OP_SELECT names, or to both");
PARAMETER_NAME(PAUSE, 0x1623, "on: the program waits");
PARAMETER_NAME(PAUSE_CAUSE, 0x1624, "sum of what the program waits for");
PARAMETER_NAME(PID_TYPE, 0x1625,
               "0 D on PV, 1 on error, 2 P, D on PV, 3 sampled PI; 4 to 7 GAIN in P only");
PARAMETER_NAME(PRED_SELECTOR, 0x1626,
               "bypassed: OUT is IN_1; delay: IN_2, delayed; predictor: for a control loop");
PARAMETER_NAME(PULSE_DUR, 0x1627,
               "s: shortest pulse to the valve; smaller moves wait until they add up");
PARAMETER_NAME(SAMPLE_TIME, 0x1628, "s between two samples of IN_2; OUT changes that often");
PARAMETER_NAME(SAMP_ON, 0x1629,
               "s of each SAMP_PER in which the integral acts, with PID_TYPE 3 or 7; 0 all");
PARAMETER_NAME(SAMP_PER, 0x162A,
               "s: period of the sampling; below SAMP_ON the integral always acts");
PARAMETER_NAME(SPG_STATE, 0x162B, "what the program does; only from ready it can be started");
PARAMETER_NAME(START, 0x162C, "starts the program when it turns on, in the state ready");
PARAMETER_NAME(START_TYPE, 0x162D,
               "OUT begins at START_VAL, or at BKCAL_IN and keeps DURATION or slope");
PARAMETER_NAME(START_VAL, 0x162E,
               "OUT at the beginning of the first segment, then at the end of each");
PARAMETER_NAME(STEP_POSN, 0x162F,
               "number of the segment; written in Man or OOS it moves the program");
PARAMETER_NAME(TF_A, 0x1630,
               "the transfer function (A s^2 + B s + C) / (D s^2 + E s + F), times in s");
PARAMETER_NAME(TF_B, 0x1631, SAME_AS(TF_A));
PARAMETER_NAME(TF_BAL_TIME, 0x1632,
               "s over which OUT moves from the operator's value to the result, in Auto");
PARAMETER_NAME(TF_C, 0x1633, SAME_AS(TF_A));
PARAMETER_NAME(TF_D, 0x1634, SAME_AS(TF_A));
PARAMETER_NAME(TF_E, 0x1635, SAME_AS(TF_A));
PARAMETER_NAME(TF_F, 0x1636, SAME_AS(TF_A));
PARAMETER_NAME(TIME_POSN, 0x1637, "s since the segment began; written in Man it moves the program");
PARAMETER_NAME(TIME_POSN_T, 0x1638,
               "s since the program began; written in Man it moves the program");
PARAMETER_NAME(TRAVEL_TIME, 0x1639, "s that the valve takes from end to end");

} // namespace blocks::names
