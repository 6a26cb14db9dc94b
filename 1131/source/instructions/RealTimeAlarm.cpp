// An alarm clock: once, or every day, week or month.
//
// Times are the module's local time in seconds since 1970. The next due time is a parameter, so it
// survives a restart, and each change of it is marked for the redundant partner.

#include "instructions/Rows.h"
#include <Platform/Log.h>
#include <Redund/Redundancy.h>

#include <chrono>

namespace ladder {
namespace {

enum Period : std::uint32_t { ONCE, DAILY, WEEKLY, MONTHLY };

/// The occurrence after `time`, or with a direction of -1 the one before it. Months that lack the
/// day are skipped.
std::int64_t nextTime(std::int64_t time, std::uint32_t period, int direction = 1) {
    using namespace std::chrono;
    if (period != MONTHLY)
        return time + direction * seconds(days(period == DAILY ? 1 : 7)).count();
    const sys_days day = floor<days>(sys_seconds(seconds(time)));
    year_month_day date(day);
    do
        date += months(direction);
    while (!date.ok());
    return time + seconds(sys_days(date) - day).count();
}

struct AlarmClock {
    Bool acknowledge{"acknowledge"}, alarm{"alarm"};
    Unread spare[2];
    LongS period{"0 once, 1 daily, 2 weekly, 3 monthly"};
    LongS due{"next local time in s since 1970"};
    LongD seen{OWN_MEMORY}; ///< the time of the scan before, or `silenced()`

    static constexpr std::int64_t WINDOW_S = 2;

    bool repeats() const { return period >= DAILY && period <= MONTHLY; }
    bool isDue(std::int64_t now) const { return now >= due && now <= due + WINDOW_S; }

    /// A single alarm that was acknowledged in its window rings no more there. This tells it in
    /// place of a time: no scan is 68 years off.
    std::uint32_t silenced() const { return due ^ 0x8000'0000; }
    void remember(std::uint32_t now) const {
        if (!isDue(now) || seen != silenced())
            seen = now;
    }

    void setDue(std::int64_t time) const {
        due = static_cast<std::uint32_t>(time);
        redundancy().RedSetLS_TransferencePending();
    }
    void skipMissed(std::int64_t now) const {
        std::int64_t time = due;
        while (time < now)
            time = nextTime(time, period);
        setDue(time);
    }
    /// After the clock was set back the first occurrence after now is due.
    void comeBack(std::int64_t now) const {
        std::int64_t time = due;
        while (time > now)
            time = nextTime(time, period, -1);
        setDue(nextTime(time, period));
        log(period == DAILY ? "TV" : period == WEEKLY ? "TV1" : "TV2");
    }
    void log(const char* event) const { UdpLogMsg("%s= %u", event, due.get()); }

    void startProgram(std::uint32_t now) const {
        if (repeats() && due < now)
            skipMissed(now);
        remember(now);
        UdpLogMsg("L= %u", now);
        log("T");
    }
    void watch(std::int64_t now) const {
        if (acknowledge == BOOL_ON && alarm == BOOL_ON) {
            alarm = BOOL_OFF;
            if (!repeats() && isDue(now) && isDue(seen))
                seen = silenced();
        }
        const bool missed = now > due + WINDOW_S, rings = isDue(now) && seen != silenced();
        if (rings)
            alarm = truth(acknowledge == BOOL_OFF);
        if (!repeats())
            return;
        if (rings) {
            setDue(nextTime(due, period));
            log(acknowledge ? "TY" : "TX");
        } else if (missed) {
            skipMissed(now);
            log(acknowledge ? "TW" : "TZ");
        }
        if (seen > now)
            comeBack(now);
    }
};

void RTA(CLadder& ladder, const Enabled<AlarmClock>& gated) {
    const AlarmClock& clock = gated.operands;
    if (nvol1131.sVar1131.ulNewProgram)
        clock.startProgram(ladder.lCurrentTime);
    if (gated.en != BOOL_OFF) {
        gated.eno = BOOL_ON;
        clock.watch(ladder.lCurrentTime);
    } else {
        for (const Bool* flag : {&clock.alarm, &gated.eno, &clock.acknowledge})
            if (*flag == BOOL_ON)
                *flag = BOOL_OFF;
    }
    clock.remember(ladder.lCurrentTime);
}

constexpr Row ROWS[] = {
    row<RTA>(131, "_RTA", 9, 18.1e-6, "alarm at a date and time", Trait::Clock),
};

} // namespace

Family realTimeAlarm() {
    return ROWS;
}

} // namespace ladder
