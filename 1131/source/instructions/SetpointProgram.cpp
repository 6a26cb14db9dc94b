// The setpoint program: a profile of ten straight segments, followed by a clock.
//
// The segments' times are read anew in every scan. A program can last longer than 32 bits of
// milliseconds: the clock's long holds the low bits, and its float tells how often they have
// wrapped.
//
// A stop of the ladder clears the clock, but not always the bools. While a program runs its clock
// is never unknown; when it is, the program has been lost and waits for a start.
//
// A deviation holds the clock, and neither ends nor repeats the program; its output still follows
// the recipe.
//
// A program that has ended stays at the end of its last segment until a reset, whatever its recipe
// becomes; only a repetition begins it anew.

#include "instructions/Floats.h"
#include "instructions/Previous.h"
#include "instructions/Rows.h"

#include <algorithm>
#include <cmath>

namespace ladder {
namespace {

constexpr std::size_t SEGMENTS = 10;

/// When each segment ends, in ms; the first element is the beginning.
using Ends = std::array<std::int64_t, SEGMENTS + 1>;

struct SetpointProgram {
    Bool start{"start"}, ended{"ended"}, hold{"hold"}, held{"held"}, reset{"reset"};
    LongD segment{"current segment"};
    FloatD inSegment{"s in the segment"}, inProgram{"s since the start"};
    Several<FloatS, SEGMENTS + 1> setpoint = each("setpoint 0");
    Several<SignedS, SEGMENTS> duration = each("duration of segment");
    FloatS position{"start position, a time or a value"}, measurement{"measurement"};
    FloatD out{"output"};
    Bool cycle{"repeat"};
    LongS timeUnit{"durations in: 0 s, 1 min, 2 h, 3 ms"};
    LongS startOption{"start at: 0 the clock, 1 a time, 2 a value, 3 a value in the start segment"};
    LongS startSegment{"start segment"};
    FloatS deviation{"deviation that holds, in percent of the output; 0 none"};
    LongD clockLow{OWN_MEMORY};
    Unread spare1;
    Previous clockFloat{{"clock in ms"}};
    Unread spare2;
    Bool startBefore{OWN_MEMORY}, started{"started"}, running{"running"};

    enum : std::uint32_t { AT_TIME = 1, AT_VALUE, AT_VALUE_IN_SEGMENT };

    void disable() const {
        clear();
        held = BOOL_OFF;
    }
    void run(CLadder& ladder) const {
        ladder.wantsLongScans = true;
        if (running == BOOL_ON && clockFloat.isUnknown())
            clear();
        if (reset == BOOL_ON)
            return clear();
        held = truth(hold != BOOL_OFF || strays());
        if (hold != BOOL_OFF)
            return;
        if (startBefore == BOOL_OFF && start == BOOL_ON && !hasEnded())
            return begin(ends());
        if (running == BOOL_ON)
            proceed(ends(), clock() + (held ? 0 : ladder.lScanDelta));
        if (started != BOOL_ON)
            startBefore = start;
    }

    /// A program that runs keeps its start input on, and lets go of it at its end. The output that
    /// tells the end may be anybody's.
    bool hasEnded() const {
        return running == BOOL_ON && started == BOOL_ON && startBefore == BOOL_OFF;
    }

    // --- time ------------------------------------------------------------------------------------

    std::int64_t msPerUnit() const {
        constexpr std::int64_t MS[] = {1000, 60'000, 3'600'000};
        return timeUnit < std::size(MS) ? MS[timeUnit] : 1;
    }
    /// A segment without a positive duration is skipped.
    Ends ends() const {
        Ends result{};
        for (std::size_t k = 0; k < SEGMENTS; ++k)
            result[k + 1] = result[k] + std::max(duration[k].get(), 0) * msPerUnit();
        return result;
    }
    std::int64_t clock() const {
        constexpr float WRAP = 0x1p32f, MOST_WRAPS = 0x1p24f;
        const float wraps = std::round((clockFloat.stored - static_cast<float>(clockLow)) / WRAP);
        return (static_cast<std::int64_t>(wraps > 0 ? std::min(wraps, MOST_WRAPS) : 0) << 32) +
               clockLow;
    }
    void setClock(std::int64_t ms) const {
        clockLow = static_cast<std::uint32_t>(ms);
        clockFloat.remember(static_cast<float>(ms));
    }
    void rewind() const {
        setClock(0);
        segment = 0;
        inSegment = inProgram = 0;
    }
    void clear() const {
        rewind();
        clockFloat.forget();
        out = setpoint[0];
        started = running = ended = BOOL_OFF;
        startBefore = start;
    }

    // --- starting --------------------------------------------------------------------------------

    /// When a segment passes the start position, if it does.
    std::optional<float> timeIn(std::size_t k, const Ends& end) const {
        if (k < 1 || k > SEGMENTS)
            return std::nullopt;
        const float from = setpoint[k - 1], to = setpoint[k];
        if (!(position >= std::min(from, to) && position <= std::max(from, to)))
            return std::nullopt;
        const auto length = static_cast<float>(end[k] - end[k - 1]);
        return static_cast<float>(end[k - 1]) +
               (from == to ? 0 : (position - from) * length / (to - from));
    }
    std::optional<float> startTime(const Ends& end) const {
        if (startOption == AT_VALUE_IN_SEGMENT)
            return timeIn(startSegment, end);
        if (startOption == AT_TIME) {
            const float ms = position * static_cast<float>(msPerUnit());
            return ms >= 0 && ms <= static_cast<float>(end.back()) ? std::optional(ms)
                                                                   : std::nullopt;
        }
        std::optional<float> ms;
        for (std::size_t k = 1; k <= SEGMENTS && !ms; ++k)
            ms = timeIn(k, end);
        return ms;
    }
    /// A start position that the profile does not reach leaves the program stopped until a reset.
    void begin(const Ends& end) const {
        started = startBefore = running = BOOL_ON;
        setClock(clock());
        if (startOption < AT_TIME || startOption > AT_VALUE_IN_SEGMENT)
            return;
        const std::optional<float> ms = startTime(end);
        if (!ms || !std::isfinite(*ms)) {
            running = BOOL_OFF;
            return;
        }
        setClock(truncated<std::int64_t>(*ms));
        if (msPerUnit() != 1)
            inProgram = *ms / static_cast<float>(msPerUnit()); // for this scan in the time unit
    }

    // --- running ---------------------------------------------------------------------------------

    /// Only a program that runs strays, and at 0 there is no percentage to do so by.
    bool strays() const {
        if (running != BOOL_ON || deviation == 0 || out == 0)
            return false;
        const float part = (out < 0 ? -deviation : deviation) / 100;
        return measurement < out * (1 - part) || measurement > out * (1 + part);
    }
    void proceed(const Ends& end, std::int64_t now) const {
        setClock(now);
        if (now < end.back() && !hasEnded()) {
            follow(end, now);
        } else if (cycle && !held) {
            rewind();
            startBefore = BOOL_ON;
        } else if (hasEnded() || !held) {
            finish(end);
        }
    }
    void follow(const Ends& end, std::int64_t now) const {
        const auto k = static_cast<std::uint32_t>(std::ranges::upper_bound(end, now) - end.begin());
        segment = k;
        inProgram = static_cast<float>(static_cast<double>(now) / 1000);
        inSegment = inProgram - static_cast<float>(end[k - 1] / 1000);
        out = setpoint[k - 1] + (setpoint[k] - setpoint[k - 1]) *
                                    static_cast<float>(now - end[k - 1]) /
                                    static_cast<float>(end[k] - end[k - 1]);
    }
    /// Ends on the last segment that has a duration, even where no scan fell into it.
    void finish(const Ends& end) const {
        const auto last =
            static_cast<std::uint32_t>(std::ranges::find(end, end.back()) - end.begin());
        const std::uint32_t k = hasEnded() ? std::min<std::uint32_t>(segment, SEGMENTS) : last;
        startBefore = BOOL_OFF;
        ended = BOOL_ON;
        segment = k;
        out = setpoint[k];
        inSegment = k == 0 ? 0 : static_cast<float>((end[k] - end[k - 1]) / 1000);
        inProgram = static_cast<float>(end[k] / 1000);
    }
};

constexpr Row ROWS[] = {
    row<enabled<SetpointProgram>>(181, "_SPG", 46, 159e-6, "setpoint program of ten segments"),
};

} // namespace

Family setpointProgram() {
    return ROWS;
}

} // namespace ladder
