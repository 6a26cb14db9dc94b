/*
 * Lays down which bytes of the ladder's tables make up each image, and in which order. walkImage
 * finds the service in IMAGES and runs its function, which names the fields to the Walker; the
 * Walker's purpose decides whether they are read, sent, compared or overwritten. Since one
 * function serves both directions, sender and receiver agree as long as they have the same ranges
 * and counts. The variables bring these along at their beginning, whereas the dynamic data rely on
 * those already in the tables. The modes keep state between calls, so walking the dynamic data
 * with Send or Apply has effects beyond the tables.
 */
#include "ladder/Walks.h"

#include "ladder/Images.h"
#include "ladder/LadderMirror.h"
#include "state/Trace.h"
#include <1131/Mirrored.h>

#include <algorithm>
#include <optional>

namespace redund {
namespace {

using Purpose = Walker::Purpose;

/// The part of a table that a count or range tells to be in use.
template <typename Table>
auto used(Table& table, std::uint16_t count, std::size_t first = 0) {
    // Takes `count` elements from `first` on, cut off at the end of the table. With 10 elements,
    // first 6 and count 3 it gives elements 6 to 8; with count 9 just 6 to 9. A range that is not
    // set gives none.
    const auto rest = std::span(table).subspan(first);
    return rest.first(count == ladder::NO_RANGE ? 0 : std::min<std::size_t>(count, rest.size()));
}

/// The static values' ranges are told only with their own image.
void logEmptyRanges(const SVar1131& var, bool statics) {
    const auto log = [](std::uint16_t range, const char* name) {
        if (range == ladder::NO_RANGE)
            trace(DBG_FAIL1131_EVS, " %s == 0xFFFF ", name);
    };
    if (statics) {
        log(var.uiLongRangeS, "uiLongRangeS");
        log(var.uiFloatRangeS, "uiFloatRangeS");
    }
    log(var.uiLongRangeD, "uiLongRangeD");
    log(var.uiFloatRangeD, "uiFloatRangeD");
    log(var.uiRangeBoolUser, "uiRangeBoolUser");
}

// --- configuration -------------------------------------------------------------------------------

template <auto Table>
void whole(Nvol1131& tables, Walker& walker) {
    walker.fields(tables.*Table);
}

void ioConfiguration(Nvol1131& tables, Walker& walker) {
    // The mirrored save bytes hold two arrays of one byte for each local group, and be16 words in
    // the rest. With 100 bytes and 10 groups that would be (100 - 20) / 2 = 40 words. The whole
    // table follows with the variables.
    constexpr std::size_t RETENTIVE_BOOLS =
        (MIRRORED_SAVE_BYTES - 2 * NUM_LOCAL_GROUPS) / sizeof(be16);
    walker.fields(tables.sNumIO, tables.sIOLocator);
    for (SPoint& point : tables.sPoint) {
        walker.flag(point.input);
        walker.flag(point.configured);
    }
    walker.fields(tables.ucSaveMode, tables.ucSaveIORSafeBehavior);
    walker.elements(std::span(tables.uiBoolRetentive).first(RETENTIVE_BOOLS));
    walker.fields(tables.sChannel);
}

void configuration(SAnalogIn& module, Walker& walker) {
    walker.fields(module.code, module.scale, module.rack, module.slot, module.bIsThere);
}

void configuration(SAnalogOut& module, Walker& walker) {
    walker.fields(module.code, module.scale, module.rack, module.slot);
    walker.flag(module.present);
}

// The CRC takes `behaviour` before `safe`, the image has them the other way round. Both orders are
// agreed with the partner: changing the first makes equal configurations look different, changing
// the second swaps the two values on arrival.
void configuration(SAnalogOutX& module, Walker& walker) {
    walker.fields(module.code, module.safeValue, module.scale);
    if (walker.purpose == Purpose::Compare)
        walker.fields(module.behaviour, module.safe);
    else
        walker.fields(module.safe, module.behaviour);
    walker.fields(module.rack, module.slot);
    walker.flag(module.present);
}

void configuration(SAnalogHart& module, Walker& walker) {
    walker.fields(module.code, module.rack, module.slot, module.present);
}

template <typename Inputs, typename Outputs>
void inPairs(Inputs& inputs, Outputs& outputs, Walker& walker) {
    // Input and output records of the same index alternate. The inputs' number governs the loop,
    // so the outputs must have at least as many records.
    for (std::size_t i = 0; i < inputs.size(); ++i) {
        configuration(inputs[i], walker);
        configuration(outputs[i], walker);
    }
}

// All records travel, whether in use or not, so the length of this image does not depend on the
// project.
void moduleConfiguration(Nvol1131& tables, Walker& walker) {
    inPairs(tables.sAnalogIn, tables.sAnalogOut, walker);
    inPairs(tables.sAnalogInX, tables.sAnalogOutX, walker);
    for (STemperatureIn& module : tables.sTemperatureIn) {
        walker.fields(module.code, module.served, module.channel, module.rack, module.slot);
        walker.flag(module.present);
    }
    for (SDataPulse& module : tables.sDataPulse) {
        walker.fields(module.code, module.rack, module.slot);
        for (SPulseChannel& channel : module.channel)
            walker.fields(channel.HI, channel.LO, channel.P);
        walker.flag(module.present);
    }
    inPairs(tables.sAnalogInHart, tables.sAnalogOutHart, walker);
}

template <typename Area>
void staticValues(Area& area, std::uint16_t range, Walker& walker) {
    // Clears the whole area before the values come in, so nothing of an earlier project stays
    // behind the new range. With range 3, elements 0 to 2 come from the image and the rest are 0.
    // Without a range the area is left alone.
    if (walker.purpose == Purpose::Apply && range != ladder::NO_RANGE)
        area.fill(0);
    walker.elements(used(area, range));
}

/// Relays behind those in use do not come with the dynamic data. They went off with the download.
void dropRelays(Nvol1131& tables) {
    const SVar1131& var = tables.sVar1131;
    // Switches off what lies between the range and the end of its area. For an area from 100 to
    // 200 with range 30 these are 130 to 199. The minimum keeps the start within the area, so a
    // range that fills it leaves nothing to drop.
    const auto drop = [&](std::uint16_t range, std::size_t first, std::size_t end) {
        if (range != ladder::NO_RANGE)
            std::ranges::fill(std::span(tables.B).first(end).subspan(std::min(first + range, end)),
                              ladder::BOOL_OFF);
    };
    drop(var.uiRangeBoolUser, ladder::FIRST_USER_BOOL, ladder::FIRST_BLOCK_BOOL);
    drop(var.uiRangeBoolFFB, ladder::FIRST_BLOCK_BOOL, ladder::FIRST_FUNCTION_BOOL);
}

/// The ranges come first, so the image is taken apart by its own. Values are not compared.
void variables(Nvol1131& tables, Walker& walker) {
    const bool values = walker.purpose != Purpose::Compare;
    // Must stay first: on Apply the static values and the relays below are measured by the ranges
    // that this has just written.
    walker.fields(tables.sVar1131);
    if (values) {
        logEmptyRanges(tables.sVar1131, true);
        staticValues(tables.LS, tables.sVar1131.uiLongRangeS, walker);
        staticValues(tables.FS, tables.sVar1131.uiFloatRangeS, walker);
    }
    if (walker.purpose == Purpose::Apply)
        dropRelays(tables);
    // These are compared too, unlike the static values before them and the scan delta after them.
    walker.fields(tables.ucModuleIdDWL, tables.uiBoolRetentive, tables.ulTypeOfRack);
    if (values)
        walker.fields(walker.scanDelta);
}

// --- dynamic data --------------------------------------------------------------------------------

void bits(Nvol1131& tables, Walker& walker) {
    const SVar1131& var = tables.sVar1131;
    // The four areas of B follow one another in the image without the gaps between them. The
    // points add their bits only if configured, so both sides need the same I/O configuration to
    // arrive at the same length.
    walker.elements(used(tables.B, var.uiRangeBoolUser, ladder::FIRST_USER_BOOL));
    walker.elements(used(tables.B, var.uiRangeBoolFFB, ladder::FIRST_BLOCK_BOOL));
    walker.elements(used(tables.B, var.uiRangeBoolFunction, ladder::FIRST_FUNCTION_BOOL));
    walker.elements(used(tables.B, var.uiRangeBoolTemp, ladder::FIRST_TEMPORARY_BOOL));
    for (SPoint& point : tables.sPoint)
        if (point.configured == FLAG_ON)
            walker.fields(point.bits);
}

/// Only the first modules have an extended record.
template <typename Modules, typename Extended>
void analogValues(Modules& modules, Extended& extended, std::size_t count, Walker& walker) {
    // The value of a module is followed directly by its extended one. With 3 modules and 2
    // extended records the order is value 0, extended 0, value 1, extended 1, value 2. A count
    // above the table is cut down to it.
    for (std::size_t i = 0; i < std::min(count, modules.size()); ++i) {
        walker.fields(modules[i].value);
        if (i < extended.size())
            walker.fields(extended[i].value);
    }
}

void moduleValues(Nvol1131& tables, Walker& walker) {
    const SVar1131& var = tables.sVar1131;
    analogValues(tables.sAnalogIn, tables.sAnalogInX, var.ucNumberOfAnalogInModules, walker);
    analogValues(tables.sAnalogOut, tables.sAnalogOutX, var.ucNumberOfAnalogOutModules, walker);
    for (STemperatureIn& module : used(tables.sTemperatureIn, var.ucNumberOfTempModules))
        walker.fields(module.notReady, module.pending, module.differs, module.failed,
                      module.configuring, module.value);
    for (SDataPulse& module : used(tables.sDataPulse, var.ucNumberOfPulseModules)) {
        walker.fields(module.spare[0], module.spare[1]);
        for (SPulseChannel& channel : module.channel)
            walker.fields(channel.count, channel.taken, channel.elapsed, channel.state);
    }
}

// Covers what changes in operation; code, rack, slot and presence come with the module
// configuration.
void hartValues(std::span<SAnalogHart> modules, Walker& walker) {
    for (SAnalogHart& module : modules)
        walker.fields(module.channel, module.failures, module.status);
}

/// On the way the modes' spare bytes tell that the results of moves are there, and how the program
/// is, marked anew in each image that goes. Builds that do not know these bytes send back what they
/// once got, and tell how the program is with the configuration alone.
void modes(Nvol1131& tables, Walker& walker) {
    // STATES is a power of two above the highest state, so the state fits into the two lowest bits
    // and the mark uses the six above. A mark of 8 with RUNS gives 9, and 9 % 4 is RUNS again.
    // After 64 images the mark wraps round to 0.
    enum : std::uint8_t { STANDS, RUNS, IS_BEING_STOPPED, STATES = 4 };
    static std::uint8_t mark = 0;
    static std::optional<std::uint8_t> lastTold;
    // Works on a copy, so the table's own spare bytes are not touched by sending.
    SVar1131up travelling = tables.sVar1131up;
    auto& [hasResults, told] = travelling.spare;
    hasResults = true;
    told = tables.sVar1131.ulRun ? RUNS : ladder::isBeingStopped() ? IS_BEING_STOPPED : STANDS;
    // Measuring and computing the CRC leave the mark alone, so they see the bytes of the last
    // image sent.
    if (walker.purpose == Purpose::Send)
        mark += STATES;
    told |= mark;
    // On Apply this overwrites hasResults and `told` too, as they are references into the copy.
    // From here on they are the partner's.
    walker.fields(travelling);
    if (walker.purpose != Purpose::Apply)
        return;
    const std::uint8_t state = told % STATES;
    // The first image ever applied is neither sent back nor news: its byte is just remembered, and
    // ulRun stays as the configuration has set it. After that a changed byte is news and an
    // unchanged one counts as sent back.
    const bool isSentBack = lastTold == told, isNews = lastTold && !isSentBack;
    lastTold = told;
    resultsHaveCome = hasResults && !isSentBack;
    // Puts this module's spare bytes back before the copy is stored, so the partner's mark does
    // not enter the table.
    std::ranges::copy(tables.sVar1131up.spare, travelling.spare);
    tables.sVar1131up = travelling;
    if (!isNews)
        return;
    // A program that is being stopped counts as not running here, but still has its last scan due.
    // Any other news clears that.
    tables.sVar1131.ulRun = state == RUNS ? FLAG_ON : FLAG_OFF;
    ladder::lastScanIsDue = state == IS_BEING_STOPPED;
}

void dynamicData(Nvol1131& tables, Walker& walker) {
    // These are this module's own ranges and counts, also on Apply. So the data may be mirrored
    // only while both modules have the same layout.
    const SVar1131& var = tables.sVar1131;
    logEmptyRanges(var, false);
    bits(tables, walker);
    moduleValues(tables, walker);
    walker.elements(used(tables.LD, var.uiLongRangeD));
    walker.elements(used(tables.FD, var.uiFloatRangeD));
    modes(tables, walker);
    hartValues(used(tables.sAnalogInHart, var.ucNumberOfAnalogInHart), walker);
    hartValues(used(tables.sAnalogOutHart, var.ucNumberOfAnalogOutHart), walker);
    // At the end, as in the variables; on Apply walk() hands it back to the caller.
    walker.fields(walker.scanDelta);
}

struct ImageRow {
    std::uint8_t service;
    void (*walk)(Nvol1131& tables, Walker& walker);
};
// Each service has one row. Adding a field to one of these functions changes the length of its
// image, and a partner without that field refuses it.
constexpr ImageRow IMAGES[] = {
    {RED_1131_LADDER1, whole<&Nvol1131::ucLadder1>},
    {RED_1131_LADDER2, whole<&Nvol1131::ucLadder2>},
    {RED_1131_PGX, whole<&Nvol1131::ucPgx>},
    {RED_1131_TAGS, whole<&Nvol1131::asTag1131>},
    {RED_1131_IO, ioConfiguration},
    {RED_1131_MODULES, moduleConfiguration},
    {RED_1131_VARIABLES, variables},
    {RED_1131_MODBUS_DI, whole<&Nvol1131::sModBusDI>},
    {RED_1131_MODBUS_DO, whole<&Nvol1131::sModBusDO>},
    {RED_1131_MODBUS_AI, whole<&Nvol1131::sModBusAI>},
    {RED_1131_MODBUS_AO, whole<&Nvol1131::sModBusAO>},
    {RED_1131_DYNAMIC, dynamicData},
};

} // namespace

// Just the lowest byte of the word travels. On Apply the upper bytes are cleared, since they may
// hold something old: 0x00010000 that receives a 1 becomes 0x00010001 and then 1. Tests such as
// configured == FLAG_ON compare the whole word and rely on this.
void Walker::flag(be32& word) {
    bytes(memoryOf(word).last(1));
    if (purpose == Purpose::Apply)
        word &= 0xFF;
}

// An unknown service visits nothing, which gives length 0 and an unchanged CRC.
void walkImage(std::uint8_t service, Nvol1131& tables, Walker& walker) {
    const ImageRow* row = std::ranges::find(IMAGES, service, &ImageRow::service);
    if (row != std::end(IMAGES))
        row->walk(tables, walker);
}

} // namespace redund
