// A ladder project as text, and its way into a module:
//
//     project TANK 1        # programs of the same project take over each other's values
//     inputs 0 1            # groups of eight points: rack x 100 + slot x 10 + group
//     outputs 10
//     LS0 = 1000            # values to begin with
//     LDFF 0; STM 10240     # all other lines are the program
//     _TONr 10240,10241,0,0
//     _END
//
// The text goes along with the download, so the module can be asked for it.
#pragma once

#include "Values.h"
#include <1131/Operands.h>

#include <map>
#include <set>

namespace host {

struct Project {
    std::string text;
    std::string name;
    std::vector<std::uint16_t> inputs, outputs;
    std::vector<be16> program;
    std::map<Variable, std::uint32_t> values;
    std::map<ladder::Kind, std::set<std::uint16_t>> used; ///< indexes that the project names
};

/// Reads a project and checks its program. Its name is the given one unless the text has another.
Project parseProject(const std::string& text, const std::string& name);
std::string readProjectName(Link& link);
/// The project that was downloaded last, if a program of this kind did it.
Project readProject(Link& link);

/// Puts a project into the module, which takes it over with its next scan.
void download(Link& link, const Project& project);
/// Gives some variables new values, and all other data and the program keep running.
void write(Link& link, const std::map<Variable, std::uint32_t>& values);

} // namespace host
