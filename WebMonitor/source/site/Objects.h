// The files of the folder pages/, as the build has put them into the program.
#pragma once

#include <span>
#include <string_view>

namespace web {

struct Object {
    std::string_view path; ///< from the root: "/js/tree.js"
    std::string_view content;

    bool isPage() const { return path.ends_with(".html"); }
};

std::span<const Object> objects();

} // namespace web
