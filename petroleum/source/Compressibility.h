// The correction for pressure: compressibility by API MPMS 11.2.1 (0 to 90 °API) and 11.2.2 (light
// hydrocarbons), each in its customary and its metric form, and the vapour pressure of light
// hydrocarbons. No result means an input outside the procedure's limits.
#pragma once

#include <petroleum/Correction.h>

#include <optional>

namespace petroleum {

/// In the units of the settings.
struct SLiqCompress {
    bool metric;
    float temperature;
    float density;  ///< at 60 °F, or at 15 °C if metric
    float pressure; ///< absolute for light hydrocarbons
    float vapourPressure = 0;
};

struct PressureFactors {
    float cpl;
    float compressibility;
};

std::optional<PressureFactors> CalcCPL(const SLiqCompress& liquid, const SLiqSettings& settings);

/// At the liquid's temperature.
std::optional<float> CalculateEqVaporPressure(const SLiqCompress& liquid,
                                              const SLiqSettings& settings);

} // namespace petroleum
