// A parameter's name has its general meaning beside it (blocks/names/). Here are those that are
// more definite in some types.

#include "Meanings.h"

#include <blocks/names/Calculation.h>
#include <blocks/names/Control.h>
#include <blocks/names/Device.h>
#include <blocks/names/Io.h>
#include <blocks/names/Logic.h>
#include <blocks/names/Measurement.h>
#include <blocks/names/Transfer.h>

#include <algorithm>
#include <array>
#include <ranges>

namespace hsehost {

using namespace blocks::names;

namespace {

// --- general meanings ----------------------------------------------------------------------------

constexpr std::size_t NUMBERS = 0x2000; ///< of parameter names

/// Known through the headers above, which are all of blocks/names/.
template <std::uint16_t Number>
constexpr std::string_view generalMeaning() {
    if constexpr (requires { Meaning<Number>::text; })
        return Meaning<Number>::text;
    return {};
}
constexpr auto GENERAL = []<std::size_t... Number>(std::index_sequence<Number...>) {
    return std::array{generalMeaning<Number>()...};
}(std::make_index_sequence<NUMBERS>{});

// --- meanings in one type or several -------------------------------------------------------------

/// One name, or several whose numbers follow one another.
struct Names {
    constexpr Names(blocks::ParameterName one) : Names(one, one) {}
    constexpr Names(blocks::ParameterName from, blocks::ParameterName to) : first(from), last(to) {}

    blocks::ParameterName first, last;

    bool contain(blocks::ParameterName name) const {
        return name.number >= first.number && name.number <= last.number;
    }
};
struct InTypes {
    std::string_view types; ///< their mnemonics
    Names names;
    std::string_view text;

    bool concerns(std::string_view type, blocks::ParameterName parameter) const {
        return names.contain(parameter) &&
               std::ranges::any_of(std::views::split(types, ' '),
                                   [&](const auto& one) { return std::ranges::equal(one, type); });
    }
};
template <std::size_t Count>
consteval bool fit(const InTypes (&rows)[Count]) {
    return std::ranges::all_of(rows, [](const InTypes& row) {
        return !row.text.empty() && row.text.size() <= LONGEST_MEANING;
    });
}

/// They take the place of the general one.
constexpr InTypes OWN[] = {
    {"RES", MODE_BLK, "in OOS, all blocks of the module are out of service"},
    {"RES", ALARM_SUM, "alarms; those of DISABLED, which is full in a new device, do not come"},
    {"AI APID EPID PID PUL SAALM EAALM", ALARM_SUM,
     "alarms; those of DISABLED do not come: all limits, in a new block"},
    {"DENS ESPG", ALARM_SUM, "alarms; those of DISABLED do not come: all, in a new block"},
    {"ADT DDT IDSH MBCF", MODE_BLK,
     "TARGET: the mode you want, Auto in a new block; ACTUAL: what is possible"},
    {"HC", MODE_BLK, "in OOS, as a new block is, the blocks' inputs and outputs stand still"},
    {"HC", BLOCK_ERR, "input-failure, output-failure: a module or the rack's power supply"},
    {"AI EAI", PV, "the signal, converted and filtered"},
    {"AI EAI", OUT, "the measurement: PV, or in Man what an operator writes"},
    {"AI EAI", OUT_SCALE,
     "range and unit of OUT; with L_TYPE direct it has to be that of XD_SCALE"},
    {"AI EAI", PV_FTIME, "s: time constant of the filter on OUT; 0 none"},
    {"AO", PV, "READBACK in PV_SCALE; no measurement of the valve"},
    {"AO", SP, "setpoint of the valve, in PV_SCALE; write it in Auto"},
    {"AO", OUT, "what goes to the point, in the unit of XD_SCALE; write it in Man"},
    {"AO", CAS_IN, "setpoint from another block, used in Cas; not linked, no output at all"},
    {"AO", BKCAL_OUT, "where the valve is: link it to BKCAL_IN of the block that feeds CAS_IN"},
    {"AO", SIMULATE, "ENABLE 2 takes SIMULATE_VALUE as READBACK alone; needs simulate-jumper"},
    {"AO", XD_SCALE, "signal at 100 %, at 0 %, unit (4AO: 1211 mA or 1240 V), decimals"},
    {"AO", PV_SCALE, "range and unit of SP: at 100 %, at 0 %, unit, decimals"},
    {"AO", SP_HI_LIM, "highest setpoint in Auto; Cas and RCas have none"},
    {"AO", SP_LO_LIM, "lowest setpoint in Auto; Cas and RCas have none"},
    {"AO STEP", SHED_OPT, "where the block goes when a host stops writing RCAS_IN"},
    {"DO", SHED_OPT, "where the block goes when a host stops writing RCAS_IN_D"},
    {"DI", PV_D, "the signal, after PV_FTIME and the option invert"},
    {"DI", OUT_D, "0 off, 1 on: PV_D, or in Man what an operator writes"},
    {"DI", PV_FTIME, "s for which the signal must keep a new state before PV_D takes it"},
    {"DO", PV_D, "READBACK_D, after the option invert"},
    {"DO", OUT_D, "what goes to the point: 0 off, 1 on; write it in Man"},
    {"DO", SIMULATE_D, "ENABLE 2 takes SIMULATE_VALUE as READBACK_D alone; needs simulate-jumper"},
    {"PID APID EPID STEP", PV, "the measured value: IN, filtered"},
    {"PID APID EPID STEP", IN, "the measured value; while it is bad, the block is in Man"},
    {"PID APID EPID", OUT, "the controller's output, in OUT_SCALE; write it in Man"},
    {"PID APID EPID", GAIN,
     "proportional gain, from % of PV_SCALE to % of OUT_SCALE; 0: no control"},
    {"PID APID EPID STEP", BAL_TIME, "kept for hosts; the block does not use it"},
    {"PID APID EPID STEP", SP_RATE_DN,
     "units per s by which the setpoint may fall in Auto; inf or 0 at once"},
    {"PID APID EPID STEP", SP_RATE_UP,
     "units per s by which the setpoint may rise in Auto; inf or 0 at once"},
    {"PID APID EPID", OUT_HI_LIM,
     "highest output, in Man too without the option no-out-limits-in-man"},
    {"PID APID EPID", OUT_LO_LIM,
     "lowest output, in Man too without the option no-out-limits-in-man"},
    {"APID", CURVE_X, "the gain's curve: what it follows, rising; inf ends the list"},
    {"APID", CURVE_Y, "the gain's curve: factor of the gain for each of CURVE_X; inf ends it"},
    {"STEP", OUT_D, "what the valve does: 0 stops, 1 lowers, 2 raises; in Man a write jogs it"},
    {"STEP", GAIN, "proportional gain, from % of PV_SCALE to % of travel; 0: no control"},
    {"STEP", CHANNEL, "lowers, next point raises: rack x 1000 + slot x 100 + group x 10 + point"},
    {"STEP", FSAFE_VAL_D, "what the valve does in fault state, with option fault-state-to-value"},
    {"STEP OSDL SSPLT", BKCAL_OUT,
     "the setpoint: link it to BKCAL_IN of the block that feeds CAS_IN"},
    {"PUL", PV, "the flow, filtered"},
    {"PUL", OUT, "the flow per unit of TIME_UNITS, or in Man what an operator writes"},
    {"PUL", FIELD_VAL, "the flow, before the filter"},
    {"PUL", TIME_UNITS, "unit of time of the flow: OUT is per second, minute, hour or day"},
    {"PUL", PV_FTIME, "s: time constant of the filter on the flow; 0 none"},
    {"PUL", IO_OPTS, "no option; kept for hosts"},
    {"PUL", OUT_SCALE, "range and unit of OUT, for the alarms; OUT is not scaled by it"},
    {"TEMP", CHANNEL, "the module: rack x 1000 + slot x 100 + 9"},
    {"TBH", MODE_BLK, "in OOS, as a new block is, the loop has no values"},
    {"TBH", STRATEGY, "number by which hosts group blocks; with RRSGP 19999 the loop"},
    {"TBH", BLOCK_ERR, "only whether the block is out of service; see the values' status"},
    {"SMAI SMDI", CHANNEL,
     "a group of 8: rack x 1000 + slot x 100 + group x 10 + 9; else not taken"},
    {"SMAO SMDO", CHANNEL,
     "a whole group: rack x 1000 + slot x 100 + group x 10 + 9; else not taken"},
    {"SMAI", {OUT_1, OUT_8}, "points 0 to 7; an 8AI gives them in % of 4 to 20 mA"},
    {"SMDI", {OUT_D1, OUT_D8}, "points 0 to 7: 0 off, 1 on"},
    {"SMAO",
     {IN_1, IN_8},
     "for points 0 to 7, on a 4AO in % of 4 to 20 mA; not linked, not driven"},
    {"SMDO", {IN_D1, IN_D8}, "for points 0 to 7: 0 off, else on; not linked, not driven"},
    {"SMAO SMDO", FSAFE_TIME, "s that an output keeps its value after its input has failed"},
    {"OSDL SSPLT", CAS_IN, "the setpoint from another block, used in Cas"},
    {"OSDL SSPLT", SP, "the setpoint that is handed on; write it in Auto"},
    {"OSDL", IN, "limiter: measurement on OUT's side, which limits OUT_1"},
    {"OSDL", IN_1, "limiter: measurement on OUT_1's side, which limits OUT"},
    {"OSDL", OP_SELECT, "selector: 0 gives the setpoint to OUT, any other number to OUT_1"},
    {"OSDL", OUT, "selector: SP or NOT_SEL_VAL; limiter: SP, limited by IN_1, x GAIN"},
    {"OSDL", OUT_1, "selector: SP or NOT_SEL_VAL_1; limiter: SP, limited by IN, x GAIN_1"},
    {"OSDL", {HI_BIAS, HI_GAIN}, "highest SP for OUT_1: IN x HI_GAIN + HI_BIAS"},
    {"OSDL", {LO_BIAS, LO_GAIN}, "lowest SP for OUT_1: IN x LO_GAIN - LO_BIAS"},
    {"OSDL", GAIN, "factor of OUT in the limiter; while it is 0, so is OUT"},
    {"OSDL", BKCAL_IN, "BKCAL_OUT of the block that OUT feeds; without it OUT stands still"},
    {"OSDL SSPLT", BAL_TIME,
     "s over which an output moves from where the next block was to its value"},
    {"SSPLT", OUT_1, "output for the first part of SP's range"},
    {"SSPLT", OUT_2, "output for the second part of SP's range"},
    {"PRED", IN_1, "the measurement"},
    {"PRED", IN_2, "what is delayed; for the predictor the process model without its dead time"},
    {"PRED", OUT, "predictor: IN_2 + IN_1 - delayed IN_2; stays while an input is bad"},
    {"TF", IN_1, "the input; while it is bad, OUT's status tells so"},
    {"TF", OUT, "the transfer function's answer to IN_1; 0 until TF_A to TF_F are written"},
    {"SARTH", PV, "IN, IN_LO or a mixture of both"},
    {"SARTH", OUT, "result x GAIN + BIAS, limited; or in Man what an operator writes"},
    {"SARTH", PV_SCALE, "range and unit for displays; the block does not use it"},
    {"SARTH", IN, "the measurement that is compensated or combined"},
    {"SARTH", {IN_1, IN_3}, "for the terms t1 to t3 of ARITH_TYPE"},
    {"SARTH", GAIN, "factor of the result; while it is 0, OUT is BIAS"},
    {"SARTH", BIAS, "added after GAIN, in the unit of OUT"},
    {"SARTH", BAL_TIME, "s over which OUT moves from the operator's value to the result, in Auto"},
    {"SCHAR ECHAR", IN_1, "goes through the curve to OUT_1"},
    {"SCHAR ECHAR", IN_2, "goes through the curve to OUT_2, backwards with SWAP_2"},
    {"SCHAR ECHAR", OUT_1, "the curve's value for IN_1; beyond the ends it stays"},
    {"SCHAR ECHAR", OUT_2, "the curve's value for IN_2; beyond the ends it stays"},
    {"SCHAR ECHAR", CURVE_X,
     "inputs, each above the one before; inf ends the list; without any, OOS"},
    {"SCHAR ECHAR", CURVE_Y, "the output for each of CURVE_X; always rising or falling for SWAP_2"},
    {"SISEL", {IN_1, IN_4}, "the inputs to choose from"},
    {"SISEL", OUT, "the input that is taken; bad when there are fewer than MIN_GOOD"},
    {"SISEL", OP_SELECT,
     "1 to 4: OUT takes that input, even a bad one, unless MIN_GOOD are missing"},
    {"SLLAG", IN, "the input; while it is bad, its last good value counts"},
    {"SLLAG", OUT, "IN with lead and lag; in Auto it stays good while IN is bad"},
    {"SLLAG", BAL_TIME, "s over which OUT moves from the operator's value; only with LAG_TIME 0"},
    {"SINTG", OUT, "the total; in Man it can be written"},
    {"SINTG", {IN_1, IN_2}, "a flow, or a count of pulses up to 999999, then from 0 on"},
    {"SINTG", RESET_IN, "on: resets the total, which stands still as long; not with type periodic"},
    {"SAALM EAALM", IN, "the value that is watched"},
    {"SAALM EAALM", PV, "IN, filtered"},
    {"SAALM EAALM", OUT, "PV; in Man what an operator writes, and that is watched then"},
    {"SAALM EAALM", OUT_RANGE, "range of the limits, and unit; ALARM_HYS is in % of it"},
    {"SAALM EAALM", OUT_ALM_SUM,
     "alarms that are watched at all, as a sum: 8 HI_HI, 4 HI, 2 LO, 1 LO_LO"},
    {"SAALM EAALM", OUT_ALM, "1 while one of the alarms is active"},
    {"SAALM", PRE_OUT_ALM, "OUT_ALM as it is computed, in Man too"},
    {"SAALM EAALM", HI_HI_LIM, "value above which the alarm comes, without PSP; inf never"},
    {"SAALM EAALM", HI_LIM, "value above which the alarm comes, without PSP; inf never"},
    {"SAALM EAALM", LO_LIM, "value below which the alarm comes, without PSP; -inf never"},
    {"SAALM EAALM", LO_LO_LIM, "value below which the alarm comes, without PSP; -inf never"},
    {"EAALM", OUT_D, "1 while IN is bad"},
    {"ESPG SSPG", OUT, "the program's setpoint, or in Man what an operator writes"},
    {"ESPG SSPG", OUT_RANGE, "range and unit of OUT; ALARM_HYS is in % of it"},
    {"ESPG SSPG", BKCAL_IN,
     "BKCAL_OUT of what OUT feeds, else IMan; the PV if START_TYPE begins there"},
    {"ESPG SSPG", RESET_IN, "on: the program goes back to its beginning and waits there"},
    {"ESPG SSPG", PRE_OUT, "where the program is; OUT moves there within BAL_TIME"},
    {"ESPG SSPG", BAL_TIME, "s over which OUT comes back to the program after Man or IMan"},
    {"ESPG SSPG", DV_HI_ALM, "BKCAL_IN is too far above OUT: the program waits"},
    {"ESPG SSPG", DV_LO_ALM, "BKCAL_IN is too far below OUT: the program waits"},
    {"ESPG SSPG", DV_HI_LIM, "how far BKCAL_IN may be above OUT, or the program waits; inf: any"},
    {"ESPG SSPG", DV_LO_LIM, "how far BKCAL_IN may be below OUT, or it waits; negative; -inf: any"},
    {"ESPG", OUT_1, "STEP_POSN as an analog value, for blocks that need one"},
    {"STIME", PV_D, "the inputs, combined"},
    {"STIME", OUT_D, "PV_D as the timer makes it, or in Man what an operator writes"},
    {"STIME",
     {IN_D1, IN_D4},
     "1 is on, any other number off; one that is not linked does not count"},
    {"STIME", RESET_IN, "begins the timer anew when it turns from 0 to 1"},
    {"STIME", TIME_UNITS, "for displays; TIMER_SP and the outputs are in s"},
    {"FFET", IN_D1, "clock of the D flip-flop, or the signal whose edges count"},
    {"FFET", IN_D2, "data of the D flip-flop, taken when IN_D1 turns on"},
    {"FFET", OUT_D, "the result: 0 off, 1 on; an edge makes it 1 for one execution"},
    {"FFET", RESET_IN, "on: OUT_D becomes 0; not linked, it needs STATUS Good, or OUT_D is bad"},
    {"AEQU", IN_1, "x; for the dew point the air's temperature in degrees F"},
    {"AEQU", IN_2, "for the dew point: relative humidity in %"},
    {"AEQU", {IN_3, IN_4}, "no equation uses it"},
    {"AEQU", {IN_D1, IN_D2}, "no equation uses it"},
    {"AEQU", {CT_VAL_1, CT_VAL_6}, "no equation uses it"},
    {"AEQU", {CT_VAL_D1, CT_VAL_D2}, "no equation uses it"},
    {"AEQU", OUT, "the result, limited; the dew point in degrees F"},
    {"AEQU", OUT_D1, "no equation sets it"},
    {"AEQU", OUT_1, "with the dew point: pressure of saturated vapour in psi, absolute"},
    {"AEQU", OUT_2, "with the dew point: pressure of the vapour in psi, absolute"},
    {"FMTH", ALERT_KEY, "as in other blocks; with 50 a division by zero gives 0, not an error"},
    {"FMTH", {IN_1, IN_10}, "AI1 to AI10 of the program; their statuses are AI1S to AI10S"},
    {"FMTH", {IN_D1, IN_D4}, "DI1 to DI4 of the program; their statuses are DI1S to DI4S"},
    {"FMTH", {OUT_1, OUT_2}, "AO1 and AO2 of the program; their statuses are AO1S and AO2S"},
    {"FMTH", {OUT_D1, OUT_D2}, "DO1 and DO2 of the program; their statuses are DO1S and DO2S"},
    {"FMTH", STATUS_OPTS, "kept for hosts; the program has to judge statuses itself"},
    {"DENS", IN_1, "pressure at the lower sensor"},
    {"DENS", IN_2, "pressure at the upper sensor, HEIGHT above the other"},
    {"DENS", IN_3, "temperature in degrees C; not used with EU_SEL 1 and 2"},
    {"DENS", OUT, "the density on the scale of EU_SEL, within OUT_LO_LIM and OUT_HI_LIM"},
    {"DENS", OUT_D, "1 while HI_ALM or LO_ALM is active"},
    {"DENS", OUT_SCALE, "range and unit of OUT, for displays; ALARM_HYS is in % of it"},
    {"DENS", RESET_IN, "1: empties the average; OUT and DENS_OUT are 0 as long"},
    {"LCF", STRATEGY, "number by which hosts group blocks, here 0 to 4"},
    {"1131", MODE_BLK, "values pass between ladder and blocks while ACTUAL is Auto"},
    {"1131", BLOCK_ERR, "configuration: the project in the module has no lines for this block"},
    {"CTRW", {OUT_1, OUT_4}, "the constants, with their CT_ST as status"},
    {"CTRW", {OUT_5, OUT_6}, "a number of another block, or the constant"},
    {"CTRW", {OUT_D1, OUT_D4}, "the constants, with their CT_ST_D as status"},
    {"CTRW", {OUT_D5, OUT_D6}, "a number from 0 to 255 of another block, or the constant"},
    {"CTRW", {IN_1, IN_2}, "is written to a parameter of another block, while it is good"},
    {"CTRW", {IN_D1, IN_D2}, "is written to a parameter of another block, while it is good"},
    {"CTRW", {DISABLE_1, DISABLE_2}, "on: the input is not written"},
    {"ADT", {IN_1, IN_16}, "goes to the output of the same number, with its status"},
    {"DDT", {IN_D1, IN_D16}, "goes to the output of the same number, with its status"},
    {"ADT", {OUT_1, OUT_16}, "the input of the same number, or CT_VAL as MO_CT_OPTS says"},
    {"DDT", {OUT_D1, OUT_D16}, "the input of the same number, or CT_VAL_D as MO_CT_OPTS says"},
    {"ADT", {CT_VAL_1, CT_VAL_16}, "goes out in place of the input, as MO_CT_OPTS says"},
    {"DDT", {CT_VAL_D1, CT_VAL_D16}, "goes out in place of the input, as MO_CT_OPTS says"},
};
static_assert(fit(OWN));

/// They follow it. Those of BLOCK say what a new block needs before it does its work.
constexpr InTypes REMARKS[] = {
    {"AO DO", BLOCK, "needs an HC block that has the module, CHANNEL, and TARGET Cas+Auto"},
    {"AO", BLOCK, "and XD_SCALE and a link to CAS_IN"},
    {"DO", BLOCK, "and a link to CAS_IN_D"},
    {"AI EAI", BLOCK, "needs CHANNEL, XD_SCALE and L_TYPE, and an HC block that has the module"},
    {"EAI", BLOCK, "OUT_ALM needs OUT_ALM_SUM and limits"},
    {"PID EPID APID", BLOCK, "needs links to IN and BKCAL_IN, and GAIN and RESET"},
    {"STEP", BLOCK, "needs CHANNEL, a link to IN, GAIN, RESET and TRAVEL_TIME"},
    {"STEP", BLOCK, "first it closes the valve, to know where it is; from there RESET opens it"},
    {"DENS", BLOCK, "needs links to IN_1, IN_2 and IN_3, and HEIGHT, GRAVITY, PRESSURE_UNITS"},
    {"OSDL", BLOCK, "needs links to BKCAL_IN and BKCAL_IN_1, as selector to OP_SELECT"},
    {"OSDL", BLOCK, "and as limiter to IN and IN_1, with GAIN and GAIN_1 other than 0"},
    {"DI PUL SMAI SMDI SMAO SMDO", BLOCK, "needs CHANNEL, and an HC block that has the module"},
    {"PUL", BLOCK, "and PULSE_VAL"},
    {"FFET", BLOCK, "needs SET_IN and RESET_IN: linked, or with STATUS written Good"},
    {"HC", BLOCK, "needs IO_TYPE_R0 and so on before any other block can use the modules"},
    {"TEMP", BLOCK, "needs CHANNEL and SENSOR_TYPE, but no place in the schedule"},
    {"TBH", BLOCK, "needs RRSGP and HART_VAR_CODES8, but no place in the schedule"},
    {"MBCF", BLOCK, "the Modbus slave runs as soon as this block has run once"},
    {"MBCF", BLOCK, "masters reach what \"modbus\" lines of the ladder's project name"},
    {"MBSS", BLOCK, "of no use here: it gets no values"},
    {"LCF", BLOCK, "needs links to TEMPERATURE_METER and, except for water, DENSITY_METER"},
    {"LCF", BLOCK, "water needs LAB_DENS_WATER and LAB_TEMP; its factor is CTL_WATER alone"},
    {"FMTH", BLOCK, "needs EXPRESSION_1 and so on, and then OP_CMD_FMTH activate"},
    {"PRED", BLOCK, "needs PRED_SELECTOR, DELAY_TIME and links to the inputs that it names"},
    {"TF", BLOCK, "needs TF_A to TF_F, and a link to IN_1"},
    {"SCHAR ECHAR", BLOCK, "needs CURVE_X and CURVE_Y, or it stays in OOS"},
    {"SAALM EAALM", BLOCK, "needs OUT_ALM_SUM, limits, and ALARM_SUM.DISABLED = 0"},
    {"SSPG ESPG", BLOCK, "needs START_VAL, DURATION, and a link to BKCAL_IN"},
    {"1131", BLOCK, "needs a project with \"block\" lines in the ladder"},
    {"SARTH", BLOCK, "needs ARITH_TYPE, GAIN, GAIN_IN_n, and COMP_HI_LIM for types 1 to 5"},
    {"SARTH", BLOCK, "and RANGE_HI = inf where IN can be below 0"},
    {"SSPLT", BLOCK, "needs IN_ARRAY and OUT_ARRAY, and links to BKCAL_IN_1 and BKCAL_IN_2"},
    {"SINTG", BLOCK, "needs INTEG_TYPE, and TIME_UNIT1, or PULSE_VAL1 with in-1-is-counter"},
    {"SINTG", BLOCK, "and REV_FLOW1 on to count down"},
    {"SMAO SMDO", BLOCK, "and a link to each output's input"},
    {"AO DO PID EPID APID STEP OSDL SSPLT", MODE_BLK,
     "OOS is out of service; in Auto the setpoint is SP, in Cas it is CAS_IN"},
    {"PID EPID APID", MODE_BLK,
     "in Man an operator writes OUT; IMan follows the next block, LO TRK_VAL"},
    {"AO DO STEP", MODE_BLK, "in Man an operator writes the output; LO is the fault state"},
    {"PID EPID APID AO DO STEP", MODE_BLK, "RCas, ROut: a host writes the setpoint, the output"},
    {"SARTH", ARITH_TYPE,
     "1 PV t1/t2; 2 PV root(t1/t2/t3); 3 PV root(t1 t2 t3 t3); 4 PV (t1 - t2)"},
    {"SARTH", ARITH_TYPE, "5 PV (t1/t2 + t3); 6, 7 average, sum of PV, t1, t2, t3"},
    {"SARTH", ARITH_TYPE, "8 PV + t1^2 + t2^3 + t3^4; 9 (PV - t1) / (PV - t2)"},
    {"SARTH", ARITH_TYPE, "a division by 0 puts OUT at its limit"},
    {"SARTH", BIAS_IN_1, "IN_n is 0 without a link; BIAS_IN_n and GAIN_IN_n 1 make its term 1"},
    {"TEMP", SENSOR_TYPE_0, "RTD, degrees C: 1 -20 to 250, 2 -50 to 270, 3 and 4 -200 to 850,"},
    {"TEMP", SENSOR_TYPE_0, "5 -200 to 450, 6 and 7 -200 to 600"},
    {"TEMP", SENSOR_TYPE_0, "thermocouples: 151 100 to 1800, 152 -100 to 1000, 153 -150 to 750,"},
    {"TEMP", SENSOR_TYPE_0, "154 -200 to 1350, 155 -100 to 1300, 156 and 157 0 to 1750,"},
    {"TEMP", SENSOR_TYPE_0, "158 -200 to 400, 159 -200 to 900, 160 -200 to 600"},
    {"TEMP", SENSOR_TYPE_0, "ohm: 51 0 to 100, 52 0 to 400, 53 0 to 2000"},
    {"TEMP", SENSOR_TYPE_0, "mV: 201 -6 to 22, 202 -10 to 100, 203 -50 to 500"},
    {"CTRW", SUB_INDEX_IN_1,
     "element: 2 for the VALUE of an input or output, 0 for a plain number"},
    {"APID", PID_TYPE, "P, I, D: proportional, integral, derivative term; sampled PI has no D"},
    {"APID EPID", BUMPLESS_TYPE, "with-step: GAIN x the error of that moment comes on top"},
    {"AI EAI", FIELD_VAL, "a broken loop of 4 to 20 mA is -25 %, and stays good"},
    {"AI EAI AO", CHANNEL, "a HART loop is point 8 of its group, and needs a TBH block"},
    {"STEP", OUT_D, "at an end of its travel the valve stays driven"},
    {"OSDL SSPLT", SP, "each start sets it to where the next blocks are, also when a file has it"},
    {"SSPLT", LOCKVAL, "plain-sp: BKCAL_OUT is SP even where an output cannot follow"},
    {"AEQU", OUT, "a result that is no number stays good; BLOCK_ERR tells"},
    {"LCF", LAB_DENS_WATER, "999 to 1100 kg/m3 at BASE_TEMPERATURE, or CTL_WATER is 1 (no-ctl)"},
    {"FMTH", EXPRESSION_1,
     "+ - * / ^ ( )  abs ceil floor round exp sin cos tan asin acos log(x; base)"},
    {"FMTH", EXPRESSION_1, "if(c; a; b) and(c; c) or(c; c), where alone c may have = <> < <= > >="},
    {"FMTH", EXPRESSION_1, "good(AI1S), bad(AI1S), uog(AI1S): not bad, uob(AI1S): not good"},
    {"FMTH", EXPRESSION_1, "PI E GOOD UNC BAD; MC: s from one execution to the next"},
    {"FMTH", EXPRESSION_1, "# at a line's end continues the statement in the next line"},
};
static_assert(fit(REMARKS));

std::vector<std::string_view> remarksOn(const blocks::BlockType& type, blocks::ParameterName name) {
    std::vector<std::string_view> lines;
    for (const InTypes& remark : REMARKS)
        if (remark.concerns(type.mnemonic, name))
            lines.push_back(remark.text);
    return lines;
}

} // namespace

std::string_view meaningOf(blocks::ParameterName name) {
    return GENERAL.at(name.number);
}

std::vector<std::string_view> needsOf(const blocks::BlockType& type) {
    return remarksOn(type, BLOCK);
}

std::vector<std::string_view> meaningsIn(const blocks::BlockType& type,
                                         blocks::ParameterName name) {
    const auto* own = std::ranges::find_if(
        OWN, [&](const InTypes& row) { return row.concerns(type.mnemonic, name); });
    std::vector<std::string_view> lines{own == std::end(OWN) ? meaningOf(name) : own->text};
    if (name != BLOCK)
        std::ranges::copy(remarksOn(type, name), std::back_inserter(lines));
    return lines;
}

} // namespace hsehost
