// The function blocks as a client of the I/O server.
#pragma once

namespace blocks {

/// Connects them. While the object lives the instances are being started, and the module scan
/// executes none of them.
struct RackStart {
    RackStart();
    ~RackStart();
};

} // namespace blocks
