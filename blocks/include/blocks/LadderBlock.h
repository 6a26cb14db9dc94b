// The 1131 flexible block, as the ladder engine meets it.
//
// The block's inputs and outputs are those that the ladder's project declares. Block and ladder
// meet in an image that lies in the ladder's memory. Each copies to and from it in one go, without
// a kernel call: the block when it executes, the ladder at the beginning and the end of a scan. So
// neither waits for the other, and a whole scan works on the inputs of one execution. Only after a
// restart do the blocks wait once, as the image has the outputs from before it.
#pragma once

#include <Platform/Records.h>

#include <array>
#include <cstdint>
#include <numeric>
#include <optional>

namespace blocks {

inline constexpr std::uint8_t LADDER_BLOCK_SLOT = 99, LADDER_BLOCK_TYPE = 29;
/// The relative index of its first input or output. They follow in the order of SNumIO's counts.
inline constexpr std::uint16_t FIRST_LADDER_PARAMETER = 13;
inline constexpr std::size_t MOST_LADDER_PARAMETERS = 256;

/// What a project declares of the block.
struct SNumIO {
    be16 DI, DO, AI, AO; ///< discrete and analog inputs and outputs
    be16 uiFFBProfNr;
    be16 uiFFBProfRev;
    be16 uiFFBDevType;           ///< 0 and 0xCDCD mean none
    std::uint8_t aucResource[2]; ///< DEV_REV and DD_REV
    be32 ulFFBManuf;
    be16 MDI, MDO, MAI, MAO; ///< 64-bit discrete and 16-value analog ones

    std::array<std::uint16_t, 8> counts() const { return {DI, DO, AI, AO, MDI, MDO, MAI, MAO}; }
    std::size_t sum() const {
        const auto all = counts();
        return std::reduce(all.begin(), all.end(), std::size_t{0});
    }
};
static_assert(sizeof(SNumIO) == 28);

struct DiscreteEntry {
    std::uint8_t status;
    std::uint8_t value;
};
struct AnalogEntry {
    std::uint8_t status;
    std::uint8_t spare[3];
    befloat value;
};
struct Discrete64 {
    std::uint8_t lead[3]; ///< kept for hosts
    std::uint8_t status;
    std::uint8_t bits[8]; ///< value n is bit n mod 8 of byte n / 8
};
struct Analog16 {
    std::uint8_t lead[3];
    std::uint8_t status;
    std::uint8_t statuses[16];
    befloat values[16];
};

/// The image. In each part the inputs come first, then the outputs.
struct SMirrorVars {
    std::uint8_t mode; ///< actual mode of the block
    std::array<DiscreteEntry, 256> discrete;
    std::uint8_t spare[3];
    std::array<AnalogEntry, 256> analog;
    std::array<Discrete64, 16> multipleDiscrete;
    std::array<Analog16, 16> multipleAnalog;
};
static_assert(sizeof(SMirrorVars) == 4100);

/// Whether the image holds so many inputs and outputs.
inline bool fitsImage(const SNumIO& io) {
    constexpr int MOST_SINGLE = 256, MOST_MULTIPLE = 16;
    return io.DI + io.DO <= MOST_SINGLE && io.AI + io.AO <= MOST_SINGLE &&
           io.MDI + io.MDO <= MOST_MULTIPLE && io.MAI + io.MAO <= MOST_MULTIPLE;
}

/// Whether the block has so many parameters. With more than there are indexes or entries for, it
/// has none.
inline bool fitsBlock(const SNumIO& io) {
    return io.sum() <= MOST_LADDER_PARAMETERS && fitsImage(io);
}

/// By the numbers of the block's inputs and outputs, from 0 on: those that a download gives them.
using LadderPlaces = std::array<std::uint16_t, MOST_LADDER_PARAMETERS>;
inline constexpr std::uint16_t NO_LADDER_PLACE = MOST_LADDER_PARAMETERS; ///< it is gone

struct Parameter;
/// What the inputs and outputs of each of the eight counts are.
std::span<const Parameter> ladderParameterKinds();

/// The engine connects itself at every start. Without it the block stays out of service.
struct LadderEngine {
    const SNumIO* sNumIO; ///< in force
    SMirrorVars* sMirrorVars;
    void (*FfbCallLadderExecution)();    ///< the block has copied its inputs
    bool (*givesBlockOutputs)();         ///< it runs, and its outputs are not frozen
    void (*awaitBlockOutputs)() = [] {}; ///< until a ladder that runs has computed with them
};
inline constinit LadderEngine ladderEngine{};

// A download gives the block other inputs and outputs in two steps, without a kernel call between
// them. There the tables change that bind these to their data. After a kill both steps are done
// again, with the places that follow from the tables as they are then.

/// Puts values, statuses and links aside, each where it will be. The links of those that are gone
/// end.
void FB1131LeavePlaces(const SNumIO& declared, const LadderPlaces& places);
/// Gives the block, present or future, its inputs and outputs with what was put aside, and the
/// resource block its identity.
void FB1131TakeNumIO(const SNumIO& declared);
/// All blocks come anew from the partner: what a kill has cut off of a change is not continued.
void FB1131ForgetPlaces();
/// In a STANDBY whose ladder gives none: puts the outputs of a block in Auto back into the image.
void FB1131ReturnOutputs();
bool FB1131Exist();

using BlockTag = std::array<char, 32>;
/// None without a block.
std::optional<BlockTag> getFFBTag();
/// Past the block's write rules and its static revision; false without a block.
bool setFFBTag(const BlockTag& tag);

/// What a project has last declared. Once one has, no other block takes the block's slot.
extern SNumIO sFfbNumIO;
inline bool isLadderBlockDeclared() {
    return sFfbNumIO.uiFFBDevType != 0;
}

} // namespace blocks
