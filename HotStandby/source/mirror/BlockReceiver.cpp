// The STANDBY's side of the block transfer. The sender never learns what was lost, so this side
// keeps count, and asks for a full copy through the comparison when something is missing for good.

#include "mirror/BlockTransfer.h"

#include "mirror/Delivery.h"
#include "state/State.h"
#include <APShell/Mirrored.h>
#include <Platform/Log.h>
#include <blocks/Instances.h>
#include <blocks/LadderBlock.h>
#include <blocks/Mirrored.h>

#include <algorithm>
#include <optional>

using namespace blocks;

namespace redund {
namespace {

bool fullCopyIsDue = true;
std::optional<int> blocksToCome; ///< of the full copy, once its list has arrived
TransferPhase lastPhase = TransferPhase::Mirroring;
std::size_t variablesTaken = 0; ///< of a series that has begun, without a gap
bool variablesAreTorn = false;  ///< a part of the last series was lost
std::uint32_t variablesCrc = 0; ///< of those of the series that have arrived

bool awaitsFullCopy() {
    return localState() == MAINTENANCE && own.analysis.ucApp == RED_FB_CONFIG;
}

/// None for a slot or type that cannot be. Whether the areas were there is the reader's to say.
std::optional<BlockCopy> readCopy(ByteReader& in, std::uint16_t slot, std::uint8_t number,
                                  Storage storage) {
    const BlockType* type = FunctionInfoAccess(number);
    if (slot >= BLOCK_SLOTS || !type || type->dynamicSize == 0 ||
        (slot == 0) != (type->blockClass == BlockClass::Rs))
        return std::nullopt;
    const Bytes staticArea = in.bytes(storage == Storage::StaticAndDynamic ? type->staticSize : 0);
    return BlockCopy{static_cast<std::uint8_t>(slot), number, staticArea,
                     in.bytes(type->dynamicSize)};
}

bool take(const BlockCopy& copy) {
    delivered.note(copy.slot, copy.staticArea, copy.dynamicArea);
    return takeCopy(copy);
}

bool takeList(const BlocksHead& head, ByteReader in) {
    in.records<be32>(head.uiBlockPos);
    if (!in.done() || head.uiBlockPos > BLOCK_SLOTS)
        return false;
    dropCopies();
    FB1131ForgetPlaces();
    delivered.blocks = {};
    blocksToCome = head.uiBlockPos;
    return true;
}

/// Up to the first entry that is not sound, or that `take` refuses.
template <typename Take>
bool forEachEntry(const BlocksHead& head, ByteReader in, Take takeEntry) {
    for (int i = 0; i < head.uiBlockPos; ++i) {
        const auto entry = in.take<BlockEntry>();
        const auto copy = readCopy(in, entry.slot, entry.type, Storage::StaticAndDynamic);
        if (!copy || !in.good() || !takeEntry(*copy))
            return false;
    }
    return in.done();
}

bool takeFullCopy(const BlocksHead& head, ByteReader in) {
    if (!blocksToCome || !forEachEntry(head, in, [](auto) { return true; }) ||
        !forEachEntry(head, in, take))
        return false;
    *blocksToCome -= head.uiBlockPos;
    return true;
}

bool takeOneBlock(const BlocksHead& head, ByteReader in) {
    variablesAreTorn |= variablesTaken != 0;
    const auto copy = readCopy(in, head.uiBlockPos, head.ucFunction, head.ucStorage);
    if (copy && sBlockInfoStatic[copy->slot].type == copy->type)
        return in.done() && take(*copy);
    UdpLogMsg("Add Up Blk : Func[%d] : Pos[%u] : INVALID POS VALUE", head.ucFunction,
              head.uiBlockPos.get());
    fullCopyIsDue = true; // the CRC does not tell in which slots the blocks are
    return true;
}

void takeBlocks(TransferPhase phase, ByteReader in) {
    lastPhase = phase;
    const auto head = in.take<BlocksHead>();
    bool taken = false;
    if (phase == TransferPhase::Mirroring) {
        taken = in.good() && takeOneBlock(head, in);
    } else if (phase == TransferPhase::List || phase == TransferPhase::FullCopy) {
        const auto treat = phase == TransferPhase::List ? takeList : takeFullCopy;
        taken = awaitsFullCopy() && in.good() && treat(head, in);
        shell::followNewBlocks();
    } else {
        return UdpLogMsg("[AppBlockAddressee] invalid phase: %d ", static_cast<int>(phase));
    }
    if (!taken)
        UdpLogMsg("[AppBlockAddressee] refused a message of phase %d ", static_cast<int>(phase));
}

/// True for the last segment of a series.
bool takeVariables(ByteReader in) {
    const auto head = in.take<VariablesHead>();
    const Bytes part = in.bytes(head.ulSegSize);
    const std::span<std::uint8_t> variables = globalStaticVariables();
    const std::size_t offset = head.ulSegAddress, end = offset + part.size();
    if (!in.done() || end > variables.size()) {
        UdpLogMsg("[AppAddressee] refused %u bytes at %zu ", head.ulSegSize.get(), offset);
        return false;
    }
    std::ranges::copy(part, variables.subspan(offset).begin());
    globalsWereCopied();
    const bool follows = offset == 0 || offset == variablesTaken;
    const bool isLast = end == variables.size();
    variablesTaken = follows && !isLast ? end : 0;
    if (!follows || isLast)
        variablesAreTorn = !follows;
    variablesCrc = crc32_buffer_update(part.data(), part.size(), offset == 0 ? 0 : variablesCrc);
    if (isLast)
        delivered.variables = follows ? variablesCrc : 0;
    return isLast;
}

} // namespace

void expectFullCopy() {
    fullCopyIsDue = true;
    blocksToCome.reset();
    variablesTaken = 0;
}

bool TransfAppAddressee(Bytes message) {
    ByteReader in(message);
    const auto head = in.take<BlockMessageHead>();
    switch (head.ucTransfTypeOfData) {
    case BlockData::Blocks:
        takeBlocks(head.ucTransPhase, in);
        return false;
    case BlockData::StaticVariables:
        if (!takeVariables(in) || head.ucTransPhase != TransferPhase::FullCopy || !awaitsFullCopy())
            return false;
        fullCopyIsDue = blocksToCome != 0;
        return true;
    case BlockData::DynamicVariables: // there are none
        return false;
    }
    UdpLogMsg("[AppAddressee] invalid data type: %d ", static_cast<int>(head.ucTransfTypeOfData));
    return false;
}

bool needsFullCopy() {
    return fullCopyIsDue || variablesAreTorn;
}

void askForFullCopy(bool needed) {
    fullCopyIsDue = needed;
}

bool blocksAreNewerThanLadder() {
    return lastPhase != TransferPhase::Mirroring;
}

void forgetTornVariables() {
    variablesTaken = 0;
    variablesAreTorn = false;
}

} // namespace redund
