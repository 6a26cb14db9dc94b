// The function blocks on their way to the STANDBY, as the messages of one service.
//
// A full copy is the list of the blocks, all their areas, and the global static variables in
// segments. After it the blocks go round, one in each message: the dynamic area always, the static
// one when it has changed. Those that tell of their module take a turn only then. Every other turn
// is for a block that a host has written, if there is one. The global variables follow every write
// of a static parameter.
#pragma once

#include "link/Frame.h"

#include <cstdint>
#include <span>

namespace redund {

// --- the messages --------------------------------------------------------------------------------

enum class BlockData : std::uint8_t { Blocks = 0, DynamicVariables = 2, StaticVariables = 3 };
enum class TransferPhase : std::uint8_t { List = 1, FullCopy = 2, Mirroring = 3 };
enum class Storage : std::uint8_t { None = 0, Dynamic = 1, StaticAndDynamic = 2 };

struct BlockMessageHead {
    BlockData ucTransfTypeOfData;
    TransferPhase ucTransPhase;
};
/// In the list a DD item follows for each block, in the full copy a BlockEntry and its areas.
struct BlocksHead {
    be16 uiBlockPos;         ///< how many follow; while mirroring, the slot of the only one
    std::uint8_t ucFunction; ///< its type
    Storage ucStorage;       ///< its areas that follow
};
struct BlockEntry {
    be16 slot;
    std::uint8_t type;
};
struct VariablesHead {
    BlockData ucSegType;
    be32 ulSegAddress; ///< from the start of the variables
    be32 ulSegSize;
};
static_assert(sizeof(BlockMessageHead) + sizeof(BlocksHead) == 6 &&
              sizeof(BlockMessageHead) + sizeof(VariablesHead) == 11);

std::span<std::uint8_t> globalStaticVariables();
/// Over type, tag and identity of all blocks. Their values are no part of it.
std::uint32_t CalculateCrcOverInstantiatedBlocks();

// --- the ACTIVE ----------------------------------------------------------------------------------

/// Begins a full copy (List) or the rounds (Mirroring).
void TransfAppInit(TransferPhase phase);
/// False during the pause before a message of the full copy.
bool blockMessageIsDue();
/// Builds the next message, which may be none, and sets the two below for it.
void TransfAppSender(ByteWriter& message);
enum class FullCopy : std::uint8_t { UnderWay = 0, LastMessage = 1, Sent = 2 };
extern FullCopy ucConFinished;
extern bool ucUpdFinished; ///< the message ends its round
/// What was being sent will not arrive. A series of the variables begins anew.
void abandonBlockMessages();
/// Whether a change of roles would lose nothing of the blocks, if all that was sent has arrived.
bool blocksAreDelivered();
/// The blocks that went last may be lost, and go again.
void mediumHasChanged();
/// Something that was sent has not arrived: all goes again.
void forgetDelivery();
/// Every block's static area travels again.
void markAllBlocksChanged();

// --- the STANDBY ---------------------------------------------------------------------------------

/// From now on the blocks are incomplete, until a whole full copy has arrived.
void expectFullCopy();
/// Applies a message that is sound, and nothing of another. True when it ends a full copy.
bool TransfAppAddressee(Bytes message);
/// Whether this module knows that it differs from its partner in a way that only a full copy mends.
bool needsFullCopy();
void askForFullCopy(bool needed);
/// Whether a full copy has come, and the two have not been synchronised since.
bool blocksAreNewerThanLadder();
/// This module takes over: its variables are the valid ones, whatever was missing of them.
void forgetTornVariables();

} // namespace redund
