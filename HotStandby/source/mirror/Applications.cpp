/*
 * Keeps a state for the copy of each mirrored application, and the CRCs with which the first of
 * them were last found equal. The note functions move the states as rounds, transfers and
 * downloads go by, and the questions about the mirror as a whole are answered from the states
 * alone. The CRCs come through a table with a function for each kind of application, which gives
 * none while the application is changing. Many functions work on own.analysis.ucApp, so the caller
 * sets that first, and RedGetAppInfo has to fill the record before noteEqual stores the CRC from
 * it.
 */
#include "mirror/Applications.h"

#include "ladder/Images.h"
#include "ladder/LadderMirror.h"
#include "mirror/BlockTransfer.h"
#include "mirror/Diagnostics.h"
#include "mirror/IoServerImage.h"
#include "mirror/Tables.h"
#include "state/State.h"
#include "state/Trace.h"
#include <1131/Mirrored.h>
#include <1131/NvData.h>
#include <Platform/Crc.h>
#include <blocks/Resource.h>
#include <bsp/KeptMemory.h>
#include <rackio/Downloads.h>

#include <algorithm>
#include <array>
#include <span>

namespace redund {
namespace {

// The last number serves as the count, which holds as long as RED_STK_HSE_FF is 1.
constexpr std::size_t APPLICATIONS = RED_1131_LAST;

/// By application, from the first on. Kept: after a restart a STANDBY knows whether it has half an
/// update.
NV_REDUNDANCY std::array<Copy, APPLICATIONS> copies;
/// What was compared when each application was last found equal, up to the ladder's two programs:
/// every download changes one of them.
std::array<Information, RED_1131_CONFIG + 2> compared;

bool isMirrored(std::uint8_t application) {
    return application >= RED_STK_HSE_FF && application <= RED_1131_LAST;
}
// There is no range check here: a number taken from a record has to pass isMirrored first.
Copy& copyAt(std::uint8_t application) {
    return copies[application - RED_STK_HSE_FF];
}
std::span<Copy> copiesFrom(Application first, Application last) {
    return std::span(copies).subspan(first - RED_STK_HSE_FF, last - first + 1);
}
/// Blocks and ladder are downloaded apart: what belongs together with the application.
std::span<Copy> familyOf(std::uint8_t application) {
    return is1131Application(application) ? copiesFrom(RED_1131_CONFIG, RED_1131_LAST)
                                          : copiesFrom(RED_STK_HSE_FF, RED_FB_SCHEDULE);
}

bool isEqual(Copy copy) {
    return copy == Copy::Equal;
}
bool isOfOneTime(Copy copy) {
    return copy == Copy::Equal || copy == Copy::Outdated;
}
bool isHalfThere(Copy copy) {
    return copy == Copy::Arriving || copy == Copy::Torn;
}

// --- information ---------------------------------------------------------------------------------

Information nothing(std::uint8_t) {
    return 0;
}
Information stackInformation(std::uint8_t) {
    return crcOf(Group::Stack);
}
Information ioServerInformation(std::uint8_t) {
    return IOSSettleAreas() ? Information(RedCalculateCrcOverIO_S()) : std::nullopt;
}
Information linksInformation(std::uint8_t) {
    return crcOf(Group::Links);
}
/// No full copy is made of half a download.
Information blocksInformation(std::uint8_t) {
    return IOSIsDownloading(IO_BLOCKS) ? std::nullopt
                                       : Information(CalculateCrcOverInstantiatedBlocks());
}
Information scheduleInformation(std::uint8_t) {
    return crcOf(Group::Schedule);
}
/// A ladder whose next download is under way must not be taken for none.
Information ladderInformation(std::uint8_t application) {
    if (own.analysis.uc1131DownloadComplete)
        return RedCalculateCrcOver1131Config(application);
    // 0 is an answer that can be compared, unlike none, which makes RedGetAppInfo return false.
    return isActive() && ladder::hasProgram() ? std::nullopt : Information(0);
}

struct ApplicationRow {
    const char* name; ///< for the log, where it can be transferred
    bool numbered;
    DebugSwitch showsCrcs;
    Information (*information)(std::uint8_t application);
    // The ladder's applications share one row, so their transfers are counted together.
    std::uint16_t transfers = 0;
};
ApplicationRow applications[] = {
    {nullptr, false, DBG_CA, nothing},
    {"STK_HSE_FF", false, DBG_CRC_STK, stackInformation},
    {"IO_S", true, DBG_CRC_IOS, ioServerInformation},
    {"MVC_LINK_OBJ", false, DBG_CRC_MVC, linksInformation},
    {"FB_CONFIG", false, DBG_CRC_FB, blocksInformation},
    {"FB_SCH", false, DBG_CRC_FB_SCH, scheduleInformation},
    {"1131_CONFIG", true, DBG_CRC_1131, ladderInformation},
};

// Numbers beyond the last application get row 0, which has no name and gives 0. Those above
// RED_1131_CONFIG are cut down to it: RED_1131_LAST uses the ladder's row, and its function learns
// from the argument which part is meant.
ApplicationRow& rowOf(std::uint8_t number) {
    return applications[number > RED_1131_LAST ? 0 : std::min<int>(number, RED_1131_CONFIG)];
}

// An application that was not yet compared has not changed. One that was, and gives none now, has:
// an empty optional differs from any number.
bool hasChanged(std::uint8_t application) {
    return compared[application] && compared[application] != informationOf(application);
}

} // namespace

// --- states --------------------------------------------------------------------------------------

Copy copyOf(std::uint8_t application) {
    return isMirrored(application) ? copyAt(application) : Copy::Unknown;
}

bool allEqual() {
    return std::ranges::all_of(copies, isEqual);
}
bool canTakeOver() {
    return std::ranges::all_of(copies, isOfOneTime);
}
bool isWhole() {
    return std::ranges::none_of(copies, isHalfThere);
}
// With N applications, all equal gives N + 0, and all but the links gives N - 1 + 1. If another
// one is not equal while the links are, the sum is N - 1, and the answer is no.
bool onlyLinksMayDiffer() {
    return std::ranges::count_if(copies, isEqual) + !isEqual(copyAt(RED_MVC_LINK_OBJ)) ==
           APPLICATIONS;
}
bool ladderLayoutIsEqual() {
    return std::ranges::all_of(copiesFrom(RED_1131_CONFIG, RED_1131_STATIC_DATA), isEqual);
}
bool awaitsComparisonOfLadder(std::uint8_t application) {
    return application > RED_1131_CONFIG && copyAt(RED_1131_CONFIG) == Copy::Outdated;
}
bool standbyLacksProgram() {
    const Copy copy = copyAt(RED_1131_STATIC_DATA);
    return copy == Copy::Outdated || copy == Copy::Torn;
}

// On a former STANDBY half an update stays known as Torn, even after a restart, until a comparison
// or transfer replaces it. On any other module the states told of a partner, and are dropped.
void forgetComparison() {
    const bool isCopy = own.identity.ucLastRole == STANDBY_RED;
    for (Copy& copy : copies)
        copy = isCopy && isHalfThere(copy) ? Copy::Torn : Copy::Unknown;
    compared = {};
    for (ApplicationRow& row : applications)
        row.transfers = 0;
}

void noteEqual() {
    if (!isMirrored(own.analysis.ucApp))
        return;
    copyAt(own.analysis.ucApp) = Copy::Equal;
    // The links are stored from ulMvcCrc, because RedGetAppInfo leaves 0 in their ulAppCrc.
    // Applications beyond the array have a state only.
    if (own.analysis.ucApp < compared.size())
        compared[own.analysis.ucApp] =
            own.analysis.ucApp == RED_MVC_LINK_OBJ ? own.analysis.ulMvcCrc : own.analysis.ulAppCrc;
}

void noteNotCompared() {
    if (!isMirrored(own.analysis.ucApp) || allEqual() || !isOfOneTime(copyAt(own.analysis.ucApp)))
        return;
    // While every copy is Equal or Outdated, this one becomes Outdated and canTakeOver stays true.
    // If another is Unknown, Arriving or Torn, this one has to be found equal again.
    copyAt(own.analysis.ucApp) = canTakeOver() ? Copy::Outdated : Copy::Unknown;
}

// Equal states from an earlier round would otherwise add up with those of this one, though a
// download may lie between them. Arriving and Torn stay as they are.
void noteNewRound() {
    if (!canTakeOver())
        std::ranges::replace(copies, Copy::Equal, Copy::Unknown);
}

void noteAllEqual() {
    copies.fill(Copy::Equal);
}

// From here awaitsComparisonOfLadder holds back the later parts until RED_1131_CONFIG has been
// dealt with, and standbyLacksProgram is true.
void noteNewLadder() {
    std::ranges::fill(familyOf(RED_1131_CONFIG), Copy::Outdated);
}

/// An application that differs shows that its family belongs to a new download. What this round has
/// already found equal stays so; in a synchronised pair that may have been before the download. A
/// transfer that was agreed on before a download of the ladder brings nothing of that.
void noteTransfer() {
    if (!isMirrored(own.analysis.ucApp) ||
        (isActive() && awaitsComparisonOfLadder(own.analysis.ucApp)))
        return;
    if (own.analysis.ulAppCrc != partner.analysis.ulAppCrc) {
        // Once a part of something newer arrives, the outdated copies no longer make up one time
        // with it; as Torn they keep canTakeOver false.
        std::ranges::replace(copies, Copy::Outdated, Copy::Torn);
        // Example: FB_CONFIG differs before the pair is synchronised. An IO_S found equal stays
        // Equal, an Unknown FB_SCHEDULE becomes Torn.
        for (Copy& copy : familyOf(own.analysis.ucApp))
            if (isSynchronised() || !isEqual(copy))
                copy = Copy::Torn;
    }
    // This comes last, as the loop may just have marked the same copy Torn.
    copyAt(own.analysis.ucApp) = Copy::Arriving;
}

void noteBrokenTransfer() {
    if (isMirrored(own.analysis.ucApp))
        copyAt(own.analysis.ucApp) = Copy::Torn;
}

// --- information ---------------------------------------------------------------------------------

Information informationOf(std::uint8_t application) {
    return rowOf(application).information(application);
}

/// The links' CRC goes with the record of every application.
bool RedGetAppInfo() {
    const Information crc = informationOf(own.analysis.ucApp);
    if (own.analysis.ucApp == RED_MVC_LINK_OBJ) {
        own.analysis.ulLvnCrc = crcOf(Group::Versions);
        own.analysis.ulMvcCrc = *crc;
        own.analysis.ulAppCrc = 0;
    } else {
        own.analysis.ulAppCrc = crc.value_or(0);
    }
    // Row 0 gives a number for unknown applications too, so the bound on ucApp is what refuses
    // those above FAKE_APP.
    return crc && own.analysis.ucApp <= FAKE_APP;
}

bool hasChangedSinceCompared() {
    for (std::uint8_t application = RED_STK_HSE_FF; application < compared.size(); ++application)
        if (application != RED_MVC_LINK_OBJ && hasChanged(application))
            return true;
    return false;
}

// Each step starts from the sum so far, so the order of the applications matters. The links count
// here, unlike in hasChangedSinceCompared.
std::uint32_t sumOfConfiguration() {
    std::uint32_t sum = 0;
    for (std::uint8_t application = RED_STK_HSE_FF; application < compared.size(); ++application) {
        const Information information = informationOf(application);
        if (!information)
            return 0;
        sum = crc32_buffer_update(&*information, sizeof *information, sum);
    }
    return sum;
}

void logTransfer(const char* state) {
    ApplicationRow& row = rowOf(own.analysis.ucApp);
    if (!row.name)
        return;
    ++row.transfers;
    if (row.numbered)
        trace(DBG_RDSM_EVS, "=>%s App %d:%s%s No %7d", state, own.analysis.ucApp,
              own.analysis.ucApp == IO_S ? " " : "", row.name, row.transfers);
    else
        trace(DBG_RDSM_EVS, "=>%s App:%s No %7d", state, row.name, row.transfers);
    if (isOn(row.showsCrcs))
        is1131Application(own.analysis.ucApp) ? UpdateLog_CRC_1131()
                                              : UpdateLog_CRC(own.analysis.ucApp);
}

} // namespace redund
