/*
 * Turns the ladder's tables into byte images and back. The local walk() hands the pieces of an
 * image in order to a lambda, which copies them out, copies them in, adds up their lengths or
 * feeds them to a CRC. An arriving image is tested first, a configuration part on the copy
 * `candidate` and dynamic data by their length, and is written into nvol1131 only after that; then
 * the ladder is told what was replaced. Updates work in place on nvol1131 and share `candidate`,
 * so they must neither overlap each other nor a pass of the ladder.
 */
#include "ladder/Images.h"

#include "ladder/LadderMirror.h"
#include "ladder/Walks.h"
#include "mirror/BlockTransfer.h"
#include "state/Records.h"
#include "state/Trace.h"
#include <1131/LadderHW.h>
#include <1131/Mirrored.h>
#include <1131/Supervision.h>
#include <Platform/Crc.h>
#include <Platform/Log.h>

#include <algorithm>

namespace redund {

// Stays at 10 ms until an image that carries a scan delta has been applied.
std::int32_t l1131DifRef = 10;
// Set while the modes of a dynamic image are applied; applyDynamicData reads it right afterwards
// to decide whether to take the results.
bool resultsHaveCome;
bool uc1131RedTest;

namespace {

using Piece = std::span<std::uint8_t>;
using Purpose = Walker::Purpose;

/// Gives each piece of an image to `visit`. Answers the scan delta as the walk has left it.
template <typename Visit>
std::int32_t walk(std::uint8_t service, Nvol1131& tables, Purpose purpose, Visit visit) {
    struct Visitor final : Walker {
        Visitor(Purpose why, Visit& function) : Walker(why), visit(function) {}
        void bytes(Piece piece) override { visit(piece); }
        Visit& visit;
    } walker(purpose, visit);
    // An image that is built carries the present delta, while one that is applied overwrites it
    // here. Services without a delta leave the local value, so the answer tells of the partner
    // only for the variables and the dynamic data.
    walker.scanDelta = pLadder ? Get1131CurrentDif() : 0;
    walkImage(service, tables, walker);
    return walker.scanDelta;
}

// Building the dynamic data and computing their CRC both start with this, so that the two look at
// the results in the same state.
void keepResults() {
    if (pLadder)
        pLadder->results().keep();
}

// Measures with Read and not with Send, because Send moves on the mark in the modes. The length
// follows from the ranges, module counts and configured points that nvol1131 holds now.
std::size_t lengthOf(std::uint8_t service) {
    std::size_t length = 0;
    walk(service, nvol1131, Purpose::Read, [&](Piece piece) { length += piece.size(); });
    return length;
}

/// Whether the 1131 block's copy follows the partner's configuration already: a full copy may have
/// brought it like that, or as it was before another download.
bool blocksHaveMoved(const SNumIO& partners) {
    return blocksAreNewerThanLadder() && blocks::sFfbNumIO.counts() == partners.counts();
}

/// Answers the image's scan delta.
std::int32_t copyInto(Nvol1131& tables, ByteReader& image, std::uint8_t service) {
    // Each piece is written before the walk asks for the next. So a range that has just come in
    // with sVar1131 already decides how many values are taken after it.
    return walk(service, tables, Purpose::Apply,
                [&](Piece piece) { std::ranges::copy(image.bytes(piece.size()), piece.begin()); });
}

Nvol1131 candidate; ///< a copy of the tables, on which a part of the configuration is tried

bool isAcceptable(Bytes image, std::uint8_t service) {
    // Dynamic data bring no ranges of their own, so the length is what can be compared. They are
    // not tried on the copy: applying the modes remembers the mark, and the real update after it
    // would take the same image for one sent back.
    if (service == RED_1131_DYNAMIC)
        return image.size() == lengthOf(service);
    candidate = nvol1131;
    ByteReader in(image);
    copyInto(candidate, in, service);
    // A service without an image reads nothing, so an empty image would count as fully read; the
    // first test refuses it. Bytes left over mean that the image does not fit its own ranges.
    return !image.empty() && in.done() && ladder::isSound(candidate);
}

void takeScanDelta(std::int32_t delta) {
    constexpr std::int32_t STRANGELY_LONG = 150;
    l1131DifRef = delta;
    if (uc1131RedTest && delta == 0)
        UdpLogMsg(" l1131DifRef == 0 ");
    if (uc1131RedTest && delta > STRANGELY_LONG)
        UdpLogMsg(" l1131DifRef > 150  =%d ", delta);
}

bool liesIn(Bytes table, Piece piece) {
    // The first byte is enough, since the walks give out their pieces table by table. The scan
    // delta and the travelling copy of the modes are not in nvol1131, so they count for no table.
    return piece.data() >= table.data() && piece.data() < table.data() + table.size();
}

/// The bytes that an image takes from the records of the HART modules.
int hartBytesOf(std::uint8_t service) {
    std::size_t length = 0;
    walk(service, nvol1131, Purpose::Read, [&](Piece piece) {
        if (liesIn(memoryOf(nvol1131.sAnalogInHart), piece) ||
            liesIn(memoryOf(nvol1131.sAnalogOutHart), piece))
            length += piece.size();
    });
    return static_cast<int>(length);
}

void logValues(std::initializer_list<std::pair<const char*, std::size_t>> values, int width) {
    for (const auto& [name, value] : values)
        UdpLogMsg(" %-*s=%zu ", width, name, value);
}

} // namespace

std::uint32_t RedCalculateCrcOver1131Config(std::uint8_t application) {
    std::uint32_t crc = 0;
    // The CRC runs on from piece to piece, so the order of the walk matters as much as the bytes.
    // Compare leaves out the static values and the scan delta, which may differ in a pair with
    // equal configurations.
    if (is1131Application(application))
        walk(serviceOf1131(application), nvol1131, Purpose::Compare,
             [&](Piece piece) { crc = crc32_buffer_update(piece.data(), piece.size(), crc); });
    return crc;
}

std::uint32_t crcOfDynamicData() {
    keepResults();
    std::uint32_t crc = 0;
    // Read keeps the mark of the last image sent. With Send the mark would change at each call,
    // and ladderIsDelivered could not find this CRC equal to the delivered one.
    walk(RED_1131_DYNAMIC, nvol1131, Purpose::Read,
         [&](Piece piece) { crc = crc32_buffer_update(piece.data(), piece.size(), crc); });
    return crc;
}

std::size_t RedGet1131Databases(std::span<std::uint8_t> room, std::uint8_t service) {
    if (service == RED_1131_DYNAMIC)
        keepResults();
    ByteWriter out(room);
    // The one walk with Send: it gives each dynamic image a new mark, by which the partner knows
    // it from one sent back.
    walk(service, nvol1131, Purpose::Send, [&](Piece piece) { out.bytes(piece); });
    if (service == RED_1131_DYNAMIC)
        trace(DBG_1131_DYN_LEN, " Get 1131 Dyn len:%zu ", out.size());
    return out.size();
}

bool RedUpdate1131Databases(Bytes image, std::uint8_t service) {
    // For a part of the configuration this also leaves the new tables in `candidate`, which the
    // step for the block copy needs below.
    if (!isAcceptable(image, service))
        return false;
    // Both are copies from before the update, because copyInto overwrites sVar1131 when the
    // variables arrive.
    const auto project = std::to_array(nvol1131.sVar1131.aucIdentity);
    const bool ran = nvol1131.sVar1131.ulRun;
    // Done while nvol1131 still has the old configuration and `candidate` the new one. It is
    // skipped when the copy follows the partner's counts already, or it would be moved twice.
    if (service == RED_1131_IO && !blocksHaveMoved(candidate.sNumIO))
        ladder::moveBlockCopy(candidate);
    ByteReader in(image);
    const std::int32_t delta = copyInto(nvol1131, in, service);
    if (!std::ranges::equal(project, nvol1131.sVar1131.aucIdentity))
        ladder::projectReplaced();
    // The other services carry no delta; theirs would be this module's own value.
    if (service == RED_1131_VARIABLES || service == RED_1131_DYNAMIC)
        takeScanDelta(delta);
    // A program that ran and now stands leaves a last scan due; one that stood and now runs clears
    // it. Without a change the flag stays as it is. With dynamic data the walk over the modes sets
    // it instead.
    if (const bool runs = nvol1131.sVar1131.ulRun; service == RED_1131_VARIABLES && ran != runs)
        ladder::lastScanIsDue = ran; // until the dynamic data tell what the last scan has left
    if (service == RED_1131_TAGS)
        ladder::tagsReplaced();
    if (service == RED_1131_DYNAMIC)
        trace(DBG_1131_DYN_LEN, " Upd 1131 Dyn len:%zu ", image.size());
    else
        ladder::configurationReplaced();
    return true;
}

// --- for the console -----------------------------------------------------------------------------

void UpdateLog_CRC_1131() {
    const Nvol1131& t = nvol1131;
    const Bytes tables[] = {
        memoryOf(t.ucLadder1),    memoryOf(t.ucLadder2),     memoryOf(t.ucPgx),
        memoryOf(t.asTag1131),    memoryOf(t.sNumIO),        memoryOf(t.sIOLocator),
        memoryOf(t.sPoint),       memoryOf(t.ucSaveMode),    memoryOf(t.ucSaveIORSafeBehavior),
        memoryOf(t.sChannel),     memoryOf(t.sAnalogIn),     memoryOf(t.sAnalogOut),
        memoryOf(t.sAnalogInX),   memoryOf(t.sAnalogOutX),   memoryOf(t.sTemperatureIn),
        memoryOf(t.sDataPulse),   memoryOf(t.sAnalogInHart), memoryOf(t.sAnalogOutHart),
        memoryOf(t.sVar1131),     memoryOf(t.ucModuleIdDWL), memoryOf(t.uiBoolRetentive),
        memoryOf(t.ulTypeOfRack), memoryOf(t.sModBusDI),     memoryOf(t.sModBusDO),
        memoryOf(t.sModBusAI),    memoryOf(t.sModBusAO),
    };
    UdpLogMsg(" -- 1131 -|--- CRC ---");
    // Repeats the comparing walk for each table and keeps the pieces that lie in it, so the sums
    // cover what is compared and not the whole memory of a table. The first words of
    // uiBoolRetentive come with the I/O and again with the variables, so they enter its CRC twice.
    for (const Bytes& table : tables) {
        std::uint32_t crc = 0;
        for (std::uint8_t service = FIRST_1131_SERVICE; service < RED_1131_DYNAMIC; ++service)
            walk(service, nvol1131, Purpose::Compare, [&](Piece piece) {
                if (liesIn(table, piece))
                    crc = crc32_buffer_update(piece.data(), piece.size(), crc);
            });
        UdpLogMsg("     %td     |      %8u", &table - tables, crc);
    }
}

void Test1131Redundancy_1() {
    const Nvol1131& t = nvol1131;
    const SVar1131& var = t.sVar1131;
    // Two columns more than the longest name of each list: 24 characters for
    // uiLength1131_RetentCoils, 35 for sVar1131.ucNumberOfAnalogOutModules.
    constexpr int LENGTHS = 26, RANGES = 37;
    // Entries with sizeof are in bytes, those with size() are numbers of records.
    logValues({{"ulLength1131_Ladder1", sizeof t.ucLadder1},
               {"ulLength1131_Ladder2", sizeof t.ucLadder2},
               {"ulLength1131_Pgx", sizeof t.ucPgx},
               {"uiLength1131_Tag", sizeof t.asTag1131},
               {"uiLength1131_Num_Io", sizeof t.sNumIO},
               {"uiLength1131_Io_Locator", sizeof t.sIOLocator},
               {"uiLength1131_Point", t.sPoint.size()},
               {"uiLength1131_SaveMode", MIRRORED_SAVE_BYTES},
               {"uiLength1131_Channel", sizeof t.sChannel},
               {"uiLength1131_Analog", t.sAnalogIn.size()},
               {"uiLength1131_AnalogX", t.sAnalogInX.size()},
               {"uiLength1131_TempIn", t.sTemperatureIn.size()},
               {"uiLength1131_DataPulse", t.sDataPulse.size()},
               {"uiLength1131_Var1131", sizeof var},
               {"uiLength1131_Max_LS", sizeof t.LS},
               {"uiLength1131_Max_FS", sizeof t.FS},
               {"uiLength1131_RetentCoils", sizeof t.uiBoolRetentive},
               {"uiLength1131_SVar1131up", sizeof t.sVar1131up},
               {"uiLength1131_ModbusDI", sizeof t.sModBusDI},
               {"uiLength1131_ModbusDO", sizeof t.sModBusDO},
               {"uiLength1131_ModbusAI", sizeof t.sModBusAI},
               {"uiLength1131_ModbusAO", sizeof t.sModBusAO}},
              LENGTHS);
    UdpLogMsg(" Statics ");
    logValues({{"sVar1131.uiLongRangeS", var.uiLongRangeS},
               {"sVar1131.uiFloatRangeS", var.uiFloatRangeS}},
              RANGES);
    UdpLogMsg(" Dynamics ");
    logValues({{"sVar1131.uiLongRangeD", var.uiLongRangeD},
               {"sVar1131.uiFloatRangeD", var.uiFloatRangeD},
               {"sVar1131.uiRangeBoolUser", var.uiRangeBoolUser},
               {"sVar1131.uiRangeBoolFFB", var.uiRangeBoolFFB},
               {"sVar1131.uiRangeBoolFunction", var.uiRangeBoolFunction},
               {"sVar1131.uiRangeBoolTemp", var.uiRangeBoolTemp},
               {"sVar1131.ucNumberOfTempModules", var.ucNumberOfTempModules},
               {"sVar1131.ucNumberOfPulseModules", var.ucNumberOfPulseModules},
               {"sVar1131.ucNumberOfAnalogInModules", var.ucNumberOfAnalogInModules},
               {"sVar1131.ucNumberOfAnalogOutModules", var.ucNumberOfAnalogOutModules}},
              RANGES);
}

void Test1131Redundancy_2() {
    // Shows 0 without a ladder, the same value that walk() would put into an image.
    UdpLogMsg(" Get1131CurrentDif  =%d ", pLadder ? Get1131CurrentDif() : 0);
    UdpLogMsg(" l1131DifRef       =%d ", l1131DifRef);
    UdpLogMsg(" Current RTOS Tick  =%u ", RTOS_GetTicks());
}

void Test1131Redundancy_3() {
    UdpLogMsg(" sizeof(SHart) =%zu ", sizeof(SHart));
    UdpLogMsg(" ucNumberOfAnalogInHart =%d ", nvol1131.sVar1131.ucNumberOfAnalogInHart);
    UdpLogMsg(" ucNumberOfAnalogOutHart =%d ", nvol1131.sVar1131.ucNumberOfAnalogOutHart);
    // The configuration counts all HART records, the dynamic data just those within the module
    // counts, so the second number changes with the project.
    UdpLogMsg(" HART configuration bytes =%d ", hartBytesOf(RED_1131_MODULES));
    UdpLogMsg(" HART dynamic bytes =%d ", hartBytesOf(RED_1131_DYNAMIC));
}

} // namespace redund
