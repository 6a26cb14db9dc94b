/*
 * Keeps for each module place how far the ladder's wait for fresh inputs has come. IOSLadderBegins
 * opens a wait, the functions further down record whether a module was asked, read or missed, and
 * IOSLadderWaits answers true until nothing is awaited or its patience is over. What the ladder
 * still lacks is kept apart from the state of the wait, so a wait that ended in vain does not lose
 * it.
 */
#include <rackio/Readings.h>

#include "Handlers.h"
#include "areas/Slot.h"
#include <Redund/Redundancy.h>
#include <bsp/Kernel.h>

#include <array>
#include <optional>

namespace {

/// How far the wait for a module is.
enum class Reading : std::uint8_t {
    Made, ///< or there is none to come for now
    Awaited,
    Asked,   ///< the module needs some time to answer
    GivenUp, ///< until it tells something
};

std::array<Reading, IO_RACKS * IO_SLOTS> readings;
std::array<std::uint8_t, IO_RACKS * IO_SLOTS> misses; ///< exchanges in vain, while it is awaited
/// What the ladder's records lack, however the wait has ended. Bit n: input group n, which no
/// program has had so far.
std::array<std::uint8_t, IO_RACKS * IO_SLOTS> unread;
bool ladderWaits = false;
std::optional<kernel::Time> waitsSince;

// Asked still holds the ladder up, whereas ladderAwaits leaves it out: the answer is to come, but
// needs no second request.
bool isAwaited(const ConfModule& module, std::size_t place) {
    return readsForLadder(module) && ladderReads(module, place) &&
           (readings[place] == Reading::Awaited || readings[place] == Reading::Asked);
}

/// What stands in the ladder's record is from before.
void giveUp(const ConfModule& module, std::size_t place, Reading why) {
    readings[place] = why;
    // With frozen inputs only the wait ends; the record keeps its values and its status.
    if (ladderInputsAreFrozen())
        return;
    auto* temperatures = recordOfLadder<STemperatureIn>(IO_LADDER, module);
    if (module.type == IO_8TEMP && temperatures)
        temperatures->failed = IO_FAULT;
    auto* analog = recordOfLadder<SAnalogIn>(IO_LADDER, module);
    if (module.type == IO_8AI && analog && analog->bIsThere)
        analog->bIsThere = 2;
}

} // namespace

void IOSLadderBegins() {
    // A module given up before would otherwise cost every new start the full patience again.
    for (Reading& reading : readings)
        if (reading != Reading::GivenUp)
            reading = Reading::Awaited;
    misses.fill(0);
    if (redundancy().RedDeviceRoleIsSecondary())
        unread.fill(0); // the partner reads them
    ladderWaits = true;
    waitsSince.reset();
}

bool IOSLadderWaits() {
    constexpr kernel::Time PATIENCE = 3000 * kernel::MILLISECOND;
    if (!ladderWaits)
        return false;
    // Time counts from the first call after IOSLadderBegins. A module that awaitReading adds
    // during the wait gets only what is left of it.
    waitsSince = waitsSince.value_or(kernel::now());
    const bool isPatient = kernel::now() - *waitsSince < PATIENCE;
    const ModuleArea& newest =
        IOSgetMIOArea(downloadUnderWay() ? MioArea::Backup : MioArea::Active);
    ladderWaits = false;
    for (std::size_t place = 0; place < newest.size(); ++place) {
        if (!isAwaited(newest[place], place))
            continue;
        if (isPatient)
            return ladderWaits = true;
        if (ladderSide.getLadInScanType() != LadStop) // else the program will wait when it runs
            giveUp(newest[place], place, Reading::GivenUp);
    }
    waitsSince.reset();
    return false;
}

bool readsForLadder(const ConfModule& module) {
    const IoServerInfo& info = ksIoServerInfo[module.type];
    return (usersOf(module) & IO_LADDER) && module.ladder && (info.read || info.readAll) &&
           !info.losesByReading;
}

void awaitReading(std::size_t place, std::uint8_t newGroups) {
    readings[place] = Reading::Awaited;
    misses[place] = 0;
    unread[place] = newGroups;
    ladderWaits = true;
}

bool ladderReads(const ConfModule& module, std::size_t place) {
    return ladderSide.getLadInScanType() == InScan || (unread[place] && readsForLadder(module));
}

bool isNewForLadder(std::size_t place) {
    return unread[place] != 0;
}

// With frozen inputs and unread at 0x05, only groups 0 and 2 are taken; the others keep their
// frozen values.
std::uint8_t groupsThatLadderTakes(std::size_t place) {
    return ladderInputsAreFrozen() ? unread[place] : ALL_INPUT_GROUPS;
}

bool ladderIsWaiting() {
    return ladderWaits;
}

// GivenUp is included, so a late module can still deliver while others hold the ladder up.
bool ladderAwaits(const ConfModule& module, std::size_t place) {
    return ladderIsWaiting() && readsForLadder(module) && ladderReads(module, place) &&
           (readings[place] == Reading::Awaited || readings[place] == Reading::GivenUp);
}

// A module that was given up must not become Asked, or isAwaited would make the ladder wait for it
// again.
void readingIsAsked(std::size_t place) {
    if (readings[place] == Reading::Awaited)
        readings[place] = Reading::Asked;
}

void readingIsMade(std::size_t place) {
    readings[place] = Reading::Made;
    unread[place] = 0;
}

// Ends the wait but leaves unread alone, so groups still lacking can be taken from a later
// reading.
void readingIsMissing(std::size_t place) {
    readings[place] = Reading::Made;
}

void readingIsWrong(std::size_t place) {
    if (++misses[place] > TOLERATED)
        readingIsMissing(place);
}

// The miss is counted last, and thus only for an awaited module that its slot does not hold. Made,
// unlike GivenUp, lets the next IOSLadderBegins await it again.
void lookForModule(const ConfModule& module, std::size_t place) {
    if (ladderIsWaiting() && isAwaited(module, place) &&
        !holdsModule(place / IO_SLOTS, place % IO_SLOTS, module.type) &&
        ++misses[place] > TOLERATED)
        giveUp(module, place, Reading::Made);
}
