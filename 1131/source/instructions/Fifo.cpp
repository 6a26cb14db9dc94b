// A queue of values, with or without the time of each, in a region of FD. Entry 0 is the oldest.
//
// Place, size and count are values that a host can write. They are checked in every scan; while
// they do not fit, ENO is off and nothing is stored. A queue whose capacity has become lower than
// its count keeps what it holds, and is full for the next value.

#include "instructions/Rows.h"
#include <Platform/RealTimeClock.h>

#include <algorithm>

namespace ladder {
namespace {

/// Second, minute, hour, day, month from 1, and the year in its century.
using Stamp = std::array<float, 6>;

Stamp stampOfNow() {
    RtcTime now;
    GetRtcTmTimeLocal(&now);
    const std::int32_t fields[] = {now.seconds,   now.minutes,
                                   now.hours,     now.day,
                                   now.month + 1, now.year > 100 ? now.year - 100 : now.year.get()};
    Stamp stamp;
    std::ranges::copy(fields, stamp.begin());
    return stamp;
}

struct Queue {
    LongS whenFull{"when full: 0 stop, 1 drop the oldest, 2 begin again"};
    LongS kindWord{QUEUE_KIND};
    LongS capacity{QUEUE_CAPACITY}, threshold{"level in entries"}, base{QUEUE_STORAGE};
    LongD request{"entries to remove"}, count{"entries held"};
    Several<FloatD, 6> loaded{"second", "minute", "hour", "day", "month", "year"};
    Bool load{"load"}, empty{"empty"}, unload{"remove one"}, level{"level reached"};
    Bool reset{"reset"}, full{"full"};
    FloatS in{"input"};

    enum : std::uint32_t { STOP, DROP_OLDEST, BEGIN_AGAIN };
    enum Content : std::uint16_t { LAST_TIME, VALUES, RECORDS };

    Content content() const { return Content{static_cast<std::uint16_t>(kindWord)}; }
    std::size_t width() const { return widthOfQueue(kindWord); }
    /// Of so many entries. Empty when it does not lie inside FD.
    std::span<befloat> storage(std::size_t entries) const {
        const std::size_t first = static_cast<std::uint16_t>(base), size = entries * width();
        return first + size <= NUM_VALUES ? std::span(nvol1131.FD).subspan(first, size)
                                          : std::span<befloat>();
    }

    void disable() const { empty = level = full = BOOL_OFF; }
    Eno run(const CLadder&) const {
        if (reset == BOOL_ON) {
            count = 0;
            empty = BOOL_ON;
            level = full = BOOL_OFF;
            return ENO_STAYS;
        }
        const std::span<befloat> region = storage(std::max(capacity.get(), count.get()));
        if (region.empty())
            return false;
        if (whenFull != BEGIN_AGAIN)
            Unload_FIFO(region, std::uint64_t{request} + (unload == BOOL_ON));
        request = 0;
        if (load == BOOL_ON && makeRoom(region))
            Load_FIFO(region);
        tell();
        return true;
    }

    void Unload_FIFO(std::span<befloat> region, std::uint64_t wanted) const {
        const auto entries = static_cast<std::uint32_t>(std::min<std::uint64_t>(wanted, count));
        const auto held = region.first(count * width());
        std::shift_left(held.begin(), held.end(), entries * width());
        count = count - entries;
    }
    bool makeRoom(std::span<befloat> region) const {
        if (count >= capacity && whenFull == BEGIN_AGAIN)
            count = 0;
        else if (count >= capacity && whenFull == DROP_OLDEST)
            Unload_FIFO(region, count - capacity + 1);
        return count < capacity;
    }
    void Load_FIFO(std::span<befloat> region) const {
        const auto entry = region.subspan(count * width(), width());
        count = count + 1;
        if (content() <= RECORDS)
            entry[0] = in.get();
        if (content() != LAST_TIME && content() != RECORDS)
            return;
        const Stamp stamp = stampOfNow();
        std::copy_n(stamp.begin(), entry.size() - 1, entry.begin() + 1);
        show(stamp);
    }
    void show(const Stamp& stamp) const {
        for (std::size_t i = 0; i < stamp.size(); ++i)
            loaded[i] = stamp[i];
    }
    /// A queue that begins again stays full once it has been.
    void tell() const {
        const bool hasBeenFull = full == BOOL_ON && whenFull == BEGIN_AGAIN;
        empty = truth(count == 0);
        full = truth(count >= capacity || hasBeenFull);
        level = truth(count >= threshold || (full == BOOL_ON && whenFull == BEGIN_AGAIN));
    }
};

constexpr Row ROWS[] = {
    row<enabled<Queue>>(122, "_FIFO", 22, 3.21e-6, "queue of values, first in, first out"),
};

} // namespace

Family fifo() {
    return ROWS;
}

} // namespace ladder
