// The parameter names of the measurement blocks.
// New ones are numbered from 0x1E00 to 0x1FFF.
#pragma once

#include <blocks/names/Common.h>

namespace blocks::names {

PARAMETER_NAME(BASE_DENS, 0x1E00, "density at the base temperature and pressure");
PARAMETER_NAME(BASE_PRESSURE, 0x1E01,
               "pressure to which volumes are corrected: 101.325 kPa, in P_UNITS");
PARAMETER_NAME(BASE_SW, 0x1E02, "% of water in the volume at base conditions");
PARAMETER_NAME(BASE_TEMPERATURE, 0x1E03,
               "15 or 20 degrees C, with LD_UNITS 1113 and 1599 60 degrees F; in T_UNITS");
PARAMETER_NAME(CALC_BSW, 0x1E04, "where the water cut comes from; as-metered only passes it on");
PARAMETER_NAME(CCF_OUT, 0x1E05, "factor from metered volume to net volume at base conditions");
PARAMETER_NAME(COEF_OF_THERMAL_EXP, 0x1E06,
               "per degree C, or F unless LD_UNITS is kg/m3; for liquids by-coefficient");
PARAMETER_NAME(CPL_OIL, 0x1E07, "factor that corrects for the pressure; 1 without PRESSURE_METER");
PARAMETER_NAME(CTL_OIL, 0x1E08, "factor that corrects for the temperature");
PARAMETER_NAME(CTL_WATER, 0x1E09, "factor that corrects the water for the temperature");
PARAMETER_NAME(DENSITY_METER, 0x1E0A, "density, in LD_UNITS; must be linked, except for water");
PARAMETER_NAME(DENSITY_TYPE, 0x1E0B,
               "DENSITY_METER gives it 1 at base temperature, 2 as the liquid flows");
PARAMETER_NAME(DENS_OUT, 0x1E0C, "density in g/cm3, the average of NUM_AVERAGES means");
PARAMETER_NAME(DENS_UNITS, 0x1E0D, "unit of DENS_OUT: 1100 is g/cm3");
PARAMETER_NAME(EU_SEL, 0x1E0E,
               "what OUT shows: degrees Plato, % of alcohol (inpm); 1, 2: DENS_OUT less 1");
PARAMETER_NAME(F, 0x1E0F, "compressibility per unit of P_UNITS, from which CPL_OIL comes");
PARAMETER_NAME(FLOWING_SW_OUT, 0x1E10, "% of water in the volume as it flows");
PARAMETER_NAME(GRAVITY, 0x1E11,
               "m/s2: write 9.81; 1, as in a new block, makes densities ten times too high");
PARAMETER_NAME(HEIGHT, 0x1E12, "mm between the two pressure sensors");
PARAMETER_NAME(HYDROMETER_CORRECTION, 0x1E13, "1: the density was read from a glass hydrometer");
PARAMETER_NAME(LAB_DENS_OIL, 0x1E14, "laboratory: density of the oil, in LD_UNITS, at LAB_TEMP");
PARAMETER_NAME(LAB_DENS_WATER, 0x1E15,
               "laboratory: density of the water, in LD_UNITS, at LAB_TEMP");
PARAMETER_NAME(LAB_SW, 0x1E16, "laboratory: % of water in the sample");
PARAMETER_NAME(LAB_TEMP, 0x1E17, "laboratory: temperature of the sample, in T_UNITS");
PARAMETER_NAME(LD_UNITS, 0x1E18,
               "unit of density: 1097 kg/m3, 1113 degrees API, 1599 relative to water");
PARAMETER_NAME(LO_SW, 0x1E19,
               "% of water below which dual-range believes SW_METER, above it the density");
PARAMETER_NAME(MF, 0x1E1A, "meter factor, by which CCF_OUT is multiplied");
PARAMETER_NAME(NUM_AVERAGES, 0x1E1B, "how many of the last means DENS_OUT is the average of");
PARAMETER_NAME(NUM_SAMPLES, 0x1E1C, "executions that make a mean; OUT changes that seldom");
PARAMETER_NAME(PE_TF, 0x1E1D,
               "the liquid's vapour pressure at the flowing temperature, in P_UNITS");
PARAMETER_NAME(PRESSURE_METER, 0x1E1E,
               "pressure, in P_UNITS; not linked, there is no correction for it");
PARAMETER_NAME(PRESSURE_UNITS, 0x1E1F,
               "unit of IN_1 and IN_2: 1144 g/cm2, 1133 kPa, 1137 bar, 1138 mbar, 1141 psi");
PARAMETER_NAME(PRODUCT_TYPE, 0x1E20, "the liquid, which chooses the tables");
PARAMETER_NAME(P_UNITS, 0x1E21, "unit of pressure: 1133 kPa, 1137 bar, 1141 psi");
PARAMETER_NAME(SF, 0x1E22, "shrinkage: share of the oil that remains; counts unless CALC_BSW is 0");
PARAMETER_NAME(STATUS_CURRENT, 0x1E23,
               "what could not be computed and counts as 1, while the outputs stay good");
PARAMETER_NAME(SW_METER, 0x1E24, "% of water");
PARAMETER_NAME(TEMPERATURE_METER, 0x1E25,
               "temperature, in T_UNITS; must be linked, or the block stays in OOS");
PARAMETER_NAME(T_UNITS, 0x1E26,
               "unit of temperature: 1000 K, 1001 degrees C, 1002 degrees F, 1003 Rankine");

} // namespace blocks::names
