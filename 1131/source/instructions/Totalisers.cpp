// Totalisers: a rate, summed up over time and counted in units.
//
// A float that has grown large no longer takes a small step. Each totaliser keeps such steps
// beside its total until they count. A flow that is no finite number counts as none.

#include "instructions/Rows.h"

#include <cmath>

namespace ladder {
namespace {

/// The residue with what has flowed since the last scan.
float withFlow(float residue, float rate, float factor, const CLadder& ladder) {
    const float flow = static_cast<float>(ladder.lScanDelta) * rate * factor;
    return std::isfinite(flow) ? static_cast<float>(residue + flow / 1000.0) : residue;
}

struct Totaliser {
    Bool reset{"reset"}, wrapped{"pulse: the total has passed ten million"};
    FloatS factor{"factor"};
    FloatD total{"total"};
    FloatS unit{"unit of the total"}, rate{"rate per s"};
    FloatD residue{OWN_MEMORY}; ///< what the total has not taken

    void disable() const { wrapped = BOOL_OFF; }
    Eno run(const CLadder& ladder) const {
        if (reset == BOOL_ON) {
            total = residue = 0;
            wrapped = BOOL_OFF;
            return ENO_STAYS;
        }
        if (!(unit > 0))
            return ENO_STAYS;
        wrapped = BOOL_OFF;
        if (rate < 0 || factor >= 0)
            count(withFlow(residue, std::fabs(rate), factor, ladder) / unit);
        return true;
    }
    void count(float units) const {
        constexpr double WRAP = 10'000'000;
        double exact = static_cast<double>(total) + units;
        if ((units > 0 && exact >= WRAP) || (units < 0 && exact <= -WRAP)) {
            exact -= std::copysign(WRAP, exact);
            wrapped = BOOL_ON;
        }
        total = static_cast<float>(exact);
        residue = static_cast<float>((exact - total) * unit);
    }
};

/// Counts a batch up from 0 to the setpoint, or down from the setpoint to 0.
struct BatchTotaliser {
    /// No "reset": by that name the tool knows what an instruction only reads.
    Bool reset{"restart, also by itself"}, trip{"batch complete"}, preTrip{"pre-trip reached"};
    FloatS rate{"rate per s"};
    FloatD total{"total"}, last{"total before the last reset"};
    LongS mode{"0 up and reset, 1 up, 2 down and reset, 3 down"};
    FloatS unit{"unit of the total"}, factor{"factor"};
    FloatS setpoint{"setpoint"}, preTripPoint{"pre-trip total"}, cutOff{"cut-off of the rate"};
    FloatD residue{OWN_MEMORY}, fine{OWN_MEMORY}, coarse{OWN_MEMORY};
    Bool resetBefore{OWN_MEMORY};

    enum : std::uint32_t { UP_AND_RESET, UP, DOWN_AND_RESET, DOWN };

    bool down() const { return mode == DOWN_AND_RESET || mode == DOWN; }
    bool complete() const { return down() ? total <= 0 : total >= setpoint; }

    void disable() const {
        trip = preTrip = BOOL_OFF;
        resetBefore = reset;
    }
    Eno run(const CLadder& ladder) const {
        if ((mode == UP_AND_RESET || mode == DOWN_AND_RESET) && complete())
            reset = BOOL_ON;
        const bool counts = reset != BOOL_ON && unit > 0;
        if (reset == BOOL_ON) {
            restart();
        } else if (counts) {
            const bool hasCounted = rate > cutOff && (rate >= 0 || factor < 0) && count(ladder);
            if (hasCounted || (nvol1131.sVar1131.ulFirstScan && fine != 0))
                showTrips();
        }
        resetBefore = reset;
        return counts ? Eno(true) : ENO_STAYS;
    }
    void restart() const {
        if (resetBefore == BOOL_OFF)
            last = total;
        total = down() ? setpoint.get() : 0;
        residue = fine = coarse = 0;
        trip = preTrip = BOOL_OFF;
    }
    /// Whether there was something to count.
    bool count(const CLadder& ladder) const {
        residue = withFlow(residue, rate, std::fabs(factor), ladder);
        const float units = residue / unit;
        if (units == 0)
            return false;
        const float step = down() ? -units : units;
        if (fine + step == fine) {
            coarse = coarse + fine;
            fine = 0;
        }
        const float sum = fine + step;
        residue = residue - (down() ? fine - sum : sum - fine) * unit;
        fine = sum;
        total = fine + coarse + (down() ? setpoint.get() : 0);
        return true;
    }
    /// They follow the total while it counts. After a restart, which has cleared them, they tell of
    /// it again at once: a full bag stays full.
    void showTrips() const {
        if (!down() || complete())
            trip = truth(complete());
        if (!down())
            preTrip = truth(total >= preTripPoint);
        else if (total <= preTripPoint)
            preTrip = BOOL_ON;
    }
};

constexpr Row ROWS[] = {
    row<enabled<Totaliser>>(161, "_TOT", 9, 55e-6, "totaliser"),
    row<enabled<BatchTotaliser>>(187, "_ETOT", 18, 55e-6, "totaliser of a batch"),
};

} // namespace

Family totalisers() {
    return ROWS;
}

} // namespace ladder
