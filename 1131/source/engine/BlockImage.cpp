// A locator names the datum behind each value and each status of the image. That of a status is a
// failure flag: true while the status is not good. An output without one is good. A locator of a
// kind that its place does not take maps nothing.

#include "engine/BlockImage.h"

#include "instructions/Floats.h"
#include <1131/Datum.h>
#include <1131/Program.h>
#include <Redund/Redundancy.h>
#include <blocks/Fields.h>
#include <bsp/Processor.h>

namespace ladder {
namespace {

using blocks::Analog16;
using blocks::Discrete64;

// A multiple discrete entry has the locator of its status first and then one for each bit, hence
// the minus one.
constexpr std::size_t BITS = LocatorLayout::OF_64_BITS - 1, VALUES = LocatorLayout::OF_16_VALUES;

Datum at(std::size_t position) {
    const SIOLocator& locator = nvol1131.sIOLocator[position];
    return {locator.kind, locator.address};
}
Datum at(std::size_t position, DataKind only) {
    return at(position).kind == only ? at(position) : Datum{};
}

bool isFailure(std::uint8_t status) {
    return status < blocks::GOOD;
}
// The way back is coarser than isFailure(): a status that passed through a flag returns as 0 or
// GOOD, and its finer code is lost.
std::uint8_t statusOf(bool failure) {
    return failure ? std::uint8_t{0} : std::uint8_t{blocks::GOOD};
}

/// Of a long only the low byte counts, of a float the integer part.
bool saysFailure(const Datum& flag) {
    // A float of 0.9 is cut to 0 and says good, 1.5 says failure. A long of 256 has a low byte of
    // 0 and says good, 257 says failure.
    if (flag.isFloat())
        return truncated<std::uint32_t>(flag.number()) != 0;
    return flag.bit() || (flag.word() & 0xFF) != 0;
}

void take(const Discrete64& entry, std::size_t first) {
    at(first, DATA_BOOL).setBit(isFailure(entry.status));
    // Bits count from the lowest of the first byte: n = 10 is bit 2 of byte 1.
    for (std::size_t n = 0; n < BITS; ++n)
        at(first + 1 + n, DATA_BOOL).setBit(entry.bits[n / 8] >> n % 8 & 1);
}

void give(Discrete64& entry, std::size_t first) {
    // The assignment also sets the bits to zero. Without that the loop, which can only add ones,
    // would keep bits from the last execution.
    entry = {.status = statusOf(at(first, DATA_BOOL).bit())};
    for (std::size_t n = 0; n < BITS; ++n)
        entry.bits[n / 8] |= at(first + 1 + n, DATA_BOOL).bit() << n % 8;
}

void take(const Analog16& entry, std::size_t values, std::size_t statuses) {
    for (std::size_t n = 0; n < VALUES; ++n) {
        at(values + n, DATA_FD).setNumber(entry.values[n]);
        // A value is as bad as the worse of its own status and that of the whole entry, so one bad
        // entry status raises the flags of all its values.
        at(statuses + n, DATA_BOOL).setBit(isFailure(entry.statuses[n]) || isFailure(entry.status));
    }
}

void give(Analog16& entry, std::size_t values, std::size_t statuses) {
    // The entry as a whole is good in any case; failures of outputs are told value by value.
    entry.status = blocks::GOOD;
    for (std::size_t n = 0; n < VALUES; ++n) {
        // Outputs are read from DATA_FS, whereas inputs go to DATA_FD, so a locator of the wrong
        // one of the two gives an empty datum.
        entry.values[n] = at(values + n, DATA_FS).number();
        entry.statuses[n] = statusOf(at(statuses + n, DATA_BOOL).bit());
    }
}

} // namespace

bool takesBlockInputs() {
    const SNumIO& io = nvol1131.sNumIO;
    return nvol1131.sMirrorVars.mode == blocks::AUTO && io.DI + io.AI + io.MDI + io.MAI > 0;
}

// Changes the statuses alone and leaves the values. Inputs come first in each array, so counting
// up to their number does not touch the outputs behind them.
void distrustBlockInputs() {
    const SNumIO& io = nvol1131.sNumIO;
    const auto distrust = [](auto& entries, std::size_t inputs) {
        for (std::size_t i = 0; i < inputs; ++i)
            entries[i].status = blocks::BAD_NO_COMMUNICATION_LAST_USABLE;
    };
    distrust(nvol1131.sMirrorVars.discrete, io.DI);
    distrust(nvol1131.sMirrorVars.analog, io.AI);
    distrust(nvol1131.sMirrorVars.multipleDiscrete, io.MDI);
    distrust(nvol1131.sMirrorVars.multipleAnalog, io.MAI);
}

// Point 13 lies in group 1 as 13 / 8 is 1, and sets bit 13 % 8 = 5, so it adds 0x20 to the answer
// for that group.
std::uint8_t pointsFromBlock(std::size_t group) {
    const SNumIO& io = nvol1131.sNumIO;
    const LocatorLayout layout(io);
    std::uint8_t points = 0;
    const auto add = [&](std::size_t first, std::size_t count) {
        for (const SIOLocator& locator : std::span(nvol1131.sIOLocator).subspan(first, count))
            if (const auto point = localPoint(locator.address);
                locator.kind == DATA_POINT && point && *point / 8 == group)
                points |= static_cast<std::uint8_t>(1 << *point % 8);
    };
    // Multiple inputs need no look: take() stores them through DATA_BOOL and DATA_FD locators,
    // which are not points.
    add(0, io.DI);
    add(layout.discreteStatuses, io.DI);
    add(layout.analogStatuses, io.AI);
    return points;
}

std::array<std::span<const SIOLocator>, 2> dataOfAnalogInputs() {
    const SNumIO& io = nvol1131.sNumIO;
    // The spans below are cut without a check of their own, so counts that do not fit the locator
    // table have to end here with two empty spans.
    if (!hasRoomFor(io))
        return {};
    const LocatorLayout layout(io);
    const std::span locators(nvol1131.sIOLocator);
    return {locators.subspan(layout.analog, io.AI), locators.subspan(layout.analogStatuses, io.AI)};
}

void Blk1131_IN() {
    const SMirrorVars& image = nvol1131.sMirrorVars;
    // Outside Auto nothing is stored, and the data keep what the last copy left in them.
    if (image.mode != blocks::AUTO)
        return;
    // Lives until the return, so that the values and their statuses are copied as one piece.
    const processor::Undivided undivided("the ladder's copy of the 1131 block's inputs");
    const SNumIO& io = nvol1131.sNumIO;
    const LocatorLayout layout(io);
    for (std::size_t i = 0; i < io.DI; ++i) {
        at(i).setBit(image.discrete[i].value);
        at(layout.discreteStatuses + i).setBit(isFailure(image.discrete[i].status));
    }
    for (std::size_t i = 0; i < io.AI; ++i) {
        at(layout.analog + i).setNumber(image.analog[i].value);
        const Datum status = at(layout.analogStatuses + i);
        status.setBit(isFailure(image.analog[i].status));
        status.setNumber(image.analog[i].status); // a word takes the status itself
    }
    for (std::size_t i = 0; i < io.MDI; ++i)
        take(image.multipleDiscrete[i], layout.multipleDiscrete + i * layout.OF_64_BITS);
    for (std::size_t i = 0; i < io.MAI; ++i)
        take(image.multipleAnalog[i], layout.multipleAnalog + i * VALUES,
             layout.multipleStatuses + i * VALUES);
}

void Blk1131_OUT() {
    const bool follows =
        redundancy().RedDeviceRoleIsPrimaryAndHasTheBus() == redund::Readiness::SynchronisedStandby;
    SMirrorVars& image = nvol1131.sMirrorVars;
    // A synchronised standby goes on although its own block is not in Auto, which keeps its
    // outputs in the image up to date.
    if (image.mode != blocks::AUTO && !follows)
        return;
    const processor::Undivided undivided("the ladder's copy of the 1131 block's outputs");
    const SNumIO& io = nvol1131.sNumIO;
    const LocatorLayout layout(io);
    // Entry and value locator share the index i. With 4 inputs and 2 outputs the statuses begin at
    // 6, so i runs over 4 and 5.
    for (std::size_t i = io.DI; i < layout.discreteStatuses; ++i)
        image.discrete[i] = {statusOf(at(layout.discreteStatuses + i).bit()), at(i).bit()};
    for (std::size_t n = 0, i = io.AI; n < io.AO; ++n, ++i)
        image.analog[i] = {.status = statusOf(saysFailure(at(layout.analogStatuses + i))),
                           .value = at(layout.analog + i).number()};
    // The outputs follow the inputs in the array as well as among the locators, so i starts at the
    // number of inputs and n merely counts.
    for (std::size_t n = 0, i = io.MDI; n < io.MDO; ++n, ++i)
        give(image.multipleDiscrete[i], layout.multipleDiscrete + i * layout.OF_64_BITS);
    for (std::size_t n = 0, i = io.MAI; n < io.MAO; ++n, ++i)
        give(image.multipleAnalog[i], layout.multipleAnalog + i * VALUES,
             layout.multipleStatuses + i * VALUES);
}

} // namespace ladder
