// One request, from the choice of the tables to the combined factor. The unit of density and the
// base temperature choose the family; the temperature correction yields the base density, and that
// enters the pressure correction.

#include <petroleum/Correction.h>

#include "Compressibility.h"
#include "Range.h"
#include "Water.h"

namespace petroleum {
namespace {

/// What the tables have given.
struct Ctl {
    // After a failure this isn't a usable density. CalculateCorrectionFactors then reports the
    // density it was given.
    float baseDensity;
    float factor;
    Status status;
    /// What the compressibility goes by: the density at 15 °C where the base is 20 °C.
    float referenceDensity = baseDensity;

    bool failed() const { return status == Status::Failed; }
};

// The factor is neutral, and the reference density follows the base density to 0, so the status
// has to be checked before either density is used.
constexpr Ctl kFailed{0, 1, Status::Failed};

// BaseDensityOnly stops after the first table and leaves the factor at 1. FromBase skips that
// table, and FromObserved goes through both.
enum class Mode { BaseDensityOnly, FromBase, FromObserved };

Mode modeOf(const SLiqSettings& settings) {
    return settings.densityType == DensityType::Base ? Mode::FromBase : Mode::FromObserved;
}

// temperatureIn takes the wanted unit first and the present one last, whereas conv_temp_value
// takes the value, then from, then to.
float fromCelsius(float temperature, const SLiqSettings& settings) {
    return temperatureIn(settings.temperatureUnit, temperature, CELSIUS);
}

// The base temperature matters only for units other than °API and relative density. There a base
// near neither 15 nor 20 °C gives no family, and the whole request fails.
std::optional<Family> familyOf(const SLiqSettings& settings) {
    if (settings.densityUnit == DEGREES_API)
        return Family::Api;
    if (settings.densityUnit == RELATIVE_DENSITY)
        return Family::Relative;
    const float base = conv_temp_value(settings.baseTemperature, settings.temperatureUnit, CELSIUS);
    if (isAbout(base, 15))
        return Family::Metric15;
    return isAbout(base, 20) ? std::optional(Family::Metric20) : std::nullopt;
}

/// A metric family was chosen by its base. Light hydrocarbons come here from those too.
bool baseFits(Family family, const SLiqSettings& settings) {
    const float base =
        temperatureIn(FAHRENHEIT, settings.baseTemperature, settings.temperatureUnit);
    // 59 and 68 °F are 15 and 20 °C. CalcLigthHydro asks for the relative family while the
    // settings still hold its metric base, so these must pass.
    return isMetric(family) || isAbout(base, 60) ||
           (isLight(settings.product) && (isAbout(base, 59) || isAbout(base, 68)));
}

/// The temperature is in the family's unit.
bool withinLimits(float density, float temperature, Family family, const SLiqSettings& settings) {
    const bool metric = isMetric(family);
    if (settings.product == Product::Water) {
        // Gravity runs against density: 10 °API is a relative density of 1, and -3 °API is 141.5 /
        // 128.5, about 1.101.
        const float gravity = densityIn(DEGREES_API, density, settings.densityUnit);
        return metric ? Range{999.0f, 1100.0f}.has(density) && kWaterCelsius.has(temperature)
                      : Range{-3.0f, 10.0f}.has(gravity) && kWaterFahrenheit.has(temperature);
    }
    // The general limits below would refuse what tab23e and tab24e accept, such as -20 °F or a
    // base density of 0.5.
    if (family == Family::Relative && isLight(settings.product))
        return true; // their tables see to it
    if (!(metric ? Range{-20.0f, 150.0f} : Range{0.0f, 300.0f}).has(temperature))
        return false;
    // The factor comes from the coefficient and not from the density, so the density need only be
    // finite.
    if (settings.product == Product::ByCoefficient) {
        const auto coefficients = metric ? Range{0.000486f, 0.001674f} : Range{0.00027f, 0.00097f};
        return coefficients.has(settings.expansionCoefficient) && std::isfinite(density);
    }
    // Both ranges span roughly the same liquids: 100 °API is 141.5 / 231.5 = 0.611, and -10 °API
    // is 141.5 / 121.5 = 1.165.
    const auto customary = family == Family::Api ? Range{-10.0f, 100.0f} : Range{0.611f, 1.164f};
    return (metric ? Range{610.0f, 1164.0f} : customary).has(density);
}

/// The density is in the family's unit, the temperature in that of the settings. The status is that
/// of the last table that was asked.
Ctl CalcCTL(float density, float temperature, Mode mode, Family family,
            const SLiqSettings& settings) {
    IntermediateForm* const toBase = pFApiFunctionTableIntermediate(family, settings.product);
    FinalForm* const toFactor = pFApiFunctionTableFinal(family, settings.product);
    const bool water = settings.product == Product::Water;
    // This has to precede withinLimits, which compares in the family's unit. The parameter is a
    // copy, so nothing a table writes to it reaches the record.
    temperature = temperatureIn(isMetric(family) ? CELSIUS : FAHRENHEIT, temperature,
                                settings.temperatureUnit);
    // Either pointer may be null, so both are tested before a call. Water is accepted only with
    // its base density given.
    if (!toBase || !toFactor || !withinLimits(density, temperature, family, settings) ||
        !baseFits(family, settings) || (water && mode != Mode::FromBase))
        return kFailed;

    if (settings.product == Product::ByCoefficient) {
        // The tables take their inputs by non-const reference, so the constant setting is copied
        // first.
        float coefficient = settings.expansionCoefficient;
        const Factor ctl = toFactor(coefficient, temperature);
        // The factor is known without the base density, so one conversion replaces the search that
        // toBase would make.
        if (mode != Mode::FromBase)
            density = densityAtBase(density, settings.densityUnit, ctl.factor);
        return {density, ctl.factor, ctl.status};
    }
    if (mode != Mode::FromBase) {
        const BaseValue base = toBase(density, temperature, settings.hydrometer);
        if (base.status == Status::Failed || mode == Mode::BaseDensityOnly)
            return {base.value, 1, base.status};
        density = base.value;
    }
    // A separate variable keeps the returned density in the family's unit, even when water is
    // looked up in kg/m³.
    float entry = water ? densityIn(KG_PER_M3, density, settings.densityUnit) : density;
    const Factor ctl = toFactor(entry, temperature);
    return {density, ctl.factor, ctl.status};
}

/// Light hydrocarbons in kg/m³. Their tables know 60 °F only, so every way leads through there.
Ctl CalcLigthHydro(const SLiqCorrection& record, const SLiqSettings& settings, Family family) {
    const auto ask = [&](float relative, float temperature, Mode mode) {
        return CalcCTL(relative, temperature, mode, Family::Relative, settings);
    };
    const auto inKgPerM3 = [](float relative) {
        return densityIn(KG_PER_M3, relative, RELATIVE_DENSITY);
    };
    const bool given = settings.densityType == DensityType::Base;
    const float baseTemperature = fromCelsius(family == Family::Metric15 ? 15 : 20, settings);
    // A given base density is treated as one observed at 15 or 20 °C, which leads back to its
    // density at 60 °F.
    const Ctl read = ask(densityIn(RELATIVE_DENSITY, record.density, KG_PER_M3),
                         given ? baseTemperature : record.temperature, Mode::FromObserved);
    if (read.failed())
        return kFailed;

    const float at60F = read.baseDensity;
    const Ctl flowing = given ? ask(at60F, record.temperature, Mode::FromBase) : read;
    const Ctl base = given ? read : ask(at60F, baseTemperature, Mode::FromBase);
    if (flowing.failed() || base.failed())
        return kFailed;
    // Both factors refer to 60 °F, and the quotient moves the reference to the metric base: 0.98
    // flowing and 0.99 at the base give about 0.9899.
    const float factor = flowing.factor / base.factor;
    if (family == Family::Metric15)
        return {given ? record.density : inKgPerM3(at60F * base.factor), factor, Status::InRange};

    // At a base of 20 °C the compressibility still needs the density at 15 °C, hence a third
    // lookup, whose status becomes that of the result.
    const Ctl at15 = ask(at60F, fromCelsius(15, settings), Mode::FromBase);
    // The given density is returned untouched, since the way through 60 °F would bring in the
    // rounding of the tables.
    if (given)
        return {record.density, factor, at15.status, inKgPerM3(at60F * at15.factor)};
    return {inKgPerM3(at60F) * base.factor, factor, at15.status, inKgPerM3(at60F) * at15.factor};
}

// The tables work in relative density, so gravity is converted on the way in and out: 120 °API
// enters as 141.5 / 251.5, about 0.5626.
Ctl lightByGravity(const SLiqCorrection& record, const SLiqSettings& settings) {
    const Ctl ctl = CalcCTL(densityIn(RELATIVE_DENSITY, record.density, DEGREES_API),
                            record.temperature, modeOf(settings), Family::Relative, settings);
    return {densityIn(DEGREES_API, ctl.baseDensity, RELATIVE_DENSITY), ctl.factor, ctl.status};
}

/// An oil at a base of 20 °C, whose density at 15 °C comes from table 53.
Ctl oilAt20(const SLiqCorrection& record, SLiqSettings settings) {
    const bool given = settings.densityType == DensityType::Base;
    Ctl ctl =
        CalcCTL(record.density, record.temperature, modeOf(settings), Family::Metric20, settings);
    // A given density is no hydrometer reading, yet the next call treats it as observed at 20 °C.
    // The glass correction must therefore be off. The settings are a copy, so the caller's stay
    // unchanged.
    settings.hydrometer &= !given;
    const Ctl at15 = CalcCTL(record.density, given ? fromCelsius(20, settings) : record.temperature,
                             Mode::BaseDensityOnly, Family::Metric15, settings);
    if (at15.failed() && !given)
        return kFailed;
    // Table 60 reaches a little further than table 53: there the given density has to do.
    ctl.referenceDensity = at15.failed() ? record.density : at15.baseDensity;
    return ctl;
}

Ctl temperatureCorrection(const SLiqCorrection& record, const SLiqSettings& settings,
                          Family family) {
    // 0 °API is a valid gravity, but in the other units a density of 0 is meaningless.
    if (family != Family::Api && record.density == 0)
        return kFailed;
    if (isLight(settings.product) && isMetric(family))
        return CalcLigthHydro(record, settings, family);
    if (isLight(settings.product) && family == Family::Api)
        return lightByGravity(record, settings);
    // This relies on the order of the enumerators: a product inserted before Lubricating would
    // count as an oil.
    const bool oil =
        settings.product <= Product::Lubricating || settings.product == Product::SecondCrude;
    if (oil && family == Family::Metric20)
        return oilAt20(record, settings);
    return CalcCTL(record.density, record.temperature, modeOf(settings), family, settings);
}

/// Leaves the record's factors as they are if it fails.
Status correctPressure(SLiqCorrection& record, const SLiqSettings& settings, SLiqCompress liquid) {
    // Light hydrocarbons need their vapour pressure and an absolute pressure, so one atmosphere is
    // added: 10 bar becomes 11.01325 bar. Only the copy in `liquid` changes, not the record's
    // pressure.
    if (isLight(settings.product)) {
        const auto vapourPressure = CalculateEqVaporPressure(liquid, settings);
        if (!vapourPressure)
            return Status::Failed;
        record.vapourPressure = liquid.vapourPressure = *vapourPressure;
        liquid.pressure += conv_press_value(1, ATMOSPHERE, settings.pressureUnit);
    }
    const auto factors = CalcCPL(liquid, settings);
    if (!factors)
        return Status::Failed;
    record.cpl = factors->cpl;
    record.compressibility = factors->compressibility;
    return Status::InRange;
}

} // namespace

void CalculateCorrectionFactors(SLiqCorrection& record, const SLiqSettings& settings) {
    const auto family = familyOf(settings);
    const Ctl ctl = family ? temperatureCorrection(record, settings, *family) : kFailed;
    record.ctlStatus = ctl.status;
    record.ctl = ctl.failed() ? 1 : ctl.factor;
    record.baseDensity = ctl.failed() ? record.density : ctl.baseDensity;

    // Neutral values are set first because correctPressure may return without writing the factors.
    record.cpl = 1;
    record.compressibility = record.vapourPressure = 0;
    // This too depends on the enumerators' order. The family is dereferenced only in the last
    // branch, which a missing family can't reach because it has already made `ctl` fail.
    if (settings.product >= Product::Uncorrected)
        record.cplStatus = Status::InRange;
    else if (ctl.failed())
        record.cplStatus = Status::Failed;
    else
        record.cplStatus = correctPressure(
            record, settings,
            {isMetric(*family), record.temperature, ctl.referenceDensity, record.pressure});

    // An extrapolated result still counts. After a failure even the meter factor is left out;
    // otherwise 0.98 × 1.001 × 1.0005 gives about 0.98147.
    const bool failed = ctl.failed() || record.cplStatus == Status::Failed;
    record.ccf = failed ? 1 : record.ctl * record.cpl * settings.meterFactor;
}

} // namespace petroleum
