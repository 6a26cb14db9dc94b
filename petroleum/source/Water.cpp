// Water expands by a cubic in the temperature, whose coefficients change with the salt in it.

#include "Water.h"

namespace petroleum {
namespace {

struct Cubic {
    Range<float> temperatures;
    double base;
    double k1, k1s, k2, k2s, k3, k3s;
};

constexpr Cubic kFrom60F{
    kWaterFahrenheit, 60, 0.00010312, 7.1568e-6, 1.2701e-6, 4.4641e-8, 1.2333e-9, 2.2436e-11,
};
constexpr Cubic kFrom15C{
    kWaterCelsius, 15, 0.00018562, 1.2882e-5, 4.1151e-6, 1.4464e-7, 7.1926e-9, 1.3085e-10,
};

constexpr Factor kFailed{1, 1, Status::Failed};

Factor factorOf(const Cubic& c, float density, float temperature) {
    const auto salt = static_cast<float>((density - 999.0f) / 7.2); // percent by weight
    const double d = temperature - c.base;
    const auto factor =
        static_cast<float>(1 - (c.k1 + c.k1s * salt) * d - (c.k2 - c.k2s * salt) * d * d +
                           (c.k3 - c.k3s * salt) * d * d * d);
    if (c.temperatures.has(temperature) && factor > 0 && std::isfinite(factor))
        return {factor, factor, Status::InRange};
    return kFailed;
}

} // namespace

Factor tab6Water(float& density, float& temperature) {
    return factorOf(kFrom60F, density, temperature);
}

Factor tab54Water(float& density, float& temperature) {
    return factorOf(kFrom15C, density, temperature);
}

Factor tab60Water(float& density, float& temperature) {
    constexpr int PASSES = 9;
    constexpr float SETTLED = 0.001f; // kg/m³
    float at15 = density;
    for (int pass = 0; pass < PASSES; ++pass) {
        const Factor step = factorOf(kFrom15C, at15, 20);
        if (step.status == Status::Failed)
            break;
        const float previous = at15;
        at15 = density / step.factor;
        if (std::abs(at15 - previous) > SETTLED)
            continue;
        const Factor flowing = factorOf(kFrom15C, at15, temperature);
        const Factor base = factorOf(kFrom15C, at15, 20);
        if (flowing.status == Status::Failed || base.status == Status::Failed)
            break;
        const float factor = flowing.factor / base.factor;
        return {factor, factor, Status::InRange};
    }
    return kFailed;
}

} // namespace petroleum
