// What a download tells of its work.
#pragma once

#include <cstdio>
#include <string>

namespace hsehost {

/// Names a change to what the module has, before it is made. Whoever closes the output does not end
/// the work with it.
inline void tell(const std::string& change) {
    std::printf("%s\n", change.c_str());
    std::fflush(stdout);
}

} // namespace hsehost
