// How benchmarks report: one line for each figure, beside its target. docs/benchmarks.md has a row
// of the same name for each that has one.
#pragma once

#include <cstdio>
#include <string>

/// Like printf, for a name or a remark.
template <typename... Values>
std::string worded(const char* format, Values... values) {
    char text[200];
    std::snprintf(text, sizeof text, format, values...);
    return text;
}

struct Target {
    std::string words;
    bool (*holds)(double figure, double limit) = nullptr; ///< none: the figure only informs
    double limit = 0;
};

inline Target atMost(double limit) {
    return {worded("at most %g", limit), [](double a, double b) { return a <= b; }, limit};
}
inline Target under(double limit) {
    return {worded("under %g", limit), [](double a, double b) { return a < b; }, limit};
}
inline Target atLeast(double limit) {
    return {worded("at least %g", limit), [](double a, double b) { return a >= b; }, limit};
}

inline void report(const std::string& what, double figure, const char* unit, const Target& target,
                   const std::string& remark = "") {
    const bool whole = figure >= 100 || figure == static_cast<double>(static_cast<long>(figure));
    const char* verdict = !target.holds ? "" : target.holds(figure, target.limit) ? "ok" : "MISSED";
    std::printf("%-52s %7.*f %-5s %-13s %-6s %s\n", what.c_str(), whole ? 0 : 2, figure, unit,
                target.words.c_str(), verdict, remark.c_str());
    std::fflush(stdout);
}
