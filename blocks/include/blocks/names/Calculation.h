// The parameter names of the calculation blocks.
// New ones are numbered from 0x1800 to 0x19FF.
#pragma once

#include <blocks/names/Common.h>

namespace blocks::names {

// Lists parameters of the calculation blocks, giving each a number and a short explanation in
// plain words through PARAMETER_NAME. The entries are sorted by name and numbered without a gap
// from 0x1800 to 0x184B, so 0x184C is the next free number wherever a new name is sorted in.
// Renumbering to restore the order would change the numbers of existing parameters. Several texts
// depend on one another: the limits, the program's commands and the totals each have to be read as
// a group, partly with names from Common.h.
PARAMETER_NAME(ALM_RATE_DN, 0x1800, "units per s at which EXPAND_UP goes back; 0 or inf at once");
// UP and DN tell which way the limit itself returns. EXPAND_DN is subtracted from the low limits,
// so they rise again while it shrinks.
PARAMETER_NAME(ALM_RATE_UP, 0x1801, "units per s at which EXPAND_DN goes back; 0 or inf at once");
PARAMETER_NAME(ARITH_TYPE, 0x1802, "how PV and the terms of IN_1 to IN_3 are combined");
PARAMETER_NAME(BAUX, 0x1803,
               "DA1 to DA10 of the program, which it keeps from one execution to the next");
// The bias is added before the gain and is multiplied too: IN_1 = 10, bias 2 and gain 3 give 36,
// not 32.
PARAMETER_NAME(BIAS_IN_1, 0x1804, "the term of each input is (IN_n + BIAS_IN_n) x GAIN_IN_n");
PARAMETER_NAME(BIAS_IN_2, 0x1805, SAME_AS(BIAS_IN_1));
PARAMETER_NAME(BIAS_IN_3, 0x1806, SAME_AS(BIAS_IN_1));
PARAMETER_NAME(CAS_CONTROL, 0x1807,
               "place in a longer curve: link OUT_1 of each block to IN_1 of the next");
// Zero does not switch the reset off here; it is the shortest period.
PARAMETER_NAME(CLOCK_PER, 0x1808,
               "s after which a periodic type resets the total; 0 in every execution");
// With a limit of 1.2, a computed factor of 1.5 is cut to 1.2, so a PV of 100 contributes 120.
PARAMETER_NAME(COMP_HI_LIM, 0x1809,
               "highest factor that types 1 to 5 give PV; infinite: none; at 0 OUT stays 0");
PARAMETER_NAME(COMP_LO_LIM, 0x180A, "lowest factor that types 1 to 5 give PV; infinite: none");
PARAMETER_NAME(EQ_TYPE, 0x180B, "the equation; special has none");
PARAMETER_NAME(ERROR_CODE, 0x180C,
               "what is wrong with the program; it is not activated before this is 0");
PARAMETER_NAME(ERROR_COL, 0x180D, "where in the line the error is, counted in words");
PARAMETER_NAME(ERROR_LINE, 0x180E, "the line with the error");
PARAMETER_NAME(EXPAND_DN, 0x180F, "by how much the low limits are widened since PSP changed");
PARAMETER_NAME(EXPAND_UP, 0x1810, "by how much the high limits are widened since PSP changed");
PARAMETER_NAME(EXPRESSION_1, 0x1811,
               "the program, such as AO1 = AI1 * 2, a statement a line; written after stop");
PARAMETER_NAME(EXPRESSION_2, 0x1812, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_3, 0x1813, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_4, 0x1814, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_5, 0x1815, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_6, 0x1816, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_7, 0x1817, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_8, 0x1818, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_9, 0x1819, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(EXPRESSION_10, 0x181A, SAME_AS(EXPRESSION_1));
PARAMETER_NAME(FAUX, 0x181B,
               "AA1 to AA20 of the program, which it keeps from one execution to the next");
PARAMETER_NAME(FOLLOW, 0x181C, "1: OUT is IN, without lead and lag");
PARAMETER_NAME(GAIN_IN_1, 0x181D, SAME_AS(BIAS_IN_1));
PARAMETER_NAME(GAIN_IN_2, 0x181E, SAME_AS(BIAS_IN_1));
PARAMETER_NAME(GAIN_IN_3, 0x181F, SAME_AS(BIAS_IN_1));
// Works as a pair with UNCERT_LIM. With 90 here and 70 there, a PCT_INCL of 95 is good, 80 is
// uncertain and 60 is bad.
PARAMETER_NAME(GOOD_LIM, 0x1820, "% that PCT_INCL needs for OUT to be good");
// With PSP 50, HI_GAIN 1.1 and bias 5 the limit is 60. An EXPAND_UP of 10 lifts it to 70, and an
// ALM_RATE_DN of 2 brings it back in 5 s.
PARAMETER_NAME(HI_HI_BIAS, 0x1821,
               "HI_HI_LIMX is PSP x HI_GAIN + HI_HI_BIAS + EXPAND_UP, while PSP is linked");
PARAMETER_NAME(HI_HI_LIMX, 0x1822, "the limit in force: by PSP, or else HI_HI_LIM");
PARAMETER_NAME(HI_LIMX, 0x1823, "the limit in force: by PSP, or else HI_LIM");
PARAMETER_NAME(IGNORE_TIME, 0x1824,
               "s for which the value must be beyond a limit before its alarm comes");
PARAMETER_NAME(INPUT_OPTS, 0x1825, "inputs that also count while they are uncertain or bad");
PARAMETER_NAME(INTEG_OPTS, 0x1826, "what the inputs are and how their flow is added");
PARAMETER_NAME(INTEG_TYPE, 0x1827, "whether it counts up or down, and when the total begins anew");
PARAMETER_NAME(IN_LO, 0x1828, "a second measurement of the same, for the lower part of the range");
PARAMETER_NAME(LAG_TIME, 0x1829, "s: time constant with which OUT follows IN; 0 at once");
PARAMETER_NAME(LEAD_TIME, 0x182A, "s by which a change of IN is anticipated; 0 not");
PARAMETER_NAME(LO_LIMX, 0x182B, "the limit in force: by PSP, or else LO_LIM");
// The bias is subtracted, so a positive one moves the limit down: PSP 50, LO_GAIN 0.9 and bias 5
// give 40.
PARAMETER_NAME(LO_LO_BIAS, 0x182C,
               "LO_LO_LIMX is PSP x LO_GAIN - LO_LO_BIAS - EXPAND_DN, while PSP is linked");
PARAMETER_NAME(LO_LO_LIMX, 0x182D, "the limit in force: by PSP, or else LO_LO_LIM");
PARAMETER_NAME(MIN_GOOD, 0x182E, "how many inputs must be usable; with fewer OUT is bad");
PARAMETER_NAME(N_RESET, 0x182F, "how often the total has been reset");
// The order is stop, write the lines, activate, then read ERROR_CODE. While that is not 0,
// ERROR_LINE and ERROR_COL tell where to look.
PARAMETER_NAME(OP_CMD_FMTH, 0x1830,
               "stop before the lines are written, activate to check and run them");
PARAMETER_NAME(OP_CMD_INT, 0x1831,
               "1 resets the total, in Auto and 5 s after the last reset at the earliest");
PARAMETER_NAME(OUT_PTRIP, 0x1832, "1: the total is within PRE_TRIP of its end");
PARAMETER_NAME(OUT_TRIP, 0x1833, "1: the total has reached its end; for 5 s at least");
// If 10 of a total of 200 were taken while an input was not good, which is RTOTAL, this is 95.
PARAMETER_NAME(PCT_INCL, 0x1834, "% of the total that was measured while the inputs were good");
// Counting up to a TOTAL_SP of 1000 with 50 here, OUT_PTRIP comes on at 950.
PARAMETER_NAME(PRE_TRIP, 0x1835, "how far before its end the total switches OUT_PTRIP on");
PARAMETER_NAME(PSP, 0x1836,
               "setpoint that the limits follow; not linked, HI_HI_LIM to LO_LO_LIM count");
PARAMETER_NAME(PULSE_VAL1, 0x1837,
               "quantity for each pulse, where the input is a counter; 0 adds nothing");
PARAMETER_NAME(PULSE_VAL2, 0x1838, SAME_AS(PULSE_VAL1));
PARAMETER_NAME(RANGE_HI, 0x1839,
               "above it PV is IN, below RANGE_LO IN_LO, in between a mixture; inf: IN");
PARAMETER_NAME(RANGE_LO, 0x183A, "below it PV is IN_LO, also where that is not linked");
PARAMETER_NAME(RESET_CONFIRM, 0x183B,
               "on: lets resets on demand happen and ends OUT_TRIP, with confirm-reset");
PARAMETER_NAME(REV_FLOW1, 0x183C, "on: the flow is subtracted; the types that count down need it");
PARAMETER_NAME(REV_FLOW2, 0x183D, SAME_AS(REV_FLOW1));
PARAMETER_NAME(RTOTAL, 0x183E, "the part of the total that was taken while an input was not good");
PARAMETER_NAME(SELECTED, 0x183F,
               "number of the input that OUT has; 0 none; for an average, how many");
PARAMETER_NAME(SELECT_TYPE, 0x1840, "which input OUT takes, of those that are usable");
// This and the next two keep the state at the last reset, so a finished total can still be read
// after counting has begun anew.
PARAMETER_NAME(SRTOTAL, 0x1841, "RTOTAL at the last reset");
PARAMETER_NAME(SSP, 0x1842, "TOTAL_SP at the last reset");
PARAMETER_NAME(STOTAL, 0x1843, "the total at the last reset");
// A point with X 10 and Y 100 turns 10 into 100 for OUT_1's direction, and 100 into 10 when
// swapped.
PARAMETER_NAME(SWAP_2, 0x1844,
               "swap: OUT_2 goes through the curve backwards, from CURVE_Y to CURVE_X");
// A flow of 3600 per hour adds 1 in each second; the same number taken per minute would add 60.
PARAMETER_NAME(TIME_UNIT1, 0x1845,
               "the input's unit of time: it is a flow per second, minute, hour or day");
PARAMETER_NAME(TIME_UNIT2, 0x1846, SAME_AS(TIME_UNIT1));
PARAMETER_NAME(TOTAL_SP, 0x1847, "total at which OUT_TRIP comes, or from which it counts down");
PARAMETER_NAME(UNCERT_LIM, 0x1848,
               "% that PCT_INCL needs for OUT to be uncertain; below it is bad");
PARAMETER_NAME(UNIT_CONV, 0x1849, "factor that brings IN_2 to the unit of IN_1");
PARAMETER_NAME(X_RANGE, 0x184A, "range and unit for displays; the block does not use it");
PARAMETER_NAME(Y_RANGE, 0x184B, SAME_AS(X_RANGE));

} // namespace blocks::names
