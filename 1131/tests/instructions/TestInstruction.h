// One instruction whose operands each have an element of their own, named by their number from 1.
#pragma once

#include "TestProgram.h"

#include <Redund/Redundancy.h>
#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace ladder {

// A ladder program of a single instruction is built, and its operands are written and read by
// number. Operand n lies in element n of the nvol1131 area that its Kind selects, so set() and
// operator[] reach the very memory that the instruction works on. A test sets values, scans, and
// reads back; trace() collects one operand over several scans, and check() runs tables of single
// scans. Building an instruction clears these shared areas, so an earlier one loses its operands.
inline constexpr int EN = 1, ENO = 2;
inline constexpr double ON = BOOL_ON, OFF = BOOL_OFF;
inline constexpr double NO_NUMBER = std::numeric_limits<double>::quiet_NaN();

using Operands = std::vector<std::pair<int, double>>;
using Series = std::vector<double>;

class TestInstruction {
public:
    /// Operand 1 begins on, all others at 0.
    explicit TestInstruction(std::string name, const Operands& values = {})
        : _info(*std::ranges::find(kasOpCodeInfo, name, &OpCodeInfo::name)),
          _program(textOf(_info)) {
        nvol1131.B.fill(0);
        // The long and the float areas differ in type, so one braced list cannot name them all.
        for (auto* area : {&nvol1131.LS, &nvol1131.LD})
            area->fill(0);
        for (auto* area : {&nvol1131.FS, &nvol1131.FD})
            area->fill(0);
        set({{EN, ON}}).set(values);
    }

    // Pairs are applied in order, so a later one for the same operand wins. Longs pass through a
    // signed 64-bit integer, which keeps values above the signed 32-bit range and lets negative
    // ones wrap in a defined way.
    TestInstruction& set(const Operands& values) {
        for (const auto& [n, value] : values) {
            const Kind kind = _info.operands[n - 1];
            if (kind == Kind::Bool)
                nvol1131.B[n] = static_cast<std::uint8_t>(value);
            else if (kind == Kind::LongS || kind == Kind::LongD)
                longOf(n) = static_cast<std::uint32_t>(static_cast<std::int64_t>(value));
            else
                floatOf(n) = static_cast<float>(value);
        }
        return *this;
    }
    double operator[](int n) const {
        const Kind kind = _info.operands[n - 1];
        if (kind == Kind::Bool)
            return nvol1131.B[n];
        if (kind == Kind::LongS || kind == Kind::LongD)
            return longOf(n).get();
        return floatOf(n).get();
    }

    /// Sets the values, then scans.
    TestInstruction& scan(const Operands& values = {}, int scans = 1) {
        // The values are written once, before the first scan, and what the instruction changes
        // afterwards stays. With 0 scans they are only set.
        for (set(values); scans > 0; --scans)
            _program.scan(delta);
        return *this;
    }
    /// Operand `out` after each of the scans.
    Series trace(int out, int scans) {
        Series result;
        while (scans-- > 0)
            result.push_back(scan()[out]);
        return result;
    }
    /// Operand `out` after a scan with each of the values in operand `in`.
    Series trace(int out, int in, const Series& values) {
        Series result;
        for (const double value : values)
            result.push_back(scan({{in, value}})[out]);
        return result;
    }
    CLadder& ladder() { return _program.ladder(); }

    std::int32_t delta = 100; ///< ms

private:
    static std::string textOf(const OpCodeInfo& info) {
        // This runs while the argument for _program is evaluated, so the time is in place before
        // the TestProgram is built.
        nvol1131.sVar1131.ulForegroundTime = 10;
        std::string text = info.name;
        // Each operand gets its own number as its address: three words give the name followed by 1
        // 2 3.
        for (std::uint32_t n = 1; n <= info.words; ++n)
            text += ' ' + std::to_string(n);
        return text;
    }
    // Numbers from 1 index the area directly, while the table of kinds counts from 0. The
    // reference is writable even from a const method because the element belongs to nvol1131.
    be32& longOf(int n) const {
        return (_info.operands[n - 1] == Kind::LongS ? nvol1131.LS : nvol1131.LD)[n];
    }
    befloat& floatOf(int n) const {
        return (_info.operands[n - 1] == Kind::FloatS ? nvol1131.FS : nvol1131.FD)[n];
    }

    // Must stay declared before _program, whose initializer already reads it.
    const OpCodeInfo& _info;
    TestProgram _program;
};

/// Bools as in a timing diagram.
inline std::string diagram(const Series& values) {
    std::string text;
    for (const double value : values)
        text += letter(static_cast<std::uint8_t>(value));
    return text;
}

inline testing::AssertionResult near(const Series& values, const Series& expected,
                                     double tolerance = 1e-4) {
    // Series of different lengths are unequal, and a NaN is within no tolerance, so both fail.
    if (std::ranges::equal(values, expected,
                           [=](double a, double b) { return std::abs(a - b) <= tolerance; }))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << testing::PrintToString(values);
}

/// One scan of an instruction, and what operands must hold afterwards.
struct Case {
    const char* name;
    Operands given, expected;
};
inline void check(const std::vector<Case>& cases, const Operands& common = {}) {
    // Each case gets a new instruction, so no operand carries over from the case before; its given
    // values override the common ones.
    for (const Case& c : cases) {
        TestInstruction instruction(c.name, common);
        instruction.scan(c.given);
        // The tolerance grows with the value: an expected 3,600,000 may be off by about 3.6, and 0
        // by 0.0001.
        for (const auto& [n, value] : c.expected)
            EXPECT_NEAR(instruction[n], value, 1e-4 + std::abs(value) * 1e-6)
                << c.name << ", case " << &c - cases.data() << ", operand " << n;
    }
}

/// Counts how often the parameters are marked for the partner.
struct PartnerMarks : redund::Redundancy {
    // Both counters are already 0 when connect() runs, since member initializers precede the
    // constructor's body.
    PartnerMarks() { redund::connect(*this); }
    void RedSetLS_TransferencePending() override { ++ls; }
    void RedSetFS_TransferencePending() override { ++fs; }
    int ls = 0, fs = 0;
};

} // namespace ladder
