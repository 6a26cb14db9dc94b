// Word-code programs: checking them, and the form in which they run.
//
// Before it runs, a program is checked completely: every opcode has a body, every index lies inside
// its area, the program ends. It is then translated into cells that hold the address of each
// instruction's code and of each operand's element. The interpreter follows them without a test;
// the words stay as they are.
#pragma once

#include <1131/Instructions.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace ladder {

/// Why a program cannot run.
struct Fault {
    std::uint32_t position; ///< of the word
    const char* reason;
};

/// Which form of word code: channel operands are numbers as the tool sends them, or indexes.
enum class Form { Downloaded, Prepared };

/// Checks a program to its _END. Its edge memories begin at `firstEdge`.
std::optional<Fault> findFault(std::span<const be16> program, Form form, std::uint16_t firstEdge);
/// The points of a group that the coils of a prepared program write, a bit for each.
std::uint8_t pointsWithCoil(std::span<const be16> program, std::size_t group);

/// Edges' memories, each with a value.
using EdgeMemories = std::vector<std::pair<std::uint8_t*, std::uint8_t>>;
/// Gives the edges of a program that becomes active their memories. One that the program before had
/// goes on, wherever it stands; it is known by its operand and the coil behind it. One that is new
/// gives no edge at first, nor do equal ones that are more than before, or were in different
/// states; only the rising edge of a bool does behind a stop, as the pulses that begin a sequence.
///
/// Answers the new ones of a program that runs. They begin once more behind its first scan: a relay
/// may have its coil behind them.
EdgeMemories carryEdges(std::span<const be16> before, std::uint16_t firstBefore,
                        std::span<const be16> program, std::uint16_t first, bool runs);

inline constexpr std::uint16_t FIRST_EXTENDED_CHANNEL = 16384;

/// The index into sChannel of a point's channel number, which is rack x 1000 + slot x 100 +
/// group x 10 + point, or an extended number. None when no point has the number.
std::optional<std::uint16_t> channelIndex(std::uint16_t number);
/// A number of the point with that index.
std::uint16_t channelNumber(std::uint16_t index);
/// As channelIndex, for the points of the local digital groups alone: group x 8 + point.
std::optional<std::size_t> localPoint(std::uint16_t channel);
/// The index into sPoint of a local digital group. Its code is the channel number of its points
/// without the last digit.
std::optional<std::size_t> localGroup(std::uint16_t code);

/// What a STANDBY does not get by making the program's moves with the data of a whole scan: the
/// source of a move changes later in the scan, as where one FD serves for many results, or the
/// program goes on from what it has moved, as with a total, which a host may have set meanwhile.
/// Behind these results come the 1131 block's inputs, which no move makes.
///
/// These static values travel in temporary bools behind those of the edges. Where they find no room
/// there, the move has to do, and an input stands still.
class Results {
public:
    /// Of a prepared program, whose temporary bools lie from `first` on, and before `end`, and of
    /// the block's binding in force.
    void find(std::span<const be16> program, std::uint16_t first, std::size_t end);
    /// The first bool behind those of the edges, and behind those of the results.
    std::uint16_t firstBool() const { return _firstBool; }
    std::uint16_t endOfBools(bool withInputs) const;

    void keep() const;                ///< in their bools, as they are now
    void take(bool withInputs) const; ///< from there

private:
    std::size_t count(bool withInputs) const { return withInputs ? _count : _ofProgram; }

    static constexpr std::size_t BOOLS = 4; ///< that each takes
    static constexpr std::size_t MOST = (END_OF_TEMPORARY_BOOLS - FIRST_TEMPORARY_BOOL) / BOOLS;

    std::array<void*, MOST> _values;
    std::size_t _count = 0, _ofProgram = 0;
    std::uint16_t _firstBool = 0;
};

/// A program that is ready to run, and what the engine must know about it.
class Program {
public:
    enum class Pass { Scan, MovesOnly };

    /// Translates a prepared program for a pass and notes its needs, the places of safe output
    /// values in sSafeModeOut among them. The first instruction that cannot run becomes one that
    /// reports it and ends the pass. Its temporary bools lie from `first` on, and before `end`.
    void load(std::span<const be16> words, Pass pass, std::uint16_t first, std::size_t end);

    const Cell* begin() const { return _cells.data(); }
    bool readsClock() const { return _readsClock; }
    const Results& results() const { return _results; }

private:
    void note(const OpCodeInfo& info, std::span<const be16> operands);

    std::uint16_t _safeValues; ///< entries used of sSafeModeOut
    bool _readsClock;
    /// One for each word; an edge instruction, which has two words, takes three. One for the end.
    std::array<Cell, PROGRAM_WORDS * 3 / 2 + 1> _cells;
    Results _results;
};

} // namespace ladder
