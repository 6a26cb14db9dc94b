// Totals and rates of the channels of pulse modules.
//
// Limits, multiplier or window, and the last rates of a channel lie in its module's record. Each
// execution takes the pulses that the module scan has counted since the one before.

#include "instructions/Rows.h"
#include <1131/LadderHW.h>
#include <Platform/Log.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace ladder {
namespace {

// What one execution has to work with. While the inputs are frozen it is all zero and not scanned,
// so totals, rates and limits stay as they are.
struct Pulses {
    std::uint32_t count;
    std::uint32_t untimed; ///< further ones, which tell nothing about the rate
    std::uint32_t ms;
    bool scanned; ///< the module, since the last pulses were taken
};

// Limited before the cast, because converting a double outside the integer's range is undefined.
// 5e9 becomes 4294967295.
std::uint32_t within32Bits(double value) {
    return static_cast<std::uint32_t>(std::clamp<double>(value, 0, UINT32_MAX));
}

// A view of one channel in its module's record. The methods are const and yet change that record,
// so instructions with the same address share the reset state and the rates.
struct PulseChannel {
    static constexpr std::uint8_t IN_A_GROUP = 8;

    SDataPulse& module;
    std::uint8_t group, point;

    // Address 2314 gives the module at 2300, group 1 and point 4, which is channel number 12. 2318
    // and 2320 give nothing, as a point ends at 7 and a group at 1.
    static std::optional<PulseChannel> at(std::uint32_t address) {
        SDataPulse* module = findModule(nvol1131.sDataPulse, address - address % 100);
        const auto group = static_cast<std::uint8_t>(address % 100 / 10);
        const auto point = static_cast<std::uint8_t>(address % 10);
        if (!module || group > 1 || point >= IN_A_GROUP)
            return std::nullopt;
        return PulseChannel{*module, group, point};
    }

    std::size_t number() const { return group * IN_A_GROUP + point; }
    std::uint16_t record() const {
        // The place in the array by pointer difference, so the module has to be an element of
        // sDataPulse itself and not a copy.
        return static_cast<std::uint16_t>(&module - nvol1131.sDataPulse.data());
    }
    SPulseChannel& own() const { return module.channel[number()]; }

    Pulses take() const {
        // Returns before getPulseVal is called, so a frozen scan takes nothing from the module.
        if (ladderSide.getLadInScanType() == LadFreeze)
            return {};
        Pulses pulses{.untimed = own().untimed, .scanned = own().taken != PULSES_TAKEN};
        pulses.count = getPulseVal(record(), group, point, &pulses.ms);
        return pulses;
    }
    /// Takes the reset input of this scan; whether it has just come on.
    bool resets(std::uint8_t reset) const {
        // The exchange stores the new state whatever the answer, so this must be asked once in
        // each execution. A reset that is held on counts once.
        return std::exchange(own().state, reset) == BOOL_OFF && reset == BOOL_ON;
    }
    // The old rates may stay in their places: averaged reads them only after the count is full
    // again, and by then all have been overwritten.
    void forgetRates() const { module.ratePosition[number()] = module.rateCount[number()] = 0; }
    void restart() const {
        own().state = BOOL_OFF;
        forgetRates();
    }
    /// Notes a rate. Answers the mean of those before it once there are enough, until then itself.
    std::uint32_t averaged(std::uint32_t rate) const {
        // With room for N rates, the first N calls answer the rate itself. Later ones answer the
        // mean of the last N without the new rate, which is stored afterwards. A mean of 10.5
        // gives 10, and 10.75 gives 11.
        const std::span rates = module.rates[number()];
        std::uint8_t& position = module.ratePosition[number()];
        std::uint32_t mean = rate;
        if (std::uint8_t& count = module.rateCount[number()]; count < rates.size())
            ++count;
        else // a half rounds down
            mean = within32Bits(
                std::ceil(std::accumulate(rates.begin(), rates.end(), 0.0) / rates.size() - 0.5));
        // The position is left one past the end after the last place is written, and wraps here
        // before it is used.
        position %= rates.size();
        rates[position++] = static_cast<float>(rate);
        return mean;
    }
    /// Between the limits, and without any, the output stays.
    void compare(std::uint32_t value, const Bool& q) const {
        // With HI 100 and LO 20, a value of 100 turns the output on, 20 turns it off, and 50
        // leaves it. A value that meets both limits turns it on.
        if ((own().HI != 0 || own().LO != 0) && (value >= own().HI || value <= own().LO))
            q = truth(value >= own().HI);
    }
};

struct RateMeter {
    LongD rate{"rate: pulses x multiplier per ms"}, spare{OWN_MEMORY};
    Bool reset{"reset"}, q{"limit reached"};
    LongS address{"channel: rack x 1000 + slot x 100 + group x 10 + point"};
    LongD average{"mean rate"}, total{"total"}, last{"total before the last reset"};

    /// One of which a new version has kept nothing begins anew.
    void disable() const {
        if (!nvol1131.sVar1131.ulNewProgram || total != 0 || last != 0)
            return;
        q = BOOL_OFF;
        rate = spare = average = total = last = 0;
        if (const auto channel = PulseChannel::at(address))
            channel->restart();
    }
    void run(const CLadder&) const {
        const auto channel = PulseChannel::at(address);
        if (!channel)
            return;
        // Before the pulses are taken, so that those of this scan belong to the new total: with a
        // total of 500 and 7 new pulses, last becomes 500 and total 7.
        if (channel->resets(reset)) {
            last = total;
            total = 0;
            channel->forgetRates();
        }
        const Pulses pulses = channel->take();
        total = total + pulses.count + pulses.untimed;
        if (DBGLOG_SCAN_LADDER)
            UdpLogMsg("Ladder.ACC --> uiInData=%u lDeltaPulse=%u LD[TOT]=%u mp=%u LD[ACC]= %u "
                      "start=%d, Q=%u",
                      pulses.count, pulses.ms, total.get(), channel->own().P.get(), rate.get(),
                      channel->module.rateCount[channel->point], average.get());
        // Also keeps measure from dividing by zero. When the module has not been scanned since,
        // neither branch runs, and rate and mean stay.
        if (pulses.ms != 0)
            measure(*channel, pulses);
        else if (pulses.scanned)
            average = 0; // the module does not answer
    }
    void measure(const PulseChannel& channel, Pulses pulses) const {
        // The product needs 64 bits, and the division drops the fraction: 7 pulses times 100 in
        // 300 ms give 2. Untimed pulses are left out, though the total has them.
        const std::uint64_t exact = std::uint64_t{pulses.count} * channel.own().P / pulses.ms;
        rate = within32Bits(static_cast<double>(exact));
        if (DBGLOG_SCAN_LADDER)
            UdpLogMsg("Ladder.ACC --> LD[ACC]=%u ", rate.get());
        average = channel.averaged(rate);
        // The limits watch the mean and not the rate, so a single high rate need not switch the
        // output.
        channel.compare(average, q);
    }
};

struct WindowCounters {
    static constexpr std::size_t CHANNELS = 4;

    Several<LongD, CHANNELS> count = each("pulses in the window"), time = each("ms in the window");
    Bool reset{"reset"};
    Several<Bool, 2> firstLimits = each("limit reached");
    Several<LongS, CHANNELS> address =
        each("(rack x 1000 + slot x 100 + group x 10 + point) of channel");
    Several<Bool, 2> furtherLimits = each("limit reached");
    Several<LongD, CHANNELS> total = each("total"), last = each("total before the last reset");

    // The limits lie in two groups, with the addresses between them as operands. Channels 0 and 1
    // use the first group, 2 and 3 the second.
    const Bool& q(std::size_t i) const { return (i < 2 ? firstLimits : furtherLimits)[i % 2]; }

    void disable() const {
        for (std::size_t i = 0; nvol1131.sVar1131.ulNewProgram && i < CHANNELS; ++i) {
            // Decided for each channel alone: one with a kept total goes on while its neighbour
            // begins anew.
            if (total[i] != 0 || last[i] != 0)
                continue;
            q(i) = BOOL_OFF;
            count[i] = time[i] = total[i] = last[i] = 0;
            if (const auto channel = PulseChannel::at(address[i]))
                channel->restart();
        }
    }
    void run(const CLadder&) const {
        for (std::size_t i = 0; i < CHANNELS; ++i)
            if (const auto channel = PulseChannel::at(address[i]))
                run(i, *channel);
    }
    /// A pause of several windows closes one.
    void run(std::size_t i, const PulseChannel& channel) const {
        // One reset input serves the four channels. Its last state lies in each channel's record,
        // so the first channel does not use up the edge for the others. The open window is not
        // touched.
        if (channel.resets(reset)) {
            last[i] = total[i];
            total[i] = 0;
        }
        const Pulses pulses = channel.take();
        if (DBGLOG_SCAN_LADDER)
            UdpLogMsg(" CLadder::ACC_N [%d,%d,%d] - uiInData=%u delta=%u", channel.record(),
                      channel.group, channel.point, pulses.count, pulses.ms);
        total[i] = total[i] + pulses.count + pulses.untimed;
        const std::uint32_t window = channel.own().P;
        // Without a window the channel still has its total, which is why this comes after it. It
        // also keeps the remainder below from dividing by zero.
        if (window == 0)
            return;
        const std::uint64_t ms = std::uint64_t{time[i]} + pulses.ms;
        count[i] = count[i] + pulses.count;
        // With a window of 1000, 900 ms so far and 250 more make 1150: the window closes and the
        // next starts at 150 ms. All pulses of this scan count in the closing one, and the next
        // starts from 0.
        time[i] = static_cast<std::uint32_t>(ms % window);
        if (ms >= window) {
            channel.compare(count[i], q(i));
            count[i] = 0;
        }
    }
};

constexpr Row ROWS[] = {
    row<enabled<RateMeter>>(132, "_ACC", 10, 14.7e-6, "total and rate of a pulse channel"),
    row<enabled<WindowCounters>>(133, "_ACC_N", 27, 65.8e-6, "totals of four pulse channels"),
};

} // namespace

Family pulseAccumulators() {
    return ROWS;
}

} // namespace ladder
