// How the program meets the rack and the 1131 flexible block: the digital groups of the project
// with their outputs in save mode, the modules that it expects, and what the block's inputs and
// outputs are bound to.

#include "downloads/Commands.h"

#include <1131/BlockPlaces.h>
#include <Platform/Log.h>
#include <rackio/ModuleBus.h>

#include <algorithm>

namespace ladder {
namespace {

constexpr std::uint8_t NO_MODULE = 0xFF;

bool isLocalGroup(std::uint16_t code) {
    return localGroup(code).has_value();
}

void declareGroups(StagedDownload& staged, std::span<const le16> codes, std::uint32_t input) {
    const bool remote = IMBRackType() == RACK_REMOTE_IO;
    for (const std::uint16_t code : codes) {
        const std::size_t group = *localGroup(code);
        staged.sPoint[group].configured = FLAG_ON;
        staged.sPoint[group].input = input;
        if (remote) {
            staged.sPoint[group + REMOTE_GROUP_OFFSET].configured = FLAG_ON;
            staged.sPoint[group + REMOTE_GROUP_OFFSET].input = FLAG_ON;
        }
        staged.ucMaxRack = std::max(staged.ucMaxRack, static_cast<std::uint8_t>(code / 100));
    }
}

// --- locators ------------------------------------------------------------------------------------

bool isThere(const SIOLocator& locator) {
    return locator.kind == DATA_POINT ? localPoint(locator.address).has_value()
                                      : isInArea(locator.kind, locator.address);
}

/// Takes a block of a list of locators. The list is one stream of three bytes for each locator; a
/// block can begin within one. A locator of a datum that is not there maps nothing.
HostResult takeLocators(Command& command, std::span<SIOLocator> list) {
    constexpr std::size_t LOCATOR_BYTES = 3;
    // The low byte of the address comes first; in memory the high one does.
    constexpr std::size_t PLACE_IN_MEMORY[LOCATOR_BYTES] = {1, 0, 2};
    auto* memory = reinterpret_cast<std::uint8_t*>(list.data());
    std::size_t position = command.block.place * LOCATOR_BLOCK_BYTES;
    for (const std::uint8_t byte : command.data.rest()) {
        const std::size_t locator = position / LOCATOR_BYTES;
        if (locator >= list.size())
            break;
        memory[locator * sizeof(SIOLocator) + PLACE_IN_MEMORY[position % LOCATOR_BYTES]] = byte;
        ++position;
    }
    for (SIOLocator& locator : list)
        if (!isThere(locator))
            locator.kind = 0;
    return LADDER_DONE;
}

} // namespace

HostResult E_IOAddrress(Command& command) {
    StagedDownload& staged = command.staged;
    return takeLocators(command,
                        std::span(staged.sIOLocator).first(LocatorLayout(staged.sNumIO).analog));
}

HostResult E_IOAddrressAna(Command& command) {
    StagedDownload& staged = command.staged;
    const LocatorLayout layout(staged.sNumIO);
    return takeLocators(command,
                        std::span(staged.sIOLocator).first(layout.end).subspan(layout.analog));
}

HostResult DownloadNumIO(Command& command) {
    constexpr std::uint32_t PROFILE = 0x8500;
    ByteReader& data = command.data;
    const auto number = [&] { return static_cast<std::uint16_t>(data.take<le32>()); };
    const auto byte = [&] { return static_cast<std::uint8_t>(data.take<le32>()); };

    SNumIO io{};
    for (be16* count :
         {&io.DI, &io.DO, &io.AI, &io.AO, &io.uiFFBProfNr, &io.uiFFBProfRev, &io.uiFFBDevType})
        *count = number();
    io.ulFFBManuf = data.take<le32>().get();
    for (std::uint8_t& value : io.aucResource)
        value = byte();
    std::uint32_t profile = PROFILE;
    if (data.left() > 0) { // the long form
        for (be16* count : {&io.MDI, &io.MDO, &io.MAI, &io.MAO})
            *count = number();
        profile = data.take<le32>();
    }
    if (!data.good() || !hasRoomFor(io))
        return LADDER_FAILED;

    command.staged.sNumIO = io;
    command.staged.declaresBlock =
        declaresBlock(io) && (profile == PROFILE || profile == PROFILE + 1);
    UdpLogMsg("uiFFBProfNr= %d, uiFFBProfRev= %d, uiFFBDevType= %d, ulFFBManuf= %d",
              io.uiFFBProfNr.get(), io.uiFFBProfRev.get(), io.uiFFBDevType.get(),
              static_cast<int>(io.ulFFBManuf.get()));
    UdpLogMsg("DI= %d, DO= %d, AI= %d, AO= %d, MDI= %d, MDO= %d, MAI= %d, MAO= %d", io.DI.get(),
              io.DO.get(), io.AI.get(), io.AO.get(), io.MDI.get(), io.MDO.get(), io.MAI.get(),
              io.MAO.get());
    UdpLogMsg("ProfileNumber= %x", profile);
    return LADDER_DONE;
}

namespace {

/// The outputs of a group in save mode. Any point of the group names it.
struct SavePattern {
    le16 channel;
    std::uint8_t bits;
};
static_assert(sizeof(SavePattern) == 3);

HostResult takePatterns(Command& command, std::span<std::uint8_t, NUM_LOCAL_GROUPS> groups,
                        const char* countLine, const char* patternLine) {
    const auto patterns =
        command.data.records<SavePattern>(command.data.left() / sizeof(SavePattern));
    const auto groupOf = [](const SavePattern& pattern) {
        return localGroup(pattern.channel / 10);
    };
    if (!std::ranges::all_of(patterns, [&](auto& pattern) { return groupOf(pattern).has_value(); }))
        return LADDER_FAILED;
    UdpLogMsg(countLine, static_cast<int>(patterns.size()));
    for (const SavePattern& pattern : patterns) {
        groups[*groupOf(pattern)] = pattern.bits;
        UdpLogMsg(patternLine, pattern.channel.get(), pattern.bits);
    }
    return LADDER_DONE;
}

} // namespace

HostResult DwSaveMode(Command& command) {
    return takePatterns(command, command.staged.ucSaveMode, "wNumParam1 = %d",
                        "Ch1 = %d, safemode1 = %d");
}

HostResult DwSaveIORMode(Command& command) {
    return takePatterns(command, command.staged.ucSaveIORSafeBehavior, "wNumParam = %d",
                        "Ch = %d, safemode = %d");
}

HostResult DownloadIDModules(Command& command) {
    constexpr std::size_t NOT_INTERPRETED = 4;
    StagedDownload& staged = command.staged;
    command.data.skip(NOT_INTERPRETED);
    if (!command.data.good())
        return LADDER_FAILED;
    const auto ids = command.data.rest();
    staged.ucModuleIdDWL.fill(NO_MODULE);
    std::copy_n(ids.begin(), std::min(ids.size(), staged.ucModuleIdDWL.size()),
                staged.ucModuleIdDWL.begin());
    staged.ulModuleIdsLoaded = FLAG_ON;
    return LADDER_DONE;
}

} // namespace ladder

HostResult CLadderHW::DownloadConf(const HostLink& link, std::span<const std::uint8_t> identity,
                                   std::span<const le16> inputGroups,
                                   std::span<const le16> outputGroups) {
    if (identity.size() > sizeof staged.aucIdentity ||
        !std::ranges::all_of(inputGroups, ladder::isLocalGroup) ||
        !std::ranges::all_of(outputGroups, ladder::isLocalGroup) || !takesDownloads() ||
        !staged.admits(link, {ladder::DOWNLOAD_SESSION, 0})) {
        staged.noteRefusal(link, {ladder::DOWNLOAD_SESSION, 0});
        return LADDER_FAILED;
    }
    staged.beginSession(link);
    if (!identity.empty()) { // one without a name is the project in force
        std::ranges::fill(staged.aucIdentity, ' ');
        std::ranges::copy(identity, staged.aucIdentity);
    }
    ladder::declareGroups(staged, inputGroups, FLAG_ON);
    ladder::declareGroups(staged, outputGroups, FLAG_OFF);
    UdpLogMsg("DownloadConf --> ucLadderDownloadInProgress...");
    return LADDER_DONE;
}
