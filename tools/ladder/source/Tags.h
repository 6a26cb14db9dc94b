// Values by name: the tags of a project, and reading and writing them while the program runs.
//
//     tag ELAPSED LD0
//
// The module serves tags under the tag of its 1131 block, so it must have one.
#pragma once

#include "Values.h"

#include <functional>
#include <istream>
#include <map>

namespace host {

using Tags = std::map<std::string, ladder::Datum>;

/// Takes the words behind "tag".
void parseTag(std::istream& words, Tags& tags);
void sendTags(Link& link, const Tags& tags);

/// Some of the module's tags, by the IDs that it gives them.
class Supervised {
public:
    using Show = std::function<void(const std::string& name, const std::string& value)>;

    Supervised(Link& link, const std::vector<std::string>& names);

    /// Writes nothing unless all texts are values of their tags.
    void write(const std::map<std::string, std::string>& values);
    /// The value of each, as text.
    std::map<std::string, std::string> read();
    /// Shows each value, and then each change, until Ctrl-C. Goes on over downloads.
    void watch(const Show& show);

private:
    struct Tag {
        std::string name;
        std::uint16_t id;
        const Area* like; ///< whose values are written as its own
    };

    void resolve();
    void cyclic(ladder::CyclicOperation operation);
    /// False when none came in time.
    bool takePublication(tools::Clock::time_point end, const Show& show);

    Link& _link;
    std::vector<Tag> _tags;
};

} // namespace host
