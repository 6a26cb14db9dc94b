// Timers, counters and flip-flops, most of them also in a form with enable input and output.
//
// An instruction keeps its whole state in its operands. Times advance by the scan delta, in ms. In
// a timer the expiry test comes before the time of the same scan is added, so that the output
// follows one scan after the time is reached.

#include "instructions/Rows.h"

namespace ladder {
namespace {

// --- timers --------------------------------------------------------------------------------------

struct TimeBase {
    LongS pt{"preset in ms"};
    LongD et{ELAPSED_TIME};

    // A time of 0 never counts as expired, so even with a preset of 0 at least one scan has to add
    // time first.
    bool expired() const { return et != 0 && pt <= et; }
    void add(const CLadder& ladder) const { advance(et, ladder); }
};

struct OnDelay {
    Bool in{"input"}, q{"output"};
    TimeBase time;

    void disable() const {
        q = BOOL_OFF;
        time.et = 0;
    }
    // With a preset of 100 and scans of 40 ms the time goes 40, 80, 120; the fourth scan turns the
    // output on and sets the time back to 100. It then stays expired until the input goes off.
    void run(const CLadder& ladder) const {
        if (in == BOOL_OFF) {
            disable();
        } else if (time.expired()) {
            q = BOOL_ON;
            time.et = time.pt;
        } else {
            time.add(ladder);
        }
    }
};

struct OffDelay {
    Bool in{"input"}, q{"output"};
    TimeBase time;
    // Without it the time would also run for an input that has never been on.
    Bool latch{OWN_MEMORY}; ///< the input has been on since the enable

    void disable() const {
        q = BOOL_OFF;
        time.et = 0;
        latch = BOOL_OFF;
    }
    void run(const CLadder& ladder) const {
        if (in == BOOL_ON) {
            q = BOOL_ON;
            latch = BOOL_ON;
            // Input on again before the expiry starts the delay anew, with the output still on.
            time.et = 0;
        } else if (latch == BOOL_ON) {
            if (time.expired()) {
                q = BOOL_OFF;
                // The time rests at the preset and the latch stays on, so the following scans come
                // here again and keep the output off.
                time.et = time.pt;
            } else {
                time.add(ladder);
            }
        }
    }
};

struct Pulse {
    Bool in{"input"}, q{"output"};
    TimeBase time;

    void disable() const {
        q = BOOL_OFF;
        time.et = 0;
    }
    // With a preset of 100, scans of 40 ms and the input held on, the first scan only starts the
    // time at 40. The next two have the output on and bring it to 80 and 120, and the fourth turns
    // the output off.
    void run(const CLadder& ladder) const {
        // A pulse under way runs to its end whatever the input does, as the input is not looked at
        // before the return.
        if (time.et != 0 && time.et < time.pt) {
            q = BOOL_ON;
            time.add(ladder);
            return;
        }
        q = BOOL_OFF;
        // The time at or past the preset marks a finished pulse. Only the input being off clears
        // it to 0, the one value from which a new pulse can start.
        if (in == BOOL_OFF && time.et >= time.pt)
            time.et = 0;
        else if (in == BOOL_ON && time.et != 0)
            time.et = time.pt; // a new pulse needs the input off first
        else if (in == BOOL_ON && static_cast<std::uint32_t>(ladder.lScanDelta) < time.pt)
            time.add(ladder);
    }
};

// The total is held while the input is off. Reset clears it, and so does disable().
struct Accumulation {
    Bool in{"input"}, q{"output"}, reset{"reset"};
    TimeBase time{"preset in ms", "total ms"};

    void disable() const {
        q = BOOL_OFF;
        time.et = 0;
    }
    void run(const CLadder& ladder) const {
        if (reset == BOOL_ON) {
            disable();
            return;
        }
        if (time.expired()) {
            q = BOOL_ON;
            time.et = time.pt;
        }
        // After the expiry the time equals the preset and nothing is added. If the preset is
        // raised later, the time runs on from there and the output goes off again.
        if (in == BOOL_ON && time.et < time.pt) {
            time.add(ladder);
            q = BOOL_OFF;
        }
    }
};

// Hours and milliseconds are kept apart, so that the preset and the total can be whole hours while
// no part of an hour is lost. There is no disable(), and the input off just holds both.
struct HourMeter {
    Bool in{"input"}, q{"output"}, reset{"reset"};
    TimeBase hours{"preset in hours", "elapsed hours"};
    LongD ms{OWN_MEMORY}; ///< of the current hour

    static constexpr std::uint32_t HOUR = 3600000;

    void run(const CLadder& ladder) const {
        if (reset == BOOL_ON) {
            q = BOOL_OFF;
            hours.et = 0;
            ms = 0;
            return;
        }
        if (hours.expired()) {
            q = BOOL_ON;
            hours.et = hours.pt;
        }
        if (in == BOOL_ON && hours.et < hours.pt) {
            q = BOOL_OFF;
            ms = ms + ladder.lScanDelta;
            // Only the full hour is taken off and the rest carries over: 3600010 becomes one hour
            // and 10 ms. At exactly 3600000 the hour is added with the next step.
            if (ms > HOUR) {
                ms = ms - HOUR;
                hours.et = hours.et + 1;
            }
        }
    }
};

// --- counters ------------------------------------------------------------------------------------

struct Count {
    LongS pv{"preset"};
    LongD cv{"count"};

    // Does nothing at or above the preset, so a count cannot wrap round.
    void increase() const {
        if (cv < pv)
            cv = cv + 1;
    }
    void decrease() const {
        if (cv > 0)
            cv = cv - 1;
    }
    /// Keeps the count from passing the preset; whether it has reached it.
    std::uint8_t limit() const {
        // A count above a preset that has been lowered is pulled down to it. With a preset of 0
        // the answer is on at once.
        if (cv < pv)
            return BOOL_OFF;
        cv = pv;
        return BOOL_ON;
    }
};

struct CounterInput {
    Bool now{OWN_MEMORY}, before{OWN_MEMORY};

    /// Takes the input of this scan; whether it has just come on.
    bool rises(std::uint8_t input) const {
        before = now;
        now = input;
        return now == BOOL_ON && before == BOOL_OFF;
    }
    // An input that is still on afterwards counts as a new edge at the next call.
    void clear() const { now = before = BOOL_OFF; }
};

struct CountUp {
    Bool cu{"count up"}, q{"output"}, reset{"reset"};
    Count count;
    CounterInput input;

    void disable() const {
        input.clear();
        q = BOOL_OFF;
        count.cv = 0;
    }
    void run(const CLadder&) const {
        // Taken before the reset is looked at, so that an input that came on during a reset is not
        // counted once the reset ends.
        const bool edge = input.rises(cu);
        if (reset == BOOL_ON)
            count.cv = 0;
        else if (edge)
            count.increase();
        q = count.limit();
    }
};

/// Counts while EN is on, and knows the input also while it is off.
struct GatedCountUp {
    Bool en{"enable"}, q{"output"}, cu{"count up"};
    Count count;
    CounterInput input;

    void run(const CLadder&) const {
        const bool edge = input.rises(cu);
        // The edge has been taken by now, so an input that came on while disabled does not count
        // when EN returns.
        if (en != BOOL_ON) {
            count.cv = 0;
            q = BOOL_OFF;
            return;
        }
        if (edge)
            count.increase();
        q = count.limit();
    }
};

struct CountDown {
    Bool cd{"count down"}, q{"output"}, load{"load the preset"};
    Count count;
    CounterInput input;

    void disable() const {
        input.clear();
        q = BOOL_OFF;
        // Disabling loads the preset, so that counting starts from the full count when the enable
        // returns.
        count.cv = count.pv;
    }
    void run(const CLadder&) const {
        const bool edge = input.rises(cd);
        if (load == BOOL_ON)
            count.cv = count.pv;
        else if (edge)
            count.decrease();
        // This can only come from a loaded preset, as decrease() stops at 0.
        if (count.cv == 0xFFFFFFFF) // a preset of -1 counts as none
            count.cv = 0;
        q = count.cv == 0 ? BOOL_ON : BOOL_OFF;
    }
};

struct CountUpDown {
    Bool cu{"count up"}, qu{"preset reached"}, cd{"count down"}, qd{"zero reached"}, reset{"reset"},
        load{"load the preset"};
    Count count;
    CounterInput up, down;

    void disable() const {
        up.clear();
        down.clear();
        qu = BOOL_OFF;
        qd = BOOL_OFF;
        count.cv = count.pv;
    }
    /// Load wins over reset, and both over the edges of the same scan.
    void run(const CLadder&) const {
        const bool upEdge = up.rises(cu);
        const bool downEdge = down.rises(cd);
        // Makes up for disable(), which loads the preset but leaves this output off.
        if (count.cv == count.pv)
            qu = BOOL_ON;
        if (downEdge) {
            count.decrease();
            qu = BOOL_OFF;
            if (count.cv == 0)
                qd = BOOL_ON;
        }
        if (upEdge) {
            count.increase();
            qd = BOOL_OFF;
            if (count.limit())
                qu = BOOL_ON;
        }
        if (reset == BOOL_ON) {
            count.cv = 0;
            qu = BOOL_OFF;
            qd = BOOL_ON;
        }
        // Coming last, this overwrites what the reset has just set: with both on, the count is the
        // preset, and only the upper output is on.
        if (load == BOOL_ON) {
            count.cv = count.pv;
            qd = BOOL_OFF;
            qu = BOOL_ON;
        }
    }
};

// --- flip-flops ----------------------------------------------------------------------------------

/// The first input wins.
template <std::uint8_t First>
struct FlipFlop {
    Bool first = First ? Bool("set") : Bool("reset");
    Bool q{"output"};
    Bool second = First ? Bool("reset") : Bool("set");

    void disable() const { q = BOOL_OFF; }
    void run(const CLadder&) const {
        // With neither input on nothing is written and the output keeps its state.
        if (first == BOOL_ON)
            q = First;
        else if (second == BOOL_ON)
            q = static_cast<std::uint8_t>(~First);
    }
};
using ResetDominant = FlipFlop<BOOL_OFF>;
using SetDominant = FlipFlop<BOOL_ON>;

// Most types stand here twice, once with enable and once plain. GatedCountUp and HourMeter have no
// disable() and appear only as plain.
constexpr Row ROWS[] = {
    row<enabled<OnDelay>>(39, "_TON", 6, 17.7e-6, "on-delay timer"),
    row<enabled<OffDelay>>(40, "_TOFF", 7, 14.2e-6, "off-delay timer"),
    row<enabled<Pulse>>(41, "_TP", 6, 23.8e-6, "pulse of the preset length"),
    row<enabled<CountUp>>(42, "_CUP", 9, 23e-6, "counts up to the preset"),
    row<enabled<CountDown>>(43, "_CDN", 9, 19.2e-6, "counts down from the preset"),
    row<enabled<CountUpDown>>(44, "_CUD", 14, 38.6e-6, "counts up and down"),
    row<enabled<ResetDominant>>(45, "RSFF", 5, 9.4e-6, "flip-flop; reset wins"),
    row<enabled<SetDominant>>(46, "SRFF", 5, 9.4e-6, "flip-flop; set wins"),
    row<enabled<Accumulation>>(75, "_ACMT", 7, 11e-6, "sums up the time that the input is on"),
    row<plain<OnDelay>>(106, "_TONr", 4, 10.3e-6, "on-delay timer"),
    row<plain<OffDelay>>(107, "_TOFFr", 5, 10.3e-6, "off-delay timer"),
    row<plain<Pulse>>(108, "_TPr", 4, 27.4e-6, "pulse of the preset length"),
    row<plain<CountUp>>(109, "_CUPr", 7, 17.2e-6, "counts up to the preset"),
    row<plain<CountDown>>(110, "_CDNr", 7, 15.6e-6, "counts down from the preset"),
    row<plain<CountUpDown>>(111, "_CUDr", 12, 39.8e-6, "counts up and down"),
    row<plain<ResetDominant>>(112, "RSFFr", 3, 6.35e-6, "flip-flop; reset wins"),
    row<plain<SetDominant>>(113, "SRFFr", 3, 6.9e-6, "flip-flop; set wins"),
    row<plain<Accumulation>>(114, "_ACMTr", 5, 13.7e-6, "sums up the time that the input is on"),
    row<plain<GatedCountUp>>(163, "_CTUr", 7, 16.5e-6, "counts up; cleared while not enabled"),
    row<plain<HourMeter>>(184, "_ACMTh", 6, 13.7e-6, "hour meter"),
};

} // namespace

Family timersAndCounters() {
    return ROWS;
}

} // namespace ladder
