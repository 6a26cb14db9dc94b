// Tables 5, 23, 53 and 59: from a density observed at some temperature to the density at the base
// temperature. One procedure serves them all; a table is its family, its limits and its search.

#include "LightHydrocarbons.h"
#include "Procedure.h"

#include <optional>

namespace petroleum {
namespace {

struct Table;

/// What the search has found for a liquid that was observed with `rho` at `dt`.
struct Found {
    Estimate estimate;
    Scaled rho, dt;
};

struct Result {
    float value;
    Scaled judged; ///< what the table's limits are asked about
};

/// What the tables A, B and D of one number share.
struct TableFamily {
    const Grid& temperatures;
    Scaled ibase;
    Scaled (*toDensity)(Scaled observed);
    Scaled (*glass)(Scaled dt, Scaled rho);
    Scaled (*vcf)(Scaled alpha, Scaled dt);
    float failure;
};

struct Table {
    const TableFamily& family;
    const Grid& values;
    Search search;
    std::optional<Result> (*result)(const Table&, const Found&);
    Limits limits;
    Range<Scaled> estimates = EVERYTHING; ///< 0.001 kg/m³
    Scaled lowestObserved = limits.values.low;
};

Scaled gravityOf(const Found& found) {
    const Scaled hundredths = konst / shortened(found.estimate.density, 10) - 13150;
    return (hundredths + (hundredths < 0 ? -5 : 5)) / 10;
}

std::optional<Result> gravityByProduct(const Table&, const Found& found) {
    const Scaled api = gravityOf(found);
    return Result{static_cast<float>(api) * 0.1f, api};
}

std::optional<Result> gravityByQuotient(const Table&, const Found& found) {
    const Scaled api = gravityOf(found);
    return Result{unscaled(api, 10), api};
}

std::optional<Result> relativeDensity(const Table&, const Found& found) {
    const Scaled relative = shortened(divapi(found.estimate.density * 1000, ih2o, 1000), 100);
    return Result{unscaled(relative, 10000), relative};
}

std::optional<Result> densityAt15(const Table&, const Found& found) {
    const Scaled density = found.estimate.density;
    return Result{unscaled(shortened(density, 100), 10), shortened(density, 10)};
}

/// The regions go by the density at 15 °C; both densities must lie within the table.
std::optional<Result> densityAt20(const Table& table, const Found& found) {
    const Scaled vcf = vcfalt(found.estimate.alpha, found.dt, FROM_15_TO_20_C);
    const Scaled tenths = shortened(corrected(found.rho, vcf), 100);
    if (!table.limits.values.has(tenths * 10))
        return std::nullopt;
    return Result{unscaled(tenths, 10), shortened(found.estimate.density, 10)};
}

Scaled glassAt20(Scaled dt, Scaled rho) {
    return hydroa(dt, FROM_15_TO_20_C, rho);
}

constexpr TableFamily kTables5{grid::tenths, AT_60_F, api2d, hydro, vcfapi, -99.9f};
constexpr TableFamily kTables23{grid::tenths, AT_60_F, relativeToDensity, hydro, vcfapi, -9.9999f};
constexpr TableFamily kTables53{grid::observedCelsius, AT_15_C, asItIs, hydrom, vcfapim, -999.9f};
constexpr TableFamily kTables59{
    grid::observedCelsius, AT_15_C, asItIs, glassAt20, vcfapim, -999.9f};

constexpr Range<Scaled> kLubricatingOils{800000, 1164000};

constexpr Table tab5a{
    .family = kTables5,
    .values = grid::tenths,
    .search = {alfa, Steering::Crude},
    .result = gravityByProduct,
    .limits = kCrudeByGravity,
    .estimates = {610627, 1074982},
};
constexpr Table tab5b{
    .family = kTables5,
    .values = grid::tenths,
    .search = {alfb, Steering::Refined, 30},
    .result = gravityByQuotient,
    .limits = kRefinedByGravity,
    .estimates = {652934, 1074982},
};
constexpr Table tab5d{
    .family = kTables5,
    .values = grid::tenths,
    .search = {alfd, Steering::Lubricating},
    .result = gravityByProduct,
    .limits = kLubricatingByGravity,
    .estimates = kLubricatingOils,
};

constexpr Table tab23a{
    .family = kTables23,
    .values = grid::relative,
    .search = {alfa, Steering::Crude},
    .result = relativeDensity,
    .limits = {{6110, 10760}, 0, {7790, 8250, 2000, 2500, 3000}, {7789, 8250, 1500, 2000, 2500}},
};
constexpr Table tab23b{
    .family = kTables23,
    .values = grid::relative,
    .search = {alfb, Steering::Refined, 30},
    .result = relativeDensity,
    .limits = {{6535, 10760}, 0, {7795, 8250, 2000, 2500, 3000}, {7794, 8250, 1500, 2000, 2500}},
};
constexpr Table tab23d{
    .family = kTables23,
    .values = grid::relative,
    .search = {alfd, Steering::Lubricating},
    .result = relativeDensity,
    .limits = kLubricatingByRelativeDensity,
    .estimates = kLubricatingOils,
};

constexpr Regions kHottest{77850, 82400, 9500, 12500, 15000};
constexpr Regions kMeasured{77850, 82400, 6000, 9000, 12000};

constexpr Table tab53a{
    .family = kTables53,
    .values = grid::crudeDensity,
    .search = {alfam, Steering::Crude},
    .result = densityAt15,
    .limits = {{61050, 107500}, -1800, kHottest, kMeasured, {75801, UNLIMITED}},
};
constexpr Table tab53b{
    .family = kTables53,
    .values = grid::density,
    .search = {alfbm, Steering::Refined, 30},
    .result = densityAt15,
    .limits = {{65300, 107500}, -1800, kHottest, kMeasured},
    .lowestObserved = 65000,
};
constexpr Table tab53d{
    .family = kTables53,
    .values = grid::density,
    .search = {alfdm, Steering::Lubricating},
    .result = densityAt15,
    .limits = {{80000, 116400}, -2000, everywhere(15000)},
    .estimates = kLubricatingOils,
};

/// A table 59 holds where its table 53 does.
constexpr Table to20(const Table& table, Steering steering) {
    return {kTables59,           table.values, {table.search.alphaOf, steering},
            densityAt20,         table.limits, table.estimates,
            table.lowestObserved};
}

constexpr Table tab59a = to20(tab53a, Steering::None);
constexpr Table tab59b = to20(tab53b, Steering::Damped);
constexpr Table tab59d = to20(tab53d, Steering::None);

std::optional<Result> lookUp(const Table& table, Scaled observed, Scaled temperature,
                             bool hydrometer) {
    const TableFamily& family = table.family;
    Limits ofObserved = table.limits;
    ofObserved.values.low = table.lowestObserved;
    if (ofObserved.statusOf(observed, temperature) == Status::Failed)
        return std::nullopt;

    const Scaled dt = temperature - family.ibase;
    const Scaled read = family.toDensity(observed);
    const Scaled rho = hydrometer ? family.glass(dt, read) : read;
    const Estimate estimate = findDensity(table.search, family.vcf, rho, dt);
    if (!estimate.settled || !table.estimates.has(estimate.density))
        return std::nullopt;
    return table.result(table, {estimate, rho, dt});
}

template <const Table& table>
BaseValue by(float& observed, float& temperature, bool hydrometer) {
    const Scaled at = table.family.temperatures.take(temperature);
    const auto result = lookUp(table, table.values.take(observed), at, hydrometer);
    const Status status = result ? table.limits.statusOf(result->judged, at) : Status::Failed;
    return {status == Status::Failed ? table.family.failure : result->value, status};
}

BaseValue DummyTabEIntermediate(float& observed, float&, bool) {
    return {observed, Status::InRange};
}

constexpr IntermediateForm* DummyTabC = DummyTabEIntermediate;

constexpr std::array kCrude{by<tab5a>, by<tab23a>, by<tab53a>, by<tab59a>};
constexpr std::array kPassedThrough{DummyTabEIntermediate, DummyTabEIntermediate,
                                    DummyTabEIntermediate, DummyTabEIntermediate};
constexpr std::array kLight{DummyTabEIntermediate, tab23e, DummyTabEIntermediate,
                            DummyTabEIntermediate};

} // namespace

constexpr DispatchTable<IntermediateForm> pFApiFunctionTableIntermediate{{
    kCrude,
    {by<tab5b>, by<tab23b>, by<tab53b>, by<tab59b>},
    {DummyTabC, DummyTabC, DummyTabC, DummyTabC},
    {by<tab5d>, by<tab23d>, by<tab53d>, by<tab59d>},
    kPassedThrough, // water
    kLight,
    kCrude,
    kLight,
    kPassedThrough,
    kPassedThrough,
    {},
}};

} // namespace petroleum
