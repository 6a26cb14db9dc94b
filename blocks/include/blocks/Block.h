// What every block instance has: two parameter areas and a slot.
//
// The static area holds the configuration, which the partner mirrors and ST_REV counts; the dynamic
// area holds values and run-time state. Both lie on the non-volatile heap and survive a restart. A
// block type derives its own areas from these two; the members' initialisers are its defaults:
//
//     struct PidStatic : BlockStatic { befloat gain = 0.0f; ... };
#pragma once

#include <blocks/Fields.h>

namespace blocks {

struct BlockType;

/// Alarm and event parameters of one block.
inline constexpr std::size_t MOST_ALARMS = 8;

struct BlockStatic {
    BlockHeader header{};
    be16 stRev = 0;
    Text<32> tagDesc = Text<32>::of("");
    be16 strategy = 0;
    std::uint8_t alertKey = 0;
    ModeBlock mode{OOS, OOS, OOS, OOS};
};

/// What the mode calculation looks at. A block fills the statuses of the inputs that it has; the
/// others keep these defaults and never decide.
struct ModeCalcInput {
    std::uint8_t faultState = 1; ///< of the resource block: 2 active
    std::uint8_t resourceState = 0;
    std::uint8_t honoursFaultState = 0; ///< 1 for blocks that go to LO on fault state
    std::uint8_t previousTarget = OOS;
    std::uint8_t casIn = GOOD;
    std::uint8_t rcasIn = GOOD;
    std::uint8_t routIn = GOOD;
    std::uint8_t in = GOOD;
    std::uint8_t bkcalIn = GOOD_CASCADE;
    std::uint8_t trkVal = GOOD;
    DiscreteStatus trkInD{GOOD, 0};
    std::uint8_t shedOpt = 0;
    bits16 statusOpts = 0;
    bits16 controlOpts = 0;
    std::uint8_t bypass = 0; ///< 2 on
};

/// How hosts were last told that an alarm is active, until they have confirmed its end.
struct ToldAlarm {
    be16 vcr;  ///< 0: they take it for clear
    be16 code; ///< subcode
};

struct BlockDynamic {
    bits16 blockErr = 0;
    Permissions grantDeny{0, 0};
    UpdateEvent updateEvt{};
    DiscreteAlarm blockAlm{};
    ModeCalcInput modeInput;
    bits16 namedErrors = 0; ///< of BLOCK_ERR, those that BLOCK_ALM has named since they appeared
    /// Parameters were written out of service since the last execution.
    std::uint8_t changedOutOfService = 0;
    std::array<ToldAlarm, MOST_ALARMS> toldActive{};
    /// ACTUAL at the end of the last execution. MODE_BLK does not tell: a write may have changed
    /// it.
    std::uint8_t lastMode = OOS;
};

/// An instance, as it is handed to its block type's functions.
struct Block {
    const BlockType& type;
    std::uint8_t slot;
    BlockStatic& staticArea;
    BlockDynamic& dynamicArea;
};

/// Time between two executions of the block, in 1/32 ms. One whose period was set to 0 counts a
/// second.
inline std::uint32_t periodOf(const Block& block) {
    const std::uint32_t period = block.staticArea.header.periodOfExecution;
    return period != 0 ? period : 32000;
}

/// An instance seen as one of its own type: `block.s.gain`, `block.d.out`.
template <class Static, class Dynamic>
struct BlockOf : Block {
    explicit BlockOf(const Block& block)
        : Block(block), s(static_cast<Static&>(block.staticArea)),
          d(static_cast<Dynamic&>(block.dynamicArea)) {}

    /// Time between two executions, in seconds.
    float dt() const { return static_cast<float>(periodOf(*this) / 32000.0); }

    Static& s;
    Dynamic& d;
};

} // namespace blocks
