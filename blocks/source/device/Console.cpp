// The commands show the registry, the instances and their internal links, and set log switches.
// A reply lets other threads run, so each line is made from what is there at that moment.

#include "device/Console.h"

#include "framework/InternalLinks.h"
#include <Platform/Console.h>
#include <blocks/ChannelServices.h>
#include <blocks/FBAccess.h>
#include <blocks/ResourceBlock.h>
#include <blocks/names/Device.h>
#include <rackio/Downloads.h>

#include <string_view>

namespace blocks {

namespace {

using Arguments = char* const*;

/// What the heap needs for a block beside its two areas.
constexpr int HEAP_HEADS = 16;

std::uint8_t iFBlocksLogLevel = 0;
bool DBG_LIVELIST = false;

bool setLogLevel(int connection, Arguments arguments) {
    changeLogLevel(connection, arguments, "FBlocks", iFBlocksLogLevel);
    sayNoSuchLog(connection);
    return true;
}

bool toggleLiveList(int connection, Arguments) {
    toggleLogSwitch(connection, "DBG_LIVELIST", DBG_LIVELIST);
    sayNoSuchLog(connection);
    return true;
}

// --- internal links ------------------------------------------------------------------------------

template <typename T>
bool readAt(std::uint16_t index, T& value) {
    return readParameter(FbsGetBlockPos(index), FbsGetRelativeIndex(index), SUB_WHOLE, value);
}

void showLink(int connection, InternalLink link, bool withValues) {
    const auto [output, input] = link;
    const auto values = [&](auto& from, auto& to) {
        return withValues && readAt(output, from) && readAt(input, to);
    };
    if (FloatStatus from, to; values(from, to))
        return DbgAddReply(connection, " LnkOut(%d) st=%d val=%4.2f --> LnkIn(%d) st=%d val=%4.2f ",
                           output, from.status, from.value.get(), input, to.status, to.value.get());
    if (DiscreteStatus from, to; values(from, to))
        return DbgAddReply(connection, " LnkOut(%d) st=%d val=%d --> LnkIn(%d) st=%d val=%d ",
                           output, from.status, from.value, input, to.status, to.value);
    const LinkEnd from(output), to(input);
    DbgAddReply(connection, "IdxLnkOut=%d (0x%x) --> IdxLnkIn=%d (0x%x) Size=%d ", output,
                from.place(), input, to.place(), static_cast<int>(to.value.size()));
}

bool showInternalLinks(int connection, Arguments arguments) {
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        const BlockInfoStatic& info = sBlockInfoStatic[slot];
        const auto links = [&] { return isOccupied(slot) ? info.numberOfLinks : 0; };
        if (links() != 0)
            DbgAddReply(connection, "---- BlockPos=%d ucNrIntLinks=%d", slot, links());
        for (int i = 0; i < links(); ++i)
            showLink(connection, info.links.get()[i], arguments[1] == std::string_view("1"));
    }
    return true;
}

// --- the resource, the types and the instances ---------------------------------------------------

bool announceDownload(int connection, Arguments arguments) {
    const std::string_view order = arguments[1];
    if (order == "1" || order == "2")
        writeInternally(0, kResourceBlock.indexOf(names::RES_STATUS),
                        order == "1" ? std::uint8_t{DOWNLOADING} : std::uint8_t{0});
    DbgAddReply(connection, "DownloadInProgress=%d Timer=%u", IOSIsDownloading(IO_BLOCKS),
                ulTimeoutDownlInProgress);
    return true;
}

bool showFlags(int connection, Arguments) {
    DbgAddReply(connection, "FastSchedule        = %d", ucFastSchedule);
    DbgAddReply(connection, "OptimizLevel        = %d", ucOptimizLevel);
    DbgAddReply(connection, "NumBlksSeq          = %d", ucNumBlksSeq);
    DbgAddReply(connection, "MinMCycleCalculated = %u", ulMinMCycleCalculated);
    DbgAddReply(connection, "_ulCurTimeExe       = %u",
                ulMinMCycleCalculated -
                    std::min<std::uint32_t>(ulMinMCycleCalculated, ucOptimizLevel));
    return true;
}

bool showTypes(int connection, Arguments) {
    DbgAddReply(connection, "Block, Prof, Mnemonic, Class, DDItem, NrParam, StatLen, "
                            "NonStatLen,(Stat+NonStat+Head)");
    for (std::uint8_t number = 1; FunctionInfoAccess(number); ++number) {
        const BlockType& type = *FunctionInfoAccess(number);
        char mnemonic[6];
        const std::uint16_t profile = getFBlockMnemonic(number, mnemonic);
        if (type.blockClass != BlockClass::None)
            DbgAddReply(connection, "[%2d] [%4x] [%5s] %d [%8x] %3d %5d %5d %5d", number, profile,
                        mnemonic, static_cast<int>(type.blockClass), type.ddItem,
                        GetBlockNrParam(number), type.staticSize, type.dynamicSize,
                        type.staticSize + type.dynamicSize + HEAP_HEADS);
    }
    DbgAddReply(connection, "---------Legend : ");
    DbgAddReply(connection, "Class: 1-FBFree;2-TrdConfigIo;3-FBIo;4-TrdIo;5-Trd;6-Rs;7-FlexFB");
    return true;
}

bool showInstances(int connection, Arguments) {
    const std::size_t total = get_heap_X_size();
    const std::size_t available = get_heap_X_available();
    DbgAddReply(connection, "Memory HeapX Total    : %zu bytes", total);
    DbgAddReply(connection, "Memory HeapX available: %zu bytes - %4.2f percent", available,
                100.0 * static_cast<double>(available) / static_cast<double>(total));
    DbgAddReply(connection, "%s", "");
    DbgAddReply(connection,
                "Pos,Func,Mnemonic,DDItem,Profile,ProfRev,ExeTime,PerExe,NrParam,MemUse,StIdxView");
    for (std::uint8_t slot = 0; slot < BLOCK_SLOTS; ++slot) {
        if (!isOccupied(slot))
            continue;
        const BlockInfoStatic& info = sBlockInfoStatic[slot];
        const BlockHeader& header = blockAt(slot).staticArea.header;
        char mnemonic[6];
        getFBlockMnemonic(info.type, mnemonic);
        DbgAddReply(connection, "[%3d] %2d [%5s] [%8x] [%4x] [%4x] %5u %6u %3d %6d %6u", slot,
                    info.type, mnemonic, header.ddItem.get(), header.profile.get(),
                    header.profileRevision.get(), header.executionTime.get(),
                    header.periodOfExecution.get(), header.numberOfParameters.get(),
                    info.staticSize + info.dynamicSize + HEAP_HEADS, header.startOfViews.get());
    }
    return true;
}

constexpr ConsoleCommand COMMANDS[] = {
    {"blkinfo", "", "info about block library", showTypes},
    {"blklist", "", "Current list of FBlock instantia", showInstances},
    {"enblkmiocfg", "", "Enable/Disable log of MIO only for FBlocks",
     TOGGLE_LOG_SWITCH(DBG_BLOCKS_MIOCFG)},
    {"enintlink", "", "Enable/Disable log for optimization", TOGGLE_LOG_SWITCH(DGB_INTLINK)},
    {"endbglivelist", "", "Enable/Disable log of the live list", toggleLiveList},
    {"blkflags", "", "tuning and load of the schedule", showFlags},
    {"intlink", "[1]", "internal links; with 1 their values", showInternalLinks},
    {"dip", "[1|2]", "1 announces a download of blocks, 2 ends it", announceDownload},
    {"FBlkloglvl", "0-4", "log level 0-4", setLogLevel},
};

bool FBlkCallback(int connection, Arguments arguments) {
    return runConsoleCommand(COMMANDS, connection, arguments);
}

void FBlkHelpCallback(int connection, Arguments arguments) {
    const std::string_view topic = arguments[1];
    if (!topic.empty() && topic != "all" && topic != "fb")
        return;
    constexpr const char* DASHES = "-----------------------------------";
    for (const char* line : {"", DASHES, "FFBlocks: Supported debug commands.", DASHES})
        DbgAddReply(connection, "%s", line);
    for (const ConsoleCommand& command : COMMANDS)
        DbgAddReply(connection, "%-17s: %s", command.name, command.help);
    DbgAddReply(connection, "Commands:\n");
}

} // namespace

void registerBlockCommands() {
    RegisterDebugCallBack(FBlkCallback, FBlkHelpCallback);
}

} // namespace blocks
