// The parameter names of more than one family. New ones are numbered from 0x1000 to 0x11FF.
#pragma once

#include <blocks/ParameterName.h>

namespace blocks::names {

// Lists the parameters that several families of blocks use, each with its number and an
// explanation in plain words. Entries with numbers below 0x1000 lie outside the range for new
// names; the others run without a gap, in the order of the list, from 0x1000 to 0x1073, so 0x1074
// is free next. SAME_AS lets an entry share the text of another, which here stands further up and
// has a text of its own. A change to such a text must therefore fit all entries that point to it.
// The range is separate from that of Calculation.h, so new numbers of the two cannot collide.
PARAMETER_NAME(ACK_OPTION, 0x0096, "alarms that need no acknowledgement by an operator");
// On a scale from 0 to 200, 0.5 % is 1: an alarm with HI_LIM 150 ends once the value is back at
// 149, so noise around the limit does not switch it on and off.
PARAMETER_NAME(ALARM_HYS, 0x0097,
               "% of the scale by which a value must return before its alarm ends");
// Hosts can change only the DISABLED part. The rule alarmSummary keeps of it just the alarms that
// its template argument names.
PARAMETER_NAME(ALARM_SUM, 0x0098,
               "the alarms that are active, not acknowledged or not told; DISABLED: off");
PARAMETER_NAME(ALERT_KEY, 0x0099, "number of the plant unit, by which hosts sort alarms");
PARAMETER_NAME(BAL_TIME, 0x00A1,
               "s over which the output moves from where it was to what is computed");
PARAMETER_NAME(BIAS, 0x00A2, "added to the output, in its unit");
PARAMETER_NAME(BKCAL_HYS, 0x00A4,
               "% of the output's scale; kept for hosts, the block does not use it");
// Forward and backward links come in pairs: OUT of the first block goes to CAS_IN of the second,
// and BKCAL_OUT of the second returns here. The first block thus learns where the second really
// is.
PARAMETER_NAME(BKCAL_IN, 0x00A5,
               "link the next block's BKCAL_OUT to it; without that this one stays in IMan");
PARAMETER_NAME(BKCAL_OUT, 0x00A6,
               "where this block is: link it to BKCAL_IN of the one that feeds CAS_IN");
PARAMETER_NAME(BKCAL_OUT_D, 0x00A7, "where this block is: link it to the one that feeds CAS_IN_D");
PARAMETER_NAME(BLOCK_ALM, 0x00AB, "the last of the block's own errors, which BLOCK_ERR lists");
PARAMETER_NAME(BLOCK_ERR, 0x00AC, "what is wrong with the block now");
PARAMETER_NAME(BUMPLESS_TYPE, 0x00AD,
               "where the output begins in Auto: at its present value, or from BIAS");
// Option names in these texts, such as bypass-enable, have the form that wordsOf in Words.h makes
// of enumerators: lower case, with hyphens for underscores.
PARAMETER_NAME(BYPASS, 0x00AE,
               "on: the setpoint goes straight to the output; needs option bypass-enable");
PARAMETER_NAME(CAS_IN, 0x00AF, "setpoint from another block, used in Cas");
PARAMETER_NAME(CAS_IN_D, 0x00B0,
               "setpoint from another block, used in Cas; not linked, no output at all");
// Rack 1, slot 2, group 3, point 4 is 1234. Slot, group and point have one decimal digit each; a
// slot of 10 in rack 0 would give 1000, the same as slot 0 of rack 1.
PARAMETER_NAME(CHANNEL, 0x00B1,
               "point of the rack: rack x 1000 + slot x 100 + group x 10 + point; 0 none");
PARAMETER_NAME(COLLECTION_DIRECTORY, 0x1000,
               "for hosts: where the block's data collections lie; none here");
PARAMETER_NAME(CONTROL_OPTS, 0x00B6, "without the option direct-acting OUT falls while PV rises");
PARAMETER_NAME(CT_VAL_1, 0x1001, "a constant");
PARAMETER_NAME(CT_VAL_2, 0x1002, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_3, 0x1003, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_4, 0x1004, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_5, 0x1005, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_6, 0x1006, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_7, 0x1007, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_8, 0x1008, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_9, 0x1009, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_10, 0x100A, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_11, 0x100B, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_12, 0x100C, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_13, 0x100D, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_14, 0x100E, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_15, 0x100F, SAME_AS(CT_VAL_1));
PARAMETER_NAME(CT_VAL_16, 0x1010, SAME_AS(CT_VAL_1));
// The range is that of one octet, unlike the constants CT_VAL_1 to CT_VAL_16 above.
PARAMETER_NAME(CT_VAL_D1, 0x1011, "a constant, from 0 to 255");
PARAMETER_NAME(CT_VAL_D2, 0x1012, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D3, 0x1013, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D4, 0x1014, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D5, 0x1015, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D6, 0x1016, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D7, 0x1017, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D8, 0x1018, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D9, 0x1019, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D10, 0x101A, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D11, 0x101B, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D12, 0x101C, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D13, 0x101D, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D14, 0x101E, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D15, 0x101F, SAME_AS(CT_VAL_D1));
PARAMETER_NAME(CT_VAL_D16, 0x1020, SAME_AS(CT_VAL_D1));
// X and Y belong together by position. X 0, 50, 100, inf with Y 4, 12, 20, inf is a curve of three
// points, in which an input of 50 gives 12. Equal or falling X values would leave the output for
// an input ambiguous.
PARAMETER_NAME(CURVE_X, 0x1021,
               "the curve's points: inputs, each above the one before; inf ends the list");
PARAMETER_NAME(CURVE_Y, 0x1022,
               "the curve's points: the output for each of CURVE_X; inf ends the list");
PARAMETER_NAME(DEV_TYPE, 0x00C0, "the maker's number for this type of device");
PARAMETER_NAME(DISABLE_1, 0x1023, "on: the input of that number is left out");
PARAMETER_NAME(DISABLE_2, 0x1024, SAME_AS(DISABLE_1));
PARAMETER_NAME(DISABLE_3, 0x1025, SAME_AS(DISABLE_1));
PARAMETER_NAME(DISABLE_4, 0x1026, SAME_AS(DISABLE_1));
PARAMETER_NAME(DISC_ALM, 0x00C1, "OUT_D has the value of DISC_LIM");
PARAMETER_NAME(DISC_LIM, 0x00C2, "the value of OUT_D that raises the alarm");
// The other priorities share this text. At 1 hosts are not told, at 2 they are told but nobody has
// to acknowledge, and from 3 on both apply.
PARAMETER_NAME(DISC_PRI, 0x00C3, "from 2 on hosts are told, from 3 on somebody has to acknowledge");
PARAMETER_NAME(DV_HI_ALM, 0x00C4, "the value is too far above the setpoint");
PARAMETER_NAME(DV_HI_LIM, 0x00C5, "how far above the setpoint raises the alarm; inf never");
PARAMETER_NAME(DV_HI_PRI, 0x00C6, SAME_AS(DISC_PRI));
PARAMETER_NAME(DV_LO_ALM, 0x00C7, "the value is too far below the setpoint");
// The sign is part of the value: with a setpoint of 50, -5 raises the alarm below 45. The rule
// lowDeviation in Write.h judges such limits with a sign of -1, highDeviation with +1.
PARAMETER_NAME(DV_LO_LIM, 0x00C8,
               "how far below the setpoint raises the alarm, negative; -inf never");
PARAMETER_NAME(DV_LO_PRI, 0x00C9, SAME_AS(DISC_PRI));
PARAMETER_NAME(EPID_OPTS, 0x00CB, "what follows when a tracking input fails, and at a start");
PARAMETER_NAME(FEATURE_SEL, 0x00CF,
               "those of FEATURES that are in use; most alarms need reports to reach hosts");
// An FF_VAL at 40 % of FF_SCALE with a gain of 0.5 contributes 20 % of the output.
PARAMETER_NAME(FF_GAIN, 0x00D2, "% of the output for each % of FF_VAL on FF_SCALE; 0 none");
PARAMETER_NAME(FF_SCALE, 0x00D3, "range of FF_VAL");
PARAMETER_NAME(FF_VAL, 0x00D4,
               "feed-forward: a disturbance that the output answers before it is felt");
// With XD_SCALE from 4 to 20, a signal of 12 is (12 - 4) / 16, that is 50 %.
PARAMETER_NAME(FIELD_VAL, 0x00D6, "the signal in % of XD_SCALE, before conversion and filter");
PARAMETER_NAME(FIELD_VAL_D, 0x00D7, "the signal, before the filter and the option invert");
// A setpoint that recovers within this time does not lead to the fault state, so short failures
// pass without a jump to FSAFE_VAL.
PARAMETER_NAME(FSAFE_TIME, 0x00DB,
               "s that a failed setpoint is borne before the fault state begins");
PARAMETER_NAME(FSAFE_VAL, 0x00DC, "setpoint in fault state, with the option fault-state-to-value");
PARAMETER_NAME(FSAFE_VAL_D, 0x00DD, SAME_AS(FSAFE_VAL));
PARAMETER_NAME(GAIN, 0x00E0, "factor of the input");
PARAMETER_NAME(GRANT_DENY, 0x00E1, "what a host has been granted or denied: for hosts alone");
PARAMETER_NAME(HI_ALM, 0x00E6, "the value is above HI_LIM");
// HI_LIMX, PSP and EXPAND_UP are declared in Calculation.h, which includes this header. They
// appear here only as words in a text, so renaming them there does not produce an error here.
PARAMETER_NAME(HI_BIAS, 0x1027,
               "HI_LIMX is PSP x HI_GAIN + HI_BIAS + EXPAND_UP, while PSP is linked");
PARAMETER_NAME(HI_GAIN, 0x1028, "factor of PSP in the high limits");
PARAMETER_NAME(HI_HI_ALM, 0x00E7, "the value is above HI_HI_LIM");
// No finite value lies above infinity, which is why it switches the alarm off. The rule highLimit
// lets it pass although it is outside the scale.
PARAMETER_NAME(HI_HI_LIM, 0x00E8, "value above which the alarm comes; inf never");
PARAMETER_NAME(HI_HI_PRI, 0x00E9, SAME_AS(DISC_PRI));
PARAMETER_NAME(HI_LIM, 0x00EA, SAME_AS(HI_HI_LIM));
PARAMETER_NAME(HI_PRI, 0x00EB, SAME_AS(DISC_PRI));
PARAMETER_NAME(IN, 0x00F0, "the value to work with");
PARAMETER_NAME(INVERT_OPTS, 0x00F3, "which discrete values are inverted");
PARAMETER_NAME(IN_1, 0x1029, "an input");
PARAMETER_NAME(IN_2, 0x102A, SAME_AS(IN_1));
PARAMETER_NAME(IN_3, 0x102B, SAME_AS(IN_1));
PARAMETER_NAME(IN_4, 0x102C, SAME_AS(IN_1));
PARAMETER_NAME(IN_5, 0x102D, SAME_AS(IN_1));
PARAMETER_NAME(IN_6, 0x102E, SAME_AS(IN_1));
PARAMETER_NAME(IN_7, 0x102F, SAME_AS(IN_1));
PARAMETER_NAME(IN_8, 0x1030, SAME_AS(IN_1));
PARAMETER_NAME(IN_9, 0x1031, SAME_AS(IN_1));
PARAMETER_NAME(IN_10, 0x1032, SAME_AS(IN_1));
PARAMETER_NAME(IN_11, 0x1033, SAME_AS(IN_1));
PARAMETER_NAME(IN_12, 0x1034, SAME_AS(IN_1));
PARAMETER_NAME(IN_13, 0x1035, SAME_AS(IN_1));
PARAMETER_NAME(IN_14, 0x1036, SAME_AS(IN_1));
PARAMETER_NAME(IN_15, 0x1037, SAME_AS(IN_1));
PARAMETER_NAME(IN_16, 0x1038, SAME_AS(IN_1));
PARAMETER_NAME(IN_D1, 0x1039, "discrete input; 0 is off");
PARAMETER_NAME(IN_D2, 0x103A, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D3, 0x103B, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D4, 0x103C, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D5, 0x103D, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D6, 0x103E, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D7, 0x103F, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D8, 0x1040, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D9, 0x1041, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D10, 0x1042, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D11, 0x1043, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D12, 0x1044, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D13, 0x1045, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D14, 0x1046, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D15, 0x1047, SAME_AS(IN_D1));
PARAMETER_NAME(IN_D16, 0x1048, SAME_AS(IN_D1));
PARAMETER_NAME(IO_OPTS, 0x00F4, "how the block treats its point");
PARAMETER_NAME(LOW_CUT, 0x010A, "OUT is 0 below this value, with the option low-cutoff");
PARAMETER_NAME(LO_ALM, 0x0104, "the value is below LO_LIM");
PARAMETER_NAME(LO_BIAS, 0x1049,
               "LO_LIMX is PSP x LO_GAIN - LO_BIAS - EXPAND_DN, while PSP is linked");
PARAMETER_NAME(LO_GAIN, 0x104A, "factor of PSP in the low limits");
// The mirror image of HI_HI_LIM: lowLimit accepts values within the scale and, beyond it, only
// minus infinity.
PARAMETER_NAME(LO_LIM, 0x0105, "value below which the alarm comes; -inf never");
PARAMETER_NAME(LO_LO_ALM, 0x0106, "the value is below LO_LO_LIM");
PARAMETER_NAME(LO_LO_LIM, 0x0107, SAME_AS(LO_LIM));
PARAMETER_NAME(LO_LO_PRI, 0x0108, SAME_AS(DISC_PRI));
PARAMETER_NAME(LO_PRI, 0x0109, SAME_AS(DISC_PRI));
// For a signal of 12 on an XD_SCALE from 4 to 20 and an OUT_SCALE from 0 to 200, direct gives 12
// and conversion gives 100.
PARAMETER_NAME(L_TYPE, 0x010B,
               "direct: OUT is in XD_SCALE's unit; else it is converted to OUT_SCALE");
// The downloaded ladder configuration may replace this number and DEV_TYPE, so neither has to
// equal the product's constants in ResourceBlock.h.
PARAMETER_NAME(MANUFAC_ID, 0x010E, "the maker's number");
// Write rules look at one or the other. whileTargetOos is content once OOS is the target and
// nothing else is, whereas whileActualOos waits until the block has really reached it.
PARAMETER_NAME(MODE_BLK, 0x0116,
               "TARGET: the mode you want, OOS in a new block; ACTUAL: what is possible");
// The pause does not simply grow with the level, since 0 gives 30 ms and 1 gives 5. SetOptimLevel
// takes the level together with the low octet of RES_OPTS, as the gap has a meaning only between
// groups.
PARAMETER_NAME(OPTIM_LEVEL, 0x0126,
               "ms between the groups of RES_OPTS: 5 for 1, 15 for 2, 30 for 0 and 3");
PARAMETER_NAME(OP_SELECT, 0x104B, "the input that an operator chooses; 0 leaves it to the block");
PARAMETER_NAME(OUT, 0x012A, "the result");
PARAMETER_NAME(OUTAGE_LIM, 0x104C, "kept for hosts; the block does not use it");
PARAMETER_NAME(OUT_1, 0x104D, "a result");
PARAMETER_NAME(OUT_2, 0x104E, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_3, 0x104F, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_4, 0x1050, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_5, 0x1051, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_6, 0x1052, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_7, 0x1053, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_8, 0x1054, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_9, 0x1055, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_10, 0x1056, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_11, 0x1057, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_12, 0x1058, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_13, 0x1059, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_14, 0x105A, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_15, 0x105B, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_16, 0x105C, SAME_AS(OUT_1));
PARAMETER_NAME(OUT_ALM, 0x012B, "1 while one of the alarms of OUT_ALM_SUM is active");
// The numbers are bits to be added: 12 shows HI_HI and HI. The rule alarmSelection offers only
// some sums; 5, which is HI with LO_LO, is answered with WRITE_OUT_OF_RANGE, and a write outside
// Man and OOS with WRITE_WRONG_MODE.
PARAMETER_NAME(OUT_ALM_SUM, 0x0129,
               "sum of the alarms that OUT_ALM shows: 8 HI_HI, 4 HI, 2 LO, 1 LO_LO");
PARAMETER_NAME(OUT_D, 0x012C, "the result: 0 off, 1 on");
PARAMETER_NAME(OUT_D1, 0x105D, "a discrete result");
PARAMETER_NAME(OUT_D2, 0x105E, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D3, 0x105F, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D4, 0x1060, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D5, 0x1061, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D6, 0x1062, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D7, 0x1063, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D8, 0x1064, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D9, 0x1065, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D10, 0x1066, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D11, 0x1067, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D12, 0x1068, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D13, 0x1069, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D14, 0x106A, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D15, 0x106B, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_D16, 0x106C, SAME_AS(OUT_D1));
PARAMETER_NAME(OUT_HI_LIM, 0x012D, "highest value of the output");
PARAMETER_NAME(OUT_LO_LIM, 0x012E, "lowest value of the output");
PARAMETER_NAME(OUT_RANGE, 0x106D,
               "range and unit of the output, for displays; the block does not use it");
// The end at 100 % comes first, so 200, 0 is a scale from 0 to 200 and 25 % is 50. The rule
// outputWithin stretches such a scale by a tenth of its span at either end, here to -20 and 220.
PARAMETER_NAME(OUT_SCALE, 0x012F, "range and unit of the output: at 100 %, at 0 %, unit, decimals");
PARAMETER_NAME(OUT_STATE, 0x0130, "number of a text that hosts show for the values of OUT_D");
// Comparing this with OUT in Man shows how far the output would move on a change to Auto.
PARAMETER_NAME(PRE_OUT, 0x106E, "what OUT is in Auto, computed in Man too");
PARAMETER_NAME(PRE_OUT_ALM, 0x0136, "OUT_ALM before it is inverted, computed in Man too");
PARAMETER_NAME(PV, 0x013A, "the measured value, filtered");
PARAMETER_NAME(PV_D, 0x0139, "the measured state");
PARAMETER_NAME(PV_FTIME, 0x013B, "s: time constant of the filter on the measured value; 0 none");
PARAMETER_NAME(PV_SCALE, 0x013C, "range and unit of the value: at 100 %, at 0 %, unit, decimals");
PARAMETER_NAME(PV_STATE, 0x013D, "number of a text that hosts show for the values of PV_D");
PARAMETER_NAME(RATE, 0x0144, "s: derivative time; 0 switches it off");
// The repetition matters: a host that falls silent is noticed by the writes that stay away, and
// SHED_OPT then decides which mode follows.
PARAMETER_NAME(RCAS_IN, 0x0145, "setpoint that a host writes again and again, used in RCas");
PARAMETER_NAME(RCAS_IN_D, 0x0147, SAME_AS(RCAS_IN));
PARAMETER_NAME(RCAS_OUT, 0x0146, "tells the host that writes RCAS_IN where the block is");
PARAMETER_NAME(RCAS_OUT_D, 0x0148, "tells the host that writes RCAS_IN_D where the block is");
PARAMETER_NAME(READBACK, 0x0149, "what was last written to the point, in the unit of XD_SCALE");
PARAMETER_NAME(READBACK_D, 0x014E, "what was last written to the point");
// Zero is not the fast end of the range. Going from 10 to 1 makes the integral stronger, but at 0
// it is gone.
PARAMETER_NAME(RESET, 0x014A, "s: integral time, smaller is faster; inf or 0 switches it off");
PARAMETER_NAME(RESET_IN, 0x106F, "begins anew when it is on");
PARAMETER_NAME(RES_OPTS, 0x014B,
               "1: blocks run in groups close together, not each at its start time");
PARAMETER_NAME(ROUT_IN, 0x014F, "output that a host writes again and again, used in ROut");
PARAMETER_NAME(ROUT_OUT, 0x0150, "tells the host that writes ROUT_IN where the output is");
// ucLinkSetState in ResourceBlock.h holds this for a running resource. The shell's supervision of
// links switches it between RS_ONLINE and RS_LINKING, so linking does not mean that the blocks
// have stopped.
PARAMETER_NAME(RS_STATE, 0x0153,
               "state of the device; linking: a link with another module is not up");
PARAMETER_NAME(SHED_OPT, 0x0160,
               "where the block goes when a host stops writing RCAS_IN or ROUT_IN");
PARAMETER_NAME(SIMULATE, 0x0163,
               "ENABLE 2 takes SIMULATE_VALUE and _STATUS as signal; needs simulate-jumper");
PARAMETER_NAME(SIMULATE_D, 0x0164, SAME_AS(SIMULATE));
PARAMETER_NAME(SP, 0x0167, "setpoint, in the unit of the measured value; write it in Auto");
PARAMETER_NAME(SP_D, 0x0166, "setpoint: 0 off, 1 on; write it in Auto");
PARAMETER_NAME(SP_HI_LIM, 0x0168,
               "highest setpoint, in Cas too with the option obey-sp-limits-in-cas");
PARAMETER_NAME(SP_LO_LIM, 0x0169,
               "lowest setpoint, in Cas too with the option obey-sp-limits-in-cas");
// At 2 units per s a change from 20 to 10 takes 5 s. Zero does not hold the setpoint still; like
// infinity, it removes the ramp.
PARAMETER_NAME(SP_RATE_DN, 0x016A, "units per s by which the setpoint may fall; inf or 0 at once");
PARAMETER_NAME(SP_RATE_UP, 0x016B, "units per s by which the setpoint may rise; inf or 0 at once");
// Write.h has the rule options for this and its like: bits outside its mask are dropped without a
// refusal, and unless the target mode is exactly OOS the answer is WRITE_WRONG_MODE.
PARAMETER_NAME(STATUS_OPTS, 0x0178, "what a bad or uncertain value leads to");
PARAMETER_NAME(STRATEGY, 0x0179, "number by which hosts group blocks");
// The framework advances it after a successful write of a static parameter, together with
// UPDATE_EVT. A host that finds the same count as before can keep the settings it has read.
PARAMETER_NAME(ST_REV, 0x017A, "counts the changes of the block's settings");
PARAMETER_NAME(TAG_DESC, 0x0180, "what the block is for, in your words");
PARAMETER_NAME(TIME_UNITS, 0x1070, "for displays: all times of this block are in s");
PARAMETER_NAME(TRANSDUCER_DIRECTORY, 0x1071, "for hosts: which transducers the block has");
PARAMETER_NAME(TRANSDUCER_TYPE, 0x1072, "for hosts: the kind of transducer");
PARAMETER_NAME(TRK_IN_D, 0x018A, "on: the output follows TRK_VAL, with the option track-enable");
PARAMETER_NAME(TRK_SCALE, 0x018B, "range of TRK_VAL");
// Converted by way of per cent: 5 on a TRK_SCALE from 0 to 10 is 50 %, which on an OUT_SCALE from
// 0 to 200 is an output of 100.
PARAMETER_NAME(TRK_VAL, 0x018C, "the output while TRK_IN_D is on, in the unit of TRK_SCALE");
PARAMETER_NAME(UPDATE_EVT, 0x0194, "the last change of the block's settings");
// It has to stay writable itself, or nothing could end the lock. The feature must be selected
// first, because FEATURE_SEL is among what the lock closes.
PARAMETER_NAME(WRITE_LOCK, 0x0199,
               "locked: only this can be written; needs soft-write-lock in FEATURE_SEL");
PARAMETER_NAME(XD_ERROR, 0x1073, "error of the transducer; 0 none");
// The upper end comes first here too: a signal from 4 to 20 mA is written as 20, 4, 1211 and then
// the decimals.
PARAMETER_NAME(XD_SCALE, 0x019C, "signal at 100 %, at 0 %, unit (1211 mA, 1240 V), decimals");
PARAMETER_NAME(XD_STATE, 0x019D, "number of a text that hosts show for the values of the point");

} // namespace blocks::names
