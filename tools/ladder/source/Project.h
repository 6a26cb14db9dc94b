// A ladder project as text:
//
//     project TANK 1        # programs of one project take over each other's values
//     inputs 20             # groups of eight points: rack x 100 + slot x 10 + group
//     outputs 30
//     module 0.0 8AI        # the other modules (Modules.h)
//     LS0 = 1000            # values to begin with
//     tag ELAPSED LD0       # names for hosts (Tags.h)
//     block DO B1           # the 1131 block (BlockLines.h)
//     modbus input 0 LD0    # for Modbus masters (ModbusLines.h)
//     LDC 200; STM 0        # all other lines are the program
//     _TONr 0,1,0,0
//     _END
//
// The text goes into the module with the program (Download.h), which can be asked for it.
#pragma once

#include "BlockLines.h"
#include "ModbusLines.h"
#include "Modules.h"
#include "Tags.h"
#include <1131/Instructions.h>

#include <map>
#include <optional>
#include <set>

namespace host {

/// Before the text in a module. It has the tool's first name, as modules keep texts from then.
inline constexpr std::string_view PROJECT_MARK = "#qkrm-"
                                                 "host\n";

/// Eight digital points of the rack.
struct Group {
    bool output;
    int line; ///< that names it
};

struct Project {
    std::string text;
    std::string name;
    bool hasNameLine = false;
    std::map<std::uint16_t, Group> groups; ///< by their numbers
    std::vector<be16> program;
    std::vector<int> lines; ///< where each word of the program stands
    std::map<Variable, std::uint32_t> values;
    std::map<int, Variable> doubled; ///< by their lines: values that an earlier one has given
    RackModules modules;
    Tags tags;
    BlockLines block;
    ModbusMaps modbus;
    /// Indexes that the project names.
    std::map<ladder::Kind, std::set<std::uint16_t>> used;

    bool drives(std::uint16_t group) const {
        return groups.contains(group) && groups.at(group).output;
    }
    /// Whether a line names the datum.
    bool uses(ladder::Kind kind, std::uint16_t index) const {
        const auto indexes = used.find(kind);
        return indexes != used.end() && indexes->second.contains(index);
    }
    bool uses(const Variable& variable) const { return uses(variable.area->kind, variable.index); }
};

/// Whether both name modules of the same types in the same slots.
bool haveSameModules(const Project& one, const Project& other);

struct Operand {
    const OpCodeInfo& instruction;
    ladder::OperandKind kind;
    std::uint16_t index;
    std::size_t position; ///< of its word in the program
    std::size_t ordinal;  ///< among the instruction's roles
};
/// All operands of the program that name something, up to its end.
std::vector<Operand> operandsOf(const Project& project);

/// Reads a project, whose program can run. Its name is the given one unless the text has another.
Project parseProject(const std::string& text, const std::string& name);
std::string readProjectName(Link& link);
/// The project that was downloaded last, if a program of this kind did it.
std::optional<Project> findProject(Link& link);
/// The same where there must be one.
Project readProject(Link& link);
/// Whether any tool has downloaded a program.
bool hasProgram(Link& link);

} // namespace host
