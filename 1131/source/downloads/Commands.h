// What the general commands and the download services share.
//
// A command is a row in the table of GeneralCommands.cpp and a function that reads the command's
// data and writes those of the reply. Each answers LADDER_DONE or LADDER_FAILED; one that fails has
// changed nothing, except that a family of modules with a mistake loses those that have come.
#pragma once

#include <1131/LadderHW.h>
#include <Platform/Records.h>

#include <cstdint>

namespace ladder {

/// One block of a download: how many of its list came before it.
struct Block {
    std::size_t place;
    bool first() const { return place == 0; }
};

struct Command {
    const HostLink& link;
    DownloadKind kind;   ///< its code
    std::uint8_t number; ///< that the tool gave the block
    Block block;         ///< of a download
    ByteReader data;     ///< behind the code
    StagedDownload& staged;
    ByteWriter reply;
    std::uint32_t count; ///< records in the reply

    template <typename Field>
    HostResult answer(typename Field::value_type value) {
        reply.put(Field(value));
        return LADDER_DONE;
    }
    HostResult answer(std::span<const std::uint8_t> bytes) {
        reply.bytes(bytes);
        return LADDER_DONE;
    }
};

/// Gives what a host sends its place in the host's download, which may begin with it. What `take`
/// refuses begins none, and ends nobody's. What means something alone needs no commit when nothing
/// else has come, nor when the host may have given its download up.
template <typename Take>
HostResult stage(const HostLink& link, DownloadBlock block, Take take) {
    StagedDownload& staged = pLadder->staged;
    HostResult result = LADDER_FAILED;
    if (pLadder->takesDownloads() && staged.admits(link, block)) {
        const bool begins = !staged.isOf(link);
        const bool standsAlone = !begins && staged.mayStandAlone(block.kind);
        if (begins)
            staged.begin(link, block);
        else if (!standsAlone)
            staged.noteUse();
        result = take();
        if (result != LADDER_DONE) {
            if (begins)
                staged.undoBeginning();
        } else if (staged.isWholeAlone() && pLadder->mayTakeOverDownload()) {
            pLadder->commitAtOnce(); // one that had to wait would keep the tool from going on
        } else if (standsAlone) {
            staged.putInForce(block.kind);
        }
    }
    if (result != LADDER_DONE)
        staged.noteRefusal(link, block);
    return result;
}

/// The same for a block of a list, unless the tool repeats the one before. A refused block does not
/// count as taken: the tool can send it again.
template <typename Take>
HostResult takeBlock(const HostLink& link, DownloadKind kind, std::uint8_t number, Take take) {
    if (pLadder->staged.lacksBeginning(link, {kind, number}))
        return LADDER_FAILED;
    return stage(link, {kind, number}, [&] {
        BlockList& list = pLadder->staged.lists[kind];
        if (list.isRepeated(number))
            return LADDER_DONE;
        const std::optional<std::uint16_t> place = list.placeOf(number);
        const HostResult result = place ? take(Block{*place}) : LADDER_FAILED;
        if (result == LADDER_DONE)
            list.note(number, *place);
        return result;
    });
}

// --- commands ------------------------------------------------------------------------------------

HostResult DownloadFloat(Command& command); ///< values of FS
/// How many LS and FS are in use, when the download gives the last of them no value.
HostResult takeUsedValues(Command& command);
HostResult DownloadDownloadInternalBool(Command& command);
HostResult DownloadCfg(Command& command); ///< the tool's image of the project

HostResult DownloadNumIO(Command& command);   ///< how many inputs and outputs the block has
HostResult E_IOAddrress(Command& command);    ///< their locators, the digital ones
HostResult E_IOAddrressAna(Command& command); ///< and the analog ones
HostResult DownloadIDModules(Command& command);
HostResult DwSaveMode(Command& command);    ///< outputs in save mode
HostResult DwSaveIORMode(Command& command); ///< those of remote I/O

/// A block of the analog, HART, temperature or pulse modules.
HostResult DownloadModules(Command& command);
/// Lets one family of them be sent again from its beginning.
HostResult ResetAnaCfg(Command& command);

HostResult DWModbusDI(Command& command);
HostResult DWModbusDO(Command& command);
HostResult DWModbusAI(Command& command);
HostResult DWModbusAO(Command& command);

// What keeps its value when the new program takes over.
HostResult DwLong(Command& command);  ///< elements of LD
HostResult DwFloat(Command& command); ///< elements of FD
HostResult DwBool(Command& command);  ///< elements of B
HostResult DwReal(Command& command);  ///< digital outputs
/// User bools that survive a restart.
HostResult DwBoolRet(Command& command);

/// This module's part in its pair, as hosts are told: 2 ACTIVE, 1 STANDBY, 0 none yet.
std::uint8_t RedGetRole();

HostResult uploadImage(Command& command);
HostResult uploadLS(Command& command);
HostResult uploadFS(Command& command);
HostResult uploadFunctionBools(Command& command);

} // namespace ladder
