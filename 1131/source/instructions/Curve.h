// A characteristic of ten points, as operands.
#pragma once

#include <1131/Operands.h>

#include <algorithm>
#include <functional>

namespace ladder {

template <typename Operand>
struct CurveOf {
    struct Point {
        Operand x{"x of point"}, y{"y of point"};
    };
    std::array<Point, 10> points; ///< x ascending

    /// Interpolates between the points; outside them the nearest one holds. `xOf` and `yOf` convert
    /// what the operands say.
    template <typename X = std::identity, typename Y = std::identity>
    float at(float x, X xOf = {}, Y yOf = {}) const {
        const auto right = std::ranges::find_if(
            points, [&](const Point& point) { return !(x > xOf(point.x.get())); });
        if (right == points.begin())
            return yOf(points.front().y.get());
        if (right == points.end())
            return yOf(points.back().y.get());
        const float x0 = xOf(right[-1].x.get()), x1 = xOf(right->x.get());
        const float y0 = yOf(right[-1].y.get()), y1 = yOf(right->y.get());
        return (x - x0) * (y1 - y0) / (x1 - x0) + y0;
    }
    bool endsBelow(float x) const {
        return std::ranges::all_of(points, [x](const Point& point) { return x > point.x; });
    }
};
using Curve = CurveOf<FloatS>;

} // namespace ladder
