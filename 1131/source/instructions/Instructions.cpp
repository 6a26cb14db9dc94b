// The table of all instructions, put together from the families.

#include "instructions/Rows.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <set>

namespace ladder {
namespace {

/// Names that the tool knows and no engine has ever run. Their opcodes follow one another.
constexpr std::string_view NEVER_RUN[] = {"_eMath", "_LDFD", "_LDFS",     "_STFD",
                                          "_STFS",  "_ADDM", "_SUBM",     "_MULM",
                                          "_DIVM",  "_POWM", "_FCNBEGIN", "_FCNEND"};
// The twelve names take 196 to 207, right up to the reserved range that begins at 208. A name's
// place in the list decides its opcode, so one put in the middle shifts those after it.
constexpr std::uint16_t FIRST_NEVER_RUN = 196;

/// The opcodes without a meaning, each range from its first to its last.
constexpr std::pair<int, int> RESERVED[] = {
    {3, 5},   {8, 10},  {17, 18}, {21, 26}, {33, 34}, {47, 48}, {50, 51}, {53, 54},
    {56, 57}, {61, 68}, {76, 77}, {79, 80}, {82, 83}, {85, 86}, {90, 97}, {208, 219}};

/// A reserved opcode is called "__RES" and its number, of at least two digits.
std::vector<Row> rowsWithoutBodies() {
    std::vector<Row> rows;
    for (std::uint16_t opcode = FIRST_NEVER_RUN; const std::string_view name : NEVER_RUN)
        rows.push_back(bodiless(opcode++, name, 1, 1.42e-6));
    for (const auto& [first, last] : RESERVED)
        for (auto opcode = static_cast<std::uint16_t>(first); opcode <= last; ++opcode) {
            const std::string name = (opcode < 10 ? "__RES0" : "__RES") + std::to_string(opcode);
            rows.push_back(bodiless(opcode, name, 0, 3.21e-6, OpCodeStatus_Reserved));
        }
    return rows;
}

std::array<OpCodeInfo, NUM_OF_OPCODES> joinFamilies() {
    const std::vector<Row> withoutBodies = rowsWithoutBodies();
    const Family families[] = {
        programFlow(),
        bitLogic(),
        timersAndCounters(),
        valueLogic(),
        severalInputs(),
        analogProcessing(),
        totalisers(),
        ramps(),
        setpointProgram(),
        alarms(),
        fifo(),
        realTimeAlarm(),
        pid(),
        enhancedPid(),
        rackReadings(),
        analogModules(),
        inputConditioning(),
        pulseAccumulators(),
        withoutBodies,
    };
    // Checked before the table is filled: below, a second row for an opcode would silently replace
    // the first, and an opcode without a row would keep a default entry.
    if (const std::string misfit = findMisfit(families); !misfit.empty())
        wrongRow(misfit.c_str());
    std::array<OpCodeInfo, NUM_OF_OPCODES> table;
    for (const Family family : families)
        for (const Row& row : family)
            table[row.opcode] = row.info;
    return table;
}

} // namespace

// The table is built before main, where no caller could take an error. _Exit runs no destructors
// or exit handlers, which might touch objects not yet constructed.
void wrongRow(const char* why) {
    std::fprintf(stderr, "The table of ladder instructions is wrong: %s\n", why);
    std::_Exit(EXIT_FAILURE);
}

// Answers the first misfit, or an empty text when there is none. Both sets live across the
// families, so a clash between two families is found like one within a family.
std::string findMisfit(std::span<const Family> families) {
    std::set<std::uint16_t> opcodes;
    std::set<std::string> names;
    for (const Family family : families)
        for (const Row& row : family) {
            if (!opcodes.insert(row.opcode).second)
                return "opcode " + std::to_string(row.opcode) + " has two rows";
            if (!names.insert(row.info.name).second)
                return std::string(row.info.name) + " has two rows";
        }
    for (std::uint16_t opcode = 0; opcode < NUM_OF_OPCODES; ++opcode)
        if (!opcodes.contains(opcode))
            return "opcode " + std::to_string(opcode) + " has no row: is its family joined?";
    return {};
}

std::vector<OperandRole> rolesOf(const OpCodeInfo& instruction) {
    // The cast checks nothing: roles must point to as many adjoining cells as there are operand
    // kinds, and in the same order, since i indexes both.
    const std::span cells(static_cast<const Cell*>(instruction.roles), instruction.operands.size());
    std::vector<OperandRole> roles;
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const Kind kind = instruction.operands[i];
        std::string role = cells[i].role;
        const auto same = [&](const Cell& other) { return role == other.role; };
        if (kind != Kind::Unread && role != OWN_MEMORY && std::ranges::count_if(cells, same) > 1) {
            // Counted while role is still unchanged, as the lambda compares with role itself.
            // Three cells called "x" become x 1, x 2, x 3; three called "x 0" become x 0, x 1, x
            // 2.
            const auto before = std::ranges::count_if(cells.first(i), same);
            if (role.ends_with(" 0"))
                role.replace(role.size() - 1, 1, std::to_string(before));
            else
                role += ' ' + std::to_string(before + 1);
        }
        // Left out here and not earlier, so such a cell still counts in the numbering. The places
        // in the answer need not match those of the operands.
        if (kind != Kind::EdgeMemory)
            roles.push_back({kind, role});
    }
    return roles;
}

} // namespace ladder

// Filled during static initialisation: code in another source file that also runs before main may
// read it too early.
const std::array<OpCodeInfo, NUM_OF_OPCODES> kasOpCodeInfo = ladder::joinFamilies();
