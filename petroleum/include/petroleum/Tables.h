// The petroleum measurement tables, by family and product: from an observed density to the density
// at the base temperature, and from that to the volume correction factor.
//
// Any number may be given, also one that is none. The tables of 1980 round their two inputs to
// their grid, in the caller's variables, so that the next table goes on from the same figures.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace petroleum {

enum class Family : std::uint8_t {
    Api,      ///< tables 5 and 6: degrees API and °F, base 60 °F
    Relative, ///< tables 23 and 24: relative density and °F, base 60 °F
    Metric15, ///< tables 53 and 54: kg/m³ and °C, base 15 °C
    Metric20, ///< tables 59 and 60: kg/m³ and °C, base 20 °C
};

constexpr bool isMetric(Family family) {
    return family == Family::Metric15 || family == Family::Metric20;
}

enum class Product : std::uint8_t {
    Crude,
    Refined,
    ByCoefficient, ///< its thermal expansion coefficient stands in the place of the base density
    Lubricating,
    Water, ///< always in kg/m³
    Light,
    SecondCrude,
    SecondLight,
    PressureOnly,
    Uncorrected,
    Undefined, ///< has no tables
};

constexpr bool isLight(Product product) {
    return product == Product::Light || product == Product::SecondLight;
}

enum class Status : std::int8_t { Failed = -1, InRange = 0, Extrapolated = 1 };

/// After a failure only the status counts.
struct BaseValue {
    float value;
    Status status;
};

struct Factor {
    float factor;  ///< tables of 1980: five decimals below 1, else four
    float factor4; ///< tables of 1980: four decimals
    Status status;
};

/// `hydrometer`: the value was read on a glass hydrometer and is to be corrected for that.
using IntermediateForm = BaseValue(float& observed, float& temperature, bool hydrometer);
using FinalForm = Factor(float& base, float& temperature);

template <typename Form>
struct DispatchTable {
    static constexpr std::size_t PRODUCTS = static_cast<std::size_t>(Product::Undefined) + 1;

    /// Null where there is no procedure.
    constexpr Form* operator()(Family family, Product product) const {
        const auto column = static_cast<std::size_t>(product);
        return column < PRODUCTS ? columns[column][static_cast<std::size_t>(family)] : nullptr;
    }

    /// For each product its procedures in the four families.
    std::array<Form*, 4> columns[PRODUCTS];
};

extern const DispatchTable<IntermediateForm> pFApiFunctionTableIntermediate;
extern const DispatchTable<FinalForm> pFApiFunctionTableFinal;

} // namespace petroleum
