// Tables 6, 24, 54 and 60: the factor that brings a volume from its temperature to the base
// temperature. One procedure serves those from A to D; a table is its family, its limits and its
// alpha.

#include "LightHydrocarbons.h"
#include "Procedure.h"
#include "Water.h"

namespace petroleum {
namespace {

/// What the tables A to D of one number share.
struct TableFamily {
    const Grid& temperatures;
    Scaled ibas;
    Scaled (*vcf)(Scaled alpha, Scaled dt);
};

struct Table {
    const TableFamily& family;
    const Grid& values;
    Scaled (*alphaOf)(Scaled value);
    Limits limits;
    /// The value that limits and alpha go by.
    Scaled (*derive)(Scaled given) = asItIs;
};

Scaled vcfTo20(Scaled alpha, Scaled dt) {
    return vcfalt(alpha, dt, FROM_15_TO_20_C);
}

constexpr TableFamily kTo60F{grid::tenths, AT_60_F, vcfapi};
constexpr TableFamily kTo15C{grid::celsius, AT_15_C, vcfapim};
constexpr TableFamily kTo20C{grid::celsius, AT_15_C, vcfTo20};

template <auto toDensity, auto groupAlpha>
Scaled through(Scaled value) {
    return groupAlpha(toDensity(value));
}

Scaled fromTenths(Scaled density) {
    return density * 10;
}

/// From the density at 20 °C, both in 0.1 kg/m³. The last estimate counts, settled or not.
template <auto groupAlpha, Steering steering>
Scaled densityAt15(Scaled at20) {
    constexpr Range<Scaled> nearTheTables{5000, 12000};
    if (!nearTheTables.has(at20))
        return at20;
    const Search search{groupAlpha, steering};
    return shortened(findDensity(search, vcfapim, fromTenths(at20), FROM_15_TO_20_C).density, 100);
}

constexpr Table tab6a{kTo60F, grid::tenths, through<api2d, alfa>, kCrudeByGravity};
constexpr Table tab6b{kTo60F, grid::tenths, through<api2d, alfb>, kRefinedByGravity};
constexpr Table tab6c{
    .family = kTo60F,
    .values = grid::perFahrenheit,
    .alphaOf = asItIs,
    .limits = {{2700, 9300}, 0, {5100, 5300, 3000, 2500, 2000}, {5100, 5300, 2500, 2000, 1500}},
};
constexpr Table tab6d{kTo60F, grid::directTenths, through<api2d, alfd>, kLubricatingByGravity};

constexpr Table tab24a{
    .family = kTo60F,
    .values = grid::relative,
    .alphaOf = through<relativeToDensity, alfa>,
    .limits = {.values = {6110, 10760},
               .coldest = 0,
               .hottest = {7795, 8250, 2000, 2500, 3000},
               .measuredUpTo = {7795, 8250, 1500, 2000, 2500},
               .measuredValues = {7585, UNLIMITED}},
};
constexpr Table tab24b{
    .family = kTo60F,
    .values = grid::relative,
    .alphaOf = through<relativeToDensity, alfb>,
    .limits = {{6535, 10760}, 0, {7790, 8250, 2000, 2500, 3000}, {7789, 8250, 1500, 2000, 2500}},
};
constexpr Table tab24c = tab6c;
constexpr Table tab24d{
    .family = kTo60F,
    .values = grid::relative,
    .alphaOf = through<relativeToDensity, alfd>,
    .limits = kLubricatingByRelativeDensity,
};

constexpr Regions kHottest{7785, 8240, 9500, 12500, 15000};
constexpr Regions kMeasured{7785, 8240, 6000, 9000, 12000};

constexpr Table tab54a{
    .family = kTo15C,
    .values = grid::baseDensity,
    .alphaOf = through<fromTenths, alfam>,
    .limits = {{6105, 10750}, -1800, kHottest, kMeasured, {7580, UNLIMITED}},
};
constexpr Table tab54b{
    .family = kTo15C,
    .values = grid::baseDensity,
    .alphaOf = through<fromTenths, alfbm>,
    .limits = {{6530, 10750}, -1800, kHottest, kMeasured},
};
constexpr Table tab54c{
    .family = kTo15C,
    .values = grid::perCelsius,
    .alphaOf = asItIs,
    .limits = {.values = {4860, 16740},
               .coldest = -1800,
               .hottest = {9180, 9540, 15000, 12500, 9500},
               .measuredUpTo = {9180, 9540, 12000, 9000, 6000}},
};
constexpr Table tab54d{
    .family = kTo15C,
    .values = grid::baseDensity,
    .alphaOf = through<fromTenths, alfdm>,
    .limits = {{8000, 11640}, -2000, everywhere(15000)},
};

/// A table 60 is its table 54, entered by the density at 15 °C.
constexpr Table to20(const Table& table, Scaled (*derive)(Scaled)) {
    return {kTo20C, table.values, table.alphaOf, table.limits, derive};
}

constexpr Table tab60a = to20(tab54a, densityAt15<alfam, Steering::None>);
constexpr Table tab60b = to20(tab54b, densityAt15<alfbm, Steering::Damped>);
constexpr Table tab60c = to20(tab54c, asItIs);
constexpr Table tab60d = to20(tab54d, densityAt15<alfdm, Steering::None>);

Factor lookUp(const Table& table, float& base, float& temperature) {
    const Scaled onGrid = table.values.take(base);
    const Scaled at = table.family.temperatures.take(temperature);
    const Scaled value = table.derive(onGrid);
    const Status status = table.limits.statusOf(value, at);
    if (status == Status::Failed)
        return {-1, -1, status};

    const Scaled vcf = table.family.vcf(table.alphaOf(value), at - table.family.ibas);
    const float fourDecimals = unscaled(shortened(vcf / 1000, 10), 10000);
    const float fiveDecimals = unscaled(shortened(vcf / 100, 10), 100000);
    return {vcf < VCF_UNITY ? fiveDecimals : fourDecimals, fourDecimals, status};
}

template <const Table& table>
Factor by(float& base, float& temperature) {
    return lookUp(table, base, temperature);
}

Factor DummyTabEFinal(float&, float&) {
    return {1, 1, Status::InRange};
}

constexpr std::array kCrude{by<tab6a>, by<tab24a>, by<tab54a>, by<tab60a>};
constexpr std::array kLight{DummyTabEFinal, tab24e, DummyTabEFinal, DummyTabEFinal};
constexpr std::array kUncorrected{DummyTabEFinal, DummyTabEFinal, DummyTabEFinal, DummyTabEFinal};

} // namespace

constexpr DispatchTable<FinalForm> pFApiFunctionTableFinal{{
    kCrude,
    {by<tab6b>, by<tab24b>, by<tab54b>, by<tab60b>},
    {by<tab6c>, by<tab24c>, by<tab54c>, by<tab60c>},
    {by<tab6d>, by<tab24d>, by<tab54d>, by<tab60d>},
    {tab6Water, tab6Water, tab54Water, tab60Water},
    kLight,
    kCrude,
    kLight,
    kUncorrected,
    kUncorrected,
    {},
}};

} // namespace petroleum
