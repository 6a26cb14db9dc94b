/*
 * Keeps the mirror's counters and switches, and logs check sums of the mirrored data piece by
 * piece, so that the lists of two modules can be laid side by side. UpdateLog_CRC() picks the list
 * for an application. Tables bring their own function for the sum, while other pieces are summed
 * as they lie in memory.
 */
#include "mirror/Diagnostics.h"

#include "mirror/BlockTransfer.h"
#include "mirror/IoServerImage.h"
#include "mirror/Tables.h"
#include "state/Records.h"
#include <Platform/Crc.h>
#include <Platform/Log.h>
#include <blocks/Instances.h>
#include <blocks/LadderBlock.h>
#include <bsp/KeptMemory.h>

namespace redund {

TransferCounters transferCounters;
std::uint8_t ucBuildFbOdCnt = 0;
std::uint16_t uiCntRestore3 = 0, uiCntRestore4 = 0;
NV_REDUNDANCY std::uint8_t ucDisableFBP;
bool ucFakeUpdFail = false;

namespace {

/// Numbered lines under a heading.
class CrcList {
public:
    explicit CrcList(const char* name) { UdpLogMsg(" -- %s -|--- CRC ---", name); }
    CrcList& add(std::uint32_t crc) {
        // Where long has 32 bits, a CRC from 0x80000000 up appears negative: 0xFFFFFFFF is logged
        // as -1.
        UdpLogMsg("     %d     |      %8ld", _lines++, static_cast<long>(crc));
        return *this;
    }
    CrcList& add(Group group) {
        for (const MirroredTable& table : tablesOf(group))
            add(table.compared(table.place, 0));
        return *this;
    }
    // The fold over the comma runs from left to right, so the lines follow the order of the
    // arguments.
    template <typename... Fields>
    CrcList& addEach(const Fields&... fields) {
        (add(crc32_calculate(&fields, sizeof fields)), ...);
        return *this;
    }

private:
    int _lines = 0;
};

// Both sides share Group::Stack. Only lines of the chosen side are counted, so each list starts at
// 0.
void logStack(const char* name, bool h1Side) {
    UdpLogMsg(" - %s -|--- CRC ---", name);
    int line = 0;
    for (const MirroredTable& table : tablesOf(Group::Stack))
        if (isH1Table(table) == h1Side)
            UdpLogMsg(" %10d | %08X", line++, table.compared(table.place, 0));
}

void logIoServer() {
    CrcList list("IO_S");
    for (const Bytes piece : ioServerImage())
        list.add(crc32_calculate(piece.data(), piece.size()));
}

/// The pieces of the last block, and the whole.
void logBlocks() {
    std::uint8_t slot = blocks::BLOCK_SLOTS - 1;
    while (slot > 0 && !blocks::isOccupied(slot))
        --slot;
    CrcList list("FB");
    // The search stops at slot 0 without testing it, so this test is needed. With no block at all,
    // only the heading is logged.
    if (!blocks::isOccupied(slot))
        return;
    const blocks::BlockHeader& header = blocks::blockAt(slot).staticArea.header;
    list.addEach(blocks::sBlockInfoStatic[slot].type, header.tag, header.ddMember, header.ddItem,
                 header.profile)
        .add(CalculateCrcOverInstantiatedBlocks());
}

} // namespace

void UpdateLog_CRC(std::uint8_t application) {
    switch (application) {
    case RED_STK_HSE_FF:
        logStack("STK_HSE", false);
        return logStack("APShell", true);
    case IO_S:
        return logIoServer();
    case RED_MVC_LINK_OBJ:
        CrcList("MVC").add(Group::Links).add(Group::Versions);
        return;
    case RED_FB_CONFIG:
        return logBlocks();
    case RED_FB_SCHEDULE:
        CrcList("FBSch").add(Group::Schedule);
    }
}

void LogRedFFB() {
    const auto counts = blocks::sFfbNumIO.counts();
    // The eight counts are added in pairs, giving one number for each kind.
    UdpLogMsg(" FFB Discrete = %d  Analog = %d  Discrete64 = %d  Analog16 = %d ",
              counts[0] + counts[1], counts[2] + counts[3], counts[4] + counts[5],
              counts[6] + counts[7]);
    UdpLogMsg(" Offsets: Head = %zu  Blocks = %zu  Variables = %zu ", sizeof(BlockMessageHead),
              sizeof(BlockMessageHead) + sizeof(BlocksHead),
              sizeof(BlockMessageHead) + sizeof(VariablesHead));
}

} // namespace redund
