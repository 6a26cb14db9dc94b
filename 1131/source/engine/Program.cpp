/*
 * Reads the word code of ladder programs, checks it and turns it into the cells that the engine
 * runs. All walks go through decode, which finds the first reason why an instruction cannot run
 * and hands out edge memories in program order, so two walks from the same first memory agree on
 * them. On top of that, carryEdges moves edge states from one program to the next, Results picks
 * the values to be kept in temporary bools, and Program::load builds the steps. Data and channel
 * places come from the shared nvol1131, so sChannel must be filled before a prepared program is
 * read.
 */
#include <1131/Program.h>

#include "engine/BlockImage.h"
#include "instructions/Rows.h"
#include <rackio/IoTypes.h>

#include <algorithm>
#include <bitset>
#include <cstring>
#include <map>

namespace ladder {
namespace {

/// The instruction that begins at a word of a program.
struct Instruction {
    // Null where the position or the opcode is out of range, so look at fault first.
    const OpCodeInfo* info;
    std::span<const be16> operands;
    const char* fault; ///< why it cannot run, or null
};

// A channel operand is a channel number in a downloaded program, but an index into sChannel in a
// prepared one.
bool isIndexInArea(Kind kind, std::uint16_t index, Form form) {
    switch (kind) {
    case Kind::Bool:
        return index < NUM_BOOLS;
    case Kind::Channel:
        if (form == Form::Downloaded)
            return channelIndex(index).has_value();
        // The entry in sChannel is checked as well, because its point and bit address the data.
        return index < NUM_CHANNELS && nvol1131.sChannel[index].point < NUM_POINTS &&
               nvol1131.sChannel[index].bit < 8;
    case Kind::LongS:
    case Kind::LongD:
    case Kind::FloatS:
    case Kind::FloatD:
        return index < NUM_VALUES;
    case Kind::Unread:
    case Kind::EdgeMemory:
        break;
    }
    return true;
}

/// Reads and checks one instruction. `edge` is the edge memory it would get, and moves on when it
/// does.
Instruction decode(std::span<const be16> program, std::size_t position, Form form,
                   std::uint16_t& edge) {
    // Must come before the opcode is read, since a program without _END leads the walk past its
    // last word.
    if (position >= program.size())
        return {nullptr, {}, "the program has no end: its last instruction is _END"};
    const std::uint16_t opcode = program[position];
    if (opcode >= NUM_OF_OPCODES)
        return {nullptr, {}, "no such instruction"};
    const OpCodeInfo& info = kasOpCodeInfo[opcode];
    // Internal instructions such as __YIELD are refused in a download but accepted in a prepared
    // program, where the preparation inserts them.
    if (!info.step || (form == Form::Downloaded && info.eStatus != OpCodeStatus_Used))
        return {&info, {}, "the engine does not run this instruction"};
    // Cannot wrap, as position is below the size. At position 8 of 10 words one operand word is
    // left, so an instruction with 2 is refused.
    if (info.words > program.size() - position - 1)
        return {&info, {}, "the program has no end"};

    Instruction instruction{&info, program.subspan(position + 1, info.words), nullptr};
    const be16* word = instruction.operands.data();
    for (const OperandKind operand : info.operands) {
        // An edge memory takes no word of the program; it is counted off from edge.
        if (operand == Kind::EdgeMemory) {
            if (edge >= NUM_BOOLS)
                instruction.fault = "more edges than temporary bools";
            else
                ++edge;
        } else if (!isIndexInArea(operand, *word++, form) && !operand.canBeOff) {
            // The word is taken in the first half of the condition, so it is passed over also
            // where the operand can be off.
            instruction.fault = "an operand lies outside its area";
        }
    }
    return instruction;
}

// Gives null for kinds without an element of their own; a channel goes into its cell as point and
// bit instead.
void* elementAt(Kind kind, std::uint16_t index) {
    switch (kind) {
    case Kind::Bool:
    case Kind::EdgeMemory:
        return &nvol1131.B[index];
    case Kind::LongS:
        return &nvol1131.LS[index];
    case Kind::LongD:
        return &nvol1131.LD[index];
    case Kind::FloatS:
        return &nvol1131.FS[index];
    case Kind::FloatD:
        return &nvol1131.FD[index];
    case Kind::Channel:
    case Kind::Unread:
        break;
    }
    return nullptr;
}

/// An input that is switched off may have no element.
Cell operandCell(Kind kind, std::uint16_t index) {
    static std::uint32_t zero = 0;
    Cell cell;
    if (kind == Kind::Channel) {
        const SChannel& place = nvol1131.sChannel[index];
        cell.channel = Channel(place.point, place.bit);
        // Tells the image which point group the program touches. Program::load forgets the names
        // first, so they fit the loaded program.
        programImage.name(place.point);
    } else {
        // After decode, only an operand that can be off may still lie outside its area. It points
        // to a constant 0, so that the step needs no test for null.
        cell.element = isIndexInArea(kind, index, Form::Prepared) ? elementAt(kind, index) : &zero;
    }
    return cell;
}

/// Shows each instruction of a prepared program, up to one that cannot run.
template <typename Visit>
void forEachInstruction(std::span<const be16> program, std::uint16_t& edge, Visit visit) {
    // The edge has already moved past the instruction's own memory when visit is called. A faulty
    // instruction is not shown and ends the walk silently.
    for (std::size_t position = 0;;) {
        const Instruction instruction = decode(program, position, Form::Prepared, edge);
        if (instruction.fault)
            return;
        visit(instruction, position);
        if (program[position] == OPCODE_END)
            return;
        position += 1 + instruction.info->words;
    }
}

template <typename Visit>
void forEachWord(const Instruction& instruction, Visit visit) {
    // Pairs operands with words as decode does; both must skip edge memories or the words shift.
    const be16* word = instruction.operands.data();
    for (const OperandKind operand : instruction.info->operands)
        if (operand != Kind::EdgeMemory)
            visit(operand, *word++);
}

/// What tells an edge from others: its instruction, its operand, and the coil behind it. One that
/// is a coil itself has no other, and one at a point remembers that, whatever is behind.
struct Edge {
    std::uint16_t opcode, operand;
    std::uint16_t coil = 0, output = 0;

    // Makes Edge usable as the key of the maps in carryEdges, with all four members compared.
    auto operator<=>(const Edge&) const = default;

    bool isAtPoint() const {
        const OperandKind kind = kasOpCodeInfo[opcode].operands[0];
        return kind == Kind::Channel && !kind.isCoil;
    }
};

/// The edges of a prepared program, in the order of their memories.
std::vector<Edge> edgesOf(std::span<const be16> program, std::uint16_t first) {
    std::vector<Edge> edges;
    std::size_t complete = 0; // of them; the coil of the others is still to come
    std::uint16_t memory = first;
    forEachInstruction(program, first, [&](const Instruction& i, std::size_t position) {
        // The walk moves first on when an instruction takes an edge memory; the difference from
        // the last look shows that.
        if (first != std::exchange(memory, first))
            edges.push_back({program[position], i.operands[0]});
        if (i.operands.empty() || !i.info->operands[0].isCoil)
            return;
        // A coil completes the edges collected since the one before, itself included. Edges at
        // points stay without a coil, and so do those behind the last coil.
        for (; complete < edges.size(); ++complete)
            if (Edge& edge = edges[complete]; !edge.isAtPoint())
                edge = {edge.opcode, edge.operand, program[position], i.operands[0]};
    });
    return edges;
}

// _END has the trait Moves too but no operands, and the callers read two.
bool isMove(const Instruction& instruction) {
    return instruction.info->trait == Trait::Moves && !instruction.operands.empty();
}

} // namespace

// Returns the word position of the first fault, or nothing once _END is reached. Edges are counted
// from firstEdge, so too many of them also make a fault.
std::optional<Fault> findFault(std::span<const be16> program, Form form, std::uint16_t firstEdge) {
    for (std::size_t position = 0;;) {
        const Instruction instruction = decode(program, position, form, firstEdge);
        if (instruction.fault)
            return Fault{static_cast<std::uint32_t>(position), instruction.fault};
        if (program[position] == OPCODE_END)
            return std::nullopt;
        position += 1 + instruction.info->words;
    }
}

// Gives each edge of the new program the memory of its equal in the old one, and a starting value
// where no equal can be trusted to match. All old memories are read before the first new one is
// written, because both lie in B and may overlap. While the program runs, the started memories are
// also returned with their values, in program order.
EdgeMemories carryEdges(std::span<const be16> before, std::uint16_t firstBefore,
                        std::span<const be16> program, std::uint16_t first, bool runs) {
    const std::vector<Edge> edges = edgesOf(program, first);
    std::map<Edge, int> more; // of equal ones than before: which are new cannot be told
    // Edges at points add 0, so they can be carried however many there are now. For others the
    // balance counts: two equal before and three now leave 1, and all three start anew.
    for (const Edge& edge : edges)
        more[edge] += !edge.isAtPoint();
    std::map<Edge, std::optional<std::uint8_t>> known; // none where equal ones differ
    for (const Edge& edge : edgesOf(before, firstBefore)) {
        --more[edge];
        const std::uint8_t memory = nvol1131.B[firstBefore++];
        // Keeps the first value seen. A differing one empties it, and it stays empty, since an
        // empty optional is unequal to any value.
        std::optional<std::uint8_t>& same = known.try_emplace(edge, memory).first->second;
        if (same != memory)
            same.reset();
    }
    EdgeMemories added;
    for (const Edge& edge : edges) {
        std::uint8_t& memory = nvol1131.B[first++];
        if (const auto same = known.find(edge);
            same != known.end() && same->second && more[edge] <= 0) {
            memory = *same->second;
            continue;
        }
        const OpCodeInfo& info = kasOpCodeInfo[edge.opcode];
        const bool rises = std::string_view(info.name).find("PE") != std::string_view::npos;
        const bool pulses = !runs && info.operands[0] == Kind::Bool;
        // Instructions with PE in their name start with the memory on, others with it off. If the
        // program does not run, PE on a bool starts off as well.
        memory = truth(rises && !pulses);
        if (runs)
            added.emplace_back(&memory, memory);
    }
    return added;
}

std::uint8_t pointsWithCoil(std::span<const be16> program, std::size_t group) {
    std::uint8_t points = 0;
    // No edge memory is used here; decode merely needs a count to go on from.
    std::uint16_t edge = 0;
    forEachInstruction(program, edge, [&](const Instruction& instruction, std::size_t) {
        forEachWord(instruction, [&](OperandKind operand, std::uint16_t index) {
            if (operand.isCoil && operand == Kind::Channel)
                if (const SChannel& place = nvol1131.sChannel[index]; place.point == group)
                    points |= static_cast<std::uint8_t>(1 << place.bit);
        });
    });
    return points;
}

std::optional<std::uint16_t> channelIndex(std::uint16_t number) {
    if (number >= FIRST_EXTENDED_CHANNEL) {
        // Extended channels follow directly behind the local groups: FIRST_EXTENDED_CHANNEL + 3
        // becomes 8 * NUM_LOCAL_GROUPS + 3.
        unsigned index = number - FIRST_EXTENDED_CHANNEL + 8 * NUM_LOCAL_GROUPS;
        if (index >= NUM_CHANNELS)
            return std::nullopt;
        return static_cast<std::uint16_t>(index);
    }
    const IOChannel channel(number);
    if (channel.rack >= IO_RACKS || channel.slot >= IO_LOCAL_SLOTS || channel.group > 3 ||
        channel.point > 7)
        return std::nullopt;
    // Groups 2 and 3 name the second copy of the slot's groups.
    const std::size_t group = channel.rack * 8 + channel.slot * 2 + channel.group % 2 +
                              channel.group / 2 * REMOTE_GROUP_OFFSET;
    return static_cast<std::uint16_t>(group * 8 + channel.point);
}

// Writes rack, slot, group and point as decimal digits. Index 93 is bit 5 of group 11: 1000 for
// the rack, 100 for the slot, 10 for the group and 5 make 1115, if the group is a local one.
std::uint16_t channelNumber(std::uint16_t index) {
    const unsigned group = index / 8;
    if (group >= NUM_LOCAL_GROUPS)
        return static_cast<std::uint16_t>(FIRST_EXTENDED_CHANNEL + index - 8 * NUM_LOCAL_GROUPS);
    return static_cast<std::uint16_t>(group / 8 * 1000 + group / 2 % 4 * 100 + group % 2 * 10 +
                                      index % 8);
}

std::optional<std::size_t> localPoint(std::uint16_t channel) {
    const auto index = channelIndex(channel);
    return index && *index < NUM_LOCAL_GROUPS * 8 ? std::optional<std::size_t>(*index)
                                                  : std::nullopt;
}

// The code is a channel number without its last digit, so 10 times the code is the first point of
// the group.
std::optional<std::size_t> localGroup(std::uint16_t code) {
    constexpr std::uint16_t LAST_CODE = 1531;
    // Must precede the multiplication, which would be cut to 16 bits: 6554 * 10 would arrive as 4.
    if (code > LAST_CODE)
        return std::nullopt;
    const auto point = localPoint(code * 10);
    return point ? std::optional(*point / 8) : std::nullopt;
}

// Collects the targets of moves whose value matters to other instructions, then the LS and FS
// values of the analog inputs. The first walk notes the last use of each value, the second decides
// move by move. The work tables are static, so calls must not overlap.
void Results::find(std::span<const be16> program, std::uint16_t first, std::size_t end) {
    constexpr std::size_t NONE = 4 * NUM_VALUES; // the place of what is no value
    // Uses are those by instructions other than moves.
    static std::array<std::uint16_t, NONE + 1> lastUse; // its position
    static std::bitset<NONE + 1> used, found;           // so far
    lastUse.fill(0);
    used.reset();
    // Marking NONE as found makes add skip whatever is no value.
    found.reset().set(NONE);
    const auto placeOf = [](Kind kind, std::uint16_t index) {
        // Kinds before LongS wrap to a huge number and fail the test below.
        const std::size_t area =
            static_cast<std::size_t>(kind) - static_cast<std::size_t>(Kind::LongS);
        return area < 4 && index < NUM_VALUES ? area * NUM_VALUES + index : NONE;
    };
    const auto forEachUse = [&](const Instruction& instruction, auto visit) {
        forEachWord(instruction, [&](Kind kind, std::uint16_t index) {
            if (const std::size_t place = placeOf(kind, index); place != NONE)
                visit(place);
        });
    };

    // The walk moves this past all edge memories, so the results are stored behind them.
    _firstBool = first;
    forEachInstruction(program, _firstBool, [&](const Instruction& i, std::size_t position) {
        if (!isMove(i))
            forEachUse(i, [&](std::size_t place) {
                lastUse[place] = static_cast<std::uint16_t>(position);
            });
    });
    _count = 0;
    // Stays 0 where the edges already reach the end, instead of wrapping.
    const std::size_t room = end > _firstBool ? (end - _firstBool) / BOOLS : 0;
    const auto add = [&](Kind kind, std::uint16_t index) {
        const std::size_t place = placeOf(kind, index);
        if (!found[place] && _count < std::min(room, MOST)) {
            found.set(place);
            _values[_count++] = elementAt(kind, index);
        }
    };
    forEachInstruction(program, first, [&](const Instruction& i, std::size_t position) {
        if (!isMove(i))
            return forEachUse(i, [&](std::size_t place) { used.set(place); });
        const Kind from = i.info->operands[0], to = i.info->operands[1];
        const std::size_t place = placeOf(to, i.operands[1]);
        // A target counts if an earlier instruction reads it, or if its source is read further on.
        // A move at position 20 from a value last used at 30 is needed. A last use of 0 can never
        // lie behind a move.
        const bool needed = used[place] || lastUse[placeOf(from, i.operands[0])] > position;
        if (needed)
            add(to, i.operands[1]);
    });
    // The program's own results end here; those of the analog inputs follow.
    _ofProgram = _count;
    for (const auto data : dataOfAnalogInputs())
        for (const SIOLocator& datum : data)
            if (datum.kind == DATA_LS || datum.kind == DATA_FS)
                add(datum.kind == DATA_LS ? Kind::LongS : Kind::FloatS, datum.address);
}

std::uint16_t Results::endOfBools(bool withInputs) const {
    return static_cast<std::uint16_t>(_firstBool + count(withInputs) * BOOLS);
}

// Copies all results into the temporary bools, byte for byte; take copies them back, with or
// without those of the inputs.
void Results::keep() const {
    for (std::size_t i = 0; i < _count; ++i)
        std::memcpy(&nvol1131.B[_firstBool + i * BOOLS], _values[i], BOOLS);
}

void Results::take(bool withInputs) const {
    for (std::size_t i = 0; i < count(withInputs); ++i)
        std::memcpy(_values[i], &nvol1131.B[_firstBool + i * BOOLS], BOOLS);
}

// Builds the cells for one pass: a step, followed by a cell for each operand. In the pass of the
// moves other instructions are left out, yet they are still decoded, so that edge memories keep
// their numbers.
void Program::load(std::span<const be16> words, Pass pass, std::uint16_t first, std::size_t end) {
    // Comes first, because the loop below moves first on.
    _results.find(words, first, end);
    _safeValues = 0;
    _readsClock = false;
    programImage.forgetNames();
    // Empties the table, so that entries of the program before do not stay behind.
    for (SSafeModeOut& entry : nvol1131.sSafeModeOut)
        entry.module = NO_INDEX;

    Cell* next = _cells.data();
    Cell* last = nullptr; // the step before, which may take on this one's work
    for (std::size_t position = 0;;) {
        // Saved before decode moves first past it; this is the memory that the instruction gets.
        const std::uint16_t edge = first;
        const Instruction instruction = decode(words, position, Form::Prepared, first);
        if (instruction.fault) {
            // The steps before stay in place, and running the program ends at this cell.
            next->step = unknownInstruction;
            return;
        }
        const OpCodeInfo& info = *instruction.info;
        // Noted in either pass, even where the instruction gets no step.
        note(info, instruction.operands);

        if (pass == Pass::Scan || info.trait == Trait::Moves) {
            // A joined instruction gets no step cell; its operands follow directly behind those of
            // the step before, which takes on both. That step stays last, so a further one may
            // join it.
            if (const Step both = last ? joined(last->step, info.step) : nullptr)
                last->step = both;
            else
                last = next;
            next++->step = info.step;
            const be16* word = instruction.operands.data();
            for (const Kind kind : info.operands)
                *next++ = operandCell(kind, kind == Kind::EdgeMemory ? edge : word++->get());
        }
        if (words[position] == OPCODE_END)
            return;
        position += 1 + info.words;
    }
}

void Program::note(const OpCodeInfo& info, std::span<const be16> operands) {
    _readsClock |= info.trait == Trait::Clock;
    // Entries are filled in program order, and those beyond the size of the table are passed over.
    if (info.trait == Trait::SafeValues && _safeValues < nvol1131.sSafeModeOut.size())
        nvol1131.sSafeModeOut[_safeValues++] = {
            {operands[2], operands[3], operands[4], operands[5]}, operands[10]};
}

} // namespace ladder
