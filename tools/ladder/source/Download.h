// A project's way into a module, and what it changes there.
//
// Programs of one project take over each other's values. What hosts have written since the last
// download stays: a start value is sent when its line is new or has changed since.
#pragma once

#include "Project.h"

namespace host {

/// What a download finds in the module.
struct Present {
    Bytes stamp; ///< of the last download
    std::string name;
    std::optional<Project> project;

    bool isOtherProject(const Project& next) const { return !name.empty() && name != next.name; }
    /// The project before, if the next one takes over its values.
    const Project* before(const Project& next) const {
        return project && name == next.name ? &*project : nullptr;
    }
};
Present readPresent(Link& link);

/// Puts a project into the module, which takes it over with its next scan. All that the module may
/// refuse comes first, and then the changes that the person may not have meant are told. Answers
/// false when another host's download has ended meanwhile, so that `present` is out of date. The
/// module then goes on with that one, and the link is of no more use.
bool download(Link& link, const Project& project, const Present& present);
/// Gives some variables new values, and all other data and the program keep running.
void write(Link& link, const std::map<Variable, std::uint32_t>& values);

} // namespace host
