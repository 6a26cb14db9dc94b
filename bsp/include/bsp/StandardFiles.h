// Standard input, output and error: the descriptors 0 to 2.
#pragma once

#include <cstdlib>
#include <fcntl.h>
#include <unistd.h>

namespace bsp {

/// Gives /dev/null, for reading, to those that the program was started without. Otherwise the next
/// files that it opens get their numbers, and what it prints. It comes first in `main`.
inline void openMissingStandardFiles() {
    for (int file = STDIN_FILENO; file <= STDERR_FILENO; ++file)
        if (fcntl(file, F_GETFD) < 0 && open("/dev/null", O_RDONLY) != file)
            _exit(EXIT_FAILURE);
}

} // namespace bsp
