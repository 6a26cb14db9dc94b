// Petroleum measurement: what brings a liquid's volume from the temperature and pressure at the
// meter to base conditions. This is the way in; the tables and the compressibility lie behind it.
//
// Plain functions without state, for any thread. None allocates, logs or waits, and any number may
// be given: what cannot be computed has the status Failed, a factor of 1 and the density unchanged.
#pragma once

#include <petroleum/Tables.h>
#include <petroleum/Units.h>

namespace petroleum {

enum class DensityType : std::uint8_t { Base = 1, Observed = 2 };

/// Temperatures, pressures and densities are in the three units named here.
struct SLiqSettings {
    Unit temperatureUnit;
    Unit pressureUnit;
    Unit densityUnit;
    float baseTemperature;
    Product product;
    DensityType densityType = DensityType::Base;
    bool hydrometer = false; ///< an observed density was read on a glass hydrometer
    /// Of Product::ByCoefficient: per °C with kg/m³, otherwise per °F.
    float expansionCoefficient = 0;
    float meterFactor = 1;
    /// Of a light hydrocarbon; 0 if it is to follow from the density.
    float vapourPressureAt100F = 0;
};

struct SLiqCorrection {
    // Given by the caller:
    float temperature;
    float pressure; ///< gauge
    float density;

    Status ctlStatus;
    Status cplStatus;
    float ctl; ///< for the temperature
    float cpl; ///< for the pressure
    float ccf; ///< both and the meter factor
    float baseDensity;
    float compressibility; ///< F, per unit of pressure
    float vapourPressure;  ///< absolute; 0 unless the product is a light hydrocarbon
};

/// Completes the record.
void CalculateCorrectionFactors(SLiqCorrection& record, const SLiqSettings& settings);

} // namespace petroleum
